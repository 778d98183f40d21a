/**
 * A whole app of one page, for tests that end processes. It prints what happens to it, line by line.
 * Arguments: "window" or "no-window", and a folder for its data.
 */
import { startTestShell } from "./test-shell.ts";

const [, , windows, data] = process.argv;
const { shell, openWindow } = await startTestShell({ "/index.html": "<title>Small</title>" });
if (data) shell.app.userDataFolder = data;
const tell = (text: string) => console.log(text);
shell.app.on("process-gone", ({ kind, reason }) => tell(`gone: ${kind} ${reason}`));
shell.app.on("before-quit", () => tell("before quit"));
shell.app.on("window-all-closed", () => {
  tell("all closed");
  shell.app.quit();
});
if (windows !== "no-window") {
  const window = openWindow();
  window.on("crashed", ({ reason }) => {
    tell(reason);
    setImmediate(() => shell.app.exit(1));
  });
  await window.page.loadUrl("kyr-app://desk/index.html");
}
tell(`data: ${shell.app.userDataFolder}`);
