/**
 * Knows which page has the keyboard, from the focus and blur events of its frames. Frames live in
 * different processes, so the events of two frames may arrive in either order.
 */
export class FocusTracker<Page> {
  /** The frames that have reported focus and no blur since, oldest first. */
  readonly #frames = new Map<string, Page>();
  #page: Page | undefined;

  /** The page that has the keyboard, or had it last when no page has it. */
  get page(): Page | undefined {
    return this.#page;
  }

  /** Records an event of one of a page's frames. */
  report(page: Page, frameKey: string, hasFocus: boolean): void {
    this.#frames.delete(frameKey);
    if (hasFocus) this.#frames.set(frameKey, page);
    this.#page = [...this.#frames.values()].at(-1) ?? this.#page;
  }

  /** Records that the app has moved the keyboard, before any frame reports it. */
  moveTo(page: Page): void {
    this.#frames.clear();
    this.#page = page;
  }
}
