import { dirname, join } from "node:path";
import { describeMismatch } from "@kyr/agent-protocol/errors.ts";
import { readSecretJson } from "@kyr/node-kit/secret-file.ts";
import { resolveHarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";
import type { z } from "zod";

/** Where a provider's settings are: beside the auth file, or in this process's harness home. */
export function providerFile(name: string, authFile?: string): string {
  return join(
    authFile ? dirname(authFile) : resolveHarnessPaths(process.env).config.secretsDir,
    name,
  );
}

/** The parsed content of a provider's file; undefined when the file does not exist. */
export function readProviderFile<T>(file: string, schema: z.ZodType<T>): T | undefined {
  const value = readSecretJson(file);
  if (value === undefined) return undefined;
  const settings = schema.safeParse(value);
  if (settings.success) return settings.data;
  throw new Error(`${file} is malformed: ${describeMismatch(settings.error)}`);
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
  return url.href.replace(/(?<!\/)\/+$/, "").replace(apiPath, "");
}
