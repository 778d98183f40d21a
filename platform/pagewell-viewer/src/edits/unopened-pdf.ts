import type { OpenPdf } from "./documents.ts";
import { restrictionOf } from "./restriction.ts";
import { RevisionWriter } from "./revision-writer.ts";
import { createScriptOperations, type ScriptOperations } from "./script-operations.ts";

/** The script operations over bytes that no viewer shows. Callers await each before the next. */
export interface UnopenedPdf extends ScriptOperations {
  /** The bytes, followed by one revision if anything was changed. */
  export(): Uint8Array;
}

export function editUnopenedPdf(open: OpenPdf, bytes: Uint8Array): UnopenedPdf {
  const writer = new RevisionWriter(open, bytes);
  const operations = createScriptOperations({
    untilPause: async () => {},
    read: (work) => writer.read(work),
    async change(event, plan) {
      const planned = await writer.read(async (document) => {
        const restriction = await restrictionOf(bytes, document);
        const isAllowed = restriction?.allowsFields && event === "formFieldValues.update";
        if (restriction && !isAllowed) throw new Error(restriction.reason);
        return plan(document);
      });
      const revision = await writer.prepare(planned);
      writer.rebase(revision);
      return revision.places;
    },
  });
  return { ...operations, export: () => writer.export() };
}
