/** The share of a credit counter beyond which it counts as low. Exactly four fifths is not low. */
const LOW_CREDIT_RATIO = 0.8 + Number.EPSILON;

/** Writes US dollars, such as "$1,234.50". */
export const USD = new Intl.NumberFormat("en-US", { style: "currency", currency: "USD" });

/** A whole number with digit grouping, such as "1,235". Halves round up. */
export function formatCount(value: number): string {
  return Math.round(value).toLocaleString("en-US");
}

/** An amount of dollars in cents, rounded exactly as `USD` shows it. */
function displayedCents(amount: number): number {
  return Math.round(Number(USD.format(amount).replace(/[$,]/g, "")) * 100);
}

/** Whether a product's credits are nearly used up. An exhausted counter is not low. */
export function hasLowCreditAllowance(usage: {
  used?: number;
  total?: number;
  unit?: string;
}): boolean {
  const { used = Number.NaN, total = Number.NaN, unit } = usage;
  if (unit !== "credits" || !isMeasurable(used, total)) return false;
  return used / total > LOW_CREDIT_RATIO && used < total;
}

/** What the allowance meter shows. */
export interface AllowanceMeterValue {
  label: string;
  /** The share that is left, from 0 to 1. */
  fraction: number;
  state: "ok" | "low" | "out";
}

/** The meter of a plan's allowance in dollars, or undefined when its numbers are unusable. */
export function describeSharedAllowance(allowance: {
  used: number;
  total: number;
}): AllowanceMeterValue | undefined {
  if (!isMeasurable(allowance.used, allowance.total)) return undefined;
  const total = displayedCents(allowance.total);
  const left = Math.max(0, total - displayedCents(allowance.used));
  if (left === 0) return { label: "Allowance used", fraction: 0, state: "out" };
  return {
    label: `${USD.format(left / 100)} of ${USD.format(total / 100)} left`,
    fraction: left / total,
    state: 5 * left < total ? "low" : "ok",
  };
}

function isMeasurable(used: number, total: number): boolean {
  return Number.isFinite(used) && Number.isFinite(total) && used >= 0 && total > 0;
}
