import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { putFile } from "@kyr/test-kit/write-files.ts";
import { expect, test } from "vitest";
import { documentsOfAllTasks } from "./task-documents.ts";

test("the documents of all tasks are found, but not the agent's pages", async () => {
  const root = temporaryFolder();
  const places = { scratchDir: join(root, "scratch"), jobWorkspacesDir: join(root, "workspaces") };
  expect(await documentsOfAllTasks(places)).toEqual([]);
  for (const file of ["scratch/one/letter.docx", "scratch/one/page.html", "workspaces/two/a/b.md"])
    putFile(join(root, file), "");
  expect((await documentsOfAllTasks(places)).map(({ name }) => name)).toEqual([
    join("a", "b.md"),
    "letter.docx",
  ]);
});
