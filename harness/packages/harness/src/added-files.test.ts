/*
 * Runs both folder tests on the same paths, before and after the folder exists, and expects them
 * to agree. The matcher is made once, up front, so its first miss must not be remembered.
 */
import { mkdirSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { filesModeWorkdirMatcher, isFilesModeWorkdir } from "./added-files.ts";

test("knows the folders of tasks with hand-picked documents, however they are reached", () => {
  const top = temporaryFolder();
  const added = join(top, "link/added-files");
  const isLinked = filesModeWorkdirMatcher(added);
  const real = join(top, "home/added-files/job");
  // Nothing is there yet.
  expect([isLinked(real), isFilesModeWorkdir(real, added)]).toEqual([false, false]);
  mkdirSync(real, { recursive: true });
  symlinkSync(join(top, "home"), join(top, "link"));

  // `other/../job/` is settled by name alone, `real` only through the link. A folder counts when
  // its direct parent is the added-files folder, so neither `deeper` nor the folder itself does.
  const cases: [workdir: string, expected: boolean][] = [
    [join(added, "job"), true],
    [join(added, "other/../job/"), true],
    [real, true],
    [join(real, "deeper"), false],
    [added, false],
    [join(top, "home"), false],
  ];
  for (const [workdir, expected] of cases) {
    expect([workdir, isLinked(workdir), isFilesModeWorkdir(workdir, added)]).toEqual([
      workdir,
      expected,
      expected,
    ]);
  }
});
