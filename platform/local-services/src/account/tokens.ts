/*
 * Issues, renews and checks the tokens of a sign-in. A code is traded once for a grant, the grant
 * gets a refresh secret and a signed access token that names it, and authorize leads a bearer
 * token back to an account and its scopes. Codes are kept in memory and are lost on a restart,
 * while grants and API tokens are part of the stored state. Access tokens are checked against the
 * grants on each request, so removing a grant stops its unexpired tokens too.
 */
import { createHash, randomUUID } from "node:crypto";
import { z } from "zod";
import { equalText, hashSecret, newSecret } from "../data/secrets.ts";
import type { Account, State, Store } from "../data/state.ts";
import { type Call, Refusal } from "../server/route.ts";
import { readJwt, signJwt } from "./jwt.ts";

const CODE_LIFETIME_MS = 60_000;
/**
 * Counted from the latest renewal, not from the sign-in, because reply sets the date anew each
 * time.
 */
const REFRESH_LIFETIME_MS = 90 * 24 * 60 * 60 * 1000;
/**
 * In seconds, unlike the lifetimes above, because exp and expires_in count seconds.
 */
export const ACCESS_TOKEN_SECONDS = 3600;

/**
 * Tells callerOf which kind of token it has. It is part of the hashed text, so changing it makes
 * the API tokens already stored unusable.
 */
const API_TOKEN_PREFIX = "tvr_";

/** What a person allowed an app to do, waiting to be fetched by that app. */
interface Permission {
  accountId: string;
  clientId: string;
  redirectUri: string;
  /**
   * The SHA-256 hash of the app's verifier in base64url, compared with the verifier that comes
   * with the code.
   */
  challenge: string;
  scopes: string[];
}

interface TokenReply {
  access_token: string;
  /**
   * Present only when the scopes include offline_access.
   */
  refresh_token?: string;
  token_type: "Bearer";
  expires_in: number;
  scope: string;
}

/** Whom a request speaks for, and what it may do. */
export interface Caller {
  account: Account;
  scopes: readonly string[];
}

/**
 * Names just the claims that callerOf relies on. Account and scopes are taken from the stored
 * grant, so the copies in the token decide nothing.
 */
const ClaimsSchema = z.object({ grant: z.string(), exp: z.number() });

type Grant = State["grants"][number];

/** The life of all tokens: codes become grants, grants give access tokens and are renewed. */
export interface Tokens {
  issueCode(permission: Permission): string;
  redeemCode(request: {
    code: string;
    clientId: string;
    redirectUri: string;
    verifier: string;
  }): Promise<TokenReply>;
  /** Each refresh token works once. One that comes back a second time ends its grant. */
  refresh(request: { refreshToken: string; clientId: string }): Promise<TokenReply>;
  createApiToken(account: Account, options: ApiTokenOptions): Promise<ApiTokenReply>;
  /** False when the account has no such token. */
  deleteApiToken(account: Account, id: string): Promise<boolean>;
  /** The caller that the request's bearer token names, if it may use the scope. */
  authorize(call: Call, scope?: string): Caller;
}

interface ApiTokenOptions {
  name: string;
  scopes: string[];
  expiresInSeconds?: number;
}

interface ApiTokenReply {
  id: string;
  token: string;
  name: string;
  scopes: string[];
  expires_at?: string;
}

export interface TokensOptions {
  store: Store;
  /** Names the issuer in access tokens. */
  origin: string;
  accessTokenSeconds: number;
}

export function createTokens({ store, origin, accessTokenSeconds }: TokensOptions): Tokens {
  const { state, save } = store;
  // The grantId is set when a code is redeemed. The entry stays in the map after that, so that a
  // second use can be recognized and its grant ended.
  const codes = new Map<string, Permission & { expiresAt: number; grantId?: string }>();
  const accountOf = (id: string) => state.accounts.find((account) => account.id === id);

  const endGrant = async (id: string | undefined) => {
    state.grants = state.grants.filter((grant) => grant.id !== id);
    await save();
  };

  /** Renews the grant's refresh token and gives an access token beside it. */
  async function reply(grant: Grant): Promise<TokenReply> {
    const secret = newSecret();
    // Overwriting the hash is what makes the previous refresh token stop working. The secret
    // itself is not stored and leaves only in the reply.
    grant.refreshHash = hashSecret(secret);
    grant.expiresAt = Date.now() + REFRESH_LIFETIME_MS;
    await save();
    // The refresh token is the grant's id, a dot and the secret, so refresh can find the grant by
    // id and then compare hashes.
    return {
      access_token: accessToken(grant),
      ...(grant.scopes.includes("offline_access") && { refresh_token: `${grant.id}.${secret}` }),
      token_type: "Bearer",
      expires_in: accessTokenSeconds,
      scope: grant.scopes.join(" "),
    };
  }

  function accessToken(grant: Grant): string {
    const account = accountOf(grant.accountId);
    // JWT times are whole seconds: at 1000000900 ms iat is 1000000, and with a lifetime of 3600
    // exp is 1003600.
    const issuedAt = Math.floor(Date.now() / 1000);
    return signJwt(state.signingKey, {
      iss: origin,
      sub: grant.accountId,
      organization_id: account?.organizationId,
      ...(grant.scopes.includes("email") && { email: account?.email }),
      client_id: grant.clientId,
      scope: grant.scopes.join(" "),
      iat: issuedAt,
      exp: issuedAt + accessTokenSeconds,
      jti: randomUUID(),
      grant: grant.id,
    });
  }

  // Gives undefined for a token that is malformed, expired or without a grant or account, so
  // authorize can answer all of these alike.
  function callerOf(token: string): Caller | undefined {
    if (token.startsWith(API_TOKEN_PREFIX)) return apiCaller(token);
    const claims = ClaimsSchema.safeParse(readJwt(state.signingKey, token)).data;
    // The moment of expiry itself counts as expired.
    if (!claims || claims.exp * 1000 <= Date.now()) return undefined;
    const grant = state.grants.find((one) => one.id === claims.grant);
    const account = grant && accountOf(grant.accountId);
    return account && { account, scopes: grant.scopes };
  }

  function apiCaller(token: string): Caller | undefined {
    const hash = hashSecret(token);
    const found = state.apiTokens.find((one) => one.hash === hash);
    // A token stored without an expiry date is compared with infinity and so doesn't expire.
    if (!found || (found.expiresAt ?? Number.POSITIVE_INFINITY) <= Date.now()) return undefined;
    const account = accountOf(found.accountId);
    return account && { account, scopes: found.scopes };
  }

  return {
    issueCode(permission) {
      // Expired codes are cleared when a new one is issued, which keeps the map small without a
      // timer. Deleting from a Map during its iteration is allowed.
      for (const [code, { expiresAt }] of codes) if (expiresAt <= Date.now()) codes.delete(code);
      const code = newSecret();
      codes.set(code, { ...permission, expiresAt: Date.now() + CODE_LIFETIME_MS });
      return code;
    },

    async redeemCode({ code, clientId, redirectUri, verifier }) {
      const permission = codes.get(code);
      // The time is checked here as well, since an expired code stays in the map until the next
      // one is issued.
      if (!permission || permission.expiresAt <= Date.now())
        throw invalidGrant("The code is not valid.");
      // A second use suggests that the code reached someone else, so the tokens from the first use
      // end too.
      if (permission.grantId) {
        await endGrant(permission.grantId);
        throw invalidGrant("The code has been used already.");
      }
      const challenge = createHash("sha256").update(verifier).digest("base64url");
      if (
        permission.clientId !== clientId ||
        permission.redirectUri !== redirectUri ||
        !equalText(permission.challenge, challenge)
      ) {
        // One wrong attempt uses up the code, so verifiers can't be tried one after another.
        codes.delete(code);
        throw invalidGrant("The code was issued to another request.");
      }
      const { accountId, scopes } = permission;
      const grant = {
        id: randomUUID(),
        accountId,
        clientId,
        scopes,
        refreshHash: "",
        expiresAt: 0,
      };
      // Has to be set before reply waits for the save. A second request with the same code could
      // otherwise come in between and get a grant of its own.
      permission.grantId = grant.id;
      // Clears expired grants before the new one is added. The new grant still has an expiry of 0
      // and would be dropped if the two steps were swapped.
      state.grants = state.grants.filter(({ expiresAt }) => expiresAt > Date.now());
      state.grants.push(grant);
      // Fills in the hash and the expiry date and saves the state, including the cleared grants.
      return reply(grant);
    },

    async refresh({ refreshToken, clientId }) {
      const [id, secret = ""] = refreshToken.split(".");
      const grant = state.grants.find((one) => one.id === id);
      // The client is compared before the secret, so a request from another client is refused
      // without ending the grant.
      if (!grant || grant.clientId !== clientId || grant.expiresAt <= Date.now()) {
        throw invalidGrant("The refresh token is not valid.");
      }
      // Any secret but the latest counts as a reuse, and the grant ends for whoever holds the
      // newest token as well.
      if (!equalText(grant.refreshHash, hashSecret(secret))) {
        await endGrant(grant.id);
        throw invalidGrant("The refresh token has been used already. Sign in again.");
      }
      return reply(grant);
    },

    async createApiToken(account, { name, scopes, expiresInSeconds }) {
      const token = API_TOKEN_PREFIX + newSecret();
      const id = randomUUID();
      const createdAt = Date.now();
      // Stays undefined or 0 when no lifetime is given, and the spreads below then leave the
      // expiry out. A lifetime of 60 gives createdAt plus 60000 ms.
      const expiresAt = expiresInSeconds && createdAt + expiresInSeconds * 1000;
      const hash = hashSecret(token);
      state.apiTokens.push({
        ...{ id, accountId: account.id, name, hash, scopes, createdAt },
        ...(expiresAt && { expiresAt }),
      });
      await save();
      const expiry = expiresAt && { expires_at: new Date(expiresAt).toISOString() };
      // The one place where the token's text is given out, since the state keeps just its hash.
      return { id, token, name, scopes, ...expiry };
    },

    async deleteApiToken(account, id) {
      // Keeps a token unless both its id and its account match. The id of someone else's token
      // therefore removes nothing and gives false, as an unknown id does.
      const left = state.apiTokens.filter((one) => one.id !== id || one.accountId !== account.id);
      if (left.length === state.apiTokens.length) return false;
      state.apiTokens = left;
      await save();
      return true;
    },

    authorize({ request }, scope) {
      // The scheme may be in any case. A missing header or another scheme leaves token undefined,
      // which ends in the same 401 as a bad token.
      const [, token] = /^Bearer (\S+)$/i.exec(request.headers.authorization ?? "") ?? [];
      const caller = token && callerOf(token);
      if (!caller) {
        throw new Refusal(401, "invalid_token", "Sign in again: the access token is not valid.", {
          "www-authenticate": 'Bearer error="invalid_token"',
        });
      }
      // Without a scope argument any valid token passes. A token that lacks the scope gets 403,
      // since signing in again with the same scopes wouldn't help.
      if (scope && !caller.scopes.includes(scope)) {
        throw new Refusal(403, "insufficient_scope", `The sign-in doesn't include "${scope}".`, {
          "www-authenticate": `Bearer error="insufficient_scope", scope="${scope}"`,
        });
      }
      return caller;
    },
  };
}

function invalidGrant(message: string): Refusal {
  return new Refusal(400, "invalid_grant", message);
}
