import { unreachable } from "@kyr/agent-protocol/errors.ts";
import { z } from "zod";

/** Time limit of the request for a server's metadata. */
const DISCOVERY_TIMEOUT_MS = 5000;

/** The optional scope that puts the person's email address into the access token. */
export const EMAIL_SCOPE = "email";

const metadataSchema = z.object({ scopes_supported: z.array(z.string()).default([]) });

/** The scopes that a sign-in server offers, by its own description. */
export async function discoverSupportedScopes(
  authServerUrl: string,
  request: typeof fetch = fetch,
): Promise<Set<string>> {
  const url = `${authServerUrl.replace(/(?<!\/)\/+$/, "")}/.well-known/oauth-authorization-server`;
  const response = await request(url, {
    headers: { accept: "application/json" },
    signal: AbortSignal.timeout(DISCOVERY_TIMEOUT_MS),
  }).catch((error) => {
    throw unreachable(url, error);
  });
  if (!response.ok) throw new Error(`${url} answered ${response.status}`);
  const metadata = metadataSchema.safeParse(await response.json());
  if (metadata.success) return new Set(metadata.data.scopes_supported);
  throw new Error(`${url} is not an OAuth authorization server metadata document`);
}
