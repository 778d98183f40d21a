import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { signalFolderHelper } from "@kyr/test-kit/silent-folders.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test, vi } from "vitest";
import { assertAnswers, folderState } from "./folder-state.ts";

test("a folder that doesn't answer is named within the time, and used again once it answers", async () => {
  const folder = temporaryFolder();
  mkdirSync(join(folder, "a"));
  writeFileSync(join(folder, "file"), "");
  const states = ["a", "file", "none"].map((name) => folderState(join(folder, name)));
  expect(await Promise.all(states)).toEqual(["folder", "other", "other"]);
  signalFolderHelper("SIGSTOP");
  expect(await folderState(folder, 100)).toBe("silent");
  const clock = vi.spyOn(performance, "now").mockReturnValue(performance.now() + 60_000);
  await expect(assertAnswers(folder)).rejects.toThrow(`${folder} doesn't answer.`);
  clock.mockRestore();
  signalFolderHelper("SIGCONT");
  await vi.waitFor(async () => expect(await folderState(folder)).toBe("folder"));
});

test("a folder that answers while this process is busy isn't silent", async () => {
  const folder = temporaryFolder();
  await folderState(folder);
  const state = folderState(folder, 100);
  await nextTurn();
  for (const end = performance.now() + 300; performance.now() < end; );
  expect(await state).toBe("folder");
});
