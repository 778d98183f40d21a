import { z } from "zod";

const VERSION = /^\d+\.\d+\.\d+$/;

const manifestSchema = z.object({
  version: z.string().regex(VERSION),
  files: z.array(z.object({ url: z.string(), sha512: z.unknown().optional() })).min(1),
});

/** What a feed says about its newest build. */
export type UpdateInfo = z.infer<typeof manifestSchema>;

/** One archive of a build. The provider checks its `sha512`, which is Base64. */
export type UpdateFile = UpdateInfo["files"][number];

/** Parses a manifest in YAML. Its name and address appear in the error when that fails. */
export async function parseUpdateInfo(text: string, name: string, url: URL): Promise<UpdateInfo> {
  const { parse } = await import("yaml");
  try {
    // The failsafe schema reads every scalar as text.
    return manifestSchema.parse(parse(text, { schema: "failsafe", logLevel: "error" }));
  } catch (cause) {
    throw new Error(`${name} at ${url} is not an update manifest`, { cause });
  }
}

/** Compares versions number by number, so that 1.10.0 is newer than 1.9.0. */
export function isNewerVersion(version: string, than: string): boolean {
  return version.localeCompare(than, "en", { numeric: true }) > 0;
}
