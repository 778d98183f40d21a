import { valueWithin } from "@kyr/node-kit/within-time.ts";
import type { KeyboardReceiver } from "../page.ts";
import type { HeldKey } from "../page-scripts/key-hold.ts";
import type { BrowserPage } from "./browser-page.ts";
import type { DevToolsSession } from "./devtools.ts";
import { pressHeldKeys } from "./edit-keys.ts";
import { evaluateInBridge } from "./frame-registry.ts";

/** How long the keys of the person wait for a page that doesn't answer. */
const LONGEST_WAIT_MS = 5000;

/** What a hand-over needs from the window. */
export interface KeyboardHolder {
  /** The window's own page, in which the person chooses. */
  readonly page: BrowserPage;
  /** The page that has the keyboard. */
  readonly focusedPage: BrowserPage;
  /** Resolves to the session of the window's document when that is ready. */
  frameSession(): Promise<DevToolsSession>;
  /** Gives a page the keyboard, in this frame of it. Resolves when its element has the focus again. */
  moveKeyboard(page: BrowserPage, frame: readonly number[]): Promise<void>;
}

/** Runs a script of the shell in one frame. */
type Evaluate = (expression: string) => Promise<unknown>;

/** The documents through which the keyboard moves to a page's frame. */
interface Frames {
  readonly target: Evaluate;
  readonly parents: readonly Evaluate[];
  readonly inWindow: Evaluate;
}

/**
 * Brings the keyboard to what the person has chosen, with all that they have typed since. Keys that come while the
 * keyboard is moving are held wherever they land. There is one hand-over at a time: the next choice ends the last.
 */
export class KeyboardHandOver {
  readonly #window: KeyboardHolder;
  #last: Promise<unknown> = Promise.resolve();
  #replaceLast = () => {};
  /** Keys that came while the keyboard was moving, for the next that gets it. */
  readonly #caught: HeldKey[] = [];

  constructor(window: KeyboardHolder) {
    this.#window = window;
  }

  pass(page: BrowserPage, receiver: KeyboardReceiver): Promise<void> {
    this.#replaceLast();
    const replaced = new Promise<void>((resolve) => {
      this.#replaceLast = resolve;
    });
    return this.#inTurn(page, receiver.frame ?? [], (frames) =>
      this.#pass(page, receiver, frames, replaced),
    );
  }

  /** Brings keys to the page that has the keyboard, which came to the window's document while it was moving there. */
  async returnStrayKeys(): Promise<void> {
    const { focusedPage: page } = this.#window;
    await this.#inTurn(page, page.focusPath, async ({ target, inWindow }) => {
      const hasKeyboard = target("kyrHoldAllKeys()").then(() => target("kyrAwaitKeyboard()"));
      await valueWithin(hasKeyboard, LONGEST_WAIT_MS);
      const keys = await keysFrom(inWindow, "kyrEndHold()");
      const isForNext = await this.#window.page.evaluateInFrame([], "kyrIsAwaited()");
      if (isForNext) this.#caught.push(...keys);
      await this.#press(target, isForNext ? [] : keys);
    });
  }

  /** Runs one hand-over after the other. No frame goes on holding keys when one fails. */
  async #inTurn(
    page: BrowserPage,
    path: readonly number[],
    handOver: (frames: Frames) => Promise<void>,
  ): Promise<void> {
    const last = this.#last;
    const turn = Promise.withResolvers<void>();
    this.#last = turn.promise;
    const frameAt =
      (at: readonly number[]): Evaluate =>
      (expression) =>
        page.evaluateInFrame(at, expression);
    const target = frameAt(path);
    // The keyboard passes through the documents around the frame, and a key may come just then.
    const parents = path.map((_, depth) => frameAt(path.slice(0, depth)));
    try {
      await valueWithin(last, LONGEST_WAIT_MS);
      const inWindow = await this.#windowDocument();
      await handOver({ target, parents, inWindow }).catch((error) => {
        for (const evaluate of [target, ...parents, inWindow]) void evaluate("kyrEndHold()");
        throw error;
      });
    } finally {
      turn.resolve();
    }
  }

  async #pass(
    page: BrowserPage,
    { frame = [], chosenAt, focusElement }: KeyboardReceiver,
    { target, parents, inWindow }: Frames,
    replaced: Promise<void>,
  ): Promise<void> {
    const { page: own } = this.#window;
    const inOwn: Evaluate = (expression) => own.evaluateInFrame([], expression);
    const isReady = Promise.all([
      page.shown,
      ...[inWindow, ...parents, target].map((evaluate) => evaluate("kyrHoldAllKeys()")),
    ]).then(() => true);
    const canMove =
      (await valueWithin(Promise.race([isReady, replaced]), LONGEST_WAIT_MS)) === true &&
      // The page may have been busy for so long that the person has turned to something else.
      (await inOwn(`kyrIsAwaited(${chosenAt})`)) === true &&
      [page, own].includes(this.#window.focusedPage);
    if (!canMove) {
      await inOwn(`kyrTakeKeys(${chosenAt})`);
      this.#caught.push(...(await keysFrom(inWindow, "kyrEndHold()")));
      // The page may still be busy.
      for (const evaluate of parents) void evaluate("kyrEndHold()");
      void this.#press(target, []);
      return;
    }
    await this.#window.moveKeyboard(page, frame);
    const isLeft = inOwn(`kyrAwaitLeaving(${chosenAt})`);
    await Promise.race([target("kyrAwaitKeyboard()"), isLeft, replaced]);
    const [kept, ...passed] = await Promise.all([
      inOwn(`kyrTakeKeys(${chosenAt})`) as Promise<HeldKey[] | null>,
      ...[inWindow, ...parents].map((evaluate) => keysFrom(evaluate, "kyrEndHold()")),
    ]);
    this.#caught.push(...passed.flat());
    if (kept) {
      await Promise.race([focusElement(), replaced]);
      const keys = [...kept, ...this.#caught.splice(0).filter(({ time }) => time >= chosenAt)];
      await this.#press(
        target,
        keys.sort((one, other) => one.time - other.time),
      );
    } else if (page !== own && this.#window.focusedPage === page) {
      // The person turned to something else in the window's page just when the keyboard left it.
      await inOwn("kyrHoldAllKeys()");
      await this.#window.moveKeyboard(own, own.focusPath);
      const caught = await keysFrom(target, "kyrEndHold()");
      const isForNext = await inOwn("kyrIsAwaited()");
      if (isForNext) this.#caught.push(...caught);
      await this.#press(inOwn, isForNext ? [] : caught);
    } else {
      await this.#press(target, []);
    }
  }

  /** Presses these keys in the frame, and then those that it has held meanwhile. */
  async #press(target: Evaluate, first: readonly HeldKey[]): Promise<void> {
    const session = await this.#window.frameSession();
    const next = (earlier: readonly HeldKey[]) =>
      keysFrom(target, `kyrNextKeys(${JSON.stringify(earlier)})`);
    for (let keys = await next(first); keys.length > 0; keys = await next([]))
      pressHeldKeys(session, keys);
  }

  async #windowDocument(): Promise<Evaluate> {
    const session = await this.#window.frameSession();
    const { id } = (await session.send("Page.getFrameTree")).frameTree.frame;
    return (expression) => evaluateInBridge({ id, session, bridgeContext: undefined }, expression);
  }
}

/** A frame that has gone has none. */
async function keysFrom(evaluate: Evaluate, expression: string): Promise<HeldKey[]> {
  return ((await evaluate(expression)) ?? []) as HeldKey[];
}
