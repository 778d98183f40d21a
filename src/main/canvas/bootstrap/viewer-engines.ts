/*
 * Gives two unlike editing libraries the shape that the edit counter needs: an object to compare,
 * an export and a feed of edits. Each factory first checks what the page passed, then returns
 * functions that hold on to the viewer. The counter adds one for each event from `watch`, and one
 * when `target` returns another object than before, so an edit or a swap makes it export anew.
 */
import type { keepPlaceAcrossSidebar, PlacedViewer } from "@kyr/desktop-protocol/sidebar-place.ts";
import type { BootstrapContext } from "./context.ts";

type Listen = (event: string, listener: () => void) => void;

type PdfInstance = PlacedViewer & {
  exportPDF(options: { incremental: true }): Promise<unknown>;
  addEventListener: Listen;
  removeEventListener: Listen;
};

interface WordDocument {
  export(options: { format: "docx" }): Promise<unknown>;
}

interface WordEditor {
  on: Listen;
  off?: Listen;
  currentDocument(): WordDocument;
}

/** What a page passes to `kyrCanvas.registerViewer`, unchecked. */
export interface ViewerOptions {
  docPath?: unknown;
  kind?: unknown;
  instance?: PdfInstance;
  editor?: WordEditor;
  document?: WordDocument;
}

/** A PDF viewer or a Word editor behind one interface. */
export interface ViewerEngine {
  /** What the agent's scripts get. */
  context: object;
  /** The object that holds the document now. An editor can swap it without an event. */
  target(): unknown;
  exportBytes(): Promise<unknown>;
  /** Calls the listener for every edit, until the returned function is called. */
  watch(onEdit: () => void): () => void;
}

/** Runs in canvas pages as source text. Each function throws when it is given something else. */
export function createViewerEngines(
  { errorWith }: BootstrapContext,
  keepPlace: typeof keepPlaceAcrossSidebar,
) {
  // Nine names from three subjects and three verbs, such as "annotations.create", then two that
  // don't fit that pattern.
  const pdfEditEvents = ["annotations", "bookmarks", "formFields"]
    .flatMap((subject) => ["create", "update", "delete"].map((verb) => `${subject}.${verb}`))
    .concat("formFieldValues.update", "document.change");

  function pdf({ instance }: ViewerOptions): ViewerEngine {
    if (
      typeof instance?.exportPDF !== "function" ||
      typeof instance.addEventListener !== "function"
    ) {
      throw errorWith(
        'kyrCanvas.registerViewer: kind "pdf" needs the instance VeltraneViewer.load() resolved with, as instance',
      );
    }
    // Read at registration rather than when the engines are created, because the page's own
    // scripts run after the bootstrap. Without such a global, the context holds undefined.
    const { VeltraneViewer } = globalThis as { VeltraneViewer?: unknown };
    return {
      context: { instance, VeltraneViewer },
      // Stays the same object, so for this kind the count rises by events alone.
      target: () => instance,
      exportBytes: () => instance.exportPDF({ incremental: true }),
      watch(onEdit) {
        const stopKeepingPlace = keepPlace(instance);
        for (const event of pdfEditEvents) instance.addEventListener(event, onEdit);
        return () => {
          stopKeepingPlace();
          // Removal has to name the same events and pass the same function as above, or the
          // listener would go on counting.
          for (const event of pdfEditEvents) instance.removeEventListener(event, onEdit);
        };
      },
    };
  }

  function inkwright({ editor, document }: ViewerOptions): ViewerEngine {
    if (
      typeof editor?.on !== "function" ||
      typeof editor.currentDocument !== "function" ||
      typeof document?.export !== "function"
    ) {
      throw errorWith(
        'kyrCanvas.registerViewer: kind "inkwright" needs the editor createEditor() resolved with, as editor, and the document it shows, as document',
      );
    }
    // Compared by identity, so a copy is refused. The passed document serves only for these
    // checks; after them everything asks the editor.
    if (editor.currentDocument() !== document) {
      throw errorWith(
        'kyrCanvas.registerViewer: kind "inkwright" was handed a document the editor is not showing; pass editor.currentDocument()',
      );
    }
    return {
      context: {
        editor,
        // A getter, so that a script reading it after a swap gets the document now in the editor,
        // not the one registered.
        get document() {
          return editor.currentDocument();
        },
      },
      target: () => editor.currentDocument(),
      exportBytes: () => editor.currentDocument().export({ format: "docx" }),
      watch(onEdit) {
        editor.on("content.change", onEdit);
        return () => editor.off?.("content.change", onEdit);
      },
    };
  }

  return { pdf, inkwright };
}
