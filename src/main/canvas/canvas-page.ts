import { canvasBootstrapSource } from "./canvas-bootstrap.ts";
import { CANVAS_STYLESHEET } from "./canvas-stylesheet.ts";

/** What may stand before the head: white space, comments, the doctype, and the tag of the html element. */
const BEFORE_HEAD = /^(?:\s+|<!--[\s\S]*?-->|<(?:!doctype|html)\b[^>]*>)*/i;

/**
 * An agent's HTML with the bootstrap and the stylesheet at the start of its head; at the very start
 * where the head has no tag.
 */
export function wrapCanvasPageHtml(html: string, pageId: string): string {
  const page = html.replace(/^\s*<!doctype[^>]*>/i, "");
  const head = BEFORE_HEAD.exec(page)?.[0].length ?? 0;
  const hasTag = /^<head\b/i.test(page.slice(head, head + 6));
  const cut = hasTag ? page.indexOf(">", head) + 1 : 0;
  const additions = `<script>${canvasBootstrapSource(pageId)}</script><style>${CANVAS_STYLESHEET}</style>`;
  return `<!doctype html>${page.slice(0, cut)}${additions}${page.slice(cut)}`;
}
