import {
  addSpan,
  flattened,
  leadsOutside,
  mapParagraphs,
  type OutlineBlock,
  type OutlineParagraph,
  type Span,
} from "./outline.ts";

/**
 * An outline with only those bookmarks to which it has links, and only links that lead somewhere. The bookmarks are
 * named anew, because not every format allows the same names, and some names tell what the text doesn't.
 */
export function withPlacesNamed(outline: readonly OutlineBlock[]): OutlineBlock[] {
  const paragraphs = flattened(outline);
  const wanted = new Set(paragraphs.flatMap(({ spans }) => spans.map(({ link }) => link)));
  const names = new Map<string, string>();
  const named = new Map<OutlineParagraph, string>();
  for (const paragraph of paragraphs) {
    const links = (paragraph.bookmarks ?? []).map((name) => `#${name}`);
    const own = links.filter((link) => wanted.has(link) && !names.has(link));
    if (own.length === 0) continue;
    // Word processors hide bookmarks whose names begin so.
    const name = `_Ref${named.size + 1}`;
    named.set(paragraph, name);
    for (const link of own) names.set(link, `#${name}`);
  }

  const isPlace = (link: string | undefined) => link !== undefined && !leadsOutside(link);
  return mapParagraphs(outline, (paragraph) => {
    const name = named.get(paragraph);
    const bookmarks = name ? [name] : [];
    if (!paragraph.spans.some(({ link }) => isPlace(link))) return { ...paragraph, bookmarks };
    const spans: Span[] = [];
    for (const span of paragraph.spans) {
      const linked = isPlace(span.link) ? { ...span, link: names.get(span.link!) } : span;
      if (span.picture) spans.push(linked);
      else addSpan(spans, span.text, linked);
    }
    return { ...paragraph, spans, bookmarks };
  });
}
