import { mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import type { AgentTool } from "@earendil-works/pi-agent-core";
import { bool, obj, opt, str } from "@earendil-works/pi-schema";
import { atomicWrite, type FileForUpdate, readForUpdate } from "@kyr/node-kit/atomic-write.ts";
import { unlessMissing } from "@kyr/node-kit/files.ts";
import type { OpenDocuments } from "../app/open-documents.ts";
import { readingOf } from "../documents/library.ts";
import type { FoundFile, TaskFiles } from "../documents/task-files.ts";
import type { KnownTexts } from "./known-texts.ts";
import { defineTool } from "./tool.ts";

export function writeTools(
  files: TaskFiles,
  openDocuments: OpenDocuments,
  knownTexts: KnownTexts,
): AgentTool[] {
  /** The file to change, with the person's own edits in it. */
  async function toChange(path: string): Promise<FoundFile> {
    const file = await files.toWrite(path);
    const reading = readingOf(file.path);
    if (reading !== "text" && reading !== "none") {
      throw new Error(`${file.name} is no text file, so writing text would destroy it.`);
    }
    await openDocuments.save(file.path);
    return file;
  }

  const write = defineTool({
    name: "write",
    description: "Writes a whole text file. Use edit to change a part of one.",
    changes: true,
    parameters: obj({ path: str({ minLength: 1 }), content: str() }),
    async run({ path, content }) {
      const file = await toChange(path);
      const existing = await unlessMissing(readForUpdate(file.path));
      if (existing?.bytes.length && !knownTexts.isCurrent(file.path, existing.bytes)) {
        throw new Error(
          `${file.name} holds text that you have not read. Read it first, so that nothing is lost.`,
        );
      }
      await mkdir(dirname(file.path), { recursive: true });
      await (existing ? replace(existing, content, file.name) : atomicWrite(file.path, content));
      knownTexts.set(file.path, content);
      return `${file.name} is written.`;
    },
  });

  const edit = defineTool({
    name: "edit",
    description:
      "Replaces a piece of a text file. The old text must stand in the file exactly so, and only once, unless all its occurrences are to be replaced.",
    changes: true,
    parameters: obj({
      path: str({ minLength: 1 }),
      oldText: str({ minLength: 1 }),
      newText: str(),
      replaceAll: opt(bool()),
    }),
    async run({ path, oldText, newText, replaceAll = false }) {
      const file = await toChange(path);
      const existing = await readForUpdate(file.path);
      const { bytes } = existing;
      const text = textOf(bytes, file.name);
      const { old, replacement } = withLineEndsOf(text, oldText, newText);
      const pieces = text.split(old);
      const count = pieces.length - 1;
      if (count === 0) {
        throw new Error(`The old text doesn't stand in ${file.name}. Read it again to copy it.`);
      }
      if (count > 1 && !replaceAll) {
        throw new Error(
          `The old text stands in ${file.name} ${count} times. Give more of the text around it.`,
        );
      }
      const changed = pieces.join(replacement);
      await replace(existing, changed, file.name);
      if (knownTexts.isCurrent(file.path, bytes)) knownTexts.set(file.path, changed);
      return `${file.name} is changed${count > 1 ? ` in ${count} places` : ""}.`;
    },
  });

  return [write, edit];
}

/** The editor's autosave, or another program, may write the file at any moment. */
async function replace(file: FileForUpdate, text: string, name: string): Promise<void> {
  if (await file.replace(text)) return;
  throw new Error(`${name} was changed just now, so nothing was written. Read it again.`);
}

/** Text in another encoding would be damaged by writing it back. */
function textOf(bytes: Uint8Array, name: string): string {
  try {
    return new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch (error) {
    throw new Error(`${name} is not in UTF-8, so it can't be edited.`, { cause: error });
  }
}

/** Models write plain line feeds, also for files that end their lines otherwise. */
function withLineEndsOf(text: string, old: string, replacement: string) {
  if (text.includes(old) || !text.includes("\r\n")) return { old, replacement };
  const convert = (part: string) => part.replace(/\r?\n/g, "\r\n");
  return { old: convert(old), replacement: convert(replacement) };
}
