import { createRequire } from "node:module";
import { loadPdfjs } from "@kyr/pdf-text/pdfjs-in-node.ts";
import { loadFailure, type OpenPdf } from "./documents.ts";

/** Opens PDFs outside a page. `characterMaps` is the folder of pdf.js's maps, with a trailing slash. */
export function nodePdfOpener(characterMaps?: string): OpenPdf {
  return async (data) => {
    provideCanvas();
    const { getDocument, VerbosityLevel } = await loadPdfjs();
    const isOffscreenCanvasSupported = "OffscreenCanvas" in globalThis;
    const options = {
      data,
      cMapUrl: characterMaps,
      enableXfa: true,
      verbosity: VerbosityLevel.ERRORS,
      isOffscreenCanvasSupported,
    };
    return getDocument(options).promise.catch((cause) => {
      throw loadFailure(cause);
    });
  };
}

/**
 * pdf.js draws letters that other readers may lack. Node has no canvas, but pdf.js brings one for most
 * machines.
 */
function provideCanvas(): void {
  if ("OffscreenCanvas" in globalThis) return;
  let createCanvas: (width: number, height: number) => unknown;
  try {
    ({ createCanvas } = createRequire(import.meta.url)("@napi-rs/canvas"));
  } catch {
    return;
  }
  function OffscreenCanvas(width: number, height: number) {
    return createCanvas(width, height);
  }
  Object.assign(globalThis, { OffscreenCanvas });
}
