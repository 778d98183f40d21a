/*
 * Copies a PDF or Word document to a new file for the model. Kind, ending and a target that
 * already exists are checked before anything is saved or written. The copy keeps the permission
 * bits of the source and adds reading and writing for the owner, so 0o444 becomes 0o644.
 */
import { readFile, stat } from "node:fs/promises";
import { extname } from "node:path";
import { readingOf } from "@kyr/agent-protocol/documents.ts";
import { exists } from "@kyr/node-kit/files.ts";
import type { OpenDocuments } from "../app/open-documents.ts";
import { linkAdvice } from "../documents/citation-target.ts";
import type { JobFiles } from "../documents/job-files.ts";
import { writeAtRealPath } from "../documents/real-path-write.ts";
import { obj, str } from "./parameters.ts";
import { defineTool, type Tool } from "./tool.ts";

/** Copies documents, as the agent can't write another one with the same look and tables. */
export function copyTool(files: JobFiles, openDocuments: OpenDocuments): Tool {
  return defineTool({
    name: "copy_document",
    description:
      "Copies a PDF or Word document to a new file, which can then be changed: for the same letter to somebody else, or a form that is filled in again.",
    changes: true,
    parameters: obj({
      path: str({ minLength: 1 }),
      to: str({ minLength: 1, description: "The new file, with the same ending." }),
    }),
    async run({ path, to }, { beginChange }) {
      const source = await files.toRead(path);
      const copy = await files.toWrite(to);
      if (!["pdf", "word"].includes(readingOf(source.path))) {
        throw new Error(`${source.name} is no PDF or Word document.`);
      }
      const ending = extname(source.path);
      // Case is ignored: "Letter.PDF" can be copied to "new.pdf", but not to "new.docx".
      if (extname(copy.path).toLowerCase() !== ending.toLowerCase()) {
        throw new Error(`A copy of ${source.name} must have a name that ends in ${ending}.`);
      }
      if (await exists(copy.path)) throw new Error(`${copy.name} already exists.`);
      // This must come before the file is read, or the copy would lack what this save writes to
      // it.
      await openDocuments.save(source.path, { isUnasked: true });
      const bytes = await readFile(source.path);
      // The same people can read the copy, and its owner can change it.
      const mode = ((await stat(source.path)).mode & 0o777) | 0o600;
      // Called once the checks and the reading are done, so a call that fails earlier has not
      // begun a change.
      beginChange();
      await writeAtRealPath(copy.path, bytes, null, mode);
      return `${copy.name} is a copy of ${source.name}.${linkAdvice(copy.name)}`;
    },
  });
}
