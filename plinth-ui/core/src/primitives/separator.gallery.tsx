/*
 * Shows both looks of the line, horizontal in a grid and vertical between words in a flex row.
 */
import { Box } from "./box.tsx";
import { Separator } from "./separator.tsx";

export function Horizontal() {
  return (
    <Box display="grid" gap="xl">
      <Separator />
      <Separator variant="secondary" />
    </Box>
  );
}

export function Vertical() {
  return (
    <Box display="flex" gap="xl">
      One <Separator orientation="vertical" /> Two
      <Separator orientation="vertical" variant="secondary" /> Three
    </Box>
  );
}
