/*
 * Examples of the inline alert for the gallery, where each export is shown under its own name.
 * Most of them go through one helper that repeats an alert in all four variants, and differ only
 * in the props they hand to it.
 */
import { Box } from "../primitives/box.tsx";
import { InlineAlert, type InlineAlertProps } from "./inline-alert.tsx";

/**
 * The props are spread last and so replace the defaults, as the longer description in `Multi`
 * does. A `variant` passed here would make all four alike.
 */
function EveryVariant(props: InlineAlertProps) {
  return (
    <Box display="flex" flexWrap="wrap" gap="lg">
      {(["info", "warning", "error", "success"] as const).map((variant) => (
        <InlineAlert
          key={variant}
          variant={variant}
          title="Couldn't load your servers"
          description="The file is not readable."
          {...props}
        />
      ))}
    </Box>
  );
}

const nothing = () => {};

export function Single() {
  // At full width each alert fills a row of the wrapping box.
  return <EveryVariant style={{ width: "100%" }} />;
}

export function SingleWithButtons() {
  return (
    <EveryVariant style={{ width: "100%" }} actionLabel="Try again" onClose={nothing} size="md" />
  );
}

export function Multi() {
  return (
    <EveryVariant
      arrangement="multi"
      actionLabel="Try again"
      onClose={nothing}
      style={{ width: 400 }}
      description="The file is not readable. Its rights have changed since this morning, or it has been moved to another folder."
    />
  );
}

/**
 * Sets no width, because the compact arrangement brings its own.
 */
export function Compact() {
  return <EveryVariant arrangement="compact" actionLabel="Try again" onClose={nothing} />;
}

/**
 * The address has no spaces to break at, which shows how the text wraps inside a word.
 */
export function LongTextInOneLine() {
  return (
    <InlineAlert
      variant="error"
      title="Something went wrong"
      description="The server at https://mcp.example/a/very/long/address/that/has/no/place/to/break/anywhere answered with a page that is no answer to what was asked."
      onClose={nothing}
    />
  );
}
