import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { readMcpOAuthRecord, usableMcpOAuthRecord } from "./oauth-records.ts";
import { type McpSignInOptions, signInToMcpServer } from "./sign-in.ts";
import { admitServers, startMcpServer } from "./testing/mcp-server.ts";

/** Signs in to a new test server. The browser goes where it is sent unless the test says otherwise. */
async function beginSignIn(changes: Partial<McpSignInOptions> = {}) {
  const server = await startMcpServer({ needsSignIn: true });
  const dir = temporaryFolder();
  const signIn = (more: Partial<McpSignInOptions> = {}) =>
    signInToMcpServer({
      dir,
      serverName: "mail",
      serverUrl: server.url,
      openBrowser: (url) => fetch(url),
      validateUrl: admitServers(server),
      ...changes,
      ...more,
    });
  return { server, dir, signIn };
}

test("signs in through the browser and stores what the agent needs to go on", async () => {
  const pages: string[] = [];
  const { server, dir, signIn } = await beginSignIn({
    openBrowser: async (url) => pages.push(await (await fetch(url)).text()),
  });
  writeFileSync(join(dir, "mail.json"), "{");
  await signIn();
  expect(pages).toEqual(["You can close this tab and return to Tessary."]);
  const record = readMcpOAuthRecord(dir, "mail");
  expect(record).toMatchObject({
    serverUrl: server.url,
    client: { client_name: "Tessary", token_endpoint_auth_method: "none" },
    discovery: {
      authorizationServerUrl: new URL(server.url).origin,
      resourceMetadata: { resource: server.url },
      authorizationServerMetadata: { token_endpoint: `${new URL(server.url).origin}/token` },
    },
  });
  expect(server.signIn.accepts(record?.tokens?.access_token)).toBe(true);

  await signIn();
  expect(readMcpOAuthRecord(dir, "mail")?.signInId).not.toBe(record?.signInId);
  expect(server.requests.filter((line) => line === "POST /register")).toHaveLength(2);
});

/** The browser comes back with other parameters than it was given. */
function returningWith(change: (query: URLSearchParams) => void) {
  return async (authorizeUrl: string) => {
    const page = await fetch(authorizeUrl, { redirect: "manual" });
    const callback = new URL(page.headers.get("location")!);
    change(callback.searchParams);
    await fetch(callback);
  };
}

test.each<[string, (query: URLSearchParams) => void, timeoutMs?: number]>([
  ["the sign-in was refused: access_denied", (query) => query.set("error", "access_denied")],
  ["the sign-in was refused: no authorization code was returned", (query) => query.delete("code")],
  [
    "the sign-in was not finished in the browser in time",
    (query) => query.set("state", "forged"),
    500,
  ],
])("stores nothing when %s", async (reason, change, timeoutMs) => {
  const openBrowser = returningWith(change);
  const { dir, signIn } = await beginSignIn({ openBrowser, timeoutMs });
  await expect(signIn()).rejects.toThrow(`Could not sign in to "mail": ${reason}`);
  expect(usableMcpOAuthRecord(dir, "mail")).toBeUndefined();
});

test("goes on waiting after a request that is not from its browser page", async () => {
  const answers: unknown[] = [];
  const { signIn } = await beginSignIn({
    openBrowser: async (url) => {
      const redirect = new URL(new URL(url).searchParams.get("redirect_uri")!);
      for (const path of ["/favicon.ico", "/callback?code=stolen&state=forged"]) {
        const answer = await fetch(new URL(path, redirect));
        answers.push(answer.status, await answer.text());
      }
      await fetch(url);
    },
  });
  await signIn();
  const refusal = "This is not the sign-in Tessary is waiting for.";
  expect(answers).toEqual([400, refusal, 400, refusal]);
});

test("says that a server which lets no app register can't be signed in to", async () => {
  const { server, signIn } = await beginSignIn();
  server.signIn.letsAppsRegister = false;
  await expect(signIn()).rejects.toThrow(
    `Could not sign in to "mail": ${new URL(server.url).host} does not let apps register themselves (OAuth dynamic client registration), so Tessary cannot sign in to it.`,
  );
});

test("can be given up at any step", async () => {
  const { server, dir, signIn } = await beginSignIn();
  const cancelled = 'Could not sign in to "mail": the sign-in was cancelled';
  await expect(signIn({ signal: AbortSignal.abort() })).rejects.toThrow(cancelled);
  expect(server.requests).toEqual([]);

  const inBrowser = new AbortController();
  const openBrowser = () => inBrowser.abort();
  await expect(signIn({ signal: inBrowser.signal, openBrowser })).rejects.toThrow(cancelled);

  const whileLookingUp = new AbortController();
  const validateUrl = (url: string) => {
    whileLookingUp.abort();
    return admitServers(server)(url);
  };
  const early = signIn({ signal: whileLookingUp.signal, validateUrl });
  await expect(early).rejects.toThrow(cancelled);
  expect(usableMcpOAuthRecord(dir, "mail")).toBeUndefined();
});

test("sends the person to no page on this machine", async () => {
  const { server, signIn } = await beginSignIn();
  const opened: string[] = [];
  const refused = signIn({
    openBrowser: (url) => opened.push(url),
    validateUrl: async (url) => {
      if (url.includes("/authorize")) throw new Error("mcp: blocked");
      return admitServers(server)(url);
    },
  });
  await expect(refused).rejects.toThrow('Could not sign in to "mail": mcp: blocked');
  expect(opened).toEqual([]);
});
