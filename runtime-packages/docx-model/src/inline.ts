// Writes segments as plain text or Markdown, with tracked changes and comments in CriticMarkup.
import { figuresAt } from "@kyr/node-kit/raised-figures.ts";
import { withSymbols } from "@kyr/node-kit/symbol-characters.ts";
import { withReadableBoxes } from "@kyr/node-kit/tick-boxes.ts";
import {
  type Block,
  type CommentThread,
  type Emphasis,
  type InlineSegment,
  mergeSegments,
  type NoteKind,
  type TrackedChange,
} from "./model.ts";

/**
 * All styles mark tracked changes, and each shows more than the one before it: "raised" has raised and
 * lowered figures, each character still in its place, "shown" what is struck out or ticked, and "markdown"
 * all emphasis and the comments.
 */
export type RenderStyle = "plain" | "raised" | "shown" | "markdown";

/** How to write segments. `comments` comes from `threadsById`. */
export interface RenderOptions {
  style: RenderStyle;
  comments: ReadonlyMap<string, CommentThread>;
}

/** The rendering that block ids are computed from. */
export const PLAIN: RenderOptions = { style: "plain", comments: new Map() };

/** The rendering that edits are compared with. */
export const RAISED: RenderOptions = { style: "raised", comments: new Map() };

/** The rendering that is searched and judged. */
export const SHOWN: RenderOptions = { style: "shown", comments: new Map() };

/** The text of a paragraph's segments. A thread's marker follows the last segment that it covers. */
export function renderSegments(segments: readonly InlineSegment[], options: RenderOptions): string {
  const merged = mergeSegments(segments.map((segment) => inStyle(segment, options.style)));
  const lastAnchors = new Map<CommentThread, number>();
  for (const [at, { commentIds }] of options.style === "markdown" ? merged.entries() : []) {
    for (const id of commentIds) {
      const thread = options.comments.get(id);
      if (thread) lastAnchors.set(thread, at);
    }
  }
  let output = "";
  let group = "";
  let change: TrackedChange | undefined;
  function closeGroup() {
    output += marked(group, change);
    group = "";
  }
  for (const [at, segment] of merged.entries()) {
    if (segment.change?.id !== change?.id) closeGroup();
    change = segment.change;
    group += segmentText(segment, options.style);
    for (const [thread, last] of lastAnchors) {
      if (last !== at) continue;
      closeGroup();
      output += commentMarker(thread);
    }
  }
  closeGroup();
  return output;
}

const NO_EMPHASIS = { bold: false, italic: false, underline: false, strikeout: false };

/** The segment with the text and emphasis that a style shows, so that pieces that look alike can be joined. */
function inStyle(segment: InlineSegment, style: RenderStyle): InlineSegment {
  if (style === "plain" || segment.kind !== "text") return segment;
  const { height, emphasis, ...others } = segment;
  const strikeout = style === "shown" && emphasis.strikeout;
  const text = height ? figuresAt(height, segment.text) : segment.text;
  return {
    ...others,
    text: style === "raised" ? text : withReadableBoxes(withSymbols(text)),
    emphasis: style === "markdown" ? emphasis : { ...NO_EMPHASIS, strikeout },
  };
}

/** The text of blocks joined by a separator. Empty blocks are left out; a table takes one line. */
export function inlineBlocks(
  blocks: readonly Block[],
  options: RenderOptions,
  separator: string,
): string {
  const texts = blocks.map((block) => {
    if (block.kind === "paragraph") return renderSegments(block.segments, options);
    const rows = block.rows.map(({ cells }) =>
      cells.map((cell) => inlineBlocks(cell.blocks, options, " ")).join(" | "),
    );
    return `[table: ${rows.join("; ")}]`;
  });
  return texts.filter((text) => text !== "").join(separator);
}

/** The text of one segment, without change markup. */
export function segmentText(segment: InlineSegment, style: RenderStyle): string {
  const isMarkdown = style === "markdown";
  switch (segment.kind) {
    case "text":
      return style === "plain" ? segment.text : emphasise(segment.text, segment.emphasis);
    case "tab":
      return "\t";
    case "line-break":
      return isMarkdown ? "  \n" : "\n";
    case "page-break":
      return isMarkdown ? "\n\n---\n\n" : "\n";
    case "image":
      return imagePlaceholder(segment.index, segment.width, segment.height);
    case "drawing":
      return drawingPlaceholder(segment.index, segment.text);
    case "field":
      return segment.field === "page-number" ? "[page number]" : "[page count]";
    case "note-ref":
      return noteReference(segment.note, segment.index);
  }
}

/** Markdown emphasis does not open or close at white space, so that stays outside. */
function emphasise(text: string, { bold, italic, strikeout, underline }: Emphasis): string {
  let inner = text.trim();
  if (inner === "") return text;
  const leading = text.slice(0, text.length - text.trimStart().length);
  const trailing = text.slice(text.trimEnd().length);
  if (bold) inner = `**${inner}**`;
  if (italic) inner = `*${inner}*`;
  if (strikeout) inner = `~~${inner}~~`;
  if (underline) inner = `<u>${inner}</u>`;
  return leading + inner + trailing;
}

/** What stands for an image of this size in points. */
export function imagePlaceholder(index: number, width: number, height: number): string {
  return `[Image ${index}: ${formatPoints(width)}×${formatPoints(height)} pt]`;
}

function formatPoints(value: number): string {
  return Number.isInteger(value) ? String(value) : value.toFixed(1);
}

function drawingPlaceholder(index: number, text: string): string {
  return text === "" ? `[Drawing ${index}]` : `[Drawing ${index}: ${text}]`;
}

/** What stands for the reference to a note. */
export function noteReference(note: NoteKind, index: number): string {
  return note === "footnote" ? `[^${index}]` : `[^en${index}]`;
}

function marked(text: string, change: TrackedChange | undefined): string {
  if (text === "" || !change) return text;
  return change.kind === "insertion" ? `{++${text}++}` : `{--${text}--}`;
}

/** A thread with its replies, on one line. */
export function commentMarker(thread: CommentThread): string {
  const line = ({ author, text }: CommentThread) =>
    (author ? `${author}: ` : "") +
    text.replace(/\s+/g, (space) => (space.includes("\n") ? " " : space));
  const lines = [thread, ...thread.replies].map(line);
  return `{>>${thread.resolved ? "Resolved: " : ""}${lines.join(" | Reply ")}<<}`;
}

/** Maps the id of every thread and reply to its top-level thread. */
export function threadsById(comments: readonly CommentThread[]): Map<string, CommentThread> {
  const idsOf = ({ id, replies }: CommentThread): string[] => [id, ...replies.flatMap(idsOf)];
  return new Map(comments.flatMap((thread) => idsOf(thread).map((id) => [id, thread] as const)));
}
