import { expect, onTestFinished, test, vi } from "vitest";
import { canvasWindow } from "../testing/canvas-window.ts";
import { topMountKey } from "./canvas-store.ts";
import {
  CANVAS_PANE_ID,
  enterDocument,
  startDocumentKeyboard,
  untilTyped,
} from "./document-keyboard.ts";
import { mountInViewer, showCitationOnceLoaded } from "./viewer-mount.ts";

function addPane(): HTMLElement {
  const pane = document.body.appendChild(document.createElement("section"));
  pane.id = CANVAS_PANE_ID;
  pane.tabIndex = -1;
  onTestFinished(() => pane.remove());
  return pane;
}

test("whoever follows a citation gets the keyboard once the document shows the cited place", async () => {
  const shown = Promise.withResolvers<boolean>();
  const { desktop } = canvasWindow(["a.docx"], {
    mountViewerDocument: () => ({ known: true, version: 4 }),
    observeOpenDocument: () => ({ kind: "unchanged" }),
    viewerPage: () => null,
    showViewerCitation: () => shown.promise,
    passKeyboard: () => undefined,
  });
  addPane();
  onTestFinished(startDocumentKeyboard());
  showCitationOnceLoaded({ pageIndex: 0, rects: [] });
  await enterDocument(Promise.resolve());
  const mount = { slot: 0, docPath: "a.docx", mountKey: topMountKey.get()! };
  const mounted = mountInViewer({ ...mount, version: undefined }, async () => null);
  await expect.poll(() => desktop.showViewerCitation.mock.calls.length).toBe(1);
  expect(desktop.passKeyboard).not.toHaveBeenCalled();
  shown.resolve(true);
  await mounted;
  expect(desktop.passKeyboard).toHaveBeenCalledOnce();
});

test("each document that somebody has typed for has its own time to take that", async () => {
  vi.useFakeTimers();
  const pane = addPane();
  for (let documents = 2; documents > 0; documents--) {
    void enterDocument(new Promise(() => {}));
    // As the shell notes what is typed.
    pane.setAttribute("data-kept-keys", pane.getAttribute("data-holds-keys")!);
  }
  const proceed = vi.fn<() => void>();
  void untilTyped("all").then(proceed);
  await vi.advanceTimersByTimeAsync(15_000);
  expect(proceed).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(proceed).toHaveBeenCalledOnce();
  vi.useRealTimers();
});
