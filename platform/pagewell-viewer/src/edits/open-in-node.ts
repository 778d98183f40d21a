import { loadFailure, type OpenPdf } from "./documents.ts";

/** Opens PDFs outside a page. `characterMaps` is the folder of pdf.js's maps, with a trailing slash. */
export function nodePdfOpener(characterMaps?: string): OpenPdf {
  return async (data) => {
    // @ts-expect-error The worker has no types. Once it is loaded, pdf.js runs it in this thread.
    await import("pdfjs-dist/legacy/build/pdf.worker.mjs");
    const pdfjs = await import("pdfjs-dist/legacy/build/pdf.mjs");
    const verbosity = pdfjs.VerbosityLevel.ERRORS;
    const options = { data, cMapUrl: characterMaps, enableXfa: true, verbosity };
    return pdfjs.getDocument(options).promise.catch((cause) => {
      throw loadFailure(cause);
    });
  };
}
