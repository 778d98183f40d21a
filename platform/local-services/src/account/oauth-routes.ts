/*
 * Lets a native app sign a person in through the browser and then fetch tokens. Both authorize
 * routes run the query through withSignInRequest; the GET asks who the person is, and the POST
 * reads the answer, has grants issue a code and redirects to the app with it. The app then posts
 * that code to the token route, which hands it to grants, as it does later refresh tokens. Nothing
 * is kept here between requests: the query carries the sign-in until the code exists.
 */
import { html } from "../pages/html.ts";
import { page } from "../pages/page.ts";
import type { People } from "../pages/person-form.ts";
import { LOOPBACK_NAMES } from "../server/listener.ts";
import { type Call, json, Refusal, type Reply, type Route, readForm } from "../server/route.ts";
import type { Grants } from "./grants.ts";
import { PRODUCT_SCOPES, SCOPES } from "./scopes.ts";

/** The apps that may ask people to sign in. They are native apps, which can't keep a secret. */
const CLIENTS: ReadonlyMap<string, { name: string; callbackPath: string }> = new Map([
  ["tessary_desktop", { name: "Tessary", callbackPath: "/callback" }],
]);

interface SignInRequest {
  clientId: string;
  appName: string;
  /**
   * Already checked to be the app's callback, so redirecting to it is allowed.
   */
  redirectUri: URL;
  state: string | null;
  challenge: string;
  scopes: string[];
}

/** Sign-in by the authorization-code flow with PKCE, and the tokens that follow from it. */
export function oauthRoutes(grants: Grants, people: People, origin: string): Route[] {
  // Names the app's origin as a form target because the form's POST ends in a redirect there.
  const personPage = ({ appName, redirectUri }: SignInRequest) => ({
    purpose: `continue to ${appName}`,
    formTargets: [redirectUri.origin],
  });

  return [
    {
      method: "GET",
      path: "/.well-known/oauth-authorization-server",
      // What is advertised here has to agree with the checks in withSignInRequest and the grant
      // types of the token route.
      handle: () =>
        json({
          issuer: origin,
          authorization_endpoint: `${origin}/oauth/authorize`,
          token_endpoint: `${origin}/oauth/token`,
          scopes_supported: SCOPES,
          response_types_supported: ["code"],
          grant_types_supported: ["authorization_code", "refresh_token"],
          code_challenge_methods_supported: ["S256"],
          token_endpoint_auth_methods_supported: ["none"],
        }),
    },
    {
      method: "GET",
      path: "/oauth/authorize",
      handle: (call) =>
        withSignInRequest(call, async (asked) => people.askWho(call, personPage(asked))),
    },
    {
      method: "POST",
      path: "/oauth/authorize",
      // Validates the query afresh, since a POST can arrive without the GET before it.
      handle: (call) =>
        withSignInRequest(call, async (asked) => {
          const person = await people.readWho(call, personPage(asked));
          // A result with a status is a finished reply, to be sent as it is; otherwise it holds
          // the account and the browser's cookie.
          if ("status" in person) return person;
          const { clientId, challenge, scopes, redirectUri, state } = asked;
          const code = grants.issueCode({
            ...{ accountId: person.account.id, clientId, challenge, scopes },
            redirectUri: redirectUri.href,
          });
          return backToApp(redirectUri, { code, state }, { "set-cookie": person.cookie });
        }),
    },
    {
      method: "POST",
      path: "/oauth/token",
      async handle(call) {
        const form = await readForm(call);
        const field = (name: string) => form.get(name) ?? "";
        const clientId = field("client_id");
        if (!CLIENTS.has(clientId)) {
          throw new Refusal(401, "invalid_client", "There is no app with this client id.");
        }
        switch (form.get("grant_type")) {
          // The address goes through URL parsing, as it did before the code was issued, so that a
          // difference such as capitals in the host doesn't fail the exact comparison. One that
          // can't be parsed becomes empty text, which matches no stored address.
          case "authorization_code":
            return json(
              await grants.redeemCode({
                code: field("code"),
                clientId,
                redirectUri: URL.parse(field("redirect_uri"))?.href ?? "",
                verifier: field("code_verifier"),
              }),
            );
          case "refresh_token":
            return json(await grants.refresh({ refreshToken: field("refresh_token"), clientId }));
          default:
            throw new Refusal(400, "unsupported_grant_type", "This grant type is not offered.");
        }
      },
    },
  ];
}

/**
 * Validates the app's request, then continues. Until the app and its address are verified, errors
 * are shown to the person without a redirect; later ones are reported to the app.
 */
async function withSignInRequest(
  { url }: Call,
  goOn: (asked: SignInRequest) => Promise<Reply>,
): Promise<Reply> {
  const query = url.searchParams;
  const clientId = query.get("client_id") ?? "";
  const client = CLIENTS.get(clientId);
  const redirectUri = URL.parse(query.get("redirect_uri") ?? "");
  if (!client) return brokenLink("It names an app that this service doesn't know.");
  if (!redirectUri || !isCallback(redirectUri, client.callbackPath)) {
    return brokenLink(`It would lead to an address that is not ${client.name}'s.`);
  }

  const state = query.get("state");
  // Without a scope parameter the app gets the product scopes but not offline_access, and so no
  // refresh token. Filtering drops the empty pieces that doubled spaces leave.
  const scopes = query.get("scope")?.split(" ").filter(Boolean) ?? Object.values(PRODUCT_SCOPES);
  const challenge = query.get("code_challenge") ?? "";
  const refuse = (error: string, error_description: string) =>
    backToApp(redirectUri, { error, error_description, state });
  if (query.get("response_type") !== "code") {
    return refuse("unsupported_response_type", "Only the response type code is offered.");
  }
  // A SHA-256 hash has 32 bytes, or 256 bits; at 6 bits a character, base64url without padding
  // needs 43 characters.
  if (query.get("code_challenge_method") !== "S256" || !/^[\w-]{43}$/.test(challenge)) {
    return refuse("invalid_request", "A PKCE challenge with the method S256 is needed.");
  }
  if (scopes.some((scope) => !SCOPES.includes(scope))) {
    return refuse("invalid_scope", "A scope is not offered.");
  }
  if (!isThisServer(query.get("resource"), url)) {
    return refuse("invalid_target", "The sign-in is for another server.");
  }
  return goOn({ clientId, appName: client.name, redirectUri, state, challenge, scopes });
}

/**
 * Leaves the port open, because native apps commonly listen on whichever loopback port is free.
 * The path must match exactly, and an address with a user name or password is refused.
 */
function isCallback({ protocol, hostname, pathname, username, password }: URL, path: string) {
  return (
    protocol === "http:" &&
    LOOPBACK_NAMES.has(hostname) &&
    pathname === path &&
    username === "" &&
    password === ""
  );
}

/**
 * Whether a resource URL names this server, possibly by a different loopback name than the browser
 * uses.
 */
function isThisServer(resource: string | null, { port }: URL): boolean {
  // Leaving out the resource is accepted, but one that can't be parsed is not. With this server on
  // port 4000, a loopback resource on port 5000 is another server.
  const named = resource === null ? undefined : URL.parse(resource);
  return (
    resource === null || (!!named && LOOPBACK_NAMES.has(named.hostname) && named.port === port)
  );
}

function backToApp(
  redirectUri: URL,
  parameters: Record<string, string | null>,
  headers: Record<string, string> = {},
): Reply {
  // Works on a copy, so the caller's URL stays unchanged.
  const target = new URL(redirectUri);
  for (const [name, value] of Object.entries(parameters)) {
    // A null value, such as the state of an app that sent none, is left out instead of being sent
    // as the text "null". Other query parameters of the callback are kept.
    if (value !== null) target.searchParams.set(name, value);
  }
  // Status 303 makes the browser follow with a GET, so the submitted form isn't sent on to the
  // app. The location can hold a code, hence no-store.
  return {
    status: 303,
    headers: { location: target.href, "cache-control": "no-store", ...headers },
  };
}

/**
 * Answers with a page and no redirect, for requests whose app or address could not be verified.
 */
function brokenLink(reason: string): Reply {
  return page({
    title: "This sign-in link doesn't work",
    status: 400,
    content: html`<h1>This sign-in link doesn't work</h1>
<p>${reason} Close this tab and start again from the app.</p>`,
  });
}
