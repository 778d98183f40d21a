/*
 * Shows the popover as a modal example and in six placements. Both go through `Example`, which
 * hands its props on to `PopoverContent` and also reads `isNonModal` and `placement` from them to
 * set up the root and to label the button.
 */
import type { ReactNode } from "react";
import { Button } from "react-aria-components/Button";
import { Popover, PopoverContent, type PopoverContentProps, PopoverTrigger } from "./popover.tsx";
import { Box } from "./primitives/box.tsx";

function Example({ children, ...props }: PopoverContentProps & { readonly children?: ReactNode }) {
  // `defaultOpen` is just a starting value: the non-modal examples are open from the first render,
  // while `Modal` passes no `isNonModal` and so waits for a press of its button.
  return (
    <Popover type="dialog" defaultOpen={props.isNonModal}>
      <PopoverTrigger>
        {({ triggerProps, triggerRef }) => (
          <Button {...triggerProps} ref={triggerRef as React.RefObject<HTMLButtonElement>}>
            {props.placement ?? "Open"}
          </Button>
        )}
      </PopoverTrigger>
      <PopoverContent {...props}>
        <Box
          role="dialog"
          aria-label="Model"
          tabIndex={-1}
          padding="xl"
          borderRadius="sm"
          borderStyle="solid"
          borderWidth="1"
          borderColor="border.medium"
          backgroundColor="background.primary.subtle"
          color="text.primary"
          typography="body.md.regular"
        >
          {children ?? "A model for this task"}
        </Box>
      </PopoverContent>
    </Popover>
  );
}

export function Modal() {
  return <Example />;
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
