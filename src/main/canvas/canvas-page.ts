import { canvasBootstrapSource } from "./canvas-bootstrap.ts";
import { CANVAS_STYLESHEET } from "./canvas-stylesheet.ts";

/** An agent's HTML with the bootstrap and the stylesheet at the start of its head. */
export function wrapCanvasPageHtml(html: string, pageId: string): string {
  const page = html.replace(/^\s*<!doctype[^>]*>/i, "");
  const head = page.search(/<head\b/i);
  const cut = head < 0 ? 0 : page.indexOf(">", head) + 1;
  const additions = `<script>${canvasBootstrapSource(pageId)}</script><style>${CANVAS_STYLESHEET}</style>`;
  return `<!doctype html>${page.slice(0, cut)}${additions}${page.slice(cut)}`;
}
