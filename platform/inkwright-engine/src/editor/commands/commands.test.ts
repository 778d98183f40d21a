import { expect, test } from "vitest";
import { storeOf } from "../../document/document.ts";
import { addComment } from "../../edits/comments.ts";
import { plainTextOf } from "../../model/pieces.ts";
import { allParagraphsOf } from "../../model/stories.ts";
import { decideAll, markupOf, open } from "../../testing/documents.ts";
import {
  docxOf,
  guided,
  note,
  noteReference,
  paragraph,
  table,
} from "../../testing/docx-fixture.ts";
import { setUpPage } from "./pages.ts";
import { caretAt, selectedText } from "./selection.ts";
import { Session } from "./session.ts";
import { removeRow } from "./tables.ts";

/** A session on a file. `at` is a place in the paragraph that has these words. */
async function sessionOn(bytes: Uint8Array) {
  const document = await open(bytes);
  const session = new Session(storeOf(document));
  const at = (words: string, offset: number) => ({
    key: allParagraphsOf(session.snapshot.state).find((each) => plainTextOf(each).includes(words))!
      .key,
    offset,
  });
  return { document, session, at };
}

test.each([
  ["the body", "body", "mid"],
  ["an earlier note", "first", "mid"],
  ["a later note", "last", "dle"],
])("a selection from a note into %s has the part on that side", async (_, words, selected) => {
  const { session, at } = await sessionOn(
    docxOf(paragraph(["body", noteReference(4), noteReference(3), noteReference(2)]), {
      footnotes: note(2, "last") + note(3, "middle") + note(4, "first"),
    }),
  );
  session.select({ anchor: at("middle", 3), head: at(words, 1) });
  expect(selectedText(session.snapshot)).toBe(selected);
});

test.each([
  ["edit", "Party"],
  ["review", "Party"],
  ["edit", "Street"],
] as const)("in %s mode, deleting the row of %s keeps two merges apart", async (mode, words) => {
  const merged = (kind: string, text = "") =>
    `<w:tcPr><w:vMerge w:val="${kind}"/></w:tcPr>${paragraph(text)}`;
  const rows = [
    [merged("restart", "Seller"), "Name"],
    [merged("continue"), "Seat"],
    [merged("restart", "Buyer"), "Party"],
    [merged("continue"), "Street"],
    [merged("continue"), "Town"],
  ];
  const { document, session, at } = await sessionOn(docxOf([table(rows), paragraph("end")]));
  session.setMode(mode);
  session.select(caretAt(at(words, 0).key, 0));
  session.run(removeRow);
  await decideAll(document, "accept");
  expect((await markupOf(document)).match(/restart|continue/g)).toEqual([
    "restart",
    "continue",
    "restart",
    "continue",
  ]);
});

test("a comment on a part of a word with a phonetic guide takes in the whole word", async () => {
  const { document, session, at } = await sessionOn(
    docxOf(paragraph(guided("契約書", "けいやくしょ"))),
  );
  const content = { author: "Pat", text: "Why?" };
  session.change(
    (state, editing) => addComment(state, at("契", 1), at("契", 2), content, editing).state,
  );
  expect(await markupOf(document)).toMatch(/RangeStart.*けいやくしょ.*契約書.*RangeEnd/);
});

test("new margins leave the room for binding", async () => {
  const { document, session } = await sessionOn(
    docxOf([paragraph("a"), '<w:sectPr><w:pgMar w:gutter="567"/></w:sectPr>']),
  );
  session.run(setUpPage({ left: 720 }));
  expect(await markupOf(document)).toMatch(/gutter="567".* left="720"/);
});
