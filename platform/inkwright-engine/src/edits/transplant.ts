import { imageInfoOf } from "../model/image-info.ts";
import { relatedPart, relatedXml, storyPartsOf } from "../model/parts.ts";
import { NOTE_REFERENCES, noteOf } from "../model/stories.ts";
import { type PackageState, partBytes, partXml, withPartXml } from "../package/package.ts";
import {
  addRelationship,
  type Relationship,
  relationshipById,
  relationshipsOf,
} from "../package/relationships.ts";
import { markupOf } from "../xml/serialize.ts";
import { element, elementsOf, withAppended, type XmlElement, type XmlNode } from "../xml/tree.ts";
import { isMarker } from "./deletions.ts";
import type { Editing } from "./editing.ts";
import {
  type Excerpt,
  isEmptiedRun,
  movedRanges,
  rangeMarkedBy,
  withoutRanges,
} from "./moved-ranges.ts";
import { drawingIdsFor, storePicture } from "./pictures.ts";

/** Attributes that identify one element of one document, or the session in which it was edited. */
const IDENTIFYING = /^(w14:(paraId|textId)|w:rsid.*)$/;

/** Attributes that refer to a relationship of their part. */
export const REFERRING = /^(r:|o:relid$)/;

/** Whether a state of a document has the styles and lists of another one, so that their names mean the same. */
export function hasDefinitionsOf(state: PackageState, other: PackageState): boolean {
  return (["styles", "numbering"] as const).every((kind) => {
    const [current, needed] = [state, other].map((each) => relatedXml(each, kind));
    if (current === needed) return true;
    const known = new Set(elementsOf(current).map(markupOf));
    return elementsOf(needed).every((definition) => known.has(markupOf(definition)));
  });
}

/**
 * Makes a copy of an excerpt for another place of its document, and brings the notes, pictures and links that it
 * refers to. The copy has ids of its own. The caller puts it into the part `target`.
 */
export function transplant(
  excerpt: Excerpt,
  document: PackageState,
  target: string,
  editing: Editing,
  newDrawingId = drawingIdsFor(document),
): { state: PackageState; blocks: XmlElement[] } {
  const moved = movedRanges(excerpt, document);
  let state = withoutRanges(document, excerpt.part, moved);
  const links = new Map<string, string>();
  const isInNote = storyPartsOf(document).find(({ name }) => name === target)?.kind !== "body";

  function linkFor(id: string): string {
    const link = relationshipById(excerpt.state, excerpt.part, id);
    if (!link) return id;
    const known = links.get(id);
    if (known) return known;
    const added = withLink(state, target, link, excerpt.state);
    state = added.state;
    links.set(id, added.id);
    return added.id;
  }

  /** Notes can't have notes, so a reference gets nothing there. */
  function noteFor(reference: XmlElement): string | undefined {
    const kind = NOTE_REFERENCES.get(reference.name)!;
    const note = noteOf(excerpt.state, kind, reference.attributes["w:id"]);
    const [source, part] = [excerpt.state, state].map((each) => relatedPart(each, `${kind}s`));
    if (isInNote || !note || !source || !part) return undefined;
    const content = { state: excerpt.state, part: source, blocks: elementsOf(note) };
    const copied = transplant(content, state, part, editing, newDrawingId);
    const id = editing.newId();
    const added = element(note.name, { ...note.attributes, "w:id": id }, copied.blocks);
    state = withPartXml(copied.state, part, withAppended(partXml(copied.state, part)!, added));
    return id;
  }

  function attributesOf({ name, attributes }: XmlElement): XmlElement["attributes"] {
    const names = Object.keys(attributes);
    if (names.length === 0) return attributes;
    const copied: Record<string, string> = {};
    for (const each of names) {
      if (IDENTIFYING.test(each)) continue;
      const value = attributes[each]!;
      copied[each] = REFERRING.test(each) ? linkFor(value) : value;
    }
    // A tracked change of the copy is one of its own.
    if ("w:id" in copied && "w:author" in copied) copied["w:id"] = editing.newId();
    if (name === "wp:docPr") copied.id = newDrawingId();
    return copied;
  }

  function copy(each: XmlElement): XmlElement[] {
    if (isMarker(each) && !moved.has(rangeMarkedBy(each))) return [];
    if (NOTE_REFERENCES.has(each.name)) {
      const id = noteFor(each);
      return id ? [element(each.name, { ...each.attributes, "w:id": id })] : [];
    }
    const children = each.children.flatMap((node): XmlNode | XmlNode[] => {
      if (typeof node === "string") return node;
      // The id of a content control, which programs give anew.
      return each.name === "w:sdtPr" && node.name === "w:id" ? [] : copy(node);
    });
    const copied = element(each.name, attributesOf(each), children);
    return children.length < each.children.length && isEmptiedRun(copied) ? [] : [copied];
  }

  const blocks = excerpt.blocks.flatMap(copy);
  return { state, blocks };
}

/** Finds or makes a link of the part `source` that leads where one of another part or document does. */
export function withLink(
  state: PackageState,
  source: string,
  link: Relationship,
  from: PackageState,
): { state: PackageState; id: string } {
  const isSame = (other: Relationship | undefined) =>
    other?.type === link.type && other.target === link.target && other.external === link.external;
  const part = link.target.toLowerCase();
  const isHere = link.external || state.parts.get(part) === from.parts.get(part);
  const known = [relationshipById(state, source, link.id), ...relationshipsOf(state, source)].find(
    isSame,
  );
  if (isHere) return known ? { state, id: known.id } : addRelationship(state, source, link);
  // Undoing has taken a picture away that is pasted again.
  const bytes = partBytes(from, link.target);
  const info = bytes && imageInfoOf(bytes);
  return info ? storePicture(state, source, bytes, info.extension) : { state, id: link.id };
}
