import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import { OutlineGlyph } from "./outline-glyph.tsx";

interface OpenActionProps {
  label: string;
  /** The icon's outline on a grid of 24 units. */
  glyph: string;
  disabled: boolean;
  onClick: () => void;
}

/** A button of the landing panel that opens a chooser. */
export function OpenAction({ label, glyph, disabled, onClick }: OpenActionProps) {
  return (
    <ActionButton
      variant="secondary"
      size="md"
      isDisabled={disabled}
      onPress={() => onClick()}
      label={
        <span className="flex items-center gap-2">
          <OutlineGlyph outline={glyph} className="size-4.5" />
          {label}
        </span>
      }
    />
  );
}

/** Three lines of text over the tail of a speech bubble. */
export function TranscriptGlyph() {
  return <OutlineGlyph outline="M4 5.5h16M4 10h12M4 14.5h8M7 17.5v3l3.5-3" />;
}
