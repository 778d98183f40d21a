import { paragraphsOf } from "../model/blocks.ts";
import { chosenCopy, pictureBytes } from "../model/drawings.ts";
import { imageInfoOf } from "../model/image-info.ts";
import { storyPartsOf } from "../model/parts.ts";
import { type Piece, piecesOf, textBoxesIn } from "../model/pieces.ts";
import type { PackageState } from "../package/package.ts";
import { descendant, type XmlElement } from "../xml/tree.ts";

/**
 * Whether a PDF copy has gaps where other programs show charts, embedded tables or pictures that only they can draw.
 * Lines, arrows and the like, which it lacks as well, are mostly ornaments.
 */
export function hasUndrawable(state: PackageState): boolean {
  return storyPartsOf(state).some(({ name, root }) =>
    piecesWithin(root).some(({ type, element }) => {
      const object = chosenCopy(element);
      if (type === "image") {
        const bytes = pictureBytes(object, state, name);
        return !bytes || !imageInfoOf(bytes);
      }
      const content = descendant(object, "a:graphicData")?.attributes.uri ?? object.name;
      return type === "shape" && /chart|diagram|w:object/.test(content);
    }),
  );
}

function piecesWithin(parent: XmlElement): Piece[] {
  return paragraphsOf(parent).flatMap((each) => [
    ...piecesOf(each),
    ...textBoxesIn(each).flatMap(piecesWithin),
  ]);
}
