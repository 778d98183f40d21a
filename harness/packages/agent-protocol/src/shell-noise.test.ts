/*
 * Feeds text to the filter in differently cut chunks and compares the joined output, so the cuts
 * must not show in the result. The prefix check behind the holding back is tested on its own at
 * the end.
 */
import { expect, test } from "vitest";
import { couldBecome, NOTICES, shellNoiseFilter } from "./shell-noise.ts";

const [SIGNING] = NOTICES;
const SIGNING_LINE =
  "[71234/1226.101112:ERROR:platform/shell/common/mac/codesign_util.cc:109] SecCodeCheckValidity";
const TRUST_LINE = "ERROR: failed to copy trust settings of system certificate-25262";

function filtered(chunks: (string | Uint8Array)[]): string {
  const pieces: (string | Uint8Array)[] = [];
  const filter = shellNoiseFilter((piece) => pieces.push(piece));
  for (const chunk of chunks) filter.output(chunk);
  // Without this, a held beginning such as `[12/` would be missing from the result.
  filter.flush();
  return pieces.map((piece) => Buffer.from(piece as string).toString()).join("");
}

test.each([
  [`a\n${SIGNING_LINE}\nb\n${TRUST_LINE}\nc`, "a\nb\nc"],
  ["ERROR: failed to copy the file\nb", "ERROR: failed to copy the file\nb"],
  [`x ${TRUST_LINE}\n`, `x ${TRUST_LINE}\n`],
  ["[12/", "[12/"],
  [`[${"1".repeat(200)}/1.1:ERROR`, `[${"1".repeat(200)}/1.1:ERROR`],
])("makes %j into %j, however it is cut", (input, output) => {
  expect(filtered([input])).toBe(output);
  expect(filtered([...input])).toBe(output);
  for (let cut = 1; cut < input.length; cut += 7) {
    expect(filtered([input.slice(0, cut), input.slice(cut)])).toBe(output);
  }
});

test("raw bytes pass unfiltered, behind what was held back", () => {
  // The raw chunk pushes out the held `[12` and ends in a line feed, so the trust line after it
  // counts as a line start and is dropped.
  expect(filtered(["[12", Buffer.from("/3\n"), `${TRUST_LINE}\n`, "end"])).toBe("[12/3\nend");
});

// The 72 characters end at the closing bracket, one space short of the full notice. The whole line
// runs past the last token, so it is no longer a mere beginning.
test.each([
  ["", true],
  ["[12/", true],
  ["[/", false],
  [SIGNING_LINE.slice(0, 72), true],
  [SIGNING_LINE, false],
])("whether %j could become a signing error: %s", (text, could) => {
  expect(couldBecome(SIGNING!, text)).toBe(could);
});
