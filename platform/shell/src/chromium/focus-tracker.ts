import type { DevToolsSession } from "./devtools.ts";

/**
 * Knows which page has the keyboard, from the focus and blur events of its frames. Frames live in
 * different processes, so the events of two frames may arrive in either order.
 */
export class FocusTracker<Page> {
  /** The sessions whose frames have reported focus and no blur since, oldest first. */
  readonly #focused = new Map<DevToolsSession, Page>();
  #page: Page | undefined;

  /** The page that has the keyboard, or had it last when no page has it. */
  get page(): Page | undefined {
    return this.#page;
  }

  /** Records an event of one of a page's frames. */
  report(page: Page, session: DevToolsSession, hasFocus: boolean): void {
    this.#focused.delete(session);
    if (hasFocus) this.#focused.set(session, page);
    this.#page = [...this.#focused.values()].at(-1) ?? this.#page;
  }

  /** Records that the app has moved the keyboard, before any frame reports it. */
  moveTo(page: Page): void {
    this.#focused.clear();
    this.#page = page;
  }
}
