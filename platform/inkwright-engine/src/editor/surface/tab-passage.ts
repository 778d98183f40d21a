import type { Session } from "../commands/session.ts";

const MODIFIERS = new Set(["Shift", "Control", "Alt", "Meta"]);

/**
 * Tells whether the Tab key leads on from the text. It works there only once something else was done since the keyboard
 * came: whoever passes through on the way to a comment would otherwise leave a tab in a clause.
 */
export class TabPassage {
  readonly #session: Session;
  /** The selection with which the keyboard came. */
  #arrival: string;
  #isAtWork = false;
  /** Whether a Tab key is held that works in the text. One that leads on is released elsewhere. */
  #isTabDown = false;

  constructor(session: Session) {
    this.#session = session;
    this.#arrival = this.#selection;
    session.subscribe(({ isArrival }) => {
      if (isArrival) this.#arrive();
    });
  }

  get #selection(): string {
    return JSON.stringify(this.#session.snapshot.selection);
  }

  get leadsOn(): boolean {
    return !this.#isAtWork && this.#selection === this.#arrival;
  }

  noteWork(): void {
    this.#isAtWork = true;
  }

  noteKeyDown({ key, repeat }: KeyboardEvent): void {
    if (key !== "Tab") this.#isAtWork ||= !MODIFIERS.has(key);
    else if (!repeat) this.#isTabDown = !this.leadsOn;
    else if (!this.#isTabDown) this.#arrive();
  }

  /** A Tab key that was pressed elsewhere has brought the keyboard here. */
  noteKeyUp({ key }: KeyboardEvent): void {
    if (key !== "Tab") return;
    if (!this.#isTabDown) this.#arrive();
    this.#isTabDown = false;
  }

  #arrive(): void {
    this.#isAtWork = false;
    this.#arrival = this.#selection;
  }
}
