// Gives every visible block the id by which the agent reads, edits and cites it.
import { hash } from "node:crypto";
import { imagePlaceholder, inlineBlocks, PLAIN, RAISED, threadsById } from "./inline.ts";
import type { Block, DocxReadModel, ParagraphBlock, Story, TableBlock } from "./model.ts";

/** A paragraph or cell with its id and its plain rendering, change markup included. */
export interface AddressedText {
  id: string;
  pointer: string;
  text: string;
  /** The same with raised and lowered figures, if it has any. Each character is in its place. */
  raised?: string;
}

/** A top-level block with its id. A table lists its cells row by row. */
export type AddressedElement =
  | (AddressedText & { kind: "paragraph"; story: Story })
  | { kind: "table"; id: string; pointer: string; story: Story; cells: AddressedText[] };

/** The elements in document order, and the id of every pointer and image key. */
export interface Addresses {
  elements: AddressedElement[];
  ids: Map<string, string>;
}

/**
 * Addresses the body and then the notes. An id depends only on a block's text and on how many earlier
 * ones read the same, so it survives edits elsewhere.
 */
export function addressElements(model: DocxReadModel): Addresses {
  const addresser = new Addresser(model);
  addresser.walk(model.body);
  for (const note of model.notes) addresser.walk(note.blocks);
  return { elements: addresser.elements, ids: addresser.ids };
}

/** The text of a paragraph, or the texts of a table's cells joined by tabs. */
export function textOfElement(element: AddressedElement): string {
  return element.kind === "paragraph" ? element.text : joinedCells(element.cells);
}

function joinedCells(cells: readonly AddressedText[]): string {
  return cells.map(({ text }) => text).join("\t");
}

function textsOf(blocks: readonly Block[]) {
  const text = inlineBlocks(blocks, PLAIN, "\n");
  const raised = inlineBlocks(blocks, RAISED, "\n");
  return { text, raised: raised !== text && { raised } };
}

function elementId(text: string, occurrence: number): string {
  return hash("sha256", `${occurrence}\n${text}`).slice(0, 16);
}

function imageKey(pointer: string, index: number): string {
  return `${pointer}#image${index}`;
}

class Addresser {
  readonly elements: AddressedElement[] = [];
  readonly ids = new Map<string, string>();
  readonly #occurrences = new Map<string, number>();
  readonly #threads: ReadonlyMap<string, unknown>;

  constructor(model: DocxReadModel) {
    this.#threads = threadsById(model.comments);
  }

  walk(blocks: readonly Block[]): void {
    for (const block of blocks) {
      if (block.kind === "paragraph") this.#paragraph(block);
      else this.#table(block);
    }
  }

  mint(pointer: string, text: string): string {
    const occurrence = this.#occurrences.get(text) ?? 0;
    this.#occurrences.set(text, occurrence + 1);
    const id = elementId(text, occurrence);
    this.ids.set(pointer, id);
    return id;
  }

  #paragraph(paragraph: ParagraphBlock): void {
    const { pointer, story, segments } = paragraph;
    const { text, raised } = textsOf([paragraph]);
    if (text.trim() === "" && !this.#isTrackedOrCommented(paragraph)) return;
    const id = this.mint(pointer, text);
    this.elements.push({ kind: "paragraph", id, pointer, story, text, ...raised });
    for (const segment of segments) {
      if (segment.kind !== "image") continue;
      const placeholder = imagePlaceholder(segment.index, segment.width, segment.height);
      this.mint(imageKey(pointer, segment.index), placeholder.slice(1, -1));
    }
  }

  #isTrackedOrCommented(paragraph: ParagraphBlock): boolean {
    return (
      paragraph.revisions.length > 0 ||
      [paragraph, ...paragraph.segments].some(
        ({ changes, commentIds }) =>
          changes.length > 0 || commentIds.some((id) => this.#threads.has(id)),
      )
    );
  }

  #table({ pointer, story, rows }: TableBlock): void {
    const cells = rows
      .flatMap((row) => row.cells)
      .map((cell) => {
        const { text, raised } = textsOf(cell.blocks);
        return { id: this.mint(cell.pointer, text), pointer: cell.pointer, text, ...raised };
      });
    const id = this.mint(pointer, joinedCells(cells));
    this.elements.push({ kind: "table", id, pointer, story, cells });
  }
}
