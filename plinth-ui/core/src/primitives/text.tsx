import type { ComponentPropsWithRef, ElementType, ReactNode } from "react";
import { useContextProps } from "react-aria-components/slots";
import { TextContext } from "react-aria-components/Text";
import { joinClassNames } from "../styles/join-class-names.ts";
import { textStyleTable } from "./text-styles.css.ts";

interface OwnProps {
  /** What the text is for, which decides its colour and, with the size, its type; "title" by default. */
  readonly type?: "title" | "subtitle" | "body" | "label" | "value" | "helper";
  readonly size?: "sm" | "md" | "lg";
  /**
   * The slot that this text fills in the enclosing menu item or list option, such as "description".
   * The item links the text to itself for screen readers.
   */
  readonly slot?: string;
  readonly children?: ReactNode;
}

export type TextProps<Element extends ElementType = "span"> = OwnProps & {
  /** What to render; a `span` if nothing else is named. */
  readonly elementType?: Element;
} & Omit<ComponentPropsWithRef<Element>, keyof OwnProps | "elementType">;

/** Text in the type and colours of the theme. */
export function Text<Element extends ElementType = "span">({ ref, ...props }: TextProps<Element>) {
  // Without its own slot, a text must not receive the props meant for the item's label.
  const [merged, mergedRef] = useContextProps(
    { ...props, slot: props.slot ?? null } as OwnProps & Record<string, unknown>,
    ref,
    TextContext,
  );
  const { elementType, type = "title", size = "md", className, ...rest } = merged;
  const Root = (elementType ?? "span") as ElementType;
  return (
    <Root
      {...rest}
      ref={mergedRef}
      className={joinClassNames(textStyleTable({ type, size }), "PlinthUI-Text", className)}
    />
  );
}
