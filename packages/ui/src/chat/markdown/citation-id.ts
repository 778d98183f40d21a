/**
 * The id by which the chat, the desk and the viewers recognise one citation. `offset` is where its
 * link starts in the part's repaired source (`sourceOf`), not in its raw text.
 */
export function citationIdOf(messageId: string, partIndex: number, offset: number): string {
  return JSON.stringify([messageId, partIndex, offset]);
}
