import type { ComponentPropsWithRef, ElementType, ReactNode } from "react";
import { type AtomicStyleProps, atomicClasses } from "../styles/atomic-classes.ts";
import "../styles/atomic-styles.css.ts";
import { joinClassNames } from "../styles/join-class-names.ts";

export type BoxProps<Element extends ElementType = "div"> = AtomicStyleProps & {
  /** What to render; a `div` if nothing else is named. */
  readonly elementType?: Element;
  readonly children?: ReactNode;
} & Omit<ComponentPropsWithRef<Element>, keyof AtomicStyleProps | "elementType" | "children">;

/** Whether a prop of `Box` is a style prop rather than an attribute of its element. */
function isAtomicStyleProp(name: string): name is keyof AtomicStyleProps {
  return atomicClasses.properties.has(name);
}

/** An element whose looks are given as props: `<Box padding="lg" color="text.secondary">`. */
export function Box<Element extends ElementType = "div">({
  elementType,
  children,
  ...props
}: BoxProps<Element>) {
  const Root: ElementType = elementType ?? "div";
  const looks: Record<string, unknown> = {};
  const rest: Record<string, unknown> = {};
  for (const [name, value] of Object.entries(props))
    (isAtomicStyleProp(name) ? looks : rest)[name] = value;
  const className = joinClassNames(atomicClasses(looks), "PlinthUI-Box", rest.className);
  return (
    <Root {...rest} className={className}>
      {children}
    </Root>
  );
}
