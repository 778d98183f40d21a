import type { CSSProperties } from "react";

/** Names that a page gives to a component's root element, to find it again. */
export interface BlockProps {
  readonly "data-block-id"?: string;
  readonly "data-block-class"?: string;
}

/** What nearly every component takes for its root element. */
export interface RootProps extends BlockProps {
  readonly className?: string;
  readonly style?: CSSProperties;
}
