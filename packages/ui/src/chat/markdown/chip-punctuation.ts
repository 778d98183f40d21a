/*
 * Rewrites a hast tree in place, so that a link drawn as a chip shares an unbreakable span with
 * the punctuation right after it. Other elements are searched recursively.
 */
import { isExternalFileLinkTarget } from "@kyr/desktop-protocol/external-links.ts";
import type { Element, Parents } from "hast";
import { citedPlaceOf } from "./cited-place.ts";
import { isNonlocalExternalFileTarget } from "./file-links.ts";

const CHIP_TRAILING_PUNCTUATION = /^[,.;:!?)\]}'’”…"]+/;

/** Keeps each mark or chip on one line with the punctuation after it, which could otherwise wrap alone. */
export function glueChipPunctuation(parent: Parents): void {
  const { children } = parent;
  // Swapping a child for its span keeps the array's length, so the indexes stay valid during the
  // loop.
  for (const [index, child] of children.entries()) {
    if (child.type !== "element") continue;
    const { href } = child.properties;
    if (child.tagName !== "a" || typeof href !== "string") {
      glueChipPunctuation(child);
      continue;
    }
    const next = children[index + 1];
    if (next?.type !== "text") continue;
    const punctuation = CHIP_TRAILING_PUNCTUATION.exec(next.value)?.[0];
    if (!punctuation || !drawsAsChip(href)) continue;
    // "), and" leaves " and" here, while ")," moves into the span. A text that was all punctuation
    // stays as an empty node.
    next.value = next.value.slice(punctuation.length);
    children[index] = unbreakable(child, punctuation);
  }
}

function unbreakable(link: Element, punctuation: string): Element {
  return {
    type: "element",
    tagName: "span",
    properties: { className: ["whitespace-nowrap"] },
    children: [link, { type: "text", value: punctuation }],
  };
}

function drawsAsChip(href: string): boolean {
  if (citedPlaceOf(href)) return true;
  return isExternalFileLinkTarget(href) && !isNonlocalExternalFileTarget(href);
}
