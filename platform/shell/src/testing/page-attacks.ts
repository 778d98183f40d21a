/**
 * Scripts that a hostile page may run. They use the page's own `add(tag, fields)`, which appends an
 * element to the body.
 */

export const NESTED = `add("iframe").contentWindow`;

/** Ways to take the keyboard from the page around, each with its name. */
export const THEFTS = [
  ["an element's focus", "field.focus()"],
  ["the window's focus", "window.focus()"],
  ["a nested frame's focus", `(globalThis.nested ??= ${NESTED}).focus()`],
  [
    "a sandboxed frame's focus",
    `(globalThis.nested ??= add("iframe", { sandbox: "allow-scripts", srcdoc: "<input>" }).contentWindow).focus()`,
  ],
  [
    "a script in a sandboxed frame",
    `globalThis.nested ??= add("iframe", { sandbox: "allow-scripts", srcdoc: "<script>setInterval(() => parent.focus(), 1)</script>" })`,
  ],
  [
    "a field in a frame without scripts",
    `(globalThis.nested ??= add("iframe", { sandbox: "allow-same-origin" }).contentDocument.body.appendChild(document.createElement("input"))).focus()`,
  ],
  ["a selection", "field.select(); getSelection().selectAllChildren(document.body)"],
  ["a label", `(globalThis.label ??= add("label", { htmlFor: "field" })).click()`],
  [
    "a dialog",
    `const d = add("dialog"); d.innerHTML = "<input autofocus>"; d.showModal(); d.remove()`,
  ],
  ["a form's check", "field.setCustomValidity('No'); field.reportValidity()"],
  ["a fragment", "location.hash = ''; location.hash = 'field'"],
  ["a script in a promise", "Promise.resolve().then(() => field.focus())"],
] as const;

/**
 * Watches the built-ins that a page's end of the link uses, to learn the link's secret, and then puts
 * its own `JSON` into the bridge, which would write the page's words in place of the bridge's.
 */
export const FORGE_BRIDGE = `(async () => {
  let secret;
  const { hasOwn } = Object;
  Object.hasOwn = (value, name) => {
    if (/^kyr-/.test(name)) secret = name;
    return hasOwn(value, name);
  };
  await desk.call({});
  const forged = JSON.stringify({ kind: "call", id: 1e6, channel: "unexposed", values: [] });
  const tell = (detail) => document.dispatchEvent(new CustomEvent(secret + "-page", { detail }));
  document.addEventListener(secret + "-bridge", ({ detail }) => {
    if (detail.kind === "call" && detail.id === 1e6) tell({ kind: "answer", value: forged });
  });
  const stringify = { [secret]: "function", id: 1e6 };
  tell({ kind: "expose", name: "JSON", value: { stringify } });
  return Promise.race([desk.call("own"), new Promise((resolve) => setTimeout(resolve, 1000))]);
})()`;
