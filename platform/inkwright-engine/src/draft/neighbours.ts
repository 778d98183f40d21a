// Which paragraph a new one without a number looks like: one of its kind, or null for the text around it.
import { BULLETS, isRunningText } from "@kyr/node-kit/prose.ts";
import { typedNumberIn } from "@kyr/node-kit/typed-numbers.ts";
import { computedFieldsIn } from "../model/computed-fields.ts";
import type { Look } from "../model/look.ts";
import type { ListItem } from "../model/numbering.ts";
import { liveTextOf, plainTextOf } from "../model/pieces.ts";
import { headingLevelOf } from "../model/styles.ts";
import type { XmlElement } from "../xml/tree.ts";

/** Which paragraph a new one looks like, and what becomes of its number. */
export interface Model {
  like: XmlElement;
  /** The level at which it stands in the list of `like`. */
  level?: number;
  /** What is typed in place of its number; "" if it gets an automatic one. Otherwise its text stays as it is. */
  number?: string;
  /** The tabs that are typed before its text. */
  indent?: string;
  /** Whether it is the first item of a new list like that of `like`. */
  restarts?: boolean;
}

/** The blocks of a container with their kinds, and the place of a new one among them. */
export interface Neighbourhood {
  look: Look;
  blocks: readonly XmlElement[];
  kinds: readonly string[];
  index: number;
}

/** The nearest block that passes a test, those above first. */
function nearest(
  { blocks, index }: Neighbourhood,
  test: (at: number, block: XmlElement) => boolean,
): Model | null {
  const isPeer = (block: XmlElement, at: number) => block.name === "w:p" && test(at, block);
  const above = blocks.slice(0, index).findLastIndex(isPeer);
  const below =
    above < 0 ? blocks.findIndex((block, at) => at >= index && isPeer(block, at)) : above;
  return below < 0 ? null : { like: blocks[below]! };
}

/** A text, which may be a title. */
export function modelForText(place: Neighbourhood, text: string, isTitle: boolean): Model | null {
  return (
    modelWithTabs(place, text) ??
    modelBelowTitle(place, text) ??
    (isTitle ? modelForTitle(place) : null) ??
    modelBetweenLines(place, text)
  );
}

/** A heading. Some documents have titles that only look like headings. */
export function modelForHeading(place: Neighbourhood, level: number): Model | null {
  return nearest(place, (_, block) => headingLevelOf(place.look.styles, block) === level);
}

/**
 * A heading of a level that no other has. Below one of several that begin the sections of the document, it looks like a
 * title within these that has text below it. Others are that of the contents, or captions.
 */
export function modelForSubtitle(place: Neighbourhood, level: number): Model | null {
  const { kinds, index } = place;
  const isAbove = (kind: string) => kind.startsWith("heading") && kind < `heading ${level}`;
  const section = kinds.slice(0, index).findLast(isAbove);
  const first = section ? kinds.indexOf(section) : -1;
  if (!section || first === kinds.lastIndexOf(section)) return modelForTitle(place);
  return nearest(
    place,
    (at, block) =>
      at > first && kinds[at]!.startsWith("title") && isAboveText(place, at) && !isCaption(block),
  );
}

function isCaption(paragraph: XmlElement): boolean {
  return computedFieldsIn(paragraph).some(({ instruction }) => instruction.keyword === "seq");
}

function isAboveText({ kinds }: Neighbourhood, at: number): boolean {
  return kinds.slice(at + 1).find(Boolean) === "text";
}

/**
 * The nearest title, or a line above some text that only its capitals make one. The first line of a document is its
 * own title, and that of no section.
 */
function modelForTitle(place: Neighbourhood): Model | null {
  const { kinds } = place;
  return (
    nearest(place, (at) => at > 0 && kinds[at]!.startsWith("title")) ??
    nearest(place, (at) => at > 0 && kinds[at]!.startsWith("capitals") && isAboveText(place, at))
  );
}

/**
 * Below a title, text looks like that below others of its kind, and so does another title, such as "DEFINITIONS"
 * below "ARTICLE I".
 */
function modelBelowTitle(place: Neighbourhood, text: string): Model | null {
  const { kinds, index } = place;
  const above = kinds.slice(0, index).findLast(Boolean) ?? "";
  if (!/^(?:title|heading|capitals)/.test(above)) return null;
  let upper = "";
  const titles = kinds.map((kind) => {
    const title = upper;
    upper = kind || upper;
    return title;
  });
  const peer = (kind: string, isAlike = (title: string) => title === above) =>
    nearest(place, (at) => at !== index && kinds[at]!.startsWith(kind) && isAlike(titles[at]!));
  if (!isRunningText(text)) return peer("title") ?? peer("line");
  const isHeading = (title: string) => title.startsWith("heading");
  return peer("text") ?? (isHeading(above) ? peer("text", isHeading) : null);
}

/**
 * A line with tabs, as in a price list or a CV, has the tab stops of one beside it. So do the amounts of each position
 * in a bill of quantities: elsewhere, a line is alike that has as many tabs and stands alone below the same kind of
 * text. It also has the tabs with which that one begins.
 */
function modelWithTabs(place: Neighbourhood, text: string): Model | null {
  const { look, blocks, kinds, index } = place;
  const count = tabsIn(text);
  if (count === 0) return null;
  const tabsAt = (at: number) => (blocks[at]?.name === "w:p" ? tabsIn(plainTextOf(blocks[at])) : 0);
  const kindAbove = (at: number) => {
    let above = at - 1;
    while (kinds[above] === "") above--;
    return kinds[above];
  };
  const isBeside = (at: number) => at === index - 1 || at === index;
  const isAlike = (at: number) =>
    tabsAt(at) === count &&
    tabsAt(at - 1) + tabsAt(at + 1) === 0 &&
    kindAbove(at) === kindAbove(index);
  const model = nearest(place, (at, block) => {
    if (look.itemOf(block) || /^(?:title|heading)/.test(kinds[at]!)) return false;
    return isBeside(at) ? tabsAt(at) > 0 : isAlike(at);
  });
  return model && { ...model, indent: /^\t*/.exec(plainTextOf(model.like))![0] };
}

/** How many tabs are between the words of a line, but for the one behind its number. */
function tabsIn(line: string): number {
  const { indent = "", written = "", gap = "" } = typedNumberIn(line) ?? {};
  const words = gap.includes("\t") ? line.slice(indent.length + written.length) : line;
  return words.trim().split(/\t+/).length - 1;
}

/** A line between two others, as in an address, looks like them. */
function modelBetweenLines({ blocks, kinds, index }: Neighbourhood, text: string): Model | null {
  const [above, below] = [kinds[index - 1], kinds[index]];
  const isBetween = above === below && above?.startsWith("line");
  return isBetween && !isRunningText(text) ? { like: blocks[index - 1]! } : null;
}

const TYPED_BULLET = new RegExp(String.raw`^\s*[${BULLETS}–—*-]\s+`, "u");

/** The bullet that a text opens with, and the white space around it. */
export function typedBulletIn(text: string): string {
  return TYPED_BULLET.exec(text)?.[0] ?? "";
}

/** A bulleted point: one beside it, the nearest of its level, or one with a typed bullet. */
export function modelForPoint(place: Neighbourhood, level: number): Model | null {
  const { look, index } = place;
  const isBullet = (block: XmlElement) => look.itemOf(block)?.kind === "bullet";
  const isBeside = (at: number) => at === index - 1 || at === index;
  const point = nearest(place, (at, block) => isBeside(at) && isBullet(block));
  if (point) return { ...point, level: levelBeside(place, look.itemOf(point.like)!, level) };
  const typed = modelForTypedPoint(place);
  const isTypedBeside = typed && isBeside(place.blocks.indexOf(typed.like));
  const isOfLevel = (block: XmlElement) => look.itemOf(block)?.level === level;
  return isTypedBeside
    ? typed
    : (nearest(place, (_, block) => isBullet(block) && isOfLevel(block)) ?? typed);
}

/** A point with a typed bullet, such as "– rent". */
export function modelForTypedPoint(place: Neighbourhood): Model | null {
  const { look, blocks, index } = place;
  const bulletAt = (at: number) => {
    const block = blocks[at];
    return block?.name !== "w:p" || look.itemOf(block) ? "" : typedBulletIn(liveTextOf(block));
  };
  const isBeside = bulletAt(index) !== "" && bulletAt(index - 1) === "";
  const model = isBeside ? { like: blocks[index]! } : nearest(place, (at) => bulletAt(at) !== "");
  return model && { ...model, number: typedBulletIn(liveTextOf(model.like)) };
}

/** A point inside a numbered item may be written without its indentation. */
function levelBeside({ look, blocks, index }: Neighbourhood, beside: ListItem, level: number) {
  const outer = blocks
    .slice(0, index)
    .findLast((block) => block.name === "w:p" && (look.itemOf(block)?.level ?? Infinity) <= level);
  return outer && look.itemOf(outer)?.kind === "bullet" ? level : beside.level;
}
