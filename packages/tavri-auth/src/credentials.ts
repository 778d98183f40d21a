import { randomBytes } from "node:crypto";
import { rmSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";
import { readSecretJson, writeSecretJson } from "@kyr/node-kit/secret-file.ts";
import { z } from "zod";
import type { Logger } from "./logging.ts";
import { whileRotating } from "./rotation-lock.ts";

/**
 * The file that keeps the sign-in of one cloud server, for the app and for the harness processes
 * that it starts. It is replaced whole, so readers need no lock.
 */

/** Overrides the path of the credentials file. */
export const TAVRI_CREDENTIALS_PATH_ENV = "VELTRANE_TAVRI_CREDENTIALS_PATH";
const CREDENTIALS_DIR_NAME = "tessary";

/** A token counts as expired this long before it is, so that it still works when it arrives. */
const EXPIRY_MARGIN_MS = 60_000;

const CachedCredentialsSchema = z.object({
  accessToken: z.string(),
  /** Works once, for the next access token. */
  refreshToken: z.string().optional(),
  /** In milliseconds since the epoch. Absent or 0: expired. */
  expiresAt: z.number().optional(),
  /** The app that the tokens were issued to. */
  clientId: z.string().optional(),
  /** What the sign-in asked for. */
  scopes: z.array(z.string()).optional(),
});
export type CachedCredentials = z.infer<typeof CachedCredentialsSchema>;

/** The credentials file, and the logger for its problems. */
export interface CredentialsPlace {
  credentialsPath: string;
  logger: Logger;
}

/** The default path of the credentials file. */
export function defaultTavriCredentialsPath(
  env: Environment = process.env,
  home = homedir(),
): string {
  return join(
    env.XDG_CONFIG_HOME || join(home, ".config"),
    CREDENTIALS_DIR_NAME,
    "credentials.json",
  );
}

/** Reads the stored credentials. A damaged file is logged and treated as absent. */
export function peekCachedCredentials(path: string, logger: Logger): CachedCredentials | undefined {
  let value: unknown;
  try {
    value = readSecretJson(path);
  } catch (error) {
    const code = (error as NodeJS.ErrnoException).code ?? describeError(error);
    logger.warn("Failed to read cached credentials, ignoring", { path, code });
    return undefined;
  }
  if (value === undefined) return undefined;
  const credentials = CachedCredentialsSchema.safeParse(value);
  if (!credentials.success) {
    logger.warn("Cached credentials file is malformed, ignoring", { path });
  }
  return credentials.data;
}

export function writeCachedCredentials(path: string, credentials: CachedCredentials): void {
  const writer = `${process.pid}.${randomBytes(16).toString("hex")}`;
  writeSecretJson(path, credentials, writer);
}

export function isTokenExpired({ expiresAt }: CachedCredentials): boolean {
  return !expiresAt || Date.now() >= expiresAt - EXPIRY_MARGIN_MS;
}

/** Whether the person has signed out, or never signed in. */
export function isSignedOut(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false }) === undefined;
}

/** Deletes the credentials. Throws when they are still there. */
export function invalidateCachedToken({ credentialsPath: path, logger }: CredentialsPlace): void {
  try {
    if (isSignedOut(path)) return;
    rmSync(path);
  } catch (cause) {
    logger.warn("Failed to delete cached credentials", { path });
    const reason = describeError(cause);
    throw new Error(`You are still signed in: ${path} could not be deleted (${reason}).`, {
      cause,
    });
  }
  logger.info("Invalidated cached token", { path });
}

/** Makes the next request for a token refresh it, after the server has refused the present one. */
export async function expireCachedAccessToken({
  credentialsPath: path,
  logger,
}: CredentialsPlace): Promise<void> {
  await whileRotating(path, logger, () => {
    const credentials = peekCachedCredentials(path, logger);
    if (!credentials) return;
    writeCachedCredentials(path, { ...credentials, expiresAt: 0 });
    logger.info("Expired cached access token", { path });
  });
}
