/*
 * Shows the text field in its states, once for each look: the default, ghost, with the label at
 * the start, and multi-line. The exported functions differ merely in the props that they hand to
 * `EveryState`.
 */
import type { ReactNode } from "react";
import { Box } from "../primitives/box.tsx";
import { TextInput, type TextInputProps } from "./text-input.tsx";

function Grid({ children }: { readonly children: ReactNode }) {
  return (
    <Box
      display="grid"
      gap="2xl"
      style={{ gridTemplateColumns: "repeat(auto-fit, minmax(240px, 1fr))", alignItems: "start" }}
    >
      {children}
    </Box>
  );
}

/**
 * The given props are spread last, so they win over what a field sets itself. With `rows={3}` and
 * `isMultiLine`, for example, all six fields become text areas of three lines.
 */
function EveryState(props: TextInputProps) {
  return (
    <Grid>
      <TextInput label="Server" placeholder="https://" {...props} />
      <TextInput label="Key" description="It stays on this machine." {...props} />
      <TextInput label="Key" defaultValue="abc" errorMessage="This is no key." {...props} />
      <TextInput
        label="Server"
        defaultValue="http://a.example"
        warningMessage="Others can read what you send."
        validationState="warning"
        {...props}
      />
      <TextInput label="Account" defaultValue="Ada" isReadOnly {...props} />
      <TextInput label="Account" defaultValue="Ada" description="Yours" isDisabled {...props} />
    </Grid>
  );
}

export function States() {
  return <EveryState />;
}

export function Ghost() {
  return <EveryState variant="ghost" />;
}

export function LabelAtStart() {
  return <EveryState labelPosition="start" />;
}

export function MultiLine() {
  return <EveryState isMultiLine rows={3} />;
}
