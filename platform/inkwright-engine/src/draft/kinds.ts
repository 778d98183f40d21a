import { isRunningText } from "@kyr/node-kit/prose.ts";
import { isTitle } from "../edits/look.ts";
import { listReaderOf } from "../model/numbering.ts";
import { plainTextOf } from "../model/pieces.ts";
import { headingLevelOf, styleSheetOf } from "../model/styles.ts";
import type { PackageState } from "../package/package.ts";
import type { XmlElement } from "../xml/tree.ts";
import { formOfNumber } from "./continuations.ts";

/** What a block has in common with others that play the same part in a document, such as all its clauses "1.1". */
export function kindOfBlock(state: PackageState, block: XmlElement): string {
  if (block.name !== "w:p") return "table";
  const heading = headingLevelOf(styleSheetOf(state), block);
  if (heading !== null) return `heading ${heading}`;
  const item = listReaderOf(state)(block);
  if (item) return `${item.list.levels[item.level]!.format} ${item.level}`;
  const text = plainTextOf(block);
  if (text.trim() === "") return "";
  const form = formOfNumber(text);
  if (isTitle(state, block)) return `title ${form ?? ""}`;
  if (isInCapitals(text) && !isRunningText(text)) return `capitals ${form ?? ""}`;
  return form ?? (isRunningText(text) ? "text" : "line");
}

/** Whether a text is typed in capitals. A few of them may be an abbreviation. */
export function isInCapitals(text: string): boolean {
  return /\p{Lu}{3}/u.test(text) && !/\p{Ll}/u.test(text);
}
