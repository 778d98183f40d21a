// Which paragraph of a document a new one looks like: the one from whose number it goes on, the nearest one
// of its kind, or the text around it.
import { isRunningText } from "@kyr/node-kit/prose.ts";
import { typedNumberIn } from "@kyr/node-kit/typed-numbers.ts";
import { formOfNumber } from "./continuations.ts";
import type {
  Block,
  Container,
  Continuation,
  KnownNumbers,
  Paragraph,
  WrittenBlock,
} from "./types.ts";

/** A block that is to be inserted at a position, and what was written before it, and after it and its points. */
export interface WrittenPlace {
  container: Container;
  index: number;
  block: WrittenBlock;
  previous: WrittenBlock | undefined;
  next: WrittenBlock | undefined;
  known: KnownNumbers;
}

/** The paragraph that a new one looks like, and what becomes of its number. */
export type Model = Omit<Continuation, "replaces">;

type NumberedItem = Extract<WrittenBlock["list"], { kind: "numbered" }>;

/** The model of a new block; null for the text around it. */
export function modelFor(place: WrittenPlace): Model | "new list" | null {
  const { container, index, block, known } = place;
  const { style, list, isProse, isTitle } = block;
  if (list?.kind === "bullet") return modelForPoint(place, list.level);
  const continued = isProse
    ? null
    : container.continuationAt(index, numberedTextOf(block), list?.level, known);
  if (list) return modelForItem(place, list, continued);
  const found = continued && (typedTitleLike(place, continued) ?? continued);
  if (style) return modelForHeading(place, Number(style.slice(-1)), found);
  return (
    found ??
    modelBesideTab(place) ??
    modelBelowTitle(place) ??
    (isTitle ? modelForTitle(place) : null) ??
    modelBetweenLines(place)
  );
}

export function textOf({ runs }: Pick<WrittenBlock, "runs">): string {
  return runs.map(({ text }) => text).join("");
}

/** The text with the number that it was written with. */
export function numberedTextOf(block: WrittenBlock): string {
  return (block.list?.kind === "numbered" ? block.list.marker : "") + textOf(block);
}

function paragraphAt(container: Container, index: number): Paragraph | undefined {
  const block = container.blocklevels()[index];
  return block?.type === "paragraph" ? block : undefined;
}

function kindOf(block: Block): string {
  return block.type === "paragraph" ? block.kind() : "table";
}

/** A model whose number, if it has one, is automatic. */
function like(from: number, rest: Partial<Model> = {}): Model {
  return { from, level: null, opening: 0, typed: "", restarts: false, ...rest };
}

/** The nearest paragraph of a kind, those above first. */
function nearest(
  { container, index }: WrittenPlace,
  isPeer: (paragraph: Paragraph, at: number) => boolean,
): Model | null {
  const held = container.blocklevels();
  const isFound = (block: Block, at: number) => block.type === "paragraph" && isPeer(block, at);
  const above = held.slice(0, index).findLastIndex(isFound);
  const from = above < 0 ? held.findIndex(isFound) : above;
  return from < 0 ? null : like(from);
}

const isTitle = (paragraph: Paragraph) => paragraph.kind().startsWith("title");

/**
 * The nearest title, or a line above some text that only its capitals make one. The first line of a document is its
 * own title, and that of no section.
 */
function modelForTitle(place: WrittenPlace): Model | null {
  const kinds = place.container.blocklevels().map(kindOf);
  const isAboveText = (at: number) => kinds.slice(at + 1).find(Boolean) === "text";
  return (
    nearest(place, (paragraph, at) => at > 0 && isTitle(paragraph)) ??
    nearest(place, (_, at) => at > 0 && kinds[at]!.startsWith("capitals") && isAboveText(at))
  );
}

/**
 * Below a title, text looks like that below others of its kind, and so does another title, such as "DEFINITIONS"
 * below "ARTICLE I".
 */
function modelBelowTitle(place: WrittenPlace): Model | null {
  const { container, index, block } = place;
  const kinds = container.blocklevels().map(kindOf);
  const above = kinds.slice(0, index).findLast(Boolean) ?? "";
  if (!/^(?:title|heading|capitals)/.test(above)) return null;
  let upper = "";
  const titles = kinds.map((kind) => {
    const title = upper;
    upper = kind || upper;
    return title;
  });
  const peer = (kind: string, isAlike = (title: string) => title === above) =>
    nearest(place, (_, at) => at !== index && kinds[at]!.startsWith(kind) && isAlike(titles[at]!));
  if (!isRunningText(textOf(block))) return peer("title") ?? peer("line");
  const isHeading = (title: string) => title.startsWith("heading");
  return peer("text") ?? (isHeading(above) ? peer("text", isHeading) : null);
}

/** Beside a line with a tab, as in a price list or a CV, another one has its tab stops. */
function modelBesideTab({ container, index, block }: WrittenPlace): Model | null {
  const isTabbed = (text: string) => /\S\t/.test(text) && !typedNumberIn(text)?.gap.includes("\t");
  if (!isTabbed(textOf(block))) return null;
  const from = [index - 1, index].find((at) => {
    const paragraph = paragraphAt(container, at);
    if (!paragraph || paragraph.list() || /^(?:title|heading)/.test(paragraph.kind())) return false;
    return isTabbed(paragraph.asTextView().getPlainText());
  });
  return from === undefined ? null : like(from);
}

/** A line between two others, as in an address, looks like them. */
function modelBetweenLines({ container, index, block }: WrittenPlace): Model | null {
  const [above, below] = [index - 1, index].map((at) => paragraphAt(container, at)?.kind());
  const isBetween = above === below && above?.startsWith("line");
  return isBetween && !isRunningText(textOf(block)) ? like(index - 1) : null;
}

function modelForHeading(place: WrittenPlace, level: number, found: Model | null): Model | null {
  const isPeer = (paragraph: Paragraph) => paragraph.headingLevel() === level;
  const continued = found?.level === null && paragraphAt(place.container, found.from);
  if (continued && isPeer(continued)) return found;
  // Some documents have titles and clauses that only look like headings, or have another level.
  return nearest(place, isPeer) ?? (continued ? found : null) ?? modelForTitle(place);
}

/** Where titles have typed numbers, "**3. Law**" is one of them and no third item of the list above it. */
function typedTitleLike(place: WrittenPlace, { from }: Continuation): Model | null {
  const { container, block } = place;
  const isTitled = block.style || (block.isTitle && block.runs.every(({ bold }) => bold));
  const peer = paragraphAt(container, from);
  if (!isTitled || !peer?.list() || peer.headingLevel() !== null) return null;
  const kind = `title ${formOfNumber(textOf(block))}`;
  return nearest(place, (paragraph) => paragraph.kind() === kind);
}

/** The level of a point beside another: one inside a numbered item may be written without its indentation. */
function levelBeside({ container, index, previous }: WrittenPlace, from: number, level: number) {
  const listAt = (at: number) => paragraphAt(container, at)?.list();
  const above = listAt(index - 1);
  if (above && previous?.list?.kind === "bullet") return above.level + level - previous.list.level;
  let outer = index - 1;
  while (outer >= 0 && !((listAt(outer)?.level ?? Infinity) <= level)) outer--;
  return listAt(outer)?.kind === "bullet" ? level : listAt(from)!.level;
}

function modelForPoint(place: WrittenPlace, level: number): Model | "new list" {
  const { container, index, block } = place;
  const beside = [index - 1, index];
  const from = beside.find((at) => paragraphAt(container, at)?.list()?.kind === "bullet");
  if (from !== undefined) return like(from, { level: levelBeside(place, from, level) });
  const typed = container.continuationAt(index, `- ${textOf(block)}`);
  const isPeer = (paragraph: Paragraph) => {
    const list = paragraph.list();
    return list?.kind === "bullet" && list.level === level;
  };
  const other = typed && beside.includes(typed.from) ? null : nearest(place, isPeer);
  return other ?? (typed ? { ...typed, opening: 0 } : "new list");
}

/** Whether a typed number is that of the next paragraph, or of a document that types all of them. */
function isTypedAtPlace(container: Container, index: number, { from, typed }: Model): boolean {
  if (typed === "" || from < index) return false;
  const held = container.blocklevels();
  const isAutomatic = (block: Block) =>
    block.type === "paragraph" && block.list()?.kind === "numbered";
  return !held.slice(index, from).some(kindOf) || !held.some(isAutomatic);
}

/** The number that "2. " and "{#2} " stand for. */
function figureIn(marker = ""): number {
  return Number(/\d+/.exec(marker)?.[0]);
}

/** Where no number in the document tells, that of Markdown's own lists counts. */
function modelForItem(
  { container, index, block, previous, next }: WrittenPlace,
  { level, marker }: NumberedItem,
  found: Continuation | null,
): Model | "new list" | null {
  const above = paragraphAt(container, index - 1);
  const item = above?.list();
  const number = figureIn(marker);
  const joined = like(index - 1, { level, opening: marker.length });
  const last = item && previous?.list?.kind === "numbered" ? previous.list : null;
  const lastNumber = figureIn(last?.marker);
  // Markdown also numbers a list 1, 1, 1, but the "1." that is a sentence below a title is the title's own.
  const isAlike = previous && isRunningText(textOf(previous)) === isRunningText(textOf(block));
  const isNext = number === lastNumber + 1 || (number === lastNumber && (isAlike || !found));
  if (level === last?.level && isNext) return { ...joined, level: null };
  const isFollowed = next?.list?.kind === "numbered";
  const beginsList = number === 1 && isFollowed && next.list?.level === level;
  const isOfPoint = item?.kind === "bullet" && level > 0;
  // Below a text, "1." is the first of a new list, and no point of the last item above.
  const isElsewhere = found?.replaces || (found?.level && !item);
  // The parties below a new "between:" are no clauses, even if "1." is the next one.
  const isIntroduced = previous && !previous.list && /:\s*$/.test(textOf(previous));
  const isOfBelow = isIntroduced && found && found.from >= index && !found.restarts;
  const isOwnList =
    beginsList && (isElsewhere || isOfBelow) && !isTypedAtPlace(container, index, found);
  if (found && !isOwnList && !isOfPoint) return found;
  const isBelowPeer = item?.level === level && above?.headingLevel() === null;
  const joinsAbove = level > 0 || (number === 1 && !last && isBelowPeer);
  if (item?.kind === "numbered" && joinsAbove) return joined;
  return number === 1 && isFollowed ? "new list" : null;
}
