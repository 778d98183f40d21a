/*
 * Styles the parts of a text field, from the box around it down to its icon, grip and message.
 * Looks that depend on state are variant functions; the label and the grip have one look and are
 * fixed classes. The frame draws the border, while the input inside gives up its own border,
 * outline and background, so focus and errors show on the frame. Compound variants settle the
 * border where variant, hover, focus and read-only meet; a ghost frame turns transparent only in
 * the state "valid", so an error keeps its border. In a multi-line field the frame is resized, not
 * the text area.
 */
import { themeTokenVars } from "@kyr/tokens/token-contract.ts";
import { fixedStyle, variantStyles } from "../styles/style-toolkit.ts";
import { directionVar } from "../styles/theme-vars.ts";

/**
 * Styles under `own` hold plain CSS values, so the token names that `atomic` takes, such as
 * "text.primary", are of no use there and the variables come from here. The read-only frame builds
 * `1px solid ${color.border.medium}` from one: it makes the whole border transparent first and
 * sets the bottom line after that, since in the other order the transparent colour would cover the
 * bottom line too. The sizes under `own` hang together as well: a multi-line frame is at least 60
 * high including its border, which leaves 60 - 2 * 1 = 58, the least height of the text area.
 */
const { color } = themeTokenVars;

/** The whole field: label row, frame and message. */
export const textFieldRootVariants = variantStyles({
  base: { atomic: { width: "full" }, own: {} },
  variants: {
    labelPosition: {
      top: { atomic: { display: "flex", flexDirection: "column" } },
      start: {
        atomic: {
          display: "flex",
          flexDirection: "row",
          justifyContent: "space-between",
          gap: "md",
        },
      },
    },
  },
});

/** The label and, when it stands at the start, the message under it. */
export const textFieldLabelRowVariants = variantStyles({
  base: { atomic: { display: "inline-flex" }, own: {} },
  variants: {
    labelPosition: {
      top: { atomic: { marginBlockEnd: "md" } },
      start: { atomic: { paddingBlockStart: "none", flexDirection: "column" } },
    },
    hasMessage: { true: { own: {} } },
  },
  compoundVariants: [
    {
      when: { labelPosition: "start", hasMessage: false },
      looks: { atomic: { justifyContent: "center" } },
    },
  ],
});

/**
 * Holds colour and typography alone, as the label looks the same in an error, when disabled and
 * when read-only; an error colours the frame, the icon and the message instead. Where the label
 * stands is up to `textFieldLabelRowVariants`. On top, that row keeps a gap below itself. At the
 * start it becomes a column, so that the message can stand under the label, and without a message
 * it centres the label along the height of the row.
 */
export const textFieldLabelClass = fixedStyle("base", {
  atomic: { color: "text.secondary", typography: "label.md.medium" },
});

/** The border around the input, its state icon and its resize grip. */
export const textFieldFrameVariants = variantStyles({
  base: {
    atomic: {
      borderRadius: "xs",
      display: "flex",
      flexDirection: "row",
      borderWidth: "1",
      borderStyle: "solid",
      borderColor: "border.medium",
      alignItems: "center",
    },
    own: { boxSizing: "border-box", height: 32, overflow: "hidden" },
  },
  variants: {
    validationState: {
      valid: { own: {} },
      error: { atomic: { borderColor: "support.error.medium" } },
      warning: { own: {} },
    },
    isHovered: { true: { own: {} } },
    isFocused: {
      true: {
        atomic: {
          borderRadius: "xs",
          borderWidth: "1",
          borderStyle: "solid",
          borderColor: "focused.default",
          outlineWidth: "1",
          outlineStyle: "solid",
          outlineColor: "focused.default",
          outlineOffset: "-2",
        },
      },
    },
    isDisabled: { true: { own: { cursor: "not-allowed" } } },
    variant: { primary: { own: {} }, ghost: { own: {} } },
    isReadOnly: { true: { atomic: { borderRadius: "none" } } },
    isMultiLine: {
      true: {
        atomic: { alignItems: "stretch" },
        own: {
          resize: "both",
          maxWidth: "100%",
          height: "auto",
          minHeight: 60,
          position: "relative",
          "::-webkit-resizer": { display: "none" },
        },
      },
    },
  },
  compoundVariants: [
    {
      when: { variant: "ghost", isHovered: true, isFocused: false, validationState: "valid" },
      looks: { atomic: { borderColor: "border.medium", borderStyle: "solid", borderWidth: "1" } },
    },
    {
      when: { variant: "ghost", isFocused: false, isHovered: false, validationState: "valid" },
      looks: { atomic: { borderColor: "transparent" } },
    },
    {
      when: {
        isHovered: true,
        validationState: "valid",
        isDisabled: false,
        isReadOnly: false,
        isFocused: false,
        variant: "primary",
      },
      looks: { atomic: { borderColor: "border.strong" } },
    },
    {
      when: {
        isHovered: true,
        validationState: "warning",
        isDisabled: false,
        isReadOnly: false,
        isFocused: false,
      },
      looks: { atomic: { borderColor: "border.strong" } },
    },
    {
      when: { isReadOnly: true, variant: "primary", isFocused: false },
      looks: {
        own: { borderColor: "transparent", borderBottom: `1px solid ${color.border.medium}` },
      },
    },
    {
      when: { isReadOnly: true, isFocused: true },
      looks: { atomic: { borderRadius: "xs" } },
    },
    {
      when: { isHovered: true, isFocused: false, isDisabled: false, isReadOnly: false },
      looks: { own: { transition: "border-color 0.2s ease-in-out" } },
    },
    { when: { isMultiLine: true, isReadOnly: true }, looks: { own: { resize: "none" } } },
    { when: { isMultiLine: true, isDisabled: true }, looks: { own: { resize: "none" } } },
  ],
});

/** The input or text area itself. */
export const textFieldInputVariants = variantStyles({
  base: {
    atomic: {
      padding: "md",
      color: "text.primary",
      width: "full",
      border: "none",
      outline: "none",
      typography: "label.md.medium",
    },
    own: {
      boxSizing: "border-box",
      height: "inherit",
      textAlign: "inherit",
      backgroundColor: "transparent",
      "::placeholder": { color: color.text.placeholder },
    },
  },
  variants: {
    isDisabled: {
      true: {
        own: {
          cursor: "inherit",
          color: color.text.interactive.disabled,
          "::placeholder": { color: color.text.interactive.disabled },
        },
      },
    },
    labelPosition: { top: { own: {} }, start: { own: { textAlign: "end" } } },
    isMultiLine: {
      true: {
        own: { resize: "none", height: "auto", minHeight: 58, overflow: "auto" },
      },
    },
  },
});

/** The icon for the read-only, error and warning states. */
export const textFieldIconVariants = variantStyles({
  base: { atomic: { marginInlineEnd: "md", display: "inline-flex", flexShrink: "0" }, own: {} },
  variants: {
    validationState: {
      valid: { own: {} },
      error: { atomic: { color: "support.error.medium" } },
      warning: { atomic: { color: "support.warning.medium" } },
    },
    isReadOnly: { true: { atomic: { color: "icon.primary" } } },
    isMultiLine: { true: { atomic: { marginBlockStart: "md", alignSelf: "flex-start" } } },
  },
});

/** The corner by which a multi-line field is resized. */
export const textFieldGripClass = fixedStyle("top", {
  atomic: { display: "inline-flex" },
  own: {
    width: 8,
    height: 8,
    position: "absolute",
    insetBlockEnd: 2,
    insetInlineEnd: 2,
    pointerEvents: "none",
    color: color.text.helper,
    transform: `scaleX(${directionVar})`,
  },
});

/** The line that shows the field's description, its error or its warning. */
export const fieldMessageVariants = variantStyles({
  base: {
    atomic: { paddingBlockStart: "sm", color: "text.helper", typography: "label.sm.medium" },
    own: {},
  },
  variants: {
    hasError: { true: { atomic: { color: "support.error.medium" } } },
    labelPosition: {
      start: { own: { width: "fit-content", maxWidth: 100 } },
      top: { own: {} },
    },
  },
});
