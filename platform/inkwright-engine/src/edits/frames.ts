// Markers frame the text that was moved, and the content controls that were moved, inserted or deleted.
import { type Revision, revisionsIn } from "../model/revisions.ts";
import { descendants, type XmlElement } from "../xml/tree.ts";
import { transformed } from "./rewrite.ts";

const MARKER = /^w:(customXml(?:Ins|Del|MoveFrom|MoveTo)|moveFrom|moveTo)Range(Start|End)$/;

/** The marks that a frame accompanies, by the first part of the frame's name. */
const FRAMED = new Map([
  ["customXmlIns", "w:customXmlInsRangeStart"],
  ["customXmlDel", "w:customXmlDelRangeStart"],
  ["customXmlMoveFrom", "w:moveFrom"],
  ["moveFrom", "w:moveFrom"],
  ["customXmlMoveTo", "w:moveTo"],
  ["moveTo", "w:moveTo"],
]);

/**
 * Removes the frames that the authors of the decided revisions made with them, once nothing is left
 * in the part of what they framed.
 */
export function withoutIdleFrames(root: XmlElement, decided: readonly Revision[]): XmlElement {
  const makers = new Set(decided.flatMap(({ marks }) => marks.map(makerOf)));
  const remaining = new Set(
    revisionsIn(root).flatMap(({ marks }) => marks.map((mark) => `${mark.name} ${makerOf(mark)}`)),
  );
  const idle = new Set<XmlElement>();
  for (const { start, end, kind } of framesIn(root)) {
    const maker = makerOf(start);
    const isDecided = maker === "" || makers.has(maker);
    if (!isDecided || remaining.has(`${FRAMED.get(kind)} ${maker}`)) continue;
    for (const marker of [start, end]) if (marker) idle.add(marker);
  }
  return idle.size === 0 ? root : transformed(root, (each) => (idle.has(each) ? [] : each));
}

function makerOf({ attributes }: XmlElement): string {
  return [attributes["w:author"], attributes["w:date"]].filter(Boolean).join("\n");
}

interface Frame {
  readonly kind: string;
  readonly start: XmlElement;
  end?: XmlElement;
}

/** The frames under an element. Ids may repeat, so an end belongs to the latest start that is open. */
function framesIn(root: XmlElement): Frame[] {
  const frames: Frame[] = [];
  const open = new Map<string, Frame[]>();
  for (const marker of descendants(root, ({ name }) => MARKER.test(name))) {
    const [, kind, edge] = MARKER.exec(marker.name) as unknown as [string, string, string];
    const key = `${kind} ${marker.attributes["w:id"]}`;
    if (edge === "Start") {
      const frame = { kind, start: marker };
      frames.push(frame);
      open.set(key, [...(open.get(key) ?? []), frame]);
    } else {
      const frame = open.get(key)?.pop();
      if (frame) frame.end = marker;
    }
  }
  return frames;
}
