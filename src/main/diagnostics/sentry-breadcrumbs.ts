import type { Breadcrumb } from "@sentry/node";

/** The breadcrumb category of the shell's own events. */
export const SHELL_CATEGORY = "shell";

const SAFE_CATEGORIES = new Set([
  ...["navigation", "ui.click", "ui.input", "xhr", "fetch"],
  ...[SHELL_CATEGORY, "sentry.event"],
]);

/** Reduces a breadcrumb to its category and time; null discards one of any other category. */
export function keepSentryBreadcrumb({ category = "", timestamp }: Breadcrumb): Breadcrumb | null {
  if (!SAFE_CATEGORIES.has(category)) return null;
  return { category, ...(Number.isFinite(timestamp) && { timestamp }) };
}
