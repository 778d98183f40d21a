import { setTimeout as pause } from "node:timers/promises";
import type { DesktopApi } from "@kyr/desktop-protocol/methods.ts";
import type { ShellPage } from "@kyr/shell/page.ts";

/** Time for the page to lay itself out, in milliseconds. */
const START_DELAY_MS = 1200;

const DEBUG_PAGE = `<h1>Debug page</h1>
<p>A citation <a href="sample.pdf#page=1&block=0123abcd">1</a>, a
<a href="document://sample.pdf">document link</a> and an <a href="#end">anchor</a>.</p>
<p id="end">The end.</p>`;

/** Shows a fixed canvas page once the main page has loaded, and prints whether it is isolated. */
export function checkCanvasOnceLoaded(page: ShellPage): void {
  const stopListening = page.on("loaded", async () => {
    stopListening();
    try {
      await pause(START_DELAY_MS);
      const outcome = await page.runScript(`(${showInFrame})(${JSON.stringify(DEBUG_PAGE)})`);
      console.log(`[canvas-debug] ${JSON.stringify(outcome)}`);
    } catch (error) {
      console.log(`[canvas-debug] threw: ${error}`);
    }
  });
}

/** Runs in the main page as source text. */
async function showInFrame(html: string) {
  try {
    const { kyrIpc } = globalThis as unknown as { kyrIpc: DesktopApi };
    const { url } = await kyrIpc.registerCanvasPage(html, "Debug page");
    const frame = document.createElement("iframe");
    frame.sandbox.add("allow-scripts");
    frame.style.cssText = "position:fixed;top:0;right:0;width:520px;height:100%;z-index:9999";
    const event = await new Promise((resolve) => {
      frame.onload = () => resolve("load");
      frame.onerror = () => resolve("error");
      setTimeout(resolve, 3000, "timeout");
      frame.src = url;
      document.body.append(frame);
    });
    return { url, event, readable: frame.contentDocument !== null };
  } catch (error) {
    return { error: String(error) };
  }
}
