import { dirname, join } from "node:path";
import { resolveHarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";

/** Where a provider's settings are: beside the auth file, or in this process's harness home. */
export function providerFile(name: string, authFile?: string): string {
  return join(
    authFile ? dirname(authFile) : resolveHarnessPaths(process.env).config.secretsDir,
    name,
  );
}

/**
 * The address of a server as it is saved and compared: without trailing slashes and without the
 * path of its model API, which a person may have copied along.
 */
export function normalizeEndpoint(text: string, server: string, apiPath: RegExp): string {
  const url = new URL(text.trim());
  const isPlain = !url.username && !url.password && !/[?#]/.test(url.href);
  if (!isPlain || !/^https?:$/.test(url.protocol)) {
    throw new Error(
      `Enter an HTTP or HTTPS ${server} endpoint without credentials, a query, or a fragment.`,
    );
  }
  return url.href.replace(/\/+$/, "").replace(apiPath, "");
}
