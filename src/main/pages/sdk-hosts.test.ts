/*
 * Registers the SDK hosts on a fake session that stores handlers by origin, then asks a handler
 * for files in a temporary folder, to check which hosts are taken over, what can be read and which
 * answers are cached for good.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { resolveServiceAddresses } from "@kyr/agent-protocol/service-addresses.ts";
import type { RequestHandler } from "@kyr/shell/session.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { installSdkHosts } from "./sdk-hosts.ts";

test("a host with its default address is answered from its own folder alone", async () => {
  const folder = temporaryFolder();
  mkdirSync(join(folder, "pagewell/0123456789abcdef"), { recursive: true });
  for (const name of ["pagewell/a.js", "pagewell/0123456789abcdef/b.js", "secret.js"]) {
    writeFileSync(join(folder, name), "");
  }
  const handlers = new Map<string, RequestHandler | undefined>();
  // Differs from the built-in default, so installSdkHosts registers nothing for this host.
  const addresses = resolveServiceAddresses({ TESSARY_INKWRIGHT_CDN_URL: "https://cdn.test" });
  installSdkHosts(
    { handleOrigin: (origin, handler) => handlers.set(origin, handler) },
    folder,
    addresses,
  );
  expect([...handlers.keys()]).toEqual([addresses.pagewellCdn]);

  // Sixteen hex digits as the first folder mark a path as unchanging. In the last path %2F
  // survives URL parsing and, once decoded, leads to secret.js beside the pagewell folder, hence
  // the 404.
  const answers = ["a.js", "0123456789abcdef/b.js", "..%2Fsecret.js"].map(async (path) => {
    const url = `${addresses.pagewellCdn}/${path}`;
    const { status, headers } = await handlers.get(addresses.pagewellCdn)!({ url });
    return [status, headers?.["cache-control"]];
  });
  expect(await Promise.all(answers)).toEqual([
    [200, undefined],
    [200, "max-age=31536000, immutable"],
    [404, undefined],
  ]);
});
