// The engine's entry for the script runtime: documents without an editor.
import {
  createDocumentSystem,
  type InkwrightSystem,
  type SystemOptions,
} from "./document/system.ts";

/** Creates a system that opens, creates and saves documents. */
export async function createInkwrightSystem(_options?: SystemOptions): Promise<InkwrightSystem> {
  return createDocumentSystem();
}
