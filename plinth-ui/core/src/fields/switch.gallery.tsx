/*
 * Shows the switch in its label positions and with its optional texts. All but the last example
 * share one grid of states.
 */
import { Box } from "../primitives/box.tsx";
import { Switch, type SwitchProps } from "./switch.tsx";

/**
 * Renders six switches: enabled, disabled and read-only, each off and on. The given props are
 * spread last, so they override the label and the state set here.
 */
function EveryState(props: SwitchProps) {
  return (
    <Box display="flex" flexWrap="wrap" gap="3xl">
      {[false, true].map((isSelected) => (
        <Box key={String(isSelected)} display="flex" flexWrap="wrap" gap="3xl">
          <Switch label="Share chats" defaultSelected={isSelected} {...props} />
          <Switch label="Disabled" defaultSelected={isSelected} isDisabled {...props} />
          <Switch label="Read only" defaultSelected={isSelected} isReadOnly {...props} />
        </Box>
      ))}
    </Box>
  );
}

export function LabelOnTop() {
  return <EveryState />;
}

export function LabelAtStart() {
  return <EveryState labelPosition="start" />;
}

export function LabelAtEnd() {
  return <EveryState labelPosition="end" />;
}

export function WithDescription() {
  return <EveryState labelPosition="end" description="Sent once a day" />;
}

export function WithStatus() {
  return <EveryState statusLabel={{ on: "On", off: "Off" }} description="Sent once a day" />;
}

/**
 * Without visible text the name has to come from `aria-label`.
 */
export function TrackAlone() {
  return <Switch aria-label="Share chats" />;
}
