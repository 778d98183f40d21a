import type { Edited } from "../edits/deletions.ts";
import type { Editing } from "../edits/editing.ts";
import { formatRange, formattingChange } from "../edits/formatting.ts";
import { globalPattern } from "../edits/replace.ts";
import { rewordRange } from "../edits/reword.ts";
import { insertText, replaceRange } from "../edits/text.ts";
import { extentOf, textBoxesOf } from "../model/drawings.ts";
import { formattingOf, marksOf } from "../model/formatting.ts";
import { linearFormula } from "../model/formulas.ts";
import { lookOf, runLayers } from "../model/look.ts";
import { isFormula, type Piece, piecesOf, plainTextOf, type TextRange } from "../model/pieces.ts";
import { noteOf } from "../model/stories.ts";
import { child, element, type XmlElement } from "../xml/tree.ts";
import type { Container, Inline, TextView, WrittenRun } from "./types.ts";
import type { Reference, Workspace } from "./workspace.ts";

/** Makes the handle of a note or text box. */
type ContainerMaker = (container: XmlElement) => Container;

/** The text view of a paragraph. */
export function textViewOf(
  workspace: Workspace,
  reference: Reference,
  containerOf: ContainerMaker,
): TextView {
  const { editing } = workspace;
  const current = () => workspace.read(reference);

  function edit(change: (paragraph: XmlElement) => Edited): TextRange {
    let range!: TextRange;
    workspace.updateParagraph(reference, (old) => {
      const edited = change(old);
      range = edited.range;
      return edited.paragraph;
    });
    return range;
  }

  const view: TextView = {
    inlines() {
      const paragraph = current();
      return piecesOf(paragraph)
        .filter(({ type }) => type !== null)
        .map((piece) => ({
          range: { begin: piece.begin, end: piece.end },
          inline: inlineOf(workspace, paragraph, piece, containerOf),
        }));
    },
    getPlainText(range) {
      const { begin, end } = checked(current(), range);
      return plainTextOf(current()).slice(begin, end);
    },
    setText(written, range) {
      const pieces = typeof written === "string" ? [{ text: written }] : written;
      const changes = pieces.map(({ text, formatting = {} }) => ({
        text,
        change: formattingChange(formatting),
        // A raised figure reads like one on the line, and is another one.
        isNew: formatting.verticalAlign !== undefined,
      }));
      return edit((old) => rewordRange(old, checked(old, range), changes, editing));
    },
    setRuns: (runs) => workspace.updateParagraph(reference, (old) => withRuns(old, runs, editing)),
    addInlineText: (text, at) =>
      edit((old) => {
        const { begin, end } = checked(old, at?.range);
        const side = at?.placement === "before" ? "before" : "after";
        const point = {
          offset: side === "before" ? begin : end,
          side,
          joinsFields: at && begin < end,
        } as const;
        return insertText(old, point, text, editing);
      }),
    setFormatting: (formatting, range) =>
      workspace.updateParagraph(reference, (old) =>
        formatRange(old, checked(old, range), formattingChange(formatting), editing),
      ),
    searchText(pattern) {
      const match = globalPattern(pattern).exec(plainTextOf(current()));
      return match
        ? { range: { begin: match.index, end: match.index + match[0].length } }
        : undefined;
    },
  };
  return view;
}

/** A paragraph with this text in place of its own. What isn't emphasised looks like its place. */
export function withRuns(
  paragraph: XmlElement,
  runs: readonly WrittenRun[],
  editing: Editing,
): XmlElement {
  const old = plainTextOf(paragraph);
  const text = runs.map((run) => run.text).join("");
  const all = { begin: 0, end: old.length };
  // Text takes the look of what it is put beside, so runs are formatted once all of them stand.
  let written = old === text ? paragraph : replaceRange(paragraph, all, text, editing).paragraph;
  let begin = 0;
  for (const { text: piece, bold, italic, underline } of runs) {
    const range = { begin, end: begin + piece.length };
    const emphasis = Object.entries({ bold, italic, underline }).filter(([, isOn]) => isOn);
    written = formatRange(written, range, formattingChange(Object.fromEntries(emphasis)), editing);
    begin = range.end;
  }
  return written;
}

/** The range as it was given, or the whole text. Throws when it is not within the text. */
function checked(paragraph: XmlElement, range: TextRange | undefined): TextRange {
  const { length } = plainTextOf(paragraph);
  const { begin, end } = range ?? { begin: 0, end: length };
  if (
    Number.isInteger(begin) &&
    Number.isInteger(end) &&
    begin >= 0 &&
    begin <= end &&
    end <= length
  )
    return { begin, end };
  throw new RangeError(
    `The range ${begin} to ${end} is not within the paragraph's ${length} characters.`,
  );
}

function inlineOf(
  workspace: Workspace,
  paragraph: XmlElement,
  piece: Piece,
  containerOf: ContainerMaker,
): Inline {
  const type = piece.type!;
  const plainText = () => piece.text;
  const direct = child(piece.run, "w:rPr");
  const formatting = () => formattingOf(direct);
  const marks = () => marksOf(runLayers(lookOf(workspace.structure), paragraph, direct), direct);
  switch (type) {
    case "image":
      return { type, plainText, formatting, marks, extent: () => extentOf(piece.element) };
    case "shape": {
      const boxes = isFormula(piece) ? [formulaBox(piece.element)] : textBoxesOf(piece.element);
      return {
        type,
        plainText,
        formatting,
        marks,
        extent: () => extentOf(piece.element),
        text: () => (boxes.length > 0 ? readAsOne(boxes.map(containerOf)) : null),
      };
    }
    case "footnote":
    case "endnote": {
      const note = () => noteOf(workspace.structure, type, piece.element.attributes["w:id"]);
      return {
        type,
        plainText,
        formatting,
        marks,
        content: () => containerOf(note() ?? element(`w:${type}`)),
      };
    }
    default:
      return { type, plainText, formatting, marks };
  }
}

/** The formula's text as a text box. The document has no such box, so it can only be read. */
function formulaBox(formula: XmlElement): XmlElement {
  const text = element("w:t", {}, [linearFormula(formula)]);
  return element("w:txbxContent", {}, [element("w:p", {}, [element("w:r", {}, [text])])]);
}

/** The boxes of a group as one container. Its blocks can be added and removed in the first box only. */
function readAsOne(boxes: readonly Container[]): Container {
  return { ...boxes[0]!, blocklevels: () => boxes.flatMap((box) => box.blocklevels()) };
}
