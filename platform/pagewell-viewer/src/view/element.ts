import { ICONS, type IconName } from "./icons.ts";

type Properties<Element> = Partial<Omit<Element, "style" | "children">>;

/** Creates an element with the given properties and children. */
export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Properties<HTMLElementTagNameMap[Tag]> = {},
  ...children: (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const created = Object.assign(document.createElement(tag), properties);
  created.append(...children);
  return created;
}

export function textButton(label: string, onclick: () => void): HTMLButtonElement {
  return element("button", { type: "button", className: "Ormskel-Button", onclick }, label);
}

/** A button that shows only an icon. The label is its tooltip and its accessible name. */
export function iconButton(
  icon: IconName,
  label: string,
  onclick: (event: MouseEvent) => void,
): HTMLButtonElement {
  return element("button", {
    type: "button",
    className: "Ormskel-Button Ormskel-IconButton",
    title: label,
    ariaLabel: label,
    innerHTML: `<svg viewBox="0 0 20 20" aria-hidden="true"><path d="${ICONS[icon]}"/></svg>`,
    onclick,
  });
}

/**
 * An icon button that turns something on or off. A double click counts once, as its second press would
 * take back the first.
 */
export function toggleButton(icon: IconName, label: string, toggle: () => void): HTMLButtonElement {
  return iconButton(icon, label, ({ detail }) => {
    if (detail <= 1) toggle();
  });
}
