import { ICONS, type IconName } from "./icons.ts";

type Child = Node | string | false | undefined;

/** Creates an element. Attributes and children that are undefined or false are skipped. */
export function create<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  attributes: Record<string, string | boolean | undefined> = {},
  ...children: Child[]
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag);
  for (const [name, value] of Object.entries(attributes)) {
    if (value !== undefined && value !== false)
      element.setAttribute(name, value === true ? "" : value);
  }
  element.append(...children.filter((each) => each !== undefined && each !== false));
  return element;
}

/** Says something that screen readers say, too. They would say the same words again if these were written again. */
export function tell(output: HTMLOutputElement, words: string): void {
  if (output.value !== words) output.value = words;
}

/** Draws an icon in the colour of the text. */
export function icon(name: IconName): SVGElement {
  const [svg, path] = ["svg", "path"].map((tag) =>
    document.createElementNS("http://www.w3.org/2000/svg", tag),
  );
  svg!.setAttribute("viewBox", "0 0 24 24");
  svg!.setAttribute("aria-hidden", "true");
  path!.setAttribute("d", ICONS[name]);
  svg!.append(path!);
  return svg!;
}

/** A button that shows only an icon. */
export function iconButton(
  name: IconName,
  label: string,
  press: (event: MouseEvent) => unknown,
): HTMLButtonElement {
  const button = create(
    "button",
    { type: "button", title: label, "aria-label": label },
    icon(name),
  );
  button.addEventListener("click", press);
  return button;
}

/**
 * Moves the focus to the previous or next element, wrapping at the ends. Returns whether the key
 * was handled.
 */
export function moveFocus(
  event: KeyboardEvent,
  [back, forward]: [string, string],
  elements: HTMLElement[],
): boolean {
  if (event.key !== back && event.key !== forward) return false;
  event.preventDefault();
  const index = elements.indexOf(event.target as HTMLElement);
  elements
    .at(event.key === forward ? (index + 1) % elements.length : Math.max(0, index) - 1)
    ?.focus();
  return true;
}

/** Gives a new element inside `parent` a shadow root with these styles, out of reach of the page's own. */
export function isolatedRoot(parent: HTMLElement, styles: string): ShadowRoot {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(styles);
  const root = parent.appendChild(create("div")).attachShadow({ mode: "open" });
  root.adoptedStyleSheets = [sheet];
  return root;
}
