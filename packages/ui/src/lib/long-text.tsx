/** In characters. */
const PIECE_LENGTH = 10_000;

/** Plain text of any length, in a block of its own. The browser lays out only the pieces in sight. */
export function LongText({ text }: { readonly text: string }) {
  if (text.length <= PIECE_LENGTH) return text;
  return piecesOf(text).map((piece, index) => (
    <span
      // biome-ignore lint/suspicious/noArrayIndexKey: a piece is known by its place alone
      key={index}
      className="block [contain-intrinsic-block-size:auto_75rem] [content-visibility:auto]"
    >
      {piece}
    </span>
  ));
}

/** Each piece ends with a line, or else with a word, where there is one. */
function piecesOf(text: string): string[] {
  const pieces: string[] = [];
  for (let start = 0; start < text.length; start += pieces.at(-1)!.length) {
    const piece = text.slice(start, start + PIECE_LENGTH);
    const isLast = start + PIECE_LENGTH >= text.length;
    const end = isLast ? 0 : piece.lastIndexOf("\n") + 1 || piece.lastIndexOf(" ") + 1;
    pieces.push(end > 0 ? piece.slice(0, end) : piece);
  }
  return pieces;
}
