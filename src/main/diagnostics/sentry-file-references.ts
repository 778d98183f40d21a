import { SAFE_FILE } from "@kyr/agent-protocol/harness-diagnostics.ts";
import { APP_ORIGIN } from "@kyr/desktop-protocol/app-origin.ts";
import type { ErrorEvent } from "@sentry/node";

/** Removes all file names and paths from a crash event, except those of the app's own code. */

/** What code references start with in place of a folder of this machine. */
export const CODE_ROOT = "app:///";

/** The pattern of a script of the app's pages. */
export const PAGE_SCRIPT = String.raw`${RegExp.escape(APP_ORIGIN)}/(?:assets/)?[\w-]+\.js`;

const FILE_REFERENCE = /[/\\]|(?:^|[\s('"`])[^.\s/\\('"`]*\.[A-Za-z0-9]+(?!\w)/;
const REDACTED = "[file reference redacted]";
const FRAME_PATH_FIELDS = ["filename", "abs_path"];
const PLAIN_VERSION = /^\d+(?:\.\d+){1,3}$/;

const BUNDLE = String.raw`out/(?:main|preload|renderer)/(?:[\w-]+/)*[\w-]+\.m?js`;
const BUNDLE_PATH = new RegExp(`^${BUNDLE}$`, "i");
const OWN_REFERENCE = new RegExp(
  String.raw`^(?:${CODE_ROOT}${BUNDLE}|${PAGE_SCRIPT}|node:internal/[\w./-]+)$`,
  "i",
);

interface Scrub {
  /** The frames and debug images, each with its fields that name code. */
  codeFields: Map<object, string[]>;
  appRoot: string;
  harnessCrash: boolean;
}

/** A scrubbed copy of the event; undefined when it can't be copied or walked. */
export function redactDocumentFiles(event: ErrorEvent, appRoot: string): ErrorEvent | undefined {
  try {
    const copy = structuredClone(event);
    const harnessCrash = "harness.exit_code" in (copy.tags ?? {});
    redactEntries(copy, { codeFields: codeFieldsOf(copy), appRoot, harnessCrash });
    return copy;
  } catch {
    return undefined;
  }
}

function codeFieldsOf({ exception, threads, debug_meta }: ErrorEvent): Scrub["codeFields"] {
  const fields: Scrub["codeFields"] = new Map();
  for (const { stacktrace } of [...(exception?.values ?? []), ...(threads?.values ?? [])]) {
    for (const frame of stacktrace?.frames ?? []) fields.set(frame, FRAME_PATH_FIELDS);
  }
  for (const image of debug_meta?.images ?? []) fields.set(image, ["code_file"]);
  return fields;
}

function redactEntries(container: object, scrub: Scrub): void {
  const record = container as Record<string, unknown>;
  for (const [key, value] of Object.entries(record)) {
    if (scrub.codeFields.get(record)?.includes(key)) {
      if (typeof value === "string") record[key] = scrubCodeSource(value, scrub);
      continue;
    }
    const isKeyRedacted = FILE_REFERENCE.test(key);
    if (isKeyRedacted) delete record[key];
    const isVersion = key === "version" && typeof value === "string" && PLAIN_VERSION.test(value);
    const kept = typeof value === "string" && !isVersion ? redactText(value) : value;
    record[isKeyRedacted ? REDACTED : key] = kept;
    if (typeof value === "object" && value !== null) redactEntries(value, scrub);
  }
}

function redactText(text: string): string {
  return FILE_REFERENCE.test(text) ? REDACTED : text;
}

function scrubCodeSource(value: string, { appRoot, harnessCrash }: Scrub): string {
  if (harnessCrash && SAFE_FILE.test(value)) {
    return value.startsWith("src/") ? CODE_ROOT + value : value;
  }
  const inApp = relativeTo(appRoot, sourcePath(value));
  if (inApp !== undefined && BUNDLE_PATH.test(inApp)) return CODE_ROOT + inApp;
  return OWN_REFERENCE.test(value) ? value : redactText(value);
}

/** The rest of a path below the root, with forward slashes. Under a drive letter, case is ignored. */
function relativeTo(root: string, path: string): string | undefined {
  const prefix = `${root.replaceAll("\\", "/").replace(/\/$/, "")}/`;
  const start = new RegExp(`^${RegExp.escape(prefix)}`, /^[a-z]:\//i.test(prefix) ? "i" : "");
  const forward = path.replaceAll("\\", "/");
  return start.test(forward) ? forward.slice(prefix.length) : undefined;
}

/** The path of a file URL, on whichever system it was written; any other text as it is. */
function sourcePath(value: string): string {
  if (!value.startsWith("file://")) return value;
  try {
    return decodeURIComponent(new URL(value).pathname).replace(/^\/(?=[a-z]:)/i, "");
  } catch {
    return value;
  }
}
