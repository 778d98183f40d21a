/*
 * Shows the popover as a modal example, with more content than usual, and in six placements.
 * `Example` passes its props to `PopoverContent` and wraps the children in a dialog, while the
 * trigger is a plain element that gets its props through context.
 */
import type { ReactNode } from "react";
import { ActionButton } from "../buttons/action-button.tsx";
import { Dialog } from "../dialogs/dialog.tsx";
import { Box } from "../primitives/box.tsx";
import { Popover, PopoverContent, type PopoverContentProps, PopoverTrigger } from "./popover.tsx";

function Example({ children, ...props }: PopoverContentProps & { readonly children?: ReactNode }) {
  // For non-modal examples `isOpen` is true with nothing to change it, so they stay open. The
  // others leave it undefined, and the popover keeps its own state.
  return (
    <Popover type="dialog" isOpen={props.isNonModal}>
      <PopoverTrigger>
        <ActionButton variant="secondary" label={props.placement ?? "Open"} />
      </PopoverTrigger>
      <PopoverContent {...props}>
        <Dialog size="content" aria-label="Model">
          <Box padding="xl" typography="body.md.regular">
            {children ?? "A model for this task"}
          </Box>
        </Dialog>
      </PopoverContent>
    </Popover>
  );
}

export function Modal() {
  return <Example />;
}

export function WithMuchContent() {
  // Sixty paragraphs make the content taller than common windows, which shows how the surface is
  // limited, 8 px from the edge.
  return (
    <Example placement="bottom start" includeArrow containerPadding={8}>
      {Array.from({ length: 60 }, (_, index) => `Model ${index + 1}`).map((name) => (
        <p key={name}>{name}</p>
      ))}
    </Example>
  );
}

export function Placements() {
  return (
    <Box display="flex" flexWrap="wrap" gap="9xl" padding="9xl">
      {(["top", "bottom", "left", "right", "bottom start", "bottom end"] as const).map(
        (placement) => (
          <Example key={placement} placement={placement} isNonModal includeArrow>
            Popover
          </Example>
        ),
      )}
    </Box>
  );
}
