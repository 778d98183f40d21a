/** Begins each line that the assistant wrote or its tools gave. */
export const QUOTED = "> ";

/** Marks each line of a text, so that a document can't speak for the person, nor who repeats it. */
export function quoted(text: string): string {
  return text.replace(/^/gm, QUOTED);
}
