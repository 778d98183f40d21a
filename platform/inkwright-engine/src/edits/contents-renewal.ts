import {
  type ContentsLine,
  type Heading,
  headingsOfContents,
  tablesOfContents,
} from "../model/contents-lines.ts";
import { fieldPartsAcross } from "../model/fields.ts";
import { type Leaf, piecesOf } from "../model/pieces.ts";
import type { PackageState } from "../package/package.ts";
import { childrenNamed, withChildren, type XmlElement } from "../xml/tree.ts";
import { beginEditing, type Editing } from "./editing.ts";
import { paragraphBuilder } from "./leaves.ts";
import { replaceElements } from "./rewrite.ts";
import { replaceRange } from "./text.ts";

/**
 * The document after an edit, with tables of contents whose lines have the numbers, the order and the new texts of their
 * headings. Words that differ stay, because somebody wrote them.
 */
export function withContentsRenewed(before: PackageState, state: PackageState): PackageState {
  const lines = tablesOfContents(state).flat();
  if (lines.length === 0) return state;
  const [old, now] = [headingsOfContents(before), headingsOfContents(state)];
  const editing = beginEditing(state, null);
  const renewed = new Map<number, XmlElement>();
  for (const line of lines) {
    const heading = now.get(line.target);
    const earlier = old.get(line.target);
    // The bookmark of a heading that was cut out stays behind, in another paragraph.
    const isSame = earlier?.paragraph.key === heading?.paragraph.key;
    const paragraph = heading
      ? withHeading(line, heading, isSame ? earlier : undefined, editing)
      : line.paragraph;
    if (paragraph !== line.paragraph) renewed.set(paragraph.key, paragraph);
  }
  return withLinesInOrder(renewed.size > 0 ? replaceElements(state, renewed) : state, editing);
}

/** `earlier` is the heading as the line may still repeat it. */
function withHeading(
  { paragraph, title }: ContentsLine,
  heading: Heading,
  earlier: Heading | undefined,
  editing: Editing,
): XmlElement {
  const line = title.map(({ text }) => text).join("");
  const { begin } = title[0]!;
  const end = title.at(-1)!.end;
  if (end - begin !== line.length) return paragraph;
  const label = outdatedLabelOf(heading, line);
  if (label !== undefined) {
    const range = { begin, end: begin + label.length };
    return replaceRange(paragraph, range, heading.label, editing).paragraph;
  }
  const numberBefore = (text: string) => line.slice(0, line.length - text.length).trim();
  // Who deletes a title to write another one leaves none for a while, and the line goes on with the next.
  const isWrittenAnew = earlier?.text === "" && earlier.isTitle;
  const texts = [heading, earlier].flatMap((each) => (each?.text ? spellingsOf(each.text) : []));
  const repeated = isWrittenAnew ? [] : texts.filter((each) => line.endsWith(each));
  // A heading that has lost its first words is itself the end of what it was.
  const text =
    repeated.find((each) => ["", formOf(heading.number)].includes(formOf(numberBefore(each)))) ??
    repeated.toSorted((a, b) => b.length - a.length)[0] ??
    wordsBehind(earlier, line);
  if (text === undefined) return paragraph;
  const number = numberBefore(text);
  const isRenamed =
    heading.text !== "" &&
    !spellingsOf(heading.text).includes(text) &&
    (repeated.length > 0 || isWrittenAnew);
  const range = { begin: end - text.length, end };
  const renamed = isRenamed
    ? replaceRange(paragraph, range, heading.text, editing).paragraph
    : paragraph;
  if (number === heading.number || formOf(number) !== formOf(heading.number)) return renamed;
  const numbered = { begin, end: begin + number.length };
  return replaceRange(renamed, numbered, heading.number, editing).paragraph;
}

/** What a line calls a table or figure, if it repeats the caption but for its number. */
function outdatedLabelOf({ label, text }: Heading, line: string): string | undefined {
  const title = text.slice(label.length).trim();
  if (label === "" || title === "" || !line.endsWith(title)) return undefined;
  const written = line.slice(0, -title.length).trimEnd();
  return written !== label && formOf(written) === formOf(label) ? written : undefined;
}

/** A text as lines repeat it. Some programs write a single space for several. */
function spellingsOf(text: string): string[] {
  return [text, text.replace(/ {2,}/g, " ")];
}

/** What a line reads behind the number that its heading had. */
function wordsBehind(heading: Heading | undefined, line: string): string | undefined {
  if (!heading || !line.startsWith(heading.number)) return undefined;
  const rest = line.slice(heading.number.length);
  return heading.number === "" || /^\s/.test(rest) ? rest.trimStart() : undefined;
}

/** A number without its figures, so that "Article 4.1" is recognised as one that was "Article 3". */
function formOf(number: string): string {
  return number.replace(/\p{N}+|\b(?:[ivxlcdm]+|\p{L})\b/giu, "#").replace(/#(?:\.#)+/g, "#");
}

/** Sorts the lines of each table by the places of their headings. */
function withLinesInOrder(state: PackageState, editing: Editing): PackageState {
  const headings = headingsOfContents(state);
  const build = paragraphBuilder(editing);
  const sorted = new Map<number, XmlElement>();
  for (const table of tablesOfContents(state)) {
    const places = new Map(table.map((line) => [line, headings.get(line.target)?.index]));
    if ([...places.values()].includes(undefined)) continue;
    const order = table.toSorted((a, b) => places.get(a)! - places.get(b)!);
    if (order.every((line, index) => line === table[index])) continue;
    const paragraphs = table.map(({ paragraph }) => paragraph);
    const { across, broken } = fieldPartsAcross(paragraphs);
    // The characters of the field around the table stay in its first and last lines.
    const isFixed = ({ element }: Leaf) => across.has(element) || broken.has(element);
    for (const [index, { paragraph }] of order.entries()) {
      const place = piecesOf(paragraphs[index]!);
      const start = place.findIndex((piece) => !isFixed(piece));
      const leaves = [
        ...place.slice(0, start).filter(isFixed),
        ...piecesOf(paragraph).filter((piece) => !isFixed(piece)),
        ...place.slice(start).filter(isFixed),
      ];
      const shell = withChildren(paragraphs[index]!, childrenNamed(paragraph, "w:pPr"));
      sorted.set(shell.key, build(shell, leaves));
    }
  }
  return sorted.size > 0 ? replaceElements(state, sorted) : state;
}
