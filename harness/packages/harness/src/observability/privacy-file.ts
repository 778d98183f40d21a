import type { PrivacyPreferences } from "@kyr/desktop-protocol/results.ts";
import { readSecretJson } from "@kyr/node-kit/secret-file.ts";
import { z } from "zod";

/**
 * Names the file of the person's privacy choices to harness processes, which read it themselves.
 */
export const PRIVACY_FILE_ENV = "TESSARY_PRIVACY_FILE";

/** What that file holds. */
export const privacyFileSchema = z.object({
  /** Traces of the app's and the agent's work. */
  shareChats: z.boolean(),
  sendErrorReports: z.boolean(),
  noticeSeen: z.boolean(),
}) satisfies z.ZodType<PrivacyPreferences>;

/**
 * Whether the file currently allows traces. A missing file means the default; a damaged one counts
 * as no consent.
 */
export function readSharesChats(file: string): boolean {
  try {
    const preferences = readSecretJson(file);
    return preferences === undefined || privacyFileSchema.parse(preferences).shareChats;
  } catch {
    return false;
  }
}
