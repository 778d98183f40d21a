import type { DecisionResult } from "../edits/decisions.ts";
import type { TableSize } from "../edits/tables.ts";
import type { Comment } from "../model/comments.ts";
import type { Extent } from "../model/drawings.ts";
import type { Formatting, TextMarks } from "../model/formatting.ts";
import type { ListKind } from "../model/numbering.ts";
import type { StoryKind } from "../model/parts.ts";
import type { InlineType, TextRange } from "../model/pieces.ts";
import type { RevisionType } from "../model/revisions.ts";

/**
 * The document as a transaction sees and changes it. Its handles stay valid while it changes, and
 * refuse changes once the transaction has ended.
 */
export interface Draft {
  body(): { content(): Container };
  /** Those that the document has, whether a section uses them or not. */
  headersAndFooters(): Container[];
  revisions(): Revisions;
  commentThreads(): { all(filter?: { status?: ThreadStatus }): CommentThread[] };
  fields(): { all(): DraftField[] };
  /**
   * Replaces every match in every story, and returns how many really changed. Deleted text is skipped,
   * a match never spans paragraphs, and a replacement string is taken literally. Words that a match and
   * its replacement share at either end are left alone.
   */
  replaceText(
    pattern: string | RegExp,
    replacement: string | ((matched: string) => string),
  ): { count: number };
}

/** A body, cell, note or text box. Positions count its blocks from 0. */
export interface Container {
  blocklevels(): Block[];
  /**
   * Inserts an empty paragraph before the block at that position, or at the end. It looks like the
   * running text near it, until it is given a style or joins a list.
   */
  addParagraph(at?: number): Paragraph;
  /**
   * Inserts what somebody wrote, so that it looks like its neighbours and is separated like them, and returns
   * where it stands. Its numbers may go on from those by which the writer knows the blocks there.
   */
  addWritten(
    at: number,
    blocks: readonly WrittenBlock[],
    known?: readonly { index: number; number: string }[],
  ): BlockRange;
  /** Inserts a table of empty cells, and a paragraph beside it where the format needs one. */
  addTable(at: number, size: TableSize): Table;
  /** Removes a block. A tracked removal leaves it in place, marked as deleted. */
  removeElement(at: number): void;
  /** Removes a block, and the empty paragraphs that separated it from its neighbours. */
  removeWithSpace(at: number): void;
  /** Makes the paragraphs items of a new list. */
  setParagraphList(range: BlockRange, list: { kind: ListKind; level?: number }): void;
  /** Makes the paragraphs items of the list that the paragraph at `from` is in. */
  applyParagraphListFrom(from: number, range: BlockRange, options?: { level?: number }): void;
}

/** A paragraph as somebody wrote it. */
export interface WrittenBlock {
  /** "Heading 1" to "Heading 6", or null. */
  style: string | null;
  /** Whether the number that it begins with belongs to its text, as in "31. März". */
  isProse?: true;
  /** Whether it seems to be a title, although it is no heading. */
  isTitle?: true;
  /** `marker` is a numbered item's number as written, with the white space after it. */
  list:
    | null
    | { kind: "bullet"; level: number }
    | { kind: "numbered"; level: number; marker: string };
  runs: readonly WrittenRun[];
}

/** A piece of written text with one emphasis. */
export interface WrittenRun {
  text: string;
  bold: boolean;
  italic: boolean;
  underline?: boolean;
}

/** A piece of new text, and what makes it look unlike its place. */
export interface FormattedText {
  text: string;
  formatting?: Partial<Formatting>;
}

/** `count` neighbouring blocks of a container. */
export interface BlockRange {
  index: number;
  count: number;
}

/** What a container holds. */
export type Block = Paragraph | Table;

/** A paragraph. */
export interface Paragraph {
  type: "paragraph";
  asTextView(): TextView;
  list(): { level: number; kind: ListKind } | null;
  /** Its automatic number in full, such as "4.2(a)"; null for a bullet, and outside the body's lists. */
  listNumber(): string | null;
  /** 1 to 9 for a heading, else `null`. */
  headingLevel(): number | null;
  /** `styleId` is a style's id or name; a missing style is defined, and `null` removes the style. */
  setParagraphProperties(properties: { styleId?: string | null }): void;
}

/** How many of its table's columns a cell takes, and whether it only continues the one above it. */
export interface CellMerge {
  span: number;
  isContinued: boolean;
}

/** A table. A cell is a container. */
export interface Table {
  type: "table";
  /** `isHeading` tells whether a row is repeated on each page. */
  rows(): { cells(): Container[]; merges(): CellMerge[]; isHeading(): boolean }[];
  /** Inserts a row that looks like its neighbours, with a text for each cell, or each that one sees. */
  addRow(at: number, texts: readonly (readonly WrittenRun[])[]): void;
  removeRow(at: number): void;
}

/**
 * The text of a paragraph. Offsets count UTF-16 units of its plain text, which includes deleted text
 * and field results. A tab is `\t`, a break `\n`, and an object or note reference U+FFFC.
 */
export interface TextView {
  inlines(): { range: TextRange; inline: Inline }[];
  getPlainText(range?: TextRange): string;
  /**
   * Replaces a range, or all text, and returns the range of the new text. Words that are in both texts stay, with
   * their links, fields and formatting; the new ones look like their place, but for the formatting that is given.
   */
  setText(text: string | readonly FormattedText[], range?: TextRange): TextRange;
  /** Replaces all text. What isn't emphasised looks like its place. */
  setRuns(runs: readonly WrittenRun[]): void;
  /** Inserts text beside a range, by default at the end, and returns the range of the new text. */
  addInlineText(text: string, at?: { placement: "before" | "after"; range: TextRange }): TextRange;
  /** Formats a range, or all text. `null` removes a property, and an equal value changes nothing. */
  setFormatting(formatting: Partial<Formatting>, range?: TextRange): void;
  /** The first match in the plain text. */
  searchText(pattern: string | RegExp): { range: TextRange } | undefined;
}

/** An item of a paragraph, as it was when `inlines` listed it. */
export type Inline = {
  plainText(): string;
  formatting(): Formatting;
  /** What its own formatting or its styles do to the meaning of its text. */
  marks(): TextMarks;
} & (
  | { type: "image"; extent(): Extent }
  | { type: "shape"; extent(): Extent; text(): Container | null }
  | { type: "footnote" | "endnote"; content(): Container }
  | { type: Exclude<InlineType, "image" | "shape" | "footnote" | "endnote"> }
);

/** A stretch of a live paragraph, with the text that it had when it was listed. */
export interface AnchoredRange {
  paragraph: Paragraph;
  range: TextRange;
  text: string;
}

/** The tracked changes of all stories. */
export interface Revisions {
  all(): DraftRevision[];
  accept(filter: { ids: readonly string[] }): DecisionResult;
  reject(filter: { ids: readonly string[] }): DecisionResult;
}

/** A tracked change. Paragraph marks, rows and cells have no anchors. */
export interface DraftRevision {
  id: string;
  type: RevisionType;
  story: { kind: StoryKind };
  author: string | null;
  /** An ISO date and time: universal if it ends in "Z", else the author's local time. */
  date: string | null;
  /** The text that it concerns. An insertion leaves out what was deleted from it since. */
  preview: string;
  anchors: AnchoredRange[];
  /**
   * The paragraph whose mark the change inserts or deletes, or the affected row or cell, identified
   * by a paragraph directly in the (first) cell. Null for any other change; absent when the change
   * wraps whole blocks.
   */
  holder?: { kind: "paragraph" | "row" | "cell"; paragraph: Paragraph } | null;
}

/** Which threads to list; without a filter all are listed. */
export type ThreadStatus = "all" | "open" | "resolved";

/** A comment with its replies. */
export interface CommentThread {
  id: string;
  comment: Comment;
  replies: Comment[];
  resolved: boolean;
  anchor: { ranges: AnchoredRange[] };
  /** Adds a reply by the participant. Returns nothing for blank text or a resolved thread. */
  reply(text: string): Comment | undefined;
}

/** A field, and where its result stands. */
export interface DraftField {
  /** `type` is "pageNumber", "pageCount", or the field's keyword in lower case. */
  definition: { type: string; instruction: string };
  /** Whether it is part of a tracked deletion. */
  isDeleted: boolean;
  anchor: { ranges: AnchoredRange[] };
}
