/*
 * Turns walked blocks into the blocks of the read model, with tracked changes, comments and page
 * fields attached. Callers first record what they know by pointer, either as ranges within a
 * paragraph or as changes to a whole block, row or cell. `blocks` then reads these records and
 * cuts each paragraph's text into segments that have one set of changes and comments throughout. A
 * range recorded after that is missing from the segments already built.
 */
import type { TextRange } from "./draft.ts";
import type {
  Block,
  BlockRevision,
  InlineSegment,
  PageField,
  ParagraphBlock,
  TableBlock,
  TrackedChange,
  Tracking,
} from "./model.ts";
import type { WalkedBlock, WalkedParagraph, WalkedTable } from "./walker.ts";

/** What is known about the ranges of one paragraph. */
interface Facts {
  changes: (TextRange & { change: TrackedChange })[];
  comments: (TextRange & { id: string })[];
  fields: (TextRange & { field: PageField })[];
  revisions: BlockRevision[];
}

/** Gathers changes, comments and fields by pointer, then attaches them to the walked blocks. */
export class Assembler {
  readonly #facts = new Map<string, Facts>();
  readonly #places = new Map<string, TrackedChange[]>();

  /** The facts of a paragraph, to add to. */
  factsAt(pointer: string): Facts {
    // A new record is stored at once, so that what the caller pushes to it is kept.
    const facts = this.#facts.get(pointer) ?? noFacts();
    this.#facts.set(pointer, facts);
    return facts;
  }

  /** Puts a change on a block, row or cell as a whole. */
  place(pointer: string, change: TrackedChange): void {
    this.#places.set(pointer, [...this.placed(pointer), change]);
  }

  placed(pointer: string): TrackedChange[] {
    return this.#places.get(pointer) ?? [];
  }

  blocks(blocks: readonly WalkedBlock[]): Block[] {
    return blocks.map((block) =>
      block.kind === "paragraph" ? this.paragraph(block) : this.table(block),
    );
  }

  paragraph(paragraph: WalkedParagraph): ParagraphBlock {
    const { pointer, story, list, length } = paragraph;
    const facts = this.#facts.get(pointer) ?? noFacts();
    // A comment on a single point covers no text, so no segment would ever carry it. It goes on
    // the paragraph instead.
    const atPoints = facts.comments.filter(({ begin, end }) => begin === end);
    return {
      kind: "paragraph",
      pointer,
      story,
      role: list ? "ListItem" : "Text",
      ...(list && { list }),
      segments: segments(paragraph, facts),
      length,
      ...tracked(this.placed(pointer), distinctIds(atPoints)),
      revisions: facts.revisions,
    };
  }

  /**
   * Cells may hold tables, which are assembled recursively. `column` is the cell's place in its
   * row's list and ignores spans, so `columnCount` is the largest number of cells in a row, or 0
   * without rows.
   */
  table({ pointer, story, rows }: WalkedTable): TableBlock {
    return {
      kind: "table",
      pointer,
      story,
      rows: rows.map((row, rowIndex) => ({
        pointer: row.pointer,
        ...(row.isHeading && { isHeading: true }),
        cells: row.cells.map((cell, column) => ({
          pointer: cell.pointer,
          row: rowIndex,
          column,
          ...(cell.span > 1 && { span: cell.span }),
          ...(cell.isContinued && { isContinued: true }),
          blocks: this.blocks(cell.blocks),
          ...tracked(this.placed(cell.pointer), []),
          revisions: [],
        })),
        ...tracked(this.placed(row.pointer), []),
      })),
      rowCount: rows.length,
      columnCount: rows.reduce((most, { cells }) => Math.max(most, cells.length), 0),
      ...tracked(this.placed(pointer), []),
      revisions: [],
    };
  }
}

function noFacts(): Facts {
  return { changes: [], comments: [], fields: [], revisions: [] };
}

/** Cuts a paragraph's inlines wherever a change, a comment or a page field begins or ends. */
function segments({ inlines }: WalkedParagraph, facts: Facts): InlineSegment[] {
  const ranges = [...facts.changes, ...facts.comments, ...facts.fields];
  // For text 0–10 with a change at 3–6 the cuts are 3 and 6, which gives the pieces 0–3, 3–6 and
  // 6–10.
  const cuts = [...new Set(ranges.flatMap(({ begin, end }) => [begin, end]))].sort((a, b) => a - b);
  // These finders keep state, so each must be asked about the stretches in ascending order.
  const changesAround = rangeFinder(facts.changes);
  const commentsAround = rangeFinder(facts.comments);
  const fieldsAround = rangeFinder(facts.fields);
  const trackingOf = (begin: number, end: number) => ({
    ...tracked(
      changesAround(begin, end).map(({ change }) => change),
      distinctIds(commentsAround(begin, end)),
    ),
    at: begin,
  });
  const result: InlineSegment[] = [];
  let openField: TextRange | undefined;
  let nextCut = 0;
  for (const { begin, end, content } of inlines) {
    // Anything but text stays whole, even if a range ends inside it. It also closes the open
    // field, so a field that goes on behind it is shown again.
    if (content.kind !== "text") {
      result.push({ ...trackingOf(begin, end), ...content });
      openField = undefined;
      continue;
    }
    for (let from = begin; from < end; ) {
      // Past the last cut the comparison with undefined is false, which ends the loop; `to` then
      // falls back to the inline's end.
      while (cuts[nextCut]! <= from) nextCut++;
      const to = Math.min(cuts[nextCut] ?? end, end);
      const tracking = trackingOf(from, to);
      const [field] = fieldsAround(from, to);
      // Ranges count from the start of the paragraph, but the slice counts from the start of this
      // inline.
      const text = content.text.slice(from - begin, to - begin);
      if (!field) result.push({ ...tracking, ...content, text });
      else if (field !== openField) result.push({ ...tracking, kind: "field", field: field.field });
      // A field whose result is split into several pieces yields one segment, with the tracking of
      // its first piece.
      openField = field;
      from = to;
    }
  }
  return result;
}

/** Returns a function that gives the ranges around each stretch of a text. It takes the stretches in their order. */
function rangeFinder<Range extends TextRange>(ranges: readonly Range[]) {
  // Ranges open by position but are returned in the order given, because the first change is the
  // one displayed when none is a deletion.
  const places = new Map(ranges.map((range, place) => [range, place]));
  const ascending = ranges.toSorted((a, b) => a.begin - b.begin);
  let next = 0;
  /** Those that have begun and not ended, in the order in which they were given. */
  let open: Range[] = [];
  return (begin: number, end: number): Range[] => {
    const before = next;
    while (ascending[next] && ascending[next]!.begin <= begin) open.push(ascending[next++]!);
    if (next > before) open.sort((a, b) => places.get(a)! - places.get(b)!);
    // Ended ranges are dropped for good, which is why a stretch can't be asked about again later.
    open = open.filter((range) => begin < range.end);
    // A range that ends within the stretch is left out but stays open for the next one.
    return open.filter((range) => end <= range.end);
  };
}

function distinctIds(comments: Facts["comments"]): string[] {
  return comments.length === 0 ? [] : [...new Set(comments.map(({ id }) => id))];
}

function tracked(changes: TrackedChange[], commentIds: string[]): Tracking {
  const change = displayChange(changes);
  return change ? { changes, change, commentIds } : { changes, commentIds };
}

/** Text that was inserted and then deleted shows as deleted. */
function displayChange(changes: readonly TrackedChange[]): TrackedChange | undefined {
  // Without a deletion, the first change in the list is shown.
  return changes.find(({ kind }) => kind === "deletion") ?? changes[0];
}
