import { AnnotationEditorParamsType as Parameter } from "pdfjs-dist";
import type { InteractionMode } from "../contract.ts";
import { element, iconButton, textButton } from "./element.ts";
import { HIGHLIGHT_COLORS, type Pages } from "./pages.ts";
import type { Tools } from "./tools.ts";
import type { ViewStateStore } from "./view-state.ts";

const PEN_COLORS = { black: "#000000", red: "#D92D20", blue: "#1D4ED8", green: "#15803D" };

interface ToolSettings {
  color: { parameter: number; choices: Record<string, string> };
  size?: { parameter: number; label: string; choices: number[] };
}

const SETTINGS: Record<InteractionMode, ToolSettings> = {
  TEXT_HIGHLIGHTER: { color: { parameter: Parameter.HIGHLIGHT_COLOR, choices: HIGHLIGHT_COLORS } },
  TEXT: {
    color: { parameter: Parameter.FREETEXT_COLOR, choices: PEN_COLORS },
    size: { parameter: Parameter.FREETEXT_SIZE, label: "Text size", choices: [8, 10, 12, 16, 24] },
  },
  INK: {
    color: { parameter: Parameter.INK_COLOR, choices: PEN_COLORS },
    size: { parameter: Parameter.INK_THICKNESS, label: "Line width", choices: [1, 2, 4, 8] },
  },
};

/** Creates the floating bar with the colours and sizes of the tool in use, undo and redo. */
export function createToolOptions(pages: Pages, tools: Tools, state: ViewStateStore): HTMLElement {
  /** What pdf.js last reported or was given, by parameter. */
  const values = new Map<number, unknown>();
  const settings = element("div");
  const undo = iconButton("undo", "Undo", () => tools.travel("undo"));
  const redo = iconButton("redo", "Redo", () => tools.travel("redo"));
  const done = textButton("Done", () => state.update({ interactionMode: null }));
  const bar = element(
    "div",
    {
      className: "Ormskel-Popover Ormskel-ToolOptions",
      role: "toolbar",
      ariaLabel: "Tool options",
    },
    settings,
    undo,
    redo,
    done,
  );
  // The selected annotation keeps the focus, or the choice would not apply to it.
  bar.onmousedown = ({ target }) => target instanceof HTMLSelectElement;

  const choose = (parameter: number, value: unknown) => {
    tools.setParameter(parameter, value);
    values.set(parameter, value);
    showValues();
  };
  let showValues = () => {};
  state.follow("interactionMode", (tool) => {
    bar.hidden = tool === null;
    if (!tool) return;
    const controls = controlsFor(SETTINGS[tool], choose);
    settings.replaceChildren(...controls.elements);
    showValues = () => controls.show(values);
    showValues();
  });
  pages.events.on("annotationeditorparamschanged", (event: { details: [number, unknown][] }) => {
    for (const [parameter, value] of event.details) values.set(parameter, value);
    showValues();
  });
  pages.events.on("editingstateschanged", ({ details }: { details: Record<string, boolean> }) => {
    undo.disabled = !details.hasSomethingToUndo;
    redo.disabled = !details.hasSomethingToRedo;
  });
  return bar;
}

function controlsFor(
  { color, size }: ToolSettings,
  choose: (parameter: number, value: unknown) => void,
) {
  const swatches = Object.entries(color.choices).map(([name, value]) => {
    const title = name.replace(/^./, (first) => first.toUpperCase());
    const onclick = () => choose(color.parameter, value);
    const swatch = element("button", { className: "Ormskel-Swatch", title, value, onclick });
    swatch.style.color = value;
    return swatch;
  });
  const menu =
    size &&
    element(
      "select",
      {
        ariaLabel: size.label,
        title: size.label,
        onchange: () => choose(size.parameter, Number(menu?.value)),
      },
      ...size.choices.map((points) => element("option", { value: String(points) }, `${points} pt`)),
    );
  return {
    elements: menu ? [...swatches, menu] : swatches,
    show(values: ReadonlyMap<number, unknown>): void {
      const current = String(values.get(color.parameter)).toUpperCase();
      for (const swatch of swatches) swatch.ariaPressed = String(swatch.value === current);
      if (menu && values.has(size.parameter)) menu.value = String(values.get(size.parameter));
    },
  };
}
