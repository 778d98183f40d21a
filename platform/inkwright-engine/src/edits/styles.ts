import { updateSidePart } from "../model/parts.ts";
import { valued } from "../model/properties.ts";
import { type StyleType, styleSheetOf } from "../model/styles.ts";
import type { PackageState } from "../package/package.ts";
import { element, withAppended, type XmlElement } from "../xml/tree.ts";

const HEADING_SIZES = [16, 14, 13, 12, 11];

const spacing = (before: number, after: number) =>
  element("w:spacing", { "w:before": String(before), "w:after": String(after) });

/** In points, for all scripts. */
const size = (points: number) => [valued("w:sz", 2 * points), valued("w:szCs", 2 * points)];

/**
 * The paragraph and run properties of the other styles that the engine can define, by lower-case
 * name.
 */
const LOOKS: Record<string, () => [XmlElement[], XmlElement[]]> = {
  title: () => [[spacing(0, 160)], size(26)],
  subtitle: () => [[], [valued("w:color", "595959"), ...size(14)]],
  quote: () => [
    [element("w:ind", { "w:left": "720", "w:right": "720" })],
    [element("w:i"), element("w:iCs")],
  ],
  hyperlink: () => [[], [valued("w:color", "0563C1"), valued("w:u", "single")]],
};

/** Returns the id of the style with this id or name, and adds a definition if there is none. */
export function ensureStyle(
  state: PackageState,
  type: StyleType,
  idOrName: string,
): { state: PackageState; id: string } {
  const styles = styleSheetOf(state);
  const level = Number(/^heading ?([1-9])$/i.exec(idOrName)?.[1]);
  const name = level ? `heading ${level}` : idOrName;
  const found = styles.find(type, idOrName) ?? styles.find(type, name);
  if (found) return { state, id: found.id };

  const stem = level ? `Heading${level}` : idOrName.replace(/[^\p{L}\p{N}]/gu, "") || "Style";
  let id = stem;
  for (let number = 2; styles.all.some((style) => style.id === id); number++)
    id = `${stem}-${number}`;
  const base = type === "paragraph" ? styles.chain(type, undefined).at(-1)?.id : undefined;
  const key = name.toLowerCase();
  const [paragraph, run] = level
    ? headingLook(level)
    : Object.hasOwn(LOOKS, key)
      ? LOOKS[key]!()
      : [[], []];
  const definition = element("w:style", { "w:type": type, "w:styleId": id }, [
    valued("w:name", name),
    ...(base ? [valued("w:basedOn", base)] : []),
    ...(base && (level || key.endsWith("title")) ? [valued("w:next", base)] : []),
    element("w:qFormat"),
    ...(paragraph.length > 0 ? [element("w:pPr", undefined, paragraph)] : []),
    ...(run.length > 0 ? [element("w:rPr", undefined, run)] : []),
  ]);
  return { state: updateSidePart(state, "styles", (root) => withAppended(root, definition)), id };
}

/** The font size, in points, of the headings that the engine defines or exports. */
export function headingSizeOf(level: number): number {
  return HEADING_SIZES[level - 1] ?? HEADING_SIZES.at(-1)!;
}

function headingLook(level: number): [XmlElement[], XmlElement[]] {
  return [
    [
      element("w:keepNext"),
      spacing(level === 1 ? 360 : 240, 80),
      valued("w:outlineLvl", level - 1),
    ],
    [element("w:b"), element("w:bCs"), ...size(headingSizeOf(level))],
  ];
}
