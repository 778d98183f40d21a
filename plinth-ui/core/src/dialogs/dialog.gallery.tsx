/*
 * Shows dialogs and drawers standing straight in a grid, with no modal or popover around them, so
 * that their looks can be compared side by side. One export renders a dialog for each of four
 * sizes and one for the ghost variant; the other renders a drawer for each background.
 */
import { CopyIcon } from "@kyr/icons/icons-24.tsx";
import { Box } from "../primitives/box.tsx";
import { Text } from "../primitives/text.tsx";
import { Dialog, type DialogProps, DialogTitle } from "./dialog.tsx";
import { Drawer } from "./drawer.tsx";

/**
 * The heading prints what sets the sample apart: the size if one is given, otherwise the variant,
 * so the last sample is headed "ghost".
 */
function Example(props: DialogProps) {
  return (
    <Dialog {...props}>
      <Box padding="xl">
        <DialogTitle>
          <Text elementType="h3" style={{ margin: 0 }}>
            {props.size ?? props.variant}
          </Text>
        </DialogTitle>
        <Text type="body">What the dialog is about</Text>
      </Box>
    </Dialog>
  );
}

export function SizesAndVariants() {
  return (
    <Box display="grid" gap="xl" justifyContent="flex-start">
      <Example size="sm" />
      <Example size="md" />
      <Example size="lg" />
      <Example size="content" />
      <Example variant="ghost" />
    </Box>
  );
}

export function Drawers() {
  return (
    <Box display="grid" gap="xl">
      {(["medium", "subtle"] as const).map((background) => (
        <Drawer
          key={background}
          title="Cited pages"
          background={background}
          action={{ icon: CopyIcon, "aria-label": "Copy" }}
          // As wide as its place here, not as the whole window.
          style={{ maxWidth: "100%" }}
        >
          <Box padding="lg" typography="body.md.regular">
            Page 3
          </Box>
        </Drawer>
      ))}
    </Box>
  );
}
