import { linkSync, mkdirSync, rmSync } from "node:fs";
import { mkdir, rename, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import {
  changeBetween,
  type FieldChange,
  joinedWords,
  type KeptText,
  MESSAGE_FIELD,
  NO_TEXT,
  subjectOf,
  withChange,
} from "@kyr/desktop-protocol/typed-words.ts";
import { readIfPresent } from "@kyr/node-kit/files.ts";
import { leftByEndedProcesses } from "@kyr/node-kit/processes.ts";
import { replacePrivateFile } from "@kyr/node-kit/secret-file.ts";
import { z } from "zod";

interface SentMessage {
  readonly message: string;
  /** Milliseconds since the Unix epoch. */
  readonly at: number;
}

interface OwnerWords {
  readonly owner: string;
  readonly fields: Map<string, KeptText>;
  /** The messages that have left their field, and that nobody has confirmed yet. */
  readonly underWay: Set<SentMessage>;
  /** Those that were under way when the app last ended. They stand in the field, but may have arrived. */
  readonly returned: SentMessage[];
  /** What the owner's file holds. */
  saved: string;
  /** A save is running or waits. */
  isSaving: boolean;
  /** The files of apps that have ended, whose words are among these and not saved here yet. */
  readonly takenOver: string[];
}

interface SavedWords {
  readonly file: string;
  readonly content: string;
  /** By their field. */
  readonly texts: Record<string, string>;
}

/** How long changes are gathered before they are saved together. */
const SAVE_DELAY_MS = 200;

/** How long a save waits after one that has failed. */
const RETRY_DELAY_MS = 5000;

/**
 * Keeps the words that a person types for agents, until their receiver has them or the person clears
 * them. They are held in memory and saved in one file for each owner, which no other user can read.
 * The file also has the messages that are under way.
 *
 * Several apps can run on the same data. Each has files of its own, and takes over those of apps that have
 * ended.
 */
export class WordKeeper {
  readonly #folder: string;
  readonly #onChange: (change: FieldChange) => void;
  readonly #opened = new Map<string, Promise<OwnerWords>>();
  /** Those of `#opened` that have been read. */
  readonly #owners = new Map<string, OwnerWords>();

  /** The folder belongs among the saved jobs, because the words are as private as they are. */
  constructor(folder: string, onChange: (change: FieldChange) => void) {
    this.#folder = folder;
    this.#onChange = onChange;
  }

  /** What stands in the owner's fields. */
  async read(owner: string): Promise<Record<string, KeptText>> {
    const words = await this.#open(owner);
    // Another app may have had the job open until now.
    this.#takeOver(words, (await this.#findLeft(owner).catch(logFailure)) ?? []);
    return Object.fromEntries(words.fields);
  }

  /** Returns false, and changes nothing, when the change was made to an earlier revision. */
  async change({ owner, field, revision, writer, follows, change }: FieldChange): Promise<boolean> {
    const words = await this.#open(owner);
    const kept = textIn(words, field);
    if (revision !== kept.revision + 1 || follows !== kept.writer) return false;
    this.#set(words, field, withChange(kept.text, change), writer);
    return true;
  }

  /**
   * Keeps a message until `send` has settled. If that fails, the message stands in its field again,
   * before whatever has been typed there since.
   */
  async whileSending<T>(owner: string, message: string, send: () => Promise<T>): Promise<T> {
    // Words that can't be kept can still be sent.
    const words = await this.#open(owner).catch(logFailure);
    if (!words) return send();
    const parcel = { message, at: Date.now() };
    words.underWay.add(parcel);
    this.#save(words);
    try {
      return await send();
    } catch (error) {
      this.#putBack(words, message);
      throw error;
    } finally {
      words.underWay.delete(parcel);
      this.#save(words);
    }
  }

  /** Empties a field whose words have arrived. With `sent`, only if it still holds just that. */
  async clear(owner: string, field: string, sent?: string): Promise<void> {
    const words = await this.#open(owner).catch(logFailure);
    const text = words && textIn(words, field).text;
    if (text && (sent === undefined || text === sent)) this.#set(words, field, "");
  }

  /** Takes messages out of their field again that had arrived before the app last ended. */
  async dropArrived(
    owner: string,
    hasArrived: (message: string, sentAt: number) => boolean,
  ): Promise<void> {
    const words = await this.#open(owner);
    for (const { message, at } of words.returned.splice(0)) {
      const { text } = textIn(words, MESSAGE_FIELD);
      // The person may have made something else of it.
      const isThere = `${text}\n\n`.startsWith(`${message}\n\n`);
      if (!isThere || !hasArrived(message, at)) continue;
      this.#set(words, MESSAGE_FIELD, text.slice(message.length).trimStart());
    }
  }

  /** Moves what stands in a field that has gone into the message field. */
  async moveToMessage(owner: string, field: string): Promise<void> {
    const words = await this.#open(owner);
    const { text } = textIn(words, field);
    if (text === "") return;
    this.#set(words, field, "");
    this.#putBack(words, text);
  }

  /** Deletes the words of a job that has been deleted. What is typed for it later isn't saved. */
  async forget(owner: string): Promise<void> {
    const words = await this.#open(owner).catch(logFailure);
    this.#owners.delete(owner);
    const file = fileOf(this.#folder, owner);
    await removeAll([file, temporaryOf(file), ...(words?.takenOver ?? [])]).catch(logFailure);
  }

  /**
   * Saves at once what is not saved yet, and returns the failure if there is one. The process waits for
   * that, so use it sparingly.
   */
  flush(): unknown {
    let failure: unknown;
    for (const words of this.#owners.values()) {
      const content = contentOf(words);
      const file = fileOf(this.#folder, words.owner);
      if (content === words.saved && words.takenOver.length === 0) continue;
      try {
        mkdirSync(this.#folder, { recursive: true, mode: 0o700 });
        if (content === "") rmSync(file, { force: true });
        else replacePrivateFile(file, content);
        words.saved = content;
        for (const left of words.takenOver.splice(0)) rmSync(left, { force: true });
      } catch (error) {
        logFailure(error);
        failure = error;
      }
    }
    return failure;
  }

  /**
   * Saves for the last time, as the process ends. Its files then lose its id, which another process may get
   * before the next start.
   */
  close(): void {
    this.flush();
    for (const owner of this.#owners.keys()) {
      const file = fileOf(this.#folder, owner);
      try {
        // Fails when another app has left words there.
        linkSync(file, join(this.#folder, nameOf(owner)));
        rmSync(file);
      } catch {}
    }
  }

  /** Saves nothing from now on, because `work` deletes the folder; if that fails, everything again. */
  async withoutSaving<T>(work: () => Promise<T>): Promise<T> {
    const owners = [...this.#owners];
    this.#owners.clear();
    try {
      return await work();
    } catch (error) {
      for (const [owner, words] of owners) {
        this.#owners.set(owner, words);
        words.saved = "";
        this.#save(words);
      }
      throw error;
    }
  }

  #open(owner: string): Promise<OwnerWords> {
    const known = this.#opened.get(owner);
    if (known) return known;
    const opened = this.#load(owner);
    this.#opened.set(owner, opened);
    // What could not be read must not be taken for empty, so the next caller tries again.
    opened.catch(() => this.#opened.delete(owner));
    return opened;
  }

  async #load(owner: string): Promise<OwnerWords> {
    // An earlier app may have had the same process id.
    const own = await readWords(fileOf(this.#folder, owner));
    const left = await this.#findLeft(owner);
    const words: OwnerWords = {
      owner,
      fields: new Map(),
      underWay: new Set(),
      returned: [],
      saved: own?.content ?? "",
      isSaving: false,
      takenOver: [],
    };
    this.#owners.set(owner, words);
    if (own) this.#add(words, own.texts);
    this.#takeOver(words, left);
    return words;
  }

  /** The owner's words in the files of apps that have ended. */
  async #findLeft(owner: string): Promise<SavedWords[]> {
    const own = fileOf(this.#folder, owner);
    const name = nameOf(owner);
    const left = (await leftByEndedProcesses(this.#folder)).filter(
      (file) => basename(file).replace(/^\d+-/, "") === name && file !== own,
    );
    // The first is of one that has ended in order.
    const found = await Promise.all([join(this.#folder, name), ...left].map(readWords));
    return found.filter((words) => words !== undefined);
  }

  #takeOver(words: OwnerWords, left: readonly SavedWords[]): void {
    for (const { file, texts } of left) {
      if (words.takenOver.includes(file)) continue;
      words.takenOver.push(file);
      this.#add(words, texts);
    }
    if (words.takenOver.length > 0) this.#save(words);
  }

  /** Adds saved words, unless they are there already. */
  #add(words: OwnerWords, texts: Record<string, string>): void {
    words.returned.push(...takeSent(texts));
    for (const [field, text] of Object.entries(texts)) {
      const { text: present } = textIn(words, field);
      if (!present.includes(text)) this.#set(words, field, joinedWords(text, present));
    }
  }

  #set(words: OwnerWords, field: string, text: string, writer = ""): void {
    const before = textIn(words, field);
    const revision = before.revision + 1;
    words.fields.set(field, { text, revision, writer });
    const change = changeBetween(before.text, text);
    const { owner } = words;
    this.#onChange({ owner, field, revision, writer, follows: before.writer, change });
    this.#save(words);
  }

  #putBack(words: OwnerWords, message: string): void {
    this.#set(words, MESSAGE_FIELD, joinedWords(message, textIn(words, MESSAGE_FIELD).text));
  }

  #save(words: OwnerWords): void {
    if (!words.isSaving) void this.#saveUntilDone(words);
  }

  async #saveUntilDone(words: OwnerWords): Promise<void> {
    const file = fileOf(this.#folder, words.owner);
    const isWanted = () => this.#owners.get(words.owner) === words;
    words.isSaving = true;
    let wait = SAVE_DELAY_MS;
    do {
      await delay(wait, undefined, { ref: false });
      const content = contentOf(words);
      const isSaved = content === words.saved && words.takenOver.length === 0;
      if (!isWanted() || isSaved) break;
      const takenOver = [...words.takenOver];
      try {
        await replaceFile(file, content);
        words.saved = content;
        await removeAll(takenOver);
        words.takenOver.splice(0, takenOver.length);
        wait = SAVE_DELAY_MS;
      } catch (error) {
        logFailure(error);
        wait = RETRY_DELAY_MS;
      }
    } while (isWanted());
    words.isSaving = false;
    if (!isWanted()) await rm(file, { force: true }).catch(logFailure);
  }
}

/** The words in a file; undefined when it has none. A damaged one is set aside. */
async function readWords(file: string): Promise<SavedWords | undefined> {
  const content = (await readIfPresent(file))?.toString();
  if (content === undefined) return undefined;
  const texts = textsOf(content);
  if (texts) return { file, content, texts };
  await rename(file, `${file}.damaged`);
  return undefined;
}

function logFailure(error: unknown): void {
  console.error("[words] what was typed can't be kept:", error);
}

function fileOf(folder: string, owner: string): string {
  return join(folder, `${process.pid}-${nameOf(owner)}`);
}

function nameOf(owner: string): string {
  return `${encodeURIComponent(owner)}.json`;
}

function textIn({ fields }: OwnerWords, field: string): KeptText {
  return fields.get(field) ?? NO_TEXT;
}

/** The fields in a saved file; undefined when something else has damaged it. */
function textsOf(content: string): Record<string, string> | undefined {
  if (content === "") return {};
  try {
    return z.record(z.string(), z.string()).parse(JSON.parse(content));
  } catch {
    return undefined;
  }
}

/** Names a message in the file that is under way, with the time at which it was sent. */
const SENT = "sent ";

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

/** The fields as they are saved; empty when nothing stands in them. */
function contentOf({ fields, underWay }: OwnerWords): string {
  const texts = new Map(fields.entries().map(([field, { text }]) => [field, text]));
  for (const { message, at } of underWay) texts.set(SENT + at, message);
  const filled = [...texts].filter(([, text]) => text !== "");
  return filled.length === 0 ? "" : JSON.stringify(Object.fromEntries(filled));
}

/** The same for every save, so that the next one ends what a killed app has left. */
function temporaryOf(file: string): string {
  return `${file}.tmp`;
}

async function removeAll(files: readonly string[]): Promise<void> {
  for (const file of files) await rm(file, { force: true });
}

/** Replaces the file in one step, so that a full disk leaves what was saved before. */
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
