import { child, descendants, elementsOf, type XmlElement } from "../xml/tree.ts";
import { chosenCopy, EMU_PER_POINT, type Extent, extentOf, textBoxesOf } from "./drawings.ts";

/** A rectangle, from the top left of what it lies in. */
interface Area extends Extent {
  readonly left: number;
  readonly top: number;
}

/** A picture or text box in a group, with its place there in points. */
export interface GroupMember extends Area {
  readonly element: XmlElement;
}

/** The elements that hold others, in the newer and the older format. */
const GROUPS = new Set(["wpc:wpc", "wpg:wgp", "wpg:grpSp", "v:group"]);

/** The pictures and text boxes of a drawing that is a group, from the back to the front; none for others. */
export function groupMembersOf(drawing: XmlElement): GroupMember[] {
  const object = chosenCopy(drawing);
  // A group within the text of a box belongs to that.
  const [group] = descendants(
    object,
    ({ name }) => GROUPS.has(name) || name === "w:txbxContent",
  ).filter(({ name }) => GROUPS.has(name));
  return group ? membersIn(group, { left: 0, top: 0, ...extentOf(object) }) : [];
}

function membersIn(group: XmlElement, area: Area): GroupMember[] {
  const inner = innerAreaOf(group);
  const scaleX = inner.width > 0 ? area.width / inner.width : 1 / EMU_PER_POINT;
  const scaleY = inner.height > 0 ? area.height / inner.height : 1 / EMU_PER_POINT;
  return elementsOf(group).flatMap((element) => {
    const own = areaOf(element);
    const place: Area = {
      left: area.left + (own.left - inner.left) * scaleX,
      top: area.top + (own.top - inner.top) * scaleY,
      width: own.width * scaleX,
      height: own.height * scaleY,
    };
    if (GROUPS.has(element.name)) return membersIn(element, place);
    const isPicture = element.name === "pic:pic" || child(element, "v:imagedata") !== undefined;
    return isPicture || textBoxesOf(element).length > 0 ? { element, ...place } : [];
  });
}

/** Where a shape is, in the units of its group. */
function areaOf(shape: XmlElement): Area {
  const { style } = shape.attributes;
  if (style === undefined) return areaIn(shape, "a:off", "a:ext");
  const length = (name: string) =>
    Number(new RegExp(`(?:^|;)\\s*${name}:\\s*(-?[\\d.]+)`).exec(style)?.[1] ?? 0);
  return {
    left: length("left"),
    top: length("top"),
    width: length("width"),
    height: length("height"),
  };
}

/** What the places in a group are measured by. */
function innerAreaOf(group: XmlElement): Area {
  if (group.name !== "v:group") return areaIn(group, "a:chOff", "a:chExt");
  const { coordorigin = "0,0", coordsize = "1000,1000" } = group.attributes;
  const [left = 0, top = 0] = coordorigin.split(",").map(Number);
  const [width = 0, height = 0] = coordsize.split(",").map(Number);
  return { left, top, width, height };
}

function areaIn(shape: XmlElement, start: string, size: string): Area {
  const properties = elementsOf(shape).find(({ name }) => /:(sp|grpSp)Pr$/.test(name));
  const frame = child(properties, "a:xfrm");
  const { x, y } = child(frame, start)?.attributes ?? {};
  const { cx, cy } = child(frame, size)?.attributes ?? {};
  return {
    left: Number(x) || 0,
    top: Number(y) || 0,
    width: Number(cx) || 0,
    height: Number(cy) || 0,
  };
}
