import {
  characterDataOf,
  child,
  childrenNamed,
  descendant,
  descendants,
  type XmlElement,
} from "../xml/tree.ts";
import { chosenCopy, EMU_PER_POINT, extentOf } from "./drawings.ts";
import { isTrue, twipsOf } from "./properties.ts";

// All lengths are in points.

/** What a position is measured from: a page, its text area, the margins before and after that, or the anchor. */
export type Base = "page" | "area" | "before" | "after" | "anchor";

/** Where something begins, in one direction. */
export interface Position {
  readonly from: Base;
  /** The distance from where the base begins, unless it is aligned. */
  readonly offset: number;
  /** "inside" and "outside" are towards the binding and away from it. */
  readonly align: "start" | "center" | "end" | "inside" | "outside" | undefined;
}

/** The place on a page of what isn't in the flow of the text. */
export interface Placement {
  readonly x: Position;
  readonly y: Position;
  /** As large as its content where it is missing. */
  readonly width: number | undefined;
  readonly height: number | undefined;
  /** Whether text doesn't flow around it. */
  readonly isOverText: boolean;
  readonly isBehindText: boolean;
  /** The distance between its edges and its content. */
  readonly inset: readonly [x: number, y: number];
}

const BASES = new Map<string | undefined, Base>([
  ["page", "page"],
  ["leftMargin", "before"],
  ["left-margin-area", "before"],
  ["insideMargin", "before"],
  ["inner-margin-area", "before"],
  ["topMargin", "before"],
  ["top-margin-area", "before"],
  ["rightMargin", "after"],
  ["right-margin-area", "after"],
  ["outsideMargin", "after"],
  ["outer-margin-area", "after"],
  ["bottomMargin", "after"],
  ["bottom-margin-area", "after"],
  ["column", "anchor"],
  ["character", "anchor"],
  ["paragraph", "anchor"],
  ["line", "anchor"],
  ["text", "anchor"],
]);

const ALIGNS = new Map<string | undefined, Position["align"]>([
  ["left", "start"],
  ["top", "start"],
  ["center", "center"],
  ["right", "end"],
  ["bottom", "end"],
  ["inside", "inside"],
  ["outside", "outside"],
]);

const NO_INSET = [0, 0] as const;
const BOX_INSET = [7.2, 3.6] as const;

/** The place of a drawing that floats, and nothing for one that stands on its line. */
export function placementOf(drawing: XmlElement): Placement | undefined {
  const object = chosenCopy(drawing);
  const size = extentOf(object);
  const hasText = descendant(object, "w:txbxContent") !== undefined;
  const common = {
    width: size.width || undefined,
    height: size.height || undefined,
    inset: hasText ? insetOf(object) : NO_INSET,
  };
  const anchor = descendant(object, "wp:anchor");
  if (anchor) {
    const position = (name: string): Position => {
      const own = inOlderForm(anchor, name);
      const text = (part: string) => characterDataOf(child(own, part) ?? "");
      return {
        from: BASES.get(own?.attributes.relativeFrom) ?? "area",
        offset: (Number(text("wp:posOffset")) || 0) / EMU_PER_POINT,
        align: ALIGNS.get(text("wp:align")),
      };
    };
    return {
      ...common,
      x: position("wp:positionH"),
      y: position("wp:positionV"),
      isOverText: child(anchor, "wp:wrapNone") !== undefined,
      isBehindText: isTrue(anchor.attributes.behindDoc),
    };
  }
  const [shape] = descendants(object, ({ attributes }) =>
    /position:absolute/.test(attributes.style ?? ""),
  );
  if (!shape) return undefined;
  const style = new Map(
    shape.attributes.style!.split(";").map((each) => {
      const [name = "", value = ""] = each.split(":");
      return [name.trim(), value.trim()];
    }),
  );
  const position = (direction: string, edge: string): Position => {
    return {
      from: BASES.get(style.get(`mso-position-${direction}-relative`) ?? "text") ?? "area",
      offset: (twipsOf(style.get(`margin-${edge}`) ?? style.get(edge)) ?? 0) / 20,
      align: ALIGNS.get(style.get(`mso-position-${direction}`)),
    };
  };
  return {
    ...common,
    x: position("horizontal", "left"),
    y: position("vertical", "top"),
    isOverText: (descendant(object, "w10:wrap")?.attributes.type ?? "none") === "none",
    isBehindText: Number(style.get("z-index")) < 0,
  };
}

/**
 * A part of a drawing's anchor. A place that is a share of the page is also stated as a distance, for older programs.
 */
function inOlderForm(anchor: XmlElement, name: string): XmlElement | undefined {
  const copies = childrenNamed(anchor, "mc:AlternateContent");
  return (
    child(anchor, name) ??
    copies.flatMap((each) => child(child(each, "mc:Fallback"), name) ?? [])[0]
  );
}

/** The distance between the edges of a text box and its text. */
export function insetOf(object: XmlElement): Placement["inset"] {
  const { lIns, tIns } = descendant(object, "wps:bodyPr")?.attributes ?? {};
  const length = (value: string | undefined, usual: number) =>
    value === undefined ? usual : (Number(value) || 0) / EMU_PER_POINT;
  return [length(lIns, BOX_INSET[0]), length(tIns, BOX_INSET[1])];
}

/** Whether a `w:framePr` makes its paragraph the large initial of the next one. */
export function isInitial(frame: XmlElement | undefined): boolean {
  return (frame?.attributes["w:dropCap"] ?? "none") !== "none";
}

/**
 * The place that a `w:framePr` gives to a paragraph and its neighbours with the same one. Large initials have none,
 * as they belong to the text.
 */
export function framePlacementOf(frame: XmlElement): Placement | undefined {
  if (isInitial(frame)) return undefined;
  const { attributes } = frame;
  const length = (name: string) => (twipsOf(attributes[`w:${name}`]) ?? 0) / 20;
  const base = (name: string, usual: Base) =>
    BASES.get(attributes[`w:${name}Anchor`]) ?? (`w:${name}Anchor` in attributes ? "area" : usual);
  const position = (name: "x" | "y", from: Base): Position => ({
    from,
    offset: length(name),
    align: ALIGNS.get(attributes[`w:${name}Align`]),
  });
  return {
    x: position("x", base("h", "anchor")),
    y: position("y", base("v", "area")),
    width: length("w") || undefined,
    height: length("h") || undefined,
    isOverText: false,
    isBehindText: false,
    inset: NO_INSET,
  };
}
