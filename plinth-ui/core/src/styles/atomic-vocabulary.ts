/**
 * Holds the vocabulary of the atomic styles: the values of each property, the shorthands, the
 * devices, and the types derived from them. Both the class names and the stylesheet are generated
 * from these lists, so their order is meaningful. The order of properties and values decides which
 * rule wins within a layer, that of the shorthands which expansion wins, and that of the devices
 * what a position in a responsive list means. Moving an entry can therefore change looks without
 * any type error.
 */
const SPACING = [
  "xs",
  "sm",
  "md",
  "lg",
  "xl",
  "2xl",
  "3xl",
  "4xl",
  "5xl",
  "6xl",
  "7xl",
  "8xl",
  "9xl",
  "none",
] as const;

/**
 * As with spacing, "none" is no token but becomes 0. Standing last, it wins over the other radii
 * in the same layer.
 */
const RADII = ["xs", "sm", "md", "lg", "xl", "2xl", "full", "none"] as const;
const ALIGNMENT = ["stretch", "flex-start", "center", "flex-end"] as const;
const WEIGHTS = ["regular", "medium", "semibold"] as const;
/**
 * Only fills and borders use this whole list. The text and icon colours name their disabled state
 * separately, ahead of the other four.
 */
const STATES = ["enabled", "hovered", "active", "visited", "disabled"] as const;

/**
 * Twelve groups in three weights give 36 values. Headings run from small to large, so where two
 * meet in one layer the larger wins, and within one size the heavier weight does.
 */
const TYPOGRAPHY = paths(
  [
    "heading.h6",
    "heading.h5",
    "heading.h4",
    "heading.h3",
    "heading.h2",
    "heading.h1",
    "label.sm",
    "label.md",
    "label.lg",
    "body.sm",
    "body.md",
    "body.lg",
  ],
  WEIGHTS,
);

/**
 * Colours that marks, fills and lines share: 4 groups in 5 strengths, and the two focus colours,
 * 22 in all. The focus colours follow the support colours so that a focused border wins over an
 * error border in the same layer. Each list below begins with these, so its more specific colours
 * win over them.
 */
const EVERYWHERE = [
  ...paths(
    ["support.error", "support.success", "support.warning", "support.info"],
    ["subtler", "subtle", "medium", "strong", "stronger"],
  ),
  "focused.default",
  "focused.inset",
] as const;

const INTERACTIVE_FILLS = paths(["background.interactive"], STATES);

/**
 * The values of `color`. The interactive fills are included, so a mark can match a control's
 * background; "transparent" isn't, and is refused.
 */
const MARKS = [
  ...EVERYWHERE,
  "text.primary",
  "text.secondary",
  "text.helper",
  "text.placeholder",
  "text.interactive.disabled",
  "text.inverse",
  "text.oninteractive",
  ...paths(["text.interactive"], ["enabled", "hovered", "active", "visited"]),
  "icon.primary",
  "icon.secondary",
  "icon.interactive.disabled",
  "icon.inverse",
  "icon.oninteractive",
  ...paths(["icon.interactive"], ["enabled", "hovered", "active", "visited"]),
  ...INTERACTIVE_FILLS,
] as const;

/**
 * The values of `backgroundColor`. Text and icon colours are left out, so "text.primary" is
 * refused as a background.
 */
const FILLS = [
  ...EVERYWHERE,
  ...paths(
    ["background.primary", "background.secondary", "background.inverse"],
    ["subtle", "medium", "strong"],
  ),
  ...paths(["background.overlay"], ["subtle", "medium"]),
  ...paths(["background.positive"], ["subtle", "medium", "strong"]),
  ...INTERACTIVE_FILLS,
  "border.positive.interactive.enabled",
] as const;

/**
 * The values of border and outline colours. "transparent" comes last and so hides a line whatever
 * other colour the same layer gives it.
 */
const LINES = [
  ...EVERYWHERE,
  "border.subtle",
  "border.medium",
  "border.strong",
  "border.inverse",
  ...paths(["border.interactive"], STATES),
  "border.positive.interactive.enabled",
  ...paths(["border.positive"], ["medium", "strong", "subtle"]),
  "transparent",
] as const;

/**
 * The values that each atomic property takes. The stylesheet has its rules in this order, and of
 * two equally heavy ones the later wins: `borderStyle` over `border`, for instance.
 */
export const ATOMIC_SCALES = {
  paddingBlockStart: SPACING,
  paddingInlineEnd: SPACING,
  paddingBlockEnd: SPACING,
  paddingInlineStart: SPACING,
  marginBlockStart: SPACING,
  marginInlineEnd: SPACING,
  marginBlockEnd: SPACING,
  marginInlineStart: SPACING,
  gap: SPACING,

  borderStartStartRadius: RADII,
  borderStartEndRadius: RADII,
  borderEndStartRadius: RADII,
  borderEndEndRadius: RADII,

  boxShadow: ["low", "medium"],
  opacity: ["none", "low", "medium", "high"],
  typography: TYPOGRAPHY,
  color: MARKS,
  backgroundColor: FILLS,
  borderColor: LINES,
  outlineColor: LINES,

  position: ["relative", "absolute", "fixed"],
  display: ["none", "block", "flex", "inline-flex", "grid"],
  flexDirection: ["row", "column", "row-reverse", "column-reverse"],
  alignItems: ALIGNMENT,
  alignSelf: ALIGNMENT,
  flex: ["0", "1"],
  justifyContent: [...ALIGNMENT, "space-between"],
  justifySelf: ALIGNMENT,
  placeItems: ALIGNMENT,

  transition: ["transition.medium"],
  transitionProperty: ["transform", "opacity", "background-color"],

  flexWrap: ["wrap", "nowrap"],
  insetBlockStart: ["0"],
  insetBlockEnd: ["0"],
  insetInlineStart: ["0"],
  insetInlineEnd: ["0"],
  flexShrink: ["0"],
  flexGrow: ["0", "1"],
  width: ["full"],
  height: ["full"],
  cursor: ["pointer"],

  outline: ["none"],
  outlineStyle: ["solid"],
  outlineWidth: ["1", "2"],
  outlineOffset: ["-2", "-1", "1", "2"],
  border: ["none"],
  borderStyle: ["solid", "dashed"],
  borderWidth: ["1", "2"],
} as const satisfies Record<string, readonly string[]>;

/** The properties that may differ between device classes. */
export const RESPONSIVE_PROPERTIES = [
  "paddingBlockStart",
  "paddingInlineEnd",
  "paddingBlockEnd",
  "paddingInlineStart",
  "marginBlockStart",
  "marginInlineEnd",
  "marginBlockEnd",
  "marginInlineStart",
  "gap",
  "borderStartStartRadius",
  "borderStartEndRadius",
  "borderEndStartRadius",
  "borderEndEndRadius",
  "position",
  "display",
  "flexDirection",
  "alignItems",
  "alignSelf",
  "flex",
  "justifyContent",
  "justifySelf",
  "placeItems",
] as const;

/**
 * Names that stand for several properties. Left and right are the sides of a left-to-right text and
 * change places in a right-to-left one. Of two that set the same property, the later wins.
 */
export const SHORTHANDS = {
  paddingLeft: ["paddingInlineStart"],
  paddingRight: ["paddingInlineEnd"],
  paddingTop: ["paddingBlockStart"],
  paddingBottom: ["paddingBlockEnd"],
  padding: ["paddingBlockStart", "paddingBlockEnd", "paddingInlineStart", "paddingInlineEnd"],
  paddingX: ["paddingInlineStart", "paddingInlineEnd"],
  paddingY: ["paddingBlockStart", "paddingBlockEnd"],
  marginLeft: ["marginInlineStart"],
  marginRight: ["marginInlineEnd"],
  marginTop: ["marginBlockStart"],
  marginBottom: ["marginBlockEnd"],
  margin: ["marginBlockStart", "marginBlockEnd", "marginInlineStart", "marginInlineEnd"],
  marginX: ["marginInlineStart", "marginInlineEnd"],
  marginY: ["marginBlockStart", "marginBlockEnd"],
  borderRadius: [
    "borderStartStartRadius",
    "borderStartEndRadius",
    "borderEndStartRadius",
    "borderEndEndRadius",
  ],
  borderTopRadius: ["borderStartStartRadius", "borderStartEndRadius"],
  borderBottomRadius: ["borderEndStartRadius", "borderEndEndRadius"],
  borderLeftRadius: ["borderStartStartRadius", "borderEndStartRadius"],
  borderRightRadius: ["borderStartEndRadius", "borderEndEndRadius"],
  inset: ["insetBlockStart", "insetBlockEnd", "insetInlineEnd", "insetInlineStart"],
} as const satisfies Record<string, readonly AtomicProperty[]>;

/**
 * The device classes, in the order of a responsive array. `mobile` holds everywhere, the others on
 * and under an element whose `data-device` names them.
 */
export const DEVICES = ["mobile", "tablet", "desktop"] as const;

export type Device = (typeof DEVICES)[number];
/**
 * The types are read off the tables, so a new entry there is accepted in props without a second
 * declaration. This needs the tables to stay `as const`; otherwise their values would widen to
 * plain strings.
 */
export type AtomicProperty = keyof typeof ATOMIC_SCALES;
export type Shorthand = keyof typeof SHORTHANDS;
export type ResponsiveProperty = (typeof RESPONSIVE_PROPERTIES)[number];

/**
 * Joins every group with every step, keeping a group's steps together: groups a and b with steps x
 * and y give a.x, a.y, b.x, b.y. The order matters, as it becomes the order of the rules. Being
 * hoisted, the function can serve the lists above while the module loads.
 */
function paths<Group extends string, Step extends string>(
  groups: readonly Group[],
  steps: readonly Step[],
): `${Group}.${Step}`[] {
  // `as const` keeps the template literal type; without it the names would be mere strings and
  // misspelt tokens would pass the type check.
  return groups.flatMap((group) => steps.map((step) => `${group}.${step}` as const));
}
