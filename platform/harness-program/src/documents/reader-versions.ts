import { readFileSync } from "node:fs";
import { join } from "node:path";
import { ENTRY_RELATIVE_PATH, InkwrightRuntimeMissingError } from "@kyr/authoring/errors.ts";
import { resolveInkwrightHome } from "@kyr/authoring/runtime.ts";
import { sha256Hex } from "@kyr/docbundle/renditions.ts";
import { READER_MODULE } from "./thread-modules.ts";

/**
 * The version of the code that reads PDFs, and that of the code that reads Word documents. What is
 * stored of a document is read anew once they have changed.
 *
 * Nobody has to raise them. The build names each part of a program by a hash of its content, and a part
 * loads others by their names. So the first part of a program changes with every line of the others,
 * libraries included, and its own hash tells them all. Without the build, in tests, it only tells the
 * first module.
 */
export function readerVersions(runtimeDir?: string): { pdf: string; word: string } {
  const reader = readFileSync(READER_MODULE, "utf8");
  return { pdf: versionOf(reader), word: versionOf(reader + wordEngine(runtimeDir)) };
}

function versionOf(code: string): string {
  return sha256Hex(code).slice(0, 16);
}

/** The first part of the engine for Word documents; empty while it still has to be installed. */
function wordEngine(runtimeDir?: string): string {
  try {
    return readFileSync(join(resolveInkwrightHome({ runtimeDir }), ENTRY_RELATIVE_PATH), "utf8");
  } catch (error) {
    if (error instanceof InkwrightRuntimeMissingError) return "";
    throw error;
  }
}
