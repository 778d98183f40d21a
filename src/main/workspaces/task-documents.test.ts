/*
 * Checks which files count as documents that would be lost with their tasks, using real folders
 * filled for each test.
 */
import { chmodSync } from "node:fs";
import { join } from "node:path";
import { runWithOrdinaryRights } from "@kyr/test-kit/ordinary-rights.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { putFile } from "@kyr/test-kit/write-files.ts";
import { expect, test } from "vitest";
import { documentsOfAllTasks } from "./task-documents.ts";

test("the documents of all tasks are found, but not the agent's pages or lock files", async () => {
  const root = temporaryFolder();
  const places = { scratchDir: join(root, "scratch"), jobWorkspacesDir: join(root, "workspaces") };
  // Neither folder exists yet, which counts as empty and not as an error.
  expect(await documentsOfAllTasks(places)).toEqual([]);
  for (const file of ["letter.docx", "~$letter.docx", "page.html"])
    putFile(join(root, "scratch/one", file), "");
  putFile(join(root, "workspaces/two/a/b.md"), "");
  // The order is by name across all tasks, so a/b.md comes first although the scratch folder is
  // listed first.
  expect((await documentsOfAllTasks(places)).map(({ name }) => name)).toEqual([
    join("a", "b.md"),
    "letter.docx",
  ]);
});

test("a folder that can't be read hides no other document", async () => {
  const root = temporaryFolder();
  for (const file of ["archive/closed.md", "letter.docx"]) putFile(join(root, file), "");
  // Without any permissions the folder can't be listed, except by a superuser, so the search runs
  // in a separate program with ordinary rights.
  chmodSync(join(root, "archive"), 0);
  const list = `import { documentsIn } from ${JSON.stringify(import.meta.resolve("./task-documents.ts"))};
    console.log((await documentsIn(process.argv.slice(1))).map(({ name }) => name).join());`;
  expect(await runWithOrdinaryRights(list, root)).toBe("letter.docx\n");
});
