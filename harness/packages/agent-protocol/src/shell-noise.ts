/**
 * Takes the desktop shell's own noise out of what a harness process writes to standard error, so
 * that the end of it tells why the process failed.
 */

/** One or more ASCII digits. */
const DIGITS = Symbol("digits");

type Token = string | typeof DIGITS;

/** How the known noise lines begin. */
export const NOTICES: readonly (readonly Token[])[] = [
  [
    "[",
    DIGITS,
    "/",
    DIGITS,
    ".",
    DIGITS,
    ":ERROR:platform/shell/common/mac/codesign_util.cc:",
    DIGITS,
    "] ",
  ],
  ["ERROR: failed to copy trust settings of system certificate"],
];

const PATTERNS = NOTICES.map(
  (tokens) =>
    new RegExp(
      `^${tokens.map((token) => (token === DIGITS ? "[0-9]+" : RegExp.escape(token))).join("")}`,
    ),
);

/** The most characters that are held back while they could still turn out to be noise. */
const MAX_HELD = 128;

/** Whether `text` could be the beginning of a line that starts with these tokens. */
export function couldBecome(tokens: readonly Token[], text: string): boolean {
  let position = 0;
  for (const token of tokens) {
    if (position === text.length) return true;
    if (token === DIGITS) {
      const start = position;
      while (isDigit(text.charCodeAt(position))) position++;
      if (position === start) return false;
    } else {
      const piece = text.slice(position, position + token.length);
      if (!token.startsWith(piece)) return false;
      position += piece.length;
    }
  }
  return position === text.length;
}

function isDigit(code: number): boolean {
  return code >= 48 && code <= 57;
}

/** Whether `text` is short enough to be held back and could become a noise line. */
function couldBecomeNotice(text: string): boolean {
  return text.length <= MAX_HELD && NOTICES.some((tokens) => couldBecome(tokens, text));
}

const LINE_FEED = 10;

/**
 * Emits, in order, everything that is not part of a noise line. Text chunks are filtered; raw bytes
 * pass unchanged. `flush` emits what was held back.
 */
export function shellNoiseFilter(emit: (piece: string | Uint8Array) => void) {
  let held = "";
  let atLineStart = true;
  let dropping = false;

  function flush() {
    if (held !== "") emit(held);
    held = "";
  }

  /** Handles the beginning of a line; returns whether the rest of the chunk is held back. */
  function begin(rest: string): boolean {
    const head = held + rest;
    if (PATTERNS.some((pattern) => pattern.test(head))) {
      held = "";
      dropping = true;
    } else if (couldBecomeNotice(head)) {
      held = head;
      return true;
    } else {
      flush();
      atLineStart = false;
    }
    return false;
  }

  function outputText(chunk: string) {
    let position = 0;
    while (position < chunk.length) {
      if (atLineStart && !dropping && begin(chunk.slice(position, position + MAX_HELD + 1))) return;
      const lineFeed = chunk.indexOf("\n", position);
      const end = lineFeed < 0 ? chunk.length : lineFeed + 1;
      if (!dropping) emit(chunk.slice(position, end));
      if (lineFeed < 0) return;
      position = end;
      dropping = false;
      atLineStart = true;
    }
  }

  function output(chunk: string | Uint8Array) {
    if (typeof chunk === "string") return outputText(chunk);
    flush();
    if (chunk.length > 0) atLineStart = chunk.at(-1) === LINE_FEED;
    emit(chunk);
  }

  return { output, flush };
}
