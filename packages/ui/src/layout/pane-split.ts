import { type HTMLAttributes, useState } from "react";
import { followPointerDrag } from "./pointer-drag.ts";

const CHAT_MIN_WIDTH_PX = 280;
const DOCUMENT_MIN_WIDTH_PX = 360;

/** The room that the chat and the document need side by side. */
export const PANES_MIN_WIDTH_PX = CHAT_MIN_WIDTH_PX + DOCUMENT_MIN_WIDTH_PX;

const DEFAULT_CHAT_SHARE = 0.5;
const KEY_STEP = 0.05;
const KEY_STEPS: Record<string, number> = { ArrowLeft: -KEY_STEP, ArrowRight: KEY_STEP };
const STORAGE_KEY = "tessary.chat-share";

/** How the main area is divided between the chat and the document. */
export interface PaneSplit {
  /** A CSS length relative to the main area, so that it follows the window's size by itself. */
  chatMaxWidth: string;
  documentMaxWidth: string;
  dragging: boolean;
  /** For the handle between the panes, which must lie inside a `main` element. */
  separatorProps: HTMLAttributes<HTMLElement>;
}

/** The split of the main area, which is remembered across runs. */
export function usePaneSplit(): PaneSplit {
  const [share, setShare] = useState(storedShare);
  const [dragging, setDragging] = useState(false);
  const store = (next: number) => {
    setShare(next);
    localStorage.setItem(STORAGE_KEY, String(next));
  };

  const separatorProps: PaneSplit["separatorProps"] = {
    role: "separator",
    "aria-orientation": "vertical",
    "aria-label": "Resize the chat and the document",
    "aria-valuenow": Math.round(share * 100),
    "aria-valuemin": 0,
    "aria-valuemax": 100,
    tabIndex: 0,
    onPointerDown(event) {
      const area = mainAreaAround(event.currentTarget);
      if (event.button !== 0 || !area) return;
      let dragged: number | undefined;
      const move = (clientX: number) => {
        dragged = chatShareAt(clientX, area.left, area.width);
        setShare(dragged);
      };
      setDragging(true);
      followPointerDrag(event, move, () => {
        setDragging(false);
        if (dragged !== undefined) store(dragged);
      });
    },
    onKeyDown(event) {
      const step = KEY_STEPS[event.key];
      const area = mainAreaAround(event.currentTarget);
      if (step === undefined || !area) return;
      event.preventDefault();
      store(chatShareAt((share + step) * area.width, 0, area.width));
    },
    onDoubleClick: () => store(DEFAULT_CHAT_SHARE),
  };

  const chatMaxWidth = `max(${CHAT_MIN_WIDTH_PX}px, min(${share * 100}%, 100% - ${DOCUMENT_MIN_WIDTH_PX}px))`;
  return {
    chatMaxWidth,
    documentMaxWidth: `calc(100% - ${chatMaxWidth})`,
    dragging,
    separatorProps,
  };
}

/** The chat's share of a main area when the handle is at `clientX`, leaving both panes their minimum. */
function chatShareAt(clientX: number, left: number, width: number): number {
  if (width <= PANES_MIN_WIDTH_PX) return DEFAULT_CHAT_SHARE;
  const offset = Math.min(
    Math.max(clientX - left, CHAT_MIN_WIDTH_PX),
    width - DOCUMENT_MIN_WIDTH_PX,
  );
  return offset / width;
}

function mainAreaAround(separator: Element): DOMRect | undefined {
  return separator.closest("main")?.getBoundingClientRect();
}

function storedShare(): number {
  const share = Number(localStorage.getItem(STORAGE_KEY));
  return share > 0 && share < 1 ? share : DEFAULT_CHAT_SHARE;
}
