import type { Draft, Drafts } from "@kyr/agent-ui/lib/draft.ts";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import {
  changeBetween,
  type FieldChange,
  type KeptText,
  mergedText,
  NO_TEXT,
  withChange,
} from "@kyr/desktop-protocol/typed-words.ts";
import { HandlerSet } from "@kyr/node-kit/handler-set.ts";

/**
 * How many changes of an owner's fields may be under way. What is written meanwhile follows as one change,
 * because a page of an agent can fill in its fields faster than they are kept.
 */
const MOST_UNDER_WAY = 20;

/** One field as this page shows it. */
class Field implements Draft {
  readonly #save: () => void;
  readonly #listeners = new HandlerSet<[]>();
  #text = "";
  /** What the main process has confirmed. */
  confirmed = NO_TEXT;
  /** What it has once every change that is under way has arrived. */
  sent = NO_TEXT;
  /** The latest revision that this page has heard of. */
  newest = 0;

  constructor(save: () => void) {
    this.#save = save;
  }

  readonly read = (): string => this.#text;

  readonly subscribe = (listener: () => void): (() => void) => this.#listeners.add(listener);

  readonly set = (text: string): void => {
    this.#show(text);
    this.#save();
  };

  /** Takes what the main process has now, together with what this page has not saved there yet. */
  adopt(kept: KeptText): void {
    const text = mergedText(this.confirmed.text, this.#text, kept.text);
    this.confirmed = kept;
    this.sent = kept;
    if (text !== this.#text) this.#show(text);
  }

  #show(text: string): void {
    this.#text = text;
    this.#listeners.call();
  }
}

/**
 * The fields of one owner. The main process has them, and other pages may show the same: this one sends
 * it each change at once, and adopts the changes that others have made. When both happen at a time, the
 * main process refuses the later change, and this page reads all fields anew.
 */
class KeptWords {
  /** Tells the changes of this page from those of others. */
  readonly #writer = crypto.randomUUID();
  readonly #ipc: DesktopClient;
  readonly #owner: string;
  readonly #fields = new Map<string, Field>();
  readonly #firstRead = Promise.withResolvers<void>();
  /** As far as this page knows, the fields' `sent` is right. */
  #isCurrent = false;
  #isReading = false;
  #changesUnderWay = 0;
  /** Ends with the last of the reads and changes that have begun. */
  #work = Promise.resolve();

  constructor(ipc: DesktopClient, owner: string) {
    this.#ipc = ipc;
    this.#owner = owner;
    this.#save();
  }

  get read(): Promise<void> {
    return this.#firstRead.promise;
  }

  /** Resolves once nothing that is written here is on its way, nor waits for that. */
  async settle(): Promise<void> {
    let ended: Promise<void> | undefined;
    while (ended !== this.#work) {
      ended = this.#work;
      await ended;
    }
  }

  readonly field = (name: string): Field => {
    const known = this.#fields.get(name);
    if (known) return known;
    const field = new Field(() => this.#save());
    this.#fields.set(name, field);
    return field;
  };

  receive({ field: name, revision, writer, change }: FieldChange): void {
    const field = this.field(name);
    field.newest = Math.max(field.newest, revision);
    // It may be a change of this page's own, which the answer to it will tell.
    if (this.#changesUnderWay > 0 || this.#isReading || revision <= field.sent.revision) return;
    if (revision === field.sent.revision + 1) {
      field.adopt({ text: withChange(field.sent.text, change), revision, writer });
    }
    this.#noteNews();
    this.#save();
  }

  #save(): void {
    if (this.#isCurrent) {
      if (this.#changesUnderWay >= MOST_UNDER_WAY) return;
      for (const [name, field] of this.#fields) {
        if (field.read() !== field.sent.text) this.#follow(this.#send(name, field));
      }
    } else if (this.#changesUnderWay === 0 && !this.#isReading) {
      this.#follow(this.#readAll());
    }
  }

  #follow(work: Promise<void>): void {
    const earlier = this.#work;
    this.#work = work.then(() => earlier);
  }

  async #readAll(): Promise<void> {
    this.#isReading = true;
    for (const field of this.#fields.values()) field.newest = 0;
    try {
      const words = await this.#ipc.readWords(this.#owner);
      for (const name of Object.keys(words)) this.field(name);
      for (const [name, field] of this.#fields) field.adopt(words[name] ?? NO_TEXT);
    } catch (error) {
      return logFailure(error);
    } finally {
      this.#isReading = false;
    }
    this.#isCurrent = true;
    this.#noteNews();
    this.#firstRead.resolve();
    this.#save();
  }

  async #send(field: string, shown: Field): Promise<void> {
    const { text: before, revision: last, writer: follows } = shown.sent;
    const kept = { text: shown.read(), revision: last + 1, writer: this.#writer };
    const change = changeBetween(before, kept.text);
    shown.sent = kept;
    this.#changesUnderWay++;
    try {
      const place = { owner: this.#owner, field, revision: kept.revision, writer: this.#writer };
      const isTaken = await this.#ipc.changeWords({ ...place, follows, change });
      if (isTaken) shown.confirmed = kept;
      else this.#isCurrent = false;
    } catch (error) {
      this.#isCurrent = false;
      return logFailure(error);
    } finally {
      this.#changesUnderWay--;
    }
    if (this.#changesUnderWay > 0) return;
    this.#noteNews();
    this.#save();
  }

  /** Notes whether others have changed something that this page has not adopted. */
  #noteNews(): void {
    for (const { newest, sent } of this.#fields.values()) {
      if (newest > sent.revision) this.#isCurrent = false;
    }
  }
}

/** Only logged: the text is still in its field, and the next letter tries again. */
function logFailure(error: unknown): void {
  console.error("what was typed can't be kept:", error);
}

const clients = new WeakMap<DesktopClient, Map<string, KeptWords>>();

/**
 * What the person is writing for an owner, a job or `NEW_TASK`. The main process keeps it, so that it
 * is the same in every page and outlasts them all.
 */
export function keptDrafts(ipc: DesktopClient, owner: string): Drafts {
  return wordsOf(ipc, owner).field;
}

/** Resolves once the owner's drafts have what the main process kept. */
export function draftsRead(ipc: DesktopClient, owner: string): Promise<void> {
  return wordsOf(ipc, owner).read;
}

/** Resolves once the main process has what was written in this page, or can't be given it. */
export async function wordsHandedOver(ipc: DesktopClient): Promise<void> {
  await Promise.all(Array.from(clients.get(ipc)?.values() ?? [], (words) => words.settle()));
}

function wordsOf(ipc: DesktopClient, owner: string): KeptWords {
  const owners = clients.get(ipc) ?? followWords(ipc);
  const words = owners.get(owner) ?? new KeptWords(ipc, owner);
  owners.set(owner, words);
  return words;
}

function followWords(ipc: DesktopClient): Map<string, KeptWords> {
  const owners = new Map<string, KeptWords>();
  clients.set(ipc, owners);
  ipc.on((event) => {
    if (event.type === "words-changed") owners.get(event.owner)?.receive(event);
  });
  return owners;
}
