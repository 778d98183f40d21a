/*
 * Keeps comments in step with the text they stand on, through adding, replying, editing, resolving
 * and deleting, and after edits that remove their place. What a comment says lies in the comments
 * part, its place in the known threads and its resolved state in the extended part, and its
 * anchors are markers within the stories. The marker id ties text to anchors, while a paragraph id
 * ties it to its entry in the extended part. The functions take a package state and return
 * another, so a sequence of steps must hand on the latest state, or earlier changes are lost.
 */
import { paragraphsOf } from "../model/blocks.ts";
import { COMMENT_MARKERS, commentElementsOf, paraIdOf, threadsOf } from "../model/comments.ts";
import { relatedPart, storyPartsOf, updateSidePart } from "../model/parts.ts";
import { indivisibleKindOf, piecesOf } from "../model/pieces.ts";
import { mustLocate } from "../model/stories.ts";
import { type PackageState, partXml, withPartXml } from "../package/package.ts";
import { declarations } from "../xml/namespaces.ts";
import {
  cached,
  child,
  childrenNamed,
  descendants,
  element,
  elementsOf,
  mapChildren,
  withAppended,
  withAttributes,
  withChildren,
  without,
  type XmlElement,
} from "../xml/tree.ts";
import type { Editing } from "./editing.ts";
import { contentOfText, leavesCutAt, withLeaves } from "./leaves.ts";
import { type Replacement, transformed, updateElement } from "./rewrite.ts";
import {
  indexOutsideControls,
  type Side,
  slotAt,
  withoutRevisionMarks,
  wrappersAround,
} from "./slots.ts";

/** A place in a paragraph's plain text. */
export interface Point {
  /**
   * Key of the paragraph, which must lie in the body or in a note for a comment to be anchored
   * there.
   */
  readonly key: number;
  readonly offset: number;
}

/** What a comment says, and who says it. */
export interface CommentContent {
  readonly author: string;
  readonly text: string;
}

type Added = { state: PackageState; id: string };

/** Starts a thread on the text between two places. */
export function addComment(
  state: PackageState,
  from: Point,
  to: Point,
  content: CommentContent,
  editing: Editing,
): Added {
  const { state: defined, id } = defineComment(state, content, editing);
  const isPoint = from.key === to.key && from.offset === to.offset;
  const start = marker("w:commentRangeStart", id);
  const end = [marker("w:commentRangeEnd", id), referenceRun(id)];
  // An empty range gets its start, end and reference in one insertion, which fixes their order.
  // Otherwise the end goes in first, and the start is added to the state which that returns.
  const closed = insertMarkers(defined, to, "after", isPoint ? [start, ...end] : end, editing);
  return { state: isPoint ? closed : insertMarkers(closed, from, "before", [start], editing), id };
}

/** Adds a reply to the thread with this id. It is anchored beside the thread's last comment. */
export function addReply(
  state: PackageState,
  threadId: string,
  content: CommentContent,
  editing: Editing,
): Added {
  // Undefined for a thread without replies. The lookup throws for a thread that has gone, before
  // anything is changed.
  const lastId = threadById(state, threadId).replies.at(-1)?.id;
  const { state: defined, id } = defineComment(state, content, editing);
  // The empty changes serve only to give the first comment a paragraph id and an entry, because
  // the entry of the reply has to name that id as its parent.
  const parent = withExtension(defined, threadId, {});
  const linked = withExtension(parent.state, id, { "w15:paraIdParent": parent.paraId }).state;
  const anchored = (besideId: string | undefined) =>
    mapMarkers(linked, (each) => {
      // New markers go directly behind their counterparts. Beside comment 4, reply 9 gives start
      // 4, start 9, the text, end 4, end 9, then the runs with references 4 and 9.
      if (each.name === "w:r")
        return isMarkerOf(child(each, "w:commentReference"), besideId)
          ? [each, referenceRun(id)]
          : each;
      return each.name !== "w:commentReference" && isMarkerOf(each, besideId)
        ? [each, marker(each.name, id)]
        : each;
    });
  const besideLast = anchored(lastId);
  // An unchanged state means that the last reply has no markers in the text, or that there is
  // none. The reply then goes beside the thread's first comment.
  return { state: besideLast === linked ? anchored(threadId) : besideLast, id };
}

/** Replaces the text of a comment or reply. */
export function editComment(state: PackageState, id: string, text: string): PackageState {
  return updateComment(state, id, (comment) => {
    const paragraphs = commentParagraphs(text);
    // The extended entries find a comment by this id, so it moves to the last of the new
    // paragraphs. With the text "a\nb" it is the paragraph of "b" that carries it. Splitting gives
    // at least one paragraph, even for empty text.
    const last = withAttributes(paragraphs.pop()!, { "w14:paraId": paraIdOf(comment) });
    return withChildren(comment, [...paragraphs, last]);
  });
}

/** Marks a thread as resolved, or opens it again. */
export function resolveThread(
  state: PackageState,
  threadId: string,
  resolved: boolean,
): PackageState {
  const { comment, replies } = threadById(state, threadId);
  const done = { "w15:done": resolved ? "1" : "0" };
  // The replies are marked along with the first comment. Each step goes on from the previous
  // result, since it may have added an entry or a paragraph id.
  return [comment, ...replies].reduce(
    (result, { id }) => withExtension(result, id, done).state,
    state,
  );
}

/** Deletes a reply, or a thread with its replies. */
export function deleteComment(state: PackageState, id: string): PackageState {
  return withoutComments(state, new Set([id, ...repliesTo(state, id)]));
}

/** Removes the comments whose place has gone, and replies to them that have no place of their own. */
export function withoutOrphanedComments(before: PackageState, after: PackageState): PackageState {
  const left = referredComments(after);
  // Only comments that had a reference before count as lost, so one that never had any is not
  // removed by an unrelated edit.
  const lost = referredComments(before).difference(left);
  if (lost.size === 0) return after;
  const replies = new Set([...lost].flatMap((id) => repliesTo(after, id)));
  // If comment 1 is lost and has the replies 2 and 3, of which 3 still has a reference, then 1 and
  // 2 are removed and 3 stays.
  return withoutComments(after, lost.union(replies.difference(left)));
}

function repliesTo(state: PackageState, id: string): string[] {
  const thread = threadsOf(state).find(({ comment }) => comment.id === id);
  return thread?.replies.map((reply) => reply.id) ?? [];
}

function withoutComments(state: PackageState, ids: ReadonlySet<string>): PackageState {
  const isDoomed = (each: XmlElement) => ids.has(each.attributes["w:id"] ?? "");
  // Collected before the comments are removed, because entries in the other two parts are matched
  // by these ids and not by the comment id.
  const paraIds = new Set(
    commentElementsOf(state)
      .filter(isDoomed)
      .flatMap((each) => paraIdOf(each) ?? []),
  );
  let result = mapMarkers(state, (each) => {
    if (each.name !== "w:r")
      return each.name !== "w:commentReference" && isDoomed(each) ? [] : each;
    const rest = mapChildren(each, (content) =>
      COMMENT_MARKERS.has(content.name) && isDoomed(content) ? [] : content,
    );
    // A run goes only if it lost a marker here and has nothing left but its properties. A run that
    // also holds text keeps it.
    return rest !== each && elementsOf(without(rest, "w:rPr")).length === 0 ? [] : rest;
  });
  for (const part of ["comments", "commentsExtended", "commentsIds"].flatMap(
    (kind) => relatedPart(result, kind) ?? [],
  )) {
    const rest = mapChildren(partXml(result, part)!, (entry) => {
      const paraId = entry.attributes["w15:paraId"] ?? entry.attributes["w16cid:paraId"];
      return isDoomed(entry) || (paraId && paraIds.has(paraId)) ? [] : entry;
    });
    result = withPartXml(result, part, rest);
  }
  return result;
}

/**
 * Gives the comments whose reference has gone with a table a new one, at the latest in the paragraph
 * after it. Word processors don't show a comment without a reference.
 */
export function withKeptComments(before: PackageState, after: PackageState): PackageState {
  if (before === after || commentElementsOf(after).length === 0) return after;
  const lost = referredComments(before).difference(referredComments(after));
  if (lost.size === 0) return after;
  return storyPartsOf(after).reduce(
    (state, { name, root }) => withPartXml(state, name, withReferences(root, lost)),
    after,
  );
}

function withReferences(root: XmlElement, lost: ReadonlySet<string>): XmlElement {
  /** Range ends that stood between blocks or rows, and their references, which need a paragraph. */
  let waiting: XmlElement[] = [];
  // Puts a new reference behind the range end of a lost comment, and leaves other elements as they
  // are.
  const closed = (each: XmlElement) => {
    const id = each.attributes["w:id"] ?? "";
    return each.name === "w:commentRangeEnd" && lost.has(id) ? [each, referenceRun(id)] : [each];
  };
  function visit(each: XmlElement): Replacement {
    if (each.name !== "w:p") {
      const [end, reference] = closed(each);
      if (!reference) return mapChildren(each, visit);
      // Between blocks a run can't stand, so the end is taken out together with its reference
      // until the next paragraph is reached.
      waiting.push(end!, reference);
      return [];
    }
    const paragraph = mapChildren(each, closed);
    if (waiting.length === 0) return paragraph;
    const children = elementsOf(paragraph);
    // The properties must remain the first child of a paragraph, so what was waiting goes in
    // behind them.
    const moved = children.toSpliced(children[0]?.name === "w:pPr" ? 1 : 0, 0, ...waiting);
    waiting = [];
    return withChildren(paragraph, moved);
  }
  const changed = mapChildren(root, visit);
  // If no paragraph followed, the story is returned as it was, since the ends already taken out
  // would otherwise be lost.
  return waiting.length === 0 ? changed : root;
}

/** The ids of the comments that have a reference in the text. */
const referredComments = cached(
  (state: PackageState) =>
    new Set(storyPartsOf(state).flatMap(({ root }) => paragraphsOf(root).flatMap(referencesIn))),
);

const referencesIn = cached((paragraph: XmlElement): string[] =>
  descendants(paragraph, ({ name }) => name === "w:commentReference").map(
    ({ attributes }) => attributes["w:id"] ?? "",
  ),
);

function threadById(state: PackageState, id: string) {
  const thread = threadsOf(state).find(({ comment }) => comment.id === id);
  if (!thread) throw new Error("That comment is no longer in the document.");
  return thread;
}

function marker(name: string, id: string): XmlElement {
  return element(name, { "w:id": id });
}

/**
 * An undefined id matches nothing, not even an element without an id. Replying to a thread that
 * has no replies yet relies on this.
 */
function isMarkerOf(candidate: XmlElement | undefined, id: string | undefined): boolean {
  return id !== undefined && candidate?.attributes["w:id"] === id;
}

function referenceRun(id: string): XmlElement {
  return element("w:r", undefined, [marker("w:commentReference", id)]);
}

/** Applies `change` to the comment markers of all stories, and to the runs that hold a reference. */
function mapMarkers(
  state: PackageState,
  change: (markerOrRun: XmlElement) => Replacement,
): PackageState {
  // A reference is offered to the change as well as the run around it. Callers therefore handle it
  // through the run and pass over the bare reference.
  const visit = (each: XmlElement) =>
    COMMENT_MARKERS.has(each.name) || child(each, "w:commentReference") ? change(each) : each;
  return storyPartsOf(state).reduce(
    (result, { name, root }) => withPartXml(result, name, transformed(root, visit)),
    state,
  );
}

function insertMarkers(
  state: PackageState,
  { key, offset }: Point,
  side: Side,
  markers: XmlElement[],
  editing: Editing,
) {
  if (!["body", "footnote", "endnote"].includes(mustLocate(state, key).part.kind)) {
    throw new Error("A comment can't stand in a header or footer.");
  }
  return updateElement(state, key, (paragraph) => {
    // A place inside an indivisible piece moves to its edge, so that the range covers the whole
    // piece. For a piece from 5 to 9, offset 7 becomes 5 for a start and 9 for an end, while 5 and
    // 9 themselves stay.
    const word = piecesOf(paragraph).find(
      (piece) => indivisibleKindOf(piece) && piece.begin < offset && offset < piece.end,
    );
    const edge = word?.[side === "after" ? "end" : "begin"] ?? offset;
    const leaves = leavesCutAt(paragraph, edge);
    const slot = slotAt(leaves, edge, side).index;
    // A control for plain text may hold no comment reference.
    const index = side === "after" ? indexOutsideControls(leaves, slot) : slot;
    const wrappers = withoutRevisionMarks(wrappersAround(leaves, index));
    // The markers have no text, so they don't shift offsets, and the start of a range can still be
    // placed once its end is in.
    const added = markers.map((each) => ({
      element: each,
      run: null,
      wrappers,
      type: null,
      text: "",
    }));
    return withLeaves(paragraph, leaves.toSpliced(index, 0, ...added), editing);
  });
}

function commentParagraphs(text: string): XmlElement[] {
  return text.split(/\r\n?|\n/).map((line, index) =>
    element("w:p", undefined, [
      ...(index === 0 ? [element("w:r", undefined, [element("w:annotationRef")])] : []),
      element(
        "w:r",
        undefined,
        contentOfText(line).map((content) => content.element),
      ),
    ]),
  );
}

function defineComment(
  state: PackageState,
  { author, text }: CommentContent,
  editing: Editing,
): Added {
  const id = editing.newId();
  // Takes up to three letters that begin a word, but none directly behind "@" or a full stop.
  // "mary-jo lee" gives "MJL", and a name without letters gives empty initials.
  const initials = (author.match(/(?<![\p{L}@.])\p{L}/gu) ?? []).slice(0, 3).join("").toUpperCase();
  const attributes = {
    "w:id": id,
    "w:author": author,
    "w:date": editing.date,
    "w:initials": initials,
  };
  const comment = element("w:comment", attributes, commentParagraphs(text));
  return { state: updateSidePart(state, "comments", (root) => withAppended(root, comment)), id };
}

function updateComment(
  state: PackageState,
  id: string,
  change: (comment: XmlElement) => XmlElement,
): PackageState {
  return updateSidePart(state, "comments", (root) =>
    mapChildren(root, (each) => (isMarkerOf(each, id) ? change(each) : each)),
  );
}

/** Sets attributes of a comment's entry in the part for replies, making the entry and its id if needed. */
function withExtension(state: PackageState, id: string, changes: Record<string, string>) {
  // The comment must already be in the comments part, which is why a reply is defined before it is
  // linked.
  const known = paraIdOf(commentElementsOf(state).find((each) => isMarkerOf(each, id))!);
  const paraId = known ?? newParaId();
  const identified = known ? state : withParaId(state, id, paraId);
  const extended = updateSidePart(identified, "commentsExtended", (root) => {
    const old = childrenNamed(root, "w15:commentEx").find(
      ({ attributes }) => attributes["w15:paraId"] === paraId,
    );
    if (old)
      return mapChildren(root, (each) => (each === old ? withAttributes(old, changes) : each));
    // The changes come last, so they override the default: a thread resolved before it had an
    // entry gets "1" at once.
    return withAppended(
      root,
      element("w15:commentEx", { "w15:paraId": paraId, "w15:done": "0", ...changes }),
    );
  });
  return { state: extended, paraId };
}

function withParaId(state: PackageState, id: string, paraId: string): PackageState {
  const declared = updateSidePart(state, "comments", (root) => {
    // A set keeps the prefix from being listed twice: "w15" becomes "w15 w14", and "w14 w15"
    // stays. Programs that don't know the namespace may then skip its attributes.
    const ignorable = new Set([...(root.attributes["mc:Ignorable"]?.match(/\S+/g) ?? []), "w14"]);
    return withAttributes(root, {
      ...declarations(["mc", "w14"]),
      "mc:Ignorable": [...ignorable].join(" "),
    });
  });
  return updateComment(declared, id, (comment) => {
    // The id is an attribute of a paragraph, so a comment without one first gets an empty
    // paragraph.
    const whole =
      paragraphsOf(comment).length > 0 ? comment : withAppended(comment, element("w:p"));
    const last = paragraphsOf(whole).at(-1)!;
    return transformed(whole, (each) =>
      each.key === last.key ? withAttributes(each, { "w14:paraId": paraId }) : each,
    );
  });
}

/** Eight hexadecimal digits, above zero and below 0x80000000. */
function newParaId(): string {
  // The random part runs from 0 to 0x7ffffffd, so the sum runs from 1 to 0x7ffffffe. Padding keeps
  // the width, as 255 becomes "000000FF".
  return (1 + Math.floor(Math.random() * 0x7ffffffe)).toString(16).toUpperCase().padStart(8, "0");
}
