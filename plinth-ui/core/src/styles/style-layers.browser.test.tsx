/*
 * Checks in a real browser what the class names alone can't show: which rule wins. Each test gets
 * a fresh page element that carries the base light theme, puts elements with the classes under it,
 * and reads their computed styles. The cases go from the order of layers, through the order within
 * a layer and the devices, to the text field, whose many states rely on all of it.
 */
import { themeProperties } from "@kyr/tokens/theme-properties.ts";
import { themes } from "@kyr/tokens/themes.ts";
import { afterEach, beforeEach, expect, test } from "vitest";
import { textFieldFrameVariants, textFieldIconVariants } from "../fields/text-field-styles.css.ts";
import { rowFlexClass, unstyledClass } from "../primitives/shared-styles.css.ts";
import { atomicClasses } from "./atomic-classes.ts";

const { color } = themes.base.light;
const { base, variants, compoundVariants } = atomicClasses;

let page: HTMLElement;

// The theme's properties are inherited, so whatever is placed under the page can resolve its
// tokens. The page must be in the document for computed styles to exist.
beforeEach(() => {
  page = document.createElement("main");
  for (const [property, value] of Object.entries(themeProperties(themes.base.light)))
    page.style.setProperty(property, value);
  document.body.append(page);
});

afterEach(() => page.remove());

/** The computed style of an element with these classes, under ancestors of these devices. */
function styleOf(className: string, devices: string[] = [], tag = "div"): CSSStyleDeclaration {
  // Each device goes inside the one before, so ["desktop", "tablet"] puts the tablet nearest to
  // the element.
  const element = document.createElement(tag);
  element.className = className;
  let parent = page;
  for (const device of devices) {
    const ancestor = document.createElement("div");
    ancestor.dataset.device = device;
    parent.append(ancestor);
    parent = ancestor;
  }
  parent.append(element);
  // This object is live: it follows later changes to the element, and holds values only while the
  // element is in the document.
  return getComputedStyle(element);
}

/**
 * Computed colours come back in the browser's own notation, so an expected hex value is sent
 * through the browser too before the comparison.
 */
function rgb(hex: string): string {
  const probe = document.createElement("i");
  probe.style.color = hex;
  page.append(probe);
  return getComputedStyle(probe).color;
}

test("a stronger layer wins, whatever the order of the names", () => {
  const plain = base({ borderColor: "border.medium", display: "block", gap: "xs" });
  const error = variants({ borderColor: "support.error.medium", gap: "sm" });
  for (const className of [`${plain} ${error}`, `${error} ${plain}`])
    expect(styleOf(className).borderTopColor).toBe(rgb(color.support.error.medium));
  // The desktop selector is the heavier one, yet its 12px loses to the 4px of the variants,
  // because layers are compared before specificity.
  expect(styleOf(`${base({ gap: { desktop: "lg" } })} ${error}`, ["desktop"]).gap).toBe("4px");
  const hidden = compoundVariants({ display: "none" });
  expect(styleOf(`${hidden} ${variants({ display: "grid" })}`).display).toBe("none");
  // A component's own class must win even over the strongest atomic layer.
  expect(styleOf(`${hidden} ${rowFlexClass}`).display).toBe("flex");
});

test("within a layer the later property and value win", () => {
  const focused = variants({ borderColor: "focused.default" });
  const error = variants({ borderColor: "support.error.medium" });
  // The error class is named last on the element, but focused.default comes later in the list of
  // line colours.
  expect(styleOf(`${focused} ${error}`).borderTopColor).toBe(rgb(color.focused.default));
  expect(styleOf(base({ border: "none", borderStyle: "solid" })).borderTopStyle).toBe("solid");
  expect(styleOf(base({ flex: 1, flexGrow: 0 })).flexGrow).toBe("0");
  // On a desktop `flex` is set through a device selector, which outweighs the plain class of
  // `flexGrow`, although that rule comes later. Without a device both weigh the same, and the
  // later 0 wins.
  expect(styleOf(base({ flex: 1, flexGrow: 0 }), ["desktop"]).flexGrow).toBe("1");
});

test("the values of a device hold on and under its element only", () => {
  const gap = base({ gap: ["xs", "sm", "lg"] });
  const gaps = [[], ["mobile"], ["tablet"], ["desktop"], ["desktop", "tablet"]].map(
    (devices) => styleOf(gap, devices).gap,
  );
  // Without a device, and under mobile, which has no selector of its own, xs gives 2px. Under both
  // a desktop and a tablet the two rules match with equal weight, so nearness doesn't count: lg
  // stands after sm in the spacing scale and its 12px wins.
  expect(gaps).toEqual(["2px", "2px", "4px", "12px", "12px"]);
  const own = document.createElement("div");
  own.className = gap;
  own.dataset.device = "tablet";
  page.append(own);
  expect(getComputedStyle(own).gap).toBe("4px");
  // With a value for tablets alone, nothing applies elsewhere and the gap keeps its initial value.
  expect(styleOf(base({ gap: { tablet: "md" } })).gap).toBe("normal");
});

test("tokens and sides arrive in the declarations", () => {
  const style = styleOf(base({ typography: "heading.h1.semibold", paddingLeft: "md" }));
  expect([style.fontSize, style.fontWeight, style.paddingLeft]).toEqual(["32px", "600", "8px"]);
  // Left stands for the start of the line, so in a right-to-left page the padding moves to the
  // right.
  page.dir = "rtl";
  expect(styleOf(base({ paddingLeft: "md" })).paddingRight).toBe("8px");
});

test("an unstyled control takes the looks that it is given and can still be dragged", () => {
  const className = `${unstyledClass} ${base({ display: "inline-flex", cursor: "pointer" })}`;
  const style = styleOf(className, [], "button");
  expect([style.display, style.cursor, style.borderTopWidth]).toEqual([
    "inline-flex",
    "pointer",
    "0px",
  ]);
  // The browser makes a draggable element so through its own style, which a reset that covers this
  // property would override. `style` is live and shows the change.
  page.querySelector("button")?.setAttribute("draggable", "true");
  expect(style.getPropertyValue("-webkit-user-drag")).toBe("element");
});

/**
 * The flags are spelled out as false because a compound variant that requires false doesn't match
 * a missing one, as the last test shows.
 */
const editable = { isReadOnly: false, isDisabled: false, isMultiLine: false, isFocused: false };

test.each([
  ["valid", { validationState: "valid", variant: "primary" }, color.border.medium],
  ["ghost at rest", { validationState: "valid", variant: "ghost", isHovered: false }, "#0000"],
  [
    "ghost hovered",
    { validationState: "valid", variant: "ghost", isHovered: true },
    color.border.medium,
  ],
  [
    "hovered",
    { validationState: "valid", variant: "primary", isHovered: true },
    color.border.strong,
  ],
  ["warning hovered", { validationState: "warning", isHovered: true }, color.border.strong],
  ["error", { validationState: "error" }, color.support.error.medium],
  ["error focused", { validationState: "error", isFocused: true }, color.focused.default],
  ["read-only", { variant: "primary", isReadOnly: true }, "#0000"],
] as const)("the border of a text field: %s", (_, state, expected) => {
  // The state is spread last, so a row can override the resting flags.
  const style = styleOf(textFieldFrameVariants({ ...editable, ...state }));
  expect(style.borderTopColor).toBe(rgb(expected));
});

test("a text field keeps its shape through its states", () => {
  const frame = (state: object) => styleOf(textFieldFrameVariants({ ...editable, ...state }));
  expect(frame({}).height).toBe("32px");
  expect(frame({ isMultiLine: true }).minHeight).toBe("60px");
  expect(frame({ isMultiLine: true }).resize).toBe("both");
  expect(frame({ isMultiLine: true, isReadOnly: true }).resize).toBe("none");
  expect(frame({ isReadOnly: true }).borderStartStartRadius).toBe("0px");
  expect(frame({ isReadOnly: true, variant: "primary" }).borderBottomColor).toBe(
    rgb(color.border.medium),
  );
  // Focus brings back the rounded corners that read-only takes away.
  expect(frame({ isReadOnly: true, isFocused: true }).borderStartStartRadius).toBe("2px");
  const icon = styleOf(textFieldIconVariants({ validationState: "error", isReadOnly: true }));
  expect(icon.color).toBe(rgb(color.icon.primary));
});

test("a compound variant that requires false doesn't match a missing value", () => {
  const given = { validationState: "valid", isHovered: true, variant: "ghost" } as const;
  const count = (className: string) => className.split(" ").length;
  const without = count(textFieldFrameVariants(given));
  // The same state with its false flags spelled out must gain exactly four names; if a missing
  // flag counted as false, both counts would be equal.
  expect(count(textFieldFrameVariants({ ...given, ...editable }))).toBe(without + 4);
});
