import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";

/** Text documents, which may be of any size and come from any program. */

const PIECE_BYTES = 1024 * 1024;

/** The bytes that a file has now, piece by piece. One that is being written might never end. */
export async function* bytesOf(path: string): AsyncGenerator<Uint8Array> {
  const { size } = await stat(path);
  // The kernel gives its files no size.
  const range = size > 0 ? { end: size - 1 } : {};
  yield* createReadStream(path, { highWaterMark: PIECE_BYTES, ...range });
}

/**
 * Decodes the bytes chunk by chunk, with a line feed for every line end, so that lines are counted as
 * the viewer counts them. Throws when the bytes are not text.
 */
export async function* decodedText(
  pieces: AsyncIterable<Uint8Array> | Iterable<Uint8Array>,
): AsyncGenerator<string> {
  let decoder: TextDecoder | undefined;
  // A carriage return at the end of a chunk, which may belong to the line feed that follows.
  let held = "";
  for await (const piece of pieces) {
    decoder ??= new TextDecoder(encodingOf(piece));
    const text = held + decoder.decode(piece, { stream: true });
    if (text.includes("\0")) throw new Error("it is no text file");
    held = text.endsWith("\r") ? "\r" : "";
    yield withLineFeeds(text.slice(0, text.length - held.length));
  }
  yield withLineFeeds(held + (decoder?.decode() ?? ""));
}

function withLineFeeds(text: string): string {
  return text.replace(/\r\n?/g, "\n");
}

function encodingOf(start: Uint8Array): string {
  const mark = Buffer.from(start.subarray(0, 2)).toString("hex");
  if (mark === "fffe") return "utf-16le";
  if (mark === "feff") return "utf-16be";
  return textIn(start, "utf-8") !== undefined || isDamagedUtf8(start)
    ? "utf-8"
    : oldEncodingOf(start);
}

/**
 * Whether most characters beyond ASCII are whole in UTF-8. A log that is cut to size can begin in the
 * middle of one, and a table can have a row from elsewhere.
 */
function isDamagedUtf8(start: Uint8Array): boolean {
  const characters = new TextDecoder().decode(start).replace(/\p{ASCII}+/gu, "");
  return characters.replaceAll("\ufffd", "").length > characters.length / 2;
}

const SMALL_CYRILLIC = /[а-яё]{3,}/g;
const KANA = /[ぁ-んァ-ヶー]{2,}/g;

/** Encodings from before Unicode, each with the runs of letters that a text in it is full of. */
const OLD_ENCODINGS: [encoding: string, letters: RegExp][] = [
  ["windows-1251", SMALL_CYRILLIC],
  ["koi8-r", SMALL_CYRILLIC],
  ["ibm866", SMALL_CYRILLIC],
  ["shift_jis", KANA],
  ["euc-jp", KANA],
];

/** How much of a text beyond ASCII such runs make up, at least. */
const MIN_SHARE = 0.2;

/**
 * The fallback is Western European, in the form that Windows uses. Its non-breaking spaces and rules are
 * letters elsewhere, but come in rows of the same one, so repeated characters don't count.
 */
function oldEncodingOf(start: Uint8Array): string {
  let best = { encoding: "windows-1252", share: MIN_SHARE };
  for (const [encoding, letters] of OLD_ENCODINGS) {
    const text = textIn(start, encoding)?.replace(/\p{ASCII}+|(.)\1+/gu, " ") ?? "";
    const found = text.match(letters)?.join("").length ?? 0;
    const share = found / text.length;
    if (share > best.share) best = { encoding, share };
  }
  return best.encoding;
}

/** The text of these first bytes; undefined when they are in another encoding. */
function textIn(start: Uint8Array, encoding: string): string | undefined {
  try {
    return new TextDecoder(encoding, { fatal: true }).decode(start, { stream: true });
  } catch {
    return undefined;
  }
}

/**
 * Reads a range of lines, 1-based and inclusive, and counts all lines. The first `offset`
 * characters of the first line are skipped. After `room` characters, further lines are only
 * counted.
 */
export async function linesOfText(
  text: AsyncIterable<string>,
  { from, to, offset, room }: Record<"from" | "to" | "offset" | "room", number>,
): Promise<{ lines: string[]; count: number }> {
  const lines: string[] = [];
  let number = 1;
  let left = room;
  let toSkip = offset;
  let isEmpty = true;
  const add = (piece: string, start: number, end: number) => {
    if (number < from || number > to || left < 0) return;
    const skipped = number === from ? Math.min(toSkip, end - start) : 0;
    toSkip -= skipped;
    const part = piece.slice(start + skipped, Math.min(end, start + skipped + room));
    lines[number - from] = (lines[number - from] ?? "") + part;
    left -= part.length + 1;
  };
  for await (const piece of text) {
    let start = 0;
    for (let end = piece.indexOf("\n"); end >= 0; end = piece.indexOf("\n", start)) {
      add(piece, start, end);
      number++;
      start = end + 1;
    }
    add(piece, start, piece.length);
    if (piece) isEmpty = start === piece.length;
  }
  // A trailing line feed does not start another line.
  const count = isEmpty && number > 1 ? number - 1 : number;
  const wanted = lines.slice(0, Math.max(0, count - from + 1));
  return { lines: wanted, count };
}
