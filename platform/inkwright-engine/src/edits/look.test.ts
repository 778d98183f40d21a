/*
 * Checks which style, alignment, font, numbering and text direction a newly added paragraph
 * borrows from its surroundings. Each test opens a small fixture, adds a paragraph reading "New"
 * in a draft edit and searches the resulting markup. The first table of cases shares one body, and
 * its block indices depend on the order of that body.
 */
import { expect, test } from "vitest";
import type { Container } from "../draft/types.ts";
import { edit, markupOf, openFixture } from "../testing/documents.ts";
import { NUMBERING, paragraph, run, table } from "../testing/docx-fixture.ts";

const SENTENCE = "The supplier shall deliver the goods within thirty days of each order.";
const ARIAL = '<w:rFonts w:ascii="Arial"/>';
const SMALL = '<w:sz w:val="16"/>';
const styled = (id: string) => `<w:pStyle w:val="${id}"/>`;
const level = (at: number) => `<w:numPr><w:ilvl w:val="${at}"/><w:numId w:val="1"/></w:numPr>`;

/**
 * Block 1 has the same sentence as block 0 but is centred, so a paragraph added at 2 passes over
 * it. In block 0 the longer Arial run decides the font, not the bold one.
 */
const BODY = [
  paragraph(
    [run("Term ", "<w:b/>"), run(SENTENCE, ARIAL)],
    `${styled("Body")}<w:jc w:val="both"/>`,
  ),
  paragraph(run(SENTENCE, '<w:sz w:val="40"/>'), '<w:jc w:val="center"/>'),
  paragraph(run("A subclause", SMALL), styled("Sub") + level(1)),
  paragraph("A clause", styled("Clause") + level(0)),
  table([[paragraph(run("9", SMALL), '<w:jc w:val="right"/>')]]),
  paragraph(),
];

/**
 * Ties level 0 to the style Clause, so that an item joining at another level has a style that it
 * must not inherit.
 */
const PARTS = {
  numbering: NUMBERING.replace(/<w:lvl w:ilvl="0">/, `$&${styled("Clause")}`),
};

const write = (container: Container, at: number) => {
  const added = container.addParagraph(at);
  added.asTextView().setText("New");
  return added;
};

/**
 * The new paragraph goes between the clause at 3 and the table, which moves to 5, and then joins
 * the clause's list.
 */
const item = (depth: number) => (body: Container) => {
  write(body, 4);
  body.applyParagraphListFrom(3, { index: 4, count: 1 }, { level: depth });
};

test.each<[string, (body: Container) => unknown, string[]]>([
  ["the nearest running text", (body) => write(body, 2), ["Body", "both", "Arial"]],
  [
    "its style alone, once it has one",
    (body) => write(body, 2).setParagraphProperties({ styleId: "Heading 1" }),
    ["Heading1"],
  ],
  ["the nearest item of its level", item(1), ["Sub", "1", "1", "16"]],
  ["no other level's style", item(2), ["2", "1"]],
  [
    "its cell",
    (body) => {
      const block = body.blocklevels()[4]!;
      if (block.type === "table") write(block.rows()[0]!.cells()[0]!, 1);
    },
    ["right", "16"],
  ],
])("a new paragraph takes the look of %s", async (_, change, values) => {
  const document = await openFixture(BODY, PARTS);
  await edit(document, (draft) => void change(draft.body().content()), "Bob");
  const markup = await markupOf(document);
  const added = markup.split("<p>").find((each) => each.includes(">New<"))!;
  // The paragraph mark can repeat the font of the run, which would put the same values in the list
  // twice.
  const withoutMark = added.replace(/<rPr>(?:(?!<rPr>).)*<\/rPr><\/pPr>/, "");
  expect(withoutMark.match(/(?<=(val|ascii)=")\w+/g)).toEqual(values);
  expect(markup).not.toContain("PrChange");
});

test.each([
  ["It is due in May.", "Body"],
  ["Harrow Estates Limited", undefined],
])("a new paragraph beside %j takes the style %s", async (text, taken) => {
  const document = await openFixture(paragraph(text, styled("Body")));
  await edit(document, (draft) => void write(draft.body().content(), 1));
  const added = (await markupOf(document)).split("<p>").at(-1)!;
  expect(/(?<=pStyle val=")\w+/.exec(added)?.[0]).toBe(taken);
});

test("a new paragraph without a number isn't set out like a numbered one", async () => {
  const hanging = '<w:ind w:left="700" w:hanging="700"/>';
  // The second paragraph is nearer to position 2, but its typed number and tab rule it out as long
  // as an unlabelled one is in reach.
  const document = await openFixture([
    paragraph("The parties agree.", styled("Body")),
    paragraph("1.1\tThe rent is due in May.", hanging),
  ]);
  await edit(document, (draft) => void write(draft.body().content(), 2));
  const added = (await markupOf(document)).split("<p>").at(-1)!;
  expect(added).toContain("Body");
  expect(added).not.toContain("hanging");
});

test("paragraphs added to a Hebrew text run from right to left, headings and clauses too", async () => {
  const hebrew = (properties = "") =>
    paragraph(
      run("הספק יספק את הסחורה בתוך שלושים יום ממועד כל הזמנה שתישלח אליו.", "<w:rtl/>"),
      `${properties}<w:bidi/>`,
    );
  const document = await openFixture([hebrew(), hebrew(level(0))], PARTS);
  await edit(document, (draft) => {
    const body = draft.body().content();
    write(body, 1);
    write(body, 1).setParagraphProperties({ styleId: "Heading 1" });
    // Two paragraphs have gone in at 1 by now, so the numbered Hebrew one stands at 3.
    write(body, 4);
    body.applyParagraphListFrom(3, { index: 4, count: 1 });
  });
  const added = (await markupOf(document)).split("<p>").filter((each) => each.includes(">New<"));
  // One match is the paragraph's bidi, the other an rtl that comes first in a run's properties.
  // That of a paragraph mark follows no run tag and isn't counted.
  expect(added.map((each) => each.match(/<(bidi|r><rPr><rtl)\/>/g)?.length)).toEqual([2, 2, 2]);
});
