// The engine's ranges name a live paragraph, which has no identity that could be compared. An
// invisible tag at the start of each walked paragraph tells which one it is.
import type { Container, DraftParagraph } from "./draft.ts";

const TAG_MARK = "\u2063";

/** The tags of one read: its random text, and the pointer of each tag number. */
export interface ParagraphTags {
  nonce: string;
  pointers: readonly string[];
}

/** A paragraph of the tagged body: the tag numbers in it, and its text. */
export interface TaggedParagraph {
  numbers: number[];
  text: string;
}

/** Eight random base-36 characters, so that no document's own text reads as a tag. */
export function newNonce(): string {
  return Array.from({ length: 8 }, () => Math.floor(Math.random() * 36).toString(36)).join("");
}

/**
 * Starts each paragraph with the tag of its number. Writing tags is the slow part of a read, so
 * with `only`, just the paragraphs that have the same text as one of those are tagged.
 */
export function writeTags(
  paragraphs: readonly DraftParagraph[],
  tags: ParagraphTags,
  only?: readonly DraftParagraph[],
): void {
  const textOf = (paragraph: DraftParagraph) => paragraph.asTextView().getPlainText();
  const wanted = only && new Set(only.map(textOf));
  const atStart = { placement: "before", range: { begin: 0, end: 0 } } as const;
  for (const [index, paragraph] of paragraphs.entries()) {
    if (wanted && !wanted.has(textOf(paragraph))) continue;
    paragraph.asTextView().addInlineText(tagOf(tags, index), atStart);
  }
}

function tagOf({ nonce }: ParagraphTags, index: number): string {
  return `${TAG_MARK}${nonce}.${index}${TAG_MARK}`;
}

/** The numbers of this read's tags in a text, in order. */
function tagsIn({ nonce }: ParagraphTags, text: string): number[] {
  return text
    .split(`${TAG_MARK}${nonce}.`)
    .slice(1)
    .map((rest) => Number.parseInt(rest, 10));
}

/** The pointer of a live paragraph; nothing when it has no tag. */
export function pointerOf(tags: ParagraphTags, paragraph: DraftParagraph): string | undefined {
  const [tag] = tagsIn(tags, paragraph.asTextView().getPlainText());
  return tag === undefined ? undefined : tags.pointers[tag];
}

/** The paragraphs of a container in reading order, those of its tables included. */
export function tagged(container: Container, tags: ParagraphTags): TaggedParagraph[] {
  return container.blocklevels().flatMap((block) => {
    if (block.type !== "paragraph") {
      return block.rows().flatMap((row) => row.cells().flatMap((cell) => tagged(cell, tags)));
    }
    const text = block.asTextView().getPlainText();
    return { numbers: tagsIn(tags, text), text };
  });
}
