/*
 * Shows tooltips held open in their looks, at several placements and with a long text, and one
 * that waits for hover or focus. Open mounts each held tooltip inside its own padded Box, so that
 * it is laid out with its sample.
 */
import { useState } from "react";
import { ActionButton } from "../buttons/action-button.tsx";
import { Box } from "../primitives/box.tsx";
import { Tooltip, type TooltipProps } from "./tooltip.tsx";

/** An open tooltip with room around it, in the page's main part like everything that is always seen. */
function Open(props: TooltipProps) {
  // State and not a ref, because filling it has to cause a second render. In the first one there
  // is no element yet to serve as the portal's container, so only the empty Box is drawn.
  const [room, setRoom] = useState<HTMLElement | null>(null);
  return (
    <Box paddingX="8xl" paddingY="5xl" ref={setRoom}>
      {room && (
        <Tooltip isOpen portalContainer={room} {...props}>
          <ActionButton variant="secondary" label="Trigger" />
        </Tooltip>
      )}
    </Box>
  );
}

export function VariantsAndSizes() {
  return (
    <Box display="flex" flexWrap="wrap">
      <Open text="New task" />
      <Open text="New task" size="sm" />
      <Open text="New task" variant="inverse" />
      <Open text="New task" variant="inverse" size="sm" />
      <Open text="New task" variant="inverse" size="sm" includeArrow={false} />
    </Box>
  );
}

export function Placements() {
  return (
    <Box display="flex" flexWrap="wrap">
      {(["top", "bottom", "left", "right", "top start", "bottom end"] as const).map((placement) => (
        <Open key={placement} placement={placement} text={placement} />
      ))}
    </Box>
  );
}

/**
 * Far longer than the body's limit of 35ch, so the text has to wrap.
 */
export function LongText() {
  return (
    <Open text="Import this conversation again as a second, separate task, with the documents that it had at the time" />
  );
}

export function OnHoverAndFocus() {
  return (
    <Tooltip text="Opens after a second, or at once for the keyboard">
      <ActionButton variant="secondary" label="Rest here" />
    </Tooltip>
  );
}
