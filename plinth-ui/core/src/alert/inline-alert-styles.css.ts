import { variantStyles } from "../styles/style-toolkit.ts";

/** The width of the compact layout, which stacks the text and the buttons. */
const COMPACT_WIDTH = 240;

export const alertVariants = variantStyles({
  base: {
    atomic: { display: "flex", borderRadius: "sm", color: "text.primary" },
    own: { boxSizing: "border-box" },
  },
  variants: {
    variant: {
      info: { atomic: { backgroundColor: "support.info.subtler" } },
      warning: { atomic: { backgroundColor: "support.warning.subtler" } },
      error: { atomic: { backgroundColor: "support.error.subtler" } },
      success: { atomic: { backgroundColor: "support.success.subtler" } },
    },
    arrangement: {
      single: {
        atomic: {
          alignItems: "center",
          justifyContent: "space-between",
          gap: "md",
          paddingX: "lg",
        },
        own: { minHeight: 44 },
      },
      multi: {
        atomic: {
          alignItems: "flex-start",
          justifyContent: "space-between",
          gap: "md",
          paddingX: "lg",
          paddingY: "sm",
        },
      },
      compact: {
        atomic: { flexDirection: "column-reverse", padding: "lg" },
        own: { width: COMPACT_WIDTH },
      },
    },
    /** A button has its own padding around its text or icon. */
    hasButton: { true: {} },
  },
  compoundVariants: [
    {
      when: { arrangement: "single", hasButton: true },
      looks: { atomic: { paddingInlineEnd: "sm" } },
    },
    {
      when: { arrangement: "multi", hasButton: true },
      looks: { atomic: { paddingInlineEnd: "sm" } },
    },
  ],
});

/** The icon and the text, in the size of the text. */
export const contentVariants = variantStyles({
  base: { atomic: { display: "flex", gap: "md" }, own: { minWidth: 0 } },
  variants: {
    size: {
      sm: { atomic: { typography: "body.sm.regular" } },
      md: { atomic: { typography: "body.md.regular" } },
    },
    arrangement: {
      single: { atomic: { alignItems: "flex-start", paddingY: "md" } },
      multi: { atomic: { alignItems: "flex-start", paddingY: "md" } },
      compact: { atomic: { flexDirection: "column", alignItems: "flex-start" } },
    },
  },
});

export const textVariants = variantStyles({
  base: { own: { minWidth: 0, overflowWrap: "anywhere" } },
  variants: {
    arrangement: {
      // A description that has no room beside the title goes under it.
      single: { atomic: { display: "flex", flexWrap: "wrap" }, own: { columnGap: 8 } },
      multi: {},
      compact: {},
    },
  },
});

export const titleVariants = variantStyles({
  base: { atomic: { margin: "none" } },
  variants: {
    size: {
      sm: { atomic: { typography: "body.sm.semibold" } },
      md: { atomic: { typography: "body.md.semibold" } },
    },
  },
});

/** As high as a line of the text beside it, so that the two are level. */
export const iconVariants = variantStyles({
  base: { atomic: { flexShrink: "0" }, own: { marginBlock: "calc((1lh - 16px) / 2)" } },
  variants: {
    variant: {
      info: { atomic: { color: "support.info.medium" } },
      warning: { atomic: { color: "support.warning.medium" } },
      error: { atomic: { color: "support.error.medium" } },
      success: { atomic: { color: "support.success.medium" } },
    },
  },
});

export const actionsVariants = variantStyles({
  base: { atomic: { display: "flex", alignItems: "center", flexShrink: "0" } },
  variants: {
    arrangement: {
      single: {},
      multi: { atomic: { alignSelf: "flex-start" } },
      // Aligns the cross itself, rather than its button, with the edges of the text.
      compact: {
        atomic: { alignSelf: "flex-end" },
        own: { marginBlockStart: -8, marginInlineEnd: -8 },
      },
    },
  },
});
