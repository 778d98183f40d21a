import { randomBytes, randomUUID } from "node:crypto";
import { hashSecret } from "../data/secrets.ts";
import type { Account, State, Store } from "../data/state.ts";

type ApiToken = State["apiTokens"][number];

/** Tokens that people make for programs, which use them in place of a sign-in. */
export interface ApiTokens {
  /** Returns the token itself, this one time; only its hash is kept. */
  create(account: Account, options: ApiTokenOptions): Promise<ApiToken & { token: string }>;
  /** False when the account has no such token. */
  delete(account: Account, id: string): Promise<boolean>;
  byToken(token: string): ApiToken | undefined;
}

interface ApiTokenOptions {
  name: string;
  scopes: string[];
  expiresInSeconds?: number | undefined;
}

export function createApiTokens({ state, save }: Store): ApiTokens {
  return {
    async create(account, { name, scopes, expiresInSeconds }) {
      // Traces recognise a key by this form, and leave it out.
      const token = `tvr_live_${randomBytes(32).toString("hex")}`;
      const createdAt = Date.now();
      const made = {
        id: randomUUID(),
        accountId: account.id,
        name,
        hash: hashSecret(token),
        scopes,
        createdAt,
        ...(expiresInSeconds && { expiresAt: createdAt + expiresInSeconds * 1000 }),
      };
      state.apiTokens.push(made);
      await save();
      return { ...made, token };
    },

    async delete(account, id) {
      const left = state.apiTokens.filter((one) => one.id !== id || one.accountId !== account.id);
      if (left.length === state.apiTokens.length) return false;
      state.apiTokens = left;
      await save();
      return true;
    },

    byToken(token) {
      const hash = hashSecret(token);
      const found = state.apiTokens.find((one) => one.hash === hash);
      return found?.expiresAt && found.expiresAt <= Date.now() ? undefined : found;
    },
  };
}
