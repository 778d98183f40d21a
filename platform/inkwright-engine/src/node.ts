// The engine's entry for the script runtime: documents without an editor.
import { findMachineFont } from "@kyr/node-kit/machine-fonts.ts";
import {
  createDocumentSystem,
  type InkwrightSystem,
  type SystemOptions,
} from "./document/system.ts";

/** Creates a system that opens, creates and saves documents. */
export async function createInkwrightSystem(_options?: SystemOptions): Promise<InkwrightSystem> {
  return createDocumentSystem(findMachineFont);
}
