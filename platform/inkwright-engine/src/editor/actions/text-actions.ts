/*
 * Builds the character formatting actions: toggles, scripts, font, size and colours. Their state
 * is read by resolving the property layers of the selected runs, and then either testing them all,
 * for toggles, or reducing them to one shared value, for menus. Changes are passed to
 * `session.format` as functions on run properties. A format that is still pending for the next
 * typed text is included when reading, so the toolbar shows it before anything is typed.
 */
import { clearFormatting, formattingChange } from "../../edits/formatting.ts";
import { fontFamily } from "../../model/fonts.ts";
import { type Formatting, HIGHLIGHT_COLORS } from "../../model/formatting.ts";
import { isOnIn, type Layers, valueIn } from "../../model/layers.ts";
import { fontIn, fontSizeIn, isComplexIn, lookOf, runLayers } from "../../model/look.ts";
import { piecesOf } from "../../model/pieces.ts";
import { markPropertiesOf } from "../../model/properties.ts";
import { child, element, type XmlElement } from "../../xml/tree.ts";
import { selectedStretches } from "../commands/selection.ts";
import type { Session } from "../commands/session.ts";
import { color } from "../projection/css.ts";
import type { Action, MenuItem } from "./action.ts";

const FONTS = [
  "Arial",
  "Calibri",
  "Cambria",
  "Courier New",
  "Garamond",
  "Georgia",
  "Helvetica",
  "Tahoma",
  "Times New Roman",
  "Verdana",
];
const FONT_SIZES = [8, 9, 10, 10.5, 11, 12, 14, 16, 18, 20, 24, 28, 36, 48, 72];

const TEXT_COLORS = {
  Black: "#000000",
  "Dark grey": "#404040",
  Grey: "#7F7F7F",
  "Light grey": "#BFBFBF",
  White: "#FFFFFF",
  "Dark red": "#C00000",
  Red: "#FF0000",
  Orange: "#ED7D31",
  Gold: "#FFC000",
  "Light green": "#92D050",
  Green: "#00803C",
  "Light blue": "#00B0F0",
  Blue: "#0070C0",
  "Dark blue": "#002060",
  Purple: "#7030A0",
};

/** The toolbar inspects only this many paragraphs at the start of a long selection. */
const SAMPLED_PARAGRAPHS = 50;

/** The actions that format characters. */
export const TEXT_ACTIONS: Record<string, Action> = {
  "formatting.bold": toggle(
    "Bold",
    "bold",
    [true, false],
    (layers) => isOnIn(layers, isComplexIn(layers) ? "w:bCs" : "w:b"),
    "Mod+B",
  ),
  "formatting.italic": toggle(
    "Italic",
    "italic",
    [true, false],
    (layers) => isOnIn(layers, isComplexIn(layers) ? "w:iCs" : "w:i"),
    "Mod+I",
  ),
  "formatting.underline": toggle(
    "Underline",
    "underline",
    [true, false],
    (layers) => (valueIn(layers, "w:u") ?? "none") !== "none",
    "Mod+U",
  ),
  "formatting.strikethrough": toggle("Strikethrough", "strikeout", [true, false], (layers) =>
    isOnIn(layers, "w:strike"),
  ),
  "formatting.subscript": script("Subscript", "subscript"),
  "formatting.superscript": script("Superscript", "superscript"),
  "formatting.clear": {
    label: "Clear Formatting",
    edits: true,
    run: ({ session }) => session.format(clearFormatting),
  },
  "formatting.font-family": {
    label: "Font",
    edits: true,
    current: ({ session }) => fontOf(session),
    // The current font joins the list even if it isn't a common one. A mixed selection gives an
    // empty name, which the filter drops.
    choices: ({ session }) =>
      [...new Set([fontOf(session), ...FONTS])]
        .filter(Boolean)
        .sort()
        .map((font) => ({
          ...choice(session, font, { font }),
          checked: font === fontOf(session),
          preview: `font-family:${fontFamily(font)}`,
        })),
  },
  "formatting.font-size": {
    label: "Font Size",
    edits: true,
    current: ({ session }) => shared(session, fontSizeIn),
    // Sizes are compared as text because `shared` returns text, with "" for a mixed selection,
    // which then checks none of them.
    choices: ({ session }) =>
      FONT_SIZES.map((fontSize) => ({
        ...choice(session, String(fontSize), { fontSize }),
        checked: String(fontSize) === shared(session, fontSizeIn),
      })),
  },
  "formatting.text-color": {
    label: "Text Colour",
    edits: true,
    // Empty both for a mixed selection and for text without a colour to show.
    current: ({ session }) => shared(session, (layers) => color(valueIn(layers, "w:color")) ?? ""),
    choices: ({ session }) => [
      choice(session, "Automatic", { color: null }),
      ...Object.entries(TEXT_COLORS).map(([label, swatch]) => ({
        ...choice(session, label, { color: swatch }),
        swatch,
      })),
    ],
  },
  "formatting.highlight-color": {
    label: "Highlight",
    edits: true,
    current: ({ session }) =>
      shared(session, (layers) => {
        const name = valueIn(layers, "w:highlight") ?? "";
        // The name comes from the document, so only own keys count. An inherited name such as
        // "toString" would otherwise return a function.
        return (Object.hasOwn(HIGHLIGHT_COLORS, name) && HIGHLIGHT_COLORS[name]) || "";
      }),
    // White isn't offered, though it is still recognized as a current value. Labels split the
    // format's names at the capital, so "darkBlue" reads "dark blue", while the name itself is
    // what gets applied.
    choices: ({ session }) => [
      choice(session, "None", { highlight: null }),
      ...Object.entries(HIGHLIGHT_COLORS)
        .filter(([name]) => name !== "white")
        .map(([name, swatch]) => ({
          ...choice(
            session,
            name.replace(/[A-Z]/, (letter) => ` ${letter.toLowerCase()}`),
            { highlight: name },
          ),
          swatch,
        })),
    ],
  },
};

/** The run properties that apply to each selected run, or to the text that would be typed. The first layer is the run's own. */
function selectedLayers({ snapshot, pendingFormat }: Session): Layers[] {
  const look = lookOf(snapshot.state);
  // The pending format is applied to the run's own properties before the styles are layered
  // beneath them. A run without properties starts from an empty element.
  const layersOf = (paragraph: XmlElement, own = element("w:rPr")) =>
    runLayers(look, paragraph, pendingFormat?.(own) ?? own);
  const stretches = selectedStretches(snapshot).slice(0, SAMPLED_PARAGRAPHS);
  // Takes the text pieces that overlap the selection by at least one position. A selection from 3
  // to 5 includes a piece from 2 to 4, but not its neighbours that end at 3 or begin at 5. A caret
  // selects none.
  const selected = stretches.flatMap(({ paragraph, begin, end }) =>
    piecesOf(paragraph)
      .filter(
        (piece) => piece.type === "text" && begin < end && piece.end > begin && piece.begin < end,
      )
      .map(({ run }) => layersOf(paragraph, child(run, "w:rPr"))),
  );
  if (selected.length > 0 || !stretches[0]) return selected;
  const { paragraph, begin } = stretches[0];
  const texts = piecesOf(paragraph).filter(({ type }) => type === "text");
  // At a caret the text before it decides, as it would for typing: between pieces 0–3 and 3–6, a
  // caret at 3 takes the first. At the start of the paragraph the first text is used, and without
  // text the properties of the paragraph mark.
  const near = texts.findLast((piece) => piece.begin < begin) ?? texts[0];
  return [layersOf(paragraph, near ? child(near.run, "w:rPr") : markPropertiesOf(paragraph))];
}

/** The value that the whole selection shares; empty when it is mixed. */
function shared(session: Session, read: (layers: Layers) => string | number): string {
  // The set compares by value, so `read` must return a plain string or number. Sizes 11, 11 and 12
  // leave two entries and give "", and an empty list gives "" as well.
  const [first = "", ...others] = new Set(selectedLayers(session).map(read));
  return others.length > 0 ? "" : String(first);
}

function fontOf(session: Session): string {
  return shared(session, (layers) => fontIn(lookOf(session.snapshot.state), layers));
}

/**
 * Callers spread the result and add `checked`, `swatch` or `preview` where they have them.
 */
function choice(session: Session, label: string, formatting: Partial<Formatting>): MenuItem {
  return { label, run: () => session.format(formattingChange(formatting)) };
}

/**
 * Both scripts set the same property, so turning one on replaces the other. "baseline" is the
 * explicit off value, needed where a style raises or lowers the text.
 */
function script(label: string, value: "subscript" | "superscript"): Action {
  return toggle(
    label,
    "verticalAlign",
    [value, "baseline"],
    (layers) => valueIn(layers, "w:vertAlign") === value,
  );
}

function toggle<Key extends keyof Formatting>(
  label: string,
  key: Key,
  [on, off]: [Formatting[Key], Formatting[Key]],
  isOn: (layers: Layers) => boolean,
  ...shortcuts: string[]
): Action {
  return {
    label,
    shortcuts,
    edits: true,
    // A partly formatted selection counts as off, so the first press formats all of it and the
    // second removes it.
    isActive: ({ session }) => selectedLayers(session).every(isOn),
    run({ session }) {
      const all = selectedLayers(session);
      const turnsOn = !all.every(isOn);
      // When the styles already give the wanted value, no direct formatting is needed.
      const isInherited = all.every((layers) => isOn(layers.slice(1)) === turnsOn);
      // Dropping the first layer shows what the styles alone would give. Bold set directly on
      // plain text is turned off with null, because the styles are already off. In a bold heading
      // they are still on, so an explicit `off` has to be written. One run that differs is enough
      // to write the value on the whole selection.
      session.format(formattingChange({ [key]: isInherited ? null : turnsOn ? on : off }));
    },
  };
}
