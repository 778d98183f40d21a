/*
 * Checks that references, links and citations survive when an edit removes their text at one place
 * and writes it again elsewhere in the same paragraph, and that numbers which merely look alike
 * stay plain text. Each case builds a one-paragraph document, changes it through a text view and
 * compares a compact rendering in which fields and links stay visible. The change runs once
 * untracked, then tracked with either decision, so the renderings before and after it settle all
 * three runs.
 */
import { expect, test } from "vitest";
import type { Draft } from "../draft/types.ts";
import { decideAll, edit, markupOf, openFixture, paragraphAt } from "../testing/documents.ts";
import { field, paragraph, run } from "../testing/docx-fixture.ts";

/**
 * The doubled backslash puts the two characters \r into the field code, a switch of REF, and no
 * carriage return.
 */
const reference = (name: string, text: string) => field(`REF ${name} \\r`, text);
const link = (text: string, anchor = "t") =>
  `<w:hyperlink w:anchor="${anchor}">${run(text, '<w:u w:val="single"/>')}</w:hyperlink>`;

/** The text with ⟨field code: text⟩ and [link]. */
async function shown(document: Parameters<typeof markupOf>[0]): Promise<string> {
  // The order matters: the last replacement strips whatever tags are left, so fields and links
  // must have become signs by then. A field with the code "REF a \r" and the text "3" ends up as
  // ⟨a:3⟩, since only the first word of the code behind REF is kept.
  return (await markupOf(document))
    .replace(/<instrText>(?:REF )?(\w+).*?<\/instrText>/g, "$1:")
    .replace(/<fldChar fldCharType="(begin|end)"\/>/g, (_, edge) => (edge === "end" ? "⟩" : "⟨"))
    .replace(/<fldSimple instr="REF (\w+).*?>(.*?)<\/fldSimple>/g, "⟨$1:$2⟩")
    .replace(/<(\/?)hyperlink[^>]*>/g, (_, end) => (end ? "]" : "["))
    .replace(/<[^>]*>/g, "");
}

/** Removes the old text at its place, and writes the new one at another, as an edit of a sentence does. */
function move(removed: string, [before, written]: readonly [string, string]) {
  return (draft: Draft) => {
    const view = paragraphAt(draft, 0).asTextView();
    // Both strings must occur in the text, and the first occurrence counts. The plain text
    // includes what fields show, so ", except under clause 3" is found although its "3" is a
    // field.
    const begin = view.getPlainText().indexOf(removed);
    view.setText("", { begin, end: begin + removed.length });
    // Searched anew, because the removal may have shifted the offsets. An empty range inserts
    // without replacing anything.
    const at = view.getPlainText().indexOf(before);
    view.setText(written, { begin: at, end: at });
  };
}

// Each name completes the sentence of the test's title. An expected number without ⟨ ⟩ matters as
// much as one with them: it must not have become a reference.
test.each([
  {
    name: "a reference",
    old: ["Rent is due, except under clause ", reference("a", "3"), "."],
    change: move(", except under clause 3", ["Rent", "Except under Clause 3, "]),
    expected: "Except under Clause ⟨a:3⟩, Rent is due.",
  },
  {
    name: "a simple field and a link",
    old: [
      "Fly. See clause ",
      `<w:fldSimple w:instr="REF a \\r">${run("2.1")}</w:fldSimple>`,
      " and ",
      link("our terms"),
      ".",
    ],
    change: move(" See clause 2.1 and our terms.", ["Fly", "By our terms (clauses 2.1 to 4): "]),
    expected: "By [our terms] (clauses ⟨a:2.1⟩ to 4): Fly.",
  },
  {
    name: "a citation that a reference manager looks after",
    old: ["Pumps pay ", field('ADDIN CITE {"id":1}', "(Okafor et al., 2024)"), "."],
    change: move(" (Okafor et al., 2024)", ["Pumps", "As is known (Okafor et al., 2024), "]),
    expected: "As is known ⟨ADDIN:(Okafor et al., 2024)⟩, Pumps pay.",
  },
  {
    name: "of two that read alike, each by the word in front of it",
    old: ["Pay. See clause ", reference("a", "3"), ", annex ", reference("b", "3"), "."],
    change: move(" See clause 3, annex 3.", ["Pay", "By annex 3 and clause 3, in 3 days: "]),
    expected: "By annex ⟨b:3⟩ and clause ⟨a:3⟩, in 3 days: Pay.",
  },
  {
    name: "a link in whose place other words come",
    old: ["Rent from ", link("Island Cars", "i"), " or ", link("Two Wheels", "t"), "."],
    change: (draft: Draft) => {
      const view = paragraphAt(draft, 0).asTextView();
      // The later range goes first, so that the offsets 0 to 9 of "Rent from" still hold for the
      // next call.
      view.setText("a car", { begin: 25, end: 35 });
      view.setText("Two Wheels", { begin: 0, end: 9 });
    },
    expected: "[Two Wheels] [Island Cars] or a car.",
  },
  {
    name: "the references of a list that is put in order",
    old: ["See clauses ", reference("b", "5"), " and ", reference("a", "3"), "."],
    change: (draft: Draft) => {
      const view = paragraphAt(draft, 0).asTextView();
      // Afterwards "3" follows "clauses" where it used to follow "and", and "5" the reverse. Only
      // the word in front of the whole list, "clauses" for both, can still tell that they are the
      // same references.
      view.setText("5", { begin: 18, end: 19 });
      view.setText("3", { begin: 12, end: 13 });
    },
    expected: "See clauses ⟨a:3⟩ and ⟨b:5⟩.",
  },
  {
    name: "no amount, no part of another number, and none of two that can't be told apart",
    old: [
      "Pay. Clause ",
      reference("a", "3"),
      ", item ",
      reference("b", "4"),
      ", item ",
      reference("c", "4"),
      ".",
    ],
    change: move(" Clause 3, item 4, item 4.", [
      "Pay",
      "Within 3 days, by clause 3.1 and item 4: ",
    ]),
    expected: "Within 3 days, by clause 3.1 and item 4: Pay.",
  },
  {
    name: "no number that counts something behind the same word",
    old: ["Pay. Look in ", reference("a", "3"), " or under ", reference("b", "5"), "."],
    change: move(" Look in 3 or under 5.", [
      "Pay",
      "In 3 (three) days, if under 5 %, in 3, 4 or 5 steps: ",
    ]),
    expected: "In 3 (three) days, if under 5 %, in 3, 4 or 5 steps: Pay.",
  },
  {
    name: "a number with other words behind it, if the one in front says what it is",
    old: ["Pay. Clauses ", reference("a", "3"), " and ", reference("b", "5"), " say when."],
    change: move(" Clauses 3 and 5 say when.", ["Pay", "If clauses 3 and 5 apply: "]),
    expected: "If clauses ⟨a:3⟩ and ⟨b:5⟩ apply: Pay.",
  },
])("what an edit moves stays what it was: $name", async ({ old, change, expected }) => {
  const untracked = await openFixture(paragraph(old));
  // Taken before the edit, which changes the document in place. It is also what rejecting has to
  // restore.
  const before = await shown(untracked);
  await edit(untracked, change);
  expect(await shown(untracked)).toBe(expected);
  for (const decision of ["accept", "reject"] as const) {
    // Opened afresh for each decision, as the edit and the decision both alter the document.
    const document = await openFixture(paragraph(old));
    await edit(document, change, "Ada");
    await decideAll(document, decision);
    expect(await shown(document)).toBe(decision === "accept" ? expected : before);
  }
});
