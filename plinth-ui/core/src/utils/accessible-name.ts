import { type RefObject, useLayoutEffect, useState } from "react";
import { getElementByIdInRoot } from "./element-by-id.ts";

interface AccessibleNameProps {
  readonly "aria-label"?: string;
  readonly "aria-labelledby"?: string;
}

/** The name that an element has by its own attributes, kept up to date with the elements it names. */
export function useAccessibleNameText(
  { "aria-label": label, "aria-labelledby": labelledBy }: AccessibleNameProps,
  ref: RefObject<Element | null>,
): string {
  const [text, setText] = useState(label ?? "");
  useLayoutEffect(() => {
    setText(label ?? "");
    const element = ref.current;
    const ids = (labelledBy ?? "").split(/\s+/).filter(Boolean);
    if (label || ids.length === 0 || !element) return;
    return followLabels(element, ids, setText);
  }, [label, labelledBy, ref]);
  return text;
}

/** A node's text, excluding the text of one descendant. */
function textContentExcluding(node: Node, excluded: Node): string {
  if (node === excluded) return "";
  if (node.nodeType === Node.TEXT_NODE) return node.nodeValue ?? "";
  return Array.from(node.childNodes, (child) => textContentExcluding(child, excluded)).join("");
}

/** Reports the joined text of the labelling elements now and whenever it changes. */
function followLabels(
  element: Element,
  ids: readonly string[],
  onText: (text: string) => void,
): () => void {
  const root = element.getRootNode();
  const observedRoot = root instanceof ShadowRoot ? root : element.ownerDocument.body;
  let targets: readonly ObservedTarget[] = [];
  const update = () => {
    const labels = ids.map((id) => readLabel(element, id));
    const text = labels.flatMap(({ text }) => text || []).join(" ");
    if (text) onText(text);
    const next = targetsOf(labels, observedRoot);
    if (isSameTargets(targets, next)) return;
    targets = next;
    observer.disconnect();
    for (const { node, options } of targets) observer.observe(node, options);
  };
  const observer = new MutationObserver(update);
  update();
  return () => observer.disconnect();
}

interface Label {
  readonly node: Element | null;
  readonly text: string;
  /** Whether the labelled element is part of what names it. */
  readonly isAround: boolean;
}

function readLabel(element: Element, id: string): Label {
  const node = getElementByIdInRoot(element, id);
  const isAround = node?.contains(element) ?? false;
  const text = isAround && node ? textContentExcluding(node, element) : (node?.textContent ?? "");
  return { node, text: text.trim(), isAround };
}

interface ObservedTarget {
  readonly node: Node;
  readonly options: MutationObserverInit;
}

const CONTENT = { characterData: true, childList: true, subtree: true };
const CHILDREN = { childList: true };

/**
 * Observes as little as possible: the labels' content, and the changes that could remove a label or
 * add a missing one.
 */
function targetsOf(labels: readonly Label[], root: Node): readonly ObservedTarget[] {
  const separate = labels.flatMap(({ node, isAround }) => (node && !isAround ? node : []));
  const areAllThere = labels.every(({ text, isAround }) => text !== "" || isAround);
  const surroundings = areAllThere
    ? [...new Set(separate.flatMap((node) => ancestorsWithin(root, node)))].map((node) => ({
        node,
        options: CHILDREN,
      }))
    : [{ node: root, options: CONTENT }];
  return [...surroundings, ...separate.map((node) => ({ node, options: CONTENT }))];
}

function ancestorsWithin(root: Node, node: Node): Node[] {
  const ancestors: Node[] = [];
  for (let each = node.parentNode; each; each = each.parentNode) {
    ancestors.push(each);
    if (each === root) break;
  }
  return ancestors;
}

function isSameTargets(a: readonly ObservedTarget[], b: readonly ObservedTarget[]): boolean {
  return (
    a.length === b.length &&
    a.every(({ node, options }, index) => {
      return node === b[index]?.node && options === b[index].options;
    })
  );
}
