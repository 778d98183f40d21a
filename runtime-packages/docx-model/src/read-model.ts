/*
 * Turns the result of one read into the read model. `readDraft` collects everything inside the
 * transaction, and the work after it uses that result alone. A single `Assembler` gathers
 * revisions, comments and fields by pointer, and the blocks are built from it last, so whatever is
 * to show up in a block must be attached before `assembler.blocks` runs.
 */
import { Assembler } from "./assembler.ts";
import type { Draft } from "./draft.ts";
import {
  attribution,
  type DocxReadModel,
  type TrackedChange,
  type UnplacedRevision,
} from "./model.ts";
import { type DraftReading, readDraft, type WalkedRevision } from "./read-draft.ts";
import { isContentType, REMOVED_BY_REJECTING, REVISION_TYPES } from "./revision-types.ts";

/** Runs the callback on a draft, inside a transaction that is not committed, and returns its result. */
export type ReadTransaction = <Result>(callback: (draft: Draft) => Result) => Promise<Result>;

/** Builds the read model of a document. The read changes the draft, so `read` must discard it. */
export async function readModel(read: ReadTransaction): Promise<DocxReadModel> {
  const reading = await read(readDraft);
  const { body, notes, threads, fields, imageCount, drawingCount } = reading.walked;
  const assembler = new Assembler();
  const unplaced = [...attachRanged(reading, assembler), ...attachAnchorless(reading, assembler)];
  for (const { thread, anchors } of threads) {
    for (const { pointer, begin, end } of anchors) {
      assembler.factsAt(pointer).comments.push({ id: thread.id, begin, end });
    }
  }
  for (const { field, anchors } of fields) {
    for (const { pointer, begin, end } of anchors) {
      assembler.factsAt(pointer).fields.push({ field, begin, end });
    }
  }
  return {
    body: assembler.blocks(body),
    notes: notes.map((note) => ({ ...note, blocks: assembler.blocks(note.blocks) })),
    comments: threads.map(({ thread }) => thread),
    unplaced,
    imageCount,
    drawingCount,
  };
}

/** Attaches the revisions that have ranges. Returns those that can have no place at all. */
function attachRanged(reading: DraftReading, assembler: Assembler): UnplacedRevision[] {
  const unplaced: UnplacedRevision[] = [];
  const conflicts = new Set<string>();
  for (const revision of reading.walked.revisions) {
    const { id, type } = revision;
    const anchors = revision.anchors.filter((anchor) => anchor !== undefined);
    // An id that stands for different types is attached nowhere. It is recorded once for each
    // type: two insertions and one formatting change with id 1 give two records.
    if (reading.conflicting.has(id)) {
      if (!conflicts.has(`${type} ${id}`)) unplaced.push(recordOf(revision));
      conflicts.add(`${type} ${id}`);
    } else if (isContentType(type)) {
      // Each range leaves its own entry, so an insertion across three paragraphs marks all three.
      // Content changes without ranges are left to `attachAnchorless`.
      for (const { pointer, begin, end } of anchors) {
        assembler.factsAt(pointer).changes.push({ change: changeOf(revision), begin, end });
      }
    } else if (revision.anchorless) {
      unplaced.push(recordOf(revision));
    } else {
      // Ranges in the same paragraph make one entry with their texts joined, so a change over "bo"
      // and "ld" reads "bold".
      for (const [pointer, here] of Map.groupBy(anchors, (anchor) => anchor.pointer)) {
        const properties = reading.properties.get(id)?.get(pointer) ?? [];
        // Spreading `false` adds nothing, so `text` and `properties` are absent, not empty, where
        // they don't apply.
        assembler.factsAt(pointer).revisions.push({
          ...recordOf(revision),
          ...(type === "run-properties-change" && { text: here.map(({ text }) => text).join("") }),
          ...(properties.length > 0 && { properties }),
        });
      }
    }
  }
  return unplaced;
}

/** Attaches the content revisions without ranges. Returns those for which no place was found. */
function attachAnchorless(
  { walked, conflicting, places }: DraftReading,
  assembler: Assembler,
): UnplacedRevision[] {
  const unplaced: UnplacedRevision[] = [];
  const held = walked.revisions.filter(
    ({ id, type, anchorless }) => anchorless && isContentType(type) && !conflicting.has(id),
  );
  // There is one place for each id, so revisions that share an id are attached once, with the
  // author and date of the first.
  for (const [id, alike] of Map.groupBy(held, (revision) => revision.id)) {
    const revision = alike[0]!;
    const place = places.get(id);
    if (place) assembler.place(place.pointer, changeOf(revision));
    else unplaced.push(recordOf(revision));
  }
  return unplaced;
}

function recordOf({ type, id, author, date }: WalkedRevision): UnplacedRevision {
  return { type: REVISION_TYPES[type], id, ...attribution(author, date) };
}

function changeOf({ type, id, author, date }: WalkedRevision): TrackedChange {
  // Call this for content types only, as both callers do. Any other type would come out as a
  // deletion.
  const kind = REMOVED_BY_REJECTING.has(type) ? "insertion" : "deletion";
  return { kind, id, ...attribution(author, date) };
}
