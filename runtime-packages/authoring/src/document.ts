import { sha256Hex } from "@kyr/docbundle/renditions.ts";
import { type AddressedElement, addressElements } from "@kyr/docx-model/addressing.ts";
import type { BlockRange, DecisionResult, Draft, ThreadStatus } from "@kyr/docx-model/draft.ts";
import { attribution, type DocxReadModel } from "@kyr/docx-model/model.ts";
import { BODY_ELEMENTS } from "@kyr/docx-model/pointers.ts";
import { readModel } from "@kyr/docx-model/read-model.ts";
import { agentAuthor, hostAuthor } from "./author.ts";
import {
  type BlockEditResult,
  type ChangeOptions,
  type EditBlockOptions,
  editBlock,
  type InsertPosition,
  insertBlocks,
  removeBlocks,
  removeRows,
} from "./block-edits.ts";
import { type BlockOp, blockCallback, type InsertOp, type RowsOp } from "./block-ops.ts";
import { asRead, type BlockPath } from "./blocks.ts";
import {
  assertJson,
  callbackSource,
  cloneError,
  type EditCallback,
  rebuild,
  scopeError,
  type Verb,
} from "./callback.ts";
import {
  formatCallback,
  replaceCallback,
  replaceEachCallback,
  replyCallback,
} from "./document-callbacks.ts";
import { assertUnchangedOnDisk, writeAtomically } from "./document-file.ts";
import { collectOutline, collectText, findInText, type OutlineEntry } from "./document-text.ts";
import { differingEmphasis, paragraphAt } from "./emphasis.ts";
import type {
  EngineDocument,
  ExportFormat,
  Participant,
  TransactionOptions,
} from "./engine-contract.ts";
import { type DocumentSource, openDocument, saveFormatFor } from "./formats.ts";
import { type EditorPayload, editorTransactionSource, guardedEdit } from "./guard.ts";
import {
  type Decision,
  type DecisionOptions,
  decideRevisions,
  decisionRequest,
  EDITOR_DECISION_SOURCE,
  type RevisionFilter,
  RevisionRefusedError,
} from "./revision-decision.ts";
import { listRevisions, revisionsByBlock } from "./revisions.ts";

/** Replaces a file whole. Throws unless it has this SHA-256 or, for null, does not exist. */
export type FileWriter = (path: string, bytes: Uint8Array, digest: string | null) => void;

/** The way to the editor in which the person has the document open. */
export interface EditorRoute {
  /** Runs a transaction script there. `author` is the label for its edits. */
  evaluate(source: string, arg: unknown, author?: string): Promise<unknown>;
  /** A fresh copy of the editor's current content. */
  reload(): Promise<EngineDocument>;
}

/** Where a document came from, and so where its changes go. */
export interface DocumentOrigin {
  path?: string;
  editor?: EditorRoute;
  /** The file's digest when it was opened or last saved; null when it did not exist. */
  diskDigest?: string | null;
  writeFile?: FileWriter | undefined;
  /** Whether the document is new and has no file yet. */
  unsaved?: boolean;
}

/** Who holds the changes: the open editor, this object for a file, or this object alone. */
type ServedBy = "editor" | "file" | "memory";

/** An open document: reading, editing, proposing tracked changes, and saving. */
export class AuthoringDocument {
  #doc: EngineDocument;
  #origin: DocumentOrigin;
  #changed: boolean;
  /** The number of running operations that set an author, and the participant before the first. */
  #labelling = 0;
  #personParticipant: Participant | undefined;

  private constructor(doc: EngineDocument, origin: DocumentOrigin) {
    this.#doc = doc;
    this.#origin = origin;
    this.#changed = origin.unsaved === true;
  }

  /** Wraps a document of the engine. Throws when its source is one that may not be opened. */
  static open(doc: EngineDocument, source: DocumentSource, origin: DocumentOrigin = {}) {
    openDocument(source);
    labelParticipant(doc);
    return new AuthoringDocument(doc, origin);
  }

  get servedBy(): ServedBy {
    if (this.#origin.editor) return "editor";
    return this.#origin.path === undefined ? "memory" : "file";
  }

  /** Runs any function on a draft that is then discarded. It never goes to the editor. */
  read<Result>(fn: (draft: Draft) => Result | Promise<Result>): Promise<Result> {
    return this.#runTransaction(false, fn);
  }

  /** Changes the document outright. The callback sees only the draft and its JSON argument. */
  edit<Result, Arg = null>(fn: EditCallback<Arg, Result>, arg?: Arg): Promise<Result> {
    return this.#commit("edit", fn, arg ?? null, null, null);
  }

  /** Like `edit`, but records every change as a tracked change under "AI - " and the author's name. */
  async propose<Result, Arg = null>(
    fn: EditCallback<Arg, Result>,
    arg?: Arg,
    author?: string,
  ): Promise<Result> {
    const label = agentAuthor(author);
    if (!label) {
      throw new Error(
        `authoring: propose("${fn.name || "propose"}") needs a non-empty author — it is the name attached to every tracked change it makes. VELTRANE_DOC_AUTHOR is not set, so pass one`,
      );
    }
    return this.#commit("propose", fn, arg ?? null, { review: { author: label } }, author ?? null);
  }

  /** The comment threads, in the order in which `replyToComment` numbers them when all are listed. */
  comments(status: ThreadStatus = "all") {
    return this.read((draft) =>
      draft
        .commentThreads()
        .all({ status })
        .map(({ comment, resolved, replies }) => ({
          text: comment.text,
          resolved,
          replies: replies.map(({ text, author }) => ({ text, ...attribution(author) })),
          ...attribution(comment.author),
        })),
    );
  }

  /** `thread` is a thread's number, counted from 1, or a piece of its first comment. */
  async replyToComment(thread: number | string, text: string, options: ChangeOptions = {}) {
    if (text.trim() === "") throw new Error("authoring: a reply needs some text");
    if (typeof thread === "number") {
      return this.#change(replyCallback, { index: thread, match: null, text }, options);
    }
    if (thread.trim() === "") {
      throw new Error("authoring: name the thread by its number or a piece of its comment's text");
    }
    return this.#change(replyCallback, { index: null, match: thread, text }, options);
  }

  /** The plain text of the body, one paragraph a line. */
  text(): Promise<string> {
    return this.read((draft) => collectText(draft.body().content().blocklevels()));
  }

  /** The text in which `replaceText` looks: that of all paragraphs, headers and notes included. */
  allText(): Promise<string> {
    return this.read((draft) => {
      const texts: string[] = [];
      draft.replaceText(/[^\ufffc]+/g, (text) => {
        texts.push(text);
        return text;
      });
      return texts.join("\n");
    });
  }

  /** The text of the body and the notes with its raised and lowered figures. */
  async textAsRead(): Promise<string> {
    const texts = (await this.elementsNow()).flatMap((element) =>
      element.kind === "table" ? element.cells : element,
    );
    return texts.map(asRead).join("\n");
  }

  /** The blocks of the body with their ids. A paragraph in a cell has the cell's id, an empty one none. */
  async outline(): Promise<(OutlineEntry & { id?: string })[]> {
    const entries = await this.read((draft) =>
      collectOutline(draft.body().content().blocklevels(), BODY_ELEMENTS),
    );
    const { ids } = addressElements(await this.readingModel());
    return entries.map(({ pointer, ...entry }) =>
      ids.has(pointer) ? { ...entry, id: ids.get(pointer)! } : entry,
    );
  }

  /** The matches of a string or a pattern in `text()`. */
  async find(query: string | RegExp) {
    return findInText(await this.text(), query);
  }

  /** Replaces every match in the whole document, and returns how many changed. */
  replaceText(pattern: string | RegExp, replacement: string, options: ChangeOptions = {}) {
    const wanted =
      typeof pattern === "string"
        ? { find: pattern, regex: null }
        : { find: null, regex: { source: pattern.source, flags: pattern.flags } };
    return this.#change(replaceCallback, { ...wanted, replacement }, options);
  }

  /** Replaces each text in the whole document by the one that it leads to, all at once. */
  replaceEach(replacements: ReadonlyMap<string, string>, options: ChangeOptions = {}) {
    return this.#change(replaceEachCallback, [...replacements], options);
  }

  /** The blocks with the ids that they have now. */
  async elementsNow(): Promise<AddressedElement[]> {
    return addressElements(await this.readingModel()).elements;
  }

  /** The read model, built anew. */
  readingModel(): Promise<DocxReadModel> {
    return readModel((callback) => this.read(callback));
  }

  /** The plain text of a block or cell, as a change with these options will see it. */
  async textAt(path: BlockPath, { propose }: ChangeOptions = {}): Promise<string> {
    const text = await this.#runTransaction(
      false,
      (draft) => blockCallback(draft, { op: "text", path }),
      propose ? { review: { author: "read" } } : undefined,
    );
    if (typeof text === "string") return text;
    throw new Error("authoring: reading a block's text answered with something else");
  }

  /** The number of blocks in a cell, or in the body for null. */
  async lengthOf(cell: BlockPath | null): Promise<number> {
    const length = await this.read((draft) => blockCallback(draft, { op: "length", cell }));
    if (typeof length === "number") return length;
    throw new Error("authoring: counting blocks answered with something else");
  }

  /** Runs a block operation that changes the document, and returns its count. */
  async runBlockOp(op: BlockOp, options: ChangeOptions = {}): Promise<number> {
    const count = await this.#change(blockCallback, op, options);
    if (typeof count === "number") return count;
    throw new Error("authoring: a block edit answered with something other than a count");
  }

  /** Runs an insertion, and returns where the new blocks stand. */
  async insert(op: InsertOp | RowsOp, options: ChangeOptions = {}): Promise<BlockRange> {
    const range = await this.#change(blockCallback, op, options);
    if (typeof range === "object") return range;
    throw new Error("authoring: an insertion answered with something other than a place");
  }

  /** Inserts the paragraphs, headings and list items of a Markdown text. */
  insertBlocks(markdown: string, where: InsertPosition, options: ChangeOptions = {}) {
    return insertBlocks(this, markdown, where, options);
  }

  /** Gives a paragraph or cell a new text, changing only the words that differ. */
  editBlock(id: string, markdown: string, options: EditBlockOptions = {}) {
    return editBlock(this, id, markdown, options);
  }

  /**
   * Makes words of a paragraph or cell bold, italic or underlined as they are in a text that otherwise reads the same,
   * and returns in how many pieces. What that text shows plain stays as it is, unless `isExact` is set.
   */
  async emphasise(
    path: BlockPath,
    markdown: string,
    { isExact = false, ...options }: ChangeOptions & { isExact?: boolean } = {},
  ): Promise<number> {
    if (!isExact && !/\*|<u>/.test(markdown)) return 0;
    const paragraph = paragraphAt(await this.readingModel(), path);
    const pieces = paragraph ? differingEmphasis(paragraph, markdown, isExact) : [];
    return pieces.length > 0 ? this.#change(formatCallback, { path, pieces }, options) : 0;
  }

  /** Removes paragraphs and whole tables. */
  removeBlocks(ids: readonly string[], options: ChangeOptions = {}): Promise<BlockEditResult> {
    return removeBlocks(this, ids, options);
  }

  /** Removes the rows of tables in which these cells stand. */
  removeRows(ids: readonly string[], options: ChangeOptions = {}): Promise<BlockEditResult> {
    return removeRows(this, ids, options);
  }

  /** The document as a file. The engine refuses a format that would flatten its source. */
  export(format: ExportFormat): Promise<Uint8Array> {
    return this.#doc.export({ format });
  }

  /** Writes unsaved changes over the file, unless the editor saves it. Throws when it changed on disk. */
  async save() {
    const { path, diskDigest = null } = this.#origin;
    if (path === undefined) {
      throw new Error(
        "save(): this document was opened from bytes or with { detached: true }, so there is no file to save it to. Open it by path, without detached, to save.",
      );
    }
    const { servedBy } = this;
    const format = saveFormatFor(path);
    const written = servedBy === "file" && this.#changed;
    if (written) await this.#write(path, format, diskDigest);
    return { servedBy, path, format, written, summary: saveSummary(servedBy, path, written) };
  }

  /** The engine's persistence model. */
  model(): Promise<unknown> {
    return this.#doc.saveDocument();
  }

  /** Every tracked change of the body. */
  async revisions() {
    return listRevisions(await this.readingModel());
  }

  /** The tracked changes by the block that shows them. */
  async revisionsByBlock() {
    return revisionsByBlock(await this.readingModel());
  }

  /** Accepts tracked changes, by default only the caller's own, and returns how many. */
  acceptRevisions(filter: RevisionFilter = {}, options: DecisionOptions = {}): Promise<number> {
    return this.#applyRevisionDecision("accept", filter, options);
  }

  /** Rejects tracked changes, by default only the caller's own, and returns how many. */
  rejectRevisions(filter: RevisionFilter = {}, options: DecisionOptions = {}): Promise<number> {
    return this.#applyRevisionDecision("reject", filter, options);
  }

  async #applyRevisionDecision(
    decision: Decision,
    filter: RevisionFilter,
    options: DecisionOptions,
  ): Promise<number> {
    const request = decisionRequest(decision, filter, options);
    const { editor } = this.#origin;
    const { decided, refused } = editor
      ? ((await editor.evaluate(EDITOR_DECISION_SOURCE, request)) as DecisionResult)
      : await this.#runTransaction(
          (result: DecisionResult) => result.refused.length === 0,
          (draft) => decideRevisions(draft, request),
        );
    if (refused.length > 0) throw new RevisionRefusedError(decision, refused);
    if (decided.length === 0) return 0;
    if (editor) await this.#reloadFrom(editor);
    else this.#changed = true;
    return decided.length;
  }

  #runTransaction<Result>(
    commit: boolean | ((result: Result) => boolean),
    callback: (draft: Draft) => Result | Promise<Result>,
    options?: TransactionOptions,
  ): Promise<Result> {
    return this.#doc.transaction(async ({ draft }) => {
      const result = await callback(draft);
      return { commit: typeof commit === "function" ? commit(result) : commit, result };
    }, options);
  }

  #change<Arg, Result>(fn: EditCallback<Arg, Result>, arg: Arg, options: ChangeOptions) {
    return options.propose ? this.propose(fn, arg, options.author) : this.edit(fn, arg);
  }

  /** The only path by which a callback changes the document. */
  async #commit<Result>(
    verb: Verb,
    fn: EditCallback<never, Result>,
    arg: unknown,
    options: TransactionOptions | null,
    requested: string | null,
  ): Promise<Result> {
    const source = callbackSource(fn, verb);
    assertJson(arg, verb);
    const payload = { arg, options, rules: { requested, host: hostAuthor() ?? null } };
    const { editor } = this.#origin;
    try {
      if (!editor)
        return await this.#commitLocally(`${verb} "${fn.name || verb}"`, source, payload);
      const script = editorTransactionSource(source);
      const result = await editor.evaluate(script, payload, options?.review.author);
      await this.#reloadFrom(editor);
      return result as Result;
    } catch (error) {
      throw scopeError(error, verb) ?? cloneError(error, verb) ?? error;
    }
  }

  async #commitLocally<Result>(name: string, source: string, payload: EditorPayload) {
    const { options, rules } = payload;
    const callback = rebuild<unknown, Result>(source);
    // No callback can change a picture, and comparing photos would take seconds.
    const content = () => this.#doc.saveDocumentJSONString({ withoutPictures: true });
    const before = await content();
    const arg: unknown = JSON.parse(JSON.stringify(payload.arg));
    const run = async (draft: Draft) =>
      structuredClone(await guardedEdit(draft, callback, arg, rules));
    const result = await this.#labelledFor(options?.review.author, () =>
      this.#runTransaction(true, run, options ?? undefined),
    );
    if ((await content()) !== before) this.#changed = true;
    else console.warn(`authoring: ${name} committed but the document's saved JSON did not change`);
    return result;
  }

  /**
   * Runs work with this author as the participant. The previous one is restored after the last such
   * work.
   */
  async #labelledFor<Result>(author: string | undefined, work: () => Promise<Result>) {
    if (!author) return work();
    if (this.#labelling++ === 0) this.#personParticipant = this.#doc.getParticipant();
    try {
      this.#doc.setParticipant({ ...this.#doc.getParticipant(), author });
      return await work();
    } finally {
      if (--this.#labelling === 0) this.#doc.setParticipant(this.#personParticipant!);
    }
  }

  async #reloadFrom(editor: EditorRoute): Promise<void> {
    this.#doc = await editor.reload();
    labelParticipant(this.#doc);
  }

  async #write(path: string, format: ExportFormat, diskDigest: string | null): Promise<void> {
    const assertUnchanged = () => assertUnchangedOnDisk(path, diskDigest);
    await assertUnchanged();
    // Cleared before the export, so that a change made during the write still counts as unsaved.
    this.#changed = false;
    try {
      const bytes = await this.export(format);
      const { writeFile } = this.#origin;
      if (writeFile) writeFile(path, bytes, diskDigest);
      else await writeAtomically(path, bytes, assertUnchanged);
      this.#origin = { ...this.#origin, diskDigest: sha256Hex(bytes) };
    } catch (error) {
      this.#changed = true;
      throw error;
    }
  }
}

/** Makes the host's label, if there is one, the author of the document's comment replies. */
function labelParticipant(doc: EngineDocument): void {
  const author = hostAuthor();
  if (author) doc.setParticipant({ ...doc.getParticipant(), author });
}

function saveSummary(servedBy: ServedBy, file: string, written: boolean): string {
  if (servedBy === "editor") return `in the open editor for ${file}, which saves it`;
  return written ? `saved to ${file}` : `${file} unchanged`;
}
