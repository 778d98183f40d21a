/*
 * Renders the labelled content of an overlay, either as a plain section or, inside a modal in
 * drawer mode, as a drawer with its own header. Both forms provide a context through which the
 * title inside learns the id to carry and whether to hide. In a section the title simply stays
 * where it is written. In a drawer its text is read back from the DOM after rendering and shown in
 * the header instead, so a drawer renders at least twice before its title is settled.
 */
import { propertyOf } from "@kyr/tokens/token-contract.ts";
import {
  type CSSProperties,
  cloneElement,
  createContext,
  type HTMLAttributes,
  isValidElement,
  type ReactElement,
  type ReactNode,
  type Ref,
  type RefObject,
  useContext,
  useLayoutEffect,
  useMemo,
  useState,
} from "react";
import { mergeProps } from "react-aria/mergeProps";
import { mergeRefs } from "react-aria/mergeRefs";
import type { AriaDialogProps } from "react-aria/useDialog";
import { useFocusRing } from "react-aria/useFocusRing";
import { useId } from "react-aria/useId";
import { useObjectRef } from "react-aria/useObjectRef";
import { modalDialogContext } from "../overlays/modal-contexts.ts";
import { overlayContainerContext } from "../overlays/overlay-contexts.ts";
import { Text } from "../primitives/text.tsx";
import { stateAttributes } from "../primitives/ui-state.ts";
import { joinClassNames } from "../styles/join-class-names.ts";
import { useAccessibleNameText } from "../utils/accessible-name.ts";
import { getElementByIdInRoot } from "../utils/element-by-id.ts";
import type { BlockProps } from "../utils/root-props.ts";
import { availableWidthVar, bottomClass, dialogVariants } from "./dialog-styles.css.ts";
import { Drawer } from "./drawer.tsx";
import { useDialogBehavior } from "./use-dialog-behavior.ts";

interface DialogTitleContextValue {
  /** The id by which the title names the dialog, if it does. */
  readonly titleProps?: { readonly id?: string };
  /** Whether the title is shown elsewhere already. */
  readonly isTitleHidden?: boolean;
}

/**
 * With the empty default, a title outside of any dialog gets no id and stays visible.
 */
const dialogTitleContext = createContext<DialogTitleContextValue>({});

export interface DialogProps
  extends AriaDialogProps,
    BlockProps,
    Omit<HTMLAttributes<HTMLElement>, keyof AriaDialogProps> {
  /** How wide the dialog may be; "content" is as wide as what is in it. */
  readonly size?: "sm" | "md" | "lg" | "content";
  readonly variant?: "primary" | "ghost";
  /** Becomes a drawer, with a header and a close button, in a modal that slides in from the bottom. */
  readonly inheritDrawer?: boolean;
  readonly drawerBackground?: "subtle" | "medium";
  readonly ref?: Ref<HTMLElement>;
}

/** The labelled content of a modal or a popover. Takes the focus when it appears. */
export function Dialog({ inheritDrawer = false, drawerBackground, ...props }: DialogProps) {
  const { isDrawer, dialogRef, setDialogElement } = useContext(modalDialogContext);
  // The element goes to the caller, to the modal's ref and to the modal's state. The merged ref is
  // memoised because React detaches and attaches a ref whose identity changes, which would hand
  // null and then the element to the state setter after every render.
  const ref = useMemo(
    () => mergeRefs(props.ref, dialogRef, setDialogElement as Ref<HTMLElement>),
    [props.ref, dialogRef, setDialogElement],
  );
  // Both sides must agree: the modal has to be in drawer mode and the dialog has to opt in. A
  // dialog that does not opt in stays a section even in a drawer modal.
  return isDrawer && inheritDrawer ? (
    <DrawerDialog {...props} ref={ref} drawerBackground={drawerBackground} />
  ) : (
    <SectionDialog {...props} ref={ref} />
  );
}

type InnerDialogProps = Omit<DialogProps, "inheritDrawer">;

function SectionDialog({
  size = "md",
  variant = "primary",
  className,
  style,
  children,
  ref: outerRef,
  ...props
}: InnerDialogProps) {
  const { isDrawer, isWithinModal, dialogStyle } = useContext(modalDialogContext);
  const { shouldContainOverlays, containerWidth } = useContext(overlayContainerContext);
  // The behaviour hook needs an object ref to read the element from, while the caller may have
  // given a callback; this one serves both.
  const ref = useObjectRef(outerRef);
  const { dialogProps, titleProps } = useDialogBehavior(props, ref);
  const { focusProps, isFocusVisible } = useFocusRing();
  const titleId = titleProps.id;
  // Keyed on the id string, so that titles reading the context do not render again whenever the
  // hook returns a new object.
  const title = useMemo(() => ({ titleProps: { id: titleId } }), [titleId]);
  // A container 400 wide that overlays keep to gives "400px". Without such a container, or while
  // its width is missing or 0, the window's width counts.
  const availableWidth = shouldContainOverlays && containerWidth ? `${containerWidth}px` : "100vw";
  // The behaviour hook has had isEntering by now; it is taken out here because it would otherwise
  // land on the section as an attribute.
  const { isEntering: _, ...attributes } = props;
  // In the style, the caller's values override those from the modal, but the width variable comes
  // last and cannot be overridden. In a drawer modal the size gives way to "content".
  return (
    <dialogTitleContext.Provider value={title}>
      <section
        {...mergeProps(attributes, dialogProps, focusProps)}
        {...stateAttributes({ isFocusVisible })}
        ref={ref}
        data-overlay-type={isWithinModal ? "modal" : "popover"}
        className={joinClassNames(
          dialogVariants({ size: isDrawer ? "content" : size, variant, isFocusVisible }),
          isDrawer && bottomClass,
          "PlinthUI-Dialog",
          className,
        )}
        style={{ ...dialogStyle, ...style, [propertyOf(availableWidthVar)]: availableWidth }}
      >
        {children}
      </section>
    </dialogTitleContext.Provider>
  );
}

/**
 * Takes size and variant out of the props so that they do not reach the drawer, which would pass
 * them on to its element.
 */
function DrawerDialog({
  size: _size,
  variant: _variant,
  drawerBackground,
  style,
  children,
  ref: outerRef,
  ...props
}: InnerDialogProps) {
  const { closeDrawer, dialogStyle } = useContext(modalDialogContext);
  const ref = useObjectRef(outerRef);
  // A name given by the caller wins over a title inside, which is then neither looked up nor
  // hidden.
  const isNamed = Boolean(props["aria-label"] || props["aria-labelledby"]);
  const givenName = useAccessibleNameText(props, ref);
  const titleId = useId();
  // With a title "Plans" this is undefined in the first render and "Plans" after the layout
  // effect. The header then shows it and the title inside stays hidden. A title made of an icon
  // alone gives "", so it stays visible in its place.
  const titleText = useTextOf(titleId, ref, !isNamed);
  // Hidden where the header shows it, and until it is known whether it has a text to show there.
  const isTitleHidden = titleText === undefined || Boolean(titleText);
  const title = useMemo(
    () => (isNamed ? {} : { titleProps: { id: titleId }, isTitleHidden }),
    [isNamed, titleId, isTitleHidden],
  );
  // The title's id names the drawer even while that title is hidden, since aria-labelledby may
  // refer to hidden elements. Once the lookup has found no title (null), the id is dropped, as it
  // would point at nothing.
  return (
    <dialogTitleContext.Provider value={title}>
      <Drawer
        {...props}
        ref={ref}
        title={isNamed ? givenName : titleText}
        aria-labelledby={isNamed || titleText === null ? props["aria-labelledby"] : titleId}
        onCloseRequest={closeDrawer}
        background={drawerBackground}
        style={{ ...dialogStyle, ...style }}
        data-drawer
      >
        {children}
      </Drawer>
    </dialogTitleContext.Provider>
  );
}

/** The text of an element in `ref`: `null` if there is none, `undefined` before it was looked for. */
function useTextOf(
  id: string,
  ref: RefObject<HTMLElement | null>,
  isActive: boolean,
): string | null | undefined {
  const [text, setText] = useState<string | null>();
  // A layout effect reads the text before the browser paints, so the header is not seen empty
  // first.
  useLayoutEffect(() => {
    const root = ref.current;
    if (!root || !isActive) return;
    // The two empty results differ: null means that no element has the id, "" that there is one
    // without text.
    const read = () => setText(getElementByIdInRoot(root, id)?.textContent?.trim() ?? null);
    read();
    const observer = new MutationObserver(read);
    // The header lies within the observed root, so showing the text there triggers another read.
    // That read yields the same string, which leaves the state as it is, and the cycle ends.
    observer.observe(root, { characterData: true, childList: true, subtree: true });
    return () => observer.disconnect();
  }, [id, ref, isActive]);
  return text;
}

export interface DialogTitleProps {
  /** The heading, or the text for one. */
  readonly children?: ReactNode;
  readonly className?: string;
  readonly style?: CSSProperties;
  readonly ref?: Ref<HTMLElement>;
}

/** Names the dialog around it. */
export function DialogTitle({ children, className, style, ref }: DialogTitleProps) {
  const { titleProps, isTitleHidden = false } = useContext(dialogTitleContext);
  const hiddenProps = isTitleHidden ? { hidden: true } : {};
  // An inline display is needed beside the hidden attribute, because any display set by a class
  // would override what that attribute does.
  const hiddenStyle = isTitleHidden ? { display: "none" } : {};
  // Text, or several children at once, is wrapped in a heading here; a single element is taken to
  // be the heading itself and only receives the props.
  if (!isValidElement(children)) {
    return (
      <Text
        elementType="h3"
        size="sm"
        {...titleProps}
        {...hiddenProps}
        ref={ref as Ref<HTMLHeadingElement>}
        className={className}
        style={{ ...style, ...hiddenStyle }}
      >
        {children}
      </Text>
    );
  }
  const heading = children as ReactElement<
    HTMLAttributes<HTMLElement> & { ref?: Ref<HTMLElement> }
  >;
  // The id from the context replaces the heading's own, since the dialog refers to that one. Refs,
  // classes and styles are combined instead, and the hiding style comes last so that no given
  // display undoes it.
  return cloneElement(heading, {
    ...titleProps,
    ...hiddenProps,
    ref: mergeRefs(heading.props.ref, ref),
    className: joinClassNames(heading.props.className, className) || undefined,
    style: { ...heading.props.style, ...style, ...hiddenStyle },
  });
}
