import { setTimeout as delay } from "node:timers/promises";
import {
  changeBetween,
  type FieldChange,
  joinedWords,
  type KeptText,
  MESSAGE_FIELD,
  NO_TEXT,
  withChange,
} from "@kyr/desktop-protocol/typed-words.ts";
import { contentOf, type SavedWords, type SentMessage, WordsFile } from "./words-file.ts";

interface OwnerWords {
  readonly owner: string;
  readonly file: WordsFile;
  readonly fields: Map<string, KeptText>;
  /** The messages that have left their field, and that nobody has confirmed yet. */
  readonly underWay: Set<SentMessage>;
  /** Those that were under way when the app last ended. They stand in the field, but may have arrived. */
  readonly returned: SentMessage[];
  /** A save is running or waits. */
  isSaving: boolean;
}

/** How long changes are gathered before they are saved together. */
const SAVE_DELAY_MS = 200;

/** How long a save waits after one that has failed. */
const RETRY_DELAY_MS = 5000;

/**
 * Keeps the words that a person types for agents, until their receiver has them or the person clears
 * them. They are held in memory and saved in one file for each owner, with the messages that are under way.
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
    this.#takeOver(words, (await words.file.findLeft().catch(logFailure)) ?? []);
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
    const file = words?.file ?? new WordsFile(this.#folder, owner);
    await file.remove().catch(logFailure);
  }

  /**
   * Saves at once what is not saved yet, and returns the failure if there is one. The process waits for
   * that, so use it sparingly.
   */
  flush(): unknown {
    let failure: unknown;
    for (const words of this.#owners.values()) {
      try {
        words.file.saveAtOnce(contentOf(words));
      } catch (error) {
        logFailure(error);
        failure = error;
      }
    }
    return failure;
  }

  /** Saves for the last time, as the process ends. */
  close(): void {
    this.flush();
    for (const { file } of this.#owners.values()) file.release();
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
        words.file.saveAnew();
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
    const file = new WordsFile(this.#folder, owner);
    const own = await file.read();
    const left = await file.findLeft();
    const words: OwnerWords = {
      owner,
      file,
      fields: new Map(),
      underWay: new Set(),
      returned: [],
      isSaving: false,
    };
    this.#owners.set(owner, words);
    if (own) this.#add(words, own);
    this.#takeOver(words, left);
    return words;
  }

  #takeOver(words: OwnerWords, left: readonly SavedWords[]): void {
    for (const saved of left) {
      if (words.file.takeOver(saved)) this.#add(words, saved);
    }
    if (left.length > 0) this.#save(words);
  }

  /** Adds saved words, unless they are there already. */
  #add(words: OwnerWords, { texts, sent }: SavedWords): void {
    words.returned.push(...sent);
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
    const isWanted = () => this.#owners.get(words.owner) === words;
    words.isSaving = true;
    let wait = SAVE_DELAY_MS;
    do {
      await delay(wait, undefined, { ref: false });
      const content = contentOf(words);
      if (!isWanted() || words.file.isSaved(content)) break;
      try {
        await words.file.save(content);
        wait = SAVE_DELAY_MS;
      } catch (error) {
        logFailure(error);
        wait = RETRY_DELAY_MS;
      }
    } while (isWanted());
    words.isSaving = false;
    if (!isWanted()) await words.file.remove().catch(logFailure);
  }
}

function logFailure(error: unknown): void {
  console.error("[words] what was typed can't be kept:", error);
}

function textIn({ fields }: OwnerWords, field: string): KeptText {
  return fields.get(field) ?? NO_TEXT;
}
