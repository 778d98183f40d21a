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
}

type Command = (() => void) | undefined;

function isTyping({ target }: KeyboardEvent): boolean {
  const focused = target as HTMLElement;
  return focused.isContentEditable || focused.matches("input, textarea, select");
}

function anywhere(event: KeyboardEvent, { zoom, search }: ShortcutParts): Command {
  const { key, shiftKey } = event;
  if (key === "Escape" && search.isOpen) return () => search.close();
  if (key === "F3") return () => search.findAgain(shiftKey);
  if (!event.ctrlKey && !event.metaKey) return undefined;
  const commands: Record<string, Command> = {
    f: () => search.open(),
    g: () => search.findAgain(shiftKey),
    "+": () => zoom.step(1),
    "=": () => zoom.step(1),
    "-": () => zoom.step(-1),
    "0": () => zoom.set("auto"),
  };
  return commands[key.toLowerCase()];
}

function whileReading(event: KeyboardEvent, parts: ShortcutParts): Command {
  const { pages, place, tools, state } = parts;
  const { key, shiftKey } = event;
  const { interactionMode, currentPageIndex } = state.current;
  if (event.ctrlKey || event.metaKey) {
    const letter = key.toLowerCase();
    if (letter === "a" && !interactionMode) {
      return () => document.getSelection()?.selectAllChildren(pages.scroller);
    }
    if (letter === "z") return () => tools.travel(shiftKey ? "redo" : "undo");
    return letter === "y" ? () => tools.travel("redo") : undefined;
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
  if (isForPages(event)) pages.scroller.focus();
  return undefined;
}

/**
 * Whether a key should go to the pages. That includes scrolling keys on a toolbar button, which
 * keeps the focus after a click.
 */
function isForPages({ target, key }: KeyboardEvent): boolean {
  if (target === document.body) return true;
  return SCROLLING_KEYS.has(key) && (target as Element).closest('[role="toolbar"]') !== null;
}
