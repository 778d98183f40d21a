import { fromMarkdown } from "mdast-util-from-markdown";
import { gfmFromMarkdown } from "mdast-util-gfm";
import { gfm } from "micromark-extension-gfm";
import type { Extension } from "micromark-util-types";
import { expect, test } from "vitest";
import { JOINED_TEXT } from "./markdown-joined-text.ts";

function parse(markdown: string, ...more: Extension[]) {
  return fromMarkdown(markdown, {
    extensions: [gfm(), ...more],
    mdastExtensions: [gfmFromMarkdown()],
  });
}

test.each([
  "Who has signed [the **new** lease](a.pdf#page=1)? Both! See ![it](b.png).",
  "Write to anna_b@example.com, www.example.com or https://example.com/_a_ now",
  "Stray ] and [ and < and & and \\ marks, &amp; a snake_case ~~word~~",
  "A hard break  \nand a soft one \n\tafter a tab",
  "- [x] done[^note]\n\n[^note]: with `code` 😀",
  "| a b | c |\n|-|-|\n| one *two* | [ref] |\n\n[ref]: a.pdf",
])("the tree and its positions stay the same: %j", (markdown) => {
  expect(parse(markdown, JOINED_TEXT)).toEqual(parse(markdown));
});
