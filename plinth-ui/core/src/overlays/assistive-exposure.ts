import { ariaHideOutside } from "../utils/widget-internals.ts";

interface HidingOptions {
  /** Nothing outside this element is hidden; the body by default. */
  readonly root?: Element;
  /** Makes the rest of the page inert, rather than only hiding it from screen readers. */
  readonly shouldUseInert?: boolean;
}

interface Hiding {
  readonly exposed: Set<Element>;
  readonly renew: () => void;
}

/** The overlays that hide the rest of the page, the latest last. */
const hidings: Hiding[] = [];

/** Hides everything but one element from screen readers. Returns the function that ends it. */
export function hideOutside(element: Element, options: HidingOptions): () => void {
  const exposed = new Set([element]);
  let show = ariaHideOutside([element], options);
  const hiding = {
    exposed,
    renew: () => {
      show();
      show = ariaHideOutside([...exposed], options);
    },
  };
  hidings.push(hiding);
  return () => {
    hidings.splice(hidings.indexOf(hiding), 1);
    show();
  };
}

/**
 * Lets screen readers reach an element even while an overlay hides the rest of the page. To be called
 * as soon as the element is there; returns a function for when it goes.
 */
export function keepExposed(element: Element): () => void {
  const hiding = hidings.at(-1);
  hiding?.exposed.add(element);
  hiding?.renew();
  return () => hiding?.exposed.delete(element);
}
