/*
 * Builds the actions for alignment, indents, lists, spacing, page setup and paragraph styles.
 * Small factories turn a label and a value into an action that both reads the present state and
 * writes the new one. What is shown as active or checked comes from the first selected paragraph,
 * or from the page at the selection, with styles taken into account. Changes go through commands
 * on the session, and the menus are computed afresh from the current snapshot each time they are
 * asked for.
 */
import { withValue } from "../../edits/formatting.ts";
import { ensureStyle } from "../../edits/styles.ts";
import { attributeIn, isOnIn, type Layers, twipsIn, valueIn } from "../../model/layers.ts";
import { fontSizeIn, lookOf, paragraphLayers, runLayers } from "../../model/look.ts";
import type { ListKind } from "../../model/numbering.ts";
import { switchOf, valued } from "../../model/properties.ts";
import type { PageSetup } from "../../model/sections.ts";
import { styleIdOf } from "../../model/styles.ts";
import { child, element, type XmlElement } from "../../xml/tree.ts";
import {
  applyStyle,
  formatParagraphs,
  indent,
  setSpacing,
  toggleList,
} from "../commands/formatting.ts";
import { pageAt, setUpPage } from "../commands/pages.ts";
import { type Command, selectedStretches } from "../commands/selection.ts";
import type { Session } from "../commands/session.ts";
import { css } from "../projection/css.ts";
import { runStyle } from "../projection/text-style.ts";
import { type Action, commandAction, type MenuItem } from "./action.ts";

/** Offered in every document, and defined when they are first used. */
const COMMON_STYLES = ["Title", "Subtitle", "Heading 1", "Heading 2", "Heading 3", "Quote"];

// In twips.
const PAPER_SIZES: Record<string, [number, number]> = {
  Letter: [12_240, 15_840],
  Legal: [12_240, 20_160],
  A4: [11_906, 16_838],
  A5: [8391, 11_906],
};
/**
 * In twips too, 1440 to the inch, so "Narrow" is half an inch on each side.
 */
const MARGINS: Record<string, [vertical: number, horizontal: number]> = {
  Normal: [1440, 1440],
  Narrow: [720, 720],
  Moderate: [1440, 1080],
  Wide: [1440, 2880],
};

const SPACES_IN_POINTS = [0, 4, 6, 8, 12, 18, 24];
const LARGEST_PREVIEW_POINTS = 16;

/** The format's names for each alignment; the first is the one to write. */
const ALIGNMENTS = {
  left: ["left", "start"],
  center: ["center"],
  right: ["right", "end"],
  justified: ["both", "distribute"],
};
/**
 * Center and justified have no entry, which makes `align` fall back to the side itself.
 */
const OPPOSITES: Partial<Record<keyof typeof ALIGNMENTS, keyof typeof ALIGNMENTS>> = {
  left: "right",
  right: "left",
};

/** The actions that format paragraphs and pages. */
export const LAYOUT_ACTIONS: Record<string, Action> = {
  "layout.align-left": align("Align Left", "left", "Mod+Shift+L"),
  "layout.align-center": align("Align Center", "center", "Mod+Shift+E"),
  "layout.align-right": align("Align Right", "right", "Mod+Shift+R"),
  "layout.align-justify": align("Justify", "justified", "Mod+Shift+J"),
  "layout.increase-indent": commandAction("Increase Indent", indent(1), { shortcuts: ["Mod+]"] }),
  "layout.decrease-indent": commandAction("Decrease Indent", indent(-1), { shortcuts: ["Mod+["] }),
  "layout.bulleted-list": list("Bulleted List", "bullet"),
  "layout.numbered-list": list("Numbered List", "numbered"),
  "layout.line-spacing-single": lineSpacing("Single Spacing", 240),
  "layout.line-spacing-1-5": lineSpacing("1.5 Line Spacing", 360),
  "layout.line-spacing-double": lineSpacing("Double Spacing", 480),
  "layout.space-before": space("Space Before", "before"),
  "layout.space-after": space("Space After", "after"),
  "layout.page-size": pageChoice("Page Size", (page) =>
    Object.entries(PAPER_SIZES).map(([name, [short, long]]) => [
      name,
      page.width > page.height ? { width: long, height: short } : { width: short, height: long },
    ]),
  ),
  "layout.page-orientation": pageChoice("Orientation", ({ width, height }) => {
    // Sorting the sides first makes the choice independent of the present orientation: a page of
    // 16838 by 11906 still gives 11906 by 16838 for portrait.
    const [short, long] = [Math.min(width, height), Math.max(width, height)];
    return [
      ["Portrait", { width: short, height: long }],
      ["Landscape", { width: long, height: short }],
    ];
  }),
  "layout.page-margin": pageChoice("Margins", () =>
    Object.entries(MARGINS).map(([name, [top, left]]) => [
      name,
      { top, bottom: top, left, right: left },
    ]),
  ),
  "style.apply": {
    label: "Style",
    edits: true,
    current: ({ session }) => styleNameAt(session),
    choices: ({ session }) => styleChoices(session),
  },
};

/**
 * The first selected paragraph stands for the whole selection in menus and active states. An empty
 * paragraph takes its place when nothing is selected, so callers always have one to read.
 */
function paragraphAt({ snapshot }: Session): XmlElement {
  return selectedStretches(snapshot)[0]?.paragraph ?? element("w:p");
}

function layersAt(session: Session): Layers {
  return paragraphLayers(lookOf(session.snapshot.state), paragraphAt(session));
}

/** The format's "left" is the side where lines begin, which is the right one in Hebrew and Arabic. */
function align(label: string, side: keyof typeof ALIGNMENTS, shortcut: string): Action {
  // In a right-to-left paragraph "left" yields the names for "right", and the other way round.
  // Both writing and reading go through here, so a button lights up for the value that it writes.
  const valuesIn = (layers: Layers) =>
    ALIGNMENTS[(isOnIn(layers, "w:bidi") && OPPOSITES[side]) || side];
  // The value is worked out for each paragraph, since one selection can mix directions: Align Left
  // then writes "left" in an English paragraph and "right" in a Hebrew one.
  const command: Command = (snapshot, editing) => {
    const look = lookOf(snapshot.state);
    return formatParagraphs(
      (paragraph) => (properties) =>
        withValue(properties, "w:jc", valuesIn(paragraphLayers(look, paragraph))[0]!),
    )(snapshot, editing);
  };
  return commandAction(label, command, {
    shortcuts: [shortcut],
    isActive({ session }) {
      const layers = layersAt(session);
      // A paragraph without `w:jc` counts as "left", the side where its lines begin. In a
      // right-to-left paragraph that makes Align Right the active one.
      return valuesIn(layers).includes(valueIn(layers, "w:jc") ?? "left");
    },
  });
}

function list(label: string, kind: ListKind): Action {
  return commandAction(label, toggleList(kind), {
    isActive: ({ session }) =>
      lookOf(session.snapshot.state).itemOf(paragraphAt(session))?.kind === kind,
  });
}

/** `line` is in 240ths of a line. */
function lineSpacing(label: string, line: number): Action {
  // The rule is written with the number because it sets the unit. Under "auto", 360 means 360/240,
  // or 1.5 lines; under another rule it would be a height in twips.
  return commandAction(label, setSpacing({ "w:line": String(line), "w:lineRule": "auto" }), {
    // Missing values count as 240 and "auto", so an unformatted paragraph shows single spacing. A
    // fixed height of 240 twips doesn't.
    isActive: ({ session }) =>
      (twipsIn(layersAt(session), "w:spacing", "w:line") ?? 240) === line &&
      (attributeIn(layersAt(session), "w:spacing", "w:lineRule") ?? "auto") === "auto",
  });
}

function space(label: string, side: "before" | "after"): Action {
  return {
    label,
    edits: true,
    choices: ({ session }) =>
      SPACES_IN_POINTS.map((points) => ({
        label: `${points} pt`,
        checked: (twipsIn(layersAt(session), "w:spacing", `w:${side}`) ?? 0) === points * 20,
        // The automatic and line-based variants take precedence over the plain distance in the
        // format, so they are passed as undefined along with it. For 6 pt the distance written is
        // 120.
        run: () =>
          session.run(
            setSpacing({
              [`w:${side}`]: String(points * 20),
              [`w:${side}Autospacing`]: undefined,
              [`w:${side}Lines`]: undefined,
            }),
          ),
      })),
  };
}

/**
 * `optionsFor` gets the present page, which lets paper sizes keep its orientation. Each option
 * names only the fields that it changes, so picking margins leaves the size alone.
 */
function pageChoice(
  label: string,
  optionsFor: (page: PageSetup) => [string, Partial<PageSetup>][],
): Action {
  return {
    label,
    edits: true,
    choices({ session }) {
      const page = pageAt(session.snapshot);
      // An option is checked when the fields it would change are less than 10 twips off, which
      // allows for rounding: a width of 11900 still matches the 11906 of A4. Other fields of the
      // page don't count.
      return optionsFor(page).map(([name, changes]) => ({
        label: name,
        checked: Object.entries(changes).every(
          ([key, twips]) => Math.abs(page[key as keyof PageSetup] - twips) < 10,
        ),
        run: () => session.run(setUpPage(changes)),
      }));
    },
  };
}

/**
 * Raises only the first letter, so that "heading 1" from a document and "Heading 1" from the
 * common styles become one menu entry.
 */
function shownName(name: string): string {
  return name.charAt(0).toUpperCase() + name.slice(1);
}

function styleNameAt(session: Session): string {
  const { styles } = lookOf(session.snapshot.state);
  return shownName(
    styles.chain("paragraph", styleIdOf(paragraphAt(session))).at(-1)?.name ?? "Normal",
  );
}

function styleChoices(session: Session): MenuItem[] {
  const look = lookOf(session.snapshot.state);
  // Asking for the chain without a style id gives the style of paragraphs that name none.
  const usual = shownName(look.styles.chain("paragraph", undefined).at(-1)?.name ?? "Normal");
  const offered = look.styles.all.filter(
    ({ type, element }) =>
      type === "paragraph" &&
      (switchOf(child(element, "w:qFormat")) || "w:customStyle" in element.attributes),
  );
  // The set drops duplicates and keeps this order: the usual style first, then the common and the
  // offered ones. The current style comes last, so that it is listed even if it is neither marked
  // for quick use nor custom.
  const names = new Set([
    usual,
    ...COMMON_STYLES,
    ...offered.map(({ name }) => shownName(name)),
    styleNameAt(session),
  ]);
  return [...names].map((name) => {
    // The state returned here serves only to work out the preview and isn't handed to the session,
    // so opening the menu doesn't add styles to the document.
    const { state, id } = ensureStyle(session.snapshot.state, "paragraph", name);
    // An empty paragraph with nothing but this style shows the style's own look, free of direct
    // formatting.
    const layers = runLayers(
      lookOf(state),
      element("w:p", undefined, [element("w:pPr", undefined, [valued("w:pStyle", id)])]),
      undefined,
    );
    const style = runStyle(look, layers);
    // Sizes are held between 10 and 16 points to keep the menu rows readable: a 28-point title is
    // previewed at 16, an 8-point style at 10.
    const preview = css({
      "font-family": style["font-family"],
      "font-weight": style["font-weight"],
      "font-style": style["font-style"],
      "font-size": `${Math.max(10, Math.min(LARGEST_PREVIEW_POINTS, fontSizeIn(layers)))}pt`,
    });
    return {
      label: name,
      preview,
      checked: name === styleNameAt(session),
      // The usual style is applied as null instead of by name.
      run: () => session.run(applyStyle(name === usual ? null : name)),
    };
  });
}
