import type { Draft, Drafts } from "@kyr/agent-ui/lib/draft.ts";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import {
  changeBetween,
  type FieldChange,
  type KeptText,
  mergedText,
  withChange,
} from "@kyr/desktop-protocol/typed-words.ts";
import { HandlerSet } from "@kyr/node-kit/handler-set.ts";

const NOTHING: KeptText = { text: "", revision: 0 };

/** One field as this page shows it. */
class Field implements Draft {
  readonly #save: () => void;
  readonly #listeners = new HandlerSet<[]>();
  #text = "";
  /** What the main process has, as far as this page knows. */
  kept = NOTHING;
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

  /** Takes what the main process has now, together with what this page has not saved yet. */
  adopt(kept: KeptText): void {
    const text = mergedText(this.kept.text, this.#text, kept.text);
    this.kept = kept;
    if (text !== this.#text) this.#show(text);
  }

  #show(text: string): void {
    this.#text = text;
    this.#listeners.call();
  }
}

/**
 * The fields of one owner. The main process has them, and other pages may show the same: this one sends
 * it each change, one after the other, and adopts the changes that others have made.
 */
class KeptWords {
  readonly #ipc: DesktopClient;
  readonly #owner: string;
  readonly #fields = new Map<string, Field>();
  readonly #firstRead = Promise.withResolvers<void>();
  /** What this page knows of the main process's texts is right, but for changes under way. */
  #isCurrent = false;
  #isSaving = false;

  constructor(ipc: DesktopClient, owner: string) {
    this.#ipc = ipc;
    this.#owner = owner;
    void this.#save();
  }

  get read(): Promise<void> {
    return this.#firstRead.promise;
  }

  readonly field = (name: string): Field => {
    const known = this.#fields.get(name);
    if (known) return known;
    const field = new Field(() => void this.#save());
    this.#fields.set(name, field);
    return field;
  };

  receive({ field: name, revision, change }: FieldChange): void {
    const field = this.field(name);
    field.newest = Math.max(field.newest, revision);
    // Otherwise it may be this page's own change, which the answer to it will tell.
    if (this.#isSaving || revision <= field.kept.revision) return;
    if (revision === field.kept.revision + 1) {
      field.adopt({ text: withChange(field.kept.text, change), revision });
    } else {
      this.#isCurrent = false;
    }
    void this.#save();
  }

  /** Works until the main process and this page have the same texts. */
  async #save(): Promise<void> {
    if (this.#isSaving) return;
    this.#isSaving = true;
    try {
      for (;;) {
        const unsaved = this.#fields.entries().find(([, { kept, read }]) => read() !== kept.text);
        if (!this.#isCurrent) await this.#readAll();
        else if (unsaved) await this.#send(...unsaved);
        else break;
      }
    } catch (error) {
      // Only logged: the text is still in its field, and the next letter tries again.
      console.error("what was typed can't be kept:", error);
    } finally {
      this.#isSaving = false;
    }
  }

  async #readAll(): Promise<void> {
    for (const field of this.#fields.values()) field.newest = 0;
    const words = await this.#ipc.readWords(this.#owner);
    for (const name of Object.keys(words)) this.field(name);
    for (const [name, field] of this.#fields) field.adopt(words[name] ?? NOTHING);
    this.#noteNews();
    this.#firstRead.resolve();
  }

  async #send(name: string, field: Field): Promise<void> {
    const [text, { text: before, revision }] = [field.read(), field.kept];
    const next = { owner: this.#owner, field: name, revision: revision + 1 };
    const isTaken = await this.#ipc.changeWords({ ...next, change: changeBetween(before, text) });
    if (isTaken) field.kept = { text, revision: revision + 1 };
    else this.#isCurrent = false;
    if (isTaken) this.#noteNews();
  }

  /** Notes whether others have changed something while this page was busy. */
  #noteNews(): void {
    this.#isCurrent = this.#fields.values().every(({ newest, kept }) => newest <= kept.revision);
  }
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
