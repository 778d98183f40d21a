import { join } from "node:path";
import { describeError, describeMismatch } from "@kyr/agent-protocol/errors.ts";
import type { SandboxPreferences } from "@kyr/desktop-protocol/results.ts";
import { readSecretJson, replacePrivateFile } from "@kyr/node-kit/secret-file.ts";
import { z } from "zod";

/** The exceptions that the person allows in the sandbox of jobs. */
export interface SandboxPreferencesStore {
  readonly file: string;
  current(): SandboxPreferences;
  /** Holds for the jobs that start from now on. */
  update(next: SandboxPreferences): SandboxPreferences;
}

const fileSchema = z.strictObject({
  /** The system's service that checks certificates. */
  certificateService: z.boolean(),
}) satisfies z.ZodType<SandboxPreferences>;

export function createSandboxPreferences(userDataDir: string): SandboxPreferencesStore {
  const file = join(userDataDir, "sandbox.json");
  let preferences = load(file);
  return {
    file,
    current: () => ({ ...preferences }),
    update(next) {
      replacePrivateFile(file, `${JSON.stringify(next)}\n`);
      preferences = { ...next };
      return { ...next };
    },
  };
}

function load(file: string): SandboxPreferences {
  const closed = { certificateService: false };
  try {
    const value = readSecretJson(file);
    if (value === undefined) return closed;
    const preferences = fileSchema.safeParse(value);
    if (preferences.success) return preferences.data;
    throw new Error(describeMismatch(preferences.error));
  } catch (error) {
    process.stderr.write(
      `sandbox preferences unreadable at ${file}; the certificate service stays closed: ${describeError(error)}\n`,
    );
    return closed;
  }
}

/**
 * Passes the preferences to a harness process as environment variables. The process may not write
 * the file that stores them.
 */
export function sandboxPreferencesEnv(store: SandboxPreferencesStore) {
  return {
    VELTRANE_SANDBOX_CERTIFICATE_SERVICE: store.current().certificateService ? "1" : "0",
    VELTRANE_ALSO_DENY_WRITE: store.file,
  };
}
