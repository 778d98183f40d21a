import { withinTime } from "@kyr/node-kit/within-time.ts";
import type { InkwrightEditor } from "./inkwright-engine.ts";

/** The longest wait for an editor's first load. */
const DOCUMENT_LOAD_CEILING_MS = 30_000;

/** Lets callers wait for the editor's first load. Each wait has its own time limit. */
export function documentLoadGate(
  editor: Pick<InkwrightEditor, "on" | "off">,
  docPath: string,
  ceilingMs = DOCUMENT_LOAD_CEILING_MS,
) {
  const loaded = Promise.withResolvers<void>();
  const late = `the editor did not finish loading ${docPath} within ${ceilingMs}ms`;
  const detach = () => editor.off("document.load", onLoad);
  function onLoad(): void {
    detach();
    loaded.resolve();
  }
  editor.on("document.load", onLoad);
  return { whenLoaded: () => withinTime(loaded.promise, ceilingMs, late), detach };
}
