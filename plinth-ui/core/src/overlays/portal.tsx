import { type ReactNode, type Ref, useContext } from "react";
import { Overlay } from "react-aria/Overlay";
import { useUNSAFE_PortalContext } from "react-aria/PortalProvider";
import { useObjectRef } from "react-aria/useObjectRef";
import { joinClassNames } from "../styles/join-class-names.ts";
import { ThemeContext } from "../theme/theme-context.ts";
import { ThemeProvider } from "../theme/theme-provider.tsx";
import type { RootProps } from "../utils/root-props.ts";
import { useIsHidden } from "../utils/widget-internals.ts";
import { useFocusReturn } from "./focus-return.ts";

export interface OverlayPortalProps {
  /** Where the content is rendered; the document's body by default. */
  readonly portalContainer?: Element;
  /** Lets focus leave during the exit animation. */
  readonly isExiting?: boolean;
  /** Neither keeps focus inside nor gives it back afterwards. */
  readonly disableFocusManagement?: boolean;
  /** Keeps Tab inside, as any dialog in it does by itself. */
  readonly shouldContainFocus?: boolean;
  /** Finds the element to give the focus back to; the one that had it before by default. */
  readonly restoreFocus?: () => HTMLElement | null | false;
  readonly children?: ReactNode;
}

/** Renders an overlay's content elsewhere in the document, in its own focus scope. */
export function OverlayPortal(props: OverlayPortalProps) {
  // A collection first renders its items in a hidden tree to count them. Overlays are skipped
  // there.
  return useIsHidden() ? null : <Overlay {...props}>{props.children}</Overlay>;
}

/** Where a component renders its overlay: into its own `portalContainer`, or the application's. */
export function usePortalContainer(portalContainer?: Element): Element | undefined {
  const { getContainer } = useUNSAFE_PortalContext();
  return portalContainer ?? getContainer?.() ?? undefined;
}

export interface PortalProps extends RootProps, Omit<OverlayPortalProps, "restoreFocus"> {
  readonly ref?: Ref<HTMLDivElement>;
}

/** An `OverlayPortal` whose content looks as it would where the component stands. */
export function Portal({
  children,
  className,
  style,
  ref,
  "data-block-id": blockId,
  "data-block-class": blockClass,
  ...overlayProps
}: PortalProps) {
  const { setTheme, ...themeProps } = useContext(ThemeContext);
  const rootRef = useObjectRef(ref);
  const { isExiting = false, disableFocusManagement: isDisabled = false } = overlayProps;
  const findOpener = useFocusReturn(rootRef, { isExiting, isDisabled });
  return (
    <OverlayPortal {...overlayProps} restoreFocus={findOpener}>
      <ThemeProvider
        {...themeProps}
        ref={rootRef}
        className={joinClassNames("PlinthUI-Portal", className)}
        style={style}
        data-block-id={blockId}
        data-block-class={blockClass}
      >
        {children}
      </ThemeProvider>
    </OverlayPortal>
  );
}
