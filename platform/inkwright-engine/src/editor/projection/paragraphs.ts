import { withSymbols } from "@kyr/node-kit/symbol-characters.ts";
import { Fragment, type Mark, type Node } from "prosemirror-model";
import { attributeIn, isOnIn, type Layers, layersNamed } from "../../model/layers.ts";
import { isComplexIn, type Look, paragraphLayers, runLayers } from "../../model/look.ts";
import type { ListItem } from "../../model/numbering.ts";
import { indentsIn, tabStopsIn } from "../../model/paragraph-layout.ts";
import {
  deletionOf,
  insertionOf,
  isDeletionMark,
  isFormChoice,
  isInsertionMark,
  type Piece,
  piecesOf,
  plainTextOf,
} from "../../model/pieces.ts";
import { markPropertiesOf, propertyValue } from "../../model/properties.ts";
import type { NoteKind } from "../../model/stories.ts";
import { headingLevelOf, styleIdOf } from "../../model/styles.ts";
import { relationshipById } from "../../package/relationships.ts";
import { markupOf } from "../../xml/serialize.ts";
import { cached, child, elementsOf, type XmlElement } from "../../xml/tree.ts";
import type { AuthorColors } from "./author-colors.ts";
import { css, type Declarations, length } from "./css.ts";
import { drawingOf, type ObjectContext } from "./objects.ts";
import { type DomAttributes, type ObjectDrawing, schema } from "./schema.ts";
import type { TabRuler } from "./tabs.ts";
import { paragraphStyle, runStyle } from "./text-style.ts";

/** What the projection of every paragraph of a story shares. */
export interface StoryContext extends ObjectContext {
  readonly look: Look;
  readonly colors: AuthorColors;
}

/** What a paragraph's look depends on outside itself. */
export interface Surroundings {
  /** The style elements of its cell, the strongest first. */
  readonly tableStyles: Layers;
  /** Its list label or its note's number. */
  readonly label: string | undefined;
  /** The numbers of the notes that it refers to. */
  readonly noteNumbers: readonly string[];
  /** Whether its neighbours have its style. */
  readonly before: boolean;
  readonly after: boolean;
  /** Whether they also share the box that its borders draw. */
  readonly boxedBefore: boolean;
  readonly boxedAfter: boolean;
}

/** A rough estimate, used only to size paragraphs that have not been on screen yet. */
const CHARACTERS_PER_LINE = 95;

/** Scripts such as Hebrew, Arabic, Hindi and Thai, which have a font and a size of their own. */
const COMPLEX_SCRIPT = /[\u0590-\u109f\u1780-\u17ff\ufb1d-\ufdff\ufe70-\ufefc]/;

/** Scripts such as Chinese, Japanese and Korean, whose language a run names apart. */
const EAST_ASIAN_SCRIPT =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/u;

/** Caches marks by their source properties, because most runs of a document share a few. */
const markCacheOf = cached((_look: Look) => new Map<string, Mark>());

/** The view's node for a paragraph. */
export function paragraphNode(
  paragraph: XmlElement,
  context: StoryContext,
  around: Surroundings,
): Node {
  const numbers = [...around.noteNumbers];
  const content = piecesOf(paragraph)
    .filter(({ text }) => text !== "")
    .map((piece) =>
      inlineNode(piece, context, numbers).mark(
        marksOf(paragraph, piece, context, around.tableStyles),
      ),
    );
  return schema.node(
    "paragraph",
    { key: paragraph.key, dom: paragraphAttributes(paragraph, context, around) },
    Fragment.fromArray(content),
  );
}

/** What screen readers call a footnote or an endnote, and each reference to it. */
export function noteName(kind: NoteKind, number: string): string {
  return `${kind === "footnote" ? "Footnote" : "Endnote"} ${number}`.trim();
}

/** A label as it is drawn. */
export function shownLabel(label: string | undefined): string | undefined {
  return label && withSymbols(label, "•");
}

/** The declaration that gives an element the colour of the author of a revision mark. */
export function authorColor(
  mark: XmlElement | undefined,
  context: Pick<StoryContext, "colors">,
): Declarations {
  return { "--author": mark && context.colors.get(mark.attributes["w:author"] || null) };
}

function inlineNode(piece: Piece, context: StoryContext, noteNumbers: string[]): Node {
  const object = (drawing: ObjectDrawing) => schema.node("object", { drawing });
  switch (piece.type) {
    case "tab":
      return schema.node("tab");
    case "line-break":
      return schema.node("lineBreak");
    case "column-break":
      return object({
        dom: { class: "column-break", role: "separator", "aria-label": "Column break" },
      });
    case "page-break":
      return object({
        dom: { class: "page-break", role: "separator", "aria-label": "Page break" },
      });
    case "footnote":
    case "endnote": {
      const text = noteNumbers.shift() ?? "";
      const name = noteName(piece.type, text);
      // Without a name, a screen reader would tell "£50" and its note 1 as "£501".
      const dom = { class: "note-reference", role: "doc-noteref", "aria-label": name };
      return object({ dom, text });
    }
    case "image":
    case "shape":
      return object(drawingOf(piece, context));
    default:
      return schema.text(withSymbols(piece.text));
  }
}

function marksOf(
  paragraph: XmlElement,
  piece: Piece,
  context: StoryContext,
  tableStyles: Layers,
): Mark[] {
  const marks = [lookMark(paragraph, piece, context, tableStyles)];
  for (const [type, mark] of [
    ["inserted", insertionOf(piece)],
    ["deleted", deletionOf(piece)],
  ] as const) {
    if (mark) marks.push(schema.mark(type, { dom: { style: css(authorColor(mark, context)) } }));
  }
  return marks;
}

function lookMark(
  paragraph: XmlElement,
  piece: Piece,
  context: StoryContext,
  tableStyles: Layers,
): Mark {
  const { look, state, part } = context;
  const direct = child(piece.run, "w:rPr");
  const link = piece.wrappers.find(({ name }) => name === "w:hyperlink");
  const title = link && relationshipById(state, part, link.attributes["r:id"])?.target;
  const restyle = authorColor(child(direct, "w:rPrChange"), context);
  const isNote = piece.type === "footnote" || piece.type === "endnote";
  const isChoice = isFormChoice(piece);
  const hasLatin = /[a-z]/i.test(piece.text);
  const isComplex = COMPLEX_SCRIPT.test(piece.text) && !hasLatin;
  const isEastAsian = EAST_ASIAN_SCRIPT.test(piece.text) && !hasLatin;
  const script = isEastAsian ? "w:eastAsia" : isComplex ? "w:bidi" : "w:val";
  const key = `${styleIdOf(paragraph)} ${tableStyles.map((each) => each.key)} ${direct ? markupOf(direct) : ""} ${title} ${restyle["--author"]} ${isNote} ${isChoice} ${script}`;
  const cache = markCacheOf(look);
  if (!cache.has(key)) {
    const layers = runLayers(look, paragraph, direct, tableStyles);
    const style = runStyle(look, layers, isComplex || isComplexIn(layers));
    const classes = [
      isChoice && "form-choice",
      restyle["--author"] ? "restyled" : isNote && !style["vertical-align"] && "raised",
    ];
    cache.set(
      key,
      schema.mark("look", {
        dom: {
          style: css({ ...style, ...restyle }),
          // Screen readers choose their voice by it.
          lang: attributeIn(layers, "w:lang", script),
          title,
          role: title && "link",
          class: classes.filter(Boolean).join(" ") || undefined,
        },
      }),
    );
  }
  return cache.get(key)!;
}

function paragraphAttributes(
  paragraph: XmlElement,
  context: StoryContext,
  around: Surroundings,
): DomAttributes {
  const { look } = context;
  const pieces = piecesOf(paragraph);
  const text = plainTextOf(paragraph);
  const layers = paragraphLayers(look, paragraph, around.tableStyles);
  const markLayers = runLayers(look, paragraph, markPropertiesOf(paragraph), around.tableStyles);
  const firstRun = pieces.find(({ type }) => type === "text")?.run;
  const textLayers = firstRun
    ? runLayers(look, paragraph, child(firstRun, "w:rPr"), around.tableStyles)
    : markLayers;
  const marks = elementsOf(markPropertiesOf(paragraph));
  const mark = marks.find(isDeletionMark) ?? marks.find(isInsertionMark);
  const item = look.itemOf(paragraph);
  const heading = headingLevelOf(look.styles, paragraph);
  const classes = [
    text === "" && "empty",
    mark && (isDeletionMark(mark) ? "mark-deleted" : "mark-inserted"),
    isOnIn(layers, "w:pageBreakBefore") && "starts-page",
    pieces.some(({ type }) => type === "page-break" || type === "image" || type === "shape") &&
      "unclipped",
    !item && around.label !== undefined && "note-start",
  ];
  return {
    class: classes.filter(Boolean).join(" ") || undefined,
    style: css({
      ...paragraphStyle(look, layers, textLayers, around, {
        before: around.boxedBefore,
        after: around.boxedAfter,
      }),
      ...(item && labelStyle(look, item, layers, markLayers)),
      ...authorColor(mark, context),
      "--lines": text.length > CHARACTERS_PER_LINE && Math.ceil(text.length / CHARACTERS_PER_LINE),
    }),
    role: heading ? "heading" : undefined,
    "aria-level": heading ? String(heading) : undefined,
    "data-label": shownLabel(around.label),
    "data-tabs": pieces.some(({ type }) => type === "tab")
      ? JSON.stringify(rulerOf(look, layers))
      : undefined,
  };
}

function labelStyle(
  look: Look,
  { definition, kind }: ListItem,
  layers: Layers,
  markLayers: Layers,
): Declarations {
  const own = layersNamed([definition], "w:rPr");
  const style = runStyle(look, [...own, ...markLayers]);
  const isSymbol = kind === "bullet" && /symbol|dings/i.test(String(style["font-family"]));
  const suffix = propertyValue(definition, "w:suff") ?? "tab";
  return {
    "--label-font": `${style["font-style"] || ""} ${style["font-weight"] || 400} ${style["font-size"]}/1 ${isSymbol ? "Arial,sans-serif" : style["font-family"]}`,
    "--label-color": style.color,
    "--label-width":
      suffix === "tab" && (length(Math.max(0, -indentsIn(layers).firstLine)) ?? "2em"),
    "--label-gap": suffix === "nothing" && "0",
  };
}

function rulerOf(look: Look, layers: Layers): TabRuler {
  const { left, firstLine } = indentsIn(layers);
  return {
    stops: tabStopsIn(layers),
    interval: look.defaultTab,
    origin: left + Math.min(0, firstLine),
  };
}
