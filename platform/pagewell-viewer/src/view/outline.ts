import { element, toggleButton } from "./element.ts";

/** One heading of a document's outline, as pdf.js reports it. */
export interface OutlineItem {
  title: string;
  dest: string | unknown[] | null;
  /** Negative for an item that the author left closed. */
  count?: number;
  items: OutlineItem[];
}

type OnChoose = (destination: string | unknown[]) => void;

/** The outline as nested lists, or a hint when the document has none. */
export function outlineView(items: OutlineItem[] | null, onChoose: OnChoose): HTMLElement {
  const content = items?.length
    ? list(items, onChoose)
    : element("p", { className: "Ormskel-Hint" }, "This document has no outline.");
  return element("nav", { className: "Ormskel-Outline", ariaLabel: "Outline" }, content);
}

function list(items: OutlineItem[], onChoose: OnChoose): HTMLElement {
  return element("ul", {}, ...items.map((item) => entry(item, items.length === 1, onChoose)));
}

function entry(
  { title, dest, count = 0, items }: OutlineItem,
  isOnlyItem: boolean,
  onChoose: OnChoose,
): HTMLElement {
  const heading = element(
    "button",
    { className: "Ormskel-Heading", dir: "auto", onclick: () => dest && onChoose(dest) },
    title,
  );
  if (items.length === 0) return element("li", {}, heading);
  const children = list(items, onChoose);
  const setOpen = (isOpen: boolean) => {
    children.hidden = !isOpen;
    toggle.ariaExpanded = String(isOpen);
  };
  const toggle = toggleButton("down", `Sections of ${title}`, () =>
    setOpen(Boolean(children.hidden)),
  );
  setOpen(count >= 0 || isOnlyItem);
  return element("li", {}, toggle, heading, children);
}
