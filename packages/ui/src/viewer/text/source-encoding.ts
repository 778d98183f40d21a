import { createSaveWatermark, type LiveOps } from "../shared/viewer-handle.ts";

/** The UTF-8 byte-order mark. */
const BOM = Uint8Array.of(0xef, 0xbb, 0xbf);

/** The line ending of a text without any line break. */
export const DEFAULT_NEWLINE = "\n";

/** What a save must write back as the file had it. */
export interface SourceEncoding {
  readonly bom: boolean;
  /** The most frequent line ending. */
  readonly newline: "\n" | "\r\n" | "\r";
  /** The file uses more than one kind of line ending. */
  readonly mixed: boolean;
}

/** A file as the editor holds it: without its byte-order mark, every line ending in LF. */
export interface DecodedSource {
  readonly text: string;
  readonly encoding: SourceEncoding;
}

/** The bytes are not well-formed UTF-8. */
export class NotUtf8Error extends Error {
  override name = "NotUtf8Error";

  constructor(cause: unknown) {
    super(
      "this file is not valid UTF-8, so it cannot be edited here without corrupting bytes it cannot represent",
      { cause },
    );
  }
}

/** Whether the bytes begin with the UTF-8 byte-order mark. */
function startsWithBom(bytes: Uint8Array): boolean {
  return BOM.every((byte, index) => bytes[index] === byte);
}

function withoutBom(bytes: Uint8Array): Uint8Array {
  return startsWithBom(bytes) ? bytes.subarray(BOM.length) : bytes;
}

/** Decodes a file strictly. Throws `NotUtf8Error` for any ill-formed sequence. */
export function decodeSource(bytes: Uint8Array): DecodedSource {
  let raw: string;
  try {
    raw = new TextDecoder("utf-8", { fatal: true }).decode(withoutBom(bytes));
  } catch (cause) {
    throw new NotUtf8Error(cause);
  }
  return { text: withLineFeeds(raw), encoding: { bom: startsWithBom(bytes), ...newlinesOf(raw) } };
}

function newlinesOf(text: string): Pick<SourceEncoding, "newline" | "mixed"> {
  const crlf = countOf("\r\n", text);
  const styles = [
    { newline: "\n", count: countOf("\n", text) - crlf },
    { newline: "\r\n", count: crlf },
    { newline: "\r", count: countOf("\r", text) - crlf },
  ] as const;
  // The sort is stable, so a tie goes to the earlier style.
  const used = styles.filter(({ count }) => count > 0).sort((a, b) => b.count - a.count);
  return { newline: used[0]?.newline ?? DEFAULT_NEWLINE, mixed: used.length > 1 };
}

function countOf(part: string, text: string): number {
  let count = 0;
  for (let at = text.indexOf(part); at >= 0; at = text.indexOf(part, at + 1)) count++;
  return count;
}

function withLineFeeds(text: string): string {
  return text.replace(/\r\n?/g, "\n");
}

/** Encodes the editor's text with the file's line ending and byte-order mark. */
export function encodeSource(text: string, { bom, newline }: SourceEncoding): Uint8Array {
  const lines = newline === "\n" ? text : text.replaceAll("\n", newline);
  return new TextEncoder().encode(bom ? `\uFEFF${lines}` : lines);
}

/**
 * Decodes any bytes for showing them; each ill-formed sequence becomes U+FFFD. UTF-16, which programs on Windows
 * write, is told by its mark. As UTF-8 it would have more lines than the agent cites.
 */
export function decodeForDisplay(bytes: Uint8Array): string {
  const [first, second] = bytes;
  const isLittleEndian = first === 0xff && second === 0xfe;
  const isBigEndian = first === 0xfe && second === 0xff;
  const encoding = isLittleEndian ? "utf-16le" : isBigEndian ? "utf-16be" : "utf-8";
  return withLineFeeds(new TextDecoder(encoding).decode(withoutBom(bytes)));
}

/** What the live operations of a text document read from its editor. */
export interface TextLiveSource {
  /** The file's current bytes, read without recording a new mount. */
  readOriginal(): Promise<Uint8Array>;
  encoding(): SourceEncoding;
  currentText(): string;
  /** The person's edits since the mount. */
  changeCount(): number;
}

/** The live operations of a text document. Until it is edited, it exports the file's own bytes. */
export function createTextLiveOps(source: TextLiveSource): LiveOps {
  const { issue, ...watermark } = createSaveWatermark("text document", () => source.changeCount());
  let isFromFile = true;
  return {
    isDirty: watermark.isDirty,
    markSaved: watermark.markSaved,
    noteUnsaved() {
      isFromFile = false;
      watermark.noteUnsaved();
    },
    async readBytes() {
      const at = source.changeCount();
      const text = source.currentText();
      const bytes =
        at === 0 && isFromFile
          ? await source.readOriginal()
          : encodeSource(text, source.encoding());
      return { bytes, version: issue(at), ...(text.trim() === "" && { isEmpty: true }) };
    },
  };
}
