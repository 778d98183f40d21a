/** Of lists and quotations, one in the other. No real text nests deeper. */
export const MAX_DEPTH = 32;

interface Nesting {
  /** How many blocks the line may lie in. */
  depth: number;
  /** The list items that the line may lie in, the outermost first. */
  items: readonly ListItem[];
  /** Whether a list or quotation may have ended since the line before. */
  hasEnded: boolean;
}

export interface ListItem {
  /** The column from which text belongs to it. */
  column: number;
  /** As written. Another last character begins another list. */
  marker: string;
  /** The number that is shown: as written, or counted where all items are written with the same one. */
  number: number;
}

/** Returns a function that takes one line after the other, without those of fenced code. */
export function nestingReader() {
  /** The outermost first. */
  let items: ListItem[] = [];
  let quotes = 0;
  return (line: string, isAfterBlank: boolean): Nesting => {
    const quotesBefore = quotes;
    const opened: ListItem[] = [];
    quotes = 0;
    let column = 0;
    let firstColumn: number | undefined;
    for (let index = 0; index < line.length; index++) {
      const char = line[index]!;
      if (char === " ") column++;
      else if (char === "\t") column += 4 - (column % 4);
      else {
        const width = char === ">" ? 1 : listMarkerWidth(line, index);
        if (width === 0 || opened.length > MAX_DEPTH) break;
        if (char === ">") quotes++;
        else {
          firstColumn ??= column;
          const marker = line.slice(index, index + width);
          opened.push({
            column: column + width + 1,
            marker,
            number: Number.parseInt(marker, 10) || 0,
          });
        }
        column += width;
        index += width - 1;
      }
    }
    let hasEnded = quotesBefore > 0 && (isAfterBlank || quotes < quotesBefore);
    // A line of text that goes on with a paragraph ends no list, however little it is indented.
    if (firstColumn !== undefined || isAfterBlank) {
      const start = firstColumn ?? column;
      const kept = items.filter((item) => item.column <= start);
      const next = items[kept.length];
      const [first] = opened;
      hasEnded ||= next !== undefined && next.marker.at(-1) !== first?.marker.at(-1);
      if (first && first.marker === next?.marker) first.number = next.number + 1;
      items = [...kept, ...opened];
    }
    return { depth: quotes + items.length, items, hasEnded };
  };
}

const LIST_MARKER = /(?:[-+*]|\d{1,9}[.)])(?=[ \t]|$)/y;

function listMarkerWidth(line: string, index: number): number {
  LIST_MARKER.lastIndex = index;
  return LIST_MARKER.exec(line)?.[0].length ?? 0;
}
