/*
 * Looks through the pieces of a document's stories for content that an export can't show, and
 * gives the warnings as one text. Imports from ODT and RTF get one answer for each format, and
 * DOCX copies of others get none. For the rest, a list for PDF or for the formats without pages is
 * made first, and a warning about equations is added to it. The functions inside `copyGapsOf`
 * share its `state`.
 */
import { lacksHeadings } from "../model/contents-lines.ts";
import { chosenCopy, isPicture, pictureBytes } from "../model/drawings.ts";
import { linearFormula } from "../model/formulas.ts";
import { groupMembersOf } from "../model/groups.ts";
import { imageInfoOf } from "../model/image-info.ts";
import { bodyOf, type StoryPart, storyPartsOf } from "../model/parts.ts";
import { isFieldCode, isFormula, type Piece, piecesOf } from "../model/pieces.ts";
import { allParagraphsIn } from "../model/stories.ts";
import type { PackageState } from "../package/package.ts";
import { characterDataOf, descendant, type XmlElement } from "../xml/tree.ts";
import type { ExportFormat, Imported } from "./formats.ts";

/**
 * Says what copies in this format lack that other programs show, or may state wrongly, if there is anything. It holds
 * for all of them, because nobody knows here whether the person has saved one.
 */
export function copyGapsOf(
  { state, lossyFormat }: Imported,
  format: ExportFormat,
): string | undefined {
  // The story goes along with each piece, because its name is needed to find a picture and its
  // kind tells headers and footers.
  const has = (isMeant: (piece: Piece, story: StoryPart) => boolean) =>
    storyPartsOf(state).some((story) =>
      allParagraphsIn(story)
        .flatMap(piecesOf)
        .some((piece) => isMeant(piece, story)),
    );
  // Foreign objects are missing from PDF and text copies alike, so both ask through this.
  const lacks = (isMissing: Parameters<typeof has>[0]) =>
    has((piece, story) => isForeign(piece) || isMissing(piece, story));
  const hasField = (code: RegExp) =>
    has(({ element }) => isFieldCode(element) && code.test(characterDataOf(element)));
  // This comes before the check for DOCX, because the import itself has lost these things.
  if (lossyFormat === "odt" || lossyFormat === "rtf") {
    return `Copies are as shown here: if the ${lossyFormat.toUpperCase()} file has headers, footers or pictures, they are missing. The program that made the file can copy them, too.`;
  }
  if (format === "docx") return undefined;
  const warnings = format === "pdf" ? warningsOfPdf() : warningsOfText();
  // "E=m" is the same in one line and gives no warning, while a fraction differs from its bare
  // characters.
  const hasEquations = has(
    (piece) => isFormula(piece) && linearFormula(piece.element) !== characterDataOf(piece.element),
  );
  if (hasEquations)
    warnings.push(
      "Equations stand in one line in these copies, as they do here. DOCX copies have them as they were set.",
    );
  // With no warnings the joined text is empty and becomes `undefined`, so callers can test the
  // result itself.
  return warnings.join(" ") || undefined;

  // A piece without pictures passes `every` with an empty list, so plain text makes no gap.
  function warningsOfPdf(): string[] {
    const hasGaps =
      lacks(
        (piece, { name }) => !picturesOf(piece).every((each) => isDrawable(each, state, name)),
      ) ||
      // Word processors store no results of fields that count.
      hasField(/^\s*(LISTNUM|AUTONUM)/i) ||
      descendant(bodyOf(state), "w:lnNumType") !== undefined;
    // Several may hold at once, and their warnings keep this order.
    const found: [boolean, string][] = [
      [
        hasGaps,
        "PDF copies have gaps, because some charts, embedded tables, pictures, line numbers or numbering fields of other programs can't be drawn here. DOCX copies are complete.",
      ],
      [
        lacksHeadings(state),
        "The contents list lacks headings that were added since it was made. Other programs can make it anew.",
      ],
      [
        hasField(/^\s*(TOA|INDEX)\b/i),
        "The pages of PDF copies may end elsewhere than in other programs, so check the page numbers in their index or table of authorities.",
      ],
    ];
    return found.flatMap(([isSo, warning]) => (isSo ? warning : []));
  }

  function warningsOfText(): string[] {
    // Any piece in a header or footer counts, even text, but an empty one has no piece and gives
    // no warning.
    return lacks(({ type }, { kind }) => type === "image" || kind === "header" || kind === "footer")
      ? ["Copies in this format have no headers, footers and pictures. DOCX copies have them."]
      : [];
  }
}

/** Whether only other programs can draw it. Lines, arrows and the like aren't meant: they are mostly ornaments. */
function isForeign({ type, element }: Piece): boolean {
  if (type !== "shape") return false;
  const object = chosenCopy(element);
  // A drawing tells its kind by the `uri` of its data. An embedded object has none, so the name of
  // its element stands in.
  const content = descendant(object, "a:graphicData")?.attributes.uri ?? object.name;
  return /chart|diagram|w:object/.test(content);
}

/** The pictures that an object shows, which may be a group. */
function picturesOf({ type, element }: Piece): XmlElement[] {
  if (type !== "image" && type !== "shape") return [];
  // An arrow isn't a picture, so it leaves an empty list and counts as drawable.
  const members = groupMembersOf(element).map((each) => each.element);
  return (members.length > 0 ? members : [element]).filter(isPicture);
}

function isDrawable(picture: XmlElement, state: PackageState, part: string): boolean {
  // Relationship ids hold within one part, so the picture has to be looked up from the part it
  // stands in.
  const bytes = pictureBytes(picture, state, part);
  return bytes !== undefined && imageInfoOf(bytes) !== undefined;
}
