// Lists the tracked changes of a read model, flat or by the block that shows them.
import { addressElements } from "@kyr/docx-model/addressing.ts";
import {
  attribution,
  type Block,
  type BlockRevision,
  type DocxReadModel,
  type InlineSegment,
  type ParagraphBlock,
  type TrackedChange,
  type UnplacedRevision,
} from "@kyr/docx-model/model.ts";

/** A tracked change. An unplaced one has no `pointer`. */
export interface RevisionEntry extends UnplacedRevision {
  /** The start of the text that it concerns. */
  context: string;
  pointer?: string;
  /** Set when it concerns only the break behind the paragraph that `context` begins. */
  isBreak?: true;
}

/** The tracked changes that one block shows. Those that no block shows have a group without `id`. */
export interface BlockGroup {
  id?: string;
  text: string;
  revisions: RevisionEntry[];
}

type ShownBlocks = ReadonlyMap<string, { id: string; text: string }>;

const CONTEXT_LIMIT = 80;

/** Every tracked change: those of the body, then of the notes, then the unplaced ones. */
export function listRevisions(model: DocxReadModel): RevisionEntry[] {
  const entries: RevisionEntry[] = [];
  collectBlocks(model.body, entries);
  for (const note of model.notes) collectBlocks(note.blocks, entries);
  return [...entries, ...model.unplaced.map((revision) => entry(revision, ""))];
}

/** The tracked changes by the block that shows them. A row's change shows in each of its cells. */
export function revisionsByBlock(model: DocxReadModel): BlockGroup[] {
  const shown = shownBlocks(model);
  const groups = new Map<string, BlockGroup>();
  const entries = new Map<string, RevisionEntry>();
  for (const revision of listRevisions(model)) {
    const { pointer = "" } = revision;
    const keys = shownAt(shown, pointer);
    for (const key of keys.length > 0 ? keys : [`unshown:${pointer}`]) {
      const group = groups.get(key) ?? { ...(shown.get(key) ?? { text: "" }), revisions: [] };
      groups.set(key, group);
      const place = JSON.stringify([key, revision.id, revision.type]);
      const same = entries.get(place);
      if (same) same.context += revision.context;
      else {
        const entry = { ...revision };
        entries.set(place, entry);
        group.revisions.push(entry);
      }
    }
  }
  return [...groups.values()];
}

function collectBlocks(blocks: readonly Block[], entries: RevisionEntry[]): void {
  function addOwn(holder: { pointer: string; changes: TrackedChange[] }) {
    for (const change of holder.changes) entries.push(changeEntry(change, "", holder.pointer));
  }
  function addAttributes(holder: { pointer: string; revisions: BlockRevision[] }, context = "") {
    for (const each of holder.revisions) entries.push(revisionEntry(each, context, holder.pointer));
  }
  for (const block of blocks) {
    const context = block.kind === "paragraph" ? segmentsText(block.segments) : "";
    if (block.kind === "paragraph") {
      entries.push(...breakEntries(block, context), ...segmentEntries(block));
    } else addOwn(block);
    addAttributes(block, context);
    for (const row of block.kind === "table" ? block.rows : []) {
      addOwn(row);
      for (const cell of row.cells) {
        addOwn(cell);
        addAttributes(cell);
        collectBlocks(cell.blocks, entries);
      }
    }
  }
}

/** The changes of a paragraph that none of its text carries. */
function breakEntries({ changes, pointer }: ParagraphBlock, context: string): RevisionEntry[] {
  return changes.map((change) => ({ ...changeEntry(change, context, pointer), isBreak: true }));
}

/** One entry for each change that the segments carry, with the text of all that carry it. */
function segmentEntries({ segments, pointer }: ParagraphBlock): RevisionEntry[] {
  const carried = segments.flatMap((segment) =>
    segment.changes.map((change) => ({ change, segment })),
  );
  return [...Map.groupBy(carried, ({ change }) => change.id).values()].map((carriers) =>
    changeEntry(carriers[0]!.change, segmentsText(carriers.map(({ segment }) => segment)), pointer),
  );
}

function segmentsText(segments: readonly InlineSegment[]): string {
  return segments.map((segment) => (segment.kind === "text" ? segment.text : "")).join("");
}

function changeEntry(change: TrackedChange, context: string, pointer: string): RevisionEntry {
  return entry({ ...change, type: change.kind === "insertion" ? "ins" : "del" }, context, pointer);
}

function revisionEntry(revision: BlockRevision, context: string, pointer: string): RevisionEntry {
  return entry(revision, revision.text ?? context, pointer);
}

function entry(revision: UnplacedRevision, context: string, pointer?: string): RevisionEntry {
  const { id, type, author, date } = revision;
  return {
    id,
    type,
    ...attribution(author, date),
    context: context.slice(0, CONTEXT_LIMIT),
    ...(pointer !== undefined && { pointer }),
  };
}

/** The paragraphs, tables and cells that have an id, by pointer. */
function shownBlocks(model: DocxReadModel): ShownBlocks {
  const shown = addressElements(model).elements.flatMap((element) =>
    element.kind === "paragraph" ? element : [{ ...element, text: "" }, ...element.cells],
  );
  return new Map(shown.map(({ pointer, id, text }) => [pointer, { id, text }]));
}

/**
 * The pointers of the displayed blocks in which this one appears: a row's cells, or its nearest
 * displayed ancestor.
 */
function shownAt(shown: ShownBlocks, pointer: string): string[] {
  const cells: string[] = [];
  while (shown.has(`${pointer}/cells/${cells.length}`)) {
    cells.push(`${pointer}/cells/${cells.length}`);
  }
  if (cells.length > 0) return cells;
  for (let at = pointer; at !== ""; at = at.slice(0, at.lastIndexOf("/"))) {
    if (shown.has(at)) return [at];
  }
  return [];
}
