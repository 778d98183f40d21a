import { randomUUID } from "node:crypto";
import { mkdir } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import type { Credential, CredentialStore } from "@earendil-works/pi-ai";
import { describeMismatch } from "@kyr/agent-protocol/errors.ts";
import { isOlderThan, takeFileLock } from "@kyr/node-kit/file-lock.ts";
import { KeyedQueue } from "@kyr/node-kit/keyed-queue.ts";
import { readSecretJson, writeSecretJson } from "@kyr/node-kit/secret-file.ts";
import { z } from "zod";

/** Longest wait for the lock of an auth file. */
const LOCK_WAIT_MS = 30_000;
/** Age after which a lock file counts as abandoned. */
const LOCK_STALE_MS = 120_000;
/** Pause between two tries to take the lock. */
const LOCK_POLL_MS = 25;

const fileSchema = z.record(z.string(), z.unknown());
const credentialSchema = z.discriminatedUnion("type", [
  z.looseObject({
    type: z.literal("api_key"),
    key: z.string().optional(),
    env: z.record(z.string(), z.string()).optional(),
  }),
  z.looseObject({
    type: z.literal("oauth"),
    access: z.string(),
    refresh: z.string(),
    expires: z.number(),
  }),
]);

/**
 * The model credentials of an auth file, one entry per provider. The app and every harness process
 * may change the same file at the same time: each change is made under the file's lock.
 */
export function fileCredentialStore(authFile: string): CredentialStore {
  return {
    async read(providerId, { signal } = {}) {
      signal?.throwIfAborted();
      return readCredential(authFile, providerId);
    },

    async list({ signal } = {}) {
      signal?.throwIfAborted();
      return Object.entries(readEntries(authFile)).map(([providerId, entry]) => ({
        providerId,
        type: parseCredential(authFile, providerId, entry).type,
      }));
    },

    modify: (providerId, change, { signal } = {}) =>
      whileLocked(authFile, signal, async () => {
        const entries = readEntries(authFile);
        const current = credentialOf(authFile, entries, providerId);
        const next = await change(current);
        if (next === undefined) return current;
        writeSecretJson(authFile, { ...entries, [providerId]: next });
        return next;
      }),

    delete: (providerId, { signal } = {}) =>
      whileLocked(authFile, signal, async () => {
        const entries = readEntries(authFile);
        if (!Object.hasOwn(entries, providerId)) return;
        delete entries[providerId];
        writeSecretJson(authFile, entries);
      }),
  };
}

/** One provider's entry, or undefined. Malformed entries of other providers don't matter. */
export function readCredential(authFile: string, providerId: string): Credential | undefined {
  return credentialOf(authFile, readEntries(authFile), providerId);
}

function readEntries(authFile: string): Record<string, unknown> {
  const entries = fileSchema.safeParse(readSecretJson(authFile) ?? {});
  if (entries.success) return entries.data;
  throw new Error(`${authFile} is not a credential file: ${describeMismatch(entries.error)}`);
}

function credentialOf(
  authFile: string,
  entries: Record<string, unknown>,
  providerId: string,
): Credential | undefined {
  if (!Object.hasOwn(entries, providerId)) return undefined;
  return parseCredential(authFile, providerId, entries[providerId]);
}

function parseCredential(authFile: string, providerId: string, entry: unknown): Credential {
  const credential = credentialSchema.safeParse(entry);
  if (credential.success) return credential.data;
  const reason = describeMismatch(credential.error);
  throw new Error(`${authFile}: the "${providerId}" credential is malformed: ${reason}`);
}

/** Queues this process's changes, by file. */
const changes = new KeyedQueue();

/** Runs a change of the file when the earlier ones of this process are done and the lock is held. */
async function whileLocked<T>(
  authFile: string,
  signal: AbortSignal | undefined,
  write: () => Promise<T>,
): Promise<T> {
  signal?.throwIfAborted();
  return changes.run(resolve(authFile), async () => {
    const release = await takeLock(authFile, signal);
    try {
      return await write();
    } finally {
      await release();
    }
  });
}

/** Takes the lock that all processes honour, and returns the function that releases it. */
async function takeLock(authFile: string, signal?: AbortSignal): Promise<() => Promise<void>> {
  const lockFile = `${authFile}.lock`;
  await mkdir(dirname(authFile), { recursive: true, mode: 0o700 });
  const release = await takeFileLock(lockFile, {
    owner: randomUUID,
    isAbandoned: (lock) => isOlderThan(lock, LOCK_STALE_MS),
    waitMs: LOCK_WAIT_MS,
    pollMs: LOCK_POLL_MS,
    signal,
  });
  if (release) return release;
  const seconds = LOCK_WAIT_MS / 1000;
  throw new Error(`${authFile}: another process has held ${lockFile} for over ${seconds}s`);
}
