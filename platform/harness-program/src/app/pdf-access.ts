import { readFile } from "node:fs/promises";
import { isAbsolute } from "node:path";
import type { LiveDocumentRecord } from "@kyr/agent-protocol/live-document.ts";
import type { JsonValue } from "@kyr/agent-protocol/wire.ts";
import { sha256Hex } from "@kyr/docbundle/renditions.ts";
import type { Stoppable } from "@kyr/node-kit/until-aborted.ts";
import type { ScriptOperations } from "@kyr/pagewell-viewer/edits/script-operations.ts";
import type { FoundFile } from "../documents/folder-walk.ts";
import { type PdfCall, withPdfEditor } from "../documents/pdf-editor-thread.ts";
import { writeAtRealPath } from "../documents/real-path-write.ts";
import { HostUnreachableError, type LiveHost } from "./live-host.ts";
import type { OpenDocuments } from "./open-documents.ts";

/** Work on a PDF through its script operations. */
export type PdfWork<T> = (call: PdfCall<ScriptOperations>) => Promise<T>;

/** The result of a change, with the PDF's version afterwards if the app has counted it. */
export interface Changed<T> {
  result: T;
  version?: number | undefined;
}

/** Runs one script operation in an open viewer. */
const CALL_IN_VIEWER = "({ instance }, { name, values }) => instance[name](...values)";

/** The names of operations that change nothing. */
const READING = /^(find|get|list)/;

/** Runs the same operations on a PDF whether it is open on screen or only a file. */
export class PdfAccess {
  readonly #host: LiveHost | undefined;
  readonly #openDocuments: OpenDocuments;

  constructor(host: LiveHost | undefined, openDocuments: OpenDocuments) {
    this.#host = host;
    this.#openDocuments = openDocuments;
  }

  /** Reads the PDF as the person sees it, with their unsaved edits. */
  async read<T>(file: FoundFile, signal: AbortSignal, work: PdfWork<T>): Promise<T> {
    const open = await this.#openDocuments.find(file.path);
    if (open) return work(this.#callerIn(open));
    return withPdfEditor(await readFile(file.path), signal, work);
  }

  /** Makes the changes and saves them as one new version. */
  async change<T>(file: FoundFile, stoppable: Stoppable, work: PdfWork<T>): Promise<Changed<T>> {
    const { signal, beginChange } = stoppable;
    const held = await this.#askHost(file);
    if (held && "record" in held) return this.#changeInViewer(held.record, beginChange, work);
    if (!held) return changeOnDisk(file, stoppable, work);
    const { path, hash, bytes } = held.snapshot;
    const { result, edited } = await edit(Uint8Array.from(bytes), signal, work);
    beginChange();
    const saved = await this.#host!.callAsJob("pdfSave", { path, hash, bytes: edited });
    return { result, version: saved.version };
  }

  /** The app hands out only the files of the job's folder; others it may merely hold open. */
  async #askHost(file: FoundFile) {
    if (isAbsolute(file.name)) {
      const record = await this.#openDocuments.find(file.path);
      return record && { record };
    }
    return this.#host?.callAsJob("pdfSnapshot", { path: file.name }).catch((error) => {
      if (error instanceof HostUnreachableError) return null;
      throw error;
    });
  }

  async #changeInViewer<T>(
    open: LiveDocumentRecord,
    beginChange: () => void,
    work: PdfWork<T>,
  ): Promise<Changed<T>> {
    const result = await work(this.#callerIn(open, beginChange));
    const { version } = await this.#openDocuments.saveChange(open.docPath, open.sessionId);
    return { result, version };
  }

  #callerIn({ sessionId }: LiveDocumentRecord, beginChange = () => {}): PdfCall<ScriptOperations> {
    const evaluate = (name: string, values: unknown[] = []) => {
      const arg = { name, values } as JsonValue;
      return this.#host!.call("evaluate", { sessionId, source: CALL_IN_VIEWER, arg });
    };
    return async (name, ...values) => {
      if (!READING.test(name)) {
        // Awaited before the change begins, so that the agent can be stopped meanwhile.
        await evaluate("untilPause");
        beginChange();
      }
      return (await evaluate(name, values)) as never;
    };
  }
}

async function changeOnDisk<T>(
  file: FoundFile,
  { signal, beginChange }: Stoppable,
  work: PdfWork<T>,
) {
  const bytes = await readFile(file.path);
  const digest = sha256Hex(bytes);
  const { result, edited } = await edit(bytes, signal, work);
  beginChange();
  await writeAtRealPath(file.path, edited, digest);
  return { result };
}

function edit<T>(bytes: Uint8Array, signal: AbortSignal, work: PdfWork<T>) {
  return withPdfEditor(bytes, signal, async (call) => ({
    result: await work(call),
    edited: await call("export"),
  }));
}
