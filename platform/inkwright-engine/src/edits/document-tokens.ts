import { paragraphsOf } from "../model/blocks.ts";
import { COMMENT_MARKERS, threadsOf } from "../model/comments.ts";
import { entryById } from "../model/parts.ts";
import { fieldPartOf, type Leaf, piecesOf, plainTextOf } from "../model/pieces.ts";
import { NOTE_REFERENCES, noteOf } from "../model/stories.ts";
import type { PackageState } from "../package/package.ts";
import { markupOf } from "../xml/serialize.ts";
import { cached, child, element, withChildren, type XmlElement } from "../xml/tree.ts";
import { isMarker } from "./deletions.ts";
import type { Editing } from "./editing.ts";
import { leavesCutAt, paragraphBuilder } from "./leaves.ts";
import { SPACED_LETTER, type Token } from "./merged-text.ts";
import { bookmarkNamesOf } from "./moved-ranges.ts";
import { isControl } from "./slots.ts";

/** A piece of a document's blocks. */
export interface DocumentToken extends Token {
  /** What it is within a paragraph. */
  readonly leaves: readonly Leaf[];
  /** The block that it is, or the paragraph that it ends. */
  readonly block?: XmlElement;
  /** All that stands in the paragraph that it ends. */
  readonly content?: readonly DocumentToken[];
}

/** Longer paragraphs are compared as a whole. */
const LONGEST_PARAGRAPH = 50_000;

/** An amount such as 1,250.00 is one word, so that no part of it comes or goes alone. */
const WORD = String.raw`${SPACED_LETTER}+(?:(?<=\p{N})[.,](?=\p{N})${SPACED_LETTER}+)*`;
const WORDS_AND_GAPS = new RegExp(`${WORD}|\\s+|.\\p{M}*`, "gsu");

/** What the reference of a note, or a marker of a comment, stands for. */
export function companionOf(
  state: PackageState,
  { name, attributes }: XmlElement,
): XmlElement | undefined {
  const id = attributes["w:id"];
  const kind = NOTE_REFERENCES.get(name);
  if (kind) return noteOf(state, kind, id);
  return COMMENT_MARKERS.has(name) ? entryById(state, "comments", id) : undefined;
}

/** The name of the bookmark that a marker begins or ends. */
export function bookmarkOf(
  state: PackageState,
  { name, attributes }: XmlElement,
): string | undefined {
  return name.startsWith("w:bookmark") ? bookmarkNamesOf(state).get(attributes["w:id"]) : undefined;
}

/** The words of the note that a marker refers to, or of the comment and the replies to it. */
export function wordsBehind(state: PackageState, marker: XmlElement): string | undefined {
  const companion = companionOf(state, marker);
  if (!companion) return undefined;
  const replies = COMMENT_MARKERS.has(marker.name)
    ? repliesById(state).get(marker.attributes["w:id"]!)
    : undefined;
  return [
    ...paragraphsOf(companion).map(plainTextOf),
    ...(replies ?? []).map(({ text }) => text),
  ].join("\n");
}

const repliesById = cached(
  (state: PackageState) =>
    new Map(threadsOf(state).map(({ comment, replies }) => [comment.id, replies])),
);

/** Cuts blocks, or other elements, into what can be merged on its own. */
export function tokensOf(blocks: readonly XmlElement[], state: PackageState): DocumentToken[] {
  return blocks.flatMap((block) => {
    const id = `${block.name} ${block.key}`;
    if (block.name !== "w:p") {
      const leaf: Leaf = { element: block, run: null, wrappers: [], type: null, text: "" };
      const isBlock = !isMarker(block);
      return { id, look: "", text: "", endsBlock: isBlock, isBlock, leaves: [leaf], block };
    }
    const content = contentOf(block, state);
    const properties = child(block, "w:pPr");
    const look = properties ? lookOf(properties) : "";
    return [...content, { id, look, text: "", endsBlock: true, leaves: [], block, content }];
  });
}

/** Builds the blocks that tokens stand for. Paragraphs that are as they were stay the same elements. */
export function blocksFrom(tokens: readonly DocumentToken[], editing: Editing): XmlElement[] {
  const build = paragraphBuilder(editing);
  const blocks: XmlElement[] = [];
  let waiting: DocumentToken[] = [];
  const end = (paragraph: XmlElement) => {
    blocks.push(
      build(
        paragraph,
        waiting.flatMap(({ leaves }) => leaves),
      ),
    );
    waiting = [];
  };
  for (const token of tokens) {
    const { block, content } = token;
    if (!block || (waiting.length > 0 && !token.endsBlock)) waiting.push(token);
    else if (!content) {
      if (waiting.length > 0) end(element("w:p"));
      blocks.push(block);
    } else if (
      waiting.length === content.length &&
      waiting.every((each, at) => each === content[at])
    ) {
      blocks.push(block);
      waiting = [];
    } else end(block);
  }
  if (waiting.length > 0) end(element("w:p"));
  return blocks;
}

/** Fields and content controls are never divided. */
function contentOf(paragraph: XmlElement, state: PackageState): DocumentToken[] {
  const pieces = piecesOf(paragraph);
  if (pieces.length === 0) return [];
  if (plainTextOf(paragraph).length > LONGEST_PARAGRAPH || hasOpenField(pieces))
    return [tokenOf(pieces, state)];
  const edges = wordEdgesIn(paragraph);
  const tokens: Leaf[][] = [];
  let [at, depth] = [0, 0];
  let control: XmlElement | undefined;
  for (const leaf of leavesCutAt(paragraph, ...edges)) {
    const last = tokens.at(-1);
    const outer = leaf.wrappers.find(isControl);
    const isInWord = leaf.text !== "" && last?.at(-1)?.text !== "" && !edges.has(at);
    if (last && (depth > 0 || (outer ? outer === control : isInWord && !control))) last.push(leaf);
    else tokens.push([leaf]);
    const part = fieldPartOf(leaf.element);
    if (part === "begin") depth++;
    if (part === "end") depth--;
    control = outer;
    at += leaf.text.length;
  }
  return tokens.map((leaves) => tokenOf(leaves, state));
}

/** Where words and gaps begin, but for places where the text can't be cut. */
function wordEdgesIn(paragraph: XmlElement): Set<number> {
  const edges = new Set<number>();
  for (const { index } of plainTextOf(paragraph).matchAll(WORDS_AND_GAPS)) edges.add(index);
  for (const piece of piecesOf(paragraph)) {
    if (isPlainText(piece)) continue;
    for (let at = piece.begin + 1; at < piece.end; at++) edges.delete(at);
  }
  return edges;
}

/** Whether a field begins or ends among the leaves, but not both. */
export function hasOpenField(leaves: readonly Leaf[]): boolean {
  let depth = 0;
  for (const { element: each } of leaves) {
    const part = fieldPartOf(each);
    if (part === "begin") depth++;
    if (part === "end" && --depth < 0) return true;
  }
  return depth !== 0;
}

function tokenOf(leaves: readonly Leaf[], state: PackageState): DocumentToken {
  const text = leaves.map((leaf) => leaf.text).join("");
  const isWord = leaves.every((leaf) => isPlainText(leaf) && !leaf.wrappers.some(isControl));
  const objects = leaves.map(({ element: each }) => {
    // Other programs give new ids to notes, comments and bookmarks.
    const name = companionOf(state, each)?.key ?? bookmarkOf(state, each);
    return name === undefined ? markupOf(each) : `${each.name} ${name}`;
  });
  return {
    id: isWord ? text : `\ufffc${objects.join("")}`,
    look: leaves.map((leaf) => formatOf(leaf) + (wordsBehind(state, leaf.element) ?? "")).join(""),
    text,
    endsBlock: false,
    leaves,
  };
}

function isPlainText({ element: { name } }: Leaf): boolean {
  return name === "w:t" || name === "w:delText";
}

function formatOf({ run, wrappers }: Leaf): string {
  return [...wrappers.map(openingOf), run && formatOfRun(run)].join("");
}

const openingOf = cached((wrapper: XmlElement) => lookOf(withChildren(wrapper, [])));

const formatOfRun = cached((run: XmlElement) => lookOf(child(run, "w:rPr") ?? element("w:rPr")));

/** Other programs give new ids to tracked changes. */
function lookOf(properties: XmlElement): string {
  return markupOf(properties).replace(/ w:id="[^"]*"/g, "");
}
