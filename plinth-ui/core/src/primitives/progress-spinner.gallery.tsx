/*
 * Shows the spinner in its four variants side by side, at the small size and at the default one.
 */
import { Box } from "./box.tsx";
import { ProgressSpinner, type ProgressSpinnerProps } from "./progress-spinner.tsx";

/**
 * The given props are spread last, so a variant or label among them would replace those set here.
 */
function EveryVariant(props: ProgressSpinnerProps) {
  return (
    <Box display="flex" flexWrap="wrap" gap="2xl">
      {(["active", "inactive", "success", "error"] as const).map((variant) => (
        <ProgressSpinner key={variant} variant={variant} label={variant} {...props} />
      ))}
    </Box>
  );
}

export function Small() {
  return <EveryVariant size="sm" />;
}

export function Medium() {
  return <EveryVariant />;
}
