import { type AnnotationEditorUIManager, PDFDateString } from "pdfjs-dist";
import { CommentDialog, placeNear } from "./comment-dialog.ts";
import { element, textButton } from "./element.ts";
import { pageIndexOf } from "./selection.ts";

/** What pdf.js hands over as the owner of a comment: an editor, or a popup of the file's annotation. */
interface Commented {
  get comment(): unknown;
  set comment(text: string | null);
  /** Editors only: the id of the file's annotation that they edit, or null. */
  annotationElementId?: string | null;
  getData(): {
    contentsObj: { str: string | null };
    modificationDate?: unknown;
    creationDate?: unknown;
  };
  editComment(): void;
  setCommentButtonStates(states: { selected: boolean; hasPopup: boolean }): void;
  readonly elementBeforePopup: HTMLElement;
  /** As fractions of `parentBoundingClientRect`. */
  readonly commentPopupPosition: [x: number, y: number] | null;
  readonly parentBoundingClientRect: DOMRect;
}

/** What the comments need of the rest of the view. */
export interface CommentHost {
  mayEdit(): boolean;
  authorOf(pageIndex: number, id: string): Promise<string | undefined>;
  removeAnnotation(id: string): Promise<void>;
  /** A comment has changed in the annotation storage. */
  onChanged(): void;
}

/** pdf.js can write the comments of these annotations. Others can only be read or removed whole. */
const WRITABLE =
  ".annotationEditorLayer *, .highlightAnnotation, .inkAnnotation, .editorAnnotation";

/** What opens a comment. */
const COMMENT_BUTTON = ".annotationCommentButton, .popupTriggerArea";

/** Shows comments in a popup and edits them in a dialog. Its public methods are those pdf.js calls. */
export class CommentManager {
  readonly #host: CommentHost;
  readonly #dialog = new CommentDialog();
  readonly #popup = element("div", {
    id: "commentPopup",
    className: "Ormskel-Popover Ormskel-Comment",
    role: "dialog",
    ariaLabel: "Comment",
    tabIndex: -1,
    hidden: true,
  });
  /** Gives the annotation whose dialog is open the text so far. */
  #store: (text: string) => void = () => {};
  #shown: { owner: Commented; isPinned: boolean } | null = null;
  /** The button of the comment that the person has opened. */
  #button: HTMLElement | null = null;

  constructor(host: CommentHost) {
    this.#host = host;
    this.#popup.setAttribute("aria-describedby", "commentText");
    document.body.append(this.#popup, this.#dialog.element);
    const closeFromOutside = ({ target }: Event) => {
      const isOwn = target instanceof Element && target.closest(`#commentPopup, ${COMMENT_BUTTON}`);
      if (!isOwn) this.destroyPopup();
    };
    for (const type of ["pointerdown", "scroll"]) addEventListener(type, closeFromOutside, true);
    addEventListener("keydown", ({ key }) => key === "Escape" && this.destroyPopup(), true);
  }

  get dialogElement(): HTMLDialogElement {
    return this.#dialog.element;
  }

  showDialog(manager: AnnotationEditorUIManager | null, owner: Commented, x: number, y: number) {
    this.destroyPopup();
    const current = owner.comment ? (owner.getData().contentsObj.str ?? "") : "";
    let stored = current;
    this.#store = (text) => {
      if (text === stored) return;
      stored = text;
      this.#setComment(null, owner, text, current);
    };
    this.#dialog.ask(current, x, y, (text) => {
      if (text === current) this.#store(current);
      else this.#setComment(manager, owner, text, current);
    });
  }

  /** Puts a comment that is being written into the storage. Its dialog stays open. */
  commitTyping(): void {
    const { typing } = this.#dialog;
    if (typing !== undefined) this.#store(typing);
  }

  /**
   * A click pins the popup or closes it; hovering shows it while nothing is pinned. Whoever opens it at the
   * comment's button goes on in it, because it stands far from there in the document.
   */
  toggleCommentPopup(owner: Commented | null, isClick?: boolean, visible?: boolean): void {
    const shown = this.#shown;
    if (owner && !isClick && shown?.isPinned) return;
    const wasPinned = shown?.owner === owner && shown.isPinned;
    this.destroyPopup();
    if (!owner || !(visible ?? !wasPinned)) return;
    this.#show(owner, Boolean(isClick));
    const focused = document.activeElement;
    if (!isClick || !(focused instanceof HTMLElement) || !focused.matches(COMMENT_BUTTON)) return;
    this.#button = focused;
    this.#popup.focus();
  }

  destroyPopup(): void {
    if (this.#popup.matches(":focus-within")) this.#button?.focus({ preventScroll: true });
    this.#shown?.owner.setCommentButtonStates({ selected: false, hasPopup: false });
    this.#shown = null;
    this.#popup.hidden = true;
  }

  destroy(): void {
    this.destroyPopup();
  }

  /** The fill of the button that marks a comment: a pale shade of its annotation's colour. */
  makeCommentColor([red, green, blue]: number[]): string {
    return `color-mix(in srgb, rgb(${red} ${green} ${blue}) 45%, white)`;
  }

  updateComment(): void {
    this.destroyPopup();
  }

  removeComments(): void {
    this.destroyPopup();
  }

  // pdf.js calls these for a sidebar of comments and for a tinted popup. The view has neither.
  setSidebarUiManager(): void {}
  updatePopupColor(): void {}

  #setComment(
    manager: AnnotationEditorUIManager | null,
    owner: Commented,
    text: string,
    previous: string,
  ): void {
    const set = (value: string) => () => {
      owner.comment = value || null;
      this.#host.onChanged();
    };
    if (manager) manager.addCommands({ cmd: set(text), undo: set(previous), mustExec: true });
    else set(text)();
  }

  #show(owner: Commented, isPinned: boolean): void {
    const { contentsObj, modificationDate, creationDate } = owner.getData();
    const annotation = annotationElementOf(owner);
    const id = owner.annotationElementId ?? annotation.dataset.annotationId;
    const author = element("strong");
    if (id) {
      void this.#host
        .authorOf(pageIndexOf(annotation), id)
        .then((name) => author.append(name ?? ""));
    }
    this.#popup.replaceChildren(
      element(
        "header",
        {},
        author,
        element("time", {}, formatDate(modificationDate ?? creationDate)),
      ),
      element("p", { id: "commentText", dir: "auto" }, contentsObj.str ?? ""),
    );
    if (isPinned && this.#host.mayEdit()) this.#popup.append(this.#actions(owner, annotation, id));
    this.#popup.classList.toggle("Ormskel-Pinned", isPinned);
    this.#popup.hidden = false;
    const [x, y] = owner.commentPopupPosition ?? [0, 0];
    const page = owner.parentBoundingClientRect;
    placeNear(this.#popup, page.x + x * page.width, page.y + y * page.height);
    owner.setCommentButtonStates({ selected: isPinned, hasPopup: true });
    this.#shown = { owner, isPinned };
  }

  #actions(owner: Commented, annotation: HTMLElement, id: string | undefined): HTMLElement {
    const isWritable = annotation.matches(WRITABLE);
    const remove = textButton("Delete", () => {
      this.destroyPopup();
      if (isWritable) this.#setComment(null, owner, "", "");
      else if (id) void this.#host.removeAnnotation(id);
    });
    const edit = textButton("Edit", () => owner.editComment());
    return element("footer", {}, remove, ...(isWritable ? [edit] : []));
  }
}

/**
 * Finds the annotation's element, which is either the comment button itself or its previous
 * sibling.
 */
function annotationElementOf({ elementBeforePopup: button }: Commented): HTMLElement {
  const isSeparate = button.classList.contains("annotationCommentButton");
  return isSeparate ? (button.previousElementSibling as HTMLElement) : button;
}

function formatDate(value: unknown): string {
  const date = value instanceof Date ? value : PDFDateString.toDateObject(String(value));
  return date?.toLocaleString(undefined, { dateStyle: "medium", timeStyle: "short" }) ?? "";
}
