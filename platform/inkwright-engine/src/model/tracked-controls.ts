import { child, elementsOf, type XmlElement } from "../xml/tree.ts";
import { isRangeMarker } from "./pieces.ts";

/** A content control that was inserted around its content, or is to be removed from around it. */
export interface TrackedControl {
  readonly control: XmlElement;
  /**
   * The markers that record it. A range from before the control into its start tells who made the
   * change; another one lies around its end.
   */
  readonly marks: readonly XmlElement[];
}

const START = /^w:customXml(Ins|Del)RangeStart$/;

/** The tracked controls among an element's children. */
export function trackedControlsIn(parent: XmlElement): TrackedControl[] {
  if (!child(parent, "w:sdt")) return [];
  const siblings = elementsOf(parent);
  return siblings.flatMap((control, index) => {
    if (control.name !== "w:sdt") return [];
    const content = elementsOf(child(control, "w:sdtContent"));
    const [opening, closing] = [
      markersFrom(content, 0, 1),
      markersFrom(content, content.length - 1, -1),
    ];
    return markersFrom(siblings, index - 1, -1).flatMap((start) => {
      const end = START.test(start.name) && opening.find((each) => isEndOf(start, each));
      if (!end) return [];
      const second = closing.find(({ name }) => name === start.name);
      const last =
        second && markersFrom(siblings, index + 1, 1).find((each) => isEndOf(second, each));
      return { control, marks: [start, end, ...(second ? [second] : []), ...(last ? [last] : [])] };
    });
  });
}

/** The range markers that follow each other from this index on, in steps of 1 or -1. */
function markersFrom(siblings: readonly XmlElement[], start: number, step: number): XmlElement[] {
  const markers: XmlElement[] = [];
  for (let at = start; siblings[at] && isRangeMarker(siblings[at]!); at += step)
    markers.push(siblings[at]!);
  return markers;
}

function isEndOf(start: XmlElement, candidate: XmlElement): boolean {
  return (
    candidate.name === start.name.replace(/Start$/, "End") &&
    candidate.attributes["w:id"] === start.attributes["w:id"]
  );
}
