import { createHash } from "node:crypto";
import { realpath } from "node:fs/promises";
import { resolve } from "node:path";

/**
 * One name for a document, however it is reached: its real path, lower-cased on macOS, whose disks
 * ignore case. Throws when there is no such file.
 */
export async function canonicalise(
  target: string,
  platform: NodeJS.Platform = process.platform,
): Promise<string> {
  const real = await realpath(resolve(target));
  return platform === "darwin" ? real.toLowerCase() : real;
}

/** The revision of a file on disk: the lower-case SHA-256 of its bytes. */
export function revisionOf(bytes: Uint8Array): string {
  return createHash("sha256").update(bytes).digest("hex");
}
