import { paragraphsOf } from "../model/blocks.ts";
import { chosenCopy, pictureBytes } from "../model/drawings.ts";
import { imageInfoOf } from "../model/image-info.ts";
import { type StoryPart, storyPartsOf } from "../model/parts.ts";
import { type Piece, piecesOf, textBoxesIn } from "../model/pieces.ts";
import type { PackageState } from "../package/package.ts";
import { descendant, type XmlElement } from "../xml/tree.ts";
import type { ExportFormat, Imported } from "./formats.ts";

/** Says what a copy in this format lacks that other programs show, if there is anything. */
export function copyGapsOf(
  { state, lossyFormat }: Imported,
  format: ExportFormat,
): string | undefined {
  const lacks = (isMissing: (piece: Piece, story: StoryPart) => boolean) =>
    storyPartsOf(state).some((story) =>
      piecesWithin(story.root).some((piece) => isForeign(piece) || isMissing(piece, story)),
    );
  if (lossyFormat === "odt" || lossyFormat === "rtf") {
    return `The copy is as shown here: if the ${lossyFormat.toUpperCase()} file has headers, footers or pictures, they are missing. The program that made the file can copy them, too.`;
  }
  if (format === "docx") return undefined;
  if (format === "pdf") {
    return lacks((piece, { name }) => piece.type === "image" && !isDrawable(piece, state, name))
      ? "The PDF has gaps, because some charts, embedded tables or pictures of other programs can't be drawn here. A DOCX copy has them."
      : undefined;
  }
  return lacks(({ type }, { kind }) => type === "image" || kind === "header" || kind === "footer")
    ? "The copy has no headers, footers and pictures. A DOCX copy has them."
    : undefined;
}

/** Whether only other programs can draw it. Lines, arrows and the like aren't meant: they are mostly ornaments. */
function isForeign({ type, element }: Piece): boolean {
  if (type !== "shape") return false;
  const object = chosenCopy(element);
  const content = descendant(object, "a:graphicData")?.attributes.uri ?? object.name;
  return /chart|diagram|w:object/.test(content);
}

function isDrawable({ element }: Piece, state: PackageState, part: string): boolean {
  const bytes = pictureBytes(chosenCopy(element), state, part);
  return bytes !== undefined && imageInfoOf(bytes) !== undefined;
}

function piecesWithin(parent: XmlElement): Piece[] {
  return paragraphsOf(parent).flatMap((each) => [
    ...piecesOf(each),
    ...textBoxesIn(each).flatMap(piecesWithin),
  ]);
}
