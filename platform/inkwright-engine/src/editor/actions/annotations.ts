import type { Point } from "../../edits/comments.ts";
import type { Anchor } from "../../model/anchors.ts";
import { type Comment, commentAnchorsOf, type Thread, threadsOf } from "../../model/comments.ts";
import { plainTextOf } from "../../model/pieces.ts";
import type { Revision } from "../../model/revisions.ts";
import { locate } from "../../model/stories.ts";
import type { PackageState } from "../../package/package.ts";
import { cached } from "../../xml/tree.ts";
import { type Snapshot, selectedStretches } from "../commands/selection.ts";
import { type Change, changesOf, newPlaceOf } from "./changes.ts";

/** Something that gets a card in the margin: a comment thread, or a tracked change. */
export type Annotation = {
  /** Stays the same across edits. */
  readonly id: string;
  readonly anchors: readonly Anchor[];
  /** Where its card points, unless the caret is at the other place of moved text; see `pointNow`. */
  readonly point: Point;
} & (
  | { readonly thread: Thread; changes?: undefined }
  | { readonly changes: readonly Change[]; thread?: undefined }
);

/** The threads and tracked changes of a document. */
export const annotationsOf = cached((state: PackageState): readonly Annotation[] => {
  const commentAnchors = commentAnchorsOf(state);
  const threads = threadsOf(state).map((thread) => {
    const anchors = commentAnchors.get(thread.comment.id) ?? [];
    return { id: `comment ${thread.comment.id}`, thread, anchors, point: startOf(anchors) };
  });
  const changes = changesOf(state).map((changes) => {
    const main = newPlaceOf(changes) ?? changes[0]!;
    const first = main.revisions[0]!;
    const host =
      first.story === "textbox" &&
      first.paragraph &&
      locate(state, first.paragraph.key)?.ancestors.find(({ name }) => name === "w:p");
    return {
      id: `${first.type} ${first.id}`,
      changes,
      anchors: changes.flatMap(({ revisions }) => revisions.flatMap(anchorsOf)),
      point: host ? { key: host.key, offset: 0 } : startOf(main.revisions.flatMap(anchorsOf)),
    };
  });
  return [...threads, ...changes];
});

/** Where the card of an annotation points. Moved text has one card, which goes to the place where the caret is. */
export function pointNow({ point, anchors, changes }: Annotation, { selection }: Snapshot): Point {
  const here =
    changes &&
    newPlaceOf(changes) &&
    anchors.find(({ paragraph }) => paragraph.key === selection.head.key);
  return here ? startOf([here]) : point;
}

/** The annotations that the selection touches, the narrowest first. */
export const annotationsAt = cached((snapshot: Snapshot): readonly Annotation[] => {
  const all = annotationsOf(snapshot.state);
  if (all.length === 0) return all;
  const isTouched = touchedBy(snapshot);
  const sizeOf = ({ anchors }: Annotation) =>
    anchors.reduce((sum, { begin, end }) => sum + end - begin, 0);
  return all.filter(({ anchors }) => isTouched(anchors)).sort((a, b) => sizeOf(a) - sizeOf(b));
});

/**
 * The part of a tracked change that is accepted or rejected from the selection. That is all of it, unless table rows
 * were added or removed: each selected row is then decided by itself, with everything that was written in it.
 */
export function revisionsAt(snapshot: Snapshot, { changes = [] }: Annotation): readonly Revision[] {
  const revisions = changes.flatMap((change) => change.revisions);
  const rows = new Map<number, Revision>();
  for (const row of revisions.filter(({ scope }) => scope === "row")) {
    // A row may hold a table, which goes with it.
    for (const { key } of row.holder?.paragraphs ?? []) if (!rows.has(key)) rows.set(key, row);
  }
  const rowOf = ({ paragraph }: Revision) => paragraph && rows.get(paragraph.key);
  const isTouched = touchedBy(snapshot);
  const touched = new Set(revisions.filter((each) => isTouched(anchorsOf(each))).map(rowOf));
  return revisions.filter((each) => touched.has(rowOf(each)));
}

/** Tells whether the selection touches one of some ranges. */
const touchedBy = cached((snapshot: Snapshot): ((anchors: readonly Anchor[]) => boolean) => {
  const selected = new Map(
    selectedStretches(snapshot).map((stretch) => [stretch.paragraph.key, stretch]),
  );
  return (anchors) =>
    anchors.some(({ paragraph, begin, end }) => {
      const stretch = selected.get(paragraph.key);
      return stretch !== undefined && stretch.begin <= end && begin <= stretch.end;
    });
});

/**
 * A comment as it is now. Another program that has saved the file since may have numbered its comments
 * anew, and other comments may say the same. So two of its words, time and id must be the same.
 */
export function commentNow(state: PackageState, comment: Comment): Comment | undefined {
  const { id, author, createdAt, text } = comment;
  const likeness = (each: Comment) =>
    3 * Number(each.text === text) +
    2 * Number(createdAt !== null && each.createdAt === createdAt) +
    2 * Number(each.id === id);
  return threadsOf(state)
    .flatMap((thread) => [thread.comment, ...thread.replies])
    .filter((each) => each.author === author && likeness(each) >= 4)
    .sort((a, b) => likeness(b) - likeness(a))[0];
}

/** A thread or a tracked change of the state `before` as it is in another version of the document. */
export function annotationNow(
  before: PackageState,
  now: PackageState,
  old: Annotation,
): Annotation | undefined {
  const [alikeBefore, alikeNow] = [before, now].map((state) =>
    annotationsOf(state).filter((each) => contentOf(each) === contentOf(old)),
  );
  // Of several that are alike, it is the one in the same place, unless there are more or fewer now.
  const index = alikeBefore!.findIndex(({ id }) => id === old.id);
  const found = alikeBefore!.length === alikeNow!.length ? alikeNow![index] : undefined;
  if (found || !old.thread) return found;
  const comment = commentNow(now, old.thread.comment);
  return annotationsOf(now).find(({ thread }) => thread && thread.comment.id === comment?.id);
}

/** What an annotation says, without the ids, which differ between versions. */
function contentOf({ thread, changes }: Annotation): string {
  if (!thread) return JSON.stringify(changes.map((each) => [each.type, each.author, each.preview]));
  const { author, createdAt, text } = thread.comment;
  return JSON.stringify({ author, createdAt, text });
}

function startOf([first]: readonly Anchor[]): Point {
  return { key: first?.paragraph.key ?? 0, offset: first?.begin ?? 0 };
}

/**
 * The ranges that select a revision: the paragraph's end for a paragraph mark, the whole block for
 * any other change of a block.
 */
function anchorsOf({ anchors, paragraph, scope, holder }: Revision): readonly Anchor[] {
  if (!paragraph || anchors.some(({ begin, end }) => begin < end)) return anchors;
  const all = (scope === "row" && holder?.paragraphs) || [paragraph];
  // The first cells may be hidden below a merged one.
  return all.slice(all.indexOf(paragraph)).map((each) => {
    const end = plainTextOf(each).length;
    return { paragraph: each, begin: scope === "paragraph" ? end : 0, end };
  });
}
