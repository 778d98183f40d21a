/*
 * Moves, copies and removes clauses in a session that tracks changes, then checks which numbers
 * the references show. `reviewerOf` acts as the editor and finds paragraphs by what they read at
 * that moment, so a later step has to name a clause with the number that earlier steps have given
 * it. Until a decision, a reference that follows a clause reads as its deleted and its inserted
 * number in a row: "See 24" is a struck 2 and a new 4. Decisions come from the engine itself or
 * from `decidedElsewhere`, which edits the exported markup, and many tests compare both outcomes.
 */
import { expect, test } from "vitest";
import { type InkwrightDocument, storeOf } from "../document/document.ts";
import { type Clip, clipOf } from "../editor/commands/clips.ts";
import { cutSelection } from "../editor/commands/deleting.ts";
import { pasteClip } from "../editor/commands/pasting.ts";
import { caretAt } from "../editor/commands/selection.ts";
import { Session } from "../editor/commands/session.ts";
import { plainTextOf } from "../model/pieces.ts";
import { allParagraphsOf } from "../model/stories.ts";
import {
  changesOf,
  decideAll,
  edit,
  markupOf,
  open,
  openFixture,
  reopened,
  textsOf,
} from "../testing/documents.ts";
import {
  field,
  listItem,
  NUMBERING,
  note,
  noteReference,
  paragraph,
  partsOf,
  run,
  zipOf,
} from "../testing/docx-fixture.ts";

/**
 * The id also makes the name, so `REF _Ref2` leads to what `marked(2, …)` encloses. The contract
 * spells that name as `"_ref2"` in quotes and inside a simple field too, so that case, quotes and
 * the kind of field must not matter.
 */
const marked = (id: number, content: string) =>
  `<w:bookmarkStart w:id="${id}" w:name="_Ref${id}"/>${content}<w:bookmarkEnd w:id="${id}"/>`;
/**
 * Both have to equal what the paragraphs of the contract read with their computed numbers, since
 * paragraphs are looked up by their exact text.
 */
const DEPOSIT = "Deposit, subject to clause 2";
const CAPTION = "Table 1: Rents by year";

/** Clauses 1 to 4, a caption, an empty line, and references to clause 2, clause 4 and the caption. */
const CONTRACT = [
  listItem(marked(1, run("Rent"))),
  listItem(marked(2, run("Deposit, subject to clause ") + field("REF _Ref2 \\r", "2"))),
  listItem(marked(3, run("Costs"))),
  listItem(marked(4, run("Term"))),
  paragraph([marked(5, run("Table ") + field("SEQ Table", "1")), ": Rents by year"]),
  listItem(""),
  paragraph([
    "See ",
    field(' REF "_ref2" \\r \\h ', "2"),
    " and ",
    `<w:fldSimple w:instr="REF _Ref2 \\r">${run("2")}</w:fldSimple>`,
    ", ",
    field("REF _Ref4 \\r", "4"),
    ", ",
    field("REF _Ref5 \\h", "Table 1"),
    noteReference(2),
  ]),
  paragraph("End"),
];
/**
 * The field goes in front of the end of the note's paragraph, so clause 2 is also referred to from
 * outside the body.
 */
const PARTS = {
  numbering: NUMBERING,
  footnotes: note(2, "See also ").replace("</w:p>", `${field("REF _Ref2 \\r", "2")}</w:p>`),
};

/** Accepts or rejects all changes as other programs do, which remove a bookmark together with its text. */
async function decidedElsewhere(document: InkwrightDocument, decision: "accept" | "reject") {
  const files = partsOf(await document.export({ format: "docx" }));
  // Accepting drops what is deleted and unwraps what is inserted; rejecting does the reverse.
  const [gone, kept] = decision === "accept" ? ["del", "ins"] : ["ins", "del"];
  // The notes are decided as well, because one of them refers to the clause that moves.
  for (const name of ["word/document.xml", "word/footnotes.xml"]) {
    // Paragraphs whose own mark is gone are removed whole, with the bookmarks in them; the
    // lookahead keeps a match from running over into the next paragraph. Then go the wrapped runs,
    // where `[^/]>` passes over marks that close themselves. `\b` matters when the kept tags are
    // stripped: without it, `w:ins` would also hit `w:instrText`, and `w:del` would hit
    // `w:delText`. The last two replacements turn restored text and field codes into ordinary
    // ones, which matters after a rejection.
    files[name] = files[name]!.replace(
      new RegExp(`<w:p>(?:(?!</w:p>).)*<w:${gone} [^>]*/></w:rPr></w:pPr>.*?</w:p>`, "g"),
      "",
    )
      .replace(new RegExp(`<w:${gone} [^>]*[^/]>.*?</w:${gone}>`, "g"), "")
      .replace(new RegExp(`</?w:${kept}\\b[^>]*>`, "g"), "")
      .replaceAll("w:delInstrText", "w:instrText")
      .replaceAll("w:delText", "w:t");
  }
  return open(zipOf(files));
}

/** What somebody does who tracks their changes. A text names the last paragraph that reads so. */
function reviewerOf(document: InkwrightDocument) {
  const session = new Session(storeOf(document));
  session.setMode("review");
  // The last match counts because struck text still reads as before: a moved clause is found
  // twice, at its old and its new place. A text that no paragraph has makes this throw.
  const placeOf = (text: string) =>
    caretAt(
      allParagraphsOf(session.snapshot.state).findLast((each) => plainTextOf(each) === text)!.key,
      0,
    );
  return {
    document,
    session,
    /** Without `to`, the paragraph is left empty. */
    cut(from: string, to?: string) {
      const { anchor } = placeOf(from);
      // Up to the start of `to`, the selection includes the end of the paragraph, so the whole
      // clause goes. Without `to` it ends behind the last character, and the emptied paragraph
      // keeps its number.
      session.select({ anchor, head: to ? placeOf(to).head : { ...anchor, offset: from.length } });
      // The clip is taken first, while the selection still covers the text that is cut next.
      const clip = clipOf(session.snapshot)!;
      session.run(cutSelection);
      return clip;
    },
    paste(clip: Clip, before: string) {
      session.select(placeOf(before));
      session.run(pasteClip(clip));
    },
    write(text: string, before: string) {
      session.select(placeOf(before));
      session.type(text);
      // The break pushes `before` into a paragraph of its own again; otherwise the new text would
      // be the beginning of that one.
      session.breakParagraph();
    },
  };
}

type Reviewer = ReturnType<typeof reviewerOf>;

/**
 * Rent 1, struck Deposit 2, Costs 3, new Deposit 4, Term 5 while the move is undecided. Accepted,
 * the deposit clause is 3 and Term stays 4.
 */
const moveDeposit = ({ cut, paste }: Reviewer) => paste(cut(DEPOSIT, "Costs"), "Term");
/**
 * The clause refers to itself, so its own text changes with its number: at place 4 it reads
 * "subject to clause 4".
 */
const deposit = (number: number) => DEPOSIT.replace("2", `${number}`);

/** What the text and the notes say, and the names of the bookmarks. */
async function contentOf(document: InkwrightDocument) {
  const renewed = await reopened(document);
  const texts = allParagraphsOf(storeOf(renewed).state).map(plainTextOf);
  // Reading the names from the markup shows bookmarks that the texts don't, such as one left over
  // at a place that was rejected.
  return { texts, marks: (await markupOf(renewed)).match(/(?<=name=")\w+/g) };
}

// The last entry is what the paragraph of references reads after acceptance. After a rejection the
// document has to equal the untouched contract.
test.each<[string, (reviewer: Reviewer) => unknown, string]>([
  ["moved", moveDeposit, "See 3 and 3, 4, Table 1"],
  [
    "moved again",
    (reviewer) => {
      moveDeposit(reviewer);
      // The clause pasted before Term counts as 4 as long as the struck one above it still has its
      // number, hence `deposit(4)`.
      reviewer.paste(reviewer.cut(deposit(4), "Term"), "Rent");
    },
    "See 1 and 1, 4, Table 1",
  ],
  [
    "pasted at two places",
    ({ cut, paste }) => {
      const clip = cut(DEPOSIT, "Costs");
      paste(clip, "Term");
      // Accepted, the order is Deposit, Rent, Costs, Deposit, Term. The expected 4 means that
      // references stay with the copy that was pasted first.
      paste(clip, "Rent");
    },
    "See 4 and 4, 5, Table 1",
  ],
  [
    "copied, and then removed at its old place",
    ({ cut, paste, session }) => {
      const clip = cut(DEPOSIT, "Costs");
      session.travel("undo");
      paste(clip, "Rent");
      // Undoing the cut brings the clause back, and the copy above Rent moves it down from 2 to 3,
      // so it is found as `deposit(3)`.
      cut(deposit(3), "Costs");
    },
    "See 1 and 1, 4, Table 1",
  ],
  [
    "moved to an empty line",
    ({ cut, paste }) => paste(cut(DEPOSIT), ""),
    "See 5 and 5, 4, Table 1",
  ],
  [
    "moved by the agent",
    ({ document }) =>
      edit(
        document,
        (draft) => {
          const content = draft.body().content();
          const runs = [{ text: DEPOSIT, bold: false, italic: false }];
          const list = { kind: "numbered", level: 0, marker: "5. " } as const;
          // Adding below the old clause comes first, so that index 1 still names that clause when
          // it is removed.
          content.addWritten(4, [{ style: null, list, runs }]);
          content.removeElement(1);
        },
        "Ann",
      ),
    "See 4 and 4, 3, Table 1",
  ],
  [
    "a caption that is moved",
    ({ cut, paste }) => paste(cut(CAPTION), "End"),
    "See 2 and 2, 4, Table 1",
  ],
])("references to %s work after any program has decided", async (_, move, references) => {
  const original = await contentOf(await openFixture(CONTRACT, PARTS));
  const document = await openFixture(CONTRACT, PARTS);
  await move(reviewerOf(document));
  for (const decision of ["accept", "reject"] as const) {
    // Decisions are made on a reopened document, so `document` keeps its pending changes for the
    // other program and for the second decision.
    const here = await reopened(document);
    await decideAll(here, decision);
    const [content, elsewhere] = [
      await contentOf(here),
      await contentOf(await decidedElsewhere(document, decision)),
    ];
    expect(elsewhere.texts).toEqual(content.texts);
    // `texts` is a list, so the paragraph has to match as a whole, with the character for its note
    // reference at the end. Only the rejection compares bookmark names as well: none may be added
    // or lost.
    if (decision === "accept") expect(content.texts).toContain(`${references}\ufffc`);
    else expect(content).toEqual(original);
  }
});

test("references to a note go along with its paragraph, whichever program has decided", async () => {
  const report = paragraph(["The report", marked(3, noteReference(3)), " came late."]);
  const reference = paragraph(["See note ", field("NOTEREF _Ref3 \\h", "2")]);
  const document = await openFixture(
    [paragraph(["A warning", noteReference(2)]), report, reference],
    { footnotes: note(2, "Exhibit 1") + note(3, "Exhibit 2") },
  );
  const { cut, paste } = reviewerOf(document);
  // The paragraph with the second note moves above the one with the first, so its note becomes 1
  // on acceptance and stays 2 on rejection.
  paste(cut("The report\ufffc came late.", "See note 2"), "A warning\ufffc");
  for (const [decision, number] of [
    ["accept", 1],
    ["reject", 2],
  ] as const) {
    const here = await reopened(document);
    await decideAll(here, decision);
    for (const decided of [here, await decidedElsewhere(document, decision)])
      expect((await textsOf(await reopened(decided))).at(-1)).toBe(`See note ${number}`);
  }
});

test("references to a note follow it when it is moved alone", async () => {
  const report = paragraph(["The report", marked(3, noteReference(3)), " came late."]);
  const document = await openFixture(
    [
      paragraph(["A warning", noteReference(2)]),
      report,
      paragraph(["See note ", field("NOTEREF _Ref3 \\h", "2")]),
    ],
    { footnotes: note(2, "Exhibit 1") + note(3, "Exhibit 2") },
  );
  const { session, paste } = reviewerOf(document);
  const { key } = allParagraphsOf(session.snapshot.state)[1]!;
  // "The report" has ten characters and the note reference counts as one, so offsets 10 to 11
  // select the reference alone.
  session.select({ anchor: { key, offset: 10 }, head: { key, offset: 11 } });
  const clip = clipOf(session.snapshot)!;
  session.run(cutSelection);
  paste(clip, "A warning\ufffc");
  for (const [decision, number] of [
    ["accept", 1],
    ["reject", 2],
  ] as const) {
    const decided = await reopened(document);
    await decideAll(decided, decision);
    expect((await textsOf(await reopened(decided))).at(-1)).toBe(`See note ${number}`);
  }
});

type Choice = readonly [decision: "accept" | "reject", what: RegExp];

/** Decides the changes that read so. */
function decide(document: InkwrightDocument, [decision, what]: Choice) {
  return edit(document, (draft) => {
    const all = draft.revisions().all();
    // A pattern sees the kind and the text together, as in "deletion: 2".
    const chosen = all.filter(({ type, preview }) => what.test(`${type}: ${preview}`));
    return draft.revisions()[decision]({ ids: chosen.map(({ id }) => id) });
  });
}

const [OLD, NEW, BOTH] = [/^deletion.*Deposit/, /^insertion.*Deposit/, /Deposit/];
/**
 * Fits changes that consist of one digit, which are both the deleted and the inserted numbers of
 * references.
 */
const REFERENCES = /: \d$/;

// Deciding on one place of the clause decides on the references too, so one change is left: the
// other place. With the new place accepted, the struck clause still counts, which gives 4 and 5;
// with the old one accepted it is gone, which gives 3 and 4. The longer rows decide on the
// references first, against what is then done with the clause, and these still have to end at the
// place that remains.
test.each<[choices: Choice[], references: string, left: number]>([
  [[["accept", NEW]], "See 4 and 4, 5", 1],
  [[["accept", OLD]], "See 3 and 3, 4", 1],
  [[["reject", NEW]], "See 2 and 2, 4", 1],
  [[["reject", OLD]], "See 2 and 2, 5", 1],
  [
    [
      ["reject", REFERENCES],
      ["accept", BOTH],
    ],
    "See 3 and 3, 4",
    0,
  ],
  [
    [
      ["reject", REFERENCES],
      ["accept", NEW],
      ["accept", OLD],
    ],
    "See 3 and 3, 4",
    0,
  ],
  [
    [
      ["accept", REFERENCES],
      ["reject", BOTH],
    ],
    "See 2 and 2, 4",
    0,
  ],
  [
    [
      ["accept", REFERENCES],
      ["reject", NEW],
      ["reject", OLD],
    ],
    "See 2 and 2, 4",
    0,
  ],
  [
    [
      ["accept", REFERENCES],
      ["reject", OLD],
      ["reject", NEW],
    ],
    "See 2 and 2, 4",
    0,
  ],
])("references lead to the moved clause after %j", async (choices, references, left) => {
  const document = await openFixture(CONTRACT, PARTS);
  moveDeposit(reviewerOf(document));
  for (const choice of choices) await decide(document, choice);
  expect((await textsOf(document)).join()).toContain(references);
  expect(await changesOf(document)).toHaveLength(left);
});

test("a reference follows its clause whatever the length of its code", async () => {
  // A million blanks between keyword and name make the test run far too long if a pattern that
  // reads the code goes over them again and again.
  const code = `REF${" ".repeat(1_000_000)}_Ref2 \\r`;
  const document = await openFixture([...CONTRACT, paragraph(field(code, "2"))], PARTS);
  moveDeposit(reviewerOf(document));
  await decideAll(document, "accept");
  expect((await textsOf(document)).at(-1)).toBe("3");
});

test("references whose changes were rejected stay as they are while somebody goes on writing", async () => {
  const document = await openFixture(CONTRACT, PARTS);
  const reviewer = reviewerOf(document);
  moveDeposit(reviewer);
  await decide(document, ["reject", REFERENCES]);
  // Interest becomes 5 and Term 6. The new paragraph must not make the rejected references set out
  // for the moved clause again, so they remain at 2.
  reviewer.write("Interest", "Term");
  expect((await textsOf(document)).join()).toContain("See 2 and 2, 6,");
});

test("a reference to a removed clause doesn't lead to what stands beside the new place of its neighbour", async () => {
  const document = await openFixture(CONTRACT, PARTS);
  const reviewer = reviewerOf(document);
  const { cut, paste } = reviewer;
  paste(cut(DEPOSIT, "Costs"), "Rent");
  // The deposit clause now stands first and reads `deposit(1)`. Costs, which stood right above
  // Term, lands right above it, so the moved deposit clause is now where Term would be if it had
  // gone along with Costs.
  paste(cut("Costs", "Term"), deposit(1));
  cut("Term", CAPTION);
  // Each 22 is a struck 2 followed by a new 2: Costs is 1 and the moved deposit clause 2. Term is
  // struck but still counts as 6.
  expect((await textsOf(document)).join()).toContain("See 22 and 22, 6,");
  await decideAll(document, "accept");
  expect((await textsOf(document)).join()).toContain("See 2 and 2, Error! Reference");
});

/**
 * These clauses differ only in two digits, so likeness alone would suggest a wrong new place for a
 * removed one.
 */
const flat = (number: number) =>
  `The tenant of flat ${number} pays a charge of £${number}50 on the first day of January.`;

test.each<[string, (reviewer: Reviewer) => unknown]>([
  ["one is written that is like it and like others", ({ write }) => write(flat(5), "Costs")],
  [
    "a copy of another one is pasted",
    ({ cut, paste, session }) => {
      const clip = cut(flat(3), flat(4));
      session.travel("undo");
      paste(clip, "Costs");
    },
  ],
  [
    "its neighbour is moved below a new one",
    ({ write, cut, paste }) => {
      write("Both parties have taken advice on the charges.", "Costs");
      paste(cut(flat(3), flat(4)), "Costs");
    },
  ],
])("a reference to a removed clause doesn't lead elsewhere if %s", async (_, change) => {
  const clauses = [1, 2, 3, 4].map((each) => listItem(marked(each, run(flat(each)))));
  const reference = paragraph(["See ", field("REF _Ref2 \\r", "2")]);
  const document = await openFixture([...clauses, listItem("Costs"), reference], PARTS);
  const reviewer = reviewerOf(document);
  change(reviewer);
  const { session } = reviewer;
  // Taken by position, since the changes add paragraphs only further down: the second is still the
  // clause for flat 2, whatever became of the third.
  const [, removed, next] = allParagraphsOf(session.snapshot.state);
  session.select({ anchor: caretAt(removed!.key, 0).anchor, head: caretAt(next!.key, 0).head });
  session.run(cutSelection);
  // One number alone shows that the reference got no tracked change to another place.
  expect((await textsOf(document)).at(-1)).toBe("See 2");
  await decideAll(document, "accept");
  expect((await textsOf(document)).at(-1)).toBe("See Error! Reference source not found.");
});

test("references to a clause that is moved from above a new one don't stay with that", async () => {
  const document = await openFixture(CONTRACT, PARTS);
  const { session, cut, paste } = reviewerOf(document);
  const { key } = allParagraphsOf(session.snapshot.state)[1]!;
  session.select(caretAt(key, DEPOSIT.length));
  // Breaking at the end of the clause puts Interest directly below it, before the clause itself is
  // cut.
  session.breakParagraph();
  session.type("Interest");
  // Accepted, the order is Rent, Interest, Costs, Deposit, Term, so the references read 4 and 5
  // and not 2, which is Interest.
  paste(cut(DEPOSIT, "Interest"), "Term");
  for (const [decision, references] of [
    ["accept", "See 4 and 4, 5,"],
    ["reject", "See 2 and 2, 4,"],
  ] as const) {
    const decided = await reopened(document);
    await decideAll(decided, decision);
    expect((await textsOf(await reopened(decided))).join()).toContain(references);
  }
});

test("references follow a clause that is moved although another one reads the same", async () => {
  const clauses = ["Costs", "None", "Term", marked(1, run("None"))].map((each) => listItem(each));
  const reference = paragraph(["See ", field("REF _Ref1 \\r", "4")]);
  const document = await openFixture([...clauses, paragraph("End"), reference], PARTS);
  const { cut, paste } = reviewerOf(document);
  // The last "None" is the one with the bookmark. It goes to the top, while its twin further up
  // stays where it was.
  paste(cut("None", "End"), "Costs");
  await decideAll(document, "accept");
  expect((await textsOf(document)).at(-1)).toBe("See 1");
});

test("a reference to a removed title doesn't lead to another one below which its text was moved", async () => {
  const [rent, fee] = ["The rent is paid each month.", "The tenant pays the fee of the agent."];
  const clauses = ["Term", marked(1, run("Rent")), rent, "Costs", fee].map((each) =>
    listItem(each),
  );
  const reference = paragraph(["See ", field("REF _Ref1 \\r", "2")]);
  const document = await openFixture([...clauses, paragraph("End"), reference], PARTS);
  const { cut, paste } = reviewerOf(document);
  paste(cut("Costs", fee), "Term");
  // The text of Rent now stands below the moved title Costs, and its own title is only removed
  // afterwards. A neighbour that has moved is no proof that the title went along.
  paste(cut(rent, "Costs"), "Term");
  cut("Rent", rent);
  // Costs, the moved text and Term stand above the struck title, which makes it 4.
  expect((await textsOf(document)).at(-1)).toBe("See 4");
  await decideAll(document, "accept");
  expect((await textsOf(document)).at(-1)).toBe("See Error! Reference source not found.");
});

test("a clause that is reworded and then moved keeps its references when all is rejected", async () => {
  // Some programs mark no more than the place where a clause begins.
  const place = '<w:bookmarkStart w:id="1" w:name="_Ref1"/><w:bookmarkEnd w:id="1"/>';
  const reference = paragraph(["See ", field("REF _Ref1 \\r", "1")]);
  const clauses = [listItem([place, run("Rent is due")]), listItem("Costs"), listItem("Term")];
  const document = await openFixture([...clauses, reference], PARTS);
  const { session, cut, paste } = reviewerOf(document);
  session.select(caretAt(allParagraphsOf(session.snapshot.state)[0]!.key, "Rent is ".length));
  session.type("now ");
  paste(cut("Rent is now due", "Costs"), "Term");
  // A struck 1 and a new 3: the old clause, Costs, and then the clause at its new place.
  expect((await textsOf(document)).at(-1)).toBe("See 13");
  await decideAll(document, "reject");
  expect(await textsOf(document)).toEqual(["Rent is due", "Costs", "Term", "See 1"]);
});

test("what is written behind a reference stays when its clause is rejected, and the move is undone as one step", async () => {
  const document = await openFixture(CONTRACT, PARTS);
  const reviewer = reviewerOf(document);
  moveDeposit(reviewer);
  const { session } = reviewer;
  const paragraphs = allParagraphsOf(session.snapshot.state);
  const { key } = paragraphs.find((each) => plainTextOf(each).startsWith("See"))!;
  // Directly behind the struck 2 and the inserted 4 of the first reference.
  session.select(caretAt(key, "See 24".length));
  session.type("(a)");
  await decide(document, ["reject", BOTH]);
  // The first reference keeps both of its changes, because "(a)" continues its insertion and would
  // be lost if that were rejected. The second one has nothing behind it and returns to a plain 2.
  expect((await textsOf(document)).join()).toContain("See 22(a) and 2, 4");
  // The three steps take back the rejection, "(a)" and the paste. Only the cut remains, so the
  // changes of the references went away together with the paste.
  session.travel("undo");
  session.travel("undo");
  session.travel("undo");
  expect(await changesOf(document)).toEqual([`deletion Anonymous: ${DEPOSIT}`]);
  expect((await textsOf(document)).join()).toContain("See 2 and 2, 4");
});

test("a reference that a colleague adds follows a clause whose move is redone", async () => {
  const reviewer = reviewerOf(await openFixture(CONTRACT, PARTS));
  moveDeposit(reviewer);
  const { session } = reviewer;
  session.travel("undo");
  // Paste and cut are separate steps, so two undos take the move back and two redos repeat it.
  session.travel("undo");
  const reference = paragraph(["Also ", field("REF _Ref2 \\r", "2")]);
  const newer = await openFixture([...CONTRACT, reference], PARTS);
  // The added reference didn't exist when the clause was first moved, so the redo has to find it
  // in the newer document.
  session.takeIn(storeOf(newer));
  session.travel("redo");
  session.travel("redo");
  const { texts } = await contentOf(await decidedElsewhere(newer, "accept"));
  expect(texts).toContain("Also 3");
});

test("references follow a section whose last clause looks like the title that it was pasted before", async () => {
  // `$&` puts the matched `<w:numPr>` back behind the style, so the title stays numbered.
  const titled = (text: string) =>
    listItem(text).replace("<w:numPr>", '<w:pStyle w:val="Heading1"/>$&');
  const clause = "The rent is paid on the first day of each month.";
  const document = await openFixture(
    [
      titled("Term"),
      titled("Rent"),
      listItem("The rent is £900."),
      listItem(marked(1, run(clause))),
      paragraph(["See ", field("REF _Ref1 \\r", "4")]),
    ],
    PARTS,
  );
  const { session, paste } = reviewerOf(document);
  const [, first, , last] = allParagraphsOf(session.snapshot.state);
  const { anchor } = caretAt(first!.key, 0);
  // The selection ends behind the last character of the clause and leaves out the end of its
  // paragraph.
  session.select({ anchor, head: caretAt(last!.key, clause.length).head });
  const clip = clipOf(session.snapshot)!;
  session.run(cutSelection);
  paste(clip, "Term");
  // The clip doesn't end with a paragraph, so the break parts its last clause from the title Term.
  session.breakParagraph();
  const accepted = await contentOf(await decidedElsewhere(document, "accept"));
  // Rent, the amount and the clause now stand above Term, so the clause is 3; rejected, it is 4
  // again.
  expect(accepted.texts).toContain("See 3");
  const rejected = await contentOf(await decidedElsewhere(document, "reject"));
  expect(rejected.texts).toContain("See 4");
});
