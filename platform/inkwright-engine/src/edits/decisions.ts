/*
 * Settles tracked changes by rebuilding the document tree without the marks that were decided. A
 * request first becomes a verdict: the marks to settle, the content controls to unwrap, and a set
 * of paragraphs to join that fills up during the walk. One recursive walk then goes through each
 * tracked part, puts what is left of a mark in its place, and tidies every parent whose children
 * changed on the way back up. Marks are found by element identity, so a verdict fits only the tree
 * from which its revisions were read. Ranges, notes and comments are settled last, by comparing
 * the old package with the rebuilt one.
 */
import { BLOCK_WRAPPERS, cellsOf, rowsOf } from "../model/blocks.ts";
import { isDeletionMark, isInsertionMark, OWN_PROPERTIES } from "../model/pieces.ts";
import { markPropertiesOf, valued, withProperty } from "../model/properties.ts";
import { type Revision, revisionsIn, revisionsOf, trackedPartsOf } from "../model/revisions.ts";
import { type PackageState, withPartXml } from "../package/package.ts";
import {
  child,
  descendant,
  element,
  elementsOf,
  mapChildren,
  withChildren,
  without,
  type XmlElement,
} from "../xml/tree.ts";
import { withKeptComments } from "./comments.ts";
import { isMarker } from "./deletions.ts";
import { restoredProperties } from "./editing.ts";
import { afterContentChange, withDecidedPrompt } from "./enclosures.ts";
import { withoutIdleFrames } from "./frames.ts";
import {
  isStoryContainer,
  rangeMarkersIn,
  stillClosed,
  unlessEmptied,
  withoutMarks,
} from "./joins.ts";
import { namedForDeletion } from "./leaves.ts";
import { withMergesRestarted } from "./merges.ts";
import { marksOfFollowing } from "./moved-clauses.ts";
import { withFollowingNotes, withFollowingRanges } from "./moved-ranges.ts";
import { withoutOrphanedNotes } from "./notes.ts";
import type { Replacement } from "./rewrite.ts";

/** Whether a tracked change is accepted or rejected. */
export type Decision = "accept" | "reject";

/** The outcome of deciding revisions by id. */
export interface DecisionResult {
  /**
   * Can hold ids that were not asked for, because the other revisions of a move are decided with
   * it.
   */
  decided: string[];
  refused: { id: string; reason: string }[];
}

/**
 * What the walk carries down. `joining` alone changes on the way: paragraphs add their keys to it,
 * and their container reads it once all its children are decided.
 */
interface Verdict {
  readonly accepts: boolean;
  /** The marks that are decided. */
  readonly marks: ReadonlySet<XmlElement>;
  /** The content controls that are removed from around their content. */
  readonly unwrapped: ReadonlySet<XmlElement>;
  /** Collects the paragraphs whose marks go, for their containers. */
  readonly joining: Set<number>;
}

/** Elements that are removed once they are empty. */
const DROPPED_WHEN_EMPTIED = new Set(
  "w:hyperlink w:fldSimple w:smartTag w:dir w:bdo w:ins w:del w:moveFrom w:moveTo w:rPr w:pPr w:trPr m:r m:oMath m:oMathPara".split(
    " ",
  ),
);

/**
 * Accepts or rejects the revisions with these ids, those that move text together with them, and the references that
 * follow a moved clause. Those that can't be decided are left, with a reason.
 */
export function decideRevisions(
  state: PackageState,
  decision: Decision,
  ids: readonly string[],
): DecisionResult & { state: PackageState } {
  const byId = new Map(revisionsOf(state).map((revision) => [revision.id, revision]));
  const result: DecisionResult = { decided: [], refused: [] };
  const moves = new Set(ids.flatMap((id) => byId.get(id)?.move ?? []));
  const moving = [...byId.values()].filter(({ move }) => move !== undefined && moves.has(move));
  // If only 3 is asked for and 4 shares its move, both are decided. The set keeps an id that comes
  // up twice from being reported twice.
  for (const id of new Set([...ids, ...moving.map((each) => each.id)])) {
    const reason = whyRefused(byId.get(id), decision);
    if (reason) result.refused.push({ id, reason });
    else result.decided.push(id);
  }
  // The lookup can't fail here, since an unknown id has already been refused.
  const decided = result.decided.map((id) => byId.get(id)!);
  if (decided.length === 0) return { ...result, state };
  const accepts = decision === "accept";
  // Accepting takes deleted content away and rejecting takes inserted content away, so only those
  // revisions lead to unwrapped controls.
  const removed = decided.filter(({ type }) => type === (accepts ? "deletion" : "insertion"));
  const marks = new Set(decided.flatMap((revision) => revision.marks));
  const verdict: Verdict = {
    accepts,
    marks: marks.union(new Set(marksOfFollowing(state, marks))),
    unwrapped: new Set(removed.flatMap(({ control }) => control ?? [])),
    joining: new Set(),
  };
  let changed = state;
  // The walk reads the roots of the old state, whose elements the verdict holds, while `changed`
  // gathers the results.
  for (const { name, root } of trackedPartsOf(state)) {
    const rest = decide(root, verdict) as XmlElement;
    changed = withPartXml(changed, name, rest === root ? root : withoutIdleFrames(rest, decided));
  }
  changed = withFollowingNotes(state, withFollowingRanges(state, changed, decision));
  return { ...result, state: withKeptComments(state, withoutOrphanedNotes(state, changed)) };
}

/** Blocks as they read once every tracked change in them is accepted. */
export function withChangesAccepted(blocks: readonly XmlElement[]): readonly XmlElement[] {
  // A temporary body gives loose blocks one root to walk from. Its children are handed back at the
  // end.
  const container = element("w:body", undefined, blocks);
  const revisions = revisionsIn(container);
  if (revisions.length === 0) return blocks;
  const verdict: Verdict = {
    accepts: true,
    marks: new Set(revisions.flatMap(({ marks }) => marks)),
    unwrapped: new Set(
      revisions.flatMap(({ type, control }) => (type === "deletion" && control ? control : [])),
    ),
    joining: new Set(),
  };
  return elementsOf(withoutIdleFrames(decide(container, verdict) as XmlElement, revisions));
}

function whyRefused(revision: Revision | undefined, decision: Decision): string | undefined {
  if (!revision) return "no pending change has this id";
  // Accepting such a change just drops its mark, but rejecting it would need the old list.
  const isOldNumber = revision.marks[0]!.name === "w:numberingChange";
  return isOldNumber && decision === "reject"
    ? "the file does not say which list the paragraph was in"
    : undefined;
}

/**
 * Returns the same element when nothing in it is decided, which callers test with `===`. Otherwise
 * the result may be one element, several or none.
 */
function decide(old: XmlElement, verdict: Verdict): Replacement {
  if (old.name === "w:p") {
    if (!revisionsIn(old).some(({ marks }) => marks.some((mark) => verdict.marks.has(mark))))
      return old;
    // The paragraph is only noted here, because joining it needs its neighbours, which its
    // container sees.
    if (losesContent(markPropertiesOf(old), verdict)) verdict.joining.add(old.key);
  }
  if (old.name === "w:tr" && losesContent(child(old, "w:trPr"), verdict))
    return rangeMarkersIn(old);
  if (old.name === "w:tc" && losesContent(child(old, "w:tcPr"), verdict))
    return rangeMarkersIn(old);
  // The mark lies inside the numbering that it describes, so the whole element goes and not just
  // the mark.
  if (old.name === "w:numPr" && losesContent(old, verdict)) return [];
  // A formula object keeps its mark two levels down: for `m:f`, in the `m:ctrlPr` of its `m:fPr`.
  if (
    old.name.startsWith("m:") &&
    losesContent(child(child(old, `${old.name}Pr`), "m:ctrlPr"), verdict)
  )
    return [];
  if (verdict.marks.has(old)) return decideMark(old, verdict);
  const inner = mapChildren(old, (each) =>
    each.name === "mc:Fallback" ? each : decide(each, verdict),
  );
  return inner === old ? old : tidied(old, withDecidedProperties(old, inner, verdict), verdict);
}

/** Whether one of these properties is a mark whose decision removes what they describe. */
function losesContent(properties: XmlElement | undefined, verdict: Verdict): boolean {
  return elementsOf(properties).some((mark) => verdict.marks.has(mark) && removes(mark, verdict));
}

function removes(mark: XmlElement, { accepts }: Verdict): boolean {
  return accepts
    ? isDeletionMark(mark) || mark.name === "w:cellDel"
    : isInsertionMark(mark) || mark.name === "w:cellIns";
}

/**
 * A record of changed properties vanishes, removed content leaves only its markers, and kept
 * content takes the place of its mark after the marks nested in it are decided.
 */
function decideMark(mark: XmlElement, verdict: Verdict): Replacement {
  if (!isInsertionMark(mark) && !isDeletionMark(mark)) return [];
  if (removes(mark, verdict)) return markersIn(mark);
  const content = mapChildren(mark, (each) => decide(each, verdict));
  return elementsOf(mark.name === "w:del" ? undeleted(content) : content);
}

function undeleted(parent: XmlElement): XmlElement {
  return mapChildren(parent, (each) => {
    // A `w:del` still found here is undecided, so its text has to stay named as deleted.
    if (each.name === "w:del" || each.name === "w:txbxContent") return each;
    return undeleted(namedForDeletion(each, false));
  });
}

/** The bookmark and comment markers, which are kept when the text around them is removed. */
function markersIn(parent: XmlElement): XmlElement[] {
  return elementsOf(parent).flatMap((each) => {
    if (each.name !== "w:r") return isMarker(each) ? each : markersIn(each);
    const kept = elementsOf(each).filter(
      (content) => content.name === "w:rPr" || isMarker(content),
    );
    // A run with `w:rPr`, `w:t` and a marker keeps the first and last. Without a marker nothing of
    // it stays, not even its formatting.
    return kept.some(isMarker) ? withChildren(each, kept) : [];
  });
}

/**
 * Completes a decision on properties. The decided marks are already removed from `inner`; rejecting
 * a property change also restores the old properties.
 */
function withDecidedProperties(
  old: XmlElement,
  inner: XmlElement,
  { accepts, marks }: Verdict,
): XmlElement {
  // Looked up in `old`, because a decided record is already gone from `inner`.
  const record = child(old, `${old.name}Change`);
  const restored =
    record && marks.has(record) && !accepts ? restoredProperties(inner, record) : inner;
  const merge = child(old, "w:cellMerge");
  if (!merge || !marks.has(merge)) return restored;
  const value = merge.attributes[accepts ? "w:vMerge" : "w:vMergeOrig"];
  // With no value for this side of the decision, the cell is not merged at all.
  if (!value) return without(restored, "w:vMerge");
  return withProperty(
    restored,
    "w:vMerge",
    valued("w:vMerge", value === "rest" ? "restart" : "continue"),
  );
}

/**
 * Runs only for elements whose content changed, so one that was empty from the start is not
 * dropped.
 */
function tidied(old: XmlElement, changed: XmlElement, verdict: Verdict): Replacement {
  if (isStoryContainer(changed)) return withoutMarks(stillClosed(old, changed), verdict.joining);
  if (changed.name === "w:tbl")
    return rowsOf(changed).length > 0
      ? withMergesRestarted(old, changed, (cell) => decide(cell, verdict) as XmlElement)
      : rangeMarkersIn(changed);
  if (changed.name === "w:tr" && cellsOf(changed).length === 0) return rangeMarkersIn(changed);
  if (DROPPED_WHEN_EMPTIED.has(changed.name) && isEmpty(changed)) return [];
  const updated =
    changed.name === "w:sdt"
      ? withDecidedPrompt(old, afterContentChange(old, changed), verdict.accepts)
      : afterContentChange(old, changed);
  if (!BLOCK_WRAPPERS.has(changed.name) || changed.name === "w:sdtContent") return updated;
  // Tested with `old`, since the verdict holds elements as they were before the walk.
  if (verdict.unwrapped.has(old)) return elementsOf(child(updated, "w:sdtContent"));
  if (descendant(old, "w:p"))
    return descendant(updated, "w:r") ? updated : unlessEmptied(old, updated);
  return isEmpty(child(updated, "w:sdtContent") ?? updated) ? [] : updated;
}

/**
 * A property element is empty only without children. Elsewhere an element's own properties don't
 * count: `m:r` with just `m:rPr` is empty, `w:rPr` with `w:b` is not.
 */
function isEmpty(parent: XmlElement): boolean {
  const isProperties = parent.name.endsWith("Pr");
  return elementsOf(parent).every(
    ({ name }) => !isProperties && (OWN_PROPERTIES.has(name) || /^m:.*Pr$/.test(name)),
  );
}
