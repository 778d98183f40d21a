import { hash } from "node:crypto";
import { isPdf } from "./pdf-revisions.ts";

/** The formats that a bundle can hold, each with the extension of its file. */
export const EXTENSIONS = {
  pdf: "pdf",
  docx: "docx",
  xlsx: "xlsx",
  pptx: "pptx",
  jpeg: "jpg",
  png: "png",
  md: "md",
  irlite: "json",
  doclang: "xml",
  bin: "bin",
} as const;

export type RenditionFormat = keyof typeof EXTENSIONS;

/** What a rendition is made with: plain JSON values. */
export type RenditionSettings = Readonly<Record<string, unknown>>;

/**
 * Versions of the formats whose content is this system's own. A version is part of the rendition's
 * id, so raising it makes every rendition of that format again.
 */
const RENDITION_SCHEMA_VERSION: Partial<Record<RenditionFormat, number>> = { irlite: 3 };

export const EXTRACT_KEY_PATTERN = /^[A-Za-z0-9._-]+$/;

/** One file of a bundle that holds the document, as it is or converted. */
export interface RenditionState {
  readonly id: string;
  readonly format: RenditionFormat;
  readonly role: "original" | "derived";
  /** Relative to the bundle folder, with forward slashes. */
  readonly path: string;
  /** Lowercase SHA-256 hex of the file. */
  readonly hash: string;
  /** In bytes. */
  readonly size: number;
  /** What a derived rendition was made from; an original has none. */
  readonly derivedFrom?: RenditionOrigin;
}

export interface RenditionOrigin {
  readonly rendition: string;
  /** The hash that the source had then. Once it differs, the derived rendition is out of date. */
  readonly sourceHash: string;
  /** `<provider id>:<method>` */
  readonly converter: string;
  readonly providerVersion?: string;
  readonly settings?: RenditionSettings;
  /** When it goes out of date though its source stays the same, in milliseconds since 1970. */
  readonly expires?: number;
}

export interface Conversion {
  bytes: Uint8Array;
  /** `<provider id>:<method>` */
  converter: string;
  settings?: RenditionSettings;
  /** For content that depends on the date; see `RenditionOrigin`. */
  expires?: number;
}

/** Converts documents from one format to another. */
export interface RenditionProvider {
  readonly id: string;
  readonly version?: string;
  supports(from: RenditionFormat, to: RenditionFormat): boolean;
  /** Throws with `RenditionExtractionError` when this document can never yield that rendition. */
  convert(
    bytes: Uint8Array,
    from: RenditionFormat,
    to: RenditionFormat,
    settings: RenditionSettings,
  ): Promise<Conversion>;
  /**
   * Called when a conversion takes the place of an earlier one, of the same bytes or of what the document was
   * before. Returns what to store: the new one, with whatever others may still refer to in the earlier one.
   */
  carryOver?(earlier: Uint8Array, next: Uint8Array, isOfSameBytes: boolean): Uint8Array;
}

/** The first provider that converts between the two formats. */
export function routeProvider(
  providers: readonly RenditionProvider[],
  from: RenditionFormat,
  to: RenditionFormat,
): RenditionProvider | undefined {
  return providers.find((provider) => provider.supports(from, to));
}

/**
 * Whether a derived rendition is still up to date. Without a provider (nothing here converts the
 * source) only the source is compared; with one, the rendition must also come from that provider's
 * current version, and not have expired.
 */
export function isRenditionFresh(
  existing: RenditionState,
  renditions: Readonly<Record<string, RenditionState>>,
  provider?: RenditionProvider,
): boolean {
  const origin = existing.derivedFrom;
  if (!origin || memberOf(renditions, origin.rendition)?.hash !== origin.sourceHash) return false;
  if (!provider) return true;
  if (origin.expires !== undefined && origin.expires <= Date.now()) return false;
  return (
    origin.converter.startsWith(`${provider.id}:`) && origin.providerVersion === provider.version
  );
}

/** The id of a rendition: its format, and a digest of whatever else shapes its content. */
export function computeRenditionId(format: RenditionFormat, settings?: RenditionSettings): string {
  const version = RENDITION_SCHEMA_VERSION[format];
  if (!settings && version === undefined) return format;
  const payload = version === undefined ? settings : { ...settings, __schemaVersion: version };
  return `${format}@${sha256Hex(canonicalJson(payload)).slice(0, 8)}`;
}

/** JSON text that depends on the value alone: compact, the keys of every object in order. */
export function canonicalJson(value: unknown): string {
  return writeCanonical(JSON.parse(JSON.stringify(value)));
}

function writeCanonical(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(writeCanonical).join()}]`;
  if (typeof value === "object" && value !== null) {
    const members = sortKeys(value).map(
      ([key, member]) => `${JSON.stringify(key)}:${writeCanonical(member)}`,
    );
    return `{${members.join()}}`;
  }
  // JSON.stringify writes large whole numbers with an exponent.
  if (Number.isInteger(value)) return BigInt(value as number).toString();
  return JSON.stringify(value);
}

/**
 * The members of an object, ordered by the UTF-16 code units of their keys. They are a list because
 * an object puts keys such as "10" in an order of its own.
 */
function sortKeys(value: object): [key: string, member: unknown][] {
  return Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1));
}

/** Detects a document's format from its first bytes; "bin" when they match none. */
export function sniffFormat(bytes: Uint8Array): RenditionFormat {
  if (isPdf(bytes)) return "pdf";
  const start = Buffer.from(bytes.buffer, bytes.byteOffset, Math.min(bytes.byteLength, 4096));
  const signature = SIGNATURES.find(({ magic }) => start.indexOf(magic, 0, "latin1") === 0);
  if (!signature) return "bin";
  if (signature.format !== "zip") return signature.format;
  return ZIP_FOLDERS.find(({ folder }) => start.includes(folder, 0, "latin1"))?.format ?? "bin";
}

/** The format that the first bytes show; undefined for those of some Word files, and of no document. */
export function detectedFormat(bytes: Uint8Array): RenditionFormat | undefined {
  const format = sniffFormat(bytes);
  return format === "bin" ? undefined : format;
}

const SIGNATURES = [
  { magic: "\x89PNG\r\n\x1a\n", format: "png" },
  { magic: "\xff\xd8\xff", format: "jpeg" },
  { magic: "PK\x03\x04", format: "zip" },
] as const;

/** The folder that identifies each kind of office document, in order of precedence. */
const ZIP_FOLDERS = [
  { folder: "word/", format: "docx" },
  { folder: "xl/", format: "xlsx" },
  { folder: "ppt/", format: "pptx" },
] as const;

/** Lowercase SHA-256 hex of bytes, or of a text's UTF-8. */
export function sha256Hex(bytes: Uint8Array | string): string {
  return hash("sha256", bytes);
}

/**
 * Looks up an own member of a record with untrusted keys, so that "constructor" is treated like any
 * other key.
 */
export function memberOf<T>(
  record: Readonly<Record<string, T>> | undefined,
  key: string,
): T | undefined {
  return record && Object.hasOwn(record, key) ? record[key] : undefined;
}
