import { workerData } from "node:worker_threads";
import { serveRequests } from "@kyr/node-kit/thread-server.ts";
import { nodePdfOpener } from "@kyr/pagewell-viewer/edits/open-in-node.ts";
import { editUnopenedPdf, type UnopenedPdf } from "@kyr/pagewell-viewer/edits/unopened-pdf.ts";
import { CHARACTER_MAPS } from "@kyr/pdf-text/character-maps.ts";

/** Runs in a thread of its own: holds the PDF that it was started with, and runs one call a request. */

export interface EditorRequest {
  name: keyof UnopenedPdf;
  values: unknown[];
}

const pdf = editUnopenedPdf(nodePdfOpener(CHARACTER_MAPS), workerData);

serveRequests<EditorRequest, unknown>(async ({ name, values }) =>
  Reflect.apply(pdf[name], pdf, values),
);
