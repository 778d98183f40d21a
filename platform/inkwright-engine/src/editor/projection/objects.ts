import type { Fragment } from "prosemirror-model";
import { paragraphsOf } from "../../model/blocks.ts";
import {
  chosenCopy,
  cutOf,
  EMU_PER_POINT,
  type Extent,
  extentOf,
  pictureBytes,
  textBoxesOf,
  turnedSize,
  turnOf,
} from "../../model/drawings.ts";
import { linearFormula } from "../../model/formulas.ts";
import { imageInfoOf } from "../../model/image-info.ts";
import { isFormula, type Piece, plainTextOf } from "../../model/pieces.ts";
import type { PackageState } from "../../package/package.ts";
import {
  cached,
  characterDataOf,
  child,
  descendant,
  descendants,
  type XmlElement,
} from "../../xml/tree.ts";
import { color, css, type Declarations } from "./css.ts";
import type { ObjectDrawing } from "./schema.ts";

/** Where an object stands, and how the blocks of a text box are projected. */
export interface ObjectContext {
  readonly state: PackageState;
  readonly part: string;
  blocksIn(container: XmlElement): Fragment;
}

/** In points. */
const NEAR_LEFT_EDGE = 100;

const LABELS: [RegExp, string][] = [
  [/chart/i, "Chart"],
  [/diagram/i, "Diagram"],
  [/picture/i, "Picture"],
];

/** Frees the address of a picture once no state of a document holds its bytes any more. */
const addresses = new FinalizationRegistry<string>((address) => URL.revokeObjectURL(address));

/** An address that only this page can read. One with the bytes in it would take seconds for photos. */
const addressOf = cached((bytes: Uint8Array) => {
  const info = imageInfoOf(bytes);
  if (!info) return null;
  const file = new Blob([bytes as Uint8Array<ArrayBuffer>], { type: `image/${info.extension}` });
  const address = URL.createObjectURL(file);
  addresses.register(bytes, address);
  return address;
});

/** How a picture, shape or formula is drawn. What can't be drawn is a box with a label. */
export function drawingOf(piece: Piece, context: ObjectContext): ObjectDrawing {
  if (isFormula(piece)) {
    return {
      dom: { class: "formula", title: "Formula" },
      text: linearFormula(piece.element) || "Formula",
    };
  }
  const object = chosenCopy(piece.element);
  const { width, height } = extentOf(object);
  const size = {
    width: width > 0 && `${width}pt`,
    "aspect-ratio": width > 0 && height > 0 && `${width}/${height}`,
  };
  const description = descendant(object, "wp:docPr")?.attributes.descr;
  const boxes = textBoxesOf(object);
  if (boxes.flatMap((box) => paragraphsOf(box)).some((each) => plainTextOf(each) !== "")) {
    const blocks = boxes.map(context.blocksIn).reduce((all, each) => all.append(each));
    const style = css({ width: size.width, ...floatOf(object), ...shapeColors(object) });
    return { dom: { class: "text-box", style }, blocks };
  }
  const picture = pictureBytes(object, context.state, context.part);
  const src = picture && addressOf(picture);
  if (src)
    return {
      dom: {
        src,
        alt: description || "Picture",
        draggable: "false",
        style: css({ ...size, ...croppingOf(object), ...turningOf(object), ...floatOf(object) }),
      },
    };
  if (descendant(object, "v:rect")?.attributes["o:hr"] || (width > 0 && height < 3)) {
    return { dom: { class: "rule", style: css({ width: size.width }) } };
  }
  // A floating shape lies beside or behind the text, which a box of its size would push away.
  const isInline = descendant(object, "wp:inline") !== undefined || object.name === "w:object";
  return {
    dom: { class: "labelled-box", title: description, style: isInline ? css(size) : undefined },
    text: labelOf(piece, object),
  };
}

/** Shows only the part of a picture that its frame is meant for. */
function croppingOf(object: XmlElement): Declarations {
  const cut = cutOf(object);
  if (!cut) return {};
  const sides = [cut.top, cut.right, cut.bottom, cut.left].map((share) => `${share * 100}%`);
  return { "object-view-box": `inset(${sides.join(" ")})` };
}

/** Turns a picture, and makes room for its corners. */
function turningOf(object: XmlElement): Declarations {
  const turn = turnOf(object);
  if (!turn) return {};
  const size = extentOf(object);
  const room = turnedSize(size, turn);
  const margin = (side: keyof Extent) => `${((room[side] - size[side]) / 2).toFixed(1)}pt`;
  return { rotate: `${turn}deg`, margin: `${margin("height")} ${margin("width")}` };
}

function labelOf({ type }: Piece, object: XmlElement): string {
  if (object.name === "w:object") return "Embedded object";
  if (type === "image") return "Picture";
  const kind = descendant(object, "a:graphicData")?.attributes.uri ?? "";
  const [artText] = descendants(
    object,
    ({ name, attributes }) => name === "v:textpath" && "string" in attributes,
  );
  return (
    artText?.attributes.string ?? LABELS.find(([pattern]) => pattern.test(kind))?.[1] ?? "Shape"
  );
}

/** Floats an object that text wraps around to the nearer edge of the text. */
function floatOf(object: XmlElement): Declarations {
  const anchor = descendant(object, "wp:anchor");
  const position = child(anchor, "wp:positionH");
  const offset = Number(characterDataOf(child(position, "wp:posOffset") ?? "")) / EMU_PER_POINT;
  const side =
    child(position, "wp:align")?.children[0] ?? (offset > NEAR_LEFT_EDGE ? "right" : "left");
  const wraps = child(anchor, "wp:wrapSquare") ?? child(anchor, "wp:wrapTight");
  if (!wraps || (side !== "left" && side !== "right")) return {};
  return { float: side, margin: side === "left" ? "0 9pt 4pt 0" : "0 0 4pt 9pt" };
}

function shapeColors(object: XmlElement): Declarations {
  const properties = descendant(object, "wps:spPr");
  const fill = color(child(child(properties, "a:solidFill"), "a:srgbClr")?.attributes.val);
  // Text that is white on a fill from the theme would vanish on the paper.
  const isThemed =
    !child(properties, "a:noFill") &&
    !child(properties, "a:solidFill") &&
    descendant(object, "a:fillRef");
  return {
    "background-color": fill ?? (isThemed ? "#9db7dd" : undefined),
    "border-color": child(child(properties, "a:ln"), "a:noFill") && "transparent",
  };
}
