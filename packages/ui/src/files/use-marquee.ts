import {
  type MouseEvent,
  type PointerEvent as ReactPointerEvent,
  useEffect,
  useRef,
  useState,
} from "react";
import { DRAG_THRESHOLD, type Edges, overlaps } from "../lib/desk-model.ts";

const CARD_CONTROL = "[data-desk-item]";
const OTHER_CONTROLS = `:is(button, input, textarea, select, a):not(${CARD_CONTROL})`;

/** The rubber band on screen, in viewport pixels, with the keys of the cards that it crosses. */
export interface Marquee {
  area: Edges;
  crossed: ReadonlySet<string>;
}

interface Press {
  desk: HTMLElement;
  x: number;
  y: number;
}

/** Lets the pointer draw a rectangle over the element that takes `marqueeProps`. */
export function useMarquee(onFinish: (crossed: ReadonlySet<string>) => void) {
  const [marquee, setMarquee] = useState<Marquee>();
  const stopFollowing = useRef<AbortController>(undefined);
  const swallowsClick = useRef(false);
  const latestFinish = useRef(onFinish);
  useEffect(() => {
    latestFinish.current = onFinish;
  });
  useEffect(() => () => stopFollowing.current?.abort(), []);

  function end() {
    stopFollowing.current?.abort();
    setMarquee(undefined);
  }

  function follow(press: Press) {
    end();
    stopFollowing.current = new AbortController();
    const options = { signal: stopFollowing.current.signal };
    let current: Marquee | undefined;

    const onMove = ({ buttons, clientX, clientY }: PointerEvent) => {
      if (buttons === 0) return end();
      if (!current && Math.hypot(clientX - press.x, clientY - press.y) < DRAG_THRESHOLD) return;
      current = marqueeTo(press, clientX, clientY);
      setMarquee(current);
    };
    const onRelease = () => {
      end();
      if (!current) return;
      // The release makes a click, which arrives before any timer.
      swallowsClick.current = true;
      setTimeout(() => {
        swallowsClick.current = false;
      });
      latestFinish.current(current.crossed);
    };
    window.addEventListener("pointermove", onMove, options);
    window.addEventListener("pointerup", onRelease, options);
    window.addEventListener("pointercancel", end, options);
  }

  const marqueeProps = {
    onPointerDown(event: ReactPointerEvent<HTMLElement>) {
      // A busy page may not have run the timer of the last release yet.
      swallowsClick.current = false;
      const { currentTarget: desk, clientX: x, clientY: y } = event;
      const target = event.target as Element;
      // React also bubbles presses from the menus and popovers that the cards open.
      if (event.button !== 0 || !desk.contains(target) || target.closest(OTHER_CONTROLS)) return;
      follow({ desk, x, y });
    },
    onClickCapture(event: MouseEvent) {
      if (swallowsClick.current) event.stopPropagation();
    },
  };

  return { marquee, marqueeProps };
}

function marqueeTo(press: Press, x: number, y: number): Marquee {
  const area = {
    left: Math.min(press.x, x),
    top: Math.min(press.y, y),
    right: Math.max(press.x, x),
    bottom: Math.max(press.y, y),
  };
  const crossed = [...press.desk.querySelectorAll<HTMLElement>(CARD_CONTROL)]
    .filter((card) => overlaps(area, card.getBoundingClientRect()))
    .map(({ dataset }) => dataset.deskItem!);
  return { area, crossed: new Set(crossed) };
}
