import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { beforeEach, describe, expect, test, vi } from "vitest";
import {
  findCodeRanges,
  linkedDocuments,
  missingDocuments,
  validateDocumentLinks,
} from "./citation-link-validator.ts";

const root = temporaryFolder();
// Exists on disk yet counts as missing, because the look-up accepts only regular files.
mkdirSync(join(root, "folder"));
writeFileSync(join(root, "contract.pdf"), "");
writeFileSync(join(root, "a (1).pdf"), "");

/**
 * Both steps need the same text and root: a path that was never looked up isn't in the missing
 * set, so its link would be kept.
 */
async function validated(text: string) {
  return validateDocumentLinks(text, root, await missingDocuments(linkedDocuments(text, root)));
}

beforeEach(() => {
  vi.spyOn(console, "warn").mockReturnValue();
});

describe("takes the link from a document that can't be found", () => {
  test.each([
    ["missing.pdf#page=2", `no document at ${root}/missing.pdf`],
    ["folder", `no document at ${root}/folder`],
    ["contract.pdf/x", `no document at ${root}/contract.pdf/x`],
    ["%00", `no document at ${root}/\0`],
    ["../elsewhere.pdf", "resolved path escapes workspace root: ../elsewhere.pdf"],
    ["/etc/passwd", "resolved path escapes workspace root: /etc/passwd"],
    ["[]", "link payload named no document"],
    ["[{", "failed to parse: parseDocumentLink: malformed JSON payload in document://[{"],
  ])("%j", async (place, reason) => {
    const href = `document://${place}`;
    // The replaced span begins at "[", so the "!" of an image stays in front of its label.
    expect(await validated(`See [the clause](${href}), ![it](${href}).`)).toEqual({
      text: "See the clause, !it.",
      stripped: [
        { label: "the clause", href, reason },
        { label: "it", href, reason },
      ],
      degraded: [],
    });
    expect(console.warn).toHaveBeenCalledWith(
      `[citation-link-validator] stripped unresolvable document link (${reason}): ${href}`,
    );
  });
});

test.each([
  ["report.pdf#page=3&block=", "report.pdf#page=3"],
  ["report.pdf#page=3&block=b7&lines=1-2", "report.pdf#page=3"],
  ["my%20report.pdf#page=03", "my%20report.pdf#page=3"],
  ["report.pdf#page=0", "report.pdf"],
  ["report.pdf#lines=4-9", "report.pdf"],
  ["report.pdf#block=b7", "report.pdf"],
  ["<my report.pdf#page=03>", "<my report.pdf#page=3>"],
])("turns the incomplete citation %s into %s", async (href, to) => {
  // As a replacement string, "$&" would expand to the matched text; here it has to survive
  // unchanged.
  const { text, degraded } = await validated(`a [$& p](${href}) b`);
  expect(text).toBe(`a [$& p](${to}) b`);
  expect(degraded).toHaveLength(1);
});

test.each([
  "[p](report.pdf#page=3)",
  "[p](report.pdf)",
  "[p](report.pdf#page=3&block=b7)",
  "[p](<my report.pdf#page=3&lines=4-9>)",
  "[p](https://example.com/#page=03)",
  "[p](#page=0)",
  "[p](document://contract.pdf#page=2)",
  "[p](document://a (1).pdf)",
  "[p] (report.pdf#page=0)",
  "[p](report.pdf#page=0",
  "no link ](",
  "`[p](document://gone.pdf)`",
  "``[p](document://gone.pdf)``",
  "```md\n[p](document://gone.pdf)\n```",
  "  ~~~~\n~~~\n[p](document://gone.pdf)\n  ~~~~ \nmore",
])("leaves %j as it is", async (text) => {
  expect(await validated(text)).toEqual({ text, stripped: [], degraded: [] });
});

test("mends several links in one text, each once", async () => {
  // The third link's label begins at the outer "[", so "[c" is left. The three backticks find no
  // partner, so the link after them is still mended.
  const text =
    "[a](x.pdf#page=0) `[b](x.pdf#page=0)` [[c](document://gone) ``` [d](x.pdf#page=02) [e";
  expect((await validated(text)).text).toBe(
    "[a](x.pdf) `[b](x.pdf#page=0)` [c ``` [d](x.pdf#page=2) [e",
  );
});

// In "``c`d``" the single backtick pairs with the second of the two before it, giving "`c`", and
// is then used up. Blocks are blanked before inline code is sought, so in the last case one piece
// spans a whole block.
test.each([
  ["```\na\n```\nb `c` d", ["```\na\n```", "`c`"]],
  ["````\n```\n````", ["````\n```\n````"]],
  ["~~~\nnever closed `a`", ["`a`"]],
  ["  ```\na\n```\nb", ["```\na\n```"]],
  ["`a\nb` ``c`d``", ["`a\nb`", "`c`"]],
  ["a `\n```\nb`\n```\n` `c`", ["`\n```\nb`\n```\n`", "```\nb`\n```", "`c`"]],
])("finds the code in %j", (text, expected) => {
  expect(findCodeRanges(text).map(({ start, end }) => text.slice(start, end))).toEqual(expected);
});

test.each(["```a\n", "[a](", "`", "[a](b("])(
  "a model that goes astray and writes a million characters of %j holds up nothing",
  async (piece) => {
    const text = piece.repeat(1_000_000 / piece.length);
    // The leading "[](" gets past the early return for texts without "](", so the scan really
    // runs.
    expect((await validated(`[](${text}`)).text).toBe(`[](${text}`);
  },
);
