import type { CitationMiss } from "@kyr/desktop-protocol/grounding.ts";
import { z } from "zod";
import type { BlockIndex } from "./block-index.ts";

/** The longest passage that is shown; a longer one is cut there. */
const MAX_PASSAGE_CHARS = 600;

/** What a look-up gives for one block. */
export type BlockLookupResult = { ok: true; value: LocatedBlock } | BlockMiss;

export interface BlockMiss {
  ok: false;
  miss: CitationMiss;
}

export interface LocatedBlock {
  /** Counted from 0. */
  pageIndex: number;
  /** The block's area on the page. Like the pointer, it is left out once the document has changed. */
  bounds?: z.infer<typeof BoundsSchema>;
  /** Finds the block in an editor's document. */
  pointer?: string;
  /** The whole text of a block that has, or had, a pointer. */
  blockText?: string;
  /** What is shown of the text, or of the row around a table's cell. */
  text?: string;
  /** The letters by which the block is found in a changed document. */
  wholeText?: string;
  /** What a person sees there, if that is more: the columns of a table's row, or a raised figure. */
  shownText?: string;
  /** What the block completes: "If the rent is late:" above a list's item, or a table's headings and row. */
  opening?: string;
  /** The row around a table's cell, by which the cell is told from others with the same text. */
  row?: string;
  /** Whether the next block goes on with its sentence. */
  continues?: true;
  /** The tracked changes of a block that has, or had, a pointer. */
  revisions?: BlockRevision[];
  /** The document had this block before it was changed, so its place has to be found by its text. */
  isOutdated?: true;
}

/** A tracked change, such as an insertion ("ins"). */
export interface BlockRevision {
  type: string;
  author?: string;
  /** ISO date and time. */
  date?: string;
  /** The text that it concerns. */
  text?: string;
  /** What a change of formatting changed. */
  properties?: PropertyChange[];
}

const BoundsSchema = z.object({
  x: z.number(),
  y: z.number(),
  width: z.number(),
  height: z.number(),
});

const PropertyChangeSchema = z.object({
  property: z.string(),
  before: z.string(),
  after: z.string(),
});
type PropertyChange = z.infer<typeof PropertyChangeSchema>;

/** The block whose id begins with this text, if there is just one and its place is known. */
export function resolveOne(index: BlockIndex, id: string): BlockLookupResult {
  const [found, another] = index.startingWith(id);
  if (!found) return { ok: false, miss: "unknown-id" };
  if (another) return { ok: false, miss: "ambiguous-id" };

  const { pageIndex } = recordOf(found.page);
  const element = recordOf(found.element);
  const bounds = BoundsSchema.safeParse(element.bounds).data;
  const pointer = textOf(element.pointer);
  if (typeof pageIndex !== "number" || (!bounds && pointer === undefined)) {
    return { ok: false, miss: "no-geometry" };
  }
  const [text, shown, row] = [element.text, element.shown, element.row].map(textOf);
  const table = [textOf(element.columns), row].filter(Boolean).join("\n");
  const opening = table || textOf(element.opening);
  return {
    ok: true,
    value: {
      pageIndex,
      ...(bounds && { bounds }),
      ...(pointer !== undefined && { pointer, revisions: blockRevisions(element.revisions) }),
      ...(pointer !== undefined && text !== undefined && { blockText: text }),
      ...(text !== undefined && {
        text: clampPassage(index.quotable(row ?? shown ?? text)),
        wholeText: text,
      }),
      ...(shown !== undefined && { shownText: shown }),
      ...(opening !== undefined && { opening }),
      ...(row !== undefined && { row }),
      ...(element.continues === true && { continues: true }),
      ...(element.isOutdated === true && { isOutdated: true }),
    },
  };
}

/** A table's cell as it stands alone, when its row and headings may have changed. */
export function withoutRow({ row: _row, opening: _opening, ...cell }: LocatedBlock): LocatedBlock {
  return { ...cell, ...(cell.wholeText !== undefined && { text: clampPassage(cell.wholeText) }) };
}

function clampPassage(text: string): string {
  return text.length <= MAX_PASSAGE_CHARS ? text : `${text.slice(0, MAX_PASSAGE_CHARS)}…`;
}

/** The tracked changes in an index, without whatever has another form. */
function blockRevisions(value: unknown): BlockRevision[] {
  return listOf(value).flatMap((entry) => {
    const { type, properties, ...details } = recordOf(entry);
    if (typeof type !== "string") return [];
    const [author, date, text] = [details.author, details.date, details.text].map(textOf);
    const changes = listOf(properties).flatMap(
      (change) => PropertyChangeSchema.safeParse(change).data ?? [],
    );
    return {
      type,
      ...(author !== undefined && { author }),
      ...(date !== undefined && { date }),
      ...(text !== undefined && { text }),
      ...(changes.length > 0 && { properties: changes }),
    };
  });
}

function textOf(value: unknown): string | undefined {
  return typeof value === "string" ? value : undefined;
}

function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

function recordOf(value: unknown): Record<string, unknown> {
  return typeof value === "object" && value !== null ? { ...value } : {};
}
