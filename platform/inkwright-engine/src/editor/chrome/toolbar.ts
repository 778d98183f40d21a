/*
 * Turns groups of controls into toolbar buttons and keeps them in step with the session. Each
 * drawn button is paired with an update function that closes over it: a redraw replaces the pairs,
 * while an update runs the existing ones and then picks the button that Tab reaches. A click
 * either opens a menu or runs an action, both through the shared popups. Redraw ends in an update,
 * and update starts a redraw when the need for the extra mode display has changed.
 */
import { shortcutLabel } from "@kyr/node-kit/key-chord.ts";
import type { Action, MenuItem } from "../actions/action.ts";
import type { Catalogue } from "../actions/catalogue.ts";
import { create, icon, moveFocus } from "./dom.ts";
import type { Popups } from "./popups.ts";
import { CONTROLS, type Control, DEFAULT_GROUPS } from "./toolbar-controls.ts";

/** An item of a toolbar. `visible` is evaluated when the toolbar is set. */
export type ToolbarItem = { id: string; visible?(context: { mobile: boolean }): boolean } & (
  | { type: "built-in"; builtInType: string }
  | { type: "separator" }
  | { type: "action"; actionId: string }
);

/** What a toolbar shows, in order. */
export interface ToolbarConfig {
  items: readonly ToolbarItem[];
}

interface Drawn {
  readonly button: HTMLButtonElement;
  /**
   * Called detached from its object, so it must not rely on `this`.
   */
  update(): void;
}

/**
 * Looked up by identity later, so a toolbar has to hold this very object, not a copy, to count as
 * showing the mode.
 */
const MODE = CONTROLS["editor-mode"]!;
const MODE_LABELS = { edit: "Editing", review: "Reviewing", view: "Viewing" };

/** The toolbar. It wraps between its groups, and is one stop for the Tab key. */
export class Toolbar {
  /**
   * The negative tabindex lets a script focus the toolbar itself, while Tab goes to one of its
   * buttons.
   */
  readonly dom = create("div", {
    class: "toolbar",
    role: "toolbar",
    "aria-label": "Formatting",
    tabindex: "-1",
  });
  readonly #catalogue: Catalogue;
  readonly #popups: Popups;
  readonly #refocus: () => void;
  #groups: Control[][] = DEFAULT_GROUPS.map((types) => types.map((type) => CONTROLS[type]!));
  #drawn: Drawn[] = [];
  #showsTracking = false;

  constructor(catalogue: Catalogue, popups: Popups, refocus: () => void) {
    this.#catalogue = catalogue;
    this.#popups = popups;
    this.#refocus = refocus;
    // Keeps the focus, and so the selection, in the text.
    this.dom.addEventListener("mousedown", (event) => event.preventDefault());
    this.dom.addEventListener("keydown", (event) => {
      if (moveFocus(event, ["ArrowLeft", "ArrowRight"], this.#enabledButtons())) return;
      // Matches a single visible character or a dead key. "Enter" is longer and a space is
      // excluded, so both still press a focused button.
      const isTyped = /^(\S|Dead)$/u.test(event.key) && !event.ctrlKey && !event.metaKey;
      // Whoever pressed Escape in the text and types on gets all of that there, also a space or a line end.
      const isForText = event.target === this.dom && event.key !== "Tab" && event.key !== "Shift";
      if (event.key === "Escape" || isTyped || isForText) refocus();
    });
    this.redraw();
  }

  setConfig({ items }: ToolbarConfig): void {
    // Starts with one group, so that `at(-1)` finds one even before a separator. Bold, two
    // separators and italic give three groups; the empty middle one is dropped when drawn.
    this.#groups = [[]];
    for (const item of items.filter(({ visible }) => visible?.({ mobile: false }) ?? true)) {
      if (item.type === "separator") this.#groups.push([]);
      else if (item.type === "action") this.#groups.at(-1)!.push({ action: item.actionId });
      else if (Object.hasOwn(CONTROLS, item.builtInType))
        this.#groups.at(-1)!.push(CONTROLS[item.builtInType]!);
    }
    this.redraw();
  }

  /** Draws the controls anew, with the labels that their actions have now. */
  redraw(): void {
    // Has to be set before the update below, which compares it again and would otherwise redraw
    // without end.
    this.#showsTracking = this.#needsTracking();
    // The mode comes last, in a group of its own. Controls whose action the catalogue doesn't have
    // are left out.
    const groups = [...this.#groups, ...(this.#showsTracking ? [[MODE]] : [])]
      .map((controls) => controls.flatMap((control) => this.#draw(control) ?? []))
      .filter(({ length }) => length > 0);
    this.#drawn = groups.flat();
    this.dom.replaceChildren(
      ...groups.map((group) =>
        create("div", { class: "group" }, ...group.map(({ button }) => button)),
      ),
    );
    this.dom.hidden = groups.length === 0;
    this.update();
  }

  /** Shows what applies at the selection. */
  update(): void {
    if (this.#showsTracking !== this.#needsTracking()) {
      this.redraw();
      return;
    }
    for (const { update } of this.#drawn) update();
    // Runs after the updates above, because they decide which buttons are enabled. If none is, Tab
    // finds no stop here.
    const [first] = this.#enabledButtons();
    for (const { button } of this.#drawn) button.tabIndex = button === first ? 0 : -1;
  }

  /** Moves the focus to the toolbar, but to none of its buttons, which Space and Enter would press. */
  focus(): void {
    this.dom.focus();
  }

  /** Whether changes are tracked, which a toolbar without the mode has to show too. */
  #needsTracking(): boolean {
    const all = this.#groups.flat();
    const isTracked = this.#catalogue.context.session.mode === "review";
    // A toolbar without controls stays hidden even while changes are tracked.
    return isTracked && all.length > 0 && !all.includes(MODE);
  }

  #enabledButtons(): HTMLButtonElement[] {
    return this.#drawn.map(({ button }) => button).filter(({ disabled }) => !disabled);
  }

  #draw(control: Control): Drawn | undefined {
    if ("groups" in control) return this.#drawMenu(control);
    const action = this.#catalogue.get(control.action);
    return action && this.#drawAction(action, control);
  }

  #drawAction(action: Action, { icon: name, width }: Extract<Control, { action: string }>): Drawn {
    const { context } = this.#catalogue;
    const { label, shortcuts: [chord] = [], choices } = action;
    const text = create("span", { style: width ? `width:${width}em` : undefined }, label);
    const attributes = {
      type: "button",
      "aria-label": label,
      title: chord ? `${label} (${shortcutLabel(chord)})` : label,
      "aria-haspopup": choices && "menu",
    };
    const button = name
      ? create("button", { ...attributes, class: choices && "tinted" }, icon(name))
      : create("button", { ...attributes, class: "labelled" }, text, choices && icon("down"));
    button.addEventListener("click", (event) => {
      if (choices) return this.#openMenu(event, button, () => choices(context));
      // The focus goes back before the action runs, so that a form which the action opens can keep
      // it.
      this.#refocus();
      this.#popups.attempt(() => action.run?.(context));
    });
    const update = () => {
      button.disabled = !this.#catalogue.isEnabled(action);
      if (action.isActive) button.ariaPressed = String(action.isActive(context));
      const current = action.current?.(context);
      // With an icon, the current value is passed to the styles; without one, it replaces the
      // text.
      if (current !== undefined && name) button.style.setProperty("--chosen", current);
      else if (current !== undefined && text.textContent !== current) {
        text.textContent = current;
        button.ariaLabel = `${label}: ${current}`;
      }
    };
    return { button, update };
  }

  #drawMenu({
    label,
    icon: name,
    groups,
    showsMode,
  }: Extract<Control, { groups: unknown }>): Drawn {
    const catalogue = this.#catalogue;
    const button = create(
      "button",
      {
        type: "button",
        class: showsMode ? "labelled mode" : "with-menu",
        title: label,
        "aria-label": label,
        "aria-haspopup": "menu",
      },
      icon(name),
      icon("down"),
    );
    button.addEventListener("click", (event) =>
      this.#openMenu(event, button, () => catalogue.menuOf(groups)),
    );
    const update = () => {
      const { mode } = catalogue.context.session;
      // One enabled entry is enough to keep the menu available.
      button.disabled = !groups.flat().some((id) => catalogue.isEnabled(catalogue.get(id)!));
      // A new button has no mode in its dataset, so its first update gets past this check.
      if (!showsMode || button.dataset.mode === mode) return;
      button.dataset.mode = mode;
      button.ariaLabel = `${label}: ${MODE_LABELS[mode]}`;
      const name = create("span", {}, MODE_LABELS[mode]);
      // The extra mode button that shows tracking has icons only; its name remains in the label,
      // as in "Mode: Reviewing".
      button.replaceChildren(icon(mode), ...(this.#showsTracking ? [] : [name]), icon("down"));
    };
    return { button, update };
  }

  #openMenu(event: Event, button: HTMLButtonElement, items: () => MenuItem[]): void {
    // Set while this button's menu is open. The browser then closes the menu on this click, so
    // opening another would undo that.
    if (button.popoverTargetElement) return;
    // Opening the menu makes it the button's popover target during this same click, whose default
    // action would then close it at once.
    event.preventDefault();
    this.#popups.menu(items(), button.getBoundingClientRect(), button);
  }
}
