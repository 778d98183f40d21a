import {
  addSpan,
  flattened,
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

  return mapParagraphs(outline, (paragraph) => {
    const spans: Span[] = [];
    for (const span of paragraph.spans) {
      const { text, link, picture } = span;
      const place = link?.startsWith("#") ? names.get(link) : link;
      if (picture) spans.push({ ...span, link: place });
      else addSpan(spans, text, { ...span, link: place });
    }
    const name = named.get(paragraph);
    return { ...paragraph, spans, bookmarks: name ? [name] : [] };
  });
}
