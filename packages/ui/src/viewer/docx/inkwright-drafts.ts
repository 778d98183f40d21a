import type { ReadTransaction } from "@kyr/docx-model/read-model.ts";
import type { InkwrightDocument } from "./inkwright-engine.ts";

/** Returns a function that reads a draft of the document and discards whatever it changes there. */
export function draftReader(document: InkwrightDocument): ReadTransaction {
  return (read) => document.transaction(({ draft }) => ({ commit: false, result: read(draft) }));
}
