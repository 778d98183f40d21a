/*
 * Carries an app's sign-in from a short-lived code to a stored grant, and from there to signed
 * access tokens and rotating refresh tokens. issueCode keeps the permission in memory, redeemCode
 * turns it into a grant in the shared state, and refresh renews that grant. An access token
 * carries the grant's id, and permissionOf looks the grant up on each use, so ending a grant also
 * stops access tokens that have not yet expired.
 */
import { createHash, randomUUID } from "node:crypto";
import { z } from "zod";
import { equalText, hashSecret, newSecret } from "../data/secrets.ts";
import { type State, type Store, trySave } from "../data/state.ts";
import { Refusal } from "../server/route.ts";
import { readJwt, signJwt } from "./jwt.ts";

const CODE_LIFETIME_MS = 60_000;
const REFRESH_LIFETIME_MS = 90 * 24 * 60 * 60 * 1000;
export const ACCESS_TOKEN_SECONDS = 3600;

/** What a person allowed an app to do. */
interface Permission {
  accountId: string;
  clientId: string;
  scopes: string[];
}

/** A permission that the requesting app has not fetched yet. */
interface PendingPermission extends Permission {
  /**
   * Compared as exact text on redemption, so both sides must write the address in the same form.
   */
  redirectUri: string;
  challenge: string;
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

type Grant = State["grants"][number];

/** The sign-ins of apps: a code becomes a grant, which gives access tokens until it ends. */
export interface Grants {
  issueCode(permission: PendingPermission): string;
  /** Exchanges a code for tokens, once. Replaying a code revokes the grant that it produced. */
  redeemCode(request: {
    code: string;
    clientId: string;
    redirectUri: string;
    verifier: string;
  }): Promise<TokenReply>;
  /** Each refresh token works once, too. */
  refresh(request: { refreshToken: string; clientId: string }): Promise<TokenReply>;
  /** The permission that an access token still carries. */
  permissionOf(accessToken: string): Permission | undefined;
}

export interface GrantsOptions {
  store: Store;
  /** Names the issuer in access tokens. */
  origin: string;
  accessTokenSeconds: number;
}

/**
 * Only these claims are read back; the account and scopes come from the stored grant, not from the
 * token.
 */
const ClaimsSchema = z.object({ grant: z.string(), exp: z.number() });

export function createGrants({ store, origin, accessTokenSeconds }: GrantsOptions): Grants {
  const { state, save } = store;
  // Held in memory, so a restart voids codes not yet redeemed. A redeemed entry stays until it is
  // swept after its expiry, with its grantId set, so that a replay can be recognised.
  const codes = new Map<string, PendingPermission & { expiresAt: number; grantId?: string }>();
  // Treats a grant past its expiry as absent, even while it is still in the state.
  const grantById = (id: string | undefined) =>
    state.grants.find((grant) => grant.id === id && grant.expiresAt > Date.now());

  async function end(id: string) {
    state.grants = state.grants.filter((grant) => grant.id !== id);
    await save();
  }

  /**
   * Renews the grant's refresh token and gives an access token beside it. The old refresh token stays
   * when the new one can't be saved, or a restart would sign the person out.
   */
  async function renew(grant: Grant, oldSecret?: string): Promise<TokenReply> {
    let secret = newSecret();
    const { refreshHash } = grant;
    const newHash = hashSecret(secret);
    grant.refreshHash = newHash;
    grant.expiresAt = Date.now() + REFRESH_LIFETIME_MS;
    const isSaved = await trySave(store);
    // Another renewal may have replaced the hash during the save. Restoring the old one then would
    // undo that renewal, hence the comparison with newHash. A first renewal has no old secret to
    // fall back on and keeps the new one in memory.
    if (!isSaved && oldSecret !== undefined && grant.refreshHash === newHash) {
      grant.refreshHash = refreshHash;
      secret = oldSecret;
    }
    return {
      access_token: accessToken(grant),
      ...(grant.scopes.includes("offline_access") && { refresh_token: `${grant.id}.${secret}` }),
      token_type: "Bearer",
      expires_in: accessTokenSeconds,
      scope: grant.scopes.join(" "),
    };
  }

  function accessToken({ id, accountId, clientId, scopes }: Grant): string {
    const account = state.accounts.find((one) => one.id === accountId);
    const issuedAt = Math.floor(Date.now() / 1000);
    return signJwt(state.signingKey, {
      iss: origin,
      sub: accountId,
      organization_id: account?.organizationId,
      ...(scopes.includes("email") && { email: account?.email }),
      client_id: clientId,
      scope: scopes.join(" "),
      iat: issuedAt,
      exp: issuedAt + accessTokenSeconds,
      jti: randomUUID(),
      grant: id,
    });
  }

  return {
    issueCode(permission) {
      // Sweeps expired codes whenever one is issued, which keeps the map from growing; a Map
      // allows deletion during iteration.
      for (const [code, { expiresAt }] of codes) if (expiresAt <= Date.now()) codes.delete(code);
      const code = newSecret();
      codes.set(code, { ...permission, expiresAt: Date.now() + CODE_LIFETIME_MS });
      return code;
    },

    async redeemCode({ code, clientId, redirectUri, verifier }) {
      const pending = codes.get(code);
      if (!pending || pending.expiresAt <= Date.now()) throw invalidGrant("The code is not valid.");
      // A replay within the code's 60 seconds ends the grant; a later one is refused above and
      // leaves the grant alone.
      if (pending.grantId) {
        await end(pending.grantId);
        throw invalidGrant("The code has been used already.");
      }
      // PKCE's S256 method: the app sent this hash at the start and now proves itself with the
      // text behind it.
      const challenge = createHash("sha256").update(verifier).digest("base64url");
      const isMeant = pending.clientId === clientId && pending.redirectUri === redirectUri;
      if (!isMeant || !equalText(pending.challenge, challenge)) {
        // A wrong attempt uses up the code, so verifiers can't be tried one after another.
        codes.delete(code);
        throw invalidGrant("The code was issued to another request.");
      }
      const { accountId, scopes } = pending;
      // Set before anything is awaited, so a second redemption that arrives during the save
      // already counts as a replay.
      pending.grantId = randomUUID();
      const grant = {
        id: pending.grantId,
        accountId,
        clientId,
        scopes,
        refreshHash: "",
        expiresAt: 0,
      };
      // Also drops lapsed grants. renew fills in the new grant's hash and expiry before its first
      // await, so no other call finds it expired.
      state.grants = [...state.grants.filter(({ expiresAt }) => expiresAt > Date.now()), grant];
      return renew(grant);
    },

    async refresh({ refreshToken, clientId }) {
      const [id, secret = ""] = refreshToken.split(".");
      const grant = grantById(id);
      // Covers an unknown or expired grant too, whose clientId reads as undefined.
      if (grant?.clientId !== clientId) throw invalidGrant("The refresh token is not valid.");
      // A known grant with a stale secret means that a token was used twice. If s1 was exchanged
      // for s2, sending s1 again ends the grant, and s2 stops working with it.
      if (equalText(grant.refreshHash, hashSecret(secret))) return renew(grant, secret);
      await end(grant.id);
      throw invalidGrant("The refresh token has been used already. Sign in again.");
    },

    permissionOf(token) {
      const claims = ClaimsSchema.safeParse(readJwt(state.signingKey, token)).data;
      // exp is in seconds and the clock in milliseconds. Text that is no valid token fails the
      // schema and gives undefined, which lets the caller try it as an API token.
      return claims && claims.exp * 1000 > Date.now() ? grantById(claims.grant) : undefined;
    },
  };
}

function invalidGrant(message: string): Refusal {
  return new Refusal(400, "invalid_grant", message);
}
