import { INKWRIGHT_RELEASE } from "@kyr/agent-protocol/service-addresses.ts";
import type {
  DocumentLocation,
  DocumentPlace,
  InkwrightEngine,
  InkwrightSystem,
  SavedDocument,
  SystemOptions,
} from "./inkwright-engine.ts";

/** Imports the engine from a folder, which may be relative to the page. The browser fetches it once. */
async function loadInkwrightEngine(base = INKWRIGHT_RELEASE.base): Promise<InkwrightEngine> {
  const { href } = new URL(INKWRIGHT_RELEASE.moduleFile, new URL(base, location.href));
  return import(/* @vite-ignore */ href);
}

/** Creates a system of the engine in `options.assets.base`, or of the pinned release. */
export async function createInkwrightSystem(options?: SystemOptions): Promise<InkwrightSystem> {
  const engine = await loadInkwrightEngine(options?.assets?.base);
  return engine.createInkwrightSystem(options);
}

/** Turns a place in a saved document into a location that an editor can show. */
export async function createDocumentLocation(
  saved: SavedDocument,
  place: DocumentPlace,
): Promise<DocumentLocation> {
  const engine = await loadInkwrightEngine();
  return engine.createDocumentLocation(saved, place);
}
