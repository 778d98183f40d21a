// The engine gives no range for a tracked paragraph mark, row or cell. Unless it names the holder,
// such a revision is located by deciding it in the draft and seeing which tags disappeared or
// moved.
import type { Draft, DraftRevision, RevisionHolder } from "./draft.ts";
import { BODY_ELEMENTS } from "./pointers.ts";
import { isContentType, REMOVED_BY_REJECTING, type RevisionType } from "./revision-types.ts";
import { type ParagraphTags, pointerOf, type TaggedParagraph, tagged } from "./tags.ts";

/** The block, row or cell that a revision concerns as a whole. */
export interface Place {
  kind: "paragraph" | "table" | "row" | "cell";
  pointer: string;
}

const INDEX = /^\d+$/;
const CELL = /\/cells\/\d+$/;
const ROW = /\/rows\/\d+$/;
const BODY_DEPTH = BODY_ELEMENTS.split("/").length;

/** A content revision without ranges. Without a `holder`, placing it takes a pass over the body. */
export type Anchorless = Pick<DraftRevision, "id" | "type" | "holder">;

/** The body's content revisions without ranges, the first of each id. */
export function anchorlessIn(
  revisions: readonly DraftRevision[],
  conflicting: ReadonlySet<string>,
): Anchorless[] {
  const inBody = revisions.filter(({ story }) => story.kind === "body");
  return [...Map.groupBy(inBody, ({ id }) => id)].flatMap(([id, alike]) => {
    const first = alike.find(({ anchors }) => anchors.length === 0);
    if (!first || !isContentType(first.type) || conflicting.has(id)) return [];
    // Revisions that share an id act together, so the holder of one is not their place.
    return alike.length === 1 ? first : { id, type: first.type };
  });
}

/** The place of each revision by its id, where one is found. The decisions stay in the draft. */
export function placeAnchorless(
  draft: Draft,
  tags: ParagraphTags,
  revisions: readonly Anchorless[],
): Map<string, Place | undefined> {
  const named = revisions.flatMap(({ id, holder }) =>
    holder ? [[id, placeOf(holder, tags)] as const] : [],
  );
  const unnamed = revisions.filter(({ holder }) => holder === undefined);
  return new Map([...named, ...placeByDeciding(draft, tags, unnamed)]);
}

function placeOf({ kind, paragraph }: RevisionHolder, tags: ParagraphTags): Place | undefined {
  const pointer = pointerOf(tags, paragraph);
  if (pointer === undefined) return undefined;
  if (kind === "paragraph") return { kind, pointer };
  const below = kind === "row" ? "/cells/" : "/elements/";
  return { kind, pointer: pointer.slice(0, pointer.lastIndexOf(below)) };
}

function placeByDeciding(draft: Draft, tags: ParagraphTags, revisions: readonly Anchorless[]) {
  const places = new Map<string, Place | undefined>();
  if (revisions.length === 0) return places;
  let before = tagged(draft.body().content(), tags);
  for (const { id, type } of revisions) {
    const decision = REMOVED_BY_REJECTING.has(type) ? "reject" : "accept";
    if (draft.revisions()[decision]({ ids: [id] }).decided.length === 0) continue;
    const after = tagged(draft.body().content(), tags);
    places.set(id, difference(before, after, tags, type));
    before = after;
  }
  return places;
}

function difference(
  before: readonly TaggedParagraph[],
  after: readonly TaggedParagraph[],
  { pointers }: ParagraphTags,
  type: RevisionType,
): Place | undefined {
  const remaining = new Set(after.flatMap(({ numbers }) => numbers));
  const gone = before.flatMap(({ numbers }) => numbers.filter((tag) => !remaining.has(tag)));
  if (gone.length > 0) {
    const inBody = pointers.filter((pointer) => !pointer.includes("#"));
    const gonePointers = gone.map((tag) => pointers[tag]!);
    return removed(gonePointers, inBody, type);
  }
  const holders = new Map<number, TaggedParagraph>();
  for (const paragraph of before) for (const tag of paragraph.numbers) holders.set(tag, paragraph);
  const tag = firstJoined(after, holders) ?? firstRewritten(after, holders);
  return tag === undefined ? undefined : { kind: "paragraph", pointer: pointers[tag]! };
}

type Holders = ReadonlyMap<number, TaggedParagraph>;

/** The first tag that is now followed, in its own paragraph, by the tag of another. */
function firstJoined(after: readonly TaggedParagraph[], holders: Holders): number | undefined {
  for (const { numbers } of after) {
    const joined = numbers.find(
      (tag, at) => at + 1 < numbers.length && holders.get(tag) !== holders.get(numbers[at + 1]!),
    );
    if (joined !== undefined) return joined;
  }
  return undefined;
}

function firstRewritten(after: readonly TaggedParagraph[], holders: Holders): number | undefined {
  return after.find(({ numbers: [first], text }) => {
    const old = first === undefined ? undefined : holders.get(first);
    return old !== undefined && old.numbers[0] === first && old.text !== text;
  })?.numbers[0];
}

/** The block, row or cell that lost all its paragraphs, when all removed paragraphs lie in one. */
function removed(
  gone: readonly string[],
  pointers: readonly string[],
  type: RevisionType,
): Place | undefined {
  const isGone = new Set(gone);
  const emptied = sharedAncestors(gone).filter((candidate) => {
    const held = pointers.filter((pointer) => isWithin(pointer, candidate));
    return held.length > 0 && held.every((pointer) => isGone.has(pointer));
  });
  const cell = type.startsWith("table-cell-") && emptied.findLast((each) => CELL.test(each));
  if (cell) return { kind: "cell", pointer: cell };
  const row = emptied.findLast((each) => ROW.test(each));
  if (row) return { kind: "row", pointer: row };
  const [pointer] = emptied;
  if (pointer === undefined) return undefined;
  if (CELL.test(pointer)) return { kind: "cell", pointer };
  const isTable = pointers.some((each) => each.startsWith(`${pointer}/rows/`));
  return { kind: isTable ? "table" : "paragraph", pointer };
}

/** The pointers of the blocks, rows and cells that hold all of these, outermost first. */
function sharedAncestors(pointers: readonly string[]): string[] {
  const parts = pointers[0]!.split("/");
  return parts
    .flatMap((part, at) =>
      at >= BODY_DEPTH && INDEX.test(part) ? parts.slice(0, at + 1).join("/") : [],
    )
    .filter((ancestor) => pointers.every((pointer) => isWithin(pointer, ancestor)));
}

function isWithin(pointer: string, ancestor: string): boolean {
  return pointer === ancestor || pointer.startsWith(`${ancestor}/`);
}
