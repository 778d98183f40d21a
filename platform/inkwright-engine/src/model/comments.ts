/*
 * Reads the comments of a package in two separate passes, whose results can be matched by comment
 * id. One joins the comments part with the extended part, which holds reply links and done flags,
 * and groups replies under their topmost comment. The other walks the stories and the text boxes
 * in them, notes markers as paragraph index and text offset, and turns those of one id into
 * anchors.
 */
import type { PackageState } from "../package/package.ts";
import { childrenNamed, type XmlElement } from "../xml/tree.ts";
import { type Anchor, anchorsBetween, type ListPoint } from "./anchors.ts";
import { paragraphsOf } from "./blocks.ts";
import { textBoxesOf } from "./drawings.ts";
import { relatedXml, storyPartsOf } from "./parts.ts";
import { liveTextOf, piecesOf } from "./pieces.ts";
import { isTrue } from "./properties.ts";
import { timeOf } from "./times.ts";

/** A comment or a reply. */
export interface Comment {
  readonly id: string;
  readonly author: string | null;
  /** See `timeOf`. */
  readonly createdAt: string | null;
  readonly text: string;
}

/** A comment with its replies. */
export interface Thread {
  readonly comment: Comment;
  readonly replies: readonly Comment[];
  readonly resolved: boolean;
}

/** The elements that tie a comment to its place in the text. */
export const COMMENT_MARKERS: ReadonlySet<string> = new Set([
  "w:commentRangeStart",
  "w:commentRangeEnd",
  "w:commentReference",
]);

/** The `w:comment` elements of a document. */
export function commentElementsOf(state: PackageState): XmlElement[] {
  return childrenNamed(relatedXml(state, "comments"), "w:comment");
}

/** The id by which the replies part refers to a comment: that of its last paragraph. */
export function paraIdOf(comment: XmlElement): string | undefined {
  return paragraphsOf(comment).at(-1)?.attributes["w14:paraId"];
}

/** The comment threads, in the order of the comments part. */
export function threadsOf(state: PackageState): Thread[] {
  const comments = commentElementsOf(state);
  const byParaId = new Map(comments.map((comment) => [paraIdOf(comment), comment]));
  // Top-level entries name no parent, so their lookup uses undefined. Left in, a comment without a
  // paragraph id would become the parent of them all.
  byParaId.delete(undefined);
  const extras = new Map(
    childrenNamed(relatedXml(state, "commentsExtended"), "w15:commentEx").map(({ attributes }) => [
      byParaId.get(attributes["w15:paraId"]),
      {
        parent: byParaId.get(attributes["w15:paraIdParent"]),
        done: isTrue(attributes["w15:done"]),
      },
    ]),
  );
  // Climbs from a reply to its topmost comment: if C answers B and B answers A, the line is C, B,
  // A and the result A. Where the links form a circle, the comment stands as its own thread, since
  // the climb would never end.
  function topOf(comment: XmlElement): XmlElement {
    const line = [comment];
    for (let up = extras.get(comment)?.parent; up; up = extras.get(up)?.parent) {
      if (line.includes(up)) return comment;
      line.push(up);
    }
    return line.at(-1)!;
  }
  // Groups come in the order of their first member, even if that is a reply. Only the top
  // comment's done flag counts.
  return [...Map.groupBy(comments, topOf)].map(([top, members]) => ({
    comment: readComment(top),
    replies: members.filter((member) => member !== top).map(readComment),
    resolved: extras.get(top)?.done ?? false,
  }));
}

/** Where each comment is anchored, by comment id. One without a range is anchored at its reference. */
export function commentAnchorsOf(state: PackageState): Map<string, Anchor[]> {
  const anchors = new Map<string, Anchor[]>();
  if (commentElementsOf(state).length === 0) return anchors;
  for (const { root } of storyPartsOf(state)) collectAnchors(root, anchors);
  return anchors;
}

/**
 * Each text box gets its own call, with fresh paragraphs and markers, because indexes count within
 * one story.
 */
function collectAnchors(story: XmlElement, anchors: Map<string, Anchor[]>): void {
  const paragraphs: XmlElement[] = [];
  const markers = new Map<string, Record<string, ListPoint>>();
  const note = ({ name, attributes }: XmlElement, point: ListPoint) => {
    const id = attributes["w:id"] ?? "";
    // The older points are spread last, so the first marker of a kind wins over repeats.
    markers.set(id, { [name]: point, ...markers.get(id) });
  };
  let length = 0;
  function visit(parent: XmlElement) {
    for (const node of parent.children) {
      if (typeof node === "string") continue;
      // Between blocks, a start belongs to the next paragraph and an end to the one before: after
      // two paragraphs, the second with 5 characters, an end is noted at index 1, offset 5.
      const index = paragraphs.length;
      if (node.name === "w:commentRangeStart") note(node, { index, offset: 0 });
      else if (node.name === "w:commentRangeEnd") note(node, { index: index - 1, offset: length });
      else if (node.name === "w:p") visitParagraph(node, index);
      else visit(node);
    }
  }
  function visitParagraph(paragraph: XmlElement, index: number) {
    paragraphs.push(paragraph);
    length = 0;
    for (const { element, type, end } of piecesOf(paragraph)) {
      if (type === null && COMMENT_MARKERS.has(element.name)) note(element, { index, offset: end });
      if (type === "shape") for (const box of textBoxesOf(element)) collectAnchors(box, anchors);
      length = end;
    }
  }
  visit(story);
  for (const [id, points] of markers) {
    // An entry exists only once a marker was noted, so one of the three is there.
    const to =
      points["w:commentRangeEnd"] ?? points["w:commentReference"] ?? points["w:commentRangeStart"]!;
    const from = points["w:commentRangeStart"] ?? to;
    // Skips a start behind the last paragraph or a lone end before the first, whose index is -1.
    if (paragraphs[from.index]) anchors.set(id, anchorsBetween(paragraphs, from, to));
  }
}

function readComment(comment: XmlElement): Comment {
  const { attributes } = comment;
  return {
    id: attributes["w:id"] ?? "",
    author: attributes["w:author"] || null,
    createdAt: timeOf(comment),
    text: paragraphsOf(comment).map(liveTextOf).join("\n"),
  };
}
