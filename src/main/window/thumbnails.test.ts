/*
 * Checks that a folder that stops answering fails only its own thumbnail, and that the shared page
 * queue goes on to the next file.
 */
import { join } from "node:path";
import { folderState } from "@kyr/node-kit/folder-state.ts";
import { silenceFolders } from "@kyr/test-kit/silent-folders.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { putFile } from "@kyr/test-kit/write-files.ts";
import { expect, onTestFinished, test } from "vitest";
import { createThumbnailRenderer } from "./thumbnails.ts";

test("a document whose drive is gone by its turn is not read, and later ones are drawn", async () => {
  const folder = temporaryFolder();
  const [lost, own] = [join(folder, "Server/a.pdf"), join(folder, "b.pdf")];
  for (const path of [lost, own]) putFile(path, "");
  const render = createThumbnailRenderer({
    page: { draw: async () => "drawn" },
    system: { thumbnail: expect.unreachable },
  });
  await folderState(folder);
  const answerAgain = await silenceFolders([join(folder, "Server")], folderState);
  // Also called below; registering it here makes the folder answer again even if an assertion
  // fails first.
  onTestFinished(answerAgain);
  // The error comes from the check that runs before `readFile`.
  await expect(render(lost)).rejects.toThrow("Server doesn't answer");
  answerAgain();
  expect(await render(own)).toBe("drawn");
});
