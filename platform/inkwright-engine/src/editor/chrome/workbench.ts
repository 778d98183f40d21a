import { refuseStrayDoubleClicks } from "@kyr/node-kit/double-click.ts";
import type { Point } from "../../edits/comments.ts";
import type { Controls } from "../actions/action.ts";
import { annotationsOf } from "../actions/annotations.ts";
import { Catalogue } from "../actions/catalogue.ts";
import { selectedStretches } from "../commands/selection.ts";
import type { Session } from "../commands/session.ts";
import { createAuthorColors } from "../projection/author-colors.ts";
import { createProjector } from "../projection/project.ts";
import sheetStyles from "../projection/sheets.css?raw";
import { placeOf } from "../surface/input.ts";
import { portablePicture } from "../surface/portable-picture.ts";
import { type Marking, Surface } from "../surface/surface.ts";
import cardStyles from "./cards.css?raw";
import chromeStyles from "./chrome.css?raw";
import { Desk } from "./desk.ts";
import { create, isolatedRoot } from "./dom.ts";
import { FindBar } from "./find.ts";
import { Margin } from "./margin.ts";
import { Popups, submit, type UnsentComment } from "./popups.ts";
import { Toolbar } from "./toolbar.ts";
import { TABLE_GROUPS } from "./toolbar-controls.ts";

const CONTEXT_MENU = [
  ["revision.accept", "revision.reject"],
  ["edit.cut", "edit.copy", "edit.delete"],
  ["insert.comment", "comment.reply", "comment.edit", "comment.resolve", "comment.delete"],
  ["insert.link", "link.edit", "link.remove"],
  ...TABLE_GROUPS,
];

/**
 * While a menu or form has the focus, up to this many paragraphs of the selection stay highlighted.
 */
const HELD_PARAGRAPHS = 100;

/** Everything that an editor has on the page: toolbar, sheets, margin and popups. */
export class Workbench {
  readonly surface: Surface;
  readonly toolbar: Toolbar;
  readonly catalogue: Catalogue;
  readonly #session: Session;
  readonly #root: ShadowRoot;
  readonly #dom = create("div", { class: "editor" });
  readonly #told = create("div", { class: "unseen", "aria-live": "polite" });
  readonly #desk = new Desk(() => this.#schedule());
  readonly #popups = new Popups(this.#dom, () => this.focusText());
  readonly #margin: Margin;
  readonly #find: FindBar;
  readonly #sizes = new ResizeObserver(() => this.#schedule());
  #frame: number | undefined;

  constructor(parent: HTMLElement, session: Session) {
    this.#session = session;
    this.#root = isolatedRoot(parent, sheetStyles + chromeStyles + cardStyles);
    this.#root.append(this.#dom);
    refuseStrayDoubleClicks(this.#dom, () => this.focusText());
    this.#dom.append(this.#desk.dom, this.#told);
    const colorsIn = createAuthorColors();
    const context = { session, controls: this.#controls() };
    const attempt = (work: () => unknown) => this.#popups.attempt(work);
    this.surface = new Surface(this.#desk.sheets, session, createProjector(colorsIn), attempt);
    this.catalogue = new Catalogue(context);
    this.toolbar = new Toolbar(this.catalogue, this.#popups, () => this.focusText());
    const colorOf = (author: string | null) => colorsIn(session.snapshot.state).get(author);
    const focusText = () => this.focusText();
    this.#margin = new Margin({ ...context, colorOf, attempt, focusText }, this.surface, () =>
      this.#schedule(),
    );
    this.#find = new FindBar(session, this.surface, ({ key, begin }) =>
      this.reveal({ key, offset: begin }),
    );
    this.#desk.addMargin(this.#margin.dom);
    this.#dom.prepend(this.toolbar.dom, this.#find.dom);
    this.#listen();
    this.surface.refresh();
    this.#update();
  }

  /** Scrolls a place into view. */
  reveal(point: Point): void {
    this.#desk.reveal(this.surface, point);
  }

  focusText(): void {
    const { view } = this.surface;
    if (!view.editable) view.dom.focus({ preventScroll: true });
    view.focus();
    this.surface.refresh();
  }

  /** Sends every comment that was typed, but not sent yet. */
  async finishComments(): Promise<void> {
    const fields = [...this.#dom.querySelectorAll("textarea")];
    const isWritten = ({ value, defaultValue }: HTMLTextAreaElement) =>
      value.trim() !== "" && value !== defaultValue;
    const forms = fields.filter(isWritten).map(({ form }) => form);
    for (const form of forms) form && submit(form);
    this.#popups.sendComments();
    // A form in a popup is answered a little later.
    await new Promise((resolve) => setTimeout(resolve));
  }

  /** The comments that were typed, but not sent yet. */
  unsentComments(): UnsentComment[] {
    const comments = [...this.#popups.unsentComments(), ...this.#margin.unsentReplies()];
    return comments
      .map(({ text, change }) => ({ text: text.trim(), change }))
      .filter(({ text }) => text !== "");
  }

  destroy(): void {
    if (this.#frame !== undefined) cancelAnimationFrame(this.#frame);
    this.#sizes.disconnect();
    window.removeEventListener("keydown", this.#hideFromTab);
    this.surface.view.destroy();
    this.#root.host.remove();
  }

  #listen(): void {
    const text = this.surface.view.dom;
    this.#session.subscribe(({ elsewhere, told = "" }) => {
      if (elsewhere) this.reveal(elsewhere);
      if (told || this.#told.textContent) this.#told.textContent = told;
      this.#dom.dataset.mode = this.#session.mode;
      this.#schedule();
    });
    this.#sizes.observe(this.#desk.dom);
    this.#sizes.observe(text);
    this.#dom.addEventListener("keydown", (event) => this.#pressKey(event), { capture: true });
    // Right after the keyboard has left the frame, a key may still come to its body.
    window.addEventListener("keydown", this.#hideFromTab);
    text.addEventListener("contextmenu", (event) => {
      event.preventDefault();
      const items = CONTEXT_MENU.flatMap((ids) =>
        this.catalogue
          .menuOf([ids])
          .filter(({ disabled }) => !disabled)
          .map((item, index) => ({ ...item, startsGroup: index === 0 })),
      );
      if (items.length > 0)
        afterRelease(event, () =>
          this.#popups.menu(items, new DOMRect(event.clientX, event.clientY)),
        );
    });
    // Whoever clicks beside the sheets would otherwise type into nothing.
    this.#desk.dom.addEventListener("mousedown", (event) => {
      if (event.button !== 0 || !this.#desk.isBareAt(event)) return;
      event.preventDefault();
      const place = placeOf(this.surface.view, event);
      if (place) this.#session.select(place);
      this.focusText();
    });
    this.surface.addMarker(() => this.#heldSelection());
    this.#dom.addEventListener(
      "focusin",
      ({ target }) => target !== text && this.surface.refresh(),
    );
  }

  #pressKey(event: KeyboardEvent): void {
    if (event.isComposing) return;
    const isInText = event.target === this.surface.view.dom;
    if (isInText) this.surface.readSelection();
    // The text consumes Tab while somebody works there, so Escape moves the focus out of it.
    if (isInText && event.key === "Escape") this.toolbar.focus();
    const action = this.catalogue.forKey(event);
    if (!action || (action.edits && (event.target as Element).matches("input, textarea"))) return;
    event.preventDefault();
    event.stopPropagation();
    if (!this.catalogue.isEnabled(action)) return;
    const { context } = this.catalogue;
    if (action.choices) this.#popups.menu(action.choices(context), this.#caretRect());
    else this.#popups.attempt(() => action.run?.(context));
  }

  /**
   * The browser looks for the next stop of the Tab key as soon as all listeners have run. It would lay out each block
   * on the way that it has skipped so far, one by one, which takes many seconds in a long document.
   */
  readonly #hideFromTab = ({ key, defaultPrevented }: KeyboardEvent) => {
    if (key !== "Tab" || defaultPrevented) return;
    const { style } = this.#dom;
    style.setProperty("--block-visibility", "hidden");
    // That comes before anything is drawn.
    requestAnimationFrame(() => style.removeProperty("--block-visibility"));
  };

  openFind(): void {
    this.#find.open();
  }

  #controls(): Controls {
    const dom = this.#dom;
    const session = this.#session;
    const schedule = () => this.#schedule();
    return {
      zoom: this.#desk,
      ask: (question) => this.#popups.ask(question, this.#caretRect()),
      openFind: () => this.openFind(),
      openPalette: () => {
        const { x, y, width } = this.#desk.dom.getBoundingClientRect();
        this.#popups.palette(this.catalogue.enabledItems(), new DOMRect(x + width / 2, y + 12));
      },
      choosePicture: () => this.#choosePicture(),
      makeFile: (work) => this.#makeFile(work),
      get showsMarks() {
        return dom.classList.contains("shows-marks");
      },
      set showsMarks(shows) {
        dom.classList.toggle("shows-marks", shows);
        session.showsHiddenText = shows;
        schedule();
      },
    };
  }

  async #choosePicture() {
    const input = create("input", {
      type: "file",
      accept: "image/png,image/jpeg,image/gif,image/bmp,image/webp",
    });
    const file = await new Promise<File | undefined>((resolve) => {
      for (const type of ["change", "cancel"])
        input.addEventListener(type, () => resolve(input.files?.[0]));
      input.click();
    });
    if (!file) return undefined;
    const bytes = file.bytes().then(portablePicture);
    return { name: file.name, bytes: await this.#popups.during(`Inserting ${file.name} …`, bytes) };
  }

  /** The text has the keyboard again once the host's dialog has closed, or else after a pause in what is typed. */
  async #makeFile<Result>(work: () => Promise<Result>): Promise<Result> {
    this.surface.view.dom.blur();
    try {
      return await this.#popups.during("Making the copy …", work());
    } catch (error) {
      void pauseInTyping().then(() => {
        const isFree = document.hasFocus() && document.activeElement === document.body;
        if (isFree && this.#dom.isConnected) this.focusText();
      });
      throw error;
    }
  }

  /** The caret's place, or the nearest one on screen. */
  #caretRect(): DOMRect {
    const screen = this.#desk.dom.getBoundingClientRect();
    const { x, y, height } = this.surface.rectAt(this.#session.snapshot.selection.head);
    return new DOMRect(x, Math.max(screen.top, Math.min(y, screen.bottom - height)), 0, height);
  }

  #heldSelection(): Marking[] {
    if (!this.#root.activeElement?.closest(".popup")) return [];
    const stretches = selectedStretches(this.#session.snapshot).slice(0, HELD_PARAGRAPHS);
    return stretches.map(({ paragraph, begin, end }) => ({
      key: paragraph.key,
      begin,
      end,
      attributes: { class: "held" },
    }));
  }

  /** Updates everything around the text, at most once per frame. */
  #schedule(): void {
    this.#frame ??= requestAnimationFrame(() => {
      this.#frame = undefined;
      this.#update();
    });
  }

  #update(): void {
    const sheetWidth = Math.max(
      ...this.surface.view.state.doc.children.map(({ attrs }) => attrs.width),
    );
    this.#desk.arrange(sheetWidth, annotationsOf(this.#session.snapshot.state).length > 0);
    this.#margin.layOut(this.#desk.dom.getBoundingClientRect(), this.#desk.isNarrow);
    this.toolbar.update();
  }
}

/** A popup that opens while a button is down would be dismissed by its release. */
function afterRelease({ buttons }: MouseEvent, open: () => void): void {
  if (buttons === 0) open();
  else addEventListener("pointerup", () => setTimeout(open), { once: true, capture: true });
}

/** Resolves once no key has been pressed for a second. */
function pauseInTyping(): Promise<void> {
  return new Promise((resolve) => {
    let timer: ReturnType<typeof setTimeout>;
    const wait = () => {
      clearTimeout(timer);
      timer = setTimeout(() => {
        window.removeEventListener("keydown", wait, { capture: true });
        resolve();
      }, 1000);
    };
    window.addEventListener("keydown", wait, { capture: true });
    wait();
  });
}
