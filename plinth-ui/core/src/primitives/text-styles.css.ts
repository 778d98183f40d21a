/*
 * Gives running text its classes from a type and a size. Colour depends on the type alone, while
 * the typography belongs to the pair, so the sizes are empty themselves and the compound variants
 * carry the fonts. A pair without an entry keeps the typography of the base: label and value in
 * sm, and helper in md and lg, are all set in label.md.medium.
 */
import { variantStyles } from "../styles/style-toolkit.ts";

/** The looks of running text: its colour comes from the type, its size from type and size. */
export const textStyleTable = variantStyles({
  base: { atomic: { typography: "label.md.medium" }, own: {} },
  variants: {
    type: {
      title: { atomic: { color: "text.primary" } },
      subtitle: { atomic: { color: "text.primary" } },
      body: { atomic: { color: "text.primary" } },
      label: { atomic: { color: "text.secondary" } },
      value: { atomic: { color: "text.secondary" } },
      helper: { atomic: { color: "text.helper" } },
    },
    size: { sm: { own: {} }, md: { own: {} }, lg: { own: {} } },
  },
  compoundVariants: [
    typeset("title", "sm", "heading.h6.medium"),
    typeset("title", "md", "heading.h5.medium"),
    typeset("title", "lg", "heading.h4.medium"),
    typeset("subtitle", "sm", "label.md.semibold"),
    typeset("subtitle", "md", "label.lg.semibold"),
    typeset("subtitle", "lg", "label.lg.semibold"),
    typeset("body", "sm", "body.sm.regular"),
    typeset("body", "md", "body.md.regular"),
    typeset("body", "lg", "body.md.regular"),
    typeset("label", "md", "label.lg.medium"),
    typeset("label", "lg", "label.lg.medium"),
    typeset("value", "md", "label.lg.medium"),
    typeset("value", "lg", "label.lg.medium"),
    typeset("helper", "sm", "label.sm.medium"),
  ],
});

/**
 * Makes the compound variant for one pair of type and size. As a function declaration it is
 * hoisted, so the table above can call it while the module loads. The type parameters keep the
 * exact literals, which plain string parameters would widen.
 */
function typeset<
  Type extends "title" | "subtitle" | "body" | "label" | "value" | "helper",
  Size extends "sm" | "md" | "lg",
  const Typography extends string,
>(type: Type, size: Size, typography: Typography) {
  return { when: { type, size }, looks: { atomic: { typography } } };
}
