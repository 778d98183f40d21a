import { valueWithin } from "@kyr/node-kit/within-time.ts";
import type { DevToolsSession } from "./devtools.ts";

/** How long a window waits for its last work. */
const LAST_WORK_TIME_MS = 4_000;

/** What has to be done before a window closes, or its page is loaded anew. */
export class LastWork {
  readonly #work: (() => Promise<void>)[] = [];
  #finished: Promise<void> | undefined;

  add(work: () => Promise<void>): void {
    this.#work.push(work);
  }

  isEmpty(): boolean {
    return this.#work.length === 0;
  }

  /** Runs the work for the closing of the window. Later calls join the first. */
  finish(): Promise<void> {
    this.#finished ??= this.run();
    return this.#finished;
  }

  /** Resolves when the work has succeeded, failed or timed out. */
  async run(): Promise<void> {
    const running = this.#work.map(async (work) => {
      try {
        await work();
      } catch (error) {
        console.error("[shell] work before leaving the page failed", error);
      }
    });
    await valueWithin(Promise.all(running), LAST_WORK_TIME_MS);
  }
}

/**
 * Calls `onClose` in place of closing when the person uses the system's close button. The browser
 * only lets a document object to that with a "leave this page?" dialog, which is declined at once.
 * It skips the dialog in a window that nobody has typed or clicked in.
 */
export function interceptSystemClose(session: DevToolsSession, onClose: () => void): void {
  session.on("Page.javascriptDialogOpening", ({ type }) => {
    if (type !== "beforeunload") return;
    session.post("Page.handleJavaScriptDialog", { accept: false });
    onClose();
  });
  session.post("Runtime.evaluate", {
    expression: `onbeforeunload = (event) => event.preventDefault()`,
  });
}
