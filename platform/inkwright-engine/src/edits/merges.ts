import { cellsOf, continuesMerge, rowsOf } from "../model/blocks.ts";
import { propertyValue, valued, withProperty } from "../model/properties.ts";
import { child, type XmlElement } from "../xml/tree.ts";
import { transformed } from "./rewrite.ts";

/**
 * Repairs a table that has lost rows of `old`. A vertical merge that began in a lost row restarts
 * in its first remaining cell, which would otherwise join the unrelated cell above it.
 */
export function withMergesRestarted(old: XmlElement, table: XmlElement): XmlElement {
  const remaining = new Set(rowsOf(table).map(({ key }) => key));
  const restarted = new Set<number>();
  const columnsWithoutStart = new Set<number>();
  for (const row of rowsOf(old)) {
    let column = Number(propertyValue(child(row, "w:trPr"), "w:gridBefore")) || 0;
    for (const cell of cellsOf(row)) {
      const properties = child(cell, "w:tcPr");
      if (!remaining.has(row.key)) {
        if (!continuesMerge(cell)) columnsWithoutStart.add(column);
      } else if (columnsWithoutStart.delete(column) && continuesMerge(cell)) {
        restarted.add(properties!.key);
      }
      column += Number(propertyValue(properties, "w:gridSpan")) || 1;
    }
  }
  if (restarted.size === 0) return table;
  return transformed(table, (each) =>
    restarted.has(each.key) ? withProperty(each, "w:vMerge", valued("w:vMerge", "restart")) : each,
  );
}
