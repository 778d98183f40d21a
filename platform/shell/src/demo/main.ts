/**
 * A small app that shows what the shell does. Its page is page.html, its bridge script bridge.js.
 *
 *     node platform/shell/src/demo/main.ts
 */
import { readFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { createDesktopShell } from "../create-desktop-shell.ts";
import type { EmbeddedView } from "../window.ts";

const PAGE_URL = "kyr-app://demo/page.html";
const folder = import.meta.dirname;

const shell = createDesktopShell({ name: "Shell Demo", version: "1.0.0", appFolder: folder });
shell.app.userDataFolder = join(tmpdir(), "shell-demo");
shell.registerSchemes([{ scheme: "kyr-app", standard: true, secure: true, supportFetch: true }]);
shell.app.on("window-all-closed", () => shell.app.quit());
// Calling this also settles `listening`, which the launcher link is given, so event listeners are
// added above it.
await shell.app.whenReady();

// The handler ignores the request and answers each address of the scheme with page.html, so the
// address with `?note` gets the same file.
shell.session.handleScheme("kyr-app", async () => ({
  status: 200,
  headers: { "Content-Type": "text/html; charset=utf-8" },
  body: await readFile(join(folder, "page.html")),
}));
// `greet` reads `window`, which is declared further down. Nothing awaits between here and that
// declaration, so no menu action can run too early.
shell.setApplicationMenu([
  {
    label: "File",
    items: [{ label: "Greet", accelerator: "CmdOrCtrl+G", action: greet }, { role: "quit" }],
  },
  { role: "edit" },
  { role: "view" },
  { role: "window" },
  { label: "Help", items: [{ role: "about" }] },
]);

const page = { bridgeScript: join(folder, "bridge.js"), devTools: true };
const window = shell.createWindow({ width: 960, height: 640, title: "Shell Demo", page });
let note: EmbeddedView | undefined;

const answers: Record<string, () => Promise<string>> = {
  async ask() {
    const buttons = ["Yes", "No"];
    const message = "Does this window look like an app's?";
    const question = { message, buttons, defaultButton: 0, cancelButton: 1 };
    // Dismissing the box returns `cancelButton`, which is 1, so the text then says “No”.
    const answer = await shell.dialogs.showMessageBox({ type: "info", ...question }, window);
    return `You answered “${buttons[answer]}”.`;
  },
  async choose() {
    const options = { title: "Choose a file", pick: "file" } as const;
    const { paths } = await shell.dialogs.showOpenDialog(options, window);
    return paths[0] ? `You chose ${basename(paths[0])}.` : "You chose nothing.";
  },
  async note() {
    // Calls alternate between adding and closing the view. `note` is set before its page loads, so
    // a call during loading closes the view instead of adding a second.
    if (note) {
      note.page.close();
      note = undefined;
      return "The note is gone.";
    }
    note = window.addView(page, "on-top");
    note.setBackgroundColor("#00000000");
    // The right edge lies at 620 + 300 = 920, within the window's width of 960.
    note.setBounds({ x: 620, y: 60, width: 300, height: 160 });
    await note.page.loadUrl(`${PAGE_URL}?note`);
    return "The note is a page of its own, on a clear background.";
  },
};
shell.messages.handle("demo", (_, name) => answers[String(name)]?.());

/**
 * Reaches listeners added through the bridge's `onGreeting`, in the window's own page but not in
 * the note's.
 */
function greet(): void {
  window.page.send(
    "greeting",
    `Hello from the main process, at ${new Date().toLocaleTimeString()}.`,
  );
}

// Loading comes last, so that the scheme handler and the answers exist once the page asks for
// them.
await window.page.loadUrl(PAGE_URL);
