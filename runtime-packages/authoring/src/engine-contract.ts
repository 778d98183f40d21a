// What this package relies on in the authoring engine, which it loads at run time.
import type { Draft } from "@kyr/docx-model/draft.ts";

/** What a document can be exported as. */
export type ExportFormat = "docx" | "rtf" | "odt" | "markdown" | "pdf";

/** With `review`, every change of a transaction is tracked under that author. */
export interface TransactionOptions {
  review: { author: string };
}

/** Who is editing. */
export interface Participant {
  author: string;
}

/** A document that the engine holds. */
export interface EngineDocument {
  transaction<Result>(
    callback: (context: { draft: Draft }) => Promise<{ commit: boolean; result: Result }>,
    options?: TransactionOptions,
  ): Promise<Result>;
  getParticipant(): Participant;
  setParticipant(participant: Participant): void;
  saveDocument(): Promise<unknown>;
  /** Without its pictures, a document is much smaller. */
  saveDocumentJSONString(options?: { withoutPictures?: boolean }): Promise<string>;
  export(options: { format: ExportFormat }): Promise<Uint8Array>;
}

/** Opens and creates the engine's documents. */
export interface EngineSystem {
  import(bytes: Uint8Array, options: { fileName: string }): Promise<EngineDocument>;
  createDocumentFromPlaintext(text: string): Promise<EngineDocument>;
  /** `model` is what a document's `saveDocument` returned. */
  loadDocument(model: unknown): Promise<EngineDocument>;
  destroy(): void | Promise<void>;
}

/** What a system is created with. `assets.base` is a local folder. */
export interface EngineOptions {
  appName?: string;
  assets?: { base: string };
}

/** The engine's entry module. */
export interface EngineModule {
  createInkwrightSystem(options: EngineOptions): Promise<EngineSystem>;
}
