import { linkSync, mkdirSync, rmSync } from "node:fs";
import { mkdir, rename, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import {
  joinedWords,
  type KeptText,
  MESSAGE_FIELD,
  subjectOf,
} from "@kyr/desktop-protocol/typed-words.ts";
import { readIfPresent } from "@kyr/node-kit/files.ts";
import { leftByEndedProcesses } from "@kyr/node-kit/processes.ts";
import { replacePrivateFile } from "@kyr/node-kit/secret-file.ts";
import { z } from "zod";

export interface SentMessage {
  readonly message: string;
  /** Milliseconds since the Unix epoch. */
  readonly at: number;
}

/** What a file has. */
export interface SavedWords {
  readonly file: string;
  readonly content: string;
  /** By their field. Messages that were under way stand in the message field again. */
  readonly texts: Record<string, string>;
  readonly sent: readonly SentMessage[];
}

/**
 * The file with the words of one owner, which no other user can read.
 *
 * Several apps can run on the same data. Each has files of its own, with its process id in their names, and
 * takes over those of apps that have ended.
 */
export class WordsFile {
  readonly #path: string;
  /** Has no process id in its name: an app that ended in order has left its words there. */
  readonly #left: string;
  /** What the file holds. */
  #saved = "";
  /** The files whose words this app has taken over and not saved yet. */
  readonly #takenOver: string[] = [];

  constructor(folder: string, owner: string) {
    const name = `${encodeURIComponent(owner)}.json`;
    this.#path = join(folder, `${process.pid}-${name}`);
    this.#left = join(folder, name);
  }

  /** Reads what an earlier app with the same process id may have left here. */
  async read(): Promise<SavedWords | undefined> {
    const words = await readWords(this.#path);
    this.#saved = words?.content ?? "";
    return words;
  }

  /** The owner's words in the files of apps that have ended. */
  async findLeft(): Promise<SavedWords[]> {
    const name = basename(this.#left);
    const left = (await leftByEndedProcesses(dirname(this.#left))).filter(
      (file) => basename(file).replace(/^\d+-/, "") === name && file !== this.#path,
    );
    const found = await Promise.all([this.#left, ...left].map(readWords));
    return found.filter((words) => words !== undefined);
  }

  /** The next save, which has to have these words, deletes their file. Returns false if that is known. */
  takeOver({ file }: SavedWords): boolean {
    if (this.#takenOver.includes(file)) return false;
    this.#takenOver.push(file);
    return true;
  }

  isSaved(content: string): boolean {
    return content === this.#saved && this.#takenOver.length === 0;
  }

  /** Replaces the file in one step, so that a full disk leaves what was saved before. */
  async save(content: string): Promise<void> {
    const takenOver = [...this.#takenOver];
    await replaceFile(this.#path, content);
    this.#saved = content;
    await removeAll(takenOver);
    this.#takenOver.splice(0, takenOver.length);
  }

  /** Like `save`, but the process waits for it. */
  saveAtOnce(content: string): void {
    if (this.isSaved(content)) return;
    mkdirSync(dirname(this.#path), { recursive: true, mode: 0o700 });
    if (content === "") rmSync(this.#path, { force: true });
    else replacePrivateFile(this.#path, content);
    this.#saved = content;
    for (const file of this.#takenOver.splice(0)) rmSync(file, { force: true });
  }

  /** Has the next save write the file in any case, because somebody may have deleted it. */
  saveAnew(): void {
    this.#saved = "";
  }

  /** Takes the process id out of the file's name: another process may get it before the next start. */
  release(): void {
    try {
      // Fails when another app has left words there.
      linkSync(this.#path, this.#left);
      rmSync(this.#path);
    } catch {}
  }

  /** Deletes the file, and those whose words were taken over. */
  async remove(): Promise<void> {
    await removeAll([this.#path, temporaryOf(this.#path), ...this.#takenOver]);
  }
}

/** Undefined when there is no such file. A damaged one is set aside. */
async function readWords(file: string): Promise<SavedWords | undefined> {
  const content = (await readIfPresent(file))?.toString();
  if (content === undefined) return undefined;
  const words = wordsIn(file, content);
  if (!words) await rename(file, `${file}.damaged`);
  return words;
}

/** Names a message in the file that is under way, with the time at which it was sent. */
const SENT = "sent ";

/** The content of a file; empty when nothing stands in the fields and nothing is under way. */
export function contentOf({
  fields,
  underWay,
}: {
  fields: ReadonlyMap<string, KeptText>;
  underWay: Iterable<SentMessage>;
}): string {
  const texts = new Map(fields.entries().map(([field, { text }]) => [field, text]));
  for (const { message, at } of underWay) texts.set(SENT + at, message);
  const filled = [...texts].filter(([, text]) => text !== "");
  return filled.length === 0 ? "" : JSON.stringify(Object.fromEntries(filled));
}

/** Reads the content of a file; undefined when it is damaged. */
function wordsIn(file: string, content: string): SavedWords | undefined {
  let texts: Record<string, string> = {};
  try {
    if (content !== "") texts = z.record(z.string(), z.string()).parse(JSON.parse(content));
  } catch {
    return undefined;
  }
  return { file, content, texts, sent: takeSent(texts) };
}

/** Puts messages that were under way back into the message field, before what stands there. */
function takeSent(texts: Record<string, string>): SentMessage[] {
  const names = Object.keys(texts).filter((name) => name.startsWith(SENT));
  const sent = names.map((name) => ({
    message: texts[name] ?? "",
    at: Number(name.slice(SENT.length)),
  }));
  for (const name of names) delete texts[name];
  // An edit that was just being sent may still stand in its field.
  for (const [field, text] of Object.entries(texts)) {
    const isSent = sent.some(({ message }) => message === text.trim());
    if (isSent && subjectOf(field)) delete texts[field];
  }
  const messages = [...sent.map(({ message }) => message), texts[MESSAGE_FIELD] ?? ""];
  texts[MESSAGE_FIELD] = messages.reduce(joinedWords);
  return sent;
}

/** The same for every save, so that the next one ends what a killed app has left. */
function temporaryOf(file: string): string {
  return `${file}.tmp`;
}

async function removeAll(files: readonly string[]): Promise<void> {
  for (const file of files) await rm(file, { force: true });
}

async function replaceFile(file: string, content: string): Promise<void> {
  const temporary = temporaryOf(file);
  if (content === "") return removeAll([file, temporary]);
  await mkdir(dirname(file), { recursive: true, mode: 0o700 });
  try {
    await writeFile(temporary, content, { mode: 0o600, flush: true });
    await rename(temporary, file);
  } catch (error) {
    await removeAll([temporary]);
    throw error;
  }
}
