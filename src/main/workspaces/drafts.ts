import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { readIfPresent } from "@kyr/node-kit/files.ts";

export type Drafts = ReturnType<typeof createDrafts>;

/**
 * Keeps messages that are written but not sent, one file for each composer, so that they outlast the
 * page and the app. The folder belongs among the saved jobs, because a draft is as private as they are.
 */
export function createDrafts(folder: string) {
  const fileOf = (composer: string) => join(folder, `${encodeURIComponent(composer)}.txt`);
  return {
    async read(composer: string): Promise<string> {
      return (await readIfPresent(fileOf(composer)))?.toString() ?? "";
    },
    /** Synchronous, so that the last of many calls wins and nothing is pending when the app ends. */
    keep(composer: string, text: string): void {
      const file = fileOf(composer);
      if (text === "") {
        rmSync(file, { force: true });
        return;
      }
      mkdirSync(folder, { recursive: true, mode: 0o700 });
      writeFileSync(file, text, { mode: 0o600 });
    },
  };
}
