import type { ViewWindow } from "../contract.ts";
import { mirrorVariables, namedVariables } from "./theme-variables.ts";

export interface FrameOptions {
  container: HTMLElement;
  /** The address of the folder with the view's files, with a trailing slash. */
  assets: string;
  theme: "AUTO" | "LIGHT" | "DARK";
  styleSheets: readonly string[];
  /** Removes the frame. */
  signal: AbortSignal;
}

/** What screen readers call the frame and its document. */
const TITLE = "PDF viewer";

const COLOR_SCHEMES = { AUTO: "light dark", LIGHT: "light", DARK: "dark" };

/**
 * Fills the container with a frame that runs the view. pdf.js needs a document of its own, and one
 * from `srcdoc` is allowed even where a content policy forbids all frames.
 */
export async function createFrame({ container, assets, theme, styleSheets, signal }: FrameOptions) {
  const frame = document.createElement("iframe");
  frame.title = TITLE;
  frame.style.cssText = "display:block;width:100%;height:100%;border:0;visibility:hidden";
  frame.srcdoc = [
    `<!doctype html><html lang="en" style="color-scheme:${COLOR_SCHEMES[theme]}"><title>${TITLE}</title>`,
    `<script>pdfWorker = (${startWorker})(${JSON.stringify(`${assets}worker.js`)})</script>`,
    ...[`${assets}view.css`, ...styleSheets].map(
      (address) => `<link rel="stylesheet" href="${escapeAttribute(address)}">`,
    ),
    `<script type="module" src="${escapeAttribute(assets)}view.js"></script>`,
  ].join("");
  const loaded = new Promise((resolve) => frame.addEventListener("load", resolve));
  container.append(frame);
  signal.addEventListener("abort", () => frame.remove());
  await loaded;

  const { contentDocument } = frame;
  const openView = (frame.contentWindow as ViewWindow | null)?.openView;
  if (!contentDocument || !openView) throw new Error("The PDF viewer's files could not be loaded.");
  mirrorVariables(namedVariables(styleSheets), container, contentDocument.documentElement, signal);
  return { contentDocument, openView, reveal: () => frame.style.removeProperty("visibility") };
}

/**
 * Runs in the frame as source text, so that pdf.js's worker starts while the view still loads. A
 * worker from another origin needs a blob around it, where only a dynamic import is allowed.
 */
function startWorker(address: string): Promise<Worker> {
  const source = new Blob([`await import(${JSON.stringify(address)})`], {
    type: "text/javascript",
  });
  const worker = new Worker(URL.createObjectURL(source), { type: "module" });
  return new Promise((resolve, reject) => {
    worker.onmessage = () => resolve(worker);
    worker.onerror = () => reject(new Error("The PDF viewer's worker could not be started."));
  });
}

function escapeAttribute(value: string): string {
  return value.replaceAll("&", "&amp;").replaceAll('"', "&quot;");
}
