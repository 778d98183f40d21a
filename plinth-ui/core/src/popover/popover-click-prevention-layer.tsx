import {
  type CSSProperties,
  type ReactNode,
  type RefObject,
  useContext,
  useEffect,
  useState,
} from "react";
import { createPortal } from "react-dom";
import { popoverSafetyContext } from "../overlays/popover-contexts.ts";
import { useElementSize } from "../utils/use-element-size.ts";

/** How long, in ms, the press that closed a popover may go on. */
const PRESS_DURATION = 300;

interface PopoverClickPreventionLayerProps {
  readonly isOpen: boolean;
  /** The popover's surface, while there is one. */
  readonly popoverContent: RefObject<HTMLElement | null>;
  readonly portalContainer?: Element;
  /** Where the surface lies. */
  readonly style: CSSProperties;
  readonly children?: ReactNode;
}

/**
 * A layer behind a popover that briefly outlasts it, so that the click of the press that closed the
 * popover doesn't reach the element underneath.
 */
export function PopoverClickPreventionLayer({
  isOpen,
  popoverContent,
  portalContainer,
  style,
  children,
}: PopoverClickPreventionLayerProps) {
  const isShown = useLingering(isOpen);
  const size = useElementSize(popoverContent, isOpen);
  const { setIsPopoverSafelyClosed } = useContext(popoverSafetyContext);
  useEffect(() => {
    if (!isShown) return;
    setIsPopoverSafelyClosed(false);
    return () => setIsPopoverSafelyClosed(true);
  }, [isShown, setIsPopoverSafelyClosed]);
  return (
    <>
      {isShown &&
        createPortal(
          <div
            aria-hidden
            className="PlinthUI-Popover-ClickPreventionLayer"
            data-testid="event-leak-prevention-layer"
            // With the popover's z-index and earlier in the document, the layer is directly behind
            // it.
            style={{ ...style, ...size, position: "absolute" }}
          />,
          portalContainer ?? document.body,
        )}
      {children}
    </>
  );
}

/** True while `isActive`, and for the duration of a press afterwards. */
function useLingering(isActive: boolean): boolean {
  const [isLingering, setIsLingering] = useState(isActive);
  useEffect(() => {
    if (isActive) {
      setIsLingering(true);
      return;
    }
    const timer = setTimeout(() => setIsLingering(false), PRESS_DURATION);
    return () => clearTimeout(timer);
  }, [isActive]);
  return isActive || isLingering;
}
