import { type Cut, EMU_PER_POINT } from "../model/drawings.ts";
import { imageInfoOf } from "../model/image-info.ts";
import {
  freePartName,
  isStrict,
  mainPartOf,
  relationshipType,
  storyPartsOf,
} from "../model/parts.ts";
import { OBJECT_CHARACTER } from "../model/pieces.ts";
import { withContentType } from "../package/content-types.ts";
import { type PackageState, withPartBytes } from "../package/package.ts";
import { addRelationship, folderOf } from "../package/relationships.ts";
import { declarations, namespaceUri } from "../xml/namespaces.ts";
import { descendants, element, type XmlElement } from "../xml/tree.ts";
import type { Content } from "./leaves.ts";

const POINTS_PER_INCH = 72;
/** Of a screen. Cameras and editors note fewer without a meaning, and scanners more. */
const LEAST_DOTS_PER_INCH = 96;

/** Where these are missing, some word processors keep the text at a distance. */
const NO_DISTANCE = { distT: "0", distB: "0", distL: "0", distR: "0" };

const NOTHING_CUT: Cut = { top: 0, right: 0, bottom: 0, left: 0 };

/** How a picture comes into a document, besides its size. */
export interface PictureContext {
  /** What isn't shown of the picture. */
  readonly cut?: Cut | undefined;
  /** The id by which the part refers to these very bytes, if they are stored already. */
  readonly storedAs?: string | undefined;
  /** See `drawingIdsFor`. */
  readonly newDrawingId?: () => string;
  /** In points. Word processors cut off what doesn't fit on a page. */
  readonly maxHeight?: number;
}

/**
 * Stores a picture for the story part `source`, and returns the content that shows it, at most
 * `maxWidth` points wide. Its own size applies unless `width` is given, also in points. Throws when
 * the bytes are not a picture.
 */
export function addPicture(
  state: PackageState,
  source: string,
  bytes: Uint8Array,
  maxWidth: number,
  width?: number,
  {
    cut = NOTHING_CUT,
    storedAs,
    newDrawingId = drawingIdsFor(state),
    maxHeight = Number.POSITIVE_INFINITY,
  }: PictureContext = {},
): { state: PackageState; content: Content; id: string } {
  const info = imageInfoOf(bytes);
  if (!info) throw new Error("it is not a PNG, JPEG, GIF, BMP or WebP picture");
  const linked = storedAs
    ? { state, id: storedAs }
    : storePicture(state, source, bytes, info.extension);
  const shownWidth = info.width * (1 - cut.left - cut.right);
  const shownHeight = info.height * (1 - cut.top - cut.bottom);
  const dotsPerInch = Math.max(LEAST_DOTS_PER_INCH, info.dotsPerInch ?? 0);
  const points = Math.min(
    maxWidth,
    (maxHeight / shownHeight) * shownWidth,
    width ?? (shownWidth / dotsPerInch) * POINTS_PER_INCH,
  );
  const scale = (points / shownWidth) * EMU_PER_POINT;
  const size = {
    cx: String(Math.round(shownWidth * scale)),
    cy: String(Math.round(shownHeight * scale)),
  };
  const drawing = drawingOf(linked.id, { size, cut, id: newDrawingId() }, isStrict(state));
  return {
    ...linked,
    content: { element: drawing, type: "image", text: OBJECT_CHARACTER },
  };
}

/** Stores the bytes of a picture, and returns the id by which the story part `source` refers to them. */
export function storePicture(
  state: PackageState,
  source: string,
  bytes: Uint8Array,
  extension: string,
): { state: PackageState; id: string } {
  const target = freePartName(state, `${folderOf(mainPartOf(state))}media/picture`, extension);
  const stored = withContentType(withPartBytes(state, target, bytes), target, `image/${extension}`);
  return addRelationship(stored, source, { type: relationshipType(state, "image"), target });
}

/** Returns a function that gives ids which no drawing of the document has, each once. */
export function drawingIdsFor(state: PackageState): () => string {
  let taken: Set<string | undefined> | undefined;
  let id = 0;
  return () => {
    taken ??= new Set(
      storyPartsOf(state)
        .flatMap(({ root }) => descendants(root, ({ name }) => name === "wp:docPr"))
        .map(({ attributes }) => attributes.id),
    );
    do id++;
    while (taken.has(String(id)));
    return String(id);
  };
}

/** The share that is cut off at a side, in thousandths of a percent. */
const cutAt = (share: number) => String(Math.round(share * 100_000));

function drawingOf(
  relationshipId: string,
  { size, cut, id }: { size: Record<string, string>; cut: Cut; id: string },
  strict: boolean,
): XmlElement {
  const name = `Picture ${id}`;
  const sides = {
    l: cutAt(cut.left),
    t: cutAt(cut.top),
    r: cutAt(cut.right),
    b: cutAt(cut.bottom),
  };
  const picture = element("pic:pic", undefined, [
    element("pic:nvPicPr", undefined, [
      element("pic:cNvPr", { id, name }),
      element("pic:cNvPicPr"),
    ]),
    element("pic:blipFill", undefined, [
      element("a:blip", { "r:embed": relationshipId }),
      ...(cut === NOTHING_CUT ? [] : [element("a:srcRect", sides)]),
      element("a:stretch", undefined, [element("a:fillRect")]),
    ]),
    element("pic:spPr", undefined, [
      element("a:xfrm", undefined, [element("a:off", { x: "0", y: "0" }), element("a:ext", size)]),
      element("a:prstGeom", { prst: "rect" }, [element("a:avLst")]),
    ]),
  ]);
  return element("w:drawing", undefined, [
    element("wp:inline", { ...NO_DISTANCE, ...declarations(["wp", "a", "pic", "r"], strict) }, [
      element("wp:extent", size),
      element("wp:docPr", { id, name }),
      element("a:graphic", undefined, [
        element("a:graphicData", { uri: namespaceUri("pic", strict) }, [picture]),
      ]),
    ]),
  ]);
}
