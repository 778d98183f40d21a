import { randomUUID } from "node:crypto";
import {
  chmodSync,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { hasCode, realpathIfPresent } from "@kyr/node-kit/files.ts";
import type { HarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";

/**
 * Moves the credential files of earlier versions into the secrets folder, where only the person can
 * read them. Each move can be cut short at any point and is completed by the next start.
 */

/** The files that stood in the configuration folder itself. */
const LEGACY_SECRET_FILES = ["auth.json", "ai-gateway.json", "ollama.json", "models.json"];

/** Must run before anything opens a credential file. */
export function migrateStoredSecrets(
  config: Pick<HarnessPaths["config"], "dir" | "secretsDir" | "vudKeyFile">,
  legacyVudKeyFile: string,
): void {
  migrateLegacySecrets(config.dir, config.secretsDir);
  moveLegacySecret(legacyVudKeyFile, config.vudKeyFile);
}

function migrateLegacySecrets(configDir: string, secretsDir: string): void {
  mkdirSync(secretsDir, { recursive: true, mode: 0o700 });
  chmodSync(secretsDir, 0o700);
  for (const entry of readdirSync(secretsDir, { withFileTypes: true })) {
    if (entry.isFile()) makePrivate(join(secretsDir, entry.name));
  }
  for (const name of LEGACY_SECRET_FILES) {
    moveLegacySecret(join(configDir, name), join(secretsDir, name));
  }
}

function makePrivate(file: string): void {
  try {
    chmodSync(file, 0o600);
  } catch (error) {
    if (!hasCode(error, "ENOENT")) throw error;
  }
}

/**
 * Moves one file unless there is nothing to move. Fails, with both files left as they are, when the
 * target holds another credential.
 */
export function moveLegacySecret(legacy: string, target: string, link = linkSync): void {
  // A link never replaces a file, which a rename would.
  const isThere = linked(legacy, target, link) ?? copyAcrossVolumes(legacy, target);
  if (!isThere) return;
  rmSync(legacy, { force: true });
  chmodSync(target, 0o600);
}

/** Whether there was something to link; undefined when the two lie on different volumes. */
function linked(legacy: string, target: string, link: typeof linkSync): boolean | undefined {
  // A symbolic link, as dotfile managers make them, may lead nowhere from another folder.
  const file = realpathIfPresent(legacy);
  if (file === undefined) return false;
  try {
    link(file, target);
    return true;
  } catch (error) {
    if (hasCode(error, "EXDEV")) return undefined;
    return isSettled(error, legacy, target);
  }
}

/** Copies the file, whole or not at all. Whether there was something to copy. */
function copyAcrossVolumes(legacy: string, target: string): boolean {
  const staged = `${target}.${randomUUID()}.tmp`;
  try {
    writeFileSync(staged, readFileSync(legacy), { flag: "wx", mode: 0o600, flush: true });
    linkSync(staged, target);
    return true;
  } catch (error) {
    return isSettled(error, legacy, target);
  } finally {
    rmSync(staged, { force: true });
  }
}

/**
 * Interprets a failure to create the target: false when there is nothing left to move, true when
 * the target already has the same content, as after an interrupted move.
 */
function isSettled(error: unknown, legacy: string, target: string): boolean {
  const isTaken = hasCode(error, "EEXIST");
  if (!isTaken && !hasCode(error, "ENOENT")) throw error;
  if (!existsSync(legacy)) return false;
  if (!isTaken) throw error;
  if (readFileSync(legacy).equals(readFileSync(target))) return true;
  throw new Error(
    `${legacy} and ${target} both exist, and the harness will not choose between two copies of a credential. Keep the current one at ${target}, delete the other, and start again.`,
  );
}
