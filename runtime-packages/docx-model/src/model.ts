// The records of the read model: a Word document as blocks, segments, changes and comments.
import type { FigureHeight } from "@kyr/node-kit/raised-figures.ts";
import type { RevisionCode } from "./revision-types.ts";

/** The structured, read-only view of a Word document. */
export interface DocxReadModel {
  body: Block[];
  /** In the order of their references. */
  notes: DocxNote[];
  comments: CommentThread[];
  unplaced: UnplacedRevision[];
  imageCount: number;
  drawingCount: number;
}

/** The two kinds of note. */
export type NoteKind = "footnote" | "endnote";

/** The text flow that a block belongs to. */
export type Story = "body" | NoteKind;

/** Who made a change or a comment and when, as far as the file says. */
export interface Attribution {
  author?: string;
  date?: string;
}

/** A tracked insertion or deletion. */
export interface TrackedChange extends Attribution {
  kind: "insertion" | "deletion";
  id: string;
}

/** The tracked changes and comment threads that cover something. */
export interface Tracking {
  changes: TrackedChange[];
  /** The one of `changes` to show; absent when there are none. */
  change?: TrackedChange;
  commentIds: string[];
}

/** A revision for which no block was found. */
export interface UnplacedRevision extends Attribution {
  type: RevisionCode;
  id: string;
}

/** A tracked change of attributes. Only a change of run formatting has `text` and `properties`. */
export interface BlockRevision extends UnplacedRevision {
  text?: string;
  properties?: PropertyChange[];
}

/** One run property before and after a tracked change. */
export interface PropertyChange {
  property: string;
  before: string;
  after: string;
}

/** The emphasis of a run. */
export interface Emphasis {
  bold: boolean;
  italic: boolean;
  underline: boolean;
  strikeout: boolean;
}

/** The fields whose result depends on pagination. */
export type PageField = "page-number" | "page-count";

/** What a segment shows. Images, drawings and notes of each kind are numbered from 1; sizes are points. */
export type InlineContent =
  | { kind: "text"; text: string; emphasis: Emphasis; height?: FigureHeight }
  | { kind: "tab" | "line-break" | "page-break" }
  | { kind: "image"; index: number; width: number; height: number }
  | { kind: "drawing"; index: number; text: string }
  | { kind: "field"; field: PageField }
  | { kind: "note-ref"; note: NoteKind; index: number };

/** A piece of a paragraph with one tracking. `at` is its offset in the paragraph's plain text. */
export type InlineSegment = Tracking & { at: number } & InlineContent;

/** A paragraph. Its own `changes` concern it as a whole, and its own comments are anchored at a point. */
export interface ParagraphBlock extends Tracking {
  kind: "paragraph";
  pointer: string;
  story: Story;
  role: "ListItem" | "Text";
  list?: { level: number; ordered: boolean };
  segments: InlineSegment[];
  /** The length of the engine's plain text. */
  length: number;
  revisions: BlockRevision[];
}

/** A table. `columnCount` is the number of cells in its longest row. */
export interface TableBlock extends Tracking {
  kind: "table";
  pointer: string;
  story: Story;
  rows: TableRow[];
  rowCount: number;
  columnCount: number;
  revisions: BlockRevision[];
}

/** A row of a table. */
export interface TableRow extends Tracking {
  pointer: string;
  /** Whether the file marks it as headings, which are repeated on each page. */
  isHeading?: true;
  cells: TableCell[];
}

/** A cell of a table. `column` is its position in its row. */
export interface TableCell extends Tracking {
  pointer: string;
  row: number;
  column: number;
  /** How many of the table's columns it takes, if several. */
  span?: number;
  /** Whether it only continues the cell above it, with which it is merged. */
  isContinued?: true;
  blocks: Block[];
  revisions: BlockRevision[];
}

/** What the body, a cell or a note holds. */
export type Block = ParagraphBlock | TableBlock;

/** A footnote or endnote. `anchor` is the pointer of the paragraph that references it. */
export interface DocxNote {
  kind: NoteKind;
  index: number;
  anchor: string;
  blocks: Block[];
}

/** A comment with its replies. */
export interface CommentThread extends Attribution {
  id: string;
  text: string;
  resolved: boolean;
  replies: CommentThread[];
}

/** The author and date as members of a record, leaving out what is not known. */
export function attribution(author?: string | null, date?: string | null): Attribution {
  return {
    ...(typeof author === "string" && { author }),
    ...(typeof date === "string" && { date }),
  };
}

/** Joins neighbouring text segments that have the same emphasis, height, changes and comments. */
export function mergeSegments(segments: readonly InlineSegment[]): InlineSegment[] {
  const merged: InlineSegment[] = [];
  for (const segment of segments) {
    const last = merged.at(-1);
    if (last?.kind === "text" && segment.kind === "text" && looksAlike(last, segment)) {
      merged[merged.length - 1] = { ...last, text: last.text + segment.text };
    } else {
      merged.push(segment);
    }
  }
  return merged;
}

type TextSegment = Extract<InlineSegment, { kind: "text" }>;

function looksAlike(a: TextSegment, b: TextSegment): boolean {
  const changeIds = ({ changes }: TextSegment) => changes.map(({ id }) => id).join();
  return (
    a.emphasis.bold === b.emphasis.bold &&
    a.emphasis.italic === b.emphasis.italic &&
    a.emphasis.underline === b.emphasis.underline &&
    a.emphasis.strikeout === b.emphasis.strikeout &&
    a.height === b.height &&
    changeIds(a) === changeIds(b) &&
    a.commentIds.join() === b.commentIds.join()
  );
}
