/*
 * Exercises how table formulas keep their references and results right while a document changes
 * around them. The tests build small tables, change them through a session or through an agent's
 * draft, and then compare formula codes and shown texts with values worked out by hand or by
 * workedOut, a small evaluator that reads nothing but the markup. A session made by sessionOf
 * works on the document's own store, so edits, decisions and session steps on one document see
 * each other's effects. Helpers find paragraphs by their text, so a fixture's texts are also its
 * addresses: changing one can redirect a test. Many cases run both untracked and tracked, since a
 * tracked removal can still be rejected.
 */
import { expect, test } from "vitest";
import { type InkwrightDocument, storeOf } from "../document/document.ts";
import type { Draft } from "../draft/types.ts";
import { clipOf } from "../editor/commands/clips.ts";
import { cutSelection } from "../editor/commands/deleting.ts";
import { pasteClip } from "../editor/commands/pasting.ts";
import { type Command, caretAt } from "../editor/commands/selection.ts";
import { Session } from "../editor/commands/session.ts";
import { addColumn, addRow, removeRow } from "../editor/commands/tables.ts";
import { blocksOf, cellsOf, paragraphsOf, rowsOf } from "../model/blocks.ts";
import { bodyOf } from "../model/parts.ts";
import { plainTextOf } from "../model/pieces.ts";
import { allParagraphsOf, locate } from "../model/stories.ts";
import { cellRowsOf, formulasIn, formulasOf } from "../model/table-formulas.ts";
import { decideAll, edit, markupOf, openFixture, reopened } from "../testing/documents.ts";
import { field, paragraph, run, table } from "../testing/docx-fixture.ts";
import { parseXml } from "../xml/parse.ts";
import { element } from "../xml/tree.ts";

/**
 * The result is typed in by hand as what the field shows at first, so it must agree with the code:
 * workedOut is compared with it before anything has been changed.
 */
const formula = (code: string, result: string) => paragraph(field(code, result));

/** Three items, their sum, the tax and the total. */
const INVOICE = [
  table([
    ["Item", "Number", "Price", "Amount"],
    ["Coffee", "3", "21.00", formula(" =B2*C2", "63.00")],
    ["Tea", "2", "21.00", formula('=PRODUCT(B3:C3) \\# "0.00"', "42.00")],
    [
      "Milk",
      "3",
      "10.50",
      paragraph(`<w:fldSimple w:instr="=b4*c4">${run("31.50")}</w:fldSimple>`),
    ],
    ["Sum", "", "", formula("=SUM(D2:D4)", "136.50")],
    ["Tax", "", "", formula("=D5*0.2", "27.30")],
    ["Total", "", "", formula("=D5 + D6", "163.80")],
  ]),
  paragraph("Thank you"),
];

/** What another program works out for each formula that is left, beside what it shows. */
async function workedOut(document: InkwrightDocument): Promise<[string, number, number][]> {
  // The patterns below rely on names without a namespace prefix in this markup, as in tr, tc and
  // instr.
  const markup = await markupOf(document);
  // Matches lazily up to the first closing tag and takes no attributes on the opening one, so it
  // suits flat tables; a table nested in a cell would end its outer row too early.
  const membersOf = (parent: string, name: string) =>
    [...parent.matchAll(new RegExp(`<${name}>(.*?)</${name}>`, "g"))].map(([, member]) => member!);
  const rows = membersOf(markup, "tr").map((row) => membersOf(row, "tc"));
  // Tracked deletions are dropped first, so an amount that was replaced under tracking reads as
  // the new one and not as both run together.
  const textIn = (cell: string) =>
    [...cell.replace(/<del .*?<\/del>/g, "").matchAll(/<t>(.*?)<\/t>/g)]
      .map(([, text]) => text)
      .join("");
  // A simple field holds its code in an attribute, while a complex field may spread it over
  // several runs, which are joined. Deleted instructions count as well, so a formula in a row with
  // a tracked removal is still worked out.
  const codeIn = (cell: string) =>
    /instr="([^"]*)"/.exec(cell)?.[1] ??
    [...cell.matchAll(/<(?:instrText|delInstrText)>(.*?)</g)].map(([, text]) => text).join("");
  // Calls evaluate, which calls this again, so a formula's cell is worked out anew and its shown
  // text is never used as input. That way a stale sum cannot hide a stale tax: D5*0.2 goes through
  // SUM(D2:D4) to 63 + 42 + 31.5 = 136.5 and gives 27.3. An empty cell counts as 0. The formulas
  // must not form a circle, or the recursion would not end, and a reference outside the table
  // throws.
  const amountIn = (row: number, column: number): number => {
    const cell = rows[row]![column]!;
    // Cuts off the switches from the first backslash on, so the number format after PRODUCT(B3:C3)
    // does not get into the calculation.
    const code = codeIn(cell).replace(/\\.*/, "").trim();
    return code ? evaluate(code) : Number(textIn(cell));
  };
  const evaluate = (code: string): number => {
    // Turns a name such as b4 into row 3 and column 1, counted from zero. Case does not matter,
    // but a column has to be a single letter.
    const at = (name: string) =>
      amountIn(Number(name.slice(1)) - 1, name.toUpperCase().charCodeAt(0) - 65);
    const [, name, first, last] = /^=(SUM|PRODUCT)\((\w+):(\w+)\)$/.exec(code) ?? [];
    // What is not a SUM or PRODUCT over a range is taken as plain arithmetic, which JavaScript can
    // run once the references are replaced by amounts: =B2*C2 becomes 3*21. Other functions, such
    // as ROUND or SUM(ABOVE), are unknown here, so tests with those compare literal results
    // instead.
    if (!name)
      return new Function(
        `return ${code.slice(1).replace(/\b[a-z]\d+/gi, (cell) => String(at(cell)))}`,
      )();
    const values: number[] = [];
    // Both ends of the range belong to it, in rows and in columns.
    for (let row = Number(first!.slice(1)); row <= Number(last!.slice(1)); row++)
      for (let column = first!.charCodeAt(0); column <= last!.charCodeAt(0); column++)
        values.push(at(String.fromCharCode(column) + row));
    // Without a start value, a range that holds no cells throws here rather than passing as 0.
    return values.reduce((a, b) => (name === "SUM" ? a + b : a * b));
  };
  return rows.flat().flatMap((cell) => {
    const code = codeIn(cell).replace(/\\.*/, "").trim();
    // Cells without a code drop out, so the length of the list is the number of formulas.
    return code ? [[code, evaluate(code), Number(textIn(cell))]] : [];
  });
}

/**
 * Opens a session on the document's store, in review mode where changes are to be tracked,
 * together with helpers that read the current snapshot on every call and so stay usable after a
 * change.
 */
function sessionOf(document: InkwrightDocument, isTracked: boolean) {
  const session = new Session(storeOf(document));
  session.setMode(isTracked ? "review" : "edit");
  // Takes the first paragraph whose whole text is equal. Texts that occur twice, such as 21.00,
  // therefore lead to the earlier one. The result is undefined where nothing matches, which the
  // checks with toBeDefined depend on.
  const find = (text: string) =>
    allParagraphsOf(session.snapshot.state).find((each) => plainTextOf(each) === text)!;
  const goTo = (text: string) => session.select(caretAt(find(text).key, 0));
  // Gives the paragraphs of the whole row around this text, which has to stand in a table.
  const paragraphsBeside = (text: string) =>
    paragraphsOf(
      locate(session.snapshot.state, find(text).key)!.ancestors.findLast(
        ({ name }) => name === "w:tr",
      )!,
    );
  // Selects from the start of the first cell in one row to the end of the last cell in another, or
  // in the same row if just one is named.
  const selectRows = (from: string, to = from) => {
    const [first, last] = [paragraphsBeside(from)[0]!, paragraphsBeside(to).at(-1)!];
    const head = { key: last.key, offset: plainTextOf(last).length };
    session.select({ anchor: { key: first.key, offset: 0 }, head });
  };
  return { session, find, goTo, selectRows };
}

type Day = ReturnType<typeof sessionOf>;

/**
 * Gives back how many steps it has made, so that the caller can undo exactly these: the cut and
 * the paste, and the removal of the emptied row in between unless that stays. The clip has to be
 * taken before the cut, while the row still has its content and is selected.
 */
const move = (item: string, to: string, leavesRow: boolean) => (day: Day) => {
  day.selectRows(item);
  const clip = clipOf(day.session.snapshot)!;
  day.session.run(cutSelection);
  if (!leavesRow) day.session.run(removeRow);
  day.goTo(to);
  day.session.run(pasteClip(clip));
  return leavesRow ? 2 : 3;
};

/**
 * Copies the rows from one item to the last one named and pastes them with the caret in the row of
 * another, above which they land: August pasted at Total comes before the total. The paste is the
 * one step to undo.
 */
const copy =
  (item: string, to: string, last = item) =>
  (day: Day) => {
    day.selectRows(item, last);
    const clip = clipOf(day.session.snapshot)!;
    day.goTo(to);
    day.session.run(pasteClip(clip));
    return 1;
  };

/** Copies the first item, or only its cells from this one on, into the same cells of a new row below it. */
const copyIntoCells = (from: number) => (day: Day) => {
  // Counts paragraphs, which works because the table comes first and has four cells of one
  // paragraph in each row. Row 1 from cell 1 is the slice from 5 to 8: number, price and amount of
  // the first item.
  const select = (row: number) => {
    const cells = allParagraphsOf(day.session.snapshot.state).slice(row * 4 + from, row * 4 + 4);
    const head = { key: cells.at(-1)!.key, offset: plainTextOf(cells.at(-1)!).length };
    day.session.select({ anchor: { key: cells[0]!.key, offset: 0 }, head });
  };
  select(1);
  const clip = clipOf(day.session.snapshot)!;
  // Runs while the first item is still selected, so the new row becomes row 2, which is selected
  // next. Adding and pasting make the two steps that are returned.
  day.session.run(addRow("below"));
  select(2);
  day.session.run(pasteClip(clip));
  return 2;
};

const add = (command: Command, at: string) => (day: Day) => {
  day.goTo(at);
  day.session.run(command);
  return 1;
};

// The number is how many formulas are left after everything is accepted; the invoice starts with
// six. A copied item or sum adds its own, so the last item with the sum makes eight and all three
// items with the sum make ten. A copied tax adds none in either place.
test.each<[string, number, (day: Day) => number]>([
  ["a row above the first item", 6, add(addRow("above"), "Coffee")],
  ["a row between items", 6, add(addRow("below"), "Tea")],
  ["a column", 6, add(addColumn("left"), "Number")],
  ["moving the last item to the top", 6, move("Milk", "Coffee", true)],
  ["moving the first item to the end", 6, move("Coffee", "Sum", true)],
  ["moving the first item to the end without its row", 6, move("Coffee", "Sum", false)],
  ["moving an item to the top without its row", 6, move("Tea", "Coffee", false)],
  ["copying an item into the cells of a new row", 7, copyIntoCells(0)],
  ["copying an item below the sum", 7, copy("Tea", "Total")],
  ["copying the sum to the top", 7, copy("Sum", "Coffee")],
  ["copying the tax to the items", 6, copy("Tax", "Milk")],
  ["copying the tax below the last item", 6, copy("Tax", "Sum")],
  ["copying an item with the sum", 8, copy("Milk", "Total", "Sum")],
  ["copying all items with the sum", 10, copy("Coffee", "Total", "Sum")],
])("other programs work out what a table shows after %s", async (name, count, work) => {
  for (const isTracked of [false, true]) {
    const document = await openFixture(INVOICE);
    const day = sessionOf(document, isTracked);
    const check = async () => {
      // The code stands on both sides of the comparison so that a failure tells which formula is
      // off. Amounts are compared approximately, as products like 136.5*0.2 are floating point.
      const all = await workedOut(document);
      for (const [code, result, shown] of all)
        expect([code, result]).toEqual([code, expect.closeTo(shown)]);
      return all;
    };
    const original = await check();
    const steps = work(day);
    const changed = await check();
    // Undoes as many steps as the change reported; a wrong count would show up as a difference
    // from the original.
    for (let step = 0; step < steps; step++) day.session.travel("undo");
    expect(await check()).toEqual(original);
    for (let step = 0; step < steps; step++) day.session.travel("redo");
    expect(await check()).toEqual(changed);
    await decideAll(document, "reject");
    // Columns are never tracked.
    const isRejected = isTracked && name !== "a column";
    // Untracked changes have nothing to reject and stay as they are; tracked ones have to return
    // to the original codes and amounts, not just to amounts that fit each other.
    expect(await check()).toEqual(isRejected ? original : changed);
    // Takes the rejection back, so that there are tracked changes again for the accepting below.
    if (isRejected) day.session.travel("undo");
    await decideAll(document, "accept");
    expect(await check()).toHaveLength(count);
  }
});

test("a total that was cut shows where it is pasted what its cells give by then", async () => {
  const document = await openFixture(INVOICE);
  const day = sessionOf(document, false);
  day.selectRows("Total");
  const clip = clipOf(day.session.snapshot)!;
  day.session.run(cutSelection);
  day.session.run(removeRow);
  day.goTo("10.50");
  // The caret stands before 10.50, so this makes the price 110.50 while the total is only in the
  // clip.
  day.session.type("1");
  day.goTo("Tax");
  day.session.run(pasteClip(clip));
  for (const [code, result, shown] of await workedOut(document))
    expect([code, result]).toEqual([code, expect.closeTo(shown)]);
  // The milk now costs 3 * 110.50 = 331.50, the sum is 63 + 42 + 331.50 = 436.50 and the tax
  // 87.30, which makes 523.80. The 163.80 from the time of the cut would be wrong here.
  expect(day.find("523.80")).toBeDefined();
});

test.each([0, 1, 2, 3])(
  "an item whose cells from %i on are copied into a new row has an amount of its own",
  async (from) => {
    const document = await openFixture(INVOICE);
    const day = sessionOf(document, false);
    copyIntoCells(from)(day);
    // The first code in the invoice begins with a blank, hence the trim. The second formula is the
    // one in the new row, and it has to use row 3 even where the amount was the only cell copied.
    const codes = formulasOf(day.session.snapshot.state).map(({ field }) => field.code.trim());
    expect(codes.slice(0, 2)).toEqual(["=B2*C2", "=B3*C3"]);
  },
);

/**
 * Two shares follow the same pattern: the first reference moves with the row while B7 and B8 stay,
 * as they hold the 30 and 100 by which every share is split. A copy for the third item therefore
 * needs B4*B7/B8, which is 20*30/100 = 6.00.
 */
const OFFER = [
  table([
    ["Cost", "House", "Flat 1", "Flat 2"],
    ["Roof", "100.00", formula("=ROUND(B2*B7/B8,2)", "30.00"), "10.00"],
    ["Lift", "50.00", formula("=ROUND(B3*B7/B8,2)", "15.00"), "5.00"],
    ["Sweep", "20.00", "", "2.00"],
    ["Sum", formula("=SUM(ABOVE)", "170.00"), formula("=SUM(C2:C4)", "45.00"), ""],
    ["Month", formula("=B5/12", "14.17"), formula("=C5/12", "3.75"), ""],
    ["Flat", "30", "", ""],
    ["House", "100", "", ""],
  ]),
];

/**
 * From June on, a balance is the one above plus what is due minus what is paid: 0, then 0 + 10 - 8
 * = 2, 2 + 10 - 9 = 3 and 3 + 10 - 4 = 9. May has no balance before it, so its formula is shorter.
 */
const MONTHS = [
  ["Month", "Due", "Paid", "Open"],
  ["May", "10.00", "10.00", formula("=B2-C2", "0.00")],
  ["June", "10.00", "8.00", formula("=D2+B3-C3", "2.00")],
  ["July", "10.00", "9.00", formula("=D3+B4-C4", "3.00")],
  ["August", "10.00", "4.00", formula("=D4+B5-C5", "9.00")],
];

// Row and column name the target cell, counted from zero with the heading as row 0, so [3, 2] is
// C4. The sums have to take the column they land in: 10 + 5 + 2 = 17. July's balance copied to
// September reads the row above its new place: 9 + 10 - 10 = 9.
test.each<[string, typeof OFFER, string, [row: number, column: number], string, string]>([
  ["a share below the others", OFFER, "15.00", [3, 2], "=ROUND(B4*B7/B8,2)", "6.00"],
  ["a sum beside it", OFFER, "45.00", [4, 3], "=SUM(D2:D4)", "17.00"],
  ["a sum of what is above it", OFFER, "170.00", [4, 3], "=SUM(ABOVE)", "17.00"],
  [
    "a balance below it",
    [table([...MONTHS, ["September", "10.00", "10.00", ""]])],
    "3.00",
    [5, 3],
    "=D5+B6-C6",
    "9.00",
  ],
])(
  "a formula that is copied along its row or column calculates there: %s",
  async (_, blocks, shown, [row, column], code, expected) => {
    const document = await openFixture(blocks);
    const { session, find } = sessionOf(document, false);
    const { key } = find(shown);
    // Selects just the text inside one cell, not a row.
    session.select({ anchor: { key, offset: 0 }, head: { key, offset: shown.length } });
    const clip = clipOf(session.snapshot)!;
    // Looks the cell up in the current state each time, because the formula is found below by
    // comparing cells by identity. It takes the table from the first formula, so the table under
    // test has to hold that one.
    const cellAt = () => cellRowsOf(formulasOf(session.snapshot.state)[0]!.table!)[row]![column]!;
    session.select(caretAt(paragraphsOf(cellAt())[0]!.key, 0));
    session.run(pasteClip(clip));
    const pasted = formulasOf(session.snapshot.state).find(({ cell }) => cell === cellAt())!;
    expect([pasted.field.code.trim(), pasted.field.text]).toEqual([code, expected]);
  },
);

/** Writes a month below June, for which this balance is copied. */
const writeMonth = (balance: string) => (day: Day) => {
  day.goTo("June");
  day.session.run(addRow("below"));
  // Row 3 is the new one, after the heading, May and June. The keys of its cells are kept before
  // the paste, and the later selections rely on them.
  const cells = cellRowsOf(formulasOf(day.session.snapshot.state)[0]!.table!)[3]!;
  const [due, open] = [cells[1]!, cells[3]!].map((cell) => paragraphsOf(cell)[0]!.key);
  const { key } = day.find(balance);
  day.session.select({ anchor: { key, offset: 0 }, head: { key, offset: 4 } });
  const clip = clipOf(day.session.snapshot)!;
  day.session.select(caretAt(open!, 0));
  day.session.run(pasteClip(clip));
  day.session.select(caretAt(due!, 0));
  // The new month owes 5 and has paid nothing, so its balance is 2 + 5 = 7. July and August then
  // follow with 8 and 14, whether June's or July's balance was copied.
  day.session.type("5");
};

// The lists hold the balances from top to bottom and then the total, which repeats the last
// balance. Without July, August takes over June's 2.00 and gives 2 + 10 - 4 = 8.00. With June
// copied before July, 2 is added once more: 4, 5 and 11. An amount typed below August is not a
// formula, so it adds no entry and the total stays at August's 9.00.
test.each<[string, (day: Day) => unknown, string[]]>([
  [
    "is removed",
    (day) => {
      day.goTo("July");
      day.session.run(removeRow);
    },
    ["0.00", "2.00", "8.00", "8.00"],
  ],
  [
    "is removed at the end",
    (day) => {
      day.goTo("August");
      day.session.run(removeRow);
    },
    ["0.00", "2.00", "3.00", "3.00"],
  ],
  ["is added", copy("June", "July"), ["0.00", "2.00", "4.00", "5.00", "11.00", "11.00"]],
  [
    "is added at the end",
    copy("August", "Total"),
    ["0.00", "2.00", "3.00", "9.00", "15.00", "15.00"],
  ],
  [
    "is written between the others",
    writeMonth("2.00"),
    ["0.00", "2.00", "7.00", "8.00", "14.00", "14.00"],
  ],
  [
    "is written with the next balance",
    writeMonth("3.00"),
    ["0.00", "2.00", "7.00", "8.00", "14.00", "14.00"],
  ],
  [
    "is followed by an amount that is no balance",
    (day) => {
      day.goTo("August");
      day.session.run(addRow("below"));
      const row = cellRowsOf(formulasOf(day.session.snapshot.state)[0]!.table!)[5]!;
      day.session.select(caretAt(paragraphsOf(row[3]!)[0]!.key, 0));
      day.session.type("5.00");
    },
    ["0.00", "2.00", "3.00", "9.00", "9.00"],
  ],
])("the balances of a ledger go on when a month %s", async (_, change, expected) => {
  for (const isTracked of [false, true]) {
    // Names the last balance directly, so it has to move on when a month is added below August and
    // back when August goes.
    const total = ["Total", "", "", formula("=D5", "9.00")];
    const document = await openFixture([table([...MONTHS, total])]);
    const day = sessionOf(document, isTracked);
    // A row removed under tracking is still in the state, so its deleted formula has to be left
    // out for both modes to give the same list.
    const balances = () =>
      formulasOf(day.session.snapshot.state).flatMap(({ field }) =>
        field.isDeleted ? [] : field.text,
      );
    change(day);
    expect(balances()).toEqual(expected);
    // Goes back to the very start, as the changes differ in how many steps they take.
    while (day.session.canTravel("undo")) day.session.travel("undo");
    expect(balances()).toEqual(["0.00", "2.00", "3.00", "9.00", "9.00"]);
    while (day.session.canTravel("redo")) day.session.travel("redo");
    await decideAll(document, "accept");
    expect(balances()).toEqual(expected);
  }
});

// The last balance depends on which months go. Without June and July, August continues from May's
// 0 and gives 6.00. Without June and May, July starts anew with 10 - 9 = 1 and August gives 7.00.
test.each([
  ["June", "July", "6.00"],
  ["June", "May", "7.00"],
])(
  "the balances of a ledger are as before when the removal of %s and %s is rejected",
  async (first, second, expected) => {
    const document = await openFixture([table(MONTHS), paragraph("End")]);
    const day = sessionOf(document, true);
    // Rows whose removal is only tracked are included here, which is why just the last balance is
    // compared before the decision.
    const balances = () => formulasOf(storeOf(document).state).map(({ field }) => field.text);
    for (const month of [first, second]) {
      day.goTo(month);
      day.session.run(removeRow);
    }
    expect(balances().at(-1)).toBe(expected);
    await decideAll(document, "reject");
    expect(balances()).toEqual(["0.00", "2.00", "3.00", "9.00"]);
  },
);

test("the balances of a ledger with the newest month on top go on when months are removed", async () => {
  // The balances run upwards: a formula takes the balance from the row below. Removing July
  // therefore has to link August to June, which gives 2 + 10 - 4 = 8.00, and removing August
  // leaves the others alone.
  const document = await openFixture([
    table([
      ["Month", "Due", "Paid", "Open"],
      ["August", "10.00", "4.00", formula("=D3+B2-C2", "9.00")],
      ["July", "10.00", "9.00", formula("=D4+B3-C3", "3.00")],
      ["June", "10.00", "8.00", formula("=D5+B4-C4", "2.00")],
      ["May", "10.00", "10.00", formula("=B5-C5", "0.00")],
    ]),
  ]);
  const day = sessionOf(document, false);
  const balances = () => formulasOf(day.session.snapshot.state).map(({ field }) => field.text);
  for (const [month, expected] of [
    ["July", ["8.00", "2.00", "0.00"]],
    ["August", ["2.00", "0.00"]],
  ] as const) {
    day.goTo(month);
    day.session.run(removeRow);
    expect(balances()).toEqual(expected);
  }
});

test("a formula whose cells are gone becomes text, and sums shrink with their rows", async () => {
  const document = await openFixture(INVOICE);
  const day = sessionOf(document, false);
  const codes = async () => (await workedOut(document)).map(([code]) => code);
  for (const item of ["Coffee", "Tea"]) {
    day.goTo(item);
    day.session.run(removeRow);
  }
  // Milk has moved up to row 2 and keeps its lower case letters. The sum's range has shrunk to the
  // one row that is left.
  expect(await codes()).toEqual(["=b2*c2", "=SUM(D2:D2)", "=D3*0.2", "=D3 + D4"]);
  day.goTo("Sum");
  day.session.run(removeRow);
  // Tax and total both referred to the removed sum, so neither is a formula now.
  expect(await codes()).toEqual(["=b2*c2"]);
  // The total stays as text with its last result, 31.50 + 6.30.
  expect(day.find("37.80")).toBeDefined();
});

const product = (row: number, result: string) => formula(`=B${row}*C${row}`, result);
const ITEMS = [
  ["Item", "Number", "Price", "Amount"],
  ["Coffee", "3", "21.00", product(2, "63.00")],
  ["Tea", "2", "21.00", product(3, "42.00")],
  ["Sum", "", "", formula("=SUM(D2:D3)", "105.00")],
];
/**
 * The first balance is plain text, and empty cells count as nothing: 100 + 0 - 30 = 70.
 */
const ACCOUNT = [
  ["Date", "In", "Out", "Balance"],
  ["May", "100.00", "", "100.00"],
  ["June", "", "30.00", formula("=D2+B3-C3", "70.00")],
];
/**
 * Both shares use the rate in the last row, so a row added above it shifts that reference from B3
 * to B4.
 */
const SHARES = [
  ["Ann", "200.00", formula("=B1*B3", "20.00")],
  ["Ben", "300.00", formula("=B2*B3", "30.00")],
  ["Rate", "10%", ""],
];

// The number is the index at which the rows go in, with the heading as 0; the last list is what
// their last cells should hold. An amount becomes a formula if the pattern beside it gives just
// that: 2 * 3.50 fits 7.00 and also 7, and 1.25 * 0.35 = 0.4375 fits 0.44. It stays text where it
// does not fit, as with 5.00 for 2 * 3.00 or 10 for 3 * 3.50, where it holds words, or where it
// merely repeats the sum.
test.each<[string, string[][], number, string[][], string[]]>([
  ["an item", ITEMS, 3, [["Cake", "2", "3.50", "7.00"]], ["=B4*C4"]],
  ["an item on top", ITEMS, 1, [["Cake", "2", "3.50", "7"]], ["=B2*C2"]],
  [
    "several items, one at a flat rate",
    ITEMS,
    2,
    [
      ["Cake", "2", "3.50", "7.00"],
      ["Delivery", "2", "3.00", "5.00"],
      ["Salt", "1.25", "0.35", "0.44"],
    ],
    ["=B3*C3", "5.00", "=B5*C5"],
  ],
  [
    "an item between one at a flat rate and a discount",
    [
      ...ITEMS.slice(0, 3),
      ["Delivery", "2", "3.00", "5.00"],
      ["Discount", "10%", "", formula("=-SUM(D2:D4)*B5", "-11.00")],
    ],
    4,
    [["Cake", "2", "3.50", "7.00"]],
    ["=B5*C5"],
  ],
  ["an item that repeats the sum", ITEMS, 4, [["To pay", "", "", "105.00"]], ["105.00"]],
  ["a rounded amount", ITEMS, 3, [["Cake", "3", "3.50", "10"]], ["10"]],
  ["words", ITEMS, 3, [["Cake", "2", "3.50", "7.00 (to be agreed)"]], ["7.00 (to be agreed)"]],
  [
    "payments",
    ACCOUNT,
    3,
    [
      ["July", "", "20.00", "50.00"],
      ["August", "5.00", "", "55.00"],
    ],
    ["=D3+B4-C4", "=D4+B5-C5"],
  ],
  ["a share by a rate that stands elsewhere", SHARES, 2, [["Cem", "50.00", "5.00"]], ["=B3*B4"]],
  [
    "a share of a total that is named by its bookmark",
    [
      [
        "Total",
        "",
        paragraph(
          `<w:bookmarkStart w:id="1" w:name="Costs"/>${run("200")}<w:bookmarkEnd w:id="1"/>`,
        ),
      ],
      ["Ann", "10", formula("=Costs*B2/100", "20")],
    ],
    2,
    [["Ben", "15", "30"]],
    ["=Costs*B3/100"],
  ],
  [
    "an amount with a currency before it",
    [["2", "3", paragraph([run("€ "), field("=A1*B1", "6")])]],
    1,
    [["4", "5", "€ 20"]],
    ["=A2*B2"],
  ],
  [
    "what the cells beside it give",
    [["2", "3", formula("=PRODUCT(LEFT)", "6")]],
    1,
    [["4", "5", "20"]],
    ["=PRODUCT(LEFT)"],
  ],
])("the agent adds %s to a table that calculates", async (_, rows, at, added, expected) => {
  // With an author the additions are tracked and can be rejected; without one they simply stay, so
  // the original is compared only in the tracked case.
  for (const author of [undefined, "Ann"]) {
    const document = await openFixture([table(rows), paragraph("End")]);
    const original = lastCellsIn(document);
    await edit(document, (draft) => addRows(draft, at, added), author);
    const file = await reopened(document);
    expect(lastCellsIn(file).slice(at, at + added.length)).toEqual(expected);
    const texts = allParagraphsOf(storeOf(file).state).map(plainTextOf);
    // The agent's texts have to survive as written: a 7 that became a formula must not turn into
    // 7.00.
    expect(texts).toEqual(expect.arrayContaining(added.flat()));
    await decideAll(file, "reject");
    if (author) expect(lastCellsIn(file)).toEqual(original);
  }
});

test("an item that the agent puts in the place of the only one calculates like that", async () => {
  const sum = ["Sum", "", "", formula("=SUM(D2:D2)", "63.00")];
  const document = await openFixture([table([...ITEMS.slice(0, 2), sum]), paragraph("End")]);
  await edit(document, (draft) => tableIn(draft).removeRow(1), "Ann");
  // The removed item still takes up row 1 as a tracked deletion, so index 2 lies between it and
  // the sum. Once accepted, the new item is in row 2 and has to have the formula of the one it
  // replaces.
  await edit(document, (draft) => addRows(draft, 2, [["Cake", "2", "3.50", "7.00"]]), "Ann");
  await decideAll(document, "accept");
  expect(lastCellsIn(document)).toEqual(["Amount", "=B2*C2", "=SUM(D2:D2)"]);
});

// The fee fits the ledger, as 2 + 5 = 7, so July goes on from it with 8, August with 14, and the
// total follows. September's 9 + 10 = 19 comes after August, so the total has to move on to it.
test.each([
  [3, ["Fee", "5.00", "", "7.00"], ["0.00", "2.00", "7.00", "8.00", "14.00", "14.00"]],
  [5, ["September", "10.00", "", "19.00"], ["0.00", "2.00", "3.00", "9.00", "19.00", "19.00"]],
])("balances go on with a row that the agent adds as number %d", async (at, row, expected) => {
  const total = ["Total", "", "", formula("=D5", "9.00")];
  const document = await openFixture([table([...MONTHS, total]), paragraph("End")]);
  const balances = () => formulasOf(storeOf(document).state).map(({ field }) => field.text);
  await edit(document, (draft) => addRows(draft, at, [row]), "Ann");
  expect(balances()).toEqual(expected);
  await decideAll(document, "reject");
  expect(balances()).toEqual(["0.00", "2.00", "3.00", "9.00", "9.00"]);
});

/**
 * Expects the table to be the first block of the body and throws otherwise.
 */
function tableIn(draft: Draft) {
  const [block] = draft.body().content().blocklevels();
  if (block?.type !== "table") throw new Error("There is no table.");
  return block;
}

/**
 * Raises the index with every row, so that the rows end up in the order given instead of reversed.
 */
function addRows(draft: Draft, at: number, rows: readonly string[][]): void {
  for (const [index, texts] of rows.entries())
    tableIn(draft).addRow(
      at + index,
      texts.map((text) => [{ text, bold: false, italic: false }]),
    );
}

/** The formula or text in the last cell of each row of the first table. */
function lastCellsIn(document: InkwrightDocument): string[] {
  const { state } = storeOf(document);
  // Cells serve as keys by identity, so the formulas and the rows walked below have to come from
  // the same state.
  const codes = new Map(formulasOf(state).map(({ cell, field }) => [cell, field.code]));
  return rowsOf(blocksOf(bodyOf(state))[0]!).map((row) => {
    const cell = cellsOf(row).at(-1)!;
    return codes.get(cell) ?? paragraphsOf(cell).map(plainTextOf).join();
  });
}

// Each tax refers to the cell right above it, just as a running balance would. A row put between
// the sum and its tax must not be taken for the next balance, so the tax goes on reading B2, the
// sum. The argument is the row of the work, counted from one.
test("the taxes of several sums are no balances", async () => {
  const section = (row: number) => [
    ["Work", "100.00"],
    ["Net", formula(`=SUM(B${row}:B${row})`, "100.00")],
    ["VAT", formula(`=B${row + 1}*0.2`, "20.00")],
  ];
  const document = await openFixture([table([...section(1), ...section(4)]), paragraph("End")]);
  await edit(document, (draft) => addRows(draft, 2, [["Paid", "-50.00"]]));
  expect(lastCellsIn(document)[3]).toBe("=B2*0.2");
});

test("totals that the agent corrects together with their items go on following these", async () => {
  for (const author of [undefined, "Ann"]) {
    const document = await openFixture(INVOICE);
    const correct = (draft: Draft) => {
      // Adds 2 * 5.00 = 10.00, so 146.50 and 29.30 are what the formulas give, too. The right
      // total would be 175.80.
      addRows(draft, 4, [["Salt", "2", "5.00", "10.00"]]);
      draft.replaceText("136.50", "146.50");
      draft.replaceText("27.30", "29.30");
      // That is a mistake, which stays.
      draft.replaceText("163.80", "175.00");
    };
    await edit(document, correct, author);
    await decideAll(document, "accept");
    // Doubles the price of the salt, which raises its amount to 20.00, the sum to 156.50 and the
    // tax to 31.30. The pattern matches the whole text so that it hits nothing else.
    await edit(document, (draft) => draft.replaceText(/^5\.00$/, "10.00"));
    const texts = allParagraphsOf(storeOf(document).state).map(plainTextOf);
    // The amount stands three paragraphs after the name, at the end of a row of four cells.
    expect(["Sum", "Tax", "Total"].map((name) => texts[texts.indexOf(name) + 3])).toEqual([
      "156.50",
      "31.30",
      "175.00",
    ]);
  }
});

test("a total that the agent corrects wherever it stands goes on following its items there", async () => {
  // The bookmark encloses the formula, so the REF field in the paragraph below repeats its result.
  const total = `<w:bookmarkStart w:id="1" w:name="Total"/>${field("=A1*B1", "900.00")}<w:bookmarkEnd w:id="1"/>`;
  for (const author of [undefined, "Ann"]) {
    const document = await openFixture([
      table([["2", "450.00", paragraph(total)]]),
      paragraph(["Pay ", field("REF Total", "900.00"), " now"]),
    ]);
    const correct = (draft: Draft) => {
      draft.replaceText("450.00", "600.00");
      // Replaces the amount in the table and in the sentence. It equals 2 * 600.00 apart from how
      // it is written, so both have to stay fields: the next change of price brings them to
      // 1400.00.
      draft.replaceText("900.00", "1,200.00");
    };
    await edit(document, correct, author);
    await decideAll(document, "accept");
    await edit(document, (draft) => draft.replaceText("600.00", "700.00"));
    const file = await reopened(document);
    const texts = () => allParagraphsOf(storeOf(file).state).map(plainTextOf);
    expect(texts()).toEqual(["2", "700.00", "1400.00", "Pay 1400.00 now"]);
    // Who only wants it written otherwise gets that.
    await edit(file, (draft) => draft.replaceText("1400.00", "1,400.00"));
    expect(texts()).toEqual(["2", "700.00", "1,400.00", "Pay 1,400.00 now"]);
  }
});

test("the amount of an item that the agent has added follows its number", async () => {
  const document = await openFixture([table(ITEMS), paragraph("End")]);
  const day = sessionOf(document, false);
  const written = [["Cake", "2", "3.50", "7.00"]];
  await edit(document, (draft) => addRows(draft, 3, written), "Ann");
  // Paragraph 13 is the number of the new item: three rows of four cells come before its name at
  // 12.
  const { key } = allParagraphsOf(day.session.snapshot.state)[13]!;
  day.session.select({ anchor: { key, offset: 0 }, head: { key, offset: 1 } });
  day.session.type("3");
  expect(day.find("10.50")).toBeDefined();
  // The item now gives 3 * 3.50 = 10.50, and the sum takes it in: 63 + 42 + 10.50.
  expect(day.find("115.50")).toBeDefined();
});

test("amounts stay right where the agent adds and removes items and corrects the sums, however that is decided", async () => {
  const runs = (texts: string[]) => texts.map((text) => [{ text, bold: false, italic: false }]);
  // In both changes the corrected figures are what the formulas would give: with the salt 136.50 +
  // 42 = 178.50, without the tea 136.50 - 42 = 94.50, with tax and total to match.
  const changes: ((draft: Draft) => void)[] = [
    (draft) => {
      tableIn(draft).addRow(1, runs(["Salt", "2", "21", "42"]));
      draft.replaceText("136.50", "178.50");
      draft.replaceText("27.30", "35.70");
      draft.replaceText("163.80", "214.20");
    },
    (draft) => {
      tableIn(draft).removeRow(2);
      draft.replaceText("136.50", "94.50");
      draft.replaceText("27.30", "18.90");
      draft.replaceText("163.80", "113.40");
    },
  ];
  for (const change of changes) {
    for (const decision of ["accept", "reject"] as const) {
      const document = await openFixture(INVOICE);
      await edit(document, change, "Ann");
      await decideAll(document, decision);
      const all = await workedOut(document);
      // Without this, the loop below would pass if the formulas had been lost as text.
      expect(all.length).toBeGreaterThan(1);
      for (const [code, result, shown] of all)
        expect([code, result]).toEqual([code, expect.closeTo(shown)]);
    }
  }
});

test("a copied sum of what stands above it goes on only where all of that was copied, too", async () => {
  const rows = [["2"], ["3"], [formula("=SUM(ABOVE)", "5")]];
  const document = await openFixture([table(rows), paragraph("End")]);
  const day = sessionOf(document, false);
  const codes = () => formulasOf(day.session.snapshot.state).map(({ field }) => field.code);
  // The sum copied alone would have nothing above it in its new place, so only the original counts
  // as a formula. Copied with both numbers it stays one, which makes two.
  for (const [from, count] of [
    ["5", 1],
    ["2", 2],
  ] as const) {
    day.selectRows(from, "5");
    const clip = clipOf(day.session.snapshot)!;
    day.goTo("End");
    day.session.run(pasteClip(clip));
    expect(codes()).toHaveLength(count);
    // Takes the paste back so that the second round starts from the same document.
    day.session.travel("undo");
  }
});

test("sums take in a row again that comes back after a colleague has changed the others", async () => {
  const document = await openFixture(INVOICE);
  const day = sessionOf(document, false);
  const codes = () => formulasOf(day.session.snapshot.state).map(({ field }) => field.code.trim());
  day.goTo("Tea");
  day.session.run(removeRow);
  // A reopened copy has a store of its own, so the colleague's changes do not reach this session
  // before takeIn.
  const colleague = await reopened(document);
  const theirs = sessionOf(colleague, false);
  theirs.goTo("Milk");
  theirs.session.run(removeRow);
  theirs.goTo("Coffee");
  theirs.session.run(addRow("above"));
  day.session.takeIn(storeOf(await reopened(colleague)));
  // The colleague's new row is row 2 and the coffee row 3; tea and milk are gone, so the sum
  // stands in row 4.
  expect(codes()).toEqual(["=B3*C3", "=SUM(D2:D3)", "=D4*0.2", "=D4 + D5"]);
  // The session can still undo its own removal on top of the colleague's changes. Tea returns
  // below the coffee as row 4, its formula moves there from row 3, and the sum reaches down to it
  // again.
  day.session.travel("undo");
  const product = '=PRODUCT(B4:C4) \\# "0.00"';
  expect(codes()).toEqual(["=B3*C3", product, "=SUM(D2:D4)", "=D5*0.2", "=D5 + D6"]);
});

test("a table can have any number of formulas", () => {
  const sum = parseXml(
    '<w:p><w:fldSimple w:instr="=A1"><w:r><w:t>1</w:t></w:r></w:fldSimple></w:p>',
  );
  // Repeats one and the same node, so formulas have to be counted by where they stand and not by
  // identity. With this many, passing them as the arguments of a single call, as in push(...list),
  // could overflow the stack.
  const cell = element("w:tc", undefined, Array(150_000).fill(sum));
  const table = element("w:tbl", undefined, [element("w:tr", undefined, [cell])]);
  expect(formulasIn(element("w:body", undefined, [table]))).toHaveLength(150_000);
});
