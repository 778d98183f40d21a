import { createHash, randomBytes } from "node:crypto";
import type { Person } from "../account/accounts.ts";

/** What a test does at the service as a person with a browser, without starting one. */

const ANNA: Person = { email: "anna@example.com", password: "correct horse" };

/**
 * Goes through the sign-in page: creates the account, or signs in when there is one by that email.
 * @returns where the page then sends the browser: the app's callback address
 */
export async function approveSignIn(authorizeUrl: string | URL, person = ANNA): Promise<URL> {
  const address = new URL(authorizeUrl);
  for (const who of ["create", "sign-in"]) {
    const reply = await postForm(address, { who, ...person });
    const target = reply.headers.get("location");
    if (target) return new URL(target);
  }
  throw new Error(`The sign-in page refused ${person.email}.`);
}

/** An app's browser opener that completes the sign-in which the app has begun. */
export async function signInAt(authorizeUrl: string | URL, person = ANNA): Promise<void> {
  await fetch(await approveSignIn(authorizeUrl, person));
}

export interface TestTokens {
  access_token: string;
  refresh_token: string;
}

const CALLBACK = "http://localhost:4321/callback";
const ALL_SCOPES =
  "product:processor product:data_extraction product:viewer product:ai_gateway offline_access email billing:read";

/** The tokens that an app has after a whole sign-in. */
export async function tokensOf(
  origin: string,
  { person = ANNA, scope = ALL_SCOPES } = {},
): Promise<TestTokens> {
  const verifier = randomBytes(32).toString("base64url");
  const callback = await approveSignIn(authorizeUrl(origin, verifier, { scope }), person);
  const code = callback.searchParams.get("code") ?? "";
  const reply = await redeem(origin, { code, code_verifier: verifier });
  if (!reply.ok) throw new Error(`No tokens: ${await reply.text()}`);
  return (await reply.json()) as TestTokens;
}

/** The address that the desktop app opens in the browser, with some parameters changed. */
export function authorizeUrl(
  origin: string,
  verifier: string,
  changes: Record<string, string> = {},
) {
  const url = new URL("/oauth/authorize", origin);
  url.search = new URLSearchParams({
    response_type: "code",
    client_id: "tessary_desktop",
    redirect_uri: CALLBACK,
    code_challenge: createHash("sha256").update(verifier).digest("base64url"),
    code_challenge_method: "S256",
    state: "s1",
    scope: ALL_SCOPES,
    resource: origin,
    ...changes,
  }).toString();
  return url;
}

/** Sends the desktop app's request for the tokens of a code. */
export function redeem(origin: string, fields: Record<string, string>): Promise<Response> {
  return postForm(new URL("/oauth/token", origin), {
    grant_type: "authorization_code",
    client_id: "tessary_desktop",
    redirect_uri: CALLBACK,
    ...fields,
  });
}

/** Posts a form as a page of the address's own server does. */
export function postForm(address: URL, fields: Record<string, string>, headers = {}) {
  return fetch(address, {
    method: "POST",
    redirect: "manual",
    headers: { origin: address.origin, ...headers },
    body: new URLSearchParams(fields),
  });
}
