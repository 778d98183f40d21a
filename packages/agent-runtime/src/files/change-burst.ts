/** A burst of changes is reported once, this long after the last of them. */
export const WATCH_DEBOUNCE_MS = 150;

/** While changes go on without a pause, as beside a log that grows, they are reported this often. */
export const WATCH_LIMIT_MS = 2000;

/** Joins changes that follow each other closely into one report. */
export class ChangeBurst {
  readonly #report: () => void;
  #untilQuiet: NodeJS.Timeout | undefined;
  #untilLimit: NodeJS.Timeout | undefined;

  constructor(report: () => void) {
    this.#report = report;
  }

  add(): void {
    clearTimeout(this.#untilQuiet);
    this.#untilQuiet = setTimeout(this.#end, WATCH_DEBOUNCE_MS);
    this.#untilLimit ??= setTimeout(this.#end, WATCH_LIMIT_MS);
  }

  /** Drops the changes that are not reported yet. */
  drop(): void {
    clearTimeout(this.#untilQuiet);
    clearTimeout(this.#untilLimit);
    this.#untilLimit = undefined;
  }

  readonly #end = () => {
    this.drop();
    this.#report();
  };
}
