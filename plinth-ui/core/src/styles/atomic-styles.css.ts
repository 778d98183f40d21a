/*
 * Emits one global rule for each value of each atomic property in each of three layers. A rule
 * pairs the selector of a value with its declarations, and the selector takes its name from the
 * same function that names the classes on elements, so the two can't drift apart. Values that name
 * a token are looked up in the theme's variables; the others are written as plain CSS.
 */
import { themeTokenVars } from "@kyr/tokens/token-contract.ts";
import { type GlobalStyleRule, globalLayer, globalStyle } from "@vanilla-extract/css";
import { type AtomicLayer, atomicClassName, isResponsive } from "./atomic-classes.ts";
import { ATOMIC_SCALES, type AtomicProperty } from "./atomic-vocabulary.ts";
import { STYLE_LAYERS } from "./style-layers.ts";

/*
 * The rules behind the atomic classes, three times over. Every other stylesheet of the design
 * system comes after this one, so it also sets the order of the layers.
 */

for (const layer of Object.values(STYLE_LAYERS)) globalLayer(layer);

// The order of these loops is part of the result: within a layer, of two rules with equally heavy
// selectors, the one emitted later wins.
for (const layer of ["base", "variants", "compoundVariants"] as const) {
  for (const property of Object.keys(ATOMIC_SCALES) as AtomicProperty[]) {
    for (const value of ATOMIC_SCALES[property]) {
      globalStyle(selectorOf(layer, property, value), {
        "@layer": { [STYLE_LAYERS[layer]]: declarationsOf(property, value) },
      });
    }
  }
}

function selectorOf(layer: AtomicLayer, property: AtomicProperty, value: string): string {
  // The mobile class needs no device and so weighs less than the device selectors below, which
  // therefore override it within the same layer.
  const everywhere = `.${atomicClassName(layer, property, value)}`;
  if (!isResponsive(property)) return everywhere;
  const onDevices = (["tablet", "desktop"] as const).flatMap((device) => {
    const name = `.${atomicClassName(layer, property, value, device)}`;
    // The first selector reaches elements under the device's element, the second that element
    // itself.
    return [`[data-device=${device}] ${name}`, `[data-device=${device}]${name}`];
  });
  return [everywhere, ...onDevices].join(", ");
}

function declarationsOf(property: AtomicProperty, value: string): GlobalStyleRule {
  if (property !== "typography") return { [property]: cssValue(property, value) };
  const [category, size, weight] = value.split(".");
  // A typography token is a group of declarations, not a single value, so it serves as the whole
  // rule: "heading.h4.medium" leads to typography, heading, h4, medium.
  return tokenAt(themeTokenVars.typography, [category, size, weight]) as GlobalStyleRule;
}

function cssValue(property: AtomicProperty, value: string): string {
  switch (property) {
    case "boxShadow":
      return tokenAt(themeTokenVars.elevation, [value]);
    case "opacity":
      return tokenAt(themeTokenVars.opacity, [value]);
    case "color":
    case "backgroundColor":
    case "borderColor":
    case "outlineColor":
      // Colour names are paths of differing depth; "text.interactive.disabled" takes three steps.
      // Transparent is no token and must be caught first.
      return value === "transparent" ? "#0000" : tokenAt(themeTokenVars.color, value.split("."));
    case "outlineWidth":
    case "outlineOffset":
    case "borderWidth":
      return `${value}px`;
    case "transition":
      return "all .2s ease-in-out";
    case "placeItems":
      return value === "stretch" ? "stretch stretch" : value;
    case "width":
    case "height":
      return "100%";
  }
  // These names are told by their spelling, so a new property that ends in Radius or begins with
  // padding, margin or gap is read as a token step. What is left, such as "flex-start", is valid
  // CSS already.
  if (property.endsWith("Radius")) return lengthOf(themeTokenVars.rounded, value);
  if (/^(?:padding|margin|gap)/.test(property)) return lengthOf(themeTokenVars.spacing, value);
  return value;
}

function lengthOf(scale: object, step: string): string {
  return step === "none" ? "0" : tokenAt(scale, [step]);
}

/**
 * Follows the path down the tree. Object() turns a missing level into an empty object, so an
 * unknown path ends in undefined instead of throwing midway.
 */
function tokenAt(tree: object, path: (string | undefined)[]): string {
  return path.reduce<unknown>((below, step) => Object(below)[step ?? ""], tree) as string;
}
