/** One minute in milliseconds. */
export const MINUTE_MS = 60_000;
/** One hour in milliseconds. */
const HOUR_MS = 60 * MINUTE_MS;
/** One day in milliseconds. */
export const DAY_MS = 24 * HOUR_MS;

/** An age in its shortest form, rounded down: "now", "5m", "3h", "2d". The future counts as now. */
function compactRelativeTime(atMs: number, nowMs: number): string {
  const age = nowMs - atMs;
  if (age < MINUTE_MS) return "now";
  if (age < HOUR_MS) return `${Math.floor(age / MINUTE_MS)}m`;
  if (age < DAY_MS) return `${Math.floor(age / HOUR_MS)}h`;
  return `${Math.floor(age / DAY_MS)}d`;
}

/** An age as a phrase: "just now", "5m ago". */
export function relativeTime(atMs: number, nowMs: number): string {
  const compact = compactRelativeTime(atMs, nowMs);
  return compact === "now" ? "just now" : `${compact} ago`;
}
