import { formatCount, USD } from "../lib/tavri-usage.ts";

/** How much of an allowance is used. */
export interface AllowanceText {
  value: string;
  /** Further use is paid from the wallet. */
  walletPays: boolean;
}

/**
 * Formats an allowance in its unit, or in dollars for "USD". Undefined when a number is missing.
 */
export function describeAllowance(
  used = Number.NaN,
  total = Number.NaN,
  unit?: string,
): AllowanceText | undefined {
  if (!Number.isFinite(used) || !Number.isFinite(total)) return undefined;
  if (total <= 0) return { value: "No plan allowance", walletPays: true };
  const write = unit === "USD" ? USD.format : formatCount;
  const suffix = unit && unit !== "USD" ? ` ${unit}` : "";
  return used >= total || write(used) === write(total)
    ? { value: `All ${write(total)}${suffix} used`, walletPays: true }
    : { value: `${write(used)} of ${write(total)}${suffix}`, walletPays: false };
}
