import { isJsonObject } from "@kyr/agent-protocol/wire.ts";
import type { TavriSessionIdentity } from "@kyr/desktop-protocol/records.ts";

/**
 * The user that an access token names, if any. The signature is not checked: this is for display
 * and labels, never for a decision about access.
 */
export function decodeSessionIdentity(accessToken: string): TavriSessionIdentity | undefined {
  const claims = decodeJwtPayload(accessToken) ?? {};
  const identity: TavriSessionIdentity = {
    ...(typeof claims.organization_id === "string" && { organizationId: claims.organization_id }),
    ...(typeof claims.sub === "string" && { subject: claims.sub }),
    ...(typeof claims.email === "string" && { email: claims.email }),
  };
  return Object.keys(identity).length > 0 ? identity : undefined;
}

/** The claims of a JSON web token; undefined when the text is not such a token. */
function decodeJwtPayload(token: string): Record<string, unknown> | undefined {
  const parts = token.split(".");
  if (parts.length !== 3 || !parts[1]) return undefined;
  try {
    const claims: unknown = JSON.parse(Buffer.from(parts[1], "base64url").toString("utf8"));
    return isJsonObject(claims) ? claims : undefined;
  } catch {
    return undefined;
  }
}
