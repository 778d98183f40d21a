import { isRunningText } from "@kyr/node-kit/prose.ts";
import { typedNumberIn } from "@kyr/node-kit/typed-numbers.ts";
import { isTitle } from "../edits/look.ts";
import { valueIn } from "../model/layers.ts";
import { type Look, paragraphLayers } from "../model/look.ts";
import { plainTextOf } from "../model/pieces.ts";
import { headingLevelOf } from "../model/styles.ts";
import { cached, type XmlElement } from "../xml/tree.ts";

/**
 * What a block has in common with others that play the same part in a document, such as all its clauses "1.1"; "" for
 * an empty paragraph.
 */
export function kindOfBlock(look: Look, block: XmlElement): string {
  return kindsIn(look)(block);
}

/** Cached, because each new paragraph is compared with all others. */
const kindsIn = cached((look: Look) => cached((block: XmlElement) => readKind(look, block)));

function readKind(look: Look, block: XmlElement): string {
  if (block.name !== "w:p") return "table";
  const heading = headingLevelOf(look.styles, block);
  if (heading !== null) return `heading ${heading}`;
  const item = look.itemOf(block);
  if (item) return `${item.list.levels[item.level]!.format} ${item.level}`;
  const text = plainTextOf(block);
  if (text.trim() === "") return "";
  const number = typedNumberIn(text);
  const form = number?.form ?? "";
  if (isTitle(look, block)) return `title ${form}`;
  if (isInCapitals(text) && !isRunningText(text)) return `capitals ${form}`;
  // Neither the "12" of "12 High Street" nor the "3" of "Flat 3" numbers a clause.
  const isOfAddress = /^\d+$/.test(number?.written ?? "") || /^\s*\p{L}+\.?\s\d+\s*$/u.test(text);
  if ((number && !isOfAddress) || isRunningText(text)) return form || "text";
  // A date at the right is no line of the address at the left.
  return /^(?:right|end)$/.test(valueIn(paragraphLayers(look, block), "w:jc") ?? "")
    ? "line at the end"
    : "line";
}

/** Whether a text is typed in capitals. A few of them may be an abbreviation. */
export function isInCapitals(text: string): boolean {
  return /\p{Lu}{3}/u.test(text) && !/\p{Ll}/u.test(text);
}
