/*
 * Checks the sign-in over plain HTTP: codes, refresh tokens, access tokens and API tokens, and the
 * requests that must be refused. Each test starts its own services, so ending a sign-in in one
 * can't disturb another. tokensOf goes all the way to the tokens, while approveSignIn and redeem
 * split that way in two for tests that tamper with the step between. Whether a token still works
 * is read from the status of a request made with it.
 */
import { expect, test } from "vitest";
import { startTestServices } from "../testing/services.ts";
import { approveSignIn, authorizeUrl, postForm, redeem, tokensOf } from "../testing/visitor.ts";

/**
 * 43 characters is the shortest verifier that PKCE permits.
 */
const VERIFIER = "v".repeat(43);

const refresh = (origin: string, refresh_token: string) =>
  redeem(origin, { grant_type: "refresh_token", refresh_token });
const accountInfo = (origin: string, token: string) =>
  fetch(`${origin}/account/info`, { headers: { authorization: `Bearer ${token}` } });

test("a sign-in gives tokens that name the person, and a refreshed one works as well", async () => {
  const { origin } = await startTestServices();
  const first = await tokensOf(origin);
  // The middle part of a JWT is its payload. It is decoded here without a look at the signature,
  // which the service itself checks in the request below.
  const claims = JSON.parse(Buffer.from(first.access_token.split(".")[1]!, "base64url").toString());
  expect(claims).toMatchObject({ email: "anna@example.com", sub: expect.any(String) });
  expect(await (await accountInfo(origin, first.access_token)).json()).toMatchObject({
    organization_id: claims.organization_id,
  });

  const second = await (await refresh(origin, first.refresh_token)).json();
  // The grant's id in front of the dot stays the same, but the secret behind it is new after each
  // refresh.
  expect(second.refresh_token).not.toBe(first.refresh_token);
  expect((await accountInfo(origin, second.access_token)).status).toBe(200);
});

test("a refresh token that is used twice ends the whole sign-in", async () => {
  const { origin } = await startTestServices();
  const stolen = await tokensOf(origin);
  const next = await (await refresh(origin, stolen.refresh_token)).json();
  // The refresh above replaced the stored hash, so this older secret no longer matches and the
  // grant is removed.
  const replay = await refresh(origin, stolen.refresh_token);
  expect([replay.status, await replay.json()]).toMatchObject([400, { error: "invalid_grant" }]);
  // The newest refresh token fails as well, because it belongs to the grant that the replay ended.
  expect((await refresh(origin, next.refresh_token)).status).toBe(400);
  // This access token has not expired. It is refused because its grant is looked up on each
  // request and is gone.
  expect((await accountInfo(origin, next.access_token)).status).toBe(401);
});

test("a code works once, and only with its own verifier and address", async () => {
  const { origin } = await startTestServices();
  // Gives a fresh code for each attempt, since a failed redemption uses its code up.
  const codeFor = async () => {
    const callback = await approveSignIn(authorizeUrl(origin, VERIFIER));
    expect(callback.searchParams.get("state")).toBe("s1");
    return callback.searchParams.get("code")!;
  };
  const invalid = { error: "invalid_grant" };
  const wrongVerifier = await redeem(origin, { code: await codeFor(), code_verifier: "x" });
  expect(await wrongVerifier.json()).toMatchObject(invalid);
  // The code was issued for another port of the same host. The address has to match as a whole,
  // not just by host and path.
  const redirect_uri = "http://localhost:9/callback";
  const elsewhere = { code: await codeFor(), code_verifier: VERIFIER, redirect_uri };
  expect(await (await redeem(origin, elsewhere)).json()).toMatchObject(invalid);

  const fields = { code: await codeFor(), code_verifier: VERIFIER };
  const { access_token } = await (await redeem(origin, fields)).json();
  // Sending the same fields again is a second use of the code. It is refused and also ends the
  // grant that the first use created, hence the 401 below.
  expect(await (await redeem(origin, fields)).json()).toMatchObject(invalid);
  expect((await accountInfo(origin, access_token)).status).toBe(401);
});

test("expired, forged and foreign access tokens are refused", async () => {
  // With a lifetime of 0, exp is the current second rounded down, which is already reached when
  // the token is first used.
  const { origin } = await startTestServices({ accessTokenSeconds: 0 });
  const { access_token } = await tokensOf(origin);
  const [header, payload] = access_token.split(".");
  const unsigned = Buffer.from('{"alg":"none"}').toString("base64url");
  // In order: a real token past its time, one with a wrong signature, one that claims to need no
  // signature, and text that only has the shape of a JWT.
  for (const token of [
    access_token,
    `${header}.${payload}.x`,
    `${unsigned}.${payload}.`,
    "a.b.c",
  ]) {
    const reply = await accountInfo(origin, token);
    expect(reply.status).toBe(401);
    expect(reply.headers.get("www-authenticate")).toContain("invalid_token");
  }
});

test.each([
  ["an unknown app", { client_id: "other" }],
  ["an address on another machine", { redirect_uri: "http://evil.example/callback" }],
  ["a misleading address", { redirect_uri: "http://localhost@evil.example/callback" }],
  ["another path", { redirect_uri: "http://localhost:1/steal" }],
])("the browser is sent nowhere for %s", async (_, changes) => {
  const { origin } = await startTestServices();
  // Without "manual", fetch would follow a redirect and hide the status and location that are
  // checked here.
  const reply = await fetch(authorizeUrl(origin, VERIFIER, changes), { redirect: "manual" });
  expect([reply.status, reply.headers.get("location")]).toEqual([400, null]);
  expect(await reply.text()).toContain("This sign-in link doesn't work");
});

test.each([
  ["invalid_request", { code_challenge_method: "plain" }],
  ["invalid_request", { code_challenge: "" }],
  ["invalid_scope", { scope: "product:viewer everything" }],
  ["invalid_target", { resource: "https://api.tavri.example" }],
  ["unsupported_response_type", { response_type: "token" }],
])("the app gets the error %s", async (error, changes) => {
  const { origin } = await startTestServices();
  // The app and its address are valid in these cases, so the error travels to the app in the
  // redirect. Nothing has to listen on that address, because the redirect isn't followed.
  const reply = await fetch(authorizeUrl(origin, VERIFIER, changes), { redirect: "manual" });
  const callback = new URL(reply.headers.get("location")!);
  expect(callback.origin + callback.pathname).toBe("http://localhost:4321/callback");
  // The state comes back with an error too, so that the app can tell which of its requests failed.
  expect(Object.fromEntries(callback.searchParams)).toMatchObject({ error, state: "s1" });
});

test("forms of other sites and requests under other host names are refused", async () => {
  const { origin } = await startTestServices();
  const url = authorizeUrl(origin, VERIFIER);
  const fields = { who: "create", email: "a@b.c", password: "12345678" };
  // Browsers send the text "null" as the origin of pages without a proper one, such as sandboxed
  // frames.
  for (const foreign of ["http://evil.example", "http://localhost:1", "null"]) {
    expect((await postForm(url, fields, { origin: foreign })).status).toBe(403);
  }
  // http.request sends the path and the Host header as given, including a backslash that URL
  // parsing would turn into a slash.
  const { request } = await import("node:http");
  // The last two prefixes make the path look like an address with a host of its own. Resolved as a
  // URL it would name localhost, yet the foreign Host header has to decide.
  for (const prefix of ["", `//localhost:${url.port}`, `/\\localhost:${url.port}`]) {
    const path = prefix + url.pathname + url.search;
    const status = await new Promise((resolve) => {
      request(url, { path, headers: { host: "evil.example" } }, ({ statusCode }) =>
        resolve(statusCode),
      ).end();
    });
    expect(status).toBe(421);
  }
});

test("an API token does what it was made for until it is deleted", async () => {
  const { origin } = await startTestServices();
  const { access_token } = await tokensOf(origin);
  // These headers carry the person's access token, which manages API tokens. The usage requests
  // below carry the API token itself.
  const headers = { authorization: `Bearer ${access_token}` };
  const send = (method: string, body: object) =>
    fetch(`${origin}/tokens`, { method, headers, body: JSON.stringify(body) });
  const { id, token } = await (await send("POST", { products: ["viewer"] })).json();
  const usage = (product: string) =>
    fetch(`${origin}/account/${product}/usage`, { headers: { authorization: `Bearer ${token}` } });
  expect((await usage("viewer")).status).toBe(200);
  // The token is valid but was made for another product, so the answer is 403. After its deletion
  // the same kind of request gets 401.
  expect((await usage("ai_gateway")).status).toBe(403);
  expect((await send("DELETE", { id })).status).toBe(200);
  expect((await usage("viewer")).status).toBe(401);
  // Deleting again finds nothing to delete, which is reported instead of passing as a success.
  expect((await send("DELETE", { id })).status).toBe(404);
});
