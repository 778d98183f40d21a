import { GlobalWorkerOptions, getDocument, PDFWorker, VerbosityLevel } from "pdfjs-dist";
import type { OpenPdf } from "../edits/documents.ts";

// The viewer components find the library as a global, which the import above has installed.
export {
  EventBus,
  FindState,
  PDFFindController,
  PDFLinkService,
  PDFViewer,
} from "pdfjs-dist/web/pdf_viewer.mjs";

/** The address of one of the files that lie beside the view's module. */
export function assetUrl(path: string): string {
  return new URL(path, import.meta.url).href;
}

/** Starts a worker, and returns the function that opens documents in it. */
export function startPdfWorker(): OpenPdf {
  GlobalWorkerOptions.workerSrc = assetUrl("worker.js");
  const worker = PDFWorker.create({ verbosity: VerbosityLevel.ERRORS });
  return (data) =>
    getDocument({
      data,
      worker,
      verbosity: VerbosityLevel.ERRORS,
      useWorkerFetch: true,
      cMapUrl: assetUrl("cmaps/"),
      iccUrl: assetUrl("iccs/"),
      standardFontDataUrl: assetUrl("standard_fonts/"),
      wasmUrl: assetUrl("wasm/"),
    }).promise;
}
