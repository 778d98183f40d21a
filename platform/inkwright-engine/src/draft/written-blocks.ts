// Adds what somebody wrote to a document as a careful colleague would: it looks like the paragraphs around it.
import { isSentence } from "@kyr/node-kit/prose.ts";
import {
  comesNext,
  isFirst,
  type TypedNumber,
  typedNumberIn,
} from "@kyr/node-kit/typed-numbers.ts";
import { insertBlocks } from "../edits/blocks.ts";
import { updateElement } from "../edits/rewrite.ts";
import { replaceRange } from "../edits/text.ts";
import { blocksOf } from "../model/blocks.ts";
import { lookOf } from "../model/look.ts";
import { plainTextOf } from "../model/pieces.ts";
import { headingLevelOf } from "../model/styles.ts";
import type { XmlElement } from "../xml/tree.ts";
import { isInCapitals, kindOfBlock } from "./kinds.ts";
import {
  type Model,
  modelForHeading,
  modelForPoint,
  modelForSubtitle,
  modelForText,
  modelForTypedPoint,
  type Neighbourhood,
  typedBulletIn,
} from "./neighbours.ts";
import { type NumberedText, type Numbering, numberingAt } from "./numbering-place.ts";
import type { BlockRange, WrittenBlock, WrittenRun } from "./types.ts";
import type { Reference, Workspace } from "./workspace.ts";
import { newLike, newLikeText } from "./written-paragraph.ts";

/** A block that is to be inserted, with all that is written with it, and the items that were inserted already. */
interface Insertion extends Neighbourhood {
  block: WrittenBlock;
  number: TypedNumber | null;
  previous: WrittenBlock | undefined;
  next: WrittenBlock | undefined;
  items: readonly NewItem[];
}

interface NewItem {
  list: NonNullable<WrittenBlock["list"]>;
  paragraph: XmlElement;
}

/** `known` has the automatic numbers by which the writer knows the blocks, by index. */
export function insertWritten(
  workspace: Workspace,
  reference: Reference,
  at: number,
  written: readonly WrittenBlock[],
  known: ReadonlyMap<number, string>,
): BlockRange {
  const container = workspace.read(reference);
  const blocks = [...blocksOf(container)];
  const kinds = blocks.map((block) => kindOfBlock(lookOf(workspace.settled()), block));
  const numbering = numberingAt(workspace.settled(), container, at, known);
  const items: NewItem[] = [];
  for (const [offset, block] of written.entries()) {
    const index = at + offset;
    const place = { look: lookOf(workspace.settled()), blocks, kinds, index };
    const number = block.isProse ? null : typedNumberIn(textOf(block));
    const [previous, next] = [written[offset - 1], nextBeside(written, offset)];
    const model = modelFor({ ...place, block, number, previous, next, items }, numbering);
    const runs = runsFor(place, block, number, model);
    const isLike = model !== null && model !== "new list";
    const { style, list } = block;
    const added = { runs, style: model ? null : style, list: model === "new list" ? list : null };
    const made = isLike
      ? newLike(workspace, model, runs)
      : newLikeText(workspace, { container, at }, added);
    const look = lookOf(workspace.settled());
    const item = look.itemOf(made);
    const isKept = model === null || (isLike && model.number === undefined);
    const names = item && number && isKept ? numbering.numbersAt(item) : [];
    const paragraph = names.some((name) => repeats(number!, name))
      ? replaceRange(made, { begin: 0, end: lengthOf(number!) }, "", workspace.editing).paragraph
      : made;
    blocks.splice(index, 0, paragraph);
    kinds.splice(index, 0, kindOfBlock(look, paragraph));
    numbering.pass(look, paragraph, number?.written);
    if (block.list) items.push({ list: block.list, paragraph });
  }
  const added = blocks.slice(at, at + written.length);
  workspace.update((state) =>
    updateElement(state, container.key, (current) => insertBlocks(current, at, added)),
  );
  return { index: at, count: written.length };
}

/** The text of a block with the number that it was written with. */
function textOf({ list, runs }: WrittenBlock): string {
  const marker = list?.kind === "numbered" ? list.marker : "";
  return marker + runs.map(({ text }) => text).join("");
}

/** The next block that is no bulleted point of this one. */
function nextBeside(blocks: readonly WrittenBlock[], index: number): WrittenBlock | undefined {
  const level = blocks[index]!.list?.level ?? 0;
  const isPoint = (list: WrittenBlock["list"] = null) =>
    list?.kind === "bullet" && list.level > level;
  let next = index + 1;
  while (isPoint(blocks[next]?.list)) next++;
  return blocks[next];
}

/** The text of a new block with the number that it gets, and in capitals where such titles are typed so. */
function runsFor(
  place: Neighbourhood,
  block: WrittenBlock,
  number: TypedNumber | null,
  model: Model | "new list" | null,
): readonly WrittenRun[] {
  const marker = block.list?.kind === "numbered" ? block.list.marker : "";
  const written = [{ text: marker, bold: false, italic: false }, ...block.runs];
  if (!model) return withOpening(written, 0, "");
  if (model === "new list") return withOpening(written, marker.length, "");
  const opening = number ? lengthOf(number) : typedBulletIn(textOf(block)).length;
  const isReplaced = model.number !== undefined && block.list?.kind !== "bullet";
  const runs = withOpening(written, isReplaced ? opening : 0, model.number ?? model.indent ?? "");
  return (block.style || block.isTitle) && hasTitlesInCapitals(place, model.like)
    ? runs.map((run) => ({ ...run, text: run.text.toUpperCase() }))
    : runs;
}

/** Whether a number such as "2.1 " stands beside an automatic one of the same level, or "3 " beside itself. */
function repeats({ path, written }: TypedNumber, automatic: TypedNumber): boolean {
  if (/^\d+$/.test(written)) return automatic.path.join() === written;
  return automatic.path.length === path.length;
}

const lengthOf = ({ indent, written, gap }: TypedNumber) => (indent + written + gap).length;

/** Whether a document types all titles of the kind of this one in capitals. */
function hasTitlesInCapitals({ blocks, kinds }: Neighbourhood, title: XmlElement): boolean {
  const kind = kinds[blocks.indexOf(title)];
  return blocks.every((block, at) => kinds[at] !== kind || isInCapitals(plainTextOf(block)));
}

/** The runs with another text in place of their first characters. */
function withOpening(runs: readonly WrittenRun[], length: number, typed: string): WrittenRun[] {
  let left = length;
  const rest = runs.map((run) => {
    const text = run.text.slice(left);
    left = Math.max(0, left - run.text.length);
    return { ...run, text };
  });
  const filled = rest.filter(({ text }) => text !== "");
  const first = runs.find(({ text }) => text !== "");
  // The gap after "§ 2" may be a line break, which a "§ 3" that stands alone has no use for.
  const text = filled.length > 0 ? typed : typed.trimEnd();
  return text === "" ? filled : [{ bold: false, italic: false, ...first, text }, ...filled];
}

/** The model of a new block; null for the text around it. */
function modelFor(insertion: Insertion, numbering: Numbering): Model | "new list" | null {
  const { block, number } = insertion;
  const { style, list, isTitle } = block;
  const indented = list && modelByIndent(insertion, list);
  if (indented) return indented;
  if (list?.kind === "bullet") return modelForPoint(insertion, list.level) ?? "new list";
  const numbered = number && numberedText(insertion, number);
  const found = numbered && numbering.modelFor(numbered);
  if (style) return headingLike(insertion, Number(style.slice(-1)), found);
  if (found) return found;
  if (!list && typedBulletIn(textOf(block))) return modelForTypedPoint(insertion);
  if (!list) return modelForText(insertion, textOf(block), isTitle ?? false);
  return numbered?.beginsList ? "new list" : null;
}

function numberedText({ block, previous, next }: Insertion, number: TypedNumber): NumberedText {
  const { style, runs } = block;
  const following = next && !next.isProse ? typedNumberIn(textOf(next)) : null;
  return {
    number,
    standsOut: style !== null || runs.every(({ bold }) => bold),
    isSentence: isSentence(textOf(block)),
    beginsList: isFirst(number) && following !== null && comesNext(following.path, number.path),
    isIntroduced: previous !== undefined && !previous.list && /:\s*$/.test(textOf(previous)),
  };
}

/** An item stands beside the last new one that is indented like it, and an indented one a level below that above it. */
function modelByIndent(
  { look, blocks, index, items }: Insertion,
  { kind, level }: NonNullable<WrittenBlock["list"]>,
): Model | "new list" | null {
  const outer = items.findLastIndex(({ list }) => list.level < level);
  const peer = items.findLast(
    ({ list }, at) => at > outer && list.level === level && list.kind === kind,
  );
  if (peer && look.itemOf(peer.paragraph) && (level > 0 || kind === "bullet"))
    return { like: peer.paragraph, number: "" };
  const parent = items[outer]?.paragraph ?? blocks[index - 1];
  const item = parent?.name === "w:p" ? look.itemOf(parent) : null;
  if (level === 0 || !parent || (!item && outer < 0)) return null;
  const inner = item && (outer < 0 ? Math.min(level, item.level + 1) : item.level + 1);
  const format = inner === null ? undefined : item?.list.levels[inner]?.format;
  const isOfKind = format && (format === "bullet") === (kind === "bullet");
  return isOfKind ? { like: parent, level: inner!, number: "" } : "new list";
}

/** A heading looks like those of its level. Some documents have titles and clauses that only look like headings. */
function headingLike(place: Neighbourhood, level: number, found: Model | null): Model | null {
  const { look } = place;
  const isOfLevel = found && headingLevelOf(look.styles, found.like) === level;
  const isBeside =
    found && (found.level === undefined || look.itemOf(found.like)?.level === found.level);
  if (isOfLevel && isBeside) return found;
  return (
    modelForHeading(place, level) ?? (isBeside ? found : null) ?? modelForSubtitle(place, level)
  );
}
