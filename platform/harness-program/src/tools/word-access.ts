import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { AuthoringDocument } from "@kyr/authoring/document.ts";
import type { AuthoringEngine } from "@kyr/authoring/engine.ts";
import type { OpenDocuments } from "../app/open-documents.ts";
import type { FoundFile, JobFiles } from "../documents/job-files.ts";
import { type DocumentLibrary, readingOf } from "../documents/library.ts";

/** Works on a document that the agent calls `name`, and returns a description of the outcome. */
type Work = (document: AuthoringDocument, name: string) => Promise<string>;

/** Opens the Word documents that the tools name, within what the job may read and change. */
export class WordAccess {
  readonly #files: JobFiles;
  readonly #engine: AuthoringEngine;
  readonly #openDocuments: OpenDocuments;
  readonly #library: DocumentLibrary;

  constructor(
    files: JobFiles,
    engine: AuthoringEngine,
    openDocuments: OpenDocuments,
    library: DocumentLibrary,
  ) {
    this.#files = files;
    this.#engine = engine;
    this.#openDocuments = openDocuments;
    this.#library = library;
  }

  /** Runs work on a copy of the document as the person sees it now. */
  async read(path: string, work: Work): Promise<string> {
    const file = requireWord(await this.#files.toRead(path));
    return work(await this.#engine.surface.open(file.path, { detached: true }), file.name);
  }

  /** Runs work that changes the document, in the open editor or on disk, and saves it. */
  async change(path: string, work: Work): Promise<string> {
    await this.#files.toRead(path);
    const file = requireWord(await this.#files.toWrite(path));
    const document = await this.#engine.surface.open(file.path);
    const outcome = await work(document, file.name);
    return `${outcome}\n${await this.#save(document, file)}`;
  }

  /** Writes a new document with the blocks of this Markdown. */
  async create(path: string, markdown: string): Promise<string> {
    const file = requireWord(await this.#files.toWrite(path));
    const document = await this.#engine.surface.create(file.path, markdown);
    return this.#save(document, file);
  }

  async #save(document: AuthoringDocument, file: FoundFile): Promise<string> {
    if (document.servedBy === "editor") {
      // The change stands in the editor now, so a failed save must not read as a failed change.
      try {
        await this.#openDocuments.save(file.path);
      } catch (error) {
        return `The change is in the open editor, but ${file.name} is not saved: ${describeError(error)}`;
      }
    } else if (!(await document.save()).written) {
      return `${file.name} is unchanged.`;
    }
    // Indexed anew, so that the changed blocks can be cited.
    await this.#library.read(file).catch((error) => {
      console.error(`A saved document could not be indexed: ${describeError(error)}`);
    });
    return `${file.name} is saved.`;
  }
}

function requireWord(file: FoundFile): FoundFile {
  if (readingOf(file.path) === "word") return file;
  throw new Error(`${file.name} is no Word document. Text files are changed with edit and write.`);
}
