import { z } from "zod";
import { parseJson } from "./parse-json.ts";

/**
 * What the build of a packaged harness writes into it. The app's own main process is built without
 * these constants and runs as "dev".
 */

declare const __HARNESS_BUILD_MODE__: unknown;
declare const __HARNESS_PACK_COMMIT__: string | null | undefined;
declare const __HARNESS_BUILD_DATE__: string | null | undefined;
declare const __HARNESS_BAKED_CONFIG__: string | undefined;

export interface BuildInfo {
  mode: "dev" | "packaged";
  /** The commit of the configuration pack inside. */
  packCommit: string | null;
  buildDate: string | null;
}

/** A configuration file inside the harness: its path in the configuration folder, and its text. */
export interface BakedFile {
  rel: string;
  content: string;
}

/** The information of a packaged build, whose two constants must both be there. */
export function parseBakedBuildInfo(
  packCommit: string | null | undefined,
  buildDate: string | null | undefined,
): BuildInfo {
  if (packCommit === undefined || buildDate === undefined) {
    throw new Error(
      "build-info: __HARNESS_BUILD_MODE__ was baked but __HARNESS_PACK_COMMIT__/__HARNESS_BUILD_DATE__ was not — scripts/package must --define all three together",
    );
  }
  return { mode: "packaged", packCommit, buildDate };
}

const BakedFileSchema = z.object({ rel: z.string(), content: z.string() });

/** The configuration files inside a packaged build; null when it has none. */
export function parseBakedConfig(raw: string | undefined): BakedFile[] | null {
  if (raw === undefined) return null;
  const files = parseJson(raw, "build-info: __HARNESS_BAKED_CONFIG__");
  if (!Array.isArray(files)) {
    throw new Error(
      "build-info: __HARNESS_BAKED_CONFIG__ must be a JSON array of { rel, content }",
    );
  }
  return files.map(parseBakedFile);
}

function parseBakedFile(file: unknown, index: number): BakedFile {
  const place = `build-info: __HARNESS_BAKED_CONFIG__[${index}]`;
  if (typeof file !== "object" || file === null) {
    throw new Error(`${place} must be an object with rel/content`);
  }
  const parsed = BakedFileSchema.safeParse(file);
  if (!parsed.success) throw new Error(`${place} must be { rel: string, content: string }`);
  return parsed.data;
}

export const BUILD_INFO: BuildInfo =
  typeof __HARNESS_BUILD_MODE__ === "undefined"
    ? { mode: "dev", packCommit: null, buildDate: null }
    : parseBakedBuildInfo(
        typeof __HARNESS_PACK_COMMIT__ === "undefined" ? undefined : __HARNESS_PACK_COMMIT__,
        typeof __HARNESS_BUILD_DATE__ === "undefined" ? undefined : __HARNESS_BUILD_DATE__,
      );

export const BAKED_CONFIG = parseBakedConfig(
  typeof __HARNESS_BAKED_CONFIG__ === "undefined" ? undefined : __HARNESS_BAKED_CONFIG__,
);

/** Where the harness's configuration comes from. */
export const PACK_PROVENANCE = BUILD_INFO.packCommit ?? "dev";
