// Where a new numbered paragraph belongs, in an automatic list or among typed numbers:
//
// 1. It belongs to the paragraphs among which its number comes next at its place. From them it takes list, level and
//    look. Each level of a list and each form of typed numbers counts for itself, and a first point may stand one level
//    below the item above it.
// 2. If its number comes next nowhere, it takes the place of the last one above that has it. Right below that one, it
//    begins no list and joins none further down.
// 3. Otherwise it begins a list like the nearest that begins so, or looks like the nearest typed number of its form.
// 4. Where several fit, those count that are written with its signs, then those that stand out as a heading if it does,
//    and of them the nearest. Where "3." is typed, one is never among "1)" and "2)". A sentence that doesn't stand out
//    is no heading.
// 5. What is written as a list of its own is one, unless it stands right above the other items.
// 6. Its writer may count as if deletions were accepted, or by the numbers that the document had when he read it.
//
// A number that may be part of a sentence, such as that of "12 High Street", is one only where it comes next.
import { isSentence } from "@kyr/node-kit/prose.ts";
import {
  comesNext,
  isFirst,
  isOfForm,
  mayBeRoman,
  numberOf,
  stepBetween,
  type TypedNumber,
  typedNumberIn,
  withPath,
} from "@kyr/node-kit/typed-numbers.ts";
import { isGone } from "../edits/blocks.ts";
import { isEmphasised, isTitle } from "../edits/look.ts";
import { blocksOf, shownParagraphsIn } from "../model/blocks.ts";
import { type Look, lookOf } from "../model/look.ts";
import type { ListItem } from "../model/numbering.ts";
import { bodyOf } from "../model/parts.ts";
import { liveTextOf, plainTextOf } from "../model/pieces.ts";
import { headingLevelOf } from "../model/styles.ts";
import type { PackageState } from "../package/package.ts";
import { cached, type XmlElement } from "../xml/tree.ts";
import { itemCounter } from "./list-numbers.ts";
import type { Model } from "./neighbours.ts";

/** A new paragraph that opens with a number. */
export interface NumberedText {
  number: TypedNumber;
  /** Whether it stands out, as a heading does. */
  standsOut: boolean;
  isSentence: boolean;
  /** Whether it is the first item of a list that is written with it, and whether a sentence introduces that list. */
  beginsList: boolean;
  isIntroduced: boolean;
}

/** A numbered paragraph beside the place, or the first point that could stand below one. */
interface Peer {
  block: XmlElement;
  item: ListItem | null;
  /** Its number, and the label that it shows if that is another one. */
  numbers: readonly TypedNumber[];
  /** The number by which the writer knows it. */
  known: TypedNumber | null;
  /** Null for a first point. */
  standsOut: boolean | null;
  isSentence: boolean;
  /** How many blocks stand above it, or between the place and it. */
  at: number;
  isBelow?: true;
}

/** What tells where new paragraphs belong, while the place moves down with each. */
export type Numbering = Pick<NumberingPlace, "pass" | "numbersAt" | "modelFor">;

/** `known` has the automatic numbers by which the writer knows the blocks, by index. */
export function numberingAt(
  state: PackageState,
  container: XmlElement,
  at: number,
  known: ReadonlyMap<number, string>,
): Numbering {
  const look = lookOf(state);
  const blocks = blocksOf(container);
  const placeAmong = (isCounted: (block: XmlElement) => boolean) => {
    const place = new NumberingPlace(
      look,
      paragraphsAbove(state, container),
      blocks.slice(at).filter(isCounted),
    );
    for (const [index, block] of blocks.slice(0, at).entries()) {
      if (isCounted(block)) place.pass(look, block, known.get(index));
    }
    return place;
  };
  const all = placeAmong(() => true);
  if (!blocks.some(isGone)) return all;
  const accepted = placeAmong((block) => !isGone(block));
  return {
    pass(...block) {
      for (const place of [accepted, all]) place.pass(...block);
    },
    numbersAt: (item) => all.numbersAt(item),
    modelFor: (text) => accepted.modelFor(text) ?? all.modelFor(text),
  };
}

/** The paragraphs of the body above a cell or the like, which count in its lists. */
function paragraphsAbove(state: PackageState, container: XmlElement): XmlElement[] {
  const body = bodyOf(state);
  if (container.key === body.key) return [];
  const [first] = shownParagraphsIn(blocksOf(container));
  const paragraphs = shownParagraphsIn(blocksOf(body));
  return paragraphs.slice(
    0,
    paragraphs.findIndex(({ key }) => key === first?.key),
  );
}

/** The numbered paragraphs around a place. Of each kind, the nearest tells which number comes next there. */
class NumberingPlace {
  readonly #count = itemCounter();
  /** The last one above of each level of a list and each form of typed numbers, and the first ones below. */
  readonly #above = new Map<string, Peer>();
  readonly #below = new Map<string, Peer>();
  #height = 0;

  /** `counted` are paragraphs above the container that count in its lists. */
  constructor(look: Look, counted: readonly XmlElement[], below: readonly XmlElement[]) {
    this.#countItems(look, counted);
    for (const [at, block] of below.entries()) {
      const peer = block.name === "w:p" ? peerOf(look, block, at) : null;
      const kind = peer && kindOf(peer, this.#below);
      if (kind && !this.#below.has(kind)) this.#below.set(kind, { ...peer, isBelow: true });
    }
  }

  #countItems(look: Look, paragraphs: readonly XmlElement[]): void {
    for (const item of paragraphs.map(look.itemOf)) if (item) this.#count(item);
  }

  /** Moves the place below a block, which the writer may know by a number. */
  pass(look: Look, block: XmlElement, known: string | null = null): void {
    const at = this.#height;
    this.#height += 1;
    if (block.name !== "w:p") {
      this.#countItems(look, shownParagraphsIn([block]));
      return;
    }
    const item = look.itemOf(block);
    const numbers = item && this.#count(item).map(numberOf);
    const peer = peerOf(look, block, at);
    if (!peer || numbers?.length === 0) return;
    const kind = kindOf(peer, this.#above);
    this.#above.delete(kind);
    this.#above.set(kind, {
      ...peer,
      ...(numbers && { numbers }),
      known: known ? numberOf(known) : null,
    });
  }

  /** What an item of a list would be called at the place. */
  numbersAt(item: ListItem): TypedNumber[] {
    return this.#count(item, true).map(numberOf);
  }

  /** What a new paragraph belongs to at the place. */
  modelFor(text: NumberedText): Model | null {
    const { number, beginsList, isIntroduced } = text;
    const peers = this.#peersFor(text);
    const nearest = (test: (peer: Peer) => boolean) => this.#nearestLike(text, peers.filter(test));
    const isApart = ({ isBelow, at }: Peer) => isBelow && beginsList && (isIntroduced || at > 0);
    const next = nearest((peer) => !isApart(peer) && this.#isNext(number, peer));
    if (next || !number.isSure) return next && modelLike(next, number);
    const replaced = nearest((peer) => !beginsList && this.#isLastWith(number, peer));
    if (replaced) return modelLike(replaced, number);
    const first = nearest((peer) => isOfKind(number, peer) && peer.standsOut === text.standsOut);
    return first && { ...modelLike(first, number), restarts: first.item !== null };
  }

  /** The nearest of each kind to which a text may belong at all. */
  #peersFor(text: NumberedText): Peer[] {
    const { number } = text;
    const above = [...this.#above.values()];
    const below = [...this.#below].flatMap(([kind, peer]) => (this.#above.has(kind) ? [] : peer));
    // What has the number of the one that it follows is to replace that, and begins nothing.
    const isReplacing = above.at(-1)?.numbers.some((each) => isAlike(number, each));
    const peers = isReplacing
      ? [...above, ...below.filter(({ at }) => at === 0)]
      : [...above, ...this.#firstPoints(), ...below];
    const isTypedAlike = ({ item, numbers }: Peer) => !item && numbers[0]!.form === number.form;
    const hasForm = peers.some(isTypedAlike);
    return peers.filter(
      (peer) => mayBelongTo(peer, text) && (peer.item || !hasForm || isTypedAlike(peer)),
    );
  }

  /** A first point below the last item, if the document has none and it can't be taken for an item like that one. */
  #firstPoints(): Peer[] {
    const last = [...this.#above.values()].findLast(({ item }) => item);
    const level = last?.item && { ...last.item, level: last.item.level + 1 };
    const { element, format } = level?.list.levels[level.level] ?? {};
    if (!last || !level || !element || format === "bullet") return [];
    const item = { ...level, definition: element };
    const isKnown = [this.#above, this.#below].some((kinds) => kinds.has(kindOfItem(item)));
    const [label] = this.numbersAt(item).slice(-1);
    if (isKnown || !label || label.form === last.numbers.at(-1)!.form) return [];
    return [{ ...last, item, numbers: [], known: null, standsOut: null }];
  }

  /** Whether a number comes next beside a peer, as the document counts, or as the writer knows it. */
  #isNext(number: TypedNumber, { item, numbers: [typed], isBelow }: Peer): boolean {
    if (!item) {
      if (!typed || !isOfForm(number, typed)) return false;
      if (!isBelow) return comesNext(number.path, typed.path);
      return isAlike(number, typed) || comesNext(typed.path, number.path);
    }
    const nexts = this.numbersAt(item);
    if (nexts.some((next) => isAlike(number, next))) return true;
    const above = this.#lastIn(item, ({ known }) => known !== null);
    return nexts.some((next, index) => {
      if (!above || !isOfForm(number, next)) return false;
      const step = stepBetween((above.numbers[index] ?? above.numbers[0]!).path, next.path);
      return step !== null && step === stepBetween(above.known!.path, number.path);
    });
  }

  /** Whether the last item of a list has a number, also as the writer knows it. */
  #isLastWith(number: TypedNumber, { item, numbers, known }: Peer): boolean {
    if (!item || ![...numbers, known].some((each) => each && isAlike(number, each))) return false;
    return this.numbersAt(item).some((next, at) => comesNext(next.path, numbers[at]?.path ?? []));
  }

  /** The last paragraph above in the list of an item, at its level or further out. */
  #lastIn({ numId, level }: ListItem, test: (peer: Peer) => boolean = () => true) {
    return [...this.#above.values()].findLast(
      (peer) => peer.item?.numId === numId && peer.item.level <= level && test(peer),
    );
  }

  #hasSignsOf({ item, numbers }: Peer, { form }: TypedNumber): boolean {
    if (!item) return numbers[0]!.form === form;
    return this.numbersAt(item).some((number) => number.form === form.replace(/\.$/, ""));
  }

  #nearestLike(text: NumberedText, peers: readonly Peer[]): Peer | null {
    const distanceTo = (peer: Peer) => {
      if (peer.isBelow) return peer.at + 1.5;
      return this.#height - ((peer.item && this.#lastIn(peer.item)) ?? peer).at;
    };
    const [nearest] = peers
      .map((peer) => ({
        peer,
        hasOtherSigns: !this.#hasSignsOf(peer, text.number),
        isOther: peer.standsOut !== null && peer.standsOut !== text.standsOut,
        distance: distanceTo(peer),
      }))
      .sort(
        (one, other) =>
          +one.hasOtherSigns - +other.hasOtherSigns ||
          +one.isOther - +other.isOther ||
          one.distance - other.distance,
      );
    return nearest?.peer ?? null;
  }
}

function mayBelongTo({ item, numbers, standsOut, isSentence }: Peer, text: NumberedText): boolean {
  const { number } = text;
  if (standsOut && !isSentence && !text.standsOut && text.isSentence) return false;
  // "2 (two) copies are signed" isn't numbered.
  const isBare = /^\d+\p{L}?$/u.test(number.written);
  if (item) return !isBare || !(isSentence || text.isSentence);
  return (
    !number.written.startsWith("{") &&
    (!isBare || !text.isSentence || numbers[0]!.form === number.form)
  );
}

/** Whether a number is the same as another one, whose signs may differ if it is no first one: "3)" and "3.". */
function isAlike(number: TypedNumber, other: TypedNumber): boolean {
  const [one, two] = [number, other].map(({ form }) =>
    form.replace(isFirst(number) ? /\.$/ : /[().]/g, ""),
  );
  return one === two && number.path.join(" ").toLowerCase() === other.path.join(" ").toLowerCase();
}

/** Whether a typed number has the same form, or a list begins with that number. */
function isOfKind(number: TypedNumber, { item, numbers }: Peer): boolean {
  const [typed] = numbers;
  if (!item) return isOfForm(number, typed!) && number.path.length === typed!.path.length;
  return itemCounter()(item).some((first) => isAlike(number, numberOf(first)));
}

function modelLike({ block, item, numbers }: Peer, number: TypedNumber): Model {
  if (item) return { like: block, level: item.level, number: "" };
  const [peer] = numbers;
  return { like: block, number: withPath(peer!, number.path) + (peer!.gap || number.gap) };
}

const kindOfItem = ({ numId, level }: ListItem) => `${numId} ${level}`;

/** A level of a list, or a form of typed numbers. "(i)" is a Roman numeral, unless "(h)" comes before it. */
function kindOf({ item, numbers, standsOut }: Peer, others: ReadonlyMap<string, Peer>): string {
  if (item) return kindOfItem(item);
  const [number] = numbers;
  const kind = `${number!.form} ${standsOut}`;
  const above = others.get(kind)?.numbers[0];
  const isRoman = mayBeRoman(number!) && !(above && comesNext(number!.path, above.path));
  return isRoman ? `${kind} Roman` : kind;
}

function peerOf(look: Look, block: XmlElement, at: number): Peer | null {
  const item = look.itemOf(block);
  const text = isGone(block) ? plainTextOf(block) : liveTextOf(block);
  // A line of a table of contents names a clause, and is none.
  const typed = item || /\t\d+\s*$/.test(text) ? null : typedNumberIn(text);
  if (item ? item.kind === "bullet" : !typed) return null;
  return {
    block,
    item,
    numbers: typed ? [typed] : [],
    known: null,
    standsOut: standsOut(look, block),
    // "He may in particular:" is no heading either.
    isSentence: isSentence(text.replace(/:$/, ".")),
    at,
  };
}

/** Whether a paragraph stands out, as a heading does. */
function standsOut(look: Look, paragraph: XmlElement): boolean {
  return standOutIn(look)(paragraph);
}

const standOutIn = cached((look: Look) =>
  cached(
    (paragraph: XmlElement) =>
      plainTextOf(paragraph).trim() !== "" &&
      (headingLevelOf(look.styles, paragraph) !== null ||
        isTitle(look, paragraph) ||
        isEmphasised(look, paragraph)),
  ),
);
