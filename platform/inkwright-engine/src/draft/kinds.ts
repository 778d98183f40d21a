import { isRunningText } from "@kyr/node-kit/prose.ts";
import { isTitle } from "../edits/look.ts";
import { valueIn } from "../model/layers.ts";
import { type Look, lookOf, paragraphLayers } from "../model/look.ts";
import { plainTextOf } from "../model/pieces.ts";
import { headingLevelOf } from "../model/styles.ts";
import type { PackageState } from "../package/package.ts";
import { cached, type XmlElement } from "../xml/tree.ts";
import { formOfNumber } from "./continuations.ts";

/** What a block has in common with others that play the same part in a document, such as all its clauses "1.1". */
export function kindOfBlock(state: PackageState, block: XmlElement): string {
  return kindReaderOf(lookOf(state))(block);
}

/** Cached, because each new paragraph is compared with all others. */
const kindReaderOf = cached((look: Look) => cached((block: XmlElement) => readKind(look, block)));

function readKind(look: Look, block: XmlElement): string {
  if (block.name !== "w:p") return "table";
  const heading = headingLevelOf(look.styles, block);
  if (heading !== null) return `heading ${heading}`;
  const item = look.itemOf(block);
  if (item) return `${item.list.levels[item.level]!.format} ${item.level}`;
  const text = plainTextOf(block);
  if (text.trim() === "") return "";
  const form = formOfNumber(text);
  if (isTitle(look, block)) return `title ${form ?? ""}`;
  if (isInCapitals(text) && !isRunningText(text)) return `capitals ${form ?? ""}`;
  // Neither the "12" of "12 High Street" nor the "3" of "Flat 3" numbers a clause.
  const isOfAddress = form === "1" || /^\s*\p{L}+\.?\s\d+\s*$/u.test(text);
  if ((form && !isOfAddress) || isRunningText(text)) return form ?? "text";
  // A date at the right is no line of the address at the left.
  return /^(?:right|end)$/.test(valueIn(paragraphLayers(look, block), "w:jc") ?? "")
    ? "line at the end"
    : "line";
}

/** Whether a text is typed in capitals. A few of them may be an abbreviation. */
export function isInCapitals(text: string): boolean {
  return /\p{Lu}{3}/u.test(text) && !/\p{Ll}/u.test(text);
}
