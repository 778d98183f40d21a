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
    const { anchor, from, to, $head } = view.state.selection;
    const around = $head.node(-1);
    const beside = around.maybeChild($head.index(-1) + direction);
    const isBesideRow = beside ? !beside.isTextblock : around.type.name === "cell";
    const isHeadInFront = $head.pos === (direction > 0 ? to : from);
    if (!isBesideRow || !isHeadInFront || !view.endOfTextblock(direction > 0 ? "down" : "up"))
      return false;
    const { left } = view.coordsAtPos($head.pos);
    const block = view.nodeDOM($head.before()) as HTMLElement;
    const paragraph = paragraphBeyond(block, left, direction);
    if (!paragraph) return false;
    const head = placeInLine(view, paragraph, left, direction);
    const selection = selectionBetween(view.state.doc, selects ? anchor : head, head);
    if (selection) session.select(selection, true);
    return true;
  };
}

/** The paragraph above or below a block. Of a table's row, it is the one that covers this x coordinate. */
function paragraphBeyond(block: Element, x: number, direction: Direction): HTMLElement | undefined {
  const beside = direction > 0 ? block.nextElementSibling : block.previousElementSibling;
  if (beside instanceof HTMLParagraphElement) return beside;
  const row = beside ? undefined : block.closest("tr");
  const table = beside ?? wholeTable(row?.closest(".table"));
  if (!table) return undefined;
  const rows = rowsOf(table);
  if (direction < 0) rows.reverse();
  for (const { cells } of rows.slice(row ? rows.indexOf(row) + 1 : 0)) {
    const cell = [...cells].find((each) => {
      const { left, right } = each.getBoundingClientRect();
      return left <= x && x < right;
    });
    const paragraph = [...(cell?.querySelectorAll("p") ?? [])].at(direction > 0 ? 0 : -1);
    if (paragraph) return paragraph;
  }
  return beside ? undefined : paragraphBeyond(table, x, direction);
}

/** A long table is drawn in several parts. */
function wholeTable(part: Element | null | undefined): Element | null | undefined {
  return part?.parentElement?.matches(".long-table") ? part.parentElement : part;
}

function rowsOf(table: Element): HTMLTableRowElement[] {
  const parts = table.matches(".long-table") ? [...table.children] : [table];
  return parts.flatMap((part) => [...(part.querySelector("table")?.rows ?? [])]);
}

/** The position in a paragraph's first or last line that is nearest to an x coordinate. */
function placeInLine(
  view: EditorView,
  paragraph: HTMLElement,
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
