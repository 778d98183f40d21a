import type { DrawnItem, DrawnMenu } from "../application-menu.ts";
import type { element as makeElement } from "./element.ts";
import type { KeepFocus } from "./focus-keeper.ts";

/** The application menu at the top of the window. */
export interface MenuBar {
  show(menus: DrawnMenu[]): void;
  /** Gives the keyboard to the first menu. */
  focus(): void;
}

export interface MenuBarOptions {
  bar: HTMLElement;
  element: typeof makeElement;
  keepFocus: KeepFocus;
  choose(id: number): void;
}

/**
 * A menu bar for mouse and keyboard: arrows move, Enter chooses, Escape and a click elsewhere close.
 * The focus goes back to where it was before the item acts, so that "Copy" finds the selection.
 *
 * Injected as source text: it must not refer to anything outside itself.
 */
export function createMenuBar({ bar, element, keepFocus, choose }: MenuBarOptions): MenuBar {
  let buttons: HTMLButtonElement[] = [];
  let open: { button: HTMLButtonElement; list: HTMLElement } | undefined;
  let giveFocusBack: (() => void) | undefined;

  function itemsOf(list: HTMLElement): HTMLButtonElement[] {
    return [...list.querySelectorAll("button")];
  }

  function close(): void {
    if (!open) return;
    const { button, list } = open;
    open = undefined;
    // Someone who tabbed into the menu bar is still there.
    if (list.contains(document.activeElement)) button.focus();
    list.hidePopover();
    button.setAttribute("aria-expanded", "false");
  }

  function leave(): void {
    close();
    giveFocusBack?.();
    giveFocusBack = undefined;
  }

  function rememberFocus(): void {
    if (!bar.contains(document.activeElement)) giveFocusBack = keepFocus();
  }

  function openMenu(button: HTMLButtonElement): void {
    if (open?.button === button) return;
    rememberFocus();
    close();
    const list = button.nextElementSibling as HTMLElement;
    const { left, bottom } = button.getBoundingClientRect();
    list.style.left = `${left / button.currentCSSZoom}px`;
    list.style.top = `${bottom / button.currentCSSZoom + 2}px`;
    list.showPopover();
    button.setAttribute("aria-expanded", "true");
    button.focus();
    open = { button, list };
  }

  function step(list: HTMLButtonElement[], by: number): void {
    const from = list.indexOf(document.activeElement as HTMLButtonElement);
    const start = from < 0 && by < 0 ? 0 : from;
    list[(start + by + list.length) % list.length]?.focus();
  }

  function stepMenu(by: number): void {
    const from = buttons.indexOf(open?.button ?? (document.activeElement as HTMLButtonElement));
    const next = buttons[(from + by + buttons.length) % buttons.length]!;
    if (open) openMenu(next);
    const target = open ? itemsOf(open.list)[0] : next;
    target?.focus();
  }

  function jumpTo(letter: string): boolean {
    const list = open ? itemsOf(open.list) : buttons;
    const found = list.find((item) => item.textContent.toLowerCase().startsWith(letter));
    found?.focus();
    return Boolean(found);
  }

  const keys: Record<string, () => void> = {
    ArrowLeft: () => stepMenu(-1),
    ArrowRight: () => stepMenu(1),
    ArrowDown: () => moveDown(),
    ArrowUp: () => open && step(itemsOf(open.list), -1),
    Home: () => (open ? itemsOf(open.list) : buttons)[0]?.focus(),
    End: () => (open ? itemsOf(open.list) : buttons).at(-1)?.focus(),
    Escape: leave,
    Tab: leave,
  };

  function moveDown(): void {
    if (!open) openMenu(document.activeElement as HTMLButtonElement);
    if (open) step(itemsOf(open.list), 1);
  }

  bar.addEventListener("keydown", (event) => {
    // Someone who tabbed into the menu bar tabs on to the next element.
    if (event.key === "Tab" && !giveFocusBack) return close();
    const act = keys[event.key];
    if (act) act();
    else if (event.key.length !== 1 || event.key === " " || event.ctrlKey || event.metaKey) return;
    else if (!jumpTo(event.key.toLowerCase())) return;
    event.preventDefault();
  });
  // A click into a page takes the focus out of this document.
  window.addEventListener("blur", close);
  document.addEventListener("pointerdown", (event) => {
    if (!bar.contains(event.target as Node)) close();
  });

  function drawItem(item: DrawnItem): HTMLElement {
    const button = element(
      "button",
      {
        type: "button",
        role: "menuitem",
        tabIndex: -1,
        onclick: () => {
          leave();
          choose(item.id);
        },
        onpointermove: () => button.focus(),
      },
      element("span", {}, item.label),
      element("kbd", {}, item.keys),
    );
    return element("li", { role: "none" }, button);
  }

  function drawMenu({ label, items }: DrawnMenu, index: number): HTMLElement {
    const button = element(
      "button",
      {
        type: "button",
        role: "menuitem",
        "aria-haspopup": "menu",
        "aria-expanded": "false",
        tabIndex: index === 0 ? 0 : -1,
        onpointerdown: (event: PointerEvent) => {
          event.preventDefault();
          if (open?.button === button) leave();
          else openMenu(button);
        },
        onpointerenter: () => open && openMenu(button),
        // A click without a pointer: Enter, Space or an assistive device.
        onclick: (event: MouseEvent) => {
          if (event.detail > 0) return;
          openMenu(button);
          moveDown();
        },
      },
      label,
    );
    const drawn = items.map((item) =>
      item === "separator" ? element("li", { role: "separator" }) : drawItem(item),
    );
    const list = element("ul", { role: "menu", "aria-label": label, popover: "manual" }, ...drawn);
    buttons.push(button);
    return element("li", { role: "none" }, button, list);
  }

  return {
    show(menus) {
      buttons = [];
      bar.replaceChildren(...menus.map(drawMenu));
      bar.hidden = menus.length === 0;
    },
    focus() {
      rememberFocus();
      window.focus();
      buttons[0]?.focus();
    },
  };
}
