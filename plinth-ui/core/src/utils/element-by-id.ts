/** Finds an element as an attribute of `node` would name it: in the same document or shadow tree. */
export function getElementByIdInRoot(node: Node, id: string): Element | null {
  const root = node.getRootNode();
  if (root instanceof Document || root instanceof ShadowRoot) return root.getElementById(id);
  return node.ownerDocument?.getElementById(id) ?? null;
}
