/** A text, from where it begins to where it ends. */
interface Span {
  start: number;
  end: number;
}

/** A text that may begin with a figure. */
interface Text extends Span {
  isFigure: boolean;
}

/** An upright strip in which texts stand below each other. */
interface Strip extends Span {
  rows: Set<number>;
  hasFigures: boolean;
}

/** In points: texts that have no more in common don't stand below each other. */
const MIN_OVERLAP = 1;

/** The strips of a row, or of anything else whose texts reach over none but their own. */
export function stripsOf(texts: readonly Span[]): Span[] {
  const strips: Span[] = [];
  for (const { start, end } of texts.toSorted((a, b) => a.start - b.start)) {
    const last = strips.at(-1);
    if (last && start < last.end - MIN_OVERLAP) last.end = Math.max(last.end, end);
    else strips.push({ start, end });
  }
  return strips;
}

/**
 * The edges of a table's columns together with those between the strips in which its texts stand below each other. A
 * text over several strips is a merged cell, if a row has something in more than one of them.
 */
export function withGutters<Own extends Text>(
  edges: readonly number[],
  texts: readonly Own[],
  rowOf: (text: Own) => number,
): number[] {
  let strips: Strip[] = [];
  for (const text of texts.toSorted((a, b) => a.end - a.start - b.end + b.start)) {
    const { start, end, isFigure } = text;
    const isBelow = (strip: Strip) =>
      Math.min(end, strip.end) - Math.max(start, strip.start) > MIN_OVERLAP;
    const touched = strips.filter(isBelow);
    if (areSideBySide(touched)) continue;
    const own = [
      { start, end, rows: new Set([rowOf(text)]), hasFigures: isFigure },
      ...touched,
    ].reduce(united);
    strips = [...strips.filter((strip) => !touched.includes(strip)), own];
  }
  strips.sort((a, b) => a.start - b.start);
  const hasEdge = (before: Span, next: Span) =>
    edges.some((edge) => edge > before.end - 1 && edge < next.start + 1);
  const columns: Strip[] = [];
  for (const strip of strips) {
    const before = columns.at(-1);
    // A heading may be aligned to another side than what stands below it, or stand above several columns.
    const isOneColumn =
      before &&
      !hasEdge(before, strip) &&
      [before, strip].some(({ rows, hasFigures }) => !hasFigures || rows.size === 1) &&
      !areSideBySide([before, strip]);
    if (isOneColumn) columns[columns.length - 1] = united(before, strip);
    else columns.push(strip);
  }
  const all = [...edges];
  for (const [at, strip] of columns.entries()) {
    const before = columns[at - 1];
    if (before && !hasEdge(before, strip)) all.push((before.end + strip.start) / 2);
  }
  return all.sort((a, b) => a - b);
}

/** Whether a row has something in more than one of these strips or columns. */
export function areSideBySide(strips: readonly Pick<Strip, "rows">[]): boolean {
  if (strips.length < 2) return false;
  const seen = new Set<number>();
  return strips.some(({ rows }) => {
    const isSeen = rows.values().some((row) => seen.has(row));
    for (const row of rows) seen.add(row);
    return isSeen;
  });
}

function united(one: Strip, other: Strip): Strip {
  return {
    start: Math.min(one.start, other.start),
    end: Math.max(one.end, other.end),
    rows: one.rows.union(other.rows),
    hasFigures: one.hasFigures || other.hasFigures,
  };
}
