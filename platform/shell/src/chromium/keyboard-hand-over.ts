import { TIMED_OUT, valueWithin } from "@kyr/node-kit/within-time.ts";
import type { KeyboardReceiver, TextEdge } from "../page.ts";
import type { HeldKey, HeldKeys, KeptKeys } from "../page-scripts/key-hold.ts";
import type { BrowserPage } from "./browser-page.ts";
import type { DevToolsSession } from "./devtools.ts";
import { characterOf, pressHeldKeys } from "./edit-keys.ts";
import { evaluateInBridge } from "./frame-registry.ts";

/** How long a hand-over holds up others. */
const LONGEST_WAIT_MS = 5000;

/** How long the person waits for a page that is busy with their document, until it counts as hung. */
const LONGEST_BUSY_MS = 30_000;

const LOOK_MS = 10;

/** What a hand-over needs from the window. */
export interface KeyboardHolder {
  /** The window's own page, in which the person chooses. */
  readonly page: BrowserPage;
  /** The page that has the keyboard. */
  readonly focusedPage: BrowserPage;
  /** Resolves to the session of the window's document when that is ready. */
  frameSession(): Promise<DevToolsSession>;
  /** Notes that a page has the keyboard, for which its report and those of others may have come in the wrong order. */
  noteKeyboard(page: BrowserPage): void;
  /** Gives a page the keyboard, in this frame of it. Resolves when its element has the focus again. */
  moveKeyboard(page: BrowserPage, frame: readonly number[]): Promise<void>;
}

/** A key that waits for the next page that gets the keyboard. */
interface CaughtKey extends HeldKey {
  /** When that was chosen, for a key that came before: it followed the command that led there. */
  readonly choice?: number;
}

/** Writes what keys type in a document that the person has left. */
type Write = (keys: readonly HeldKey[]) => Promise<void>;

/** Runs a script of the shell in all frames of a page, or in the window's document. */
type Evaluate = (expression: string) => Promise<unknown[]>;

/**
 * Every key belongs to the place that the person had chosen when they pressed it. It waits, in its order, until that
 * place can take it.
 *
 * Whatever may get keys too early holds them. They are then pressed once more in the page for which they are, and in
 * no other. There is one hand-over at a time: the next choice ends the last.
 */
export class KeyboardHandOver {
  readonly #window: KeyboardHolder;
  #last: Promise<unknown> = Promise.resolve();
  #replaceLast = () => {};
  #move: Promise<unknown> = Promise.resolve();
  #endMove = () => {};
  #caught: CaughtKey[] = [];

  constructor(window: KeyboardHolder) {
    this.#window = window;
  }

  /** Waits for a page that is just getting the keyboard, and would take it from the menu again. */
  async awaitMove(): Promise<void> {
    await valueWithin(this.#move, LONGEST_WAIT_MS);
  }

  /** Brings the keyboard to what the person has chosen, with all that they have typed since. */
  async pass(page: BrowserPage, receiver: KeyboardReceiver): Promise<void> {
    this.#replaceLast();
    const replaced = new Promise<void>((resolve) => {
      this.#replaceLast = resolve;
    });
    await this.#inTurn(page, (inWindow) => this.#pass(page, receiver, inWindow, replaced));
  }

  /** Brings keys to the page that has the keyboard, which came to the window's document while it was moving there. */
  async returnStrayKeys(): Promise<void> {
    const { focusedPage } = this.#window;
    await this.#inTurn(focusedPage, (inWindow) => {
      // The next keys may come there already.
      void inFramesOf(focusedPage)("kyrHoldAllKeys()");
      return this.#follow([inWindow, focusedPage], []);
    });
  }

  /** Brings keys that a page has held since a key of the app's menu to where that has led. */
  async followCommand(page: BrowserPage): Promise<void> {
    await this.#inTurn(page, () => this.#follow([page], []));
  }

  /** Runs one hand-over after the other. Nothing goes on holding keys when one fails. */
  async #inTurn(page: BrowserPage, handOver: (inWindow: Evaluate) => Promise<void>): Promise<void> {
    const last = this.#last;
    const turn = Promise.withResolvers<void>();
    this.#last = turn.promise;
    try {
      await valueWithin(last, LONGEST_WAIT_MS);
      const inWindow = await this.#windowDocument();
      await handOver(inWindow).catch((error) => {
        for (const evaluate of [inFramesOf(page), inWindow]) void evaluate("kyrEndHold()");
        throw error;
      });
    } finally {
      this.#endMove();
      turn.resolve();
    }
  }

  async #pass(
    page: BrowserPage,
    { frame = [], chosenAt, focusElement, write: writeText }: KeyboardReceiver,
    inWindow: Evaluate,
    replaced: Promise<void>,
  ): Promise<void> {
    const { page: own } = this.#window;
    const write: Write = async (keys) => {
      for (const { text, edge } of writingOf(keys)) if (text) await writeText(text, edge);
    };
    const inOwn = (expression: string) => own.evaluateInFrame([], expression);
    const inPage = inFramesOf(page);
    const isReady = Promise.all([
      page.shown,
      ...[inWindow, inPage].map((evaluate) => evaluate("kyrHoldAllKeys()")),
    ]).then(() => true);
    const isLeft = inOwn(`kyrAwaitLeaving(${chosenAt})`);
    if ((await inOwn("document.hasFocus()")) === true) this.#window.noteKeyboard(own);
    const canMove =
      (await valueWithin(Promise.race([isReady, isLeft, replaced]), LONGEST_BUSY_MS)) === true &&
      // The page may have been busy for so long that the person has turned to something else.
      (await this.#awaitedChoice()) === chosenAt &&
      [page, own].includes(this.#window.focusedPage);
    if (canMove) {
      this.#move = new Promise<void>((resolve) => {
        this.#endMove = resolve;
      });
      await this.#window.moveKeyboard(page, frame);
      await Promise.race([page.evaluateInFrame(frame, "kyrAwaitKeyboard()"), isLeft, replaced]);
    }
    const kept = (await inOwn(`kyrTakeKept(${chosenAt})`)) as KeptKeys | undefined;
    this.#caught.push(...(await endHold(inWindow)));
    if (canMove && kept?.isAwaited) {
      await Promise.race([focusElement(), replaced]);
      this.#endMove();
      const caught = this.#caught.splice(0).filter(({ time, choice = time }) => choice >= chosenAt);
      await this.#press(page, inOrder([...kept.keys, ...caught]), write);
      return;
    }
    const endHolding = async () => {
      // The person turned to something else in the window's page just when the keyboard left it.
      const isTaken = canMove && page !== own && this.#window.focusedPage === page;
      if (isTaken) await this.#window.moveKeyboard(own, own.focusPath);
      await this.#press(page, [], isTaken || page === own ? undefined : write);
    };
    const caught = this.#caught.filter(({ choice }) => choice === chosenAt);
    this.#caught = this.#caught.filter((key) => !caught.includes(key));
    await Promise.all([write(inOrder([...(kept?.keys ?? []), ...caught])), endHolding()]);
  }

  /**
   * Presses keys in a page, and then those that it has held meanwhile. What it could not take before the person left
   * it is written there. Without `write`, the keys go along.
   */
  async #press(page: BrowserPage, first: readonly HeldKey[], write?: Write): Promise<void> {
    const inPage = inFramesOf(page);
    let keys = first;
    let leftAt: number | undefined;
    for (;;) {
      const frames = (await inPage(`kyrTakeHeld(${keys.length > 0})`)) as (HeldKeys | undefined)[];
      keys = inOrder([...keys, ...frames.flatMap((frame) => frame?.keys ?? [])]);
      if (keys.length === 0) return;
      leftAt = frames.find((frame) => frame?.leftAt !== undefined)?.leftAt;
      await inPage("kyrHoldAllKeys()");
      const session = page.focusedSession;
      if (!session || !frames.some((frame) => frame?.hasKeyboard)) break;
      const end = keys.findIndex(leadsElsewhere) + 1 || keys.length;
      const pressed = keys.slice(0, end);
      keys = keys.slice(end);
      // A frame that goes meanwhile takes these keys with it, but the page must not hold the next ones for ever.
      await pressHeldKeys(session, pressed).catch(() => {});
      if (leadsElsewhere(pressed.at(-1)!)) return this.#follow([page], keys, write);
    }
    if (!write) return this.#follow([page], keys);
    if (leftAt === undefined) return write([...keys, ...(await endHold(inPage))]);
    const isForText = ({ time }: HeldKey) => time < leftAt;
    await write(keys.filter(isForText));
    await this.#follow(
      [page],
      keys.filter((key) => !isForText(key)),
    );
  }

  /**
   * Brings keys, and those held in a page or the window's document, to where the keyboard has gone from there, ahead
   * of what comes there meanwhile.
   */
  async #follow(
    from: readonly (BrowserPage | Evaluate)[],
    keys: readonly HeldKey[],
    write?: Write,
  ): Promise<void> {
    const holding = new Set(from);
    for (let looks = LONGEST_WAIT_MS / LOOK_MS; ; looks--) {
      const choice = await valueWithin(this.#awaitedChoice(), LONGEST_WAIT_MS);
      const chosenAt = choice === TIMED_OUT ? null : choice;
      const next = chosenAt === null ? this.#window.focusedPage : this.#window.page;
      if (!holding.has(next)) void inFramesOf(next)("kyrHoldAllKeys()");
      holding.add(next);
      // A dialog or another window may have the keyboard. A page that is busy gets its keys later.
      const answer = next.evaluateInFrame([], "document.hasFocus()");
      const hasKeyboard = await valueWithin(answer, LONGEST_WAIT_MS);
      if (hasKeyboard === false && looks > 0) {
        await new Promise((resolve) => setTimeout(resolve, LOOK_MS));
        continue;
      }
      holding.delete(next);
      const passed = await Promise.all([...holding].map((place) => endHold(evaluateIn(place))));
      const held = [...keys, ...passed.flat()];
      if (chosenAt !== null)
        this.#caught.push(...held.map((key) => ({ ...key, choice: chosenAt })));
      // Keys that nothing has taken for so long are given up, but not those that come to the page just now.
      if (!hasKeyboard) await this.#press(next, [], async () => {});
      else {
        const writeThere = from.includes(next) ? write : undefined;
        await this.#press(next, chosenAt === null ? held : [], writeThere);
      }
      return;
    }
  }

  /** The time of the choice that the person waits for. */
  async #awaitedChoice(): Promise<number | null> {
    const answer = await this.#window.page.evaluateInFrame([], "kyrAwaitedChoice()");
    return (answer ?? null) as number | null;
  }

  async #windowDocument(): Promise<Evaluate> {
    const session = await this.#window.frameSession();
    const { id } = (await session.send("Page.getFrameTree")).frameTree.frame;
    return async (expression) => [
      await evaluateInBridge({ id, session, bridgeContext: undefined }, expression),
    ];
  }
}

function evaluateIn(place: BrowserPage | Evaluate): Evaluate {
  return typeof place === "function" ? place : inFramesOf(place);
}

function inFramesOf(page: BrowserPage): Evaluate {
  return (expression) => page.evaluateInOwnFrames(expression);
}

/** A frame that has gone has none. */
async function endHold(evaluate: Evaluate): Promise<HeldKey[]> {
  const frames = (await evaluate("kyrEndHold()")) as (HeldKey[] | undefined)[];
  return frames.flatMap((keys) => keys ?? []);
}

function inOrder(keys: readonly HeldKey[]): readonly HeldKey[] {
  return keys.toSorted((one, other) => one.time - other.time);
}

/** Whether the next keys may be for another place. */
function leadsElsewhere({ key, modifiers }: HeldKey): boolean {
  const shift = 8;
  const isForText = /^([abcisuvxyz]|Arrow.*|Home|End|Backspace|Delete|Enter)$/i.test(key);
  return /^(Tab|Escape|F\d+)$/.test(key) || ((modifiers & ~shift) !== 0 && !isForText);
}

/**
 * What keys write, up to the first that leads elsewhere. Whoever goes to the start or end of the text begins another
 * piece there. Without the text on screen, the other keys of editing are passed over.
 */
function writingOf(keys: readonly HeldKey[]): { text: string; edge?: TextEdge }[] {
  const [control, meta] = [2, 4];
  const pieces: { text: string; edge?: TextEdge }[] = [{ text: "" }];
  for (const held of keys) {
    const piece = pieces.at(-1)!;
    const character = characterOf(held);
    if (character) piece.text += character.replace("\r", "\n");
    else if (leadsElsewhere(held)) break;
    else if (held.key === "Backspace") piece.text = [...piece.text].slice(0, -1).join("");
    else if ((held.modifiers & (control | meta)) !== 0 && /^(Home|End)$/.test(held.key))
      pieces.push({ text: "", edge: held.key === "Home" ? "start" : "end" });
  }
  return pieces;
}
