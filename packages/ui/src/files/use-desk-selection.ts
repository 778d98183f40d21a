import { type KeyboardEvent, type PointerEvent, useEffect, useRef, useState } from "react";
import { type DeskGesture, type DeskItem, MODIFIER_KEYS } from "../lib/desk-model.ts";
import { useMarquee } from "./use-marquee.ts";

interface DeskSelectionOptions {
  /** The cards on screen, in their order. */
  items: readonly DeskItem[];
  selectable: boolean;
  /** Anything is selected, on screen or not. */
  selecting: boolean;
  /** The cards outside the working row are hidden. */
  folded: boolean;
  onClearSelection?: () => void;
}

/**
 * Turns clicks, ranges, marquees and Escape into toggles of the desk's items. The desk's root element
 * takes `deskProps`.
 */
export function useDeskSelection(options: DeskSelectionOptions) {
  const { items, selectable, selecting, folded, onClearSelection } = options;
  const [anchor, setAnchor] = useState<string>();
  const [hovered, setHovered] = useState<string>();
  const lastClicked = useRef<string>(undefined);
  const { isShiftHeld, isPointerFocus, inputProps } = useInputMode();
  const { marquee, marqueeProps } = useMarquee((crossed) =>
    selectAll(items.filter(({ key }) => crossed.has(key))),
  );

  useEffect(() => {
    if (!selecting) setAnchor(undefined);
  }, [selecting]);
  useEffect(() => {
    if (folded) setAnchor(undefined);
  }, [folded]);

  function select(key: string, gesture: DeskGesture): boolean {
    if (gesture === "undo" && lastClicked.current !== key) return false;
    const range = gesture === "range" ? rangeOf(items, anchor, key) : [];
    if (gesture !== "undo") setAnchor(key);
    lastClicked.current = key;
    if (range.length > 0) selectAll(range);
    else items.find((item) => item.key === key)?.toggle();
    return true;
  }

  function clear() {
    setAnchor(undefined);
    onClearSelection?.();
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== "Escape" || !selecting || !onClearSelection) return;
    event.stopPropagation();
    clear();
  }

  const previewed = selecting && isShiftHeld ? rangeOf(items, anchor, hovered) : [];
  const hits = new Set([...(marquee?.crossed ?? []), ...previewed.map(({ key }) => key)]);

  return {
    marquee,
    clear: onClearSelection && clear,
    /** What makes the card with this key selectable. */
    selectableProps: (key: string) => ({
      hit: hits.has(key),
      onSelect: (gesture: DeskGesture) => select(key, gesture),
      onHover: (over: boolean) =>
        setHovered((current) => (over ? key : current === key ? undefined : current)),
    }),
    deskProps: {
      ...inputProps,
      "data-keyboard": isPointerFocus ? undefined : "",
      // A marquee drawn on the background focuses the desk, so that Escape reaches its key handler.
      ...(selectable && { ...marqueeProps, onKeyDown, tabIndex: -1 }),
    },
  };
}

/** Follows the Shift key, and whether the pointer or the keyboard was used last. */
function useInputMode() {
  const [isShiftHeld, setShiftHeld] = useState(false);
  const [isPointerFocus, setPointerFocus] = useState(false);

  useEffect(() => {
    const listening = new AbortController();
    const { signal } = listening;
    const onKey = ({ type, key, shiftKey }: globalThis.KeyboardEvent) => {
      setShiftHeld(shiftKey);
      if (type === "keydown" && !MODIFIER_KEYS.has(key)) setPointerFocus(false);
    };
    window.addEventListener("keydown", onKey, { signal, capture: true });
    window.addEventListener("keyup", onKey, { signal, capture: true });
    window.addEventListener("blur", () => setShiftHeld(false), { signal });
    return () => listening.abort();
  }, []);

  const inputProps = {
    onPointerDownCapture: () => setPointerFocus(true),
    onPointerMove: (event: PointerEvent) => setShiftHeld(event.shiftKey),
  };
  return { isShiftHeld, isPointerFocus, inputProps };
}

/** The items from one key to the other, in either direction; none unless both are on screen. */
function rangeOf(items: readonly DeskItem[], from?: string, to?: string): readonly DeskItem[] {
  const ends = [from, to].map((end) => items.findIndex(({ key }) => key === end));
  return ends.includes(-1) ? [] : items.slice(Math.min(...ends), Math.max(...ends) + 1);
}

function selectAll(items: readonly DeskItem[]): void {
  for (const item of items) if (!item.selected) item.toggle();
}
