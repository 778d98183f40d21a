import type { PackageState } from "../package/package.ts";
import { relationshipById } from "../package/relationships.ts";
import type { XmlElement } from "../xml/tree.ts";
import { fieldLinksIn, fieldReferencesIn } from "./fields.ts";
import { isLink, type Piece } from "./pieces.ts";

/** Where a `w:hyperlink` in this part leads: an address, or "#" and the name of a bookmark. */
export function addressOfLink(
  { attributes }: XmlElement,
  state: PackageState,
  part: string,
): string {
  const { target = "" } = relationshipById(state, part, attributes["r:id"]) ?? {};
  const place = attributes["w:anchor"];
  return place ? `${target}#${place}` : target;
}

/** Returns a function that says where the pieces of a paragraph lead, be it by a link or by a reference. */
export function targetReader(
  paragraph: XmlElement,
  state: PackageState,
  part: string,
): (piece: Piece) => string | undefined {
  const links = fieldLinksIn(paragraph);
  const references = fieldReferencesIn(paragraph);
  return ({ element, wrappers }) => {
    const link = wrappers.findLast(isLink);
    if (link) return addressOfLink(link, state, part);
    return (links.get(element) ?? references.get(element))?.address;
  };
}
