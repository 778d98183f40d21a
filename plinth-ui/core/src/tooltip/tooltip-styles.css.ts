import { fixedStyle, type Look, variantStyles } from "../styles/style-toolkit.ts";

/** The width and height, in px, of the square whose corner is the arrow. */
const ARROW_SQUARE = 13 / Math.SQRT2;

export const surfaceClass = fixedStyle("base", { own: { display: "block", width: "max-content" } });

const fill = {
  default: { atomic: { backgroundColor: "background.inverse.strong" } },
  inverse: { atomic: { backgroundColor: "background.primary.subtle", boxShadow: "medium" } },
} as const;

export const bodyVariants = variantStyles({
  base: {
    atomic: { display: "block", position: "relative", borderRadius: "sm" },
    own: { maxInlineSize: "35ch", overflowWrap: "break-word" },
  },
  variants: {
    variant: {
      default: inBaseLayer({ ...fill.default.atomic, color: "text.inverse" }),
      inverse: inBaseLayer({
        ...fill.inverse.atomic,
        color: "text.primary",
        // A shadow alone doesn't set it off from a dark page.
        outlineStyle: "solid",
        outlineWidth: "1",
        outlineOffset: "-1",
        outlineColor: "border.subtle",
      }),
    },
    size: {
      sm: inBaseLayer({ paddingX: "md", paddingY: "sm", typography: "label.sm.medium" }),
      md: inBaseLayer({ paddingX: "xl", paddingY: "md", typography: "body.md.medium" }),
    },
  },
});

/** A square on its corner, half under the body, so that the body's shadow is its shadow too. */
export const arrowVariants = variantStyles({
  base: {
    atomic: { position: "absolute" },
    own: {
      width: ARROW_SQUARE,
      height: ARROW_SQUARE,
      transform: "translate(-50%, -50%) rotate(45deg)",
    },
  },
  variants: {
    variant: fill,
    placement: {
      top: { own: { top: "100%" } },
      bottom: { own: { top: 0 } },
      left: { own: { left: "100%" } },
      right: { own: { left: 0 } },
    },
  },
});

/** For a variant that sets only what the default look leaves alone, and so has nothing to override. */
function inBaseLayer(atomic: Look["atomic"]): Look {
  return { atomic, atomicLayer: "base" };
}
