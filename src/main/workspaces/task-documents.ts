import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { isHiddenName } from "@kyr/agent-protocol/documents.ts";
import { unlessUnreachable } from "@kyr/node-kit/files.ts";
import type { HarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";
import { isSampleAgreement, SAMPLE_AGREEMENT_NAME } from "./sample-agreement.ts";

/** An agent with full access may fill a folder with anything. More than this needs no telling. */
const MOST_FOLDERS = 400;

/** What the agent makes to show its pages. The person never wrote in it. */
const PAGE_FILE = /\.(?:html?|css|m?js)$/i;

/** A document that only its task has. */
export interface TaskDocument {
  folder: string;
  /** Its path there. */
  name: string;
}

/**
 * The documents in folders that the app deletes with their task. Links are left out, and so are folders
 * that can't be read, and the sample agreement while nobody has changed it.
 */
export async function documentsIn(folders: readonly string[]): Promise<TaskDocument[]> {
  const found: TaskDocument[] = [];
  const places = folders.map((folder) => ({ folder, below: "" }));
  for (const { folder, below } of places) {
    const entries = await unlessUnreachable(readdir(join(folder, below), { withFileTypes: true }));
    for (const entry of entries ?? []) {
      if (isHiddenName(entry.name)) continue;
      const name = join(below, entry.name);
      if (entry.isDirectory() && places.length < MOST_FOLDERS) places.push({ folder, below: name });
      const isWritten = entry.isFile() && !PAGE_FILE.test(entry.name);
      if (isWritten && !(await isUntouchedSample(join(folder, name), name)))
        found.push({ folder, name });
    }
  }
  return found.sort((a, b) => a.name.localeCompare(b.name));
}

/** The documents in the folders that the app has made for all tasks, and deletes with its data. */
export async function documentsOfAllTasks({
  scratchDir,
  jobWorkspacesDir,
}: Pick<HarnessPaths["state"], "scratchDir" | "jobWorkspacesDir">): Promise<TaskDocument[]> {
  const folders = [scratchDir, jobWorkspacesDir].map(async (place) => {
    const names = (await unlessUnreachable(readdir(place))) ?? [];
    return names.map((name) => join(place, name));
  });
  return documentsIn((await Promise.all(folders)).flat());
}

async function isUntouchedSample(path: string, name: string): Promise<boolean> {
  if (name !== SAMPLE_AGREEMENT_NAME) return false;
  const bytes = await unlessUnreachable(readFile(path));
  return bytes !== null && isSampleAgreement(bytes);
}
