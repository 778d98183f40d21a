import { createHash, randomUUID } from "node:crypto";
import type { TestRoutes } from "./test-routes.ts";

interface Grant {
  clientId: string;
  redirectUri: string;
  challenge: string;
}

/**
 * The sign-in of a test server. Its page approves at once: whoever opens it is sent back to the app.
 */
export class AuthorizationServer {
  /** Whether apps may register themselves. */
  letsAppsRegister = true;
  readonly routes: TestRoutes;
  readonly #clients = new Map<string, { redirect_uris: string[] }>();
  readonly #codes = new Map<string, Grant>();
  readonly #accessTokens = new Set<string>();
  readonly #refreshTokens = new Set<string>();

  /** `issuer` is the origin by which the app knows the server. */
  constructor(issuer: string) {
    this.routes = {
      "GET /.well-known/oauth-authorization-server": () => ({
        json: {
          issuer,
          authorization_endpoint: `${issuer}/authorize`,
          token_endpoint: `${issuer}/token`,
          ...(this.letsAppsRegister && { registration_endpoint: `${issuer}/register` }),
          response_types_supported: ["code"],
          code_challenge_methods_supported: ["S256"],
          token_endpoint_auth_methods_supported: ["none"],
        },
      }),
      "POST /register": ({ body }) => this.#register(JSON.parse(body)),
      "GET /authorize": ({ query }) => this.#authorize(query),
      "POST /token": ({ body }) => this.#giveTokens(new URLSearchParams(body)),
    };
  }

  accepts(authorization: string | undefined): boolean {
    return this.#accessTokens.has(authorization?.replace(/^Bearer /, "") ?? "");
  }

  /** Ends the access that was given so far. It can be renewed unless `forGood`. */
  expireTokens(forGood = false): void {
    this.#accessTokens.clear();
    if (forGood) this.#refreshTokens.clear();
  }

  #register(metadata: { redirect_uris: string[] }) {
    const clientId = randomUUID();
    this.#clients.set(clientId, metadata);
    return { status: 201, json: { ...metadata, client_id: clientId } };
  }

  #authorize(query: URLSearchParams) {
    const clientId = query.get("client_id") ?? "";
    const redirectUri = query.get("redirect_uri") ?? "";
    const isKnown = this.#clients.get(clientId)?.redirect_uris.includes(redirectUri);
    if (!isKnown || query.get("code_challenge_method") !== "S256") return { status: 400 };
    const code = randomUUID();
    this.#codes.set(code, { clientId, redirectUri, challenge: query.get("code_challenge") ?? "" });
    const answer = new URLSearchParams({ code, state: query.get("state") ?? "" });
    return { status: 302, headers: { location: `${redirectUri}?${answer}` } };
  }

  #giveTokens(form: URLSearchParams) {
    const isGranted =
      form.get("grant_type") === "refresh_token"
        ? this.#refreshTokens.delete(form.get("refresh_token") ?? "")
        : this.#redeemCode(form);
    if (!isGranted) return { status: 400, json: { error: "invalid_grant" } };
    const tokens = { access_token: randomUUID(), refresh_token: randomUUID() };
    this.#accessTokens.add(tokens.access_token);
    this.#refreshTokens.add(tokens.refresh_token);
    return { json: { ...tokens, token_type: "Bearer", expires_in: 3600 } };
  }

  /** A code works once, for the client that asked for it and knows the challenge's secret. */
  #redeemCode(form: URLSearchParams): boolean {
    const code = form.get("code") ?? "";
    const grant = this.#codes.get(code);
    this.#codes.delete(code);
    const verifier = form.get("code_verifier") ?? "";
    return (
      grant?.challenge === createHash("sha256").update(verifier).digest("base64url") &&
      grant.clientId === form.get("client_id") &&
      grant.redirectUri === form.get("redirect_uri")
    );
  }
}
