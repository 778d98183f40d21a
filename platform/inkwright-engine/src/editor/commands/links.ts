import type { Editing } from "../../edits/editing.ts";
import { formatRange, withValue } from "../../edits/formatting.ts";
import { leavesCutAt, offsetsOf, withLeaves } from "../../edits/leaves.ts";
import { updateElement } from "../../edits/rewrite.ts";
import { commonWrappers, isControl } from "../../edits/slots.ts";
import { ensureStyle } from "../../edits/styles.ts";
import type { Anchor } from "../../model/anchors.ts";
import { addressOfLink } from "../../model/link-targets.ts";
import { isStrict, relationshipType } from "../../model/parts.ts";
import { isLink, piecesOf } from "../../model/pieces.ts";
import { mustLocate } from "../../model/stories.ts";
import { addRelationship } from "../../package/relationships.ts";
import { declarations } from "../../xml/namespaces.ts";
import { element, type XmlElement } from "../../xml/tree.ts";
import { type Command, isCaret, type Snapshot, selectedStretches } from "./selection.ts";
import { typeText } from "./typing.ts";

/** A link in the text. */
export interface Link extends Anchor {
  /** The address, or "#" and the name of a bookmark. */
  readonly address: string;
}

/** The link that the selection begins in. */
export function linkAt(snapshot: Snapshot): Link | undefined {
  const [first] = selectedStretches(snapshot);
  if (!first) return undefined;
  const { paragraph, begin } = first;
  const pieces = piecesOf(paragraph);
  const link = pieces
    .filter((piece) => piece.begin <= begin && begin <= piece.end)
    .flatMap(({ wrappers }) => wrappers)
    .findLast(isLink);
  if (!link) return undefined;
  const own = pieces.filter(({ wrappers }) => wrappers.includes(link));
  const { part } = mustLocate(snapshot.state, paragraph.key);
  return {
    paragraph,
    begin: own[0]!.begin,
    end: own.at(-1)!.end,
    address: addressOfLink(link, snapshot.state, part.name),
  };
}

/**
 * Makes the selection, or the link that it begins in, a link to this address; at a bare caret it is
 * inserted with this text. The format can't track this.
 */
export function setLink(address: string, text = address): Command {
  return (snapshot, editing) => {
    const existing = linkAt(snapshot);
    const typed =
      !existing && isCaret(snapshot.selection) ? typeText(text)(snapshot, editing) : undefined;
    const current = typed ?? snapshot;
    const [first] = selectedStretches(current);
    if (!first) return undefined;
    const stretch =
      existing ?? (typed ? { ...first, begin: Math.max(0, first.begin - text.length) } : first);
    const style = ensureStyle(current.state, "character", "Hyperlink");
    const { key } = stretch.paragraph;
    const relationship = {
      type: relationshipType(style.state, "hyperlink"),
      target: address,
      external: true,
    };
    const linked = address.startsWith("#")
      ? undefined
      : addRelationship(style.state, mustLocate(style.state, key).part.name, relationship);
    const attributes: Record<string, string> = linked
      ? { ...declarations(["r"], isStrict(style.state)), "r:id": linked.id }
      : { "w:anchor": address.slice(1) };
    const link = element("w:hyperlink", attributes);
    return {
      ...current,
      state: updateElement(linked?.state ?? style.state, key, () =>
        relinked(stretch, link, style.id, editing),
      ),
    };
  };
}

/** Leaves the text of the link that the selection begins in as plain text. */
export const removeLink: Command = (snapshot, editing) => {
  const link = linkAt(snapshot);
  return (
    link && {
      ...snapshot,
      state: updateElement(snapshot.state, link.paragraph.key, () =>
        relinked(link, null, null, editing),
      ),
    }
  );
};

function relinked(
  { paragraph, begin, end }: Anchor,
  link: XmlElement | null,
  styleId: string | null,
  editing: Editing,
): XmlElement {
  const styled = formatRange(
    paragraph,
    { begin, end },
    (properties) => withValue(properties, "w:rStyle", styleId),
    editing,
  );
  const leaves = leavesCutAt(styled, begin, end);
  const offsets = offsetsOf(leaves);
  const inside = leaves.filter((_, index) => offsets[index + 1]! > begin && offsets[index]! < end);
  if (inside.length === 0) return paragraph;
  // The link goes inside the content controls that contain the whole range, and fully encloses
  // those that the range only overlaps.
  const depth =
    inside
      .map(({ wrappers }) => wrappers)
      .reduce(commonWrappers)
      .findLastIndex(isControl) + 1;
  const touched = new Set(
    inside.flatMap(({ wrappers }) => wrappers.slice(depth).filter(isControl)),
  );
  const changed = leaves.map((leaf) => {
    if (!inside.includes(leaf) && !leaf.wrappers.some((each) => touched.has(each))) return leaf;
    const { wrappers } = leaf;
    const outer = wrappers.slice(0, depth).filter((each) => !isLink(each));
    return {
      ...leaf,
      wrappers: [
        ...outer,
        ...(link ? [link] : []),
        ...wrappers.slice(depth).filter((each) => !isLink(each)),
      ],
    };
  });
  return withLeaves(styled, changed, editing);
}
