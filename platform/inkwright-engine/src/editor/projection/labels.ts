// One item added to a list gives all later ones another label. To draw them all anew would take seconds,
// so their elements stay, and only get their new labels.
import { Fragment, type Node } from "prosemirror-model";
import type { NodeView } from "prosemirror-view";
import { type DomAttributes, elementWith } from "./schema.ts";
import { realignTabs } from "./tabs.ts";

const LABEL = "data-label";

/** The node of a paragraph with another label. */
export function relabelled(node: Node, label: string | undefined): Node {
  const dom = { ...node.attrs.dom, [LABEL]: label };
  return node.type.create({ ...node.attrs, dom }, node.content);
}

function isRelabelled(old: Node | undefined, node: Node): old is Node {
  if (!old || old === node || old.content !== node.content) return false;
  if (old.type.name !== "paragraph" || old.attrs.key !== node.attrs.key) return false;
  const [before, after]: DomAttributes[] = [old.attrs.dom, node.attrs.dom];
  return Object.keys(before!).every((name) =>
    name === LABEL ? before![name] && after![name] : before![name] === after![name],
  );
}

/**
 * The new document with the labels that are shown now, if blocks were added or removed; otherwise
 * nothing. The view recognises the elements of paragraphs that have moved only by equal nodes, so it is
 * given this document first.
 */
export function withShownLabels(doc: Node, shown: Node): Node | undefined {
  if (doc.childCount !== shown.childCount) return undefined;
  let isDifferent = false;
  const sheets = doc.children.map((sheet, index) => {
    const old = shown.child(index);
    if (sheet.childCount === old.childCount) return sheet;
    const byKey = new Map(old.children.map((each) => [each.attrs.key, each]));
    const blocks = sheet.children.map((block) => {
      const before = byKey.get(block.attrs.key);
      if (!isRelabelled(before, block)) return block;
      isDifferent = true;
      return before;
    });
    return sheet.copy(Fragment.fromArray(blocks));
  });
  return isDifferent ? doc.copy(Fragment.fromArray(sheets)) : undefined;
}

/** Draws a paragraph, and keeps its element when it is only relabelled. */
export function paragraphView(node: Node): NodeView {
  let shown = node;
  const dom = elementWith("p", node.attrs.dom);
  return {
    dom,
    contentDOM: dom,
    update(next) {
      if (!next.sameMarkup(shown)) {
        if (!isRelabelled(shown, next)) return false;
        dom.setAttribute(LABEL, next.attrs.dom[LABEL]);
      }
      if (next.content !== shown.content) realignTabs(dom);
      shown = next;
      return true;
    },
  };
}
