// The half of a read that runs inside the transaction: everything is copied out of the draft here.
import { anchorlessIn, type Place, placeAnchorless } from "./anchorless.ts";
import type { Draft, DraftComment, DraftRange, DraftRevision, TextRange } from "./draft.ts";
import { distinctProperties, formattingChanges } from "./formatting-changes.ts";
import {
  type Attribution,
  attribution,
  type CommentThread,
  type PageField,
  type PropertyChange,
} from "./model.ts";
import { BODY_ELEMENTS } from "./pointers.ts";
import type { RevisionType } from "./revision-types.ts";
import { newNonce, type ParagraphTags, pointerOf, writeTags } from "./tags.ts";
import { type WalkedBlock, type WalkedNote, Walker } from "./walker.ts";

/** A range whose paragraph is named by its pointer. */
export interface Anchor extends TextRange {
  pointer: string;
  text: string;
}

/** A revision of the body, or of a note's words. A range in a paragraph that was not walked leaves a hole in `anchors`. */
export interface WalkedRevision extends Attribution {
  id: string;
  type: RevisionType;
  anchors: (Anchor | undefined)[];
  anchorless: boolean;
}

interface WalkedDocument {
  body: WalkedBlock[];
  notes: WalkedNote[];
  revisions: WalkedRevision[];
  threads: { thread: CommentThread; anchors: Anchor[] }[];
  fields: { field: PageField; anchors: Anchor[] }[];
  imageCount: number;
  drawingCount: number;
}

/** All that the read model is built from. */
export interface DraftReading {
  walked: WalkedDocument;
  /** The ids that the engine reports with more than one type. */
  conflicting: ReadonlySet<string>;
  /** What run-formatting revisions changed, by revision id and pointer. */
  properties: Map<string, Map<string, PropertyChange[]>>;
  /** Where content revisions without ranges act, by revision id. */
  places: Map<string, Place | undefined>;
}

const PAGE_FIELDS: ReadonlyMap<string, PageField> = new Map([
  ["pageNumber", "page-number"],
  ["pageCount", "page-count"],
]);

/** Reads a draft, modifying it in the process: the transaction must not be committed. */
export function readDraft(draft: Draft): DraftReading {
  const { walked, tags, conflicting, restyles, anchorless } = walk(draft, newNonce());
  const properties: DraftReading["properties"] = new Map();
  for (const { id, anchors } of walked.revisions) {
    const lists = restyles.get(id);
    if (!lists) continue;
    const byPointer = properties.get(id) ?? new Map<string, PropertyChange[]>();
    properties.set(id, byPointer);
    for (const [range, anchor] of anchors.entries()) {
      if (!anchor) continue;
      const changes = [...(byPointer.get(anchor.pointer) ?? []), ...(lists[range] ?? [])];
      byPointer.set(anchor.pointer, distinctProperties(changes));
    }
  }
  return { walked, conflicting, properties, places: placeAnchorless(draft, tags, anchorless) };
}

function walk(draft: Draft, nonce: string) {
  const walker = new Walker();
  const body = walker.blocks(draft.body().content(), "body", (k) => `${BODY_ELEMENTS}/${k}`);
  const revisions = draft.revisions().all();
  const threads = draft.commentThreads().all();
  const fields = draft.fields().all();
  const conflicting = conflictingIds(revisions);
  const restyles = formattingChanges(draft, revisions, conflicting);

  const tags: ParagraphTags = { nonce, pointers: walker.pointers };
  const anchorless = anchorlessIn(revisions, conflicting);
  const named = [
    ...anchorless.flatMap(({ holder }) => holder ?? []),
    ...revisions.flatMap(({ anchors }) => anchors),
    ...[...threads, ...fields].flatMap(({ anchor }) => anchor.ranges),
  ].map(({ paragraph }) => paragraph);
  const needsAllTags = anchorless.some(({ holder }) => holder === undefined);
  writeTags(walker.paragraphs, tags, needsAllTags ? undefined : named);
  const anchorsOf = (some: DraftRange[]) => some.flatMap((each) => anchorOf(each, tags) ?? []);

  const walked: WalkedDocument = {
    body,
    notes: walker.notes,
    revisions: revisions
      .filter((revision) => revision.story.kind === "body" || isOfNoteWords(revision))
      .map(({ id, type, author, date, anchors }) => ({
        id,
        type,
        ...attribution(author, date),
        anchors: anchors.map((range) => anchorOf(range, tags)),
        anchorless: anchors.length === 0,
      })),
    threads: threads.map(({ id, comment, resolved, replies, anchor }) => ({
      thread: { ...threadOf({ ...comment, id }), resolved, replies: replies.map(threadOf) },
      anchors: anchorsOf(anchor.ranges),
    })),
    fields: fields.flatMap(({ definition, anchor }) => {
      const field = PAGE_FIELDS.get(definition.type);
      return field ? { field, anchors: anchorsOf(anchor.ranges) } : [];
    }),
    imageCount: walker.imageCount,
    drawingCount: walker.drawingCount,
  };
  return { walked, tags, conflicting, restyles, anchorless };
}

/** Whether words of a footnote or endnote were inserted or deleted. */
function isOfNoteWords({ story, type, anchors }: DraftRevision): boolean {
  const isInNote = story.kind === "footnote" || story.kind === "endnote";
  return isInNote && (type === "insertion" || type === "deletion") && anchors.length > 0;
}

function anchorOf({ paragraph, range, text }: DraftRange, tags: ParagraphTags): Anchor | undefined {
  const pointer = pointerOf(tags, paragraph);
  return pointer === undefined ? undefined : { pointer, begin: range.begin, end: range.end, text };
}

function threadOf({ id, author, createdAt, text }: DraftComment): CommentThread {
  return { id, ...attribution(author, createdAt), text, resolved: false, replies: [] };
}

function conflictingIds(revisions: readonly DraftRevision[]): Set<string> {
  const ids = new Set<string>();
  for (const [id, alike] of Map.groupBy(revisions, (revision) => revision.id)) {
    if (alike.some(({ type }) => type !== alike[0]!.type)) ids.add(id);
  }
  return ids;
}
