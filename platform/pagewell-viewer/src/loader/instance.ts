import type { OverlayItem, View, ViewState } from "../contract.ts";
import type { PageRect } from "../edits/page-geometry.ts";
import type { ScriptOperations } from "../edits/script-operations.ts";
import { fromFrame, ownError } from "./crossing.ts";
import { annotationValue } from "./values.ts";

type Listener = (...values: never[]) => void;

/** The listeners of one viewer, by event name. */
export class Listeners {
  readonly #byName = new Map<string, Set<Listener>>();

  add(name: string, listener: Listener): void {
    this.#byName.set(name, new Set(this.#byName.get(name)).add(listener));
  }

  remove(name: string, listener: Listener): void {
    this.#byName.get(name)?.delete(listener);
  }

  /** A listener that throws disturbs neither the viewer nor the other listeners. */
  emit = (name: string, ...values: unknown[]): void => {
    for (const listener of this.#byName.get(name) ?? []) {
      try {
        listener(...(values as never[]));
      } catch (error) {
        reportError(error);
      }
    }
  };
}

export type Instance = ReturnType<typeof createInstance>;

/** The viewer as the embedding page uses it. */
export function createInstance(
  view: View,
  contentDocument: Document,
  listeners: Listeners,
  unloaded: AbortSignal,
) {
  const call = (work: () => void): void => {
    unloaded.throwIfAborted();
    try {
      work();
    } catch (failure) {
      throw ownError(failure);
    }
  };
  return {
    contentDocument,
    totalPageCount: view.pageCount,
    get viewState(): ViewState {
      return view.state;
    },
    setViewState: (update: (state: ViewState) => ViewState) =>
      call(() => view.setState(update(view.state))),

    addEventListener: (name: string, listener: Listener) => listeners.add(name, listener),
    removeEventListener: (name: string, listener: Listener) => listeners.remove(name, listener),

    /** Scrolls the rectangle into view, as soon as the viewer has a size. */
    jumpToRect: (pageIndex: number, rect: PageRect) => call(() => view.jumpToRect(pageIndex, rect)),
    setCustomOverlayItem: (item: OverlayItem) => fromFrame(unloaded, () => view.setOverlay(item)),
    removeCustomOverlayItem: (id: string) => fromFrame(unloaded, () => view.removeOverlay(id)),

    getTextSelection() {
      const selection = view.textSelection();
      if (!selection) return null;
      const { startPageIndex, endPageIndex } = selection;
      const getText = () => fromFrame(unloaded, () => selection.getText());
      return { startPageIndex, endPageIndex, getText };
    },
    getSelectedAnnotations() {
      const selected = view.selectedAnnotation();
      return selected && { toArray: () => [annotationValue(selected)] };
    },

    /** Resolves when every edit that the person has asked for is made and reported. */
    finishInput: () => fromFrame(unloaded, () => view.finishInput()),

    /**
     * Shows a newer version of the file, to which others have only appended, in the next pause of the person's work.
     * Resolves to false, and changes nothing, if they have done more, or the person has edits that were not exported.
     * Rejects when no pause comes.
     */
    takeIn: (document: Uint8Array): Promise<boolean> =>
      fromFrame(unloaded, () => view.takeIn(new Uint8Array(document).buffer)),

    /** The whole file. Every export is incremental: the previous one plus at most one revision. */
    exportPDF: async (_options?: { incremental: true }): Promise<ArrayBuffer> =>
      new Uint8Array(await fromFrame(unloaded, () => view.export())).buffer,

    ...forwardScriptOperations(view, unloaded),
  };
}

function forwardScriptOperations(view: View, unloaded: AbortSignal): ScriptOperations {
  const forward = <Name extends keyof ScriptOperations>(name: Name) =>
    (async (...values: unknown[]) => {
      const result = await fromFrame(unloaded, async () =>
        Reflect.apply((await view.scriptOperations())[name], undefined, values),
      );
      return structuredClone(result);
    }) as ScriptOperations[Name];
  return {
    untilPause: forward("untilPause"),
    getPageText: forward("getPageText"),
    findText: forward("findText"),
    listAnnotations: forward("listAnnotations"),
    addAnnotations: forward("addAnnotations"),
    changeAnnotations: forward("changeAnnotations"),
    removeAnnotations: forward("removeAnnotations"),
    listFields: forward("listFields"),
    setFields: forward("setFields"),
  };
}
