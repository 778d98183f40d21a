/*
 * Renders a single element as a dividing line. Its role and ARIA attributes come from useSeparator
 * and its look from separatorVariants, both fed with the same orientation, so that what is
 * announced matches what is drawn.
 */
import { type AriaAttributes, type ElementType, memo, type Ref } from "react";
import { useSeparator } from "react-aria/useSeparator";
import { joinClassNames } from "../styles/join-class-names.ts";
import type { RootProps } from "../utils/root-props.ts";
import { separatorVariants } from "./separator-styles.css.ts";

export interface SeparatorProps
  extends RootProps,
    Pick<AriaAttributes, "aria-label" | "aria-labelledby" | "aria-describedby" | "aria-details"> {
  /**
   * The direction of the line itself: a vertical one parts items that stand in a row.
   */
  readonly orientation?: "horizontal" | "vertical";
  readonly variant?: "primary" | "secondary";
  /** What to render; a `div` if nothing else is named. */
  readonly elementType?: string;
  /** Omits the separator role, for places where that role isn't allowed. */
  readonly UNSAFE_omitRole?: boolean;
  readonly id?: string;
  readonly ref?: Ref<HTMLElement>;
}

/** A thin line between two groups of things. */
export const Separator = memo(function Separator({
  orientation = "horizontal",
  variant = "primary",
  elementType = "div",
  UNSAFE_omitRole: omitRole = false,
  ...props
}: SeparatorProps) {
  // The hook needs the element type because an hr is a separator by nature and gets no explicit
  // role.
  const { separatorProps } = useSeparator({ ...props, orientation, elementType });
  const Root = elementType as ElementType;
  // The order of the spreads matters: the undefined values must come after the hook's props to
  // remove the role and the orientation from them.
  return (
    <Root
      {...separatorProps}
      {...(omitRole && { role: undefined, "aria-orientation": undefined })}
      ref={props.ref}
      data-orientation={orientation}
      data-block-id={props["data-block-id"]}
      data-block-class={props["data-block-class"]}
      className={joinClassNames(
        separatorVariants({ orientation, variant }),
        "PlinthUI-Separator",
        props.className,
      )}
      style={props.style}
    />
  );
});
