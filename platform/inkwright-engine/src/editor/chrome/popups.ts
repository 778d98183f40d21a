import { cached } from "../../xml/tree.ts";
import type { CommentChange, MenuItem, Question, Subject } from "../actions/action.ts";
import { create, icon, moveFocus, tell } from "./dom.ts";

const EDGE_GAP = 8;
const NOTICE_SECONDS = 8;

/** A form that a click elsewhere has closed after something was typed. */
interface UnsentForm {
  readonly question: Question;
  readonly answers: string[];
  resolve(answers?: string[]): void;
}

/** A comment that somebody is still writing. */
export interface UnsentComment {
  readonly text: string;
  readonly change: CommentChange;
}

/** Menus, forms and notices above the editor. When one closes, the focus returns to the text. */
export class Popups {
  readonly #parent: HTMLElement;
  readonly #refocus: () => void;
  readonly #unsent = new Set<UnsentForm>();
  /** The open form as it is now. */
  #asked: (() => Omit<UnsentForm, "resolve">) | undefined;

  constructor(parent: HTMLElement, refocus: () => void) {
    this.#parent = parent;
    this.#refocus = refocus;
  }

  /** Runs an action that the person requested, and shows the error if it fails. */
  async attempt(work: () => unknown): Promise<void> {
    try {
      await work();
    } catch (error) {
      this.#report(error);
    }
  }

  /** Shows what is being done until it is, unless that takes no time. */
  async during<Result>(message: string, work: Promise<Result>): Promise<Result> {
    const notice = this.#notify("status", message);
    try {
      return await work;
    } finally {
      notice.remove();
    }
  }

  /**
   * Shows the message of an error for a while. Time that the person spends elsewhere, such as in a dialog above the
   * page, doesn't count.
   */
  #report(error: unknown): void {
    const notice = this.#notify("alert", error instanceof Error ? error.message : String(error));
    let left = NOTICE_SECONDS;
    const timer = setInterval(() => {
      if (document.hasFocus()) left--;
      if (left > 0 && notice.isConnected) return;
      clearInterval(timer);
      notice.remove();
    }, 1000);
  }

  #notify(role: "alert" | "status", message: string): HTMLElement {
    const notice = create("div", { class: "notice", role }, message);
    this.#parent.querySelector(".notice")?.remove();
    this.#parent.append(notice);
    return notice;
  }

  /** Opens a menu below a rectangle of the screen. `opener` is the button that would close it again. */
  menu(items: readonly MenuItem[], anchor: DOMRect, opener?: HTMLButtonElement): void {
    const menu = create("div", { class: "popup menu", role: "menu" });
    const close = this.#open(menu, opener);
    menu.append(...items.map((item) => this.#entry(item, anchor, close)));
    place(menu, anchor);
    const entries = [...menu.querySelectorAll<HTMLElement>("button:enabled")];
    (entries.find((entry) => entry.ariaChecked === "true") ?? entries[0])?.focus();
    menu.addEventListener("keydown", (event) => {
      if (event.key === "Tab") close();
      else if (!moveFocus(event, ["ArrowUp", "ArrowDown"], entries))
        moveFocus(event, ["ArrowLeft", "ArrowRight"], entries);
    });
  }

  /** Opens a list of entries that typing narrows down. */
  palette(items: readonly MenuItem[], anchor: DOMRect): void {
    const input = create("input", {
      "aria-label": "Search actions",
      placeholder: "Search actions",
    });
    const list = create("div", { class: "menu", role: "menu" });
    const outcome = create("output");
    const popup = create(
      "div",
      { class: "popup palette", role: "dialog", "aria-label": "Command palette" },
      input,
      list,
      outcome,
    );
    const close = this.#open(popup);
    const choicesOf = cached((item: MenuItem) =>
      (item.choices?.() ?? []).map((choice) => ({
        ...choice,
        label: `${item.label}: ${choice.label}`,
        swatch: undefined,
        startsGroup: false,
      })),
    );
    const narrow = () => {
      const words = input.value.toLowerCase().split(" ");
      const isMeant = ({ label }: MenuItem) =>
        words.every((word) => label.toLowerCase().includes(word));
      const found = items.filter(isMeant);
      // Also what an entry would offer, such as a heading among the styles.
      const others = items.filter((item) => !isMeant(item)).flatMap(choicesOf);
      const shown = [...found, ...others.filter(isMeant)];
      list.replaceChildren(...shown.map((item) => this.#entry(item, anchor, close)));
      tell(outcome, shown.length === 0 ? "No action matches." : "");
      // Tells screen readers what Enter would run.
      input.ariaActiveDescendantElement = list.querySelector("button");
    };
    input.addEventListener("input", narrow);
    popup.addEventListener("keydown", (event) => {
      if (moveFocus(event, ["ArrowUp", "ArrowDown"], [input, ...list.querySelectorAll("button")]))
        return;
      if (event.key !== "Enter" || event.target !== input) return;
      event.preventDefault();
      list.querySelector("button")?.click();
    });
    narrow();
    place(popup, new DOMRect(anchor.x - popup.offsetWidth / 2, anchor.y, 0, 0));
    input.focus();
  }

  /**
   * Opens a form, and returns its answers; nothing when it is dismissed. If a click elsewhere closes it,
   * the answers wait until it is opened again, or until `sendComments`.
   */
  ask(question: Question, anchor: DOMRect): Promise<string[] | undefined> {
    const { title, submit, fields } = question;
    const { promise, resolve } = Promise.withResolvers<string[] | undefined>();
    const unsent = [...this.#unsent].find((each) => isSameQuestion(each.question, question));
    if (unsent) this.#unsent.delete(unsent);
    unsent?.resolve();
    const inputs = fields.map((field, at) =>
      inputFor({ ...field, value: unsent?.answers[at] ?? field.value }),
    );
    const answers = () => inputs.map(({ value }) => value);
    const cancel = create("button", { type: "button", class: "labelled" }, "Cancel");
    const form = create(
      "form",
      {},
      create("strong", {}, title),
      ...inputs.map((input, index) =>
        fields.length > 1 ? create("label", {}, fields[index]!.label, input) : input,
      ),
      create(
        "div",
        { class: "buttons" },
        cancel,
        create("button", { class: "labelled primary" }, submit),
      ),
    );
    const asked = () => ({ question, answers: answers() });
    this.#asked = asked;
    const attributes = { class: "popup form", role: "dialog", "aria-label": title };
    const popup = create("div", attributes, form);
    const close = this.#open(popup, undefined, (wasByClickElsewhere) => {
      if (this.#asked === asked) this.#asked = undefined;
      const isTyped = answers().some((answer, at) => answer !== (fields[at]!.value ?? ""));
      if (wasByClickElsewhere && isTyped)
        this.#unsent.add({ question, answers: answers(), resolve });
      else resolve(undefined);
    });
    cancel.addEventListener("click", close);
    onSubmit(form, () => {
      resolve(answers());
      close();
    });
    place(popup, anchor);
    const first = inputs[0];
    // What is typed next goes on with a half-written comment, and replaces any other value.
    if (unsent && first instanceof HTMLTextAreaElement)
      first.setSelectionRange(first.value.length, first.value.length);
    else first?.select();
    first?.focus();
    return promise;
  }

  /** Sends the comments in forms that a click elsewhere has closed. */
  sendComments(): void {
    for (const form of this.#unsent) {
      if (form.question.fields.some(({ kind }) => kind !== "lines")) continue;
      this.#unsent.delete(form);
      form.resolve(form.answers);
    }
  }

  /** The comments in the open form, and in those that a click elsewhere has closed. */
  unsentComments(): UnsentComment[] {
    const forms = [...this.#unsent, ...(this.#asked ? [this.#asked()] : [])];
    return forms.flatMap(({ question: { change, fields }, answers: [text = ""] }) =>
      change && text !== (fields[0]!.value ?? "") ? [{ text, change }] : [],
    );
  }

  #open(
    popup: HTMLElement,
    opener?: HTMLButtonElement,
    onClose?: (wasByClickElsewhere: boolean) => void,
  ): () => void {
    popup.popover = "auto";
    this.#parent.append(popup);
    popup.showPopover();
    // Makes a press on the opener close the popup. Otherwise the press would dismiss it and the
    // click would open a new one.
    if (opener) Object.assign(opener, { popoverTargetElement: popup, ariaExpanded: "true" });
    const close = () => {
      if (!popup.isConnected) return;
      const hadFocus = popup.matches(":focus-within");
      const wasByClickElsewhere = !popup.matches(":popover-open");
      popup.remove();
      if (opener) Object.assign(opener, { popoverTargetElement: null, ariaExpanded: "false" });
      if (hadFocus) this.#refocus();
      onClose?.(wasByClickElsewhere);
    };
    popup.addEventListener("toggle", ({ newState }) => newState === "closed" && close());
    popup.addEventListener("keydown", (event) => {
      if (event.key !== "Escape" || event.isComposing) return;
      event.preventDefault();
      close();
    });
    return close;
  }

  #entry(item: MenuItem, anchor: DOMRect, close: () => void): HTMLElement {
    const { label, hint, checked, disabled, swatch, preview, startsGroup, run, choices } = item;
    const attributes = {
      type: "button",
      disabled,
      role: checked === undefined ? "menuitem" : "menuitemcheckbox",
      "aria-checked": checked?.toString(),
    };
    const entry = swatch
      ? create("button", {
          ...attributes,
          class: "swatch",
          title: label,
          "aria-label": label,
          style: `background:${swatch}`,
        })
      : create(
          "button",
          { ...attributes, class: startsGroup && "starts-group" },
          create("i", {}, checked && icon("accept")),
          create("span", { style: preview }, label),
          hint && create("kbd", { "aria-hidden": "true" }, hint),
          choices && icon("next"),
        );
    entry.addEventListener("click", () => {
      entry.focus();
      close();
      if (choices) this.menu(choices(), anchor);
      else if (run) this.attempt(run);
    });
    return entry;
  }
}

function isSameQuestion(a: Question, b: Question): boolean {
  const asked = [a, b].map(({ title, fields }) => JSON.stringify([title, fields]));
  return asked[0] === asked[1] && isSameSubject(a.subject, b.subject);
}

/** Passages are the same subject if they touch. */
function isSameSubject(a: Subject | undefined, b: Subject | undefined): boolean {
  if (typeof a !== "function" || typeof b !== "function") return a === b;
  const stretches = new Map(a().map((each) => [each.paragraph.key, each]));
  return b().some(({ paragraph, begin, end }) => {
    const other = stretches.get(paragraph.key);
    return other !== undefined && other.begin <= end && begin <= other.end;
  });
}

/** Calls `submit` when a form is sent, which Enter does in a text area too; Shift+Enter starts a line. */
export function onSubmit(form: HTMLFormElement, submit: () => void): void {
  // A sandboxed frame sends no forms, so the button's click stands in for the submit event.
  const send = (event: Event) => {
    event.preventDefault();
    if (form.reportValidity()) submit();
  };
  submitButtonOf(form)?.addEventListener("click", send);
  form.addEventListener("keydown", (event) => {
    if (
      event.key === "Enter" &&
      !event.shiftKey &&
      !event.isComposing &&
      !(event.target instanceof HTMLButtonElement)
    )
      send(event);
  });
}

/** Sends a form as its button does. */
export function submit(form: HTMLFormElement): void {
  submitButtonOf(form)?.click();
}

function submitButtonOf(form: HTMLFormElement): HTMLButtonElement | null {
  return form.querySelector("button:not([type])");
}

function inputFor({
  label,
  value = "",
  kind,
  max,
}: Question["fields"][number]): HTMLInputElement | HTMLTextAreaElement {
  const attributes = { "aria-label": label, placeholder: label, required: true };
  if (kind === "lines") return create("textarea", { ...attributes, dir: "auto" }, value);
  return create("input", {
    ...attributes,
    value,
    ...(kind === "count" && { type: "number", min: "1", max: String(max) }),
  });
}

/** Below the anchor where there is room, else above it. */
function place(popup: HTMLElement, anchor: DOMRect): void {
  const [below, above] = [innerHeight - anchor.bottom - 2 * EDGE_GAP, anchor.top - 2 * EDGE_GAP];
  const goesBelow = popup.offsetHeight <= below || below >= above;
  popup.style.maxHeight = `${Math.min(480, goesBelow ? below : above)}px`;
  popup.style.top = `${goesBelow ? anchor.bottom + 4 : anchor.top - 4 - popup.offsetHeight}px`;
  popup.style.left = `${Math.max(EDGE_GAP, Math.min(anchor.left, innerWidth - popup.offsetWidth - EDGE_GAP))}px`;
}
