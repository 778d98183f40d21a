import type { Point } from "../../edits/comments.ts";
import type { PackageState } from "../../package/package.ts";
import type { CommentChange } from "../actions/action.ts";
import {
  type Annotation,
  annotationNow,
  annotationsAt,
  annotationsOf,
  pointNow,
} from "../actions/annotations.ts";
import { replyTo } from "../actions/review-actions.ts";
import { caretAt, type Snapshot } from "../commands/selection.ts";
import { positionOf } from "../surface/positions.ts";
import type { Marking, Surface } from "../surface/surface.ts";
import { type CardContext, cardId, cardSignature, drawCard } from "./cards.ts";
import { create } from "./dom.ts";
import type { UnsentComment } from "./popups.ts";

interface Card {
  readonly dom: HTMLElement;
  readonly signature: string;
  readonly reply: CommentChange | undefined;
  annotation: Annotation;
}

/** Cards are drawn for this many pixels above and below the screen. */
const OVERSCAN = 400;
/** The most cards that are drawn at once. Further ones would be stacked far below the screen. */
const MAX_CARDS = 120;
const CARD_GAP = 8;
const PIN_STEP = 26;

/**
 * The cards of comments and tracked changes, beside the text that they concern. Only those near the
 * screen exist, and the next one. In a narrow editor each is a pin, and only the active one is open.
 */
export class Margin {
  readonly dom = create("aside", { class: "margin", tabindex: "-1" });
  readonly #cards = new Map<string, Card>();
  readonly #context: CardContext;
  readonly #surface: Surface;
  /** The version of the document that the cards belong to, and the state in which they were laid out. */
  #version: number;
  #state: PackageState;
  /** The card that the person pressed, which stays active until the selection moves. */
  #chosen: { id: string; selection: string } | undefined;

  constructor(context: CardContext, surface: Surface, schedule: () => void) {
    this.#context = context;
    this.#surface = surface;
    this.#version = context.session.version;
    this.#state = context.session.snapshot.state;
    surface.addMarker(() => this.#markings());
    this.dom.addEventListener("click", ({ target }) => {
      const card = this.#cards.values().find(({ dom }) => dom.contains(target as Node));
      if (card && !(target as Element).closest(".content button")) this.#choose(card.annotation);
      schedule();
    });
    this.dom.addEventListener("input", schedule);
  }

  /** Draws and places the cards for the part of the document that `screen` shows. */
  layOut(screen: DOMRect, isNarrow: boolean): void {
    const { version, snapshot } = this.#context.session;
    if (this.#version !== version) this.#findCardsAgain();
    [this.#version, this.#state] = [version, snapshot.state];
    // Whoever can't see the text learns here whether there are more cards further up.
    this.dom.ariaLabel = `Comments and changes: ${annotationsOf(snapshot.state).length}`;
    const near = this.#annotationsNear(screen);
    const active = this.#active(isNarrow);
    const ids = new Set(near.map(({ annotation }) => annotation.id));
    for (const [id, { dom, annotation }] of this.#cards) {
      if (ids.has(id)) continue;
      const hadFocus = dom.matches(":focus-within");
      // An unsent reply survives scrolling away, and its thread.
      if (hasReply(dom)) {
        dom.classList.toggle("active", annotation.id === active?.id);
        continue;
      }
      dom.remove();
      this.#cards.delete(id);
      if (hadFocus) this.#holdFocus();
    }
    if (near.length === 0) return;
    const cards = near.map(({ annotation }) => this.#cardOf(annotation));
    cards.forEach((dom, index) => {
      dom.classList.toggle("active", near[index]!.annotation.id === active?.id);
      if (dom.parentNode !== this.dom)
        this.dom.insertBefore(
          dom,
          index === 0 ? this.dom.firstChild : cards[index - 1]!.nextSibling,
        );
    });
    const origin = this.dom.getBoundingClientRect().top;
    const heights = cards.map((dom) => (isNarrow ? PIN_STEP : dom.offsetHeight + CARD_GAP));
    const fixed = near.findIndex(({ annotation }) => annotation.id === active?.id);
    // The open card of a pin hangs below it, over those that follow.
    const hanging = (isNarrow && cards[fixed]?.querySelector<HTMLElement>(".content")) || undefined;
    const tops = stacked(
      near.map(({ top }) => top - origin),
      heights,
      fixed,
      screen.bottom - origin - (hanging?.offsetHeight ?? 0),
    );
    for (const [index, dom] of cards.entries()) {
      dom.style.top = `${Math.round(tops[index]!)}px`;
      describe(dom, this.#surface.paragraphElement(near[index]!.point.key));
    }
  }

  /** The replies that somebody is still writing. */
  unsentReplies(): UnsentComment[] {
    return [...this.#cards.values()].flatMap(({ dom, reply }) => {
      const text = dom.querySelector("textarea")?.value;
      return reply && text ? [{ text, change: reply }] : [];
    });
  }

  #choose(annotation: Annotation): void {
    const { session } = this.#context;
    const { key, offset } = pointNow(annotation, session.snapshot);
    const isLeft = annotationsOf(session.snapshot.state).some(({ id }) => id === annotation.id);
    if (isLeft && this.#surface.shows(key)) session.select(caretAt(key, offset));
    this.#chosen = { id: annotation.id, selection: selectionKey(session.snapshot) };
    this.#surface.refresh();
  }

  /** An open card covers text in a narrow editor, so there a tracked change opens only when it is pressed. */
  #active(isNarrow = false): Annotation | undefined {
    const { snapshot } = this.#context.session;
    const id = this.#chosen?.selection === selectionKey(snapshot) ? this.#chosen.id : undefined;
    // The card of an unsent reply stays open while it has the focus, wherever others move the caret.
    const answered = this.#cards
      .values()
      .find(
        ({ dom, annotation }) =>
          hasReply(dom) && (annotation.id === id || dom.matches(":focus-within")),
      );
    const chosen = id && annotationsOf(snapshot.state).find((annotation) => annotation.id === id);
    return (
      answered?.annotation ||
      chosen ||
      annotationsAt(snapshot).find(({ thread }) => (thread ? !thread.resolved : !isNarrow))
    );
  }

  #annotationsNear(screen: DOMRect): { annotation: Annotation; point: Point; top: number }[] {
    const { doc } = this.#surface.view.state;
    const { snapshot } = this.#context.session;
    const all = annotationsOf(snapshot.state)
      .map((annotation) => ({ annotation, point: pointNow(annotation, snapshot) }))
      // What concerns later blocks has no place until they are drawn.
      .filter(({ point }) => this.#surface.isComplete || this.#surface.shows(point.key))
      .map((each) => ({ ...each, position: positionOf(doc, each.point) ?? 0 }))
      .sort((a, b) => a.position - b.position);
    const topOf = (index: number) => this.#surface.rectAt(all[index]!.point).top;
    let [first, end] = [0, all.length];
    while (first < end) {
      const middle = (first + end) >> 1;
      if (topOf(middle) < screen.top - OVERSCAN) first = middle + 1;
      else end = middle;
    }
    const near = [];
    let top = -Infinity;
    // The keyboard leads from card to card, and a screen reader knows only what exists. So the next one
    // further down is among them, or else the last one of all.
    for (
      let index = Math.max(0, Math.min(first, all.length - 1));
      index < all.length && near.length < MAX_CARDS && top <= screen.bottom + OVERSCAN;
      index++
    ) {
      top = topOf(index);
      near.push({ ...all[index]!, top });
    }
    return near;
  }

  #cardOf(annotation: Annotation): HTMLElement {
    const old = this.#cards.get(annotation.id);
    const signature = cardSignature(annotation, this.#context);
    if (old?.signature === signature) return Object.assign(old, { annotation }).dom;
    const dom = drawCard(annotation, this.#context);
    if (old && hasReply(old.dom) && !dom.querySelector("textarea")) return old.dom;
    const reply = annotation.thread && replyTo(this.#context.session, annotation.thread);
    this.#cards.set(annotation.id, { dom, signature, reply, annotation });
    if (!old) return dom;
    const focused = old.dom.querySelector<HTMLElement>(":focus");
    const counterpart = focused && counterpartIn(dom, focused);
    const [draft, input] = [old.dom.querySelector("textarea"), dom.querySelector("textarea")];
    if (draft && input) input.value = draft.value;
    const caret = draft && ([draft.selectionStart, draft.selectionEnd] as const);
    if (old.dom.matches(".active")) dom.classList.add("active");
    // The focus scrolls to the card, which must not stand at the top of the document until it is placed.
    dom.style.top = old.dom.style.top;
    old.dom.replaceWith(dom);
    counterpart?.focus();
    if (caret && counterpart === input) input?.setSelectionRange(...caret);
    if (focused && !counterpart?.matches(":focus")) this.#holdFocus();
    return dom;
  }

  /**
   * Takes the focus of a card that is gone. What is typed on must not reach the text, but the editor's
   * keys, such as the one for undoing, still work.
   */
  #holdFocus(): void {
    this.dom.focus({ preventScroll: true });
  }

  /**
   * In another version of the document, comments and changes may have other ids. A card that the person
   * is using goes on with what it was about; the others are drawn anew.
   */
  #findCardsAgain(): void {
    const { state } = this.#context.session.snapshot;
    const cards = [...this.#cards];
    this.#cards.clear();
    for (const [id, card] of cards) {
      const isUsed = card.dom.matches(":focus-within") || hasReply(card.dom);
      const found = isUsed && annotationNow(this.#state, state, card.annotation);
      card.annotation = found || { ...card.annotation, id: `former ${id}` };
      this.#cards.set(card.annotation.id, card);
    }
  }

  #markings(): Marking[] {
    const active = this.#active();
    return annotationsOf(this.#context.session.snapshot.state)
      .filter(({ id, thread }) => id === active?.id || (thread && !thread.resolved))
      .flatMap((annotation) => {
        const attributes = annotation.thread
          ? ({
              class: `commented${annotation.id === active?.id ? " active" : ""}`,
              role: "mark",
              "aria-details": cardId(annotation),
            } as const)
          : { class: "active-change" };
        return annotation.anchors.map(({ paragraph, begin, end }) => ({
          key: paragraph.key,
          begin,
          end,
          attributes,
        }));
      });
  }
}

/** Has screen readers read the paragraph that a card is about after the card's name, without what is deleted there. */
function describe(card: HTMLElement, paragraph: HTMLElement | undefined): void {
  if (!paragraph) return;
  const pin = card.querySelector(".pin")!;
  const texts = document.createTreeWalker(paragraph, NodeFilter.SHOW_TEXT);
  let description = "";
  while (texts.nextNode()) {
    const { data, parentElement } = texts.currentNode as Text;
    if (!parentElement!.closest("del")) description += data;
  }
  if (pin.ariaDescription !== description) pin.ariaDescription = description;
}

/** Whether a reply has been typed in a card, and not sent yet. */
function hasReply(card: HTMLElement): boolean {
  return Boolean(card.querySelector("textarea")?.value);
}

/** The control of a card that does the same as a control of the card's earlier form. */
function counterpartIn(card: HTMLElement, control: HTMLElement): HTMLElement | undefined {
  const commentOf = (each: HTMLElement) => each.closest("section")?.querySelector("p")?.textContent;
  return [...card.querySelectorAll<HTMLElement>("button, textarea")].find(
    (each) => each.ariaLabel === control.ariaLabel && commentOf(each) === commentOf(control),
  );
}

function selectionKey({ selection }: Snapshot): string {
  return JSON.stringify(selection);
}

/**
 * The tops of cards that don't overlap. The card at index `fixed` stays where it is wanted if the
 * earlier ones fit above it. If they push it below `bottom`, it covers the last of them, which come into view on
 * scrolling down.
 */
function stacked(
  wanted: readonly number[],
  heights: readonly number[],
  fixed: number,
  bottom: number,
): number[] {
  const tops = [...wanted];
  for (let index = fixed - 1; index >= 0; index--)
    tops[index] = Math.min(tops[index]!, tops[index + 1]! - heights[index]!);
  for (const index of tops.keys())
    tops[index] = Math.max(tops[index]!, index === 0 ? 0 : tops[index - 1]! + heights[index - 1]!);
  if (fixed < 0) return tops;
  const excess = Math.max(
    0,
    Math.min(tops[fixed]! + heights[fixed]! - bottom, tops[fixed]! - wanted[fixed]!),
  );
  return tops.with(fixed, tops[fixed]! - excess);
}
