// What the app relies on in a draft of the authoring engine, which is only loaded at run time.
import type { FigureHeight } from "@kyr/node-kit/raised-figures.ts";
import type { RevisionType } from "./revision-types.ts";

/** A document as one transaction sees it. Its handles stay valid while it changes. */
export interface Draft {
  body(): { content(): Container };
  headersAndFooters(): Container[];
  revisions(): {
    all(): DraftRevision[];
    accept(filter: { ids: readonly string[] }): DecisionResult;
    reject(filter: { ids: readonly string[] }): DecisionResult;
  };
  commentThreads(): { all(filter?: { status?: ThreadStatus }): DraftThread[] };
  fields(): { all(): DraftField[] };
  replaceText(
    pattern: string | RegExp,
    replacement: string | ((matched: string) => string),
  ): { count: number };
}

/** A field, and where its result stands. */
export interface DraftField {
  /** `type` is "pageNumber", "pageCount", or the field's keyword in small letters. */
  definition: { type: string; instruction: string };
  /** Whether it is part of a tracked deletion. */
  isDeleted: boolean;
  anchor: { ranges: DraftRange[] };
}

/** The body, a cell, a note or a text box. */
export interface Container {
  blocklevels(): DraftBlock[];
  addParagraph(at: number): DraftParagraph;
  /**
   * Inserts what somebody wrote, so that it looks like its neighbours, and returns where it stands. Its numbers
   * may go on from those by which the writer knows the blocks there.
   */
  addWritten(
    at: number,
    blocks: readonly WrittenBlock[],
    known?: readonly KnownNumber[],
  ): BlockRange;
  removeElement(at: number): void;
  /** Removes a block, and the empty paragraphs that separated it from its neighbours. */
  removeWithSpace(at: number): void;
}

/** The automatic number that the block at an index had when somebody saw it. */
export interface KnownNumber {
  index: number;
  number: string;
}

/** A paragraph as somebody wrote it. */
export interface WrittenBlock {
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
  runs: WrittenRun[];
}

/** A piece of written text with one emphasis. */
export interface WrittenRun {
  text: string;
  bold: boolean;
  italic: boolean;
  underline?: boolean;
}

/** `count` neighbouring blocks of a container. */
export type BlockRange = { index: number; count: number };
type ListKind = "bullet" | "numbered";

/** What a container holds. */
export type DraftBlock = DraftParagraph | DraftTable;

/** A live paragraph. */
export interface DraftParagraph {
  type: "paragraph";
  asTextView(): TextView;
  list(): { level: number; kind?: ListKind } | null;
  /** Its automatic number, such as "4.2(a)". */
  listNumber(): string | null;
  /** 1 to 9 for a heading. */
  headingLevel(): number | null;
  setParagraphProperties(properties: { styleId: string }): void;
}

/** How many of its table's columns a cell takes, and whether it only continues the one above it. */
export interface CellMerge {
  span: number;
  isContinued: boolean;
}

/** A live table. */
export interface DraftTable {
  type: "table";
  /** `isHeading` tells whether a row is repeated on each page. */
  rows(): { cells(): Container[]; merges(): CellMerge[]; isHeading(): boolean }[];
  /** Inserts a row that looks like its neighbours, with a text for each cell, or each that one sees. */
  addRow(at: number, texts: readonly (readonly WrittenRun[])[]): void;
  removeRow(at: number): void;
}

/** Positions in a paragraph's plain text, in UTF-16 code units. */
export interface TextRange {
  begin: number;
  end: number;
}

/** The text of a paragraph. The operations that write return the range of the new text. */
export interface TextView {
  inlines(): { range: TextRange; inline: DraftInline }[];
  getPlainText(range?: TextRange): string;
  setText(
    text: string | readonly { text: string; formatting?: RunFormatting }[],
    range?: TextRange,
  ): TextRange;
  /** Replaces all text. What isn't emphasised looks like its place. */
  setRuns(runs: readonly WrittenRun[]): void;
  addInlineText(text: string, at: { placement: "before" | "after"; range: TextRange }): TextRange;
  setFormatting(formatting: RunFormatting, range: TextRange): void;
}

/** The direct formatting of a run. A property that is null or missing is not set. */
export type RunFormatting = {
  [Key in "font" | "color" | "highlight"]?: string | null;
} & { [Key in "bold" | "italic" | "underline" | "strikeout"]?: boolean | null } & {
  fontSize?: number | null;
  verticalAlign?: FigureHeight | "baseline" | null;
};

/** An item of a paragraph. */
export type DraftInline =
  | {
      type: "text";
      plainText(): string;
      formatting(): RunFormatting;
      /** What its own formatting or its styles do to the meaning of its text. */
      marks(): { isStruckOut: boolean; height: FigureHeight | undefined };
    }
  | { type: "image"; extent(): { width: number; height: number } }
  | { type: "shape"; text(): Container | null }
  | { type: "footnote" | "endnote"; content(): Container }
  | { type: "tab" | "line-break" | "column-break" | "page-break" }
  | { type: "footnote/ref" | "endnote/ref" | "sep" };

/** A stretch of a live paragraph, and the text that it had when it was listed. */
export interface DraftRange {
  paragraph: DraftParagraph;
  range: TextRange;
  text: string;
}

/** A tracked change. Those of paragraph marks, rows and cells have no anchors. */
export interface DraftRevision {
  id: string;
  type: RevisionType;
  story: { kind: string };
  author: string | null;
  date: string | null;
  preview: string;
  anchors: DraftRange[];
  /** Null when it concerns no paragraph mark, row or cell; absent when the engine does not say. */
  holder?: RevisionHolder | null;
}

/** A paragraph; or a row or cell, named by a paragraph that stands directly in one of its cells. */
export interface RevisionHolder {
  kind: "paragraph" | "row" | "cell";
  paragraph: DraftParagraph;
}

/** The ids that the engine accepted or rejected, and those that it would not decide. */
export interface DecisionResult {
  decided: string[];
  refused: { id: string; reason: string }[];
}

/** Which comment threads to list. */
export type ThreadStatus = "all" | "open" | "resolved";

/** A comment or a reply. */
export interface DraftComment {
  id: string;
  author: string | null;
  createdAt: string | null;
  text: string;
}

/** A comment with its replies. `reply` returns nothing when the engine refuses. */
export interface DraftThread {
  id: string;
  comment: Omit<DraftComment, "id">;
  replies: DraftComment[];
  resolved: boolean;
  anchor: { ranges: DraftRange[] };
  reply(text: string): DraftComment | undefined;
}
