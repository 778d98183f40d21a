import { randomUUID } from "node:crypto";
import { rmSync } from "node:fs";
import { join } from "node:path";
import { isOlderThan, takeFileLock } from "@kyr/node-kit/file-lock.ts";
import { exists } from "@kyr/node-kit/files.ts";
import { readSecretJson, writeSecretJson } from "@kyr/node-kit/secret-file.ts";
import {
  OAuthClientInformationFullSchema,
  OAuthClientInformationSchema,
  OAuthMetadataSchema,
  OAuthProtectedResourceMetadataSchema,
  OAuthTokensSchema,
  OpenIdProviderDiscoveryMetadataSchema,
} from "@modelcontextprotocol/sdk/shared/auth.js";
import { z } from "zod";
import { isMcpServerName } from "./config.ts";

/**
 * The sign-ins to MCP servers, one file each. The app writes a record when a person signs in; the
 * harness processes use its tokens and renew them. Whoever replaces a record does so under its
 * lock.
 */

const RecordSchema = z.object({
  /** The server for which the sign-in was made. */
  serverUrl: z.string(),
  /** New for each sign-in, so that two sign-ins can be distinguished. */
  signInId: z.string(),
  client: z.union([OAuthClientInformationFullSchema, OAuthClientInformationSchema]).optional(),
  tokens: OAuthTokensSchema.optional(),
  /** Where the tokens come from and are renewed. */
  discovery: z
    .object({
      authorizationServerUrl: z.string(),
      resourceMetadataUrl: z.string().optional(),
      resourceMetadata: OAuthProtectedResourceMetadataSchema.optional(),
      authorizationServerMetadata: z
        .union([OAuthMetadataSchema, OpenIdProviderDiscoveryMetadataSchema])
        .optional(),
    })
    .optional(),
});

export type McpOAuthRecord = z.infer<typeof RecordSchema>;

/** Longest time for renewing tokens, which is done under the lock, in milliseconds. */
export const REFRESH_TIMEOUT_MS = 15_000;

/** Longest wait for a record's lock: some 40 tries. */
const LOCK_WAIT_MS = 37_500;
/** The first and the longest pause between two tries. */
const LOCK_PAUSES = { pollMs: 100, maxPollMs: 1000 };

/** The folder of the records. */
export function mcpOAuthDir(secretsDir: string): string {
  return join(secretsDir, "mcp-oauth");
}

/** The record file of a server. */
export function mcpOAuthFile(dir: string, serverName: string): string {
  if (isMcpServerName(serverName)) return join(dir, `${serverName}.json`);
  throw new Error(`${JSON.stringify(serverName)} is not an MCP server name`);
}

/** The sign-in to a server; undefined when there is none. Throws when the record is malformed. */
export function readMcpOAuthRecord(dir: string, serverName: string): McpOAuthRecord | undefined {
  const value = readSecretJson(mcpOAuthFile(dir, serverName));
  return value === undefined ? undefined : RecordSchema.parse(value);
}

/** The sign-in to a server; undefined when there is none that can be used. */
export function usableMcpOAuthRecord(dir: string, serverName: string): McpOAuthRecord | undefined {
  try {
    return readMcpOAuthRecord(dir, serverName);
  } catch (error) {
    if (error instanceof SyntaxError || error instanceof z.ZodError) return undefined;
    throw error;
  }
}

export function writeMcpOAuthRecord(dir: string, serverName: string, record: McpOAuthRecord): void {
  writeSecretJson(mcpOAuthFile(dir, serverName), RecordSchema.parse(record), process.pid);
}

/**
 * Takes the lock of a record and returns the function that releases it. `onLost` is called when
 * another process has taken the lock over as abandoned; releasing then does nothing.
 */
export async function lockMcpOAuthRecord(
  dir: string,
  serverName: string,
  onLost = () => {},
): Promise<() => Promise<void>> {
  const file = mcpOAuthFile(dir, serverName);
  const release = await takeFileLock(join(dir, `${serverName}.lock`), {
    owner: randomUUID,
    isAbandoned: (lockFile) => isOlderThan(lockFile, 2 * REFRESH_TIMEOUT_MS),
    heartbeat: { intervalMs: REFRESH_TIMEOUT_MS, onLost },
    waitMs: LOCK_WAIT_MS,
    ...LOCK_PAUSES,
  });
  if (release) return release;
  throw new Error(`${file}: another process has held its lock for over ${LOCK_WAIT_MS / 1000}s`);
}

/** Runs a change of a record, which exists, while no other process makes one. */
export async function whileRecordLocked<T>(
  dir: string,
  serverName: string,
  change: () => T | Promise<T>,
): Promise<T> {
  const release = await lockMcpOAuthRecord(dir, serverName);
  try {
    return await change();
  } finally {
    await release();
  }
}

/** Runs a synchronous change of a record when no other process is renewing its tokens. */
export async function replaceRecord(
  dir: string,
  serverName: string,
  replace: () => void,
): Promise<void> {
  if (!(await exists(mcpOAuthFile(dir, serverName)))) return replace();
  await whileRecordLocked(dir, serverName, replace);
}

/** Forgets the sign-in to a server. */
export async function signOutOfMcpServer(dir: string, serverName: string): Promise<void> {
  const file = mcpOAuthFile(dir, serverName);
  await replaceRecord(dir, serverName, () => rmSync(file, { force: true }));
}
