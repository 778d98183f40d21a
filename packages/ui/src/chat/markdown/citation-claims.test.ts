/*
 * Pins down which sentence a citation is taken to back, as plain text, given some Markdown and an
 * offset inside its link. The large table goes through `claimsOf`, which expands a template and
 * asks for the claim of each link in order of appearance. The other tests need a chosen offset, an
 * option or a single link, so several call `claimAt` directly. The last two use inputs so large
 * that work repeated per link would make them very slow.
 */
import { expect, test } from "vitest";
import { claimAt } from "./citation-claims.ts";

/** The claim of every link, with "@" standing for a destination. */
function claimsOf(template: string) {
  const markdown = template.replaceAll("@", "(a.pdf#page=3&block=clause-5)");
  // The match starts at "[", so its index is an offset that the link covers. A label without "("
  // after it is not asked about.
  return [...markdown.matchAll(/\[[^\]]*\]\(/g)].map(({ index }) => claimAt(markdown, index));
}

const NOTICE = "The notice period is thirty days.";

// Each row pairs a template with one expected claim per link, and `undefined` means no claim: "See
// [1]@." leaves fewer than four words. In the lamps row the empty cell collapses into one border,
// which stays as " | " between digits but becomes a space after "Lamps".
test.each<[string, (string | undefined)[]]>([
  ["The notice period is thirty days [1]@. It starts on signing.", [NOTICE]],
  ["It starts on signing. The **notice period** is `thirty` days.[1]@ Nothing else.", [NOTICE]],
  ["The notice period is thirty days. [Termination]@", [NOTICE]],
  ["The notice period is thirty days [1]@, [2]@ and [3]@.", [NOTICE, NOTICE, NOTICE]],
  ["The notice period is thirty days. [Notice]@; [Term]@ Rent is due.", [NOTICE, NOTICE]],
  ["The notice period is thirty days [Lease]@ · [p. 3]@. Rent is due.", [NOTICE, NOTICE]],
  ["Under [the clause]@ either party may leave.", ["Under the clause either party may leave."]],
  ["It is signed. [The lease]@ runs for two years.", ["The lease runs for two years."]],
  ["See [1]@.", [undefined]],
  ["| Notice period | [30 days]@ |", ["Notice period 30 days"]],
  ["| Lamps | 2 | 450.00 | | [900.00]@ |", ["Lamps 2 | 450.00 | 900.00"]],
  ["“1 | Emma | 9 | | B+ | A |” [1]@", ["“1 | Emma | 9 | | B+ | A |”"]],
  ["| Notice. | The notice period is thirty days [1]@. |", [NOTICE]],
  ["## Terms\nThe notice period\nis thirty days [1]@.", [NOTICE]],
  ["# The notice period [1]@ matters\nand more", ["The notice period matters"]],
  ["These apply\n- The notice period is thirty days [1]@.\n- Rent", [NOTICE]],
  [
    "Rent is due monthly [1]@\nthe deposit is kept [2]@",
    ["Rent is due monthly", "the deposit is kept"],
  ],
  ["Invoice No. 5 is on p. 12 there [1]@.", ["Invoice No. 5 is on p. 12 there."]],
  ["It was sold to Acme Inc. The notice period is thirty days [1]@.", [NOTICE]],
  [
    "It was sold to Acme Inc. [1]@ Rent is due at 9 a.m. [2]@ 900 euros are paid.",
    ["It was sold to Acme Inc.", "Rent is due at 9 a.m."],
  ],
  ["租期为两年。通知期限为三十天，双方均可终止[1]@。", ["通知期限为三十天，双方均可终止。"]],
  ["Die **Mieter*innen** zahlen 900 Euro [1]@.", ["Die Mieter*innen zahlen 900 Euro."]],
  ["The monthly rent is ~~900~~ 950 euros [1]@.", ["The monthly rent is 950 euros."]],
])("the claims of %j", (template, claims) => {
  expect(claimsOf(template)).toEqual(claims);
});

// In the first row the sentence found starts at "Miller", after an abbreviation, so it gets the
// "…". The others start after a real sentence end and stay unmarked.
test.each([
  ["On 5 May **Cllr.** Miller pays the rent [1](a.pdf).", "… Miller pays the rent."],
  ["The house is sold. The tenant pays the rent [1](a.pdf).", "The tenant pays the rent."],
  ["It is sold [1](a.pdf). Keller pays the rent [2](a.pdf).", "Keller pays the rent."],
  ["It costs 9 euros a pupil. Please pay by 7 May [1](a.pdf).", "Please pay by 7 May."],
])("a claim that may lack its start is marked: %j", (markdown, claim) => {
  const offset = markdown.lastIndexOf("[");
  expect(claimAt(markdown, offset, { marksCut: true })).toBe(claim);
});

test("a long sentence is cut to a window around its citation", () => {
  // Each word takes five code units with its space, so the sentence has 1000 and exceeds the limit
  // of 600.
  const words = Array.from({ length: 200 }, (_, index) => `w${String(index).padStart(3, "0")} `);
  const citedAt = (word: number) => claimsOf(words.toSpliced(word, 0, "[1]@").join(""))[0];
  // The anchor is 898, and 450 before it would be 448. The window moves back to 400 so that it
  // still fills 600 units, which is word 80.
  expect(citedAt(180)).toBe(words.slice(80).join("").trim());
  // Here the window would start before the text, so it is held at 0 and ends at 600, after 120
  // words.
  expect(citedAt(20)).toBe(words.slice(0, 120).join("").trim());
});

test("only an offset on an inline link has a claim", () => {
  const markdown = "The notice period is thirty days [1][ref] or [2](a.pdf).";
  const offsets = [undefined, -1, 0, markdown.indexOf("[1]"), markdown.length];
  expect(offsets.map((offset) => claimAt(markdown, offset))).toEqual(offsets.map(() => undefined));
  // Any offset within the link works, including one in its destination.
  expect(claimAt(markdown, markdown.indexOf("a.pdf"))).toBeDefined();
});

test("each of thousands of citations in one paragraph gets its own sentence", () => {
  const sentences = Array.from(
    { length: 5000 },
    (_, index) => `Clause ${index} binds both parties`,
  );
  // All links share one paragraph and one string instance, so the block is read once and then
  // reused for 5000 lookups.
  const claims = claimsOf(sentences.map((sentence) => `${sentence} [1]@.`).join(" "));
  expect(claims).toEqual(sentences.map((sentence) => `${sentence}.`));
});

test("a citation above a million characters of unfinished links gets its sentence", () => {
  // No "<" is ever closed, so each candidate must fail after a short scan. `claimsOf` would ask
  // for a claim at each of the 200,000 openings.
  const markdown = `The notice period is thirty days [1](a.pdf). ${"[a](<".repeat(200_000)}`;
  expect(claimAt(markdown, markdown.indexOf("[1]"))).toBe(NOTICE);
});
