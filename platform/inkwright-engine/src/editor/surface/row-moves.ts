import type { Command } from "prosemirror-state";
import type { EditorView } from "prosemirror-view";
import type { Session } from "../commands/session.ts";
import { selectionBetween } from "./positions.ts";

/** 1 is down, -1 is up. */
type Direction = 1 | -1;

/**
 * Handles an arrow key that takes the caret into a table, out of it or from row to row: it stays in its
 * column. The browser would go through the cells of each row in turn.
 */
export function moveByRow(session: Session, direction: Direction, selects: boolean): Command {
  return (_state, _dispatch, view) => {
    if (!view) return false;
    const { anchor, $head, $from, $to } = view.state.selection;
    const edge = direction > 0 ? $to : $from;
    const $caret = selects ? $head : edge;
    const block = view.nodeDOM($caret.before()) as HTMLElement;
    const isInCell = block.parentElement?.matches("td") ?? false;
    const beside = blockBeside(block, direction);
    const isBesideRow = beside ? !isParagraph(beside) : isInCell;
    if (!isBesideRow || !isInOutermostLine(view, $caret.pos, direction)) return false;
    const x = nearestInside(block, view.coordsAtPos($caret.pos).left);
    const paragraph = paragraphBeyond(block, x, direction);
    if (!paragraph && !isInCell) return false;
    // The text of a cell begins further in than the lines around its table.
    const isLeaving = isInCell && paragraph && !paragraph.closest("td");
    const inset = isLeaving ? leftOf(block) - leftOf(block.parentElement!) : 0;
    // At the document's begin and end, the caret stays in its cell.
    const head = paragraph
      ? placeInLine(view, paragraph, nearestInside(paragraph, x - inset), direction)
      : $caret.pos;
    const selection = selectionBetween(view.state.doc, selects ? anchor : head, head);
    if (selection) session.select(selection, true);
    return true;
  };
}

function isParagraph(block: Element): block is HTMLParagraphElement {
  return block instanceof HTMLParagraphElement;
}

/** Whether a position is in its paragraph's last line, or its first one when going up. */
function isInOutermostLine(view: EditorView, position: number, direction: Direction): boolean {
  const $position = view.state.doc.resolve(position);
  const { top, bottom } = view.coordsAtPos(position);
  return direction > 0
    ? view.coordsAtPos($position.end()).top < bottom
    : view.coordsAtPos($position.start()).bottom > top;
}

/** The block above or below another one in its cell, or in the text, which goes on in the next section. */
function blockBeside(block: Element, direction: Direction): Element | undefined {
  const side = direction > 0 ? "nextElementSibling" : "previousElementSibling";
  const beside = block[side];
  if (beside && !beside.matches("aside")) return beside;
  if (!block.parentElement?.matches(".text")) return undefined;
  const section = block.closest("section")?.[side];
  const blocks = section?.querySelectorAll(".text > :not(aside)") ?? [];
  return [...blocks].at(direction > 0 ? 0 : -1);
}

/** The paragraph above or below a block. Of a table's row, it is the one that covers this x coordinate. */
function paragraphBeyond(block: Element, x: number, direction: Direction): Element | undefined {
  const beside = blockBeside(block, direction);
  if (beside) return paragraphIn(beside, x, direction);
  const row = block.closest("tr");
  const table = tableAround(row);
  if (!row || !table) return undefined;
  return paragraphIn(table, x, direction, row) ?? paragraphBeyond(table, x, direction);
}

/** The paragraph that is reached first in a block, or in a table's rows beyond one of them. */
function paragraphIn(
  block: Element,
  x: number,
  direction: Direction,
  row?: HTMLTableRowElement,
): Element | undefined {
  if (isParagraph(block)) return block;
  const rows = rowsOf(block);
  if (direction < 0) rows.reverse();
  // A table's borders reach beyond its cells.
  const column = nearestInside(block.querySelector("tr") ?? block, x);
  for (const { cells } of rows.slice(row ? rows.indexOf(row) + 1 : 0)) {
    const cell = [...cells].find((each) => {
      const { left, right } = each.getBoundingClientRect();
      return left <= column && column < right;
    });
    const first = direction > 0 ? cell?.firstElementChild : cell?.lastElementChild;
    const paragraph = first && paragraphIn(first, x, direction);
    if (paragraph) return paragraph;
  }
  return undefined;
}

function leftOf(element: Element): number {
  return element.getBoundingClientRect().left;
}

/** A caret at the right edge of an element would else be in what is beside it. */
function nearestInside(element: Element, x: number): number {
  const { left, right } = element.getBoundingClientRect();
  return Math.max(left, Math.min(x, right - 1));
}

/** A long table is drawn in several parts. */
export function tableAround(element: Element | null): Element | null | undefined {
  const part = element?.closest(".table");
  return part?.parentElement?.matches(".long-table") ? part.parentElement : part;
}

function rowsOf(table: Element): HTMLTableRowElement[] {
  const parts = table.matches(".long-table") ? [...table.children] : [table];
  return parts.flatMap((part) => [...(part.querySelector("table")?.rows ?? [])]);
}

/** The position in a paragraph's first or last line that is nearest to an x coordinate. */
function placeInLine(
  view: EditorView,
  paragraph: Element,
  x: number,
  direction: Direction,
): number {
  // Only what is on screen can be found by its coordinates.
  paragraph.scrollIntoView({ block: "nearest" });
  const start = view.posAtDOM(paragraph, 0);
  const end = start + view.state.doc.resolve(start).parent.content.size;
  const { top, bottom } = view.coordsAtPos(direction > 0 ? start : end);
  const { pos } = view.posAtCoords({ left: x, top: (top + bottom) / 2 }) ?? { pos: start };
  return Math.max(start, Math.min(pos, end));
}
