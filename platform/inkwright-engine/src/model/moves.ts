// Text that was moved is deleted in one place and inserted in another. Both are one change.
import { cached, child, without, type XmlElement } from "../xml/tree.ts";

/** The marks of moved text, and the markers of the ranges that name the move. */
const MARKUP = /^w:move(From|To)(?:Range(Start|End))?$/;

/** What is known of a tracked change. */
interface Tracked {
  readonly type: string;
  readonly author: string | null;
  readonly date: string | null;
  /** The elements that record it. */
  readonly marks: readonly XmlElement[];
}

interface OpenRange {
  readonly name: string;
  isOpen: boolean;
}

/**
 * The tracked changes, those that move text with a name that all parts of the move share. A deletion without an
 * insertion is no move, nor is an insertion without a deletion.
 */
export function withMoves<Revision extends Tracked>(
  revisions: readonly Revision[],
  stories: readonly XmlElement[],
): readonly (Revision & { readonly move?: string })[] {
  const moved = revisions.filter(({ marks }) => marks.some(isMoveMark));
  if (moved.length === 0) return revisions;
  const names = rangeNamesIn(stories);
  const links = moved.flatMap((revision) => {
    const { author, date, marks } = revision;
    const own = new Set(marks.flatMap((mark) => names.get(mark) ?? []));
    // Some programs name no moves, but give both halves the same time.
    if (own.size === 0) return { revision, name: JSON.stringify({ author, date }) };
    return [...own].map((range) => ({ revision, name: JSON.stringify({ author, range }) }));
  });
  const byName = Map.groupBy(links, ({ name }) => name);
  const byRevision = Map.groupBy(links, ({ revision }) => revision);
  const moves = new Map<Revision, string>();
  for (const [move] of byName) {
    // An inserted row can hold text from several moves, which are then one.
    const linked = new Set([move]);
    const parts = new Set<Revision>();
    for (const name of linked) {
      for (const { revision } of byName.get(name) ?? []) {
        if (parts.has(revision)) continue;
        parts.add(revision);
        for (const other of byRevision.get(revision)!) linked.add(other.name);
      }
      byName.delete(name);
    }
    if (new Set([...parts].map(({ type }) => type)).size > 1)
      for (const part of parts) moves.set(part, move);
  }
  return revisions.map((revision) => {
    const move = moves.get(revision);
    return move === undefined ? revision : { ...revision, move };
  });
}

function isMoveMark({ name }: XmlElement): boolean {
  return name === "w:moveFrom" || name === "w:moveTo";
}

/** The names of the innermost ranges around the marks of moved text. */
function rangeNamesIn(stories: readonly XmlElement[]): Map<XmlElement, string> {
  const names = new Map<XmlElement, string>();
  for (const story of stories) {
    const ranges: Record<string, OpenRange[]> = { From: [], To: [] };
    const byId = new Map<string, OpenRange>();
    for (const each of moveMarkupIn(story)) {
      const [, side, edge] = MARKUP.exec(each.name)!;
      const open = ranges[side!]!;
      const id = `${side} ${each.attributes["w:id"]}`;
      if (edge === "Start") {
        const range = { name: each.attributes["w:name"] ?? "", isOpen: true };
        open.push(range);
        byId.set(id, range);
      } else if (edge === "End") {
        const range = byId.get(id);
        if (range) range.isOpen = false;
      } else {
        while (open.at(-1)?.isOpen === false) open.pop();
        const name = open.at(-1)?.name;
        if (name) names.set(each, name);
      }
    }
  }
  return names;
}

/** The markup of moves under an element, in the order of the text. A paragraph's mark stands at its end. */
function moveMarkupIn(parent: XmlElement, found: XmlElement[] = []): XmlElement[] {
  for (const node of parent.children) {
    if (typeof node === "string") continue;
    if (MARKUP.test(node.name)) found.push(node);
    if (node.name !== "w:p") moveMarkupIn(node, found);
    else for (const each of moveMarkupInParagraph(node)) found.push(each);
  }
  return found;
}

const moveMarkupInParagraph = cached((paragraph: XmlElement) => {
  const content = moveMarkupIn(without(paragraph, "w:pPr"));
  const properties = child(paragraph, "w:pPr");
  return properties ? moveMarkupIn(properties, content) : content;
});
