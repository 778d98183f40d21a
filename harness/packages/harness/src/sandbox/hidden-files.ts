import { sep } from "node:path";
import { AGENTS_SKILLS_REL } from "@kyr/runtime-contract/harness-paths.ts";
import { isDocumentEntry } from "../added-files.ts";

/**
 * Whether a path, relative to a job's folder, is hidden. Shells, editors and version control execute
 * some hidden files, so writing one amounts to running code. The agent's skills are exempt.
 */
export function isHidden(path: string): boolean {
  return !path.startsWith(AGENTS_SKILLS_REL + sep) && !path.split(sep).every(isDocumentEntry);
}
