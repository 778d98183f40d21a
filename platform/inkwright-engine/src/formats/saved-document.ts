import { blocksOf } from "../model/blocks.ts";
import { bodyOf } from "../model/parts.ts";
import {
  computedBytes,
  type PackageState,
  readPackage,
  withoutPictures,
} from "../package/package.ts";
import { cached } from "../xml/tree.ts";
import { checkedDocument } from "./docx.ts";
import type { ExportFormat, Imported } from "./formats.ts";

/** A document as plain data, which `loadDocument` turns back into the same document. */
export interface SavedDocument {
  type: string;
  version: number;
  /** A skeleton of the body: the type of each block. */
  container: { document: { body: { elements: { type: "paragraph" | "table" }[] } } };
  /** The format that the document was imported from, if writing it again would lose something. */
  lossyFormat: ExportFormat | null;
  /** The DOCX package in Base64. */
  package: string;
}

/** A name only; nothing is ever fetched from it. */
const TYPE = "https://schemas.inkwright.example/inkwright/persistence/document";
const VERSION = 1;

const base64Of = cached((state: PackageState) => computedBytes(state).toBase64());

/** What a saved document may leave out. */
export interface SavingOptions {
  /** Many times smaller, for readers of the text. */
  withoutPictures?: boolean;
}

/** The saved form of a document. Equal states give equal JSON. */
export function savedFormOf(
  { state, lossyFormat }: Imported,
  options: SavingOptions = {},
): SavedDocument {
  const elements = blocksOf(bodyOf(state)).map(
    ({ name }) => ({ type: name === "w:p" ? "paragraph" : "table" }) as const,
  );
  return {
    type: TYPE,
    version: VERSION,
    container: { document: { body: { elements } } },
    lossyFormat,
    package: base64Of(options.withoutPictures ? withoutPictures(state) : state),
  };
}

/** Whether a value claims to be a saved document. */
export function isSavedDocument(value: unknown): value is Partial<SavedDocument> {
  const type = (value as Partial<SavedDocument> | null)?.type;
  return typeof type === "string" && type.toLowerCase().includes("/inkwright/persistence/");
}

/** Reads a saved document. Throws the reason why it can't. */
export function readSavedForm(saved: unknown): Imported {
  if (!isSavedDocument(saved) || saved.version !== VERSION || typeof saved.package !== "string") {
    throw new Error("it is not a document that this version of the engine has saved");
  }
  const state = checkedDocument(readPackage(Uint8Array.fromBase64(saved.package)));
  return { state, lossyFormat: saved.lossyFormat ?? null };
}
