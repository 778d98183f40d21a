import { cellsOf, continuesMerge, paragraphsOf, rowsOf } from "../model/blocks.ts";
import { plainTextOf } from "../model/pieces.ts";
import { propertyValue, updateProperties, valued, withProperty } from "../model/properties.ts";
import { child, elementsOf, withChildren, without, type XmlElement } from "../xml/tree.ts";
import { isMarker } from "./deletions.ts";
import { transformed } from "./rewrite.ts";

/**
 * The cells in which vertical merges begin that lose that row but go on in others. Each stands behind the key of
 * the first cell that remains of its merge.
 */
export function startsOfLostRows(
  table: XmlElement,
  isLost: (row: XmlElement) => boolean,
): Map<number, XmlElement> {
  const starts = new Map<number, XmlElement>();
  const lostInColumn = new Map<number, XmlElement>();
  for (const row of rowsOf(table)) {
    const isGoing = isLost(row);
    let column = Number(propertyValue(child(row, "w:trPr"), "w:gridBefore")) || 0;
    for (const cell of cellsOf(row)) {
      if (isGoing) {
        if (!continuesMerge(cell)) lostInColumn.set(column, cell);
      } else {
        const start = lostInColumn.get(column);
        if (start && continuesMerge(cell)) starts.set(cell.key, start);
        lostInColumn.delete(column);
      }
      column += Number(propertyValue(child(cell, "w:tcPr"), "w:gridSpan")) || 1;
    }
  }
  return starts;
}

/**
 * Repairs a table that has lost rows of `old`. A vertical merge that began in a lost row restarts
 * in its first remaining cell, which would otherwise join the unrelated cell above it. That cell gets
 * what `kept` leaves of the one that is lost, as it stood beside all rows of the merge.
 */
export function withMergesRestarted(
  old: XmlElement,
  table: XmlElement,
  kept?: (cell: XmlElement) => XmlElement,
): XmlElement {
  const remaining = new Set(rowsOf(table).map(({ key }) => key));
  const starts = startsOfLostRows(old, ({ key }) => !remaining.has(key));
  if (starts.size === 0) return table;
  return transformed(table, (each) => {
    const start = each.name === "w:tc" && starts.get(each.key);
    if (!start) return each;
    const isBlank = paragraphsOf(each).every((paragraph) => plainTextOf(paragraph) === "");
    const filled = kept && isBlank ? withContentOf(each, kept(start)) : each;
    return updateProperties(filled, "w:tcPr", (properties) =>
      withProperty(properties, "w:vMerge", valued("w:vMerge", "restart")),
    );
  });
}

/** The cell with the blocks of another one, whose markers stay where that one was. */
function withContentOf(cell: XmlElement, other: XmlElement): XmlElement {
  const unmarked = transformed(other, (each) => (isMarker(each) ? [] : each));
  const properties = child(cell, "w:tcPr");
  const blocks = elementsOf(without(unmarked, "w:tcPr"));
  return withChildren(cell, [...(properties ? [properties] : []), ...blocks]);
}
