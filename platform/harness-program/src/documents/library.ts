import { readFile, stat } from "node:fs/promises";
import { getSystemErrorMessage } from "node:util";
import { readingOf } from "@kyr/agent-protocol/documents.ts";
import type { DocumentIndexReport } from "@kyr/agent-protocol/live-document.ts";
import { DocBundleError, RenditionExtractionError } from "@kyr/docbundle/errors.ts";
import type { RenditionProvider } from "@kyr/docbundle/renditions.ts";
import { isDiskFull } from "@kyr/node-kit/files.ts";
import { LimitError } from "@kyr/node-kit/limited-threads.ts";
import { WorkError } from "@kyr/node-kit/thread-server.ts";
import { type BundleService, createBundleService } from "@kyr/runtime-contract/bundle-service.ts";
import type { BlockIndex } from "./block-index.ts";
import { blockTarget, shortIds } from "./citation-target.ts";
import type { DocumentReaders } from "./document-reader.ts";
import { documentThreads, indexPdf } from "./document-threads.ts";
import { withEarlierBlocks } from "./earlier-blocks.ts";
import {
  documentsAmong,
  documentsToPrepare,
  type FoundDocument,
  restOf,
  type UnreadDocument,
} from "./folder-documents.ts";
import { FolderReading } from "./folder-reading.ts";
import type { FoundFile } from "./folder-walk.ts";
import { Preparation } from "./preparation.ts";
import { ONE_PAGE, type ReadDocument, readDocument } from "./read-document.ts";
import { readerVersions } from "./reader-versions.ts";
import { seemsIndexed } from "./stored-index.ts";
import { readTextDocument } from "./text-document.ts";
import { READER_MODULE } from "./thread-modules.ts";
import { WordReader } from "./word-reader.ts";

/** The documents of a folder that have text. */
export interface Shelf {
  documents: { file: FoundFile; document: ReadDocument }[];
  /** The others. */
  unread: UnreadDocument[];
}

/** Why a document is missing in a search that was answered before all were read. */
const STILL_READING = "still being read; search again in a moment";

/** How much text is held at once, in characters; each takes some 12 to 20 bytes of memory. */
const MAX_TEXT_LENGTH = 50_000_000;
/** How much text is held of the documents that are read before the first question. */
const MAX_PREPARED_LENGTH = 5_000_000;

/**
 * The text of documents by passage. A PDF or Word document is read once for all jobs: its blocks
 * are stored in its bundle, where the app looks up what an answer cites.
 */
export class DocumentLibrary {
  readonly #bundles: BundleService;
  readonly #reportProgress: (report: DocumentIndexReport) => void;
  readonly #documents = new Map<string, KnownDocument>();
  readonly #readers: DocumentReaders;
  readonly #providers: readonly RenditionProvider[];
  readonly #word: WordReader;
  readonly #patienceMs: number;
  readonly #closing = new AbortController();
  /** How many readings of a folder have begun, and the latest one that has reported its progress. */
  #readings = 0;
  #reportedReading = 0;
  #hasToldFailures = false;

  constructor(options: {
    workdir: string;
    docbundlesRoot: string;
    /** The document runtime folder, in which the engine for Word documents may be staged. */
    runtimeDir?: string | undefined;
    /** The threads that read. The library stops them when it is closed. */
    readers?: DocumentReaders;
    /** Called with the progress of reading a folder, when that takes a while. */
    reportProgress?: (report: DocumentIndexReport) => void;
    /** After this long, a search is answered from the documents that are ready. */
    patienceMs?: number;
  }) {
    const {
      workdir,
      docbundlesRoot,
      runtimeDir,
      readers = documentThreads(READER_MODULE, runtimeDir),
      reportProgress = () => {},
      patienceMs = 5000,
    } = options;
    this.#patienceMs = patienceMs;
    this.#readers = readers;
    const versions = readerVersions(runtimeDir);
    this.#word = new WordReader(this.#readers, versions.word, { workdir, docbundlesRoot });
    const providers = [blockReader(this.#readers, versions.pdf)];
    this.#bundles = createBundleService({ workdir, docbundlesRoot, providers });
    this.#providers = [...providers, this.#word.provider];
    this.#reportProgress = reportProgress;
  }

  /**
   * Reads every document that has text. When that takes long, the result has what is ready by then,
   * and the reading goes on.
   */
  async readAll(files: AsyncIterable<FoundFile>, signal: AbortSignal): Promise<Shelf> {
    const { found, unread } = await documentsAmong(files, signal);
    const reading = this.#startReading(found, signal, (file) => this.read(file));
    await reading.enough(this.#patienceMs);
    const shelf: Shelf = { documents: [], unread };
    for (const [index, { file }] of found.entries()) {
      const outcome = reading.outcomes[index];
      if (typeof outcome === "string") shelf.unread.push({ name: file.name, reason: outcome });
      else if (outcome) shelf.documents.push({ file, document: outcome });
      else if (!reading.hasEnded) shelf.unread.push({ name: file.name, reason: STILL_READING });
    }
    if (reading.isTooMuch) shelf.unread.push(restOf("there is too much text"));
    this.#forgetOthers(shelf);
    return shelf;
  }

  /**
   * Reads ahead what is slow to read, so that the first question finds it in the store. The question
   * may never come, so little of the text is kept in memory, and one document is read at a time.
   */
  async prepare(files: AsyncIterable<FoundFile>): Promise<void> {
    const { signal } = this.#closing;
    const { found } = await documentsAmong(files, signal);
    let kept = 0;
    const read = async (file: FoundFile) => {
      if (await seemsIndexed(this.#bundles, this.#providers, file.path)) return { length: 0 };
      kept += (await this.read(file)).length;
      if (kept > MAX_PREPARED_LENGTH) this.#documents.delete(file.path);
      return { length: 0 };
    };
    await this.#startReading(await documentsToPrepare(found), signal, read, 1).end;
  }

  #startReading<Document extends { length: number }>(
    found: readonly FoundDocument[],
    signal: AbortSignal,
    read: (file: FoundFile) => Promise<Document>,
    width?: number,
  ): FolderReading<Document> {
    const number = ++this.#readings;
    const tell = (report: DocumentIndexReport) => {
      // An earlier reading may still go on, mostly with the same documents.
      if (number < this.#reportedReading) return;
      this.#reportedReading = number;
      this.#hasToldFailures = report.failed > 0;
      this.#reportProgress(report);
    };
    const preparation = new Preparation(tell, () => this.#hasToldFailures);
    return new FolderReading(found, {
      read,
      maxLength: MAX_TEXT_LENGTH,
      ...(width && { width }),
      preparation,
      signal: AbortSignal.any([signal, this.#closing.signal]),
    });
  }

  /** Makes room for the next search when there is little left. What is still being read goes on. */
  #forgetOthers({ documents }: Shelf): void {
    const known = [...this.#documents.values()];
    if (known.reduce((sum, { length }) => sum + length, 0) <= MAX_TEXT_LENGTH) return;
    const needed = new Set(documents.map(({ file }) => file.path));
    for (const [path, { length }] of this.#documents) {
      if (length > 0 && !needed.has(path)) this.#documents.delete(path);
    }
  }

  /** Stops all reading. Exiting without this leaves a document locked until the lock goes stale. */
  async close(): Promise<void> {
    this.#closing.abort();
    await this.#readers.close();
    await Promise.allSettled([...this.#documents.values()].map(({ document }) => document));
  }

  /**
   * Throws an error whose message completes the sentence that says why the document can't be read.
   */
  async read({ path }: Pick<FoundFile, "path">): Promise<ReadDocument> {
    const { mtimeMs, size } = await stat(path).catch(explainFailure);
    // Word documents can show the date of the day on which they are read.
    const version = `${mtimeMs}:${size}:${new Date().toDateString()}`;
    const known = this.#documents.get(path);
    if (known?.version === version) return known.document;
    const document = this.#readAnew(path, size).catch(explainFailure);
    const entry = { version, document, length: 0 };
    this.#documents.set(path, entry);
    try {
      entry.length = (await document).length;
    } catch (error) {
      if (!isFinal(error) && this.#documents.get(path) === entry) this.#documents.delete(path);
      throw error;
    }
    return document;
  }

  async #readAnew(path: string, size: number): Promise<ReadDocument> {
    const reading = readingOf(path);
    if (size === 0 && reading !== "text") throw new Error("it is empty");
    if (reading === "word") {
      const { passages, ...remark } = await this.#word.read(path);
      return readDocument({ ...ONE_PAGE, ...remark }, passages);
    }
    return reading === "pdf" ? this.#readPdf(path) : readTextDocument(path, size);
  }

  async #readPdf(path: string): Promise<ReadDocument> {
    const rendition = await this.#bundles
      .readAs(path, ["irlite"], { mayRender: true })
      .catch(async (error) => {
        // On a full disk the index is made each time and not stored.
        if (!isDiskFull(error)) throw error;
        return { bytes: await indexPdf(this.#readers, await readFile(path)) };
      });
    if (!rendition) throw new Error("it is no PDF file, whatever its name says");
    const { elements, pageCount, pagesWithoutText, outline }: BlockIndex = JSON.parse(
      Buffer.from(rendition.bytes).toString("utf8"),
    );
    const ids = shortIds(elements.map((element) => element.id));
    const passages = elements.map(
      ({ text, shown, columns, opening, isHeading, page: { pageIndex } }, index) => ({
        text: shown ?? text,
        columns,
        opening,
        isHeading,
        pageIndex,
        target: (name: string) => blockTarget(name, pageIndex, ids[index]!),
      }),
    );
    return readDocument({ pageCount, pagesWithoutText, outline }, passages);
  }
}

const SAVED_MEANWHILE = "it is being saved again and again; try again in a moment";

/** Passing troubles of the store, by their code, worded to complete a sentence about the document. */
const STORE_TROUBLES: Partial<Record<string, string>> = {
  stale_handle: SAVED_MEANWHILE,
  divergence: SAVED_MEANWHILE,
  busy: "another task is working on it; try again in a moment",
};

/** A system error's own message has the path in it, so no two documents would share their reason. */
function explainFailure(error: unknown): never {
  const { errno } = Object(error) as NodeJS.ErrnoException;
  const reason =
    error instanceof DocBundleError
      ? STORE_TROUBLES[error.code]
      : errno !== undefined && getSystemErrorMessage(errno);
  throw reason ? new Error(reason, { cause: error }) : error;
}

/** Whether reading the document again would end the same way, and hold up the others. */
function isFinal(error: unknown): boolean {
  if (error instanceof WorkError) return error.reason !== undefined;
  return error instanceof LimitError || error instanceof RenditionExtractionError;
}

interface KnownDocument {
  /** The state of the file that was read, and the day. */
  version: string;
  document: Promise<ReadDocument>;
  /** 0 until it has been read. */
  length: number;
}

function blockReader(readers: DocumentReaders, version: string): RenditionProvider {
  return {
    id: "local",
    version,
    supports: (from, to) => from === "pdf" && to === "irlite",
    convert: async (bytes) => ({
      bytes: await indexPdf(readers, bytes),
      converter: "local:pdf-blocks",
    }),
    carryOver: withEarlierBlocks,
  };
}
