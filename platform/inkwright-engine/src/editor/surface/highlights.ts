import { blocksOf, cellsOf, paragraphsOf, rowsOf } from "../../model/blocks.ts";
import { bodyOf } from "../../model/parts.ts";
import { plainTextOf, type TextRange } from "../../model/pieces.ts";
import type { PackageState } from "../../package/package.ts";
import type { XmlElement } from "../../xml/tree.ts";
import { mapPoint } from "../commands/selection.ts";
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

/** The highlights that a host has asked for. They follow their text through edits. */
export class Highlights {
  readonly #all = new Set<{ marking: Marking; state: PackageState }>();
  readonly #session: Session;

  constructor(session: Session) {
    this.#session = session;
  }

  /** Adds a highlight, and returns the function that removes it. */
  add(passage: Passage, style: HighlightStyle | undefined): () => void {
    const isValid = style && CSS.supports("color", style.color);
    const tint = isValid
      ? `--tint:color-mix(in srgb,${style.color} ${100 * Number(style.opacity)}%,transparent)`
      : undefined;
    const marking = {
      ...passage,
      attributes: { class: style ? "highlight" : "highlight active", ...(tint && { style: tint }) },
    };
    const entry = { marking, state: this.#session.snapshot.state };
    this.#all.add(entry);
    return () => this.#all.delete(entry);
  }

  /** The highlights as they are now. One whose paragraph is gone waits for an undo to bring it back. */
  markings(): Marking[] {
    const { state } = this.#session.snapshot;
    return [...this.#all].flatMap((entry) => {
      if (entry.state === state) return entry.marking;
      const { key, begin, end } = entry.marking;
      const [from, to] = [begin, end].map((offset) =>
        mapPoint(entry.state, state, { key, offset }),
      );
      if (!from || !to) return [];
      Object.assign(entry, {
        state,
        marking: { ...entry.marking, begin: from.offset, end: to.offset },
      });
      return entry.marking;
    });
  }
}
