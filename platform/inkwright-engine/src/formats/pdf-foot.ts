import type { Column } from "../model/sections.ts";
import { NO_FRAME, type Stroke } from "./looks.ts";
import type { OutlineNote } from "./outline.ts";
import { heightOf, type Measures, stackedLines, sumOf } from "./pdf-blocks.ts";
import type { Line } from "./pdf-line-layout.ts";
import type { Mark } from "./pdf-sheets.ts";

// All lengths are in points.

/** The line above footnotes, and the room that it takes. */
const SEPARATOR: Stroke = { width: 0.5, space: 0, color: undefined };
const SEPARATOR_WIDTH = 144;
const SEPARATOR_ROOM = 9;

/** The footnotes of a document, and those at the foot of the current column. */
export class Foot {
  readonly #measures: Measures;
  readonly #linesOf = new Map<OutlineNote, Line[]>();
  readonly #placed = new Set<OutlineNote>();
  #lines: Line[] = [];
  #height = 0;
  /** What found no room, and goes to the next column. */
  #carried: Line[] = [];

  constructor(measures: Measures) {
    this.#measures = measures;
  }

  /** The height of the notes with the line above them. */
  get height(): number {
    return this.#height;
  }

  /** Whether the next column begins with notes. */
  get isCarrying(): boolean {
    return this.#carried.length > 0;
  }

  /** The height with these notes too, of the last one at least the first line. */
  heightWith(notes: readonly OutlineNote[], width: number): number {
    const added = notes.filter((note) => !this.#placed.has(note));
    if (added.length === 0) return this.#height;
    const lines = added.map((note) => this.#linesIn(note, width));
    const counted = [...lines.slice(0, -1).flat(), ...lines.at(-1)!.slice(0, 1)];
    return (this.#height || SEPARATOR_ROOM) + sumOf(counted.map(heightOf));
  }

  /** Adds notes as long as the foot isn't higher than the limit, but at least the first line of each. */
  add(notes: readonly OutlineNote[], width: number, limit: number): void {
    for (const note of notes) {
      if (this.#placed.has(note)) continue;
      this.#placed.add(note);
      this.#fill(this.#linesIn(note, width), this.isCarrying ? 0 : limit);
    }
  }

  /** Begins a column with what the one before had no room for, up to this height. */
  goOn(limit: number): void {
    const carried = this.#carried;
    this.#carried = [];
    this.#fill(carried, limit);
  }

  /** Takes the lines of the column, with their places above its end. `textEnd` is where its text ends. */
  finish({ left }: Column, textEnd: number, bottom: number) {
    if (this.#lines.length === 0) return { lines: [], separator: undefined };
    const start = Math.max(textEnd, bottom - this.#height);
    let top = start + SEPARATOR_ROOM;
    const lines = this.#lines.map((line) => {
      const placed = { line, top: top + line.before };
      top += heightOf(line);
      return placed;
    });
    const separator: Mark = {
      kind: "frame",
      frame: { ...NO_FRAME, top: SEPARATOR },
      ...{ left, top: start + SEPARATOR_ROOM / 2, width: SEPARATOR_WIDTH, height: 0 },
    };
    this.#lines = [];
    this.#height = 0;
    return { lines, separator };
  }

  #fill(lines: readonly Line[], limit: number): void {
    let count = 0;
    for (const line of lines) {
      const height = (this.#height || SEPARATOR_ROOM) + heightOf(line);
      if (count > 0 && height > limit) break;
      this.#height = height;
      count++;
    }
    this.#lines = [...this.#lines, ...lines.slice(0, count)];
    this.#carried = [...this.#carried, ...lines.slice(count)];
  }

  #linesIn(note: OutlineNote, width: number): readonly Line[] {
    const known = this.#linesOf.get(note);
    if (known) return known;
    const lines = stackedLines(note.blocks, width, this.#measures);
    this.#linesOf.set(note, lines);
    return lines;
  }
}
