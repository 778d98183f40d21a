/*
 * Kills the renderer behind a window and checks that what the window held comes back. The test
 * builds up a menu, three views and an open question, and keeps a picture of the window from
 * before the question. It then crashes the top document through the DevTools port, reloads each
 * page from its own crash event, and compares the outcome with the earlier state. The crash
 * listeners have to be in place before the crash is sent.
 */
import { once } from "node:events";
import { freePort } from "@kyr/test-kit/free-port.ts";
import { expect, onTestFinished, test } from "vitest";
import { colorsAt } from "./testing/colors.ts";
import { connectDriver, pressInDialog } from "./testing/driver.ts";
import { DESK_URL, startTestShell } from "./testing/test-shell.ts";

const VIEW_URL = "kyr-app://desk/view.html";
const PAGES = {
  "/index.html": `<!doctype html><title>Desk</title><body style="background: rgb(0, 0, 255)">`,
  "/view.html": `<!doctype html><title>View</title><body style="background: rgb(255, 0, 0)">`,
};

/** Ends the process that draws the window's top document. */
async function crashWindow(devToolsPort: number): Promise<void> {
  const targets = await (await fetch(`http://127.0.0.1:${devToolsPort}/json/list`)).json();
  const socket = new WebSocket(
    targets.find(({ type }: { type: string }) => type === "page").webSocketDebuggerUrl,
  );
  // The browser drops a command whose sender has left.
  onTestFinished(() => socket.close());
  // A WebSocket throws on send while it is still connecting.
  await once(socket, "open");
  socket.send(JSON.stringify({ id: 1, method: "Page.crash" }));
}

test("a window whose process has died is drawn again, with its menu, views and open question", async () => {
  const devToolsPort = await freePort();
  const { shell, openWindow } = await startTestShell(PAGES, { devToolsPort });
  const chosen = Promise.withResolvers<void>();
  const item = { label: "Save", accelerator: "CmdOrCtrl+S", action: chosen.resolve };
  shell.setApplicationMenu([{ label: "File", items: [item] }]);
  const window = openWindow();
  onTestFinished(() => window.close());
  await window.page.loadUrl(DESK_URL);
  // The views span x 0 to 300, 100 to 400 and 200 to 500, so they overlap.
  const [lower, upper, closed] = [0, 1, 2].map((place) => {
    const view = window.addView({ devTools: false }, "underneath");
    view.setBounds({ x: 100 * place, y: 100, width: 300, height: 300 });
    return view;
  });
  for (const view of [lower!, upper!]) await view.page.loadUrl(VIEW_URL);
  upper!.moveToTop();
  lower!.setBackgroundColor("#00ff00");
  closed!.page.close();
  // A page that has loaded may not have been drawn yet.
  const [red, blue] = [
    [255, 0, 0],
    [0, 0, 255],
  ];
  // x = 50 meets only the lower view, 200 the overlap with the upper one, and 450 only the area of
  // the closed view, where blue shows that it is gone.
  const drawn = () =>
    colorsAt(window, [
      [50, 200],
      [200, 200],
      [450, 200],
    ]);
  await expect.poll(drawn).toEqual([red, red, blue]);
  const picture = async () => Buffer.from((await window.capture()).png).toString("base64");
  const before = await picture();

  // Both the default and the cancel button are 0, so an answer of 1 can come only from pressing
  // "No".
  const buttons = { buttons: ["Yes", "No"], defaultButton: 0, cancelButton: 0 };
  const question = { type: "info", message: "Go on?", detail: "", ...buttons } as const;
  const answer = shell.dialogs.showMessageBox(question, window);
  const pages = [window.page, lower!.page, upper!.page];
  const loaded = pages.map(
    (page) =>
      new Promise<void>((resolve) => {
        // Listening for the load only after the crash keeps an earlier load from counting.
        page.on("crashed", () => {
          expect(page.url).toBe(page === window.page ? DESK_URL : VIEW_URL);
          page.on("loaded", resolve);
          page.reload();
        });
      }),
  );
  await crashWindow(devToolsPort);
  await Promise.all(loaded);

  expect(await window.page.runScript("document.title + typeof desk")).toBe("Deskobject");
  const driver = await connectDriver(devToolsPort);
  onTestFinished(() => driver.disconnect());
  await driver.page.getByRole("alertdialog", { name: "Go on?" }).waitFor();
  await pressInDialog(driver, "No");
  expect(await answer).toBe(1);
  // The earlier picture has no question in it, so this also waits for the dialog to disappear.
  await expect.poll(async () => (await picture()) === before).toBe(true);
  await driver.page.keyboard.press("Control+S");
  await chosen.promise;
});
