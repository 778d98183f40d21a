/*
 * Checks that formulas in table cells show the right result after the cells they count have
 * changed through typing, undoing, rows that come and go, decisions on tracked changes, a
 * colleague's copy or an edit without a session. The tests build small documents whose formulas
 * carry a stored result, change them, and compare the plain texts of paragraphs, mostly picked by
 * their position in the document. The stored result matters as much as the code of a formula,
 * since it shows how its numbers were read, rounded and written before. The steps of a test share
 * one document, so each starts from what the earlier ones left.
 */
import { expect, test } from "vitest";
import { type InkwrightDocument, storeOf } from "../document/document.ts";
import { caretAt } from "../editor/commands/selection.ts";
import { Session } from "../editor/commands/session.ts";
import { addRow, removeRow } from "../editor/commands/tables.ts";
import { plainTextOf } from "../model/pieces.ts";
import { allParagraphsOf } from "../model/stories.ts";
import { decideAll, edit, open, openFixture, reopened } from "../testing/documents.ts";
import {
  ann,
  attributed,
  deleted,
  docxOf,
  field,
  inserted,
  paragraph,
  partsOf,
  run,
  table,
  zipOf,
} from "../testing/docx-fixture.ts";

/**
 * The result is what the file claims the formula shows. Nothing here works it out, so a test can
 * store an outdated or differently rounded one on purpose.
 */
const formula = (code: string, result: string) => paragraph(field(code, result));

/**
 * Opens a session on the store of the document itself, not on a copy, so that decisions made on
 * the document can show up in the texts. The helpers read the snapshot anew on every call, and
 * therefore stay right after edits, undoing and changes of mode.
 */
function sessionOf(document: InkwrightDocument, isTracked = false) {
  const session = new Session(storeOf(document));
  session.setMode(isTracked ? "review" : "edit");
  const texts = () => allParagraphsOf(session.snapshot.state).map(plainTextOf);
  const goTo = (text: string) => {
    // Takes the first paragraph whose whole text is equal. Where an amount and its total read the
    // same, the one further up in the document is selected, and a text that isn't there makes the
    // test throw.
    const { key } = allParagraphsOf(session.snapshot.state).find(
      (each) => plainTextOf(each) === text,
    )!;
    // The selection spans the whole paragraph, so the first thing that is typed replaces the old
    // text.
    session.select({ anchor: { key, offset: 0 }, head: { key, offset: text.length } });
  };
  /** Types over a cell, a letter at a time. */
  const write = (old: string, text: string) => {
    // The old text is looked up only once. From the first letter on the cell reads differently,
    // and formulas have to cope with each unfinished number: "12.25" passes through "1", "12" and
    // "12.".
    goTo(old);
    for (const letter of text) session.type(letter);
  };
  return { session, texts, goTo, write };
}

/** What a formula shows after "3" has become another number, of which only the last is what it gives before. */
test.each<[code: string, cells: string[], result: string, typed: string, expected: string]>([
  ["=sum A1:A3", ["3", "4.50", "2"], "9.50", "12.25", "18.75"],
  ["=SUM(ABOVE)", ["3", "n/a", "2"], "5", "1,000", "1,002"],
  ["=SUM(A1:A3)", ["3", "1.250,50", "20,00"], "1.273,50", "1.000,5", "2.271,00"],
  ['=SUM(A1:A3) \\# "€ #,##0.00"', ["3", "4", "2"], "€ 9.00", "1500", "€ 1,506.00"],
  ['=SUM(A1:A3) \\# "$#,##0.00;($#,##0.00)"', ["3", "4", "2"], "$9.00", "-10", "($4.00)"],
  ['=SUM(A1:A3) \\# "#.##0,00 €"', ["3", "4", "2"], "9,00 €", "1500", "1.506,00 €"],
  ["=SUM(A1,A3)-A2*2", ["3", "4", "2"], "-3", "10", "4"],
  ["=PRODUCT(A1:A2)", ["3", "0.35", "2"], "1.05", "10.10", "3.54"],
  ["=(A1+A2)*19/100", ["3", "97", "x"], "19", "4", "19.19"],
  ["=A1*20%", ["3", "x", "x"], "0.60", "4", "0.80"],
  ["=+A1*.2", ["3", "x", "x"], "0.60", "4", "0.80"],
  ["=AVERAGE(A1:A3)", ["3", "4", "8"], "5", "5", "5.67"],
  ["=MAX(A1:A3)+COUNT(A1:A3)", ["3", "(4)", "2"], "6", "-9", "5"],
  ["=A2*A3/A1", ["3", "6", "2.00"], "4.00", "0.5", "24.00"],
  ["=A2/A1", ["3", "1", ""], "0.33", "0", "0"],
  ["=ROUND(A1*0.19,1)", ["3", "", ""], "0.6", "5.00", "1.00"],
  ["=A1*A2", ["3", "12 months", "x"], "36", "4", "48"],
  ["=A1*A2", ["3", "1.499", "x"], "4.50", "10", "14.99"],
  ['=A1/A2*100 \\# "0%"', ["3", "12", "x"], "25%", "6", "50%"],
  // A comma before a digit is a decimal point or stands between what a function is given.
  ["=ROUND(A1*72/386,2)", ["3", "9.50", "x"], "0.56", "1,842.60", "343.70"],
  ["=ROUND(A1*72/386,2)", ["3", "4", "x"], "0.56", "1842", "343.59"],
  ["=A1*1,5", ["3", "4", "x"], "4.5", "7", "10.5"],
  ["=ROUND(A1*58,5/412;2)", ["3", "9", "x"], "0,43", "1284", "182,32"],
  ["=SUM(A1*58,5/412)", ["3", "9,50", "x"], "0,43", "1284,40", "182,37"],
  // Programs differ in how they write a result, and it goes on like that.
  ["=SUM(A1:A3)", ["3", "4.50", "2.50"], "10", "3.25", "10.25"],
  ["=SUM(A1:A3)", ["3", "4", "2"], "9.00", "5", "11.00"],
  ["=A1*A2", ["3", "33.33", "x"], "100", "4", "133"],
  ["=SUM(A1:A3)", ["3", "(9)", "2"], "(4)", "1", "(6)"],
  ["=A1*A2", ["3", "12.5%", "x"], "37.5%", "4", "50.0%"],
  ["=SUM(A1:A3)", ["3", "9.50-", "2"], "4.50-", "10", "2.50"],
  ["=A1*A2/A3", ["3", "72 m2", "386 m2"], "0.56", "5", "0.93"],
  ["=SUM(A1:A3)", ["3", "Fr. 4 (was 5)", "2"], "9", "5", "11"],
  ["=SUM(A1:A3)", ["3", "4", "2"], "9", "12 months free", "18"],
  // So they do in whether such a heading is a number.
  ["=SUM(A1:A3)", ["Q1", "3", "4"], "7", "5", "9"],
  ["=SUM(A1:A3)", ["Q1", "3", "4"], "8", "5", "10"],
  // What another program has left outdated is right again.
  ["=SUM(A1:A3)", ["3", "4", "2"], "10.00", "5", "11.00"],
  ["=A1*A2", ["3", "10%", "x"], "31%", "4", "40%"],
  ["=SUM(ABOVE)", ["Due", "3", "2"], "9", "5", "7"],
  ["=SUM(ABOVE)", ["3", "4", "2"], "10", "5", "11"],
  ['=SUM(A1:A3) \\# "#,##0.00"', ["3", "4.50", "2"], "0", "5", "11.50"],
  ["=ROUND(A1/3,2)", ["3", "9.50", "x"], "7.00", "400", "133.33"],
  // While somebody types a number, it is none for a moment, such as "1,234,5", and that ends nothing.
  ["=SUM(ABOVE)", ["3", "", "2"], "5", "1,234,567", "1,234,569"],
  ["=SUM(ABOVE)", ["3", "", "2"], "5", "1 234 567", "1 234 569"],
  // Times, dates, names and references have numbers, but count nothing.
  ["=SUM(A1:A3)", ["3", "4", "2"], "9", "8:30-17:00", "6"],
  ["=SUM(A1:A3)", ["3", "4", "2"], "9", "2024-03-12", "6"],
  ["=SUM(A1:A3)", ["3", "4", "2"], "9", "A4 paper, 80 g", "6"],
  ["=SUM(A1:A3)", ["3", "4", "2"], "9", "INV-2024-017", "6"],
  ["=A1*A2", ["3", "4", "x"], "12", "8:30", "0"],
  ["=A1*A2", ["3", "4", "x"], "12", "1h30", "0"],
  ["=A1*A2", ["3", "4", "x"], "12", "3 1/2", "0"],
  ["=A1*A2", ["3", "4", "x"], "12", "see item 3", "0"],
  ["=A1*A2", ["3", "4", "x"], "12", "none, see 3", "0"],
  // What isn't understood stays as it is.
  ["=A1*A2", ["3", "12 x 110", "x"], "3960", "5", "3960"],
  ["=12*1,250+A1-A1", ["3", "9.50", "x"], "15,000.00", "4", "15,000.00"],
  ["=12*1.250+A1-A1", ["3", "9,50", "x"], "15.000,00", "4", "15.000,00"],
  ["=SUM(ABOVE)", ["2024", "3", "2"], "9", "5", "9"],
  ["=SUM(ABOVE)", ["Due", "3", ""], "9", "5", "9"],
  ["=SUM(A1:A3)", ["3", "4 h", "2"], "10", "5", "10"],
  ["=A1+A4", ["3", "4", "2"], "10", "5", "10"],
  ["=A1*A2", ["3", "12 months", "x"], "30", "4", "30"],
  ["=A1*A2", ["3", "1.499", "x"], "4.00", "10", "4.00"],
  ["=SUM(A1:A3)", ["3", "1.5.2024", "2"], "9", "4", "9"],
  ['=A1/A2*100 \\# "0%"', ["3", "12", "x"], "30%", "6", "30%"],
  ["=IF(A1>2,1,0)", ["3", "6", "2"], "1", "1", "1"],
  ["=SUM(A1:A3", ["3", "6", "2"], "11", "1", "11"],
])(
  "%s of %j shows %s, and with %s in place of 3 it shows %s",
  async (code, cells, result, typed, expected) => {
    // A single column puts the cells into A1 to A3 and the formula into A4, which is also why its
    // text is at index 3.
    const document = await openFixture([
      table([...cells.map((each) => [each]), [formula(code, result)]]),
      paragraph("End"),
    ]);
    const { session, texts, write } = sessionOf(document);
    // An edit outside the table comes first. It must not touch a stored result that is outdated:
    // "10.00" for 3, 4 and 2 has to be there again after the undo below, and not "9.00".
    write("End", "The end");
    write("3", typed);
    expect(texts()[3]).toBe(expected);
    // One undo has to take back the whole typed number together with the result that followed from
    // it. If it took back only a letter, "12.25" would become "12.2" and the first sum would not
    // be "9.50" again.
    session.travel("undo");
    expect(texts()[3]).toBe(result);
  },
);

/** What the last formula of a table shows after a text has been replaced. */
test.each<[name: string, rows: string[][], text: string, typed: string, expected: string]>([
  [
    "behind merged cells adds up its own column",
    [
      ["Item", "Number", "Amount"],
      ["Tea", "2", "6.00"],
      [
        `<w:tcPr><w:gridSpan w:val="2"/></w:tcPr>${paragraph("Sum")}`,
        formula("=SUM(ABOVE)", "6.00"),
      ],
    ],
    "6.00",
    "9.00",
    "9.00",
  ],
  [
    "doesn't count the year that its column gets for a heading",
    [["Due"], ["3"], ["4"], [formula("=SUM(ABOVE)", "7")]],
    "Due",
    "2024",
    "7",
  ],
  [
    "doesn't count the months that its column gets for a heading",
    [["Due"], ["3"], ["4"], [formula("=SUM(ABOVE)", "7")]],
    "Due",
    "3 months to June 2024",
    "7",
  ],
  [
    "of a row without a heading counts its first number with a note",
    [["3", "4", formula("=PRODUCT(LEFT)", "12")]],
    "3",
    "5 (was 3)",
    "20",
  ],
  [
    "of a column without a heading counts its first amount with a note",
    [["42.00"], ["30.00"], [formula("=SUM(ABOVE)", "72.00")]],
    "42.00",
    "45.00 for two nights",
    "75.00",
  ],
  [
    "of thousands isn't misled by dates",
    [
      ["01.02.", "Miete", "1.250 €"],
      ["03.02.", "Strom", "80 €"],
      ["", "Summe", formula("=SUM(C1:C2)", "1.330 €")],
    ],
    "80 €",
    "90 €",
    "1.340 €",
  ],
  [
    "below a year follows its cells",
    [["2024"], ["3"], ["4"], [formula("=SUM(ABOVE)", "7")]],
    "3",
    "5",
    "9",
  ],
  [
    "that somebody corrected counts no subtotal again",
    [["Due"], ["3"], [formula("=SUM(ABOVE)", "3")], ["4"], [formula("=SUM(ABOVE)", "7")]],
    "4",
    "5",
    "7",
  ],
  [
    "that somebody rounded stays while only words change",
    [
      ["Tee", "3.10"],
      ["Milk", "4.00"],
      ["Sum", formula("=SUM(B1:B2)", "7.00")],
    ],
    "Tee",
    "Tea",
    "7.00",
  ],
])("a total %s", async (_name, rows, text, typed, expected) => {
  const { texts, write } = sessionOf(await openFixture([table(rows), paragraph("End")]));
  // In the first case the amount and the total both read "6.00". The amount comes first in the
  // document, so that is the one typed over.
  write(text, typed);
  // The paragraph "End" is the last one, which leaves the last formula of the table right before
  // it.
  expect(texts().at(-2)).toBe(expected);
});

// The two cells below add up to 40, so the stored results tell whether the top cell was counted:
// "open" gives 40, and "-300" gives -260. With the new text it always counts, such as -200 + 40 =
// -160.
test.each([
  ["open", "200", "40", "240"],
  ["-300", "-200", "-260", "-160"],
  ["€300", "€200", "340", "240"],
  ["CHF 300", "CHF 200", "340", "240"],
])(
  "%s on top of a column without a heading can become %s",
  async (text, typed, result, expected) => {
    // The cells mix currencies, while the result has none. The sum takes the bare numbers and goes
    // on without a sign.
    const rows = [[text], ["CHF 30"], ["€10"], [formula("=SUM(ABOVE)", result)]];
    const { texts, write } = sessionOf(await openFixture([table(rows)]));
    write(text, typed);
    expect(texts()[3]).toBe(expected);
  },
);

/**
 * A chain of three formulas: Net feeds VAT, and both feed Total, so one changed amount has to pass
 * through all of them (42.00 + 31.50 = 73.50, a fifth of it is 14.70, together 88.20). The figures
 * all differ, which lets tests find each by its text.
 */
const ESTIMATE = [
  table([
    ["Work", "Amount"],
    ["Wheels", "42.00"],
    ["Brakes", "31.50"],
    ["Net", formula("=sum B2:B3", "73.50")],
    ["VAT", formula("=B4*0.2", "14.70")],
    ["Total", formula("=B4+B5", "88.20")],
  ]),
];

// Each text keeps 1.50 at its start and puts a note behind it, most of them with another number
// that must not be taken for the hours or multiplied with them.
test.each(["1.50 (was 2)", "1.50 1/2", "1.50 x 2", "1.50-2", "1.50h30", "1.50 hours incl. travel"])(
  "hours of %j still count as 1.50, and the total follows what else changes",
  async (noted) => {
    const document = await openFixture([
      table([
        ["1.50", "€ 42.00", formula("=A1*B1", "€ 63.00")],
        ["2.00", "€ 50.40", formula("=A2*B2", "€ 100.80")],
        ["", "", formula("=SUM(ABOVE)", "€ 163.80")],
      ]),
    ]);
    const { texts, write } = sessionOf(document);
    // Rows have three cells, so these are the formulas in the third column, the last of them being
    // the total.
    const amounts = () => [2, 5, 8].map((at) => texts()[at]);
    write("1.50", noted);
    expect(amounts()).toEqual(["€ 63.00", "€ 100.80", "€ 163.80"]);
    // The row has to go on counting although its hours now carry a note: 1.50 * 50.00 = 75.00, and
    // the total becomes 75.00 + 100.80 = 175.80.
    write("€ 42.00", "€ 50.00");
    expect(amounts()).toEqual(["€ 75.00", "€ 100.80", "€ 175.80"]);
    // The note repeats the old price. Only the 60.00 in front counts, which gives 2.00 * 60.00 =
    // 120.00.
    write("€ 50.40", "€ 60.00 (was 50.40)");
    expect(amounts()).toEqual(["€ 75.00", "€ 120.00", "€ 195.00"]);
    // Once the note is gone, the plain number counts again: 2.50 * 50.00 = 125.00.
    write(noted, "2.50");
    expect(amounts()).toEqual(["€ 125.00", "€ 120.00", "€ 245.00"]);
  },
);

// Here the number of the note comes first in the cell. If the 2 counted instead of 1.50, the
// results would be 84.00 and 44.00.
test.each(["was 2, now ", "about ", "(was 2) "])(
  "amounts are the same when somebody types %j before the hours",
  async (note) => {
    const document = await openFixture([
      table([["1.50", "42", formula("=A1*B1", "63.00"), formula("=A1+B1", "43.50")]]),
    ]);
    const { session, texts } = sessionOf(document);
    // The caret goes in front of the number instead of selecting it, so 1.50 stays in the cell all
    // the time. On the way the note touches it: after "was 2" the cell reads "was 21.50", and the
    // results still have to end up as they were.
    session.select(caretAt(allParagraphsOf(session.snapshot.state)[0]!.key, 0));
    for (const letter of note) session.type(letter);
    expect(texts().slice(0, 4)).toEqual([`${note}1.50`, "42", "63.00", "43.50"]);
  },
);

test("a total counts numbers with notes, but not those in texts", async () => {
  const rows = [
    ["Taxi", "20", "5", formula("=SUM(LEFT)", "25")],
    ["", "", "", formula("=SUM(ABOVE)", "25")],
  ];
  // Changes are tracked in this test, so replaced numbers are marked as deleted and must not be
  // counted beside the new ones.
  const { session, texts, goTo, write } = sessionOf(await openFixture([table(rows)]), true);
  const total = () => texts()[7];
  write("5", "6 (was 5)");
  expect(total()).toBe("26");
  // The cell held a word and gave nothing to the sum. Its new text starts with a number, but
  // counting that would make the total 28.
  write("Taxi", "2 nights in Bern");
  expect(total()).toBe("26");
  goTo("20");
  // Now a cell that did count turns into a text. Its 20 drops out and the 3 isn't taken in its
  // place, which leaves only the 6.
  session.type("included in item 3");
  expect(total()).toBe("6");
});

// Each day is the one before it plus 1, so a wrongly read cell would spoil all that follow: with
// the 10 of the appointment taken for the day, "17" would become "11".
test("the days of a calendar stay when somebody writes an appointment into one of them", async () => {
  const days = ["15", formula("=A1+1", "16"), formula("=B1+1", "17"), formula("=C1+1", "18")];
  const { session, texts } = sessionOf(await openFixture([table([days])]));
  // Offset 2 is right behind the "16" that the formula shows, so the appointment shares the cell
  // with a result.
  session.select(caretAt(allParagraphsOf(session.snapshot.state)[1]!.key, 2));
  for (const letter of " Dentist at 10") session.type(letter);
  expect(texts().slice(0, 4)).toEqual(["15", "16 Dentist at 10", "17", "18"]);
});

// The row is added below the last one that "=sum B2:B3" names, so the sum has to reach further
// than its range did: 42.00 + 31.50 + 100 = 173.50.
test("a new last row is in the sum, its tax and the total, also while changes are tracked", async () => {
  for (const isTracked of [false, true]) {
    const document = await openFixture(ESTIMATE);
    const { session, texts, goTo, write } = sessionOf(document, isTracked);
    goTo("31.50");
    session.run(addRow("below"));
    // The row went in behind "Brakes" and "31.50" at 4 and 5, so its own cells are 6 and 7, the
    // latter being the amount.
    const added = allParagraphsOf(session.snapshot.state)[7]!;
    session.select(caretAt(added.key, 0));
    for (const letter of "100") session.type(letter);
    // Looks figures up by the name in front of them, because added and removed rows shift the
    // positions.
    const sums = () => ["Net", "VAT", "Total"].map((name) => texts()[texts().indexOf(name) + 1]);
    expect(sums()).toEqual(["173.50", "34.70", "208.20"]);
    write("42.00", "40");
    expect(sums().at(-1)).toBe("205.80");
    await decideAll(document, "reject");
    // Rejecting takes the new row and the 40 back only if they were tracked. Otherwise there is
    // nothing to reject, and the sums stay at 40 + 31.50 + 100 = 171.50 and what follows from it.
    expect(sums()).toEqual(isTracked ? ["73.50", "14.70", "88.20"] : ["171.50", "34.30", "205.80"]);
    goTo("Wheels");
    // Removing a row that is counted and undoing this must lead back to the same total, whichever
    // state the rejection left.
    session.run(removeRow);
    session.travel("undo");
    expect(sums().at(-1)).toBe(isTracked ? "88.20" : "205.80");
  }
});

test("a number in a new heading is no amount", async () => {
  const document = await openFixture([
    table([["Share"], ["3"], ["4"], [formula("=SUM(ABOVE)", "7")]]),
  ]);
  const { texts, write } = sessionOf(document);
  // The heading gains a number that the stored 7 = 3 + 4 shows to be no part of the sum. It has to
  // stay out later as well: with 5 in place of 3 the total is 9, not 11.
  write("Share", "Flat 2");
  expect(texts()[3]).toBe("7");
  write("3", "5");
  expect(texts()[3]).toBe("9");
});

// The stored totals are those from before the changes: 12 = 9 + 3 and 5 = 3 + 2. Accepting removes
// the 3 and puts 4 in place of 2, which gives 9 and 7. Rejecting keeps both totals.
test.each([
  ["accept", ["9", "7"]],
  ["reject", ["12", "5"]],
] as const)(
  "totals from before a colleague's tracked changes are right once one %ss these",
  async (decision, expected) => {
    const amount = paragraph([deleted("2", ann(2)), inserted("4", ann(3))]);
    // The row of the deleted 3 is marked as deleted too. Accepting removes it as a whole, and the
    // total below moves up from position 3 to 2.
    const document = await openFixture([
      table(
        [["VAT 20%"], ["9"], [paragraph(deleted("3", ann(1)))], [formula("=SUM(ABOVE)", "12")]],
        {
          2: `<w:del ${attributed(ann(1))}/>`,
        },
      ),
      table([["3"], [amount], [formula("=SUM(ABOVE)", "5")]]),
    ]);
    await decideAll(document, decision);
    const { texts } = sessionOf(document);
    expect([texts().at(decision === "accept" ? 2 : 3), texts().at(-2)]).toEqual(expected);
  },
);

test("a sum is right again after numbers that are too large have passed by", async () => {
  const document = await openFixture([table([["3"], ["4"], [formula("=A1*A2", "12")]])]);
  const { texts, write } = sessionOf(document);
  // Twenty digits are more than a JavaScript number holds exactly. What the formula shows
  // meanwhile isn't checked, only that it recovers: 5 * 4 = 20.
  write("3", "12345678901234567890");
  write("12345678901234567890", "5");
  expect(texts()[2]).toBe("20");
});

// Each formula adds the 1 beside it to the balance in the row below, so a change in the last row
// has to climb through a thousand formulas against the order of the document. The stored balances
// run from 1000 at the top down to 1.
test("a balance follows however many stand between, also where the newest one is on top", async () => {
  const count = 1000;
  const rows = Array.from({ length: count }, (_, index) => [
    "1",
    formula(`=A${index + 1}+B${index + 2}`, String(count - index)),
  ]);
  const document = await openFixture([table([...rows, ["First", "0"]])]);
  const { texts, write } = sessionOf(document);
  // No balance reads "0", so this finds the cell at the very bottom.
  write("0", "5");
  expect(texts()[1]).toBe("1005");
});

// Takes the totals away in two ways, by removing their rows and by typing over them, both as
// tracked changes. An amount then changes before the rejection brings the formulas back, with
// results that are outdated by then.
test("a total that comes back has what its cells give by then", async () => {
  const changes: ((day: ReturnType<typeof sessionOf>) => void)[] = [
    ({ session, goTo }) => {
      // From the last to the first, so that no formula loses a cell it counts while it still
      // stands.
      for (const name of ["Total", "VAT", "Net"]) {
        goTo(name);
        session.run(removeRow);
      }
    },
    ({ write }) => {
      // Also from the last to the first. With the net amount replaced first, the VAT and the total
      // could follow it, and their old texts would no longer be found.
      write("88.20", "84");
      write("14.70", "14");
      write("73.50", "70");
    },
  ];
  for (const change of changes) {
    const document = await openFixture(ESTIMATE);
    const day = sessionOf(document, true);
    change(day);
    // Leaves tracking before the amount is typed. The rejection below would otherwise take the
    // 142.00 back as well.
    day.session.setMode("edit");
    day.write("42.00", "142.00");
    await decideAll(document, "reject");
    // The pattern keeps the paragraphs that begin with a digit, which are the five figures without
    // their names and headings.
    expect(day.texts().filter((text) => /^\d/.test(text))).toEqual([
      "142.00",
      "31.50",
      "173.50",
      "34.70",
      "208.20",
    ]);
  }
});

test("a total that undoing brings back has what a colleague changed since", async () => {
  const document = await openFixture(ESTIMATE);
  const day = sessionOf(document);
  // Total goes before VAT, so undoing brings VAT back first and then the total that counts it.
  for (const name of ["Total", "VAT"]) {
    day.goTo(name);
    day.session.run(removeRow);
  }
  // The copy is made after both rows are gone. The colleague's file therefore has only the net sum
  // to update, and the results of the returning formulas have to be worked out in this session.
  const colleague = await reopened(document);
  sessionOf(colleague).write("42.00", "142.00");
  day.session.takeIn(storeOf(await reopened(colleague)));
  day.session.travel("undo");
  day.session.travel("undo");
  expect(day.texts().slice(6, 12)).toEqual(["Net", "173.50", "VAT", "34.70", "Total", "208.20"]);
});

// The unrounded taxes 0.304, 0.494 and 0.684 make 1.48, while the shown ones make 1.47. The stored
// 1.48 has to be understood all the same, and the new total adds up what is shown: 19.00 + 0.49 +
// 0.68 = 20.17, where unrounded ones would give 20.18.
test("a total of amounts follows them that another program only rounded after adding them up", async () => {
  const taxes = [
    ["1.60", "0.30"],
    ["2.60", "0.49"],
    ["3.60", "0.68"],
  ].map(([price, tax], index) => [price!, formula(`=A${index + 1}*19/100`, tax!)]);
  const document = await openFixture([table([...taxes, ["Tax", formula("=SUM(B1:B3)", "1.48")]])]);
  const { texts, write } = sessionOf(document);
  write("1.60", "100");
  expect(texts()[7]).toBe("20.17");
});

// The stored 6.67 fits both ways of adding, 3.33 + 3.34 as well as the unrounded shares, so only
// the name of the program can decide. With 100.00 the ways part: 3.33 + 33.33 = 36.66, but
// unrounded 36.67.
test.each([
  ["LibreOffice/7.4.7.2$Linux_X86_64", "36.67"],
  ["Another program", "36.66"],
])("sums of shares that were rounded go on as %s adds them up", async (program, expected) => {
  const shares = table([
    ["10.00", "3", formula("=A1/B1", "3.33")],
    ["10.01", "3", formula("=A2/B2", "3.34")],
    ["Sum", "", formula("=sum C1:C2", "6.67")],
  ]);
  // The program is named in the properties of the file, so the package is built by hand from the
  // parts of a fixture with this one put in.
  const properties = `<Properties><Application>${program}</Application></Properties>`;
  const parts = { ...partsOf(docxOf([shares])), "docProps/app.xml": properties };
  const { session, texts, goTo, write } = sessionOf(await open(zipOf(parts)));
  write("10.01", "100.00");
  expect(texts()[8]).toBe(expected);
  goTo("10.00");
  // The way of adding up has to survive a row that goes and comes back, not just the first change.
  session.run(removeRow);
  session.travel("undo");
  expect(texts()[8]).toBe(expected);
});

// One table mixes both ways. 6.67 and 13.33 come from unrounded shares, since 3.33 + 3.33 is 6.66,
// but 9.32 is what the rounded ones lead to: 6.66 * 2 - 4.00. New results go on from what is
// shown: 13.33 - 5.00 = 8.33.
test("a total is understood whose amounts were rounded before or after they were added up", async () => {
  const statement = table([
    ["10.00", "3", formula("=A1/B1", "3.33")],
    ["10.00", "3", formula("=A2/B2", "3.33")],
    ["Sum", "", formula("=sum C1:C2", "6.67")],
    ["Twice", "", formula("=C3*2", "13.33")],
    ["Paid", "4.00", formula("=C4-B5", "9.32")],
  ]);
  const { texts, write } = sessionOf(await openFixture([statement]));
  write("4.00", "5.00");
  expect(texts()[8]).toBe("6.67");
  expect(texts()[14]).toBe("8.33");
});

test("a total of shares is understood whatever decimals these were rounded to", async () => {
  // Each share is 33.333 and shown as 33.3, so the stored total of 100.0 fits only the unrounded
  // ones, as the shown ones make 99.9.
  const share = (row: number) => formula(`=A${row}/A4*100 \\# "0.0"`, "33.3");
  // The three tens are written differently, so that the first can be found by its text and the
  // cells have unequal decimals. The 30 is typed and no sum, and stays when a ten changes.
  const document = await openFixture([
    table([
      ["10", share(1)],
      ["10.0", share(2)],
      ["10.00", share(3)],
      ["30", formula('=SUM(B1:B3) \\# "0.0"', "100.0")],
    ]),
  ]);
  const { texts, write } = sessionOf(document);
  // 25 of 30 is shown as 83.3, and the total adds the shown shares: 83.3 + 33.3 + 33.3 = 149.9.
  write("10", "25");
  expect(texts()[7]).toBe("149.9");
});

test("the total is right at once where the agent changes an amount in a file that nobody has open", async () => {
  const document = await openFixture(ESTIMATE);
  // No session exists here, so the edit itself has to bring the sum, the VAT and the total up to
  // date.
  await edit(document, (draft) => draft.replaceText("42.00", "142.00"), "Ann");
  expect(allParagraphsOf(storeOf(document).state).map(plainTextOf).at(-1)).toBe("208.20");
});

test("a total that a sentence or another table repeats is the same there, and what follows from it, too", async () => {
  // The bookmark encloses the field, so REF shows its result elsewhere. The second table counts
  // that repeated total and has a bookmark of its own, which the sentence repeats: a change passes
  // through two formulas and two references.
  const total = `<w:bookmarkStart w:id="1" w:name="Total"/>${field("=SUM(B1:B2)", "5.00")}<w:bookmarkEnd w:id="1"/>`;
  const open = `<w:bookmarkStart w:id="2" w:name="Open"/>${field("=B1-B2", "1.00")}<w:bookmarkEnd w:id="2"/>`;
  const document = await openFixture([
    table([
      ["Water", "3.00"],
      ["Light", "2.00"],
      ["Total", paragraph(total)],
    ]),
    table([
      ["Costs", paragraph(field("REF Total \\h", "5.00"))],
      ["Paid", "4.00"],
      ["Open", paragraph(open)],
    ]),
    paragraph([run("Please pay "), field("REF Open", "1.00")]),
  ]);
  const { session, texts, write } = sessionOf(document);
  const figures = () => [5, 7, 11, 12].map((at) => texts()[at]);
  // 13.50 + 2.00 = 15.50 reaches the second table, where 15.50 - 4.00 = 11.50 reaches the
  // sentence.
  write("3.00", "13.50");
  expect(figures()).toEqual(["15.50", "15.50", "11.50", "Please pay 11.50"]);
  write("4.00", "10.00");
  expect(figures()).toEqual(["15.50", "15.50", "5.50", "Please pay 5.50"]);
  session.travel("undo");
  session.travel("undo");
  expect(figures()).toEqual(["5.00", "5.00", "1.00", "Please pay 1.00"]);
  session.travel("redo");
  const colleague = await reopened(document);
  sessionOf(colleague).write("2.00", "4.00");
  session.takeIn(storeOf(await reopened(colleague)));
  // Undoing takes back only the 13.50 of this session and keeps the colleague's 4.00: 3.00 + 4.00
  // = 7.00, less the 4.00 paid leaves 3.00.
  session.travel("undo");
  expect(figures()).toEqual(["7.00", "7.00", "3.00", "Please pay 3.00"]);
  // Also where the agent changes the file, which nobody has open.
  const file = await reopened(document);
  await edit(file, (draft) => draft.replaceText("3.00", "13.50"), "Ann");
  const written = allParagraphsOf(storeOf(await reopened(file)).state).map(plainTextOf);
  expect(written.slice(-2)).toEqual(["11.50", "Please pay 11.50"]);
});

test("shares of a total that is named by its bookmark follow it, in any table", async () => {
  const marked = (name: string, content: string) =>
    paragraph(`<w:bookmarkStart w:id="1" w:name="${name}"/>${content}<w:bookmarkEnd w:id="1"/>`);
  // The code says "Total_costs" while the bookmark is "Total_Costs", so the name has to be found
  // whatever its case. The first share is 5,000.00 * 40 / 100 = 2,000.00.
  const share = (row: number, result: string) =>
    formula(`=Total_costs*B${row}/100 \\# "#,##0.00"`, result);
  const document = await openFixture([
    table([
      ["Water", "3,000.00"],
      ["Light", "2,000.00"],
      ["Total", marked("Total_Costs", field('=SUM(ABOVE) \\# "#,##0.00"', "5,000.00"))],
    ]),
    table([
      ["Flat 1", "40", share(1, "2,000.00")],
      ["Flat 2", "60", share(2, "3,000.00")],
      ["Total", "100", formula('=SUM(ABOVE) \\# "#,##0.00"', "5,000.00")],
    ]),
  ]);
  const { session, texts, write } = sessionOf(document);
  const shares = () => [8, 11, 14].map((at) => texts()[at]);
  // The total becomes 5,500.00 and the shares 2,200.00 and 3,300.00, though their own table hasn't
  // been touched.
  write("3,000.00", "3,500.00");
  expect(shares()).toEqual(["2,200.00", "3,300.00", "5,500.00"]);
  session.travel("undo");
  expect(shares()).toEqual(["2,000.00", "3,000.00", "5,000.00"]);
  session.travel("redo");
  expect(shares()).toEqual(["2,200.00", "3,300.00", "5,500.00"]);
  // Also where the agent changes the file, which nobody has open, and corrects some of them itself.
  let file = await reopened(document);
  // Each change relies on the texts that the one before it left. The first lowers the cost of
  // light. The second raises it and also types the share that follows from it, 2,400.00 of
  // 6,000.00, over the outdated one. The third shows that this share is still a formula, as it
  // goes on to 3,000.00.
  const changes: [old: string, text: string][][] = [
    [["2,000.00", "1,500.00"]],
    [
      ["1,500.00", "2,500.00"],
      ["2,000.00", "2,400.00"],
    ],
    [["2,500.00", "4,000.00"]],
  ];
  const written = [];
  for (const change of changes) {
    await edit(file, (draft) => {
      for (const [old, text] of change) draft.replaceText(old, text);
    });
    // Reopening between the edits makes each one start from what was written to the file.
    file = await reopened(file);
    const now = allParagraphsOf(storeOf(file).state).map(plainTextOf);
    written.push([8, 11, 14].map((at) => now[at]));
  }
  expect(written).toEqual([
    ["2,000.00", "3,000.00", "5,000.00"],
    ["2,400.00", "3,600.00", "6,000.00"],
    ["3,000.00", "4,500.00", "7,500.00"],
  ]);
});

// The second cell repeats the total, and the total counts the second cell. One round is made and
// no more: 2 + 5 = 7, which the reference then shows. Another round would give 9, and so on
// without end.
test("totals that repeat each other in a circle don't run away", async () => {
  const total = `<w:bookmarkStart w:id="1" w:name="Total"/>${field("=A1+A2", "5")}<w:bookmarkEnd w:id="1"/>`;
  const document = await openFixture([
    table([["0"], [paragraph(field("REF Total", "5"))], [paragraph(total)]]),
  ]);
  const { texts, write } = sessionOf(document);
  write("0", "2");
  expect(texts().slice(0, 3)).toEqual(["2", "7", "7"]);
});
