/*
 * Runs the handler that installAppProtocol registers against a real temporary folder, without a
 * browser. The helper captures the handler from a fake session, and the tests ask it for URLs:
 * which files are served and as what type, which paths stay out of reach, and how the addresses
 * inside a page are replaced at the time of the request.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { APP_ORIGIN } from "@kyr/desktop-protocol/app-origin.ts";
import type { RequestHandler } from "@kyr/shell/session.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { afterEach, expect, test, vi } from "vitest";
import { installAppProtocol } from "./app-protocol.ts";

/**
 * Holds the default cloud address in its https and wss forms; the é shows that text outside ASCII
 * survives the rewriting.
 */
const PAGE = "<head><meta content='https://api.tavri.example wss://api.tavri.example'></head>é";

/** Serves a small page folder; a secret lies beside it. */
function serve(cloudServerUrl = "https://api.tavri.example"): RequestHandler {
  const root = temporaryFolder();
  const folder = join(root, "renderer");
  mkdirSync(join(folder, "assets"), { recursive: true });
  writeFileSync(join(folder, "index.html"), PAGE);
  writeFileSync(join(folder, "assets/UPPER.HTML"), PAGE);
  writeFileSync(join(folder, "assets/a b.js"), "1");
  writeFileSync(join(root, "secret.txt"), "secret");
  // Shares the prefix "renderer" with the served folder, so a prefix check without the path
  // separator would let it through.
  writeFileSync(join(root, "renderer-secret.txt"), "secret");
  let handler: RequestHandler | undefined;
  const session = { handleScheme: (_: string, given: RequestHandler) => (handler = given) };
  installAppProtocol({ session, folder, cloudServerUrl: () => cloudServerUrl });
  return handler!;
}
afterEach(() => vi.unstubAllEnvs());

test.each([
  ["/", "text/html; charset=utf-8"],
  ["/index.html?overlay=chat#top", "text/html; charset=utf-8"],
  ["//assets/a%20b.js", "text/javascript; charset=utf-8"],
  ["/assets/../index.html", "text/html; charset=utf-8"],
])("%s is served", async (path, type) => {
  expect(await serve()({ url: APP_ORIGIN + path })).toMatchObject({
    status: 200,
    headers: { "Content-Type": type, "X-Content-Type-Options": "nosniff" },
  });
});

// The URL parser itself resolves plain and %2e dot segments but leaves %2f encoded, so those paths
// climb out only after decoding, where the folder check stops them. %E0%A4%A can't be decoded, and
// /assets is a folder, which can't be read as a file.
test.each([
  "/../secret.txt",
  "/..%2fsecret.txt",
  "/%2e%2e/secret.txt",
  "/%2e%2e%2fsecret.txt",
  "/assets/..%2f..%2fsecret.txt",
  "/..%2frenderer-secret.txt",
  "/..%5csecret.txt",
  "/%00",
  "/%E0%A4%A",
  "/assets",
  "/missing.js",
])("%s is not found", async (path) => {
  expect(await serve()({ url: APP_ORIGIN + path })).toEqual({ status: 404 });
});

test("another host of the scheme has no pages", async () => {
  expect(await serve()({ url: "kyr-app://other/index.html" })).toEqual({ status: 404 });
});

test("a page is served as built while the default addresses hold", async () => {
  expect((await serve()({ url: `${APP_ORIGIN}/` })).body?.toString()).toBe(PAGE);
});

test("a page is served with the policy and the settings that hold now", async () => {
  vi.stubEnv("TESSARY_WEBSITE_URL", "http://127.0.0.1:4000");
  const get = serve("http://127.0.0.1:4000");
  expect((await get({ url: `${APP_ORIGIN}/` })).body).toBe(
    '<head><meta name="service-addresses" content="{&quot;TESSARY_WEBSITE_URL&quot;:&quot;http://127.0.0.1:4000&quot;}">' +
      "<meta content='http://127.0.0.1:4000 ws://127.0.0.1:4000'></head>é",
  );
  // The check for pages to rewrite is case-sensitive, so this one goes out as the bytes on disk.
  expect((await get({ url: `${APP_ORIGIN}/assets/UPPER.HTML` })).body?.toString()).toBe(PAGE);
});
