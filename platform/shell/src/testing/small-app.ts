/**
 * A one-page app for tests that end processes. It prints each event as a line.
 * Arguments: "window" or "no-window", and a folder for its data.
 */
import { startTestShell } from "./test-shell.ts";

const [, , windows, data] = process.argv;
const { shell, openWindow } = await startTestShell({ "/index.html": "<title>Small</title>" });
if (data) shell.app.userDataFolder = data;
const print = (text: string) => console.log(text);
shell.app.on("process-gone", ({ kind, reason }) => print(`gone: ${kind} ${reason}`));
shell.app.on("before-quit", () => print("before quit"));
shell.app.on("window-all-closed", () => {
  print("all closed");
  shell.app.quit();
});
if (windows !== "no-window") {
  const window = openWindow();
  window.on("crashed", ({ reason }) => {
    print(reason);
    setImmediate(() => shell.app.exit(1));
  });
  await window.page.loadUrl("kyr-app://desk/index.html");
}
print(`data: ${shell.app.userDataFolder}`);
