/*
 * Tests the allowance and the wallet directly on the ledger, and document opening, the plan list
 * and cancelling through running services. The ledger test passes its own times, so it can step
 * into the next month without waiting. Charges go in as millionths of a dollar, while counters
 * come out as decimal text in dollars.
 */
import { expect, test } from "vitest";
import { emptyUsage } from "../account/accounts.ts";
import type { Account } from "../data/state.ts";
import { startTestServices } from "../testing/services.ts";
import { postForm, tokensOf } from "../testing/visitor.ts";
import { charge, countersOf, openWallet } from "./ledger.ts";
import { FREE_PLAN_ID, PLANS } from "./plans.ts";

const DOLLAR = 1_000_000;
const MARCH = Date.UTC(2027, 2, 15);
/**
 * Months count from 0 in Date.UTC, so 3 is April. This is the first instant of the new month,
 * where a slip at the boundary would show.
 */
const APRIL = Date.UTC(2027, 3, 1);

/**
 * Leaves walletBalance out, which means that no wallet has been set up. The first refusal in the
 * ledger test depends on it.
 */
function newAccount(): Account {
  const usage = emptyUsage("");
  const plan = { id: FREE_PLAN_ID, period: "monthly" as const };
  return { id: "u", organizationId: "o", email: "a@b.c", passwordHash: "", plan, usage };
}

/**
 * Counters without a currency, such as a number of documents, are left out, and the others are
 * shortened to text like "global 4.00/5.00".
 */
const dollarsOf = (account: Account, now: number) =>
  countersOf(account, "processor", now)
    .filter(({ currency }) => currency)
    .map(({ code, used, total }) => `${code} ${used}/${total}`);

test("use is paid from the allowance, then from the wallet up to its monthly limit", () => {
  const account = newAccount();
  charge(account, "ai_gateway", 4 * DOLLAR, MARCH);
  // 4 and 2 dollars exceed the allowance of 5 and there is no wallet. The charge is refused as a
  // whole, so the counter stays at 4.00.
  expect(() => charge(account, "ai_gateway", 2 * DOLLAR, MARCH)).toThrow(
    expect.objectContaining({ status: 402, code: "allowance_used" }),
  );
  expect(dollarsOf(account, MARCH)).toEqual(["global 4.00/5.00"]);

  openWallet(account, MARCH);
  // The charge is split: 1 dollar uses up the allowance and 1 comes from the wallet. The wallet's
  // total of 10.00 is the 1 used plus the 9 left.
  charge(account, "ai_gateway", 2 * DOLLAR, MARCH);
  expect(dollarsOf(account, MARCH)).toEqual(["global 5.00/5.00", "payg 1.00/10.00"]);
  // 95 dollars are far more than the 9 left, so the wallet tops itself up on the way. It ends with
  // 96 used and 4 left, 100 in total.
  charge(account, "processor", 95 * DOLLAR, MARCH);
  expect(dollarsOf(account, MARCH)).toEqual(["global 5.00/5.00", "payg 96.00/100.00"]);
  // Five more dollars exceed the 4 that are left, and the monthly limit allows no further top-up.
  // The code differs from the earlier refusal because a wallet exists now.
  expect(() => charge(account, "processor", 5 * DOLLAR, MARCH)).toThrow(
    expect.objectContaining({ status: 402, code: "monthly_limit_reached" }),
  );

  // The new month starts with a full allowance and nothing used, but the 4 dollars left in the
  // wallet carry over.
  expect(dollarsOf(account, APRIL)).toEqual(["global 0.00/5.00", "payg 0.00/4.00"]);
});

test("an opened document counts, and only the app's own pages can open one", async () => {
  const { origin } = await startTestServices();
  const { access_token } = await tokensOf(origin);
  const authorization = `Bearer ${access_token}`;
  // The extra headers are spread last so that a call can replace the authorization.
  const open = (from: string, headers = {}) =>
    fetch(`${origin}/i/viewer/standalone/auth`, {
      method: "POST",
      headers: { authorization, origin: from, ...headers },
      body: "{}",
    });
  expect((await open("kyr-app://com.example.app")).status).toBe(200);
  expect((await open("kyr-canvas://page-1")).status).toBe(403);
  const refused = await open("kyr-app://com.example.app", { authorization: "" });
  // The refusal needs the CORS header too, or the browser would keep the page from reading why it
  // failed.
  expect([refused.status, refused.headers.get("access-control-allow-origin")]).toEqual([401, "*"]);

  const usage = await fetch(`${origin}/account/viewer/usage`, { headers: { authorization } });
  // Three requests were made but one was accepted, so one document is counted and paid for.
  expect((await usage.json()).usage.counters).toEqual([
    { code: "period_sessions", unit: "sessions", used: 1, total: 2500 },
    { code: "global", currency: "USD", used: "0.002", total: "5.00" },
  ]);
  // The same two kinds of page under http addresses: the app's is accepted and the canvas's is
  // refused.
  expect((await open("http://com.example.app.kyr-app.site3.localhost")).status).toBe(200);
  expect((await open("http://page-1.kyr-canvas.site3.localhost")).status).toBe(403);
});

test("plans need the right to read them", async () => {
  const { origin } = await startTestServices();
  const plansFor = async (scope: string, period = "monthly") => {
    const { access_token } = await tokensOf(origin, { scope });
    const headers = { authorization: `Bearer ${access_token}` };
    return fetch(`${origin}/account/billing/plans?billing_period=${period}`, { headers });
  };
  const refused = await plansFor("product:viewer");
  // The token is valid but lacks billing:read, so the answer is 403 and not 401.
  expect(refused.status).toBe(403);
  expect(refused.headers.get("www-authenticate")).toContain('error="insufficient_scope"');
  expect(await (await plansFor("billing:read", "annual")).json()).toMatchObject({
    current_plan: { id: FREE_PLAN_ID, status: "free" },
    plans: [{ price: "0.00" }, { price: "200.00", monthly_price: "16.67" }, { price: "600.00" }],
    payg: { enabled: false },
  });
});

test("the plan that is cancelled is that of the account on the page, whoever signed in since", async () => {
  const { origin, accounts } = await startTestServices();
  // Handed from one sign-up to the next, so that the final cookie stands for a browser signed in
  // to both accounts.
  let cookie = "";
  for (const email of ["anna@example.com", "ben@example.com"]) {
    const form = { who: "create", email, password: "correct horse" };
    const reply = await postForm(new URL("/payments?view=create", origin), form, { cookie });
    // Only the name and value in front of the first semicolon are sent back. The attributes after
    // it are meant for the browser.
    cookie = reply.headers.get("set-cookie")!.split(";")[0]!;
  }
  // These are the live accounts of the running services, so assigning a plan here takes the place
  // of a checkout.
  for (const account of accounts) account.plan = { id: PLANS.at(-1)!.id, period: "monthly" };
  const [anna] = accounts;
  // Names the account created first, although the second one signed in after it.
  const cancel = new URL(`/payments/cancel?account=${anna!.organizationId}`, origin);
  expect((await postForm(cancel, {}, { cookie })).headers.get("location")).toBe("/payments");
  // The second account has to keep its paid plan, which shows that the address decided and not the
  // latest sign-in.
  expect(accounts.map(({ plan }) => plan.id)).toEqual([FREE_PLAN_ID, PLANS.at(-1)!.id]);
});
