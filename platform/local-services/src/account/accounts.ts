import { randomUUID } from "node:crypto";
import { FREE_PLAN_ID } from "../billing/plans.ts";
import { hashPassword, hashSecret, isPassword, newSecret } from "../data/secrets.ts";
import type { Account, Store } from "../data/state.ts";

/** How long a browser can use an account without its password. */
export const BROWSER_LIFETIME_MS = 90 * 24 * 60 * 60 * 1000;
const MIN_PASSWORD_LENGTH = 8;

/** Why an account could not be made or used, in words for the person. */
export class AccountError extends Error {}

export interface Person {
  email: string;
  password: string;
}

/** The accounts of this machine, and the browsers that people have signed in with. */
export interface Accounts {
  /** Makes an account. Returns the one of that email if it has this password, as after a double click. */
  create(person: Person): Promise<Account>;
  signIn(person: Person): Promise<Account>;
  byId(id: string): Account | undefined;
  /** The accounts that the browser holding this secret has signed in to, the latest first. */
  ofBrowser(secret: string | undefined): Account[];
  /** Lets a browser use an account without its password from now on; returns its new secret. */
  rememberIn(secret: string | undefined, account: Account): Promise<string>;
}

export function createAccounts({ state, save }: Store): Accounts {
  const byId = (id: string) => state.accounts.find((account) => account.id === id);
  const byEmail = (email: string) => state.accounts.find((account) => account.email === email);
  const browserOf = (secret = "") => {
    const hash = hashSecret(secret);
    return state.browsers.find((one) => one.hash === hash && one.expiresAt > Date.now());
  };

  return {
    byId,

    async create({ email, password }) {
      const address = normalizeEmail(email);
      if (!/^[^\s@]+@[^\s@]+$/.test(address)) throw new AccountError("Enter an email address.");
      if (password.length < MIN_PASSWORD_LENGTH) {
        throw new AccountError(`Choose a password of at least ${MIN_PASSWORD_LENGTH} characters.`);
      }
      const passwordHash = await hashPassword(password);
      const existing = byEmail(address);
      if (existing) {
        if (await isPassword(password, existing.passwordHash)) return existing;
        throw new AccountError("This computer already has an account with that email. Sign in.");
      }
      const account = newAccount(address, passwordHash);
      state.accounts.push(account);
      await save();
      return account;
    },

    async signIn({ email, password }) {
      const account = byEmail(normalizeEmail(email));
      if (account && (await isPassword(password, account.passwordHash))) return account;
      throw new AccountError("No account on this computer has that email and password.");
    },

    ofBrowser: (secret) =>
      (browserOf(secret)?.accountIds ?? []).map(byId).filter((account) => account !== undefined),

    async rememberIn(secret, account) {
      const known = browserOf(secret);
      const others = known?.accountIds.filter((id) => id !== account.id) ?? [];
      const next = newSecret();
      state.browsers = state.browsers.filter((one) => one !== known && one.expiresAt > Date.now());
      state.browsers.push({
        hash: hashSecret(next),
        accountIds: [account.id, ...others],
        expiresAt: Date.now() + BROWSER_LIFETIME_MS,
      });
      await save();
      return next;
    },
  };
}

function normalizeEmail(email: string): string {
  return email.trim().toLowerCase();
}

function newAccount(email: string, passwordHash: string): Account {
  return {
    id: `user_${randomUUID()}`,
    organizationId: `org_${randomUUID()}`,
    email,
    passwordHash,
    plan: { id: FREE_PLAN_ID, period: "monthly" },
    usage: emptyUsage(""),
  };
}

/** A month in which nothing has been used yet. */
export function emptyUsage(month: string): Account["usage"] {
  return {
    month,
    spentOn: {},
    viewerSessions: 0,
    fromAllowance: 0,
    fromWallet: 0,
    toppedUp: 0,
  };
}
