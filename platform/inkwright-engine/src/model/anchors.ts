import type { XmlElement } from "../xml/tree.ts";
import { plainTextOf, type TextRange } from "./pieces.ts";

/** A stretch of one paragraph. */
export interface Anchor extends TextRange {
  readonly paragraph: XmlElement;
}

/** A place in a list of paragraphs: the paragraph's index in it, and an offset in its plain text. */
export interface ListPoint {
  readonly index: number;
  readonly offset: number;
}

/**
 * The stretches between two places, one per paragraph. Empty stretches are dropped unless all are
 * empty.
 */
export function anchorsBetween(
  paragraphs: readonly XmlElement[],
  from: ListPoint,
  to: ListPoint,
): Anchor[] {
  const anchors = paragraphs.slice(from.index, to.index + 1).map((paragraph, index) => ({
    paragraph,
    begin: index === 0 ? from.offset : 0,
    end: index === to.index - from.index ? to.offset : plainTextOf(paragraph).length,
  }));
  const filled = anchors.filter(({ begin, end }) => end > begin);
  if (filled.length > 0) return filled;
  return [{ paragraph: paragraphs[from.index]!, begin: from.offset, end: from.offset }];
}
