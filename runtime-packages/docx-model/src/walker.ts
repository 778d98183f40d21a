/*
 * Copies the live objects of a draft into plain data in one recursive walk. `blocks` hands each
 * block to `paragraph` or `table`, a table sends its cells back to `blocks`, and a note is walked
 * as soon as its reference is met. The lists and counters belong to the instance, so numbers
 * follow the reading order only if one `Walker` takes the containers of a read in that order.
 * Pointers grow on the way down, each level adding to the one above.
 */
import type {
  CellMerge,
  Container,
  DraftInline,
  DraftParagraph,
  DraftTable,
  RunFormatting,
  TextRange,
} from "./draft.ts";
import type {
  DocxNote,
  Emphasis,
  InlineContent,
  NoteKind,
  ParagraphBlock,
  Story,
} from "./model.ts";
import { notePointer } from "./pointers.ts";

/** A paragraph as plain data, before changes and comments are attached. */
export interface WalkedParagraph
  extends Pick<ParagraphBlock, "kind" | "pointer" | "story" | "list" | "length"> {
  /**
   * In text order, but not without gaps: inlines that have no content here are left out, while the
   * offsets of the others stay as they were.
   */
  inlines: (TextRange & { content: InlineContent })[];
}

/** A table as plain data, before changes are attached. */
export interface WalkedTable {
  kind: "table";
  pointer: string;
  story: Story;
  rows: {
    pointer: string;
    isHeading: boolean;
    cells: ({ pointer: string; blocks: WalkedBlock[] } & CellMerge)[];
  }[];
}

/** A walked paragraph or table. */
export type WalkedBlock = WalkedParagraph | WalkedTable;

/** A note with its walked blocks. */
export type WalkedNote = Omit<DocxNote, "blocks"> & { blocks: WalkedBlock[] };

/** Copies a draft's blocks into plain data, and numbers paragraphs, images, drawings and notes on the way. */
export class Walker {
  /** The live paragraphs in walk order. */
  readonly paragraphs: DraftParagraph[] = [];
  /** The pointer of each of `paragraphs`. */
  readonly pointers: string[] = [];
  readonly notes: WalkedNote[] = [];
  imageCount = 0;
  drawingCount = 0;
  /**
   * Counted apart, so a footnote 1 and an endnote 1 can both exist.
   */
  readonly #noteCounts = { footnote: 0, endnote: 0 };

  /** `at` gives the pointer of the container's n-th block. */
  blocks(container: Container, story: Story, at: (index: number) => string): WalkedBlock[] {
    return container
      .blocklevels()
      .map((block, index) =>
        block.type === "paragraph"
          ? this.paragraph(block, at(index), story)
          : this.table(block, at(index), story),
      );
  }

  paragraph(paragraph: DraftParagraph, pointer: string, story: Story): WalkedParagraph {
    // Both lists grow together, so the same index means the same paragraph in each. This happens
    // before the inlines are read, which puts a paragraph ahead of those in its notes.
    this.paragraphs.push(paragraph);
    this.pointers.push(pointer);
    const view = paragraph.asTextView();
    const inlines: WalkedParagraph["inlines"] = [];
    for (const { range, inline } of view.inlines()) {
      const content = this.#content(inline, pointer, story);
      if (content) inlines.push({ begin: range.begin, end: range.end, content });
    }
    const list = paragraph.list();
    return {
      kind: "paragraph",
      pointer,
      story,
      ...(list && { list: { level: list.level, ordered: list.kind === "numbered" } }),
      inlines,
      length: view.getPlainText().length,
    };
  }

  table(table: DraftTable, pointer: string, story: Story): WalkedTable {
    const rows = table.rows().map((row, rowIndex) => {
      const rowPointer = `${pointer}/rows/${rowIndex}`;
      const merges = row.merges();
      const cells = row.cells().map((cell, cellIndex) => {
        const at = `${rowPointer}/cells/${cellIndex}`;
        const blocks = this.blocks(cell, story, (k) => `${at}/elements/${k}`);
        // Expects one entry in `merges` for each cell, in the same order. If one were lacking, the
        // spread would add nothing and the cell would silently have no merge data.
        return { pointer: at, ...merges[cellIndex]!, blocks };
      });
      return { pointer: rowPointer, isHeading: row.isHeading(), cells };
    });
    return { kind: "table", pointer, story, rows };
  }

  #content(inline: DraftInline, pointer: string, story: Story): InlineContent | undefined {
    switch (inline.type) {
      case "text": {
        const { isStruckOut, height } = inline.marks();
        const emphasis = { ...emphasisOf(inline.formatting()), strikeout: isStruckOut };
        return { kind: "text", text: inline.plainText(), emphasis, ...(height && { height }) };
      }
      case "tab":
      case "line-break":
      case "page-break":
        return { kind: inline.type };
      case "column-break":
        return { kind: "line-break" };
      case "image": {
        const { width, height } = inline.extent();
        // Incremented before use, so indexes start at 1 and the counter ends as the total.
        return { kind: "image", index: ++this.imageCount, width, height };
      }
      case "shape": {
        const box = inline.text();
        // Only the text of a box is taken. Its paragraphs get no pointers, and images in it are
        // not counted.
        return { kind: "drawing", index: ++this.drawingCount, text: box ? containerText(box) : "" };
      }
      case "footnote":
      case "endnote":
        // The format has no notes inside notes; following one could loop forever.
        return story === "body" ? this.#note(inline.type, inline.content(), pointer) : undefined;
      default:
        return undefined;
    }
  }

  #note(kind: NoteKind, content: Container, anchor: string): InlineContent {
    const index = ++this.#noteCounts[kind];
    // Passing `kind` as the story is what makes `#content` drop references inside the note. The
    // index is already taken, so the pointers can contain it, as in `#footnote2/elements/0`.
    const blocks = this.blocks(content, kind, (k) => notePointer(anchor, kind, index, k));
    this.notes.push({ kind, index, anchor, blocks });
    return { kind: "note-ref", note: kind, index };
  }
}

/**
 * Blocks and rows are separated by line breaks and cells by tabs, so a table with the rows a, b
 * and c, d gives "a\tb\nc\td". Nested tables follow the same rule.
 */
function containerText(container: Container): string {
  const tableText = (table: DraftTable) =>
    table
      .rows()
      .map((row) => row.cells().map(containerText).join("\t"))
      .join("\n");
  return container
    .blocklevels()
    .map((block) =>
      block.type === "paragraph" ? block.asTextView().getPlainText() : tableText(block),
    )
    .join("\n");
}

/**
 * Comparing with `true` turns a value that is not set into `false`.
 */
function emphasisOf({ bold, italic, underline }: RunFormatting): Omit<Emphasis, "strikeout"> {
  return {
    bold: bold === true,
    italic: italic === true,
    underline: underline === true,
  };
}
