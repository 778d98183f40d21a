import { liveMatches } from "../../edits/replace.ts";
import { OBJECT_CHARACTER } from "../../model/pieces.ts";
import { allParagraphsOf } from "../../model/stories.ts";
import type { PackageState } from "../../package/package.ts";
import { cached, type XmlElement } from "../../xml/tree.ts";
import { type Selection, selectedText } from "../commands/selection.ts";
import type { Session } from "../commands/session.ts";
import type { Passage } from "../surface/highlights.ts";
import { positionOf } from "../surface/positions.ts";
import type { Marking, Surface } from "../surface/surface.ts";
import { create, iconButton, tell } from "./dom.ts";

/** At most this many matches on each side of the current one are highlighted. */
const MARKED_MATCHES = 150;

/** What a document may have where a keyboard types the plain character. */
const VARIANTS: readonly [typed: RegExp, pattern: string][] = [
  [/\s/, "\\s"],
  [/['‘’]/, "['‘’]"],
  [/["“”„]/, '["“”„]'],
  [/[-\u2010\u2011]/, "[-\u2010\u2011]"],
];

/** Note marks, objects and soft hyphens, which may stand anywhere in the words that are looked for. */
const PASSED_OVER = `[${OBJECT_CHARACTER}\u00ad]*`;

/** An accent that is a character of its own, as in text from a Mac. Its letter isn't found without it. */
const NO_ACCENT = "(?![\u0300-\u036f])";

function patternOf(query: string): RegExp {
  const characters = Array.from(query.normalize(), (typed) => {
    const variant = VARIANTS.find(([variants]) => variants.test(typed))?.[1];
    const spellings = new Set([typed, typed.normalize("NFD")]);
    return variant ?? `(?:${Array.from(spellings, RegExp.escape).join("|")})`;
  });
  return new RegExp(characters.join(PASSED_OVER) + NO_ACCENT, "giu");
}

/** The bar for case-insensitive text search. The current match is the selection. */
export class FindBar {
  readonly dom: HTMLElement;
  readonly #input = create("input", { "aria-label": "Find in document", placeholder: "Find" });
  readonly #count = create("output");
  readonly #session: Session;
  readonly #surface: Surface;
  #matchesIn: (state: PackageState) => readonly Passage[] = () => [];
  /** Whoever finds nothing goes on writing where they were. */
  #selectionBefore: (() => Selection) | undefined;

  constructor(session: Session, surface: Surface, reveal: (passage: Passage) => void) {
    this.#session = session;
    this.#surface = surface;
    const go = (steps: number) => this.#go(steps, reveal);
    this.dom = create(
      "search",
      { class: "find", hidden: true },
      this.#input,
      this.#count,
      iconButton("up", "Previous match", () => go(-1)),
      iconButton("down", "Next match", () => go(1)),
      iconButton("close", "Close search", () => this.#close()),
    );
    this.#input.addEventListener("input", () => {
      this.#search();
      go(0);
    });
    this.dom.addEventListener("keydown", (event) => {
      if (event.isComposing) return;
      if (event.key === "Escape") this.#close();
      else if (event.key === "Enter" && event.target === this.#input) go(event.shiftKey ? -1 : 1);
    });
    surface.addMarker(() => this.#markings());
  }

  /** Shows the bar, with the selected words as its query. */
  open(): void {
    const selected = selectedText(this.#session.snapshot);
    if (/^.{1,80}$/.test(selected)) this.#input.value = selected;
    this.#selectionBefore = this.#session.holdSelection();
    this.dom.hidden = false;
    this.#input.select();
    this.#input.focus();
    this.#search();
  }

  #close(): void {
    this.#selectionBefore = undefined;
    this.dom.hidden = true;
    this.#surface.refresh();
    this.#surface.view.focus();
  }

  #search(): void {
    const query = this.#input.value;
    const pattern = patternOf(query);
    const matchesOf = cached((paragraph: XmlElement) =>
      liveMatches(paragraph, pattern).map((match) => ({ ...match, key: paragraph.key })),
    );
    this.#matchesIn = cached((state: PackageState) =>
      query ? allParagraphsOf(state).flatMap(matchesOf) : [],
    );
    this.#surface.refresh();
  }

  /** Leaves out matches that the view can't select, such as those in headers. */
  #matches(): readonly Passage[] {
    return this.dom.hidden
      ? []
      : this.#matchesIn(this.#session.snapshot.state).filter(({ key }) => this.#surface.shows(key));
  }

  /** The index of the first match from the selection's start on, and whether that is the selection itself. */
  #current(matches: readonly Passage[]): { index: number; isSelected: boolean } {
    const { doc } = this.#surface.view.state;
    const { anchor, head } = this.#session.snapshot.selection;
    const [from = 0, to = 0] = [positionOf(doc, anchor) ?? 0, positionOf(doc, head) ?? 0].sort(
      (a, b) => a - b,
    );
    const index = Math.max(
      0,
      matches.findIndex(({ key, begin }) => positionOf(doc, { key, offset: begin })! >= from),
    );
    const match = matches[index];
    return {
      index,
      isSelected:
        match !== undefined && positionOf(doc, { key: match.key, offset: match.end }) === to,
    };
  }

  #go(steps: number, reveal: (passage: Passage) => void): void {
    const matches = this.#matches();
    const { index, isSelected } = this.#current(matches);
    const match = matches.at((index + (steps > 0 && !isSelected ? 0 : steps)) % matches.length);
    if (!match) {
      if (this.#selectionBefore) this.#session.select(this.#selectionBefore());
      return;
    }
    const [anchor, head] = [match.begin, match.end].map((offset) => ({ key: match.key, offset }));
    this.#session.arriveAt({ anchor: anchor!, head: head! });
    reveal(match);
  }

  #markings(): Marking[] {
    if (this.dom.hidden) return [];
    const matches = this.#matches();
    const { index, isSelected } = this.#current(matches);
    const count = !this.#input.value
      ? ""
      : isSelected
        ? `${index + 1} of ${matches.length}`
        : `${matches.length} found`;
    tell(this.#count, count);
    return matches
      .slice(Math.max(0, index - MARKED_MATCHES), index + MARKED_MATCHES)
      .map((match) => ({
        ...match,
        attributes: { class: isSelected && match === matches[index] ? "match current" : "match" },
      }));
  }
}
