import { paragraphsOf } from "../../model/blocks.ts";
import { storyPartsOf } from "../../model/parts.ts";
import { plainTextOf, textBoxesIn } from "../../model/pieces.ts";
import { type Revision, revisionsOf } from "../../model/revisions.ts";
import type { PackageState } from "../../package/package.ts";
import type { XmlElement } from "../../xml/tree.ts";

/** What one author inserted or deleted in one place, however often they stopped; or one other change. */
export interface Change extends Pick<Revision, "type" | "scope" | "author" | "preview" | "move"> {
  readonly revisions: readonly Revision[];
}

/** More than the length of any paragraph. Each one starts this much behind the one before. */
const PARAGRAPH_ROOM = 2 ** 30;

/** A stretch of the document. It ends where the next paragraph starts if it holds a paragraph mark. */
interface Extent {
  readonly begin: number;
  readonly end: number;
}

/** A change that is still being put together. */
interface OpenChange extends Change {
  readonly revisions: Revision[];
  readonly begin: number;
  end: number;
  preview: string;
  scope: Revision["scope"];
  move?: string;
}

/**
 * The tracked changes as a person sees them. Touching insertions of one author are one change, and so
 * are touching deletions. A deletion stands together with the insertion that replaces it, and comes first. A row replaces
 * nothing and is replaced by nothing: each has its own subject, such as a person in a list. Nor does moved text, whose
 * old and new place stand together.
 */
export function changesOf(state: PackageState): Change[][] {
  const revisions = revisionsOf(state);
  if (revisions.length === 0) return [];
  const starts = startsFor(revisions, state);
  const groups: OpenChange[][] = [];
  /** The group that holds the latest insertion or deletion of each author. */
  const latest = new Map<string, OpenChange[]>();
  for (const revision of revisions) {
    const { type, author } = revision;
    const extent = extentOf(revision, starts);
    const touched = (kind: string) => {
      const group = latest.get(`${kind} ${author}`) ?? [];
      const change = group.find((each) => each.type === kind);
      return extent && change && isTouching(change, extent) ? { change, group } : undefined;
    };
    const like = touched(type);
    const own = like && belongsTo(like.change, revision) ? like : undefined;
    const other = touched(type === "insertion" ? "deletion" : "insertion");
    const group = own?.group ?? (other && replaces(other, revision) ? other.group : []);
    const fresh = { ...revision, ...(extent ?? NOWHERE), revisions: [revision] };
    if (own) extend(own.change, revision, extent!);
    else if (type === "deletion") group.unshift(fresh);
    else group.push(fresh);
    if (group.length === 1 && !own) groups.push(group);
    latest.set(`${type} ${author}`, group);
  }
  return [...Map.groupBy(groups, ([first], index) => first!.move ?? index).values()].map((parts) =>
    parts.flat(),
  );
}

/** Of the changes that are one because they move text, what is at its new place, or places. */
export function newPlaceOf(changes: readonly Change[]): Change | undefined {
  const places = changes.filter(({ type, move }) => type === "insertion" && move !== undefined);
  const [first] = places;
  return (
    first && {
      ...first,
      preview: places.map(({ preview }) => preview).join("\n"),
      revisions: places.flatMap(({ revisions }) => revisions),
    }
  );
}

/** Whether a change is no part of a replacement. */
function standsAlone({ scope, move }: Pick<Change, "scope" | "move">): boolean {
  return scope === "row" || move !== undefined;
}

/**
 * Whether a touching revision and the only change of a group are the two parts of a replacement. Backspace leaves the
 * deletion behind what is typed next.
 */
function replaces(
  { change, group }: { change: Change; group: readonly Change[] },
  revision: Revision,
): boolean {
  const isInOrder = revision.type === "insertion" || isInSameParagraph(change, revision);
  return group.length === 1 && isInOrder && !standsAlone(change) && !standsAlone(revision);
}

/** Whether a touching revision continues a change. What is written in a moved paragraph goes with it. */
function belongsTo(change: Change, revision: Revision): boolean {
  return change.move === revision.move || isInSameParagraph(change, revision);
}

function isInSameParagraph({ revisions }: Change, { paragraph }: Revision): boolean {
  return revisions.at(-1)!.paragraph === paragraph;
}

const NOWHERE: Extent = { begin: -1, end: -1 };

function isTouching(change: Extent, { begin }: Extent): boolean {
  return change.begin <= begin && begin <= change.end;
}

function extend(change: OpenChange, revision: Revision, { begin, end }: Extent): void {
  const gap = begin % PARAGRAPH_ROOM === 0 ? "\n" : "";
  change.revisions.push(revision);
  if (revision.move !== undefined) change.move = revision.move;
  // The text of a row holds that of the revisions inside it.
  if (end <= change.end) return;
  change.end = end;
  change.preview += gap + revision.preview;
  if (change.scope !== revision.scope) change.scope = "text";
}

/** Where the paragraphs of these revisions start. Stories don't touch each other. */
function startsFor(revisions: readonly Revision[], state: PackageState): Map<XmlElement, number> {
  const wanted = new Set(
    revisions.flatMap(({ paragraph, holder }) => [
      paragraph,
      holder?.paragraph,
      holder?.paragraphs.at(-1),
    ]),
  );
  const hasTextBoxes = revisions.some(({ story }) => story === "textbox");
  const starts = new Map<XmlElement, number>();
  let index = 0;
  const visit = (story: XmlElement) => {
    const paragraphs = paragraphsOf(story);
    index++;
    for (const paragraph of paragraphs) {
      if (wanted.has(paragraph)) starts.set(paragraph, index * PARAGRAPH_ROOM);
      index++;
    }
    if (hasTextBoxes) for (const paragraph of paragraphs) textBoxesIn(paragraph).forEach(visit);
  };
  for (const { root } of storyPartsOf(state)) visit(root);
  return starts;
}

/** What an insertion or deletion covers; nothing for another change. */
function extentOf(
  { type, anchors, paragraph, holder }: Revision,
  starts: ReadonlyMap<XmlElement, number>,
): Extent | undefined {
  if (!paragraph || (type !== "insertion" && type !== "deletion")) return undefined;
  const start = starts.get(holder?.paragraph ?? paragraph);
  if (start === undefined) return undefined;
  const [text] = anchors;
  if (!holder) return text && { begin: start + text.begin, end: start + text.end };
  const end = starts.get(holder.paragraphs.at(-1)!)! + PARAGRAPH_ROOM;
  if (holder.kind !== "paragraph") return { begin: start, end };
  return { begin: start + (text?.begin ?? plainTextOf(paragraph).length), end };
}
