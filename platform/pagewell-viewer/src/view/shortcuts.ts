import { keyChord } from "@kyr/node-kit/key-chord.ts";
import type { Pages } from "./pages.ts";
import type { PlaceKeeper } from "./place.ts";
import type { SearchBar } from "./search.ts";
import type { Tools } from "./tools.ts";
import type { ViewStateStore } from "./view-state.ts";
import type { Zoom } from "./zoom.ts";

export interface ShortcutParts {
  pages: Pages;
  place: PlaceKeeper;
  zoom: Zoom;
  search: SearchBar;
  tools: Tools;
  state: ViewStateStore;
}

const SCROLLING_KEYS = new Set(["ArrowUp", "ArrowDown", "PageUp", "PageDown", "End"]);

/** Installs the keys of a PDF reader. They listen on an element, ahead of the embedding app's keys. */
export function installShortcuts(parts: ShortcutParts): void {
  document.documentElement.addEventListener("keydown", (event) => {
    if (event.altKey || event.isComposing || event.defaultPrevented) return;
    const command = anywhere(event, parts) ?? (isTyping(event) ? null : whileReading(event, parts));
    if (!command) return;
    event.preventDefault();
    event.stopPropagation();
    command();
  });
  // The browser undoes what was typed last in any field, even one that is out of sight. It isn't what somebody
  // means who has just ticked a box.
  addEventListener("beforeinput", (event) => {
    if (!event.inputType.startsWith("history")) return;
    if (hasCaret()) (event.target as Element).scrollIntoView({ block: "nearest" });
    else event.preventDefault();
  });
}

function hasCaret(): boolean {
  const focused = document.activeElement as HTMLElement;
  const texts = "textarea, input:not([type=checkbox], [type=radio])";
  return focused.isContentEditable || focused.matches(texts);
}

type Command = (() => void) | undefined;

function isTyping({ target }: KeyboardEvent): boolean {
  const focused = target as HTMLElement;
  return focused.isContentEditable || focused.matches("input, textarea, select");
}

function anywhere(event: KeyboardEvent, { zoom, search }: ShortcutParts): Command {
  if (event.key === "Escape" && search.isOpen) return () => search.close();
  const commands: Record<string, Command> = {
    F3: () => search.findAgain(false),
    "Shift+F3": () => search.findAgain(true),
    "Mod+f": () => search.open(),
    "Mod+g": () => search.findAgain(false),
    "Mod+Shift+g": () => search.findAgain(true),
    "Mod++": () => zoom.step(1),
    "Mod+=": () => zoom.step(1),
    "Mod+-": () => zoom.step(-1),
    "Mod+0": () => zoom.set("auto"),
  };
  return commands[chordOf(event)];
}

/** Both command keys work on every system. */
function chordOf(event: KeyboardEvent): string {
  return keyChord(event).replace(/^(Control|Meta)\+/, "Mod+");
}

function whileReading(event: KeyboardEvent, parts: ShortcutParts): Command {
  const { pages, place, tools, state } = parts;
  const { key, shiftKey } = event;
  const { interactionMode, currentPageIndex } = state.current;
  if (event.ctrlKey || event.metaKey) {
    const commands: Record<string, Command> = {
      "Mod+a": interactionMode
        ? () => tools.selectAll()
        : () => document.getSelection()?.selectAllChildren(pages.scroller),
      "Mod+z": () => tools.travel("undo"),
      "Mod+Shift+z": () => tools.travel("redo"),
      "Mod+y": () => tools.travel("redo"),
    };
    return commands[chordOf(event)];
  }
  if (tools.hasSelection || shiftKey) return undefined;
  if (key === "Escape" && interactionMode) return () => state.update({ interactionMode: null });
  const { scrollWidth, clientWidth } = pages.scroller;
  const last = pages.document.numPages - 1;
  const turns: Record<string, number> = {
    Home: 0,
    ...(scrollWidth <= clientWidth && {
      ArrowLeft: Math.max(0, currentPageIndex - 1),
      ArrowRight: Math.min(last, currentPageIndex + 1),
    }),
  };
  const pageIndex = turns[key];
  if (pageIndex !== undefined) return () => place.goTo({ pageIndex });
  // The browser scrolls with the other keys, once the pages have the focus.
  if (isForPages(event, interactionMode !== null)) pages.scroller.focus();
  return undefined;
}

/**
 * Whether a key should go to the pages. That includes scrolling keys on a toolbar button, which
 * keeps the focus after a click. While a tool is in use, other keys may be meant for a text that has lost
 * the caret, and on the pages the Enter key would begin a new one.
 */
function isForPages({ target, key }: KeyboardEvent, isAnnotating: boolean): boolean {
  if (target === document.body && !isAnnotating) return true;
  if (!SCROLLING_KEYS.has(key)) return false;
  return target === document.body || (target as Element).closest('[role="toolbar"]') !== null;
}
