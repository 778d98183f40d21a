import { valueWithin } from "@kyr/node-kit/within-time.ts";
import type { LastWorkDecision } from "../window.ts";
import type { DevToolsSession } from "./devtools.ts";

/** How long an end that nobody can call off waits for the last work. */
const UNATTENDED_TIME_MS = 30_000;

/** What has to be done before a window closes, or its page is loaded anew. */
export class LastWork {
  readonly #work: ((canAsk: boolean) => Promise<LastWorkDecision>)[] = [];
  #settling: Promise<LastWorkDecision> | undefined;
  #finishing: Promise<unknown> | undefined;

  add(work: (canAsk: boolean) => Promise<LastWorkDecision>): void {
    this.#work.push(work);
  }

  isEmpty(): boolean {
    return this.#work.length === 0;
  }

  /** Does the work, for as long as the person takes to answer. Calls meanwhile share the decision. */
  settle(): Promise<LastWorkDecision> {
    this.#settling ??= this.#run(true).finally(() => {
      this.#settling = undefined;
    });
    return this.#settling;
  }

  /** Does the work without the person, before an end that nobody can call off. */
  async finish(): Promise<void> {
    this.#finishing ??= valueWithin(this.#run(false), UNATTENDED_TIME_MS);
    await this.#finishing;
  }

  async #run(canAsk: boolean): Promise<LastWorkDecision> {
    for (const work of this.#work) {
      try {
        if ((await work(canAsk)) === "stay") return "stay";
      } catch (error) {
        console.error("[shell] work before leaving the page failed", error);
      }
    }
    return "leave";
  }
}

/**
 * Has the browser ask with a "leave this page?" dialog when the person uses the system's close button,
 * because a document can't object in another way. The browser skips the dialog in a window that nobody
 * has typed or clicked in.
 */
export function objectToSystemClose(session: DevToolsSession): void {
  session.post("Runtime.evaluate", {
    expression: `onbeforeunload = (event) => event.preventDefault()`,
  });
}

/** Calls `onClose` in place of closing. The browser's dialog is declined at once. */
export function interceptSystemClose(session: DevToolsSession, onClose: () => void): void {
  session.on("Page.javascriptDialogOpening", ({ type }) => {
    if (type !== "beforeunload") return;
    session.post("Page.handleJavaScriptDialog", { accept: false });
    onClose();
  });
}
