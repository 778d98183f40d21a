import { stat } from "node:fs/promises";
import { setTimeout as pause } from "node:timers/promises";
import { readingOf } from "@kyr/agent-protocol/documents.ts";
import type { PassageReplacement } from "@kyr/agent-protocol/live-document.ts";
import { replacementsIn } from "@kyr/authoring/word-hunks.ts";
import { sha256Hex } from "@kyr/docbundle/renditions.ts";
import { unlessMissing } from "@kyr/node-kit/files.ts";
import { placesOf } from "@kyr/node-kit/typed-characters.ts";
import type { OpenDocuments } from "../app/open-documents.ts";
import type { Permissions } from "../app/permissions.ts";
import { linkAdvice } from "../documents/citation-target.ts";
import type { FoundFile } from "../documents/folder-walk.ts";
import type { JobFiles } from "../documents/job-files.ts";
import { MAX_TEXT_BYTES } from "../documents/text-document.ts";
import type { KnownTexts } from "./known-texts.ts";
import { bool, obj, opt, str } from "./parameters.ts";
import { type Call, defineTool, type Tool } from "./tool.ts";

/** How often a change is tried in the editor of a person who changes the same passage. */
const MOST_TRIES = 50;
const BREAK_MS = 50;

/** A file's new text, and the passage that makes the difference. */
interface TextChange {
  text: string;
  passage: PassageReplacement;
}

export function writeTools(
  files: JobFiles,
  openDocuments: OpenDocuments,
  knownTexts: KnownTexts,
  permissions: Permissions,
): Tool[] {
  async function toChange(path: string, call: Call): Promise<FoundFile> {
    const file = await files.toWrite(path, () =>
      permissions.require({
        key: "skills",
        title: `Allow this task to write skills, such as ${path}?`,
        message: "Every later task in this folder gets them as instructions.",
        call,
      }),
    );
    const reading = readingOf(file.path);
    if (reading !== "text" && reading !== "none") {
      throw new Error(`${file.name} is no text file, so writing text would destroy it.`);
    }
    requireSize((await unlessMissing(stat(file.path)))?.size ?? 0, `${file.name} is`);
    return file;
  }

  /**
   * Makes the change where the person sees it: in the editor that shows the file, or in the file itself.
   * `changeOf` gives the change for the bytes that are there. It is asked again when they have changed, and the
   * change that was made is returned.
   */
  async function change<Change extends TextChange>(
    { path }: FoundFile,
    { beginChange, signal }: Call,
    changeOf: (existing: Buffer | null) => Change,
  ): Promise<Change> {
    for (let tries = 1; ; tries++) {
      const pieces = openDocuments.read(path).then((bytes) => Array.fromAsync(bytes));
      const existing = await unlessMissing(pieces.then(Buffer.concat));
      const wanted = changeOf(existing);
      beginChange();
      // A change that fails saves nothing, as the person may have deleted everything by mistake.
      if (tries === 1) await openDocuments.save(path);
      const isForEditor = existing && tries < MOST_TRIES;
      const outcome = isForEditor
        ? await openDocuments.replaceText(path, wanted.passage)
        : "no editor";
      if (outcome === "no editor")
        await openDocuments.write(path, wanted.text, existing && sha256Hex(existing));
      if (outcome !== "outdated") return wanted;
      await pause(BREAK_MS, undefined, { signal });
    }
  }

  const write = defineTool({
    name: "write",
    description:
      "Writes a whole text file. Read all of one that exists first, also when you have a summary of it. Use edit to change a part of one.",
    changes: true,
    parameters: obj({ path: str({ minLength: 1 }), content: str() }),
    async run({ path, content: text }, call) {
      const file = await toChange(path, call);
      const { text: written } = await change(file, call, (existing) => {
        const content = existing ? inFormOf(existing, text) : text;
        requireSize(Buffer.byteLength(content), `${file.name} would be`);
        if (existing?.length && !knownTexts.isKnown(file.path, sha256Hex(existing))) {
          throw new Error(
            `${file.name} holds text that you have not read, or have only a summary of. Read all of it first, so that nothing is lost. If that is too much to read at once, change it in pieces with edit, or write a new file.`,
          );
        }
        const passage = { from: existing?.toString() ?? "", to: content, count: 1 };
        return { text: content, passage };
      });
      knownTexts.set(file.path, written, text);
      return `${file.name} is written.${linkAdvice(file.name)}`;
    },
  });

  const edit = defineTool({
    name: "edit",
    description:
      "Replaces a piece of a text file. The old text must stand in the file, and only once, unless all its occurrences are to be replaced. Plain quotation marks, spaces and dashes also stand for typeset ones, which stay.",
    changes: true,
    parameters: obj({
      path: str({ minLength: 1 }),
      oldText: str({ minLength: 1 }),
      newText: str(),
      replaceAll: opt(bool()),
    }),
    async run({ path, oldText, newText, replaceAll = false }, call) {
      const file = await toChange(path, call);
      const { text, digest, count } = await change(file, call, (bytes) => {
        if (!bytes) throw new Error(`There is no file ${file.name}.`);
        const text = textOf(bytes, file.name);
        const { old, replacement } = withLineEndsOf(text, oldText, newText);
        const replacements = [...replacementsIn(text, old, replacement)];
        const counts = replacements.map(([from]) => text.split(from).length - 1);
        const count = counts.reduce((sum, each) => sum + each, 0);
        if (count === 0) {
          throw new Error(`The old text doesn't stand in ${file.name}. Read it again to copy it.`);
        }
        if (count > 1 && !replaceAll) {
          throw new Error(
            `The old text stands in ${file.name} ${count} times. Give more of the text around it.`,
          );
        }
        const growth = replacements.map(
          ([from, to], at) => counts[at]! * (Buffer.byteLength(to) - Buffer.byteLength(from)),
        );
        requireSize(
          growth.reduce((sum, each) => sum + each, bytes.length),
          `${file.name} would be`,
        );
        const changed = replaceEach(text, replacements);
        const [only, another] = replacements;
        const passage = another
          ? { from: text, to: changed, count: 1 }
          : { from: only![0], to: only![1], count };
        return { text: changed, passage, digest: sha256Hex(bytes), count };
      });
      knownTexts.change(file.path, digest, text, oldText);
      return `${file.name} is changed${count > 1 ? ` in ${count} places` : ""}.`;
    },
  });

  return [write, edit];
}

/** All at once, because what one text is replaced by may hold another. */
function replaceEach(text: string, replacements: readonly [from: string, to: string][]): string {
  const byText = new Map(replacements);
  const pattern = replacements.map(([from]) => RegExp.escape(from)).join("|");
  return text.replace(new RegExp(pattern, "g"), (found) => byText.get(found)!);
}

function requireSize(bytes: number, subject: string): void {
  if (bytes <= MAX_TEXT_BYTES) return;
  throw new Error(`${subject} larger than ${MAX_TEXT_BYTES / 1e6} MB, so nothing was written.`);
}

/** Text in another encoding would be damaged by writing it back. */
function textOf(bytes: Uint8Array, name: string): string {
  try {
    return new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch (error) {
    throw new Error(`${name} is not in UTF-8, so it can't be edited.`, { cause: error });
  }
}

/**
 * Models write plain line feeds, also for files that end their lines otherwise. The new text gets the
 * line ends of the lines that it replaces, or else those that the file mostly has.
 */
function withLineEndsOf(text: string, old: string, replacement: string) {
  const ends = lineEndsIn(text);
  const end = ends.find((one) => !placesOf(withEnds(old, one), text).next().done);
  return {
    old: end ? withEnds(old, end) : old,
    replacement: withEnds(replacement, end ?? ends[0]!),
  };
}

/** A new text for a file, with the line ends and the byte-order mark of the old one. */
function inFormOf(existing: Uint8Array, content: string): string {
  const old = new TextDecoder("utf-8", { ignoreBOM: true }).decode(existing);
  const mark = old.startsWith(MARK) && !content.startsWith(MARK) ? MARK : "";
  return mark + withEnds(content, lineEndsIn(old)[0]!);
}

const MARK = "\ufeff";

function withEnds(text: string, end: string): string {
  return text.replace(/\r?\n/g, end);
}

/** The ways to end a line, the most frequent one of the text first. */
function lineEndsIn(text: string): string[] {
  const present = text.match(/\r\n?|\n/g) ?? [];
  const countOf = (end: string) => present.filter((one) => one === end).length;
  return ["\n", "\r\n", "\r"].sort((a, b) => countOf(b) - countOf(a));
}
