/*
 * Defines the built-in actions for history, downloads, the clipboard, zoom and editor modes, as a
 * table from id to action. Small factories at the end build the entries that differ only in a
 * label and a value. An action gets the session and the controls when it is asked or run and keeps
 * nothing itself: document and mode changes go through the session, view changes through the
 * controls. Failures are thrown as errors whose message is meant for the person.
 */
import { shortcutLabel } from "@kyr/node-kit/key-chord.ts";
import { copyGapsOf } from "../../formats/copy-gaps.ts";
import { type ExportFormat, exportFile } from "../../formats/formats.ts";
import { deleteSelection } from "../commands/deleting.ts";
import { isCaret } from "../commands/selection.ts";
import type { EditorMode } from "../commands/session.ts";
import { type Action, type ActionContext, commandAction } from "./action.ts";

/**
 * Must stay in ascending order, since zooming in takes the first step above the factor and zooming
 * out the last one below it. Steps within 0.01 of the factor are passed over: from 0.745, zooming
 * in goes to 0.9, not to 0.75.
 */
const ZOOM_STEPS = [0.5, 0.67, 0.75, 0.9, 1, 1.1, 1.25, 1.5, 2, 3];

/**
 * Has to be defined above the table, which reads it while it is being built.
 */
const hasSelection = ({ session }: ActionContext) => !isCaret(session.snapshot.selection);

/** The actions on the document as a whole, the clipboard and the view. */
export const DOCUMENT_ACTIONS: Record<string, Action> = {
  "document.undo": history("Undo", "undo", ["Mod+Z"]),
  "document.redo": history("Redo", "redo", ["Mod+Y", "Mod+Shift+Z"]),
  "document.export-docx": download("DOCX", "docx"),
  "document.export-pdf": download("PDF", "pdf"),
  "document.export-markdown": download("Markdown", "markdown"),
  "document.export-rtf": download("RTF", "rtf"),
  "document.export-odt": download("ODT", "odt"),
  // A page can reach the clipboard from a menu only through these commands, and can't read it at all.
  "edit.cut": {
    label: "Cut",
    edits: true,
    isAvailable: hasSelection,
    // The chord serves only for the error message. The entry has no `shortcuts` of its own, so
    // this table doesn't claim the key press.
    run: () => copyByCommand("cut", "Mod+X"),
  },
  "edit.copy": {
    label: "Copy",
    isAvailable: hasSelection,
    run: () => copyByCommand("copy", "Mod+C"),
  },
  "edit.delete": commandAction("Delete", deleteSelection, { isAvailable: hasSelection }),
  "view.zoom": {
    label: "Zoom",
    current: ({ controls }) => percent(controls.zoom.factor),
    choices: ({ controls: { zoom } }) => [
      { label: "Fit Width", checked: zoom.fits, run: () => zoom.set("fit") },
      ...ZOOM_STEPS.map((factor, index) => ({
        label: percent(factor),
        checked: !zoom.fits && zoom.factor === factor,
        startsGroup: index === 0,
        run: () => zoom.set(factor),
      })),
    ],
  },
  "view.zoom-in": zoomTo("Zoom In", ["Mod++", "Mod+Shift+=", "Mod+="], (factor) =>
    ZOOM_STEPS.find((step) => step > factor + 0.01),
  ),
  "view.zoom-out": zoomTo("Zoom Out", ["Mod+-"], (factor) =>
    ZOOM_STEPS.findLast((step) => step < factor - 0.01),
  ),
  "view.zoom-reset": zoomTo("Reset Zoom", ["Mod+0"], () => 1),
  "view.toggle-formatting-marks": {
    label: "Toggle Formatting Marks",
    shortcuts: ["Mod+Shift+P", "Ctrl+*"],
    // The setting belongs to the controls, not to the document, so the action has no `edits` and
    // also works in view mode.
    isActive: ({ controls }) => controls.showsMarks,
    run({ controls }) {
      controls.showsMarks = !controls.showsMarks;
    },
  },
  "view.open-command-palette": {
    label: "Command Palette",
    shortcuts: ["Mod+/"],
    run: ({ controls }) => controls.openPalette(),
  },
  "view.find": { label: "Find", shortcuts: ["Mod+F"], run: ({ controls }) => controls.openFind() },
  "view.mode.edit": mode("Edit Mode", "edit"),
  "view.mode.review": mode("Review Mode", "review"),
  "view.mode.view": mode("View Mode", "view"),
};

/** A host may let its pages copy only from the context menu that the person has opened. */
function copyByCommand(command: "copy" | "cut", chord: string): void {
  // `execCommand` returns false when the browser refuses the command, and the error then names the
  // chord to press instead.
  if (!document.execCommand(command))
    throw new Error(`This needs the keyboard here: press ${shortcutLabel(chord)}.`);
}

/**
 * Rounding hides floating-point remainders: 1.1 * 100 is slightly more than 110, and the label is
 * "110%".
 */
function percent(factor: number): string {
  return `${Math.round(factor * 100)}%`;
}

/**
 * This and the factories below are called by the table above them, which works only because
 * function declarations are hoisted. As constants they would throw when the module loads.
 */
function history(label: string, direction: "undo" | "redo", shortcuts: string[]): Action {
  return {
    label,
    shortcuts,
    edits: true,
    // Together with `edits`, this disables the action in view mode and when there is no step in
    // that direction. Review mode still offers it.
    isAvailable: ({ session }) => session.canTravel(direction),
    run: ({ session }) => session.travel(direction),
  };
}

function zoomTo(
  label: string,
  shortcuts: string[],
  next: (factor: number) => number | undefined,
): Action {
  return {
    label,
    shortcuts,
    // Past the last step `next` finds nothing, so the present factor is set again: at 3, zooming
    // in keeps 3.
    run: ({ controls: { zoom } }) => zoom.set(next(zoom.factor) ?? zoom.factor),
  };
}

/**
 * Has no `edits`, because an action that edits is disabled in view mode and the person could then
 * not leave that mode.
 */
function mode(label: string, value: EditorMode): Action {
  return {
    label,
    isAvailable: ({ session }) => !session.isModeLocked,
    isActive: ({ session }) => session.mode === value,
    run: ({ session }) => session.setMode(value),
  };
}

function download(name: string, format: ExportFormat): Action {
  return {
    label: `Download ${name}`,
    async run({ session: { store }, controls }) {
      // The export runs inside `makeFile`, so the controls know about the whole time it takes. The
      // cast only satisfies the type that `Blob` asks for.
      const bytes = (await controls.makeFile(() =>
        exportFile(store, format, store.findFont),
      )) as Uint8Array<ArrayBuffer>;
      const link = document.createElement("a");
      // Only the last extension is replaced: "lease.v2.docx" gives "lease.v2.pdf". With no name,
      // or nothing before the dot, it is "Document".
      link.download = `${store.fileName?.replace(/\.[^.]*$/, "") || "Document"}.${format === "markdown" ? "md" : format}`;
      link.href = URL.createObjectURL(new Blob([bytes]));
      link.click();
      URL.revokeObjectURL(link.href);
      // Comes after the click, so an error from here tells about a file that has already been
      // handed to the browser, not about a failed download.
      const gaps = copyGapsOf(store, format);
      if (gaps) throw new Error(gaps);
    },
  };
}
