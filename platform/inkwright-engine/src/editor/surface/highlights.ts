import { blocksOf, cellsOf, paragraphsOf, rowsOf } from "../../model/blocks.ts";
import { bodyOf } from "../../model/parts.ts";
import { plainTextOf, type TextRange } from "../../model/pieces.ts";
import type { PackageState } from "../../package/package.ts";
import type { XmlElement } from "../../xml/tree.ts";
import { mapPassage } from "../commands/places.ts";
import { isCaret, type Selection, selectedStretches } from "../commands/selection.ts";
import type { Session } from "../commands/session.ts";
import type { Marking } from "./surface.ts";

/** The look of a highlight: a CSS colour, and an opacity from 0 to 1. */
export interface HighlightStyle {
  color: string;
  opacity: number;
}

/** A stretch of a paragraph, by key. */
export interface Passage extends TextRange {
  readonly key: number;
}

const BODY_POINTER = /^\/container\/document\/body((?:\/(?:elements|rows|cells)\/\d+)+)$/;
const MEMBERS: Record<string, (parent: XmlElement) => readonly XmlElement[]> = {
  elements: blocksOf,
  rows: rowsOf,
  cells: cellsOf,
};

/** The passage that a pointer and range name. A table, row or cell stands for its first paragraph. */
export function resolvePointer(
  state: PackageState,
  pointer: string,
  range?: TextRange,
): Passage | undefined {
  const path = BODY_POINTER.exec(pointer)?.[1];
  let found: XmlElement | undefined = path ? bodyOf(state) : undefined;
  for (const [, kind, index] of path?.matchAll(/(\w+)\/(\d+)/g) ?? [])
    found = found && MEMBERS[kind!]!(found)[Number(index)];
  const paragraph = found && (found.name === "w:p" ? found : paragraphsOf(found)[0]);
  if (!paragraph) return undefined;
  const { length } = plainTextOf(paragraph);
  const within = (offset: number) => Math.min(length, Math.max(0, Math.trunc(offset) || 0));
  return {
    key: paragraph.key,
    begin: within(range?.begin ?? 0),
    end: within(range?.end ?? length),
  };
}

/** A highlight as it was last drawn. */
interface Highlight {
  state: PackageState;
  passage: Selection;
  readonly attributes: Marking["attributes"];
}

/** The highlights that a host has asked for. They follow their text through edits. */
export class Highlights {
  readonly #all = new Set<Highlight>();
  readonly #session: Session;

  constructor(session: Session) {
    this.#session = session;
  }

  /** Adds a highlight, and returns the function that removes it. */
  add({ key, begin, end }: Passage, style: HighlightStyle | undefined): () => void {
    const isValid = style && CSS.supports("color", style.color);
    const tint = isValid
      ? `--tint:color-mix(in srgb,${style.color} ${100 * Number(style.opacity)}%,transparent)`
      : undefined;
    const highlight = {
      state: this.#session.snapshot.state,
      passage: { anchor: { key, offset: begin }, head: { key, offset: end } },
      attributes: { class: style ? "highlight" : "highlight active", ...(tint && { style: tint }) },
    };
    this.#all.add(highlight);
    return () => this.#all.delete(highlight);
  }

  /** The highlights as they are now. One whose text is gone waits for an undo to bring it back. */
  markings(): Marking[] {
    const { state } = this.#session.snapshot;
    return [...this.#all].flatMap((highlight) => {
      const { attributes } = highlight;
      const passage = mapPassage(highlight.state, state, highlight.passage);
      if (isCaret(passage)) return [];
      Object.assign(highlight, { state, passage });
      return selectedStretches({ state, selection: passage }).map(({ paragraph, begin, end }) => ({
        key: paragraph.key,
        begin,
        end,
        attributes,
      }));
    });
  }
}
