import type { Account } from "../data/state.ts";
import { type Call, Refusal } from "../server/route.ts";
import type { Accounts } from "./accounts.ts";
import type { ApiTokens } from "./api-tokens.ts";
import type { Grants } from "./grants.ts";

/** The account that a request is made for, and its scopes. */
export interface Caller {
  account: Account;
  scopes: readonly string[];
}

/**
 * Returns the caller that a request's bearer token names, or refuses one that may not use the
 * scope.
 */
export type Authorize = (call: Call, scope?: string) => Caller;

export function createAuthorize(
  accounts: Accounts,
  grants: Grants,
  apiTokens: ApiTokens,
): Authorize {
  return ({ request }, scope) => {
    const [, token = ""] = /^Bearer (\S+)$/i.exec(request.headers.authorization ?? "") ?? [];
    const permission = grants.permissionOf(token) ?? apiTokens.byToken(token);
    const account = permission && accounts.byId(permission.accountId);
    if (!account) {
      throw new Refusal(401, "invalid_token", "Sign in again: the access token is not valid.", {
        "www-authenticate": 'Bearer error="invalid_token"',
      });
    }
    if (scope && !permission.scopes.includes(scope)) {
      throw new Refusal(403, "insufficient_scope", `The sign-in doesn't include "${scope}".`, {
        "www-authenticate": `Bearer error="insufficient_scope", scope="${scope}"`,
      });
    }
    return { account, scopes: permission.scopes };
  };
}
