// Which sources the engine may open, and in which format a file is saved back.
import { isPdf } from "@kyr/docbundle/pdf-revisions.ts";
import type { ExportFormat } from "./engine-contract.ts";
import { DocJsonImportError, PdfImportError, UnsupportedSourceError } from "./errors.ts";

/** What is to be opened. A document that comes from the open editor has no bytes. */
export interface DocumentSource {
  fileName: string;
  bytes?: Uint8Array;
}

/** The formats in which a document can be written over its file. */
export type SaveFormat = Exclude<ExportFormat, "pdf">;

const SAVE_FORMATS = new Map<string | undefined, SaveFormat>([
  ["docx", "docx"],
  ["rtf", "rtf"],
  ["odt", "odt"],
  ["md", "markdown"],
  ["markdown", "markdown"],
]);

const OPEN_ONLY = new Map<string | undefined, string>([
  ["docm", "the engine writes it as a plain DOCX, which would drop its macros"],
  ["dotx", "the engine writes it as a plain DOCX, which would stop it being a template"],
]);

const DOCJSON_EXTENSIONS = ["docjson", "json"];
const ENVELOPE_TYPE = /^https:\/\/[^/]+\/inkwright\/persistence\//i;
const UTF8_BOM = [0xef, 0xbb, 0xbf];
const JSON_WHITE_SPACE = [0x20, 0x09, 0x0a, 0x0d];
const OPENING_BRACE = 0x7b;

/** Returns the source, or throws when it is a PDF or a content model that the engine would misread. */
export function openDocument(source: DocumentSource): DocumentSource {
  const { fileName, bytes } = source;
  if (hasPdfExtension(fileName)) throw new PdfImportError(`"${fileName}" has a .pdf extension`);
  if (!bytes) return source;
  if (isPdf(bytes)) {
    throw new PdfImportError(
      `"${fileName}" starts with the PDF magic bytes ("%PDF-") though its name says otherwise`,
    );
  }
  const envelope = docJsonEnvelope(bytes);
  if (envelope === "absent") throw new DocJsonImportError(fileName, "no-envelope");
  const extension = extensionOf(fileName);
  if (envelope === "present" && extension && !DOCJSON_EXTENSIONS.includes(extension)) {
    throw new DocJsonImportError(fileName, "misnamed");
  }
  return source;
}

/** The format in which a file of this name is saved. Throws when it has none. */
export function saveFormatFor(fileName: string): SaveFormat {
  const extension = extensionOf(fileName);
  const format = SAVE_FORMATS.get(extension);
  if (!format) throw new UnsupportedSourceError(fileName, OPEN_ONLY.get(extension));
  return format;
}

/**
 * The extension as the engine reads it to pick an importer. Unlike elsewhere in the app, ".env" has
 * the extension "env".
 */
function extensionOf(fileName: string): string | undefined {
  return /\.([^./\\]+)$/.exec(fileName)?.[1]?.toLowerCase();
}

function hasPdfExtension(fileName: string): boolean {
  return extensionOf(fileName) === "pdf";
}

function startsWith(bytes: Uint8Array, start: readonly number[]): boolean {
  return start.every((byte, index) => bytes[index] === byte);
}

interface ContentModel {
  type?: unknown;
  version?: unknown;
  container?: Pick<ContentModel, "document">;
  document?: { body?: { elements?: unknown } };
  fragment?: { content?: unknown };
}

/** Whether a content model has its persistence envelope; nothing for bytes that are no content model. */
function docJsonEnvelope(bytes: Uint8Array): "present" | "absent" | undefined {
  const content = startsWith(bytes, UTF8_BOM) ? bytes.subarray(UTF8_BOM.length) : bytes;
  if (content.find((byte) => !JSON_WHITE_SPACE.includes(byte)) !== OPENING_BRACE) return undefined;
  let model: ContentModel;
  try {
    model = JSON.parse(new TextDecoder().decode(bytes));
  } catch {
    return undefined;
  }
  if (!hasBlockList(model)) return undefined;
  const hasType = typeof model.type === "string" && ENVELOPE_TYPE.test(model.type);
  return hasType && Number.isFinite(model.version) ? "present" : "absent";
}

function hasBlockList({ container, document, fragment }: ContentModel): boolean {
  const lists = [container?.document?.body?.elements, document?.body?.elements, fragment?.content];
  return lists.some(Array.isArray);
}
