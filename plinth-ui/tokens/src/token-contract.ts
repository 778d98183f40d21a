const INTERACTION_STATES = leaves("enabled", "hovered", "active", "visited", "disabled");
const RAMP = leaves("subtler", "subtle", "medium", "strong", "stronger");
const THREE_STEPS = leaves("subtle", "medium", "strong");
const TEXT_STYLE = leaves("font", "letterSpacing");
const TEXT_WEIGHTS = { regular: TEXT_STYLE, medium: TEXT_STYLE, semibold: TEXT_STYLE };
const TEXT_SIZES = { sm: TEXT_WEIGHTS, md: TEXT_WEIGHTS, lg: TEXT_WEIGHTS };

/** Every token there is, in the order in which its properties are listed and written. */
const TOKEN_TREE = {
  elevation: leaves("low", "medium"),
  opacity: leaves("none", "low", "medium", "high"),
  rounded: leaves("xs", "sm", "md", "lg", "xl", "2xl", "full"),
  spacing: leaves(
    ...(["xs", "sm", "md", "lg", "xl"] as const),
    ...(["2xl", "3xl", "4xl", "5xl", "6xl", "7xl", "8xl", "9xl"] as const),
  ),
  color: {
    support: { error: RAMP, success: RAMP, warning: RAMP, info: RAMP },
    focused: leaves("default", "inset"),
    background: {
      primary: THREE_STEPS,
      interactive: INTERACTION_STATES,
      inverse: THREE_STEPS,
      secondary: THREE_STEPS,
      overlay: leaves("subtle", "medium", "interactive"),
      positive: { ...THREE_STEPS, interactive: leaves("enabled") },
    },
    text: {
      ...leaves("primary", "secondary", "helper", "placeholder", "inverse", "oninteractive"),
      interactive: INTERACTION_STATES,
    },
    icon: {
      ...leaves("primary", "secondary", "inverse", "oninteractive"),
      interactive: INTERACTION_STATES,
    },
    border: {
      ...leaves("subtle", "medium", "strong", "inverse"),
      interactive: INTERACTION_STATES,
      positive: { interactive: leaves("enabled"), ...THREE_STEPS },
    },
  },
  typography: {
    heading: {
      h6: TEXT_WEIGHTS,
      h5: TEXT_WEIGHTS,
      h4: TEXT_WEIGHTS,
      h3: TEXT_WEIGHTS,
      h2: TEXT_WEIGHTS,
      h1: TEXT_WEIGHTS,
    },
    label: TEXT_SIZES,
    body: TEXT_SIZES,
  },
};

/** The same tree with a text at every leaf. */
type TextTree<T> = { readonly [K in keyof T]: T[K] extends null ? string : TextTree<T[K]> };

/** One value for every token. */
export type TokenValues = TextTree<typeof TOKEN_TREE>;

/**
 * The CSS reference of every token, such as `var(--plu-color-text-primary)`. Styles and components
 * name tokens only through it. The property names are read by other programs that are embedded in
 * the app's pages, so a token that is renamed here is renamed for them too.
 */
export const themeTokenVars: TokenValues = toReferences(TOKEN_TREE, "--plu");

/** The custom property behind a reference of the contract. */
export function propertyOf(reference: string): string {
  return reference.slice("var(".length, -")".length);
}

function leaves<Name extends string>(...names: Name[]): Record<Name, null> {
  return Object.fromEntries(names.map((name) => [name, null])) as Record<Name, null>;
}

function toReferences<T extends object>(tree: T, prefix: string): TextTree<T> {
  const entries = Object.entries(tree).map(([step, below]) => {
    const name = `${prefix}-${kebabCase(step)}`;
    return [step, below === null ? `var(${name})` : toReferences(below, name)];
  });
  return Object.freeze(Object.fromEntries(entries)) as TextTree<T>;
}

/** Words and numbers are set apart too: `2xl` is `2-xl`, `h1` is `h-1`. */
function kebabCase(step: string): string {
  return step.replace(/([a-z])(?=[A-Z])|([a-zA-Z])(?=\d)|(\d)(?=[a-zA-Z])/g, "$&-").toLowerCase();
}
