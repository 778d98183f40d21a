import { emptyUsage } from "../account/accounts.ts";
import { type Account, type ProductName, type Store, trySave } from "../data/state.ts";
import { Refusal } from "../server/route.ts";
import { FREE_PLAN_ID, planById, WALLET_TERMS } from "./plans.ts";

const MICROS = 1_000_000;

/** A credit, the unit in which a product's own use is counted, is one cent. */
const MICROS_PER_CREDIT = 10_000;

export const VIEWER_SESSION_PRICE = 0.002 * MICROS;

/** One build or parse, whatever its size. */
export const DOCUMENT_OPERATION_PRICE = MICROS_PER_CREDIT;

/** An amount as the service's replies write it: a decimal text with at least two places. */
function formatMicros(micros: number): string {
  return (micros / MICROS).toFixed(6).replace(/0{1,4}$/, "");
}

/** What the account's plan covers each month, in millionths of a dollar. */
function allowanceOf({ plan }: Account): number {
  return (planById(plan.id)?.includedUsd ?? 0) * MICROS;
}

/** Starts the account's counters anew when the month has changed since they were last used. */
function countThisMonth(account: Account, now: number): Account["usage"] {
  const month = new Date(now).toISOString().slice(0, 7);
  if (account.usage.month !== month) account.usage = emptyUsage(month);
  return account.usage;
}

/**
 * Books the price of one use: on the plan's allowance first, then on the pay-as-you-go wallet.
 * Refuses with 402, and books nothing, when the two can't pay it.
 */
export function charge(account: Account, product: ProductName, price: number, now = Date.now()) {
  const usage = countThisMonth(account, now);
  const covered = Math.min(price, Math.max(0, allowanceOf(account) - usage.fromAllowance));
  const rest = price - covered;
  if (rest > 0) payFromWallet(account, rest);
  usage.fromAllowance += covered;
  usage.spentOn[product] = (usage.spentOn[product] ?? 0) + price;
  if (product === "viewer") usage.viewerSessions += 1;
}

function payFromWallet(account: Account, amount: number) {
  const { usage, walletBalance } = account;
  if (walletBalance === undefined) {
    throw new Refusal(
      402,
      "allowance_used",
      "The plan's allowance for this month is used up. Choose a larger plan, or set up pay-as-you-go.",
    );
  }
  const topUp = WALLET_TERMS.topUpUsd * MICROS;
  let balance = walletBalance;
  let toppedUp = usage.toppedUp;
  while (
    balance - amount < WALLET_TERMS.reloadBelowUsd * MICROS &&
    toppedUp + topUp <= WALLET_TERMS.monthlyLimitUsd * MICROS
  ) {
    balance += topUp;
    toppedUp += topUp;
  }
  if (balance < amount) {
    throw new Refusal(402, "monthly_limit_reached", "The monthly pay-as-you-go limit is reached.");
  }
  account.walletBalance = balance - amount;
  usage.toppedUp = toppedUp;
  usage.fromWallet += amount;
}

/** Sets up the pay-as-you-go wallet with its first payment. */
export function openWallet(account: Account, now = Date.now()) {
  if (account.walletBalance !== undefined) return;
  account.walletBalance = WALLET_TERMS.topUpUsd * MICROS;
  countThisMonth(account, now).toppedUp += account.walletBalance;
}

/** Books the price of one use, or refuses it, and gives the reply headers that report it. */
export async function pay(store: Store, account: Account, product: ProductName, price: number) {
  charge(account, product, price);
  await trySave(store);
  return {
    "x-veltrane-request-cost-usd": formatMicros(price),
    "x-veltrane-balance-usd": balanceOf(account),
  };
}

/** What the account can still spend. */
function balanceOf(account: Account): string {
  const allowance = Math.max(0, allowanceOf(account) - account.usage.fromAllowance);
  return formatMicros(allowance + (account.walletBalance ?? 0));
}

export function isPaying({ plan }: Account): boolean {
  return plan.id !== FREE_PLAN_ID;
}

interface Counter {
  code: string;
  unit?: string;
  currency?: "USD";
  used: number | string;
  total: number | string;
}

/** The counters of one product: its own use, and the dollars that all products share. */
export function countersOf(account: Account, product: ProductName, now = Date.now()): Counter[] {
  const usage = countThisMonth(account, now);
  const allowance = allowanceOf(account);
  const own: Counter =
    product === "viewer"
      ? {
          code: "period_sessions",
          unit: "sessions",
          used: usage.viewerSessions,
          total: Math.floor(allowance / VIEWER_SESSION_PRICE),
        }
      : {
          code: "period_credits",
          unit: "credits",
          used: (usage.spentOn[product] ?? 0) / MICROS_PER_CREDIT,
          total: allowance / MICROS_PER_CREDIT,
        };
  const shared = [dollars("global", usage.fromAllowance, allowance)];
  if (account.walletBalance !== undefined) {
    shared.push(dollars("payg", usage.fromWallet, account.walletBalance + usage.fromWallet));
  }
  return [own, ...shared];
}

function dollars(code: string, used: number, total: number): Counter {
  return { code, currency: "USD", used: formatMicros(used), total: formatMicros(total) };
}
