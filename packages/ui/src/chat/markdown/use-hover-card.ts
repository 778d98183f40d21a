import { type FocusEvent, type KeyboardEvent, type PointerEvent, useEffect, useState } from "react";

const CARD_OPEN_DELAY_MS = 140;
const CARD_CLOSE_DELAY_MS = 200;
const CARD_GAP_PX = 8;
const CARD_MIN_HEIGHT_PX = 180;

/** How far each key scrolls a card, in pixels. */
const SCROLL_STEPS: Record<string, number> = {
  ArrowUp: -40,
  ArrowDown: 40,
  PageUp: -120,
  PageDown: 120,
};

/** The width of a hover card where there is room for it. */
const CARD_WIDTH_PX = 340;

/** Where a card lies in the viewport, in CSS pixels. It has either `top` or `bottom`. */
export interface CardPlacement {
  readonly left: number;
  readonly width: number;
  readonly top?: number;
  readonly bottom?: number;
  readonly maxHeight: number;
}

/**
 * Centres a card under its anchor. It goes above when there is little room below and more above, and when it
 * would hide something below, as `hidesSomething` tells, and fits above.
 */
export function cardPosition(
  anchor: Pick<DOMRect, "left" | "width" | "top" | "bottom">,
  viewport: Pick<Window, "innerWidth" | "innerHeight"> = window,
  hidesSomething: (below: CardPlacement) => boolean = () => false,
): CardPlacement {
  const { innerWidth, innerHeight } = viewport;
  const width = Math.min(CARD_WIDTH_PX, innerWidth - 2 * CARD_GAP_PX);
  const centred = anchor.left + (anchor.width - width) / 2;
  const left = Math.min(Math.max(centred, CARD_GAP_PX), innerWidth - width - CARD_GAP_PX);
  const spaceBelow = innerHeight - anchor.bottom;
  const top = anchor.bottom + CARD_GAP_PX;
  const below = { left, width, top, maxHeight: spaceBelow - 2 * CARD_GAP_PX };
  const isCramped = spaceBelow < CARD_MIN_HEIGHT_PX && anchor.top > spaceBelow;
  if (!isCramped && !(anchor.top >= CARD_MIN_HEIGHT_PX && hidesSomething(below))) return below;
  const bottom = innerHeight - anchor.top + CARD_GAP_PX;
  return { left, width, bottom, maxHeight: anchor.top - 2 * CARD_GAP_PX };
}

/** What somebody may click after a citation: the next one, or the field of the message. */
const NEXT_PLACES = "[data-citation-grounding], textarea";

/** Whether such a place is where a card of some height would lie. */
function coversNextPlace(anchor: Element, { left, width, top = 0 }: CardPlacement): boolean {
  const places = anchor.closest("[data-chat-window]")?.querySelectorAll(NEXT_PLACES);
  return [...(places ?? [])].some((place) => {
    const box = place.getBoundingClientRect();
    const isBeside = box.right < left || box.left > left + width;
    return !isBeside && box.bottom > top && box.top < top + CARD_MIN_HEIGHT_PX;
  });
}

/**
 * The area available to a card. It stops at the chat's right edge, because the document view next
 * to it would cover the card.
 */
function roomAround(anchor: Element) {
  const chat = anchor.closest("[data-chat-window]")?.getBoundingClientRect();
  return { innerWidth: Math.min(innerWidth, chat?.right ?? Infinity), innerHeight };
}

/** Scrolls a card's text. Returns false when all of it is in view. */
function scrollCard(card: Element, distance: number): boolean {
  const text = card.querySelector("[tabindex]");
  if (!text || text.scrollHeight <= text.clientHeight) return false;
  text.scrollTop += distance;
  return true;
}

/** The props that a hover card's own element takes. */
export type HoverCardHandlers = ReturnType<typeof createHoverCard>["card"];

/**
 * Opens a card while the pointer rests on its anchor or the anchor has the focus. The card stays
 * open while it is pointed at, focused or pressed in, so that its text can be read and selected.
 */
export function useHoverCard(enabled: boolean) {
  const [style, setStyle] = useState<CardPlacement>();
  const [{ anchor, card, dispose }] = useState(() => createHoverCard(setStyle));
  useEffect(() => dispose, [dispose]);
  return { style: enabled ? style : undefined, anchor: enabled ? anchor : undefined, card };
}

function createHoverCard(place: (placement: CardPlacement | undefined) => void) {
  let anchorElement: Element | undefined;
  let cardElement: Element | null = null;
  let timer: number | undefined;
  let isOpen = false;
  let isHovered = false;
  let hasFocusInCard = false;
  let isPressed = false;

  const cancelTimer = () => window.clearTimeout(timer);
  const isInCard = (target: Element | null) => cardElement?.contains(target) ?? false;

  function open() {
    cancelTimer();
    isOpen = true;
    const anchor = anchorElement;
    place(
      anchor &&
        cardPosition(anchor.getBoundingClientRect(), roomAround(anchor), (below) =>
          coversNextPlace(anchor, below),
        ),
    );
  }

  function close() {
    cancelTimer();
    isOpen = false;
    hasFocusInCard = false;
    place(undefined);
  }

  function enter() {
    isHovered = true;
    cancelTimer();
  }

  function leave() {
    isHovered = false;
    cancelTimer();
    if (!hasFocusInCard && !isPressed) timer = window.setTimeout(close, CARD_CLOSE_DELAY_MS);
  }

  function release() {
    isPressed = false;
    if (!isHovered) leave();
  }

  return {
    anchor: {
      onPointerEnter(event: PointerEvent) {
        anchorElement = event.currentTarget;
        enter();
        if (!isOpen) timer = window.setTimeout(open, CARD_OPEN_DELAY_MS);
      },
      onPointerLeave: leave,
      onFocus(event: FocusEvent) {
        anchorElement = event.currentTarget;
        open();
        // Tab may scroll the mark into view only after it has been focused.
        timer = window.setTimeout(open);
      },
      onBlur(event: FocusEvent) {
        if (!isHovered && !isInCard(event.relatedTarget)) close();
      },
      // The card lies outside the tab order of the text, so its anchor takes the keys for it.
      onKeyDown(event: KeyboardEvent) {
        const distance = SCROLL_STEPS[event.key];
        if (event.key === "Escape") close();
        else if (distance && cardElement && scrollCard(cardElement, distance))
          event.preventDefault();
      },
    },
    card: {
      ref(element: Element | null) {
        cardElement = element;
      },
      onPointerEnter: enter,
      onPointerLeave: leave,
      onPointerDown() {
        isPressed = true;
        window.addEventListener("pointerup", release, { once: true });
      },
      onFocus() {
        if (isPressed) return;
        hasFocusInCard = true;
        cancelTimer();
      },
      onBlur({ relatedTarget }: FocusEvent) {
        if (isInCard(relatedTarget)) return;
        hasFocusInCard = false;
        if (!isHovered && relatedTarget !== anchorElement) close();
      },
    },
    dispose() {
      cancelTimer();
      window.removeEventListener("pointerup", release);
    },
  };
}
