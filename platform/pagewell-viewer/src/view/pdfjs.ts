import { GlobalWorkerOptions, getDocument, PDFWorker, VerbosityLevel } from "pdfjs-dist";
import type { OpenPdf } from "../edits/documents.ts";

// The viewer components find the library as a global, which the import above has installed.
export {
  EventBus,
  FindState,
  GenericL10n,
  PDFFindController,
  PDFLinkService,
  PDFViewer,
  RenderingStates,
} from "pdfjs-dist/web/pdf_viewer.mjs";

/** The address of one of the files that lie beside the view's module. */
export function assetUrl(path: string): string {
  return new URL(path, import.meta.url).href;
}

/** The viewer makes a box for each page, and a small damaged or malicious file can have any number. */
const MAX_PAGES = 100_000;

/** Returns the function that opens documents in the worker that is starting, or else in a new one. */
export function pdfOpener(starting?: Promise<Worker>): OpenPdf {
  GlobalWorkerOptions.workerSrc = assetUrl("worker.js");
  let worker: PDFWorker | undefined;
  return async (data) => {
    const port = await starting;
    worker ??= PDFWorker.create({ port, verbosity: VerbosityLevel.ERRORS });
    const document = await getDocument({
      data,
      worker,
      enableXfa: true,
      verbosity: VerbosityLevel.ERRORS,
      useWorkerFetch: true,
      cMapUrl: assetUrl("cmaps/"),
      iccUrl: assetUrl("iccs/"),
      standardFontDataUrl: assetUrl("standard_fonts/"),
      wasmUrl: assetUrl("wasm/"),
    }).promise;
    if (document.numPages <= MAX_PAGES) return document;
    await document.loadingTask.destroy();
    throw new Error("It has too many pages.");
  };
}
