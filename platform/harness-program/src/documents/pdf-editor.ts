import { Console } from "node:console";
import { parentPort, workerData } from "node:worker_threads";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { nodePdfOpener } from "@kyr/pagewell-viewer/edits/open-in-node.ts";
import { editUnopenedPdf, type UnopenedPdf } from "@kyr/pagewell-viewer/edits/unopened-pdf.ts";
import { CHARACTER_MAPS } from "@kyr/pdf-text/character-maps.ts";

/** Runs in a thread of its own: holds the PDF that it was started with, and runs one call a message. */

export interface EditorRequest {
  name: keyof UnopenedPdf;
  values: unknown[];
}

export type EditorReply = { value: unknown } | { error: string };

// Standard output is reserved for protocol frames.
globalThis.console = new Console(process.stderr, process.stderr);

const pdf = editUnopenedPdf(nodePdfOpener(CHARACTER_MAPS), workerData);

parentPort?.on("message", async ({ name, values }: EditorRequest) => {
  const reply: EditorReply = await Promise.try(() => Reflect.apply(pdf[name], pdf, values)).then(
    (value) => ({ value }),
    (failure) => ({ error: describeError(failure) }),
  );
  parentPort?.postMessage(reply);
});
