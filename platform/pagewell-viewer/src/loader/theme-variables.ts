/** The custom properties that the style sheets given as data URLs refer to. */
export function namedVariables(styleSheets: readonly string[]): string[] {
  const names = styleSheets.flatMap((address) => {
    const [, type = "", data = ""] = /^data:([^,]*),(.*)$/s.exec(address) ?? [];
    const text = type.endsWith(";base64")
      ? atob(data)
      : data.replace(/%([0-7][\da-f])/gi, (escaped) => decodeURIComponent(escaped));
    return [...text.matchAll(/var\(\s*(--[\w-]+)/g)].map((match) => match[1]!);
  });
  return [...new Set(names)];
}

/**
 * Custom properties are not inherited into a frame. This copies the named ones from the container to
 * the frame's root, now and whenever the colour scheme changes.
 */
export function mirrorVariables(
  names: readonly string[],
  container: Element,
  root: HTMLElement,
  signal: AbortSignal,
): void {
  const copy = () => {
    const values = getComputedStyle(container);
    for (const name of names) root.style.setProperty(name, values.getPropertyValue(name));
  };
  copy();
  // The page's own listener has to switch its palette first.
  const scheme = matchMedia("(prefers-color-scheme: dark)");
  scheme.addEventListener("change", () => setTimeout(copy), { signal });
}
