/*
 * Checks how tables are recovered from PDF pages that carry nothing but texts at coordinates. Most
 * tests describe rows of cells and pass them to one helper, which draws them into a new document,
 * reads it back through the real reader and flattens the blocks into strings. In these strings " |
 * " parts the cells, and a line in round brackets names the headings that hold from there on.
 * Tests that need the raw headings of a block, or its page, call the reader themselves. Expected
 * strings depend on exact positions, since a shift of a point or two can change which texts touch,
 * so widths and steps are part of each case.
 */
import { degrees, PDFDocument, StandardFonts } from "@cantoo/pdf-lib";
import { samplePdf } from "@kyr/test-kit/sample-pdf.ts";
import { expect, test } from "vitest";
import { readPages } from "./document-text.ts";
import { withPdf } from "./open-pdf.ts";

/** Where a column's cells begin or end, or their middle. */
type Column = ["left" | "middle" | "right", x: number];

/**
 * One line of a drawn page. Cells are matched to columns by their place in the list, so an empty
 * string draws nothing but keeps the later cells in their columns: ["Fines", "", "300", ""] puts
 * 300 at the third column. A row may have fewer cells than there are columns, but not more,
 * because each cell looks up its own column.
 */
interface Row {
  cells: readonly string[];
  /** The number of a note, raised behind its last cell. */
  note?: string;
  /**
   * Replaces the columns of the whole table for this row, which lets headings, titles or notes
   * stand elsewhere than the cells below them. It needs an entry for each cell of the row, the
   * empty ones included.
   */
  columns?: readonly Column[];
  isBold?: boolean;
  /** Its texts are drawn word by word. */
  isInWords?: boolean;
  /** Its texts run upwards. */
  isTurned?: boolean;
  /** How far it lies below the row before it, in points. */
  step?: number;
  /**
   * Starts a new page before the row is drawn. The step still counts from the top, so with the
   * default step the row lands at 784 there, as the first row of a document does.
   */
  isOnNextPage?: boolean;
}

/** What is read from pages with these rows: the shown text of each block, below its headings if they change. */
async function shownOf(rows: readonly Row[], columns: readonly Column[]): Promise<string[]> {
  // Each call builds its own document, so cases that run in a loop can't pass headings on to each
  // other.
  const pdf = await PDFDocument.create();
  let page = pdf.addPage([595, 842]);
  const plain = await pdf.embedFont(StandardFonts.Helvetica);
  const bold = await pdf.embedFont(StandardFonts.HelveticaBold);
  // PDF coordinates grow upwards from the bottom of the page. The step is taken off before a row
  // is drawn, so the first row with the default step of 16 stands at 784 and the second at 768.
  let y = 800;
  for (const row of rows) {
    if (row.isOnNextPage) [page, y] = [pdf.addPage([595, 842]), 800];
    // The row's own columns win over those of the table, and a missing step counts as 16. A
    // negative step moves the row up again, which one test uses to draw headings that stand
    // between two lines of another.
    const { cells, note, columns: own = columns, isBold, isInWords, isTurned, step = 16 } = row;
    const font = isBold ? bold : plain;
    const rotate = degrees(isTurned ? 90 : 0);
    y -= step;
    for (const [place, text] of cells.entries()) {
      // The place counts empty cells too. Without an entry for it in the columns the lookup gives
      // undefined and taking it apart throws, so a mistake in a test's rows shows at once instead
      // of drawing at a wrong place.
      const [side, x] = own[place]!;
      const width = font.widthOfTextAtSize(text, 10);
      // How far the text's left edge lies before the given x. "300" in Helvetica at size 10 is
      // 16.68 points wide, so at the right of 400 it begins at 383.32, and in the middle of 400 at
      // 391.66.
      const offset = { left: 0, middle: width / 2, right: width }[side];
      let left = x - offset;
      // Drawing word by word gives the reader several texts for one cell, set apart by the width
      // of a space, where it otherwise gets a single text with the spaces inside. The result looks
      // the same on the page, but the reader has to join the words itself.
      for (const part of isInWords ? text.split(" ") : [text]) {
        // An empty cell still yields one empty part, which is skipped here so that no empty text
        // gets into the document.
        if (part) page.drawText(part, { x: left, y, size: 10, font, rotate });
        left += font.widthOfTextAtSize(`${part} `, 10);
      }
      // Taken from the full width rather than from the running left edge, which after the loop
      // lies one space too far to the right. The note therefore touches its amount, raised by 4
      // points and in size 6, as a footnote's number is.
      const end = x - offset + width;
      if (note && place === cells.length - 1)
        page.drawText(note, { x: end, y: y + 4, size: 6, font });
    }
  }
  const pages = await withPdf(await pdf.save(), readPages);
  // Lives outside the loops over pages and blocks, so headings that merely go on across a page
  // break are not listed a second time.
  let above: string | undefined;
  return pages
    .flatMap(({ blocks }) => blocks)
    .flatMap(({ text, shown = text, columns: headings }) => {
      // Headings are listed when they differ from those of the block before. A block without
      // headings, with undefined or an empty string, adds no line but is remembered, so a title
      // between two sections makes the same headings appear again below it. Expected lists with
      // two equal bracketed lines rest on this.
      const isSame = headings === above;
      above = headings;
      return isSame || !headings ? shown : [`(${headings})`, shown];
    });
}

/**
 * Five columns as on a bank statement: two texts that begin at 60 and 130, then three amounts that
 * end at 400, 470 and 540. Other tests derive their own columns with slice and with, which return
 * copies, so this shared list stays as it is.
 */
const STATEMENT: Column[] = [
  ["left", 60],
  ["left", 130],
  ["right", 400],
  ["right", 470],
  ["right", 540],
];

// Two tables with different columns on one page. The lower one draws nothing at 130 and nothing in
// the last place, so its row of four cells is read as three columns, and the raised 1 has to stay
// with 2025. An empty cell at the end keeps its mark, as in "Fines | 300 |".
test("each amount of a statement stands in its column, also beside an empty one", async () => {
  const rows = [
    { cells: ["Date", "Description", "Debit", "Credit", "Balance"] },
    { cells: ["02/03", "Brandt, invoice 114", "", "2,500.00", "14,500.00"] },
    { cells: ["05/03", "Rossi & Co., repair", "1,200.00", "", "13,300.00"] },
    { cells: ["Profit and loss by year"], step: 30 },
    { cells: ["in EUR", "", "2024", "2025"], note: "1", step: 20 },
    { cells: ["Legal fees", "", "", "5,000"] },
    { cells: ["Fines", "", "300", ""] },
  ];
  const headings = "Date | Description | Debit | Credit | Balance";
  // The headings come twice: first as the text of their own row, which has no headings above it,
  // then in brackets before the first row that stands below them.
  expect(await shownOf(rows, STATEMENT)).toEqual([
    headings,
    `(${headings})`,
    "02/03 | Brandt, invoice 114 | | 2,500.00 | 14,500.00",
    "05/03 | Rossi & Co., repair | 1,200.00 | | 13,300.00",
    "Profit and loss by year",
    "in EUR | 2024 | 2025¹",
    "(in EUR | 2024 | 2025¹)",
    "Legal fees | | 5,000",
    "Fines | 300 |",
  ]);
});

test("a table that goes on on the next page keeps its headings also below a title", async () => {
  // Cells begin at 72, 182 and 292. In these page lists a greater y lies lower on the page,
  // contrary to the coordinates the helper above draws with, so 716 is the row below 700 and 60 is
  // near the top of the next page.
  const row = (y: number, ...cells: string[]) =>
    cells.map((text, at) => ({ text, x: 72 + 110 * at, y }));
  const pages = [
    [...row(700, "Item", "2026", "2025"), ...row(716, "Cash", "1,200", "3,400")],
    [
      ...row(60, "Stock", "1,300", "3,500"),
      ...row(76, "Loans", "1,700", "3,900"),
      ...row(92, "Fixed assets"),
      ...row(108, "Land", "1,100", "3,100"),
      ...row(124, "Roads", "1,900", "3,600"),
    ],
  ];
  const [, next] = await withPdf(await samplePdf(pages), readPages);
  const headings = "Item | 2026 | 2025";
  // The title "Fixed assets" has no columns at all, hence undefined, and the two rows below it
  // must get the headings of the page before again. An empty string would mean something else: a
  // row in columns that has no headings above it.
  const columns = [headings, headings, undefined, headings, headings];
  expect(next!.blocks.map((block) => block.columns)).toEqual(columns);
});

// Pages two and three each leave one of the two middle columns empty, and page four uses both in
// turn. From its own page alone such a row looks like one of three columns, so the mark for the
// empty cell can come out right just with the columns known from the first page.
test("a page on which a column is empty keeps the other figures below their headings", async () => {
  // Empty cells are dropped after their place has been counted, so the others keep their x: in
  // ["Rent", "1,200", "", "9,100"] the last one still begins at 72 + 330 = 402.
  const row = (y: number, ...cells: string[]) =>
    cells.flatMap((text, at) => (text ? { text, x: 72 + 110 * at, y } : []));
  const pages = [
    [
      ...row(700, "Details", "Paid out", "Paid in", "Balance"),
      ...row(716, "Rent", "1,200", "", "9,100"),
    ],
    [...row(60, "Wages", "1,300", "", "7,800"), ...row(76, "Gas", "1,100", "", "6,700")],
    [...row(60, "Refund", "", "1,700", "8,400"), ...row(76, "Sale", "", "1,900", "9,300")],
    [...row(60, "Fee", "1,400", "", "8,900"), ...row(76, "Sale", "", "1,600", "9,500")],
  ];
  const [, ...next] = await withPdf(await samplePdf(pages), readPages);
  const columns = "Details | Paid out | Paid in | Balance";
  const blocks = next.flatMap((page) => page.blocks);
  expect(blocks.map((block) => [block.shown, block.columns])).toEqual([
    ["Wages | 1,300 | | 7,800", columns],
    ["Gas | 1,100 | | 6,700", columns],
    ["Refund | | 1,700 | 8,400", columns],
    ["Sale | | 1,900 | 9,300", columns],
    ["Fee | 1,400 | | 8,900", columns],
    ["Sale | | 1,600 | 9,500", columns],
  ]);
});

// Runs once for each alignment, because the edge on which the cells of a column agree differs:
// their left ends, their middles or their right ends. The column at 220 has figures on the first
// page and none on the second, and it must still be counted there.
test.each(["left", "middle", "right"] as const)(
  "a column aligned to the %s stays one on a later page that leaves it empty",
  async (side) => {
    // The first column holds the labels and stays at the left in each case; place 0 is falsy, so
    // the tested side applies from the second column on.
    const columns = [60, 150, 220, 290, 360, 430].map((x, at): Column => [at ? side : "left", x]);
    const headings = ["Test", "2 March", "9 March", "16 March", "23 March", "Range"];
    const rows: Row[] = [
      { cells: headings, isBold: true },
      { cells: ["Natrium", "139", "141", "138", "140", "136–145"] },
      { cells: ["Kalium", "4.1", "4.4", "4.8", "4.2", "3.5–5.1"] },
      { cells: ["Platelets", "248", "", "221", "287", "145–569"], isOnNextPage: true },
      { cells: ["Iron", "14.2", "", "11", "12.7", "10.6–28.3"] },
      { cells: ["Protein", "neg.", "", "neg.", "neg.", "neg."] },
    ];
    expect((await shownOf(rows, columns)).slice(-3)).toEqual([
      "Platelets | 248 | | 221 | 287 | 145–569",
      "Iron | 14.2 | | 11 | 12.7 | 10.6–28.3",
      "Protein | neg. | | neg. | neg. | neg.",
    ]);
  },
);

// The title is drawn as two texts, at 60 and 120, and the second is long enough to run across the
// places where the columns below end. Its distance to the headings is the usual 16 points, so
// nearness alone doesn't tell it from a first line of headings.
test("a title right above a table is no heading of its columns", async () => {
  const columns: Column[] = [60, 260, 340, 420].map((x, at) => [at ? "right" : "left", x]);
  const title: Row = {
    cells: ["Table 4.", "Employees of the firms in the northern regions, by sex and region"],
    columns: [
      ["left", 60],
      ["left", 120],
    ],
  };
  const table: Row[] = [
    { cells: ["Region", "Women", "Men", "Total"] },
    { cells: ["North", "1,204", "1,118", "2,322"] },
    { cells: ["South", "2,010", "1,998", "4,008"] },
  ];
  const headings = "Region | Women | Men | Total";
  // The same title is tried as whole texts and word by word, since single words can happen to
  // stand right above a column. Both must give one plain line without marks.
  for (const isInWords of [false, true])
    expect(await shownOf([{ ...title, isInWords }, ...table], columns)).toEqual([
      title.cells.join(" "),
      headings,
      `(${headings})`,
      "North | 1,204 | 1,118 | 2,322",
      "South | 2,010 | 1,998 | 4,008",
    ]);
});

// "60.00 12.50" is drawn as one text that ends at 470, so two amounts stand where one column is.
// That row is expected as plain text, without any mark, while the rows above and below it keep
// their cells.
test("a row whose amounts can't be told apart takes the columns from no other", async () => {
  const rows: Row[] = [
    { cells: ["Date", "Description", "Debit", "Credit", "Balance"] },
    { cells: ["02/03", "Rent", "1,200.00", "", "13,300.00"] },
    { cells: ["03/03", "Transfer", "", "60.00 12.50", "13,372.50"] },
    { cells: ["04/03", "Refund", "", "27.50", "13,400.00"] },
  ];
  // Bracketed lines are taken out here, because a row without headings in the middle of the table
  // can make them appear again, and this test is about the rows alone.
  expect((await shownOf(rows, STATEMENT)).filter((text) => !text.startsWith("("))).toEqual([
    "Date | Description | Debit | Credit | Balance",
    "02/03 | Rent | 1,200.00 | | 13,300.00",
    "03/03 Transfer 60.00 12.50 13,372.50",
    "04/03 | Refund | | 27.50 | 13,400.00",
  ]);
});

// The second page repeats the headings and then begins with "Tesla Grid Ltd", the rest of a text
// from the page before. Standing directly below "Details" it looks like a second line of that
// heading, but the last block must have exactly "Date | Details | Debit | Balance".
test("the rest of a row that goes on below the headings of the next page is none of them", async () => {
  const row = (y: number, ...cells: string[]) =>
    cells.flatMap((text, at) => (text ? { text, x: 72 + 110 * at, y } : []));
  const headings = ["Date", "Details", "Debit", "Balance"];
  const pages = [
    [...row(700, ...headings), ...row(716, "1 May", "Card payment", "1,200", "9,100")],
    [
      ...row(60, ...headings),
      ...row(76, "", "Tesla Grid Ltd"),
      ...row(92, "2 May", "Rent", "1,300", "8,100"),
    ],
  ];
  const [, next] = await withPdf(await samplePdf(pages), readPages);
  expect(next!.blocks.at(-1)!.columns).toBe(headings.join(" | "));
});

// Five pages tell three cases apart. The second goes on in the four columns of the first and takes
// its headings. The third has three columns and no headings, so it must not borrow any. The last
// two share their places but have headings of their own, which must not be mixed up.
test("a table that goes on on the next page keeps its headings, but another one has none", async () => {
  const row = (y: number, ...cells: string[]) =>
    cells.map((text, at) => ({ text, x: 72 + 110 * at, y }));
  const pages = [
    [
      ...row(700, "Date", "Debit", "Credit", "Balance"),
      ...row(716, "1 May", "1,200", "3,400", "9,100"),
    ],
    [
      ...row(60, "2 May", "1,300", "3,500", "8,100"),
      ...row(76, "3 May", "1,100", "3,100", "7,100"),
    ],
    [...row(60, "Bath", "1,300", "8,100"), ...row(76, "Bern", "1,100", "7,100")],
    [...row(60, "Town", "Rent", "Fees"), ...row(76, "Bonn", "1,100", "7,100")],
    [...row(60, "Town", "Paid", "Owed"), ...row(76, "Bern", "1,100", "7,100")],
  ];
  const read = await withPdf(await samplePdf(pages), readPages);
  const headings = "Date | Debit | Credit | Balance";
  // Negative places count from the end, so -1 asks for the last block of each page, a row of
  // figures, and 0 for the first one. On the second page even the first block has headings,
  // because the table goes on there without repeating them.
  const columnsOf = (at: number) => read.map(({ blocks }) => blocks.at(at)!.columns);
  expect(columnsOf(-1)).toEqual([
    headings,
    headings,
    "",
    "Town | Rent | Fees",
    "Town | Paid | Owed",
  ]);
  expect(columnsOf(0)).toEqual(["", headings, "", "", ""]);
});

// The numbers are the x of the two upper headings. In each case they lie 120 points apart, as the
// two pairs of columns do, so both stand in the same way to their pair: with the middle at 215,
// the first is above the amounts that end at 200 and 260.
test.each([
  ["middle", 215, 335],
  ["left", 170, 290],
  ["right", 260, 380],
] as const)(
  "a heading at the %s of several columns belongs to each of them",
  async (side, first, second) => {
    const columns: Column[] = [60, 200, 260, 320, 380].map((x, at) => [at ? "right" : "left", x]);
    const above = [first, second].map((x): Column => [side, x]);
    const rows = [
      { cells: ["Plan", "Actual figures"], columns: above, isBold: true },
      { cells: ["", "Q1", "Q2", "Q1", "Q2"], isBold: true },
      { cells: ["North", "1,200", "1,300", "1,100", "1,250"] },
      { cells: ["South", "200", "300", "", "250"] },
    ];
    expect(await shownOf(rows, columns)).toContain(
      "(| Plan Q1 | Plan Q2 | Actual figures Q1 | Actual figures Q2)",
    );
  },
);

// "Actual" begins at 277, four points behind the end of the Budget amounts at 273, while its own
// amounts end at 348. Going by the nearest edge would put it above the wrong column, and so on
// along the row.
test("headings at the left of their amounts don't belong to the column before", async () => {
  const at = (side: Column[0], ...places: number[]) => places.map((x): Column => [side, x]);
  const rows = [
    { cells: ["2025", "2026"], columns: at("middle", 275, 425) },
    { cells: ["Cost centre", "Budget", "Actual", "Budget", "Actual"] },
    { cells: ["Rent", "2,334", "", "907", "11,512"] },
    { cells: ["Staff", "92", "45", "53", "49"] },
  ].map(({ cells, columns }, row) => {
    // The first two rows use left edges and the others right ones. Each right edge lies four
    // points before the next left one: 273 and 277, 348 and 352, 423 and 427.
    const edges = row < 2 ? at("left", 60, 202, 277, 352, 427) : at("right", 0, 273, 348, 423, 498);
    // The upper headings bring their own columns. In the other rows place 0 is set back to the
    // left of 60, so the labels don't move with the amounts; the 0 in the list of right edges is
    // just a filler for it.
    return { cells, columns: columns ?? edges.with(0, ["left", 60]) };
  });
  expect((await shownOf(rows, [])).slice(2)).toEqual([
    "(Cost centre | 2025 Budget | 2025 Actual | 2026 Budget | 2026 Actual)",
    "Rent | 2,334 | | 907 | 11,512",
    "Staff | 92 | 45 | 53 | 49",
  ]);
});

// "No." is about 16 points wide, so in the middle of 80 it covers about 72 to 88, while the number
// 1 covers 60 to 66. The two don't overlap at all and yet belong to one column, with "Article"
// beginning at 130.
test("a heading in the middle of a narrow first column is that of its numbers", async () => {
  const columns: Column[] = [["left", 60], ["left", 130], ...STATEMENT.slice(2, 4)];
  const rows = [
    { cells: ["No.", "Article", "Price", "Duty"], columns: columns.with(0, ["middle", 80]) },
    { cells: ["1", "Chair", "977.37", "86.08"] },
    { cells: ["2", "Mouse", "3.38", "19.67"] },
  ];
  expect(await shownOf(rows, columns)).toContain("2 | Mouse | 3.38 | 19.67");
});

// None of the short units reaches its heading: "pc" runs from 320 to about 331, and "Unit" in the
// middle of 355 begins at about 346. The order of the columns and the space between them have to
// decide, not what lies directly below what.
test("headings in the middle of wide columns are those of the short texts at their left", async () => {
  const middles = [110, 240, 355, 455].map((x): Column => ["middle", x]);
  const columns = [60, 165, 320, 395].map((x): Column => ["left", x]);
  const rows = [
    { cells: ["Name", "Code of the article", "Unit", "Price in euros"], columns: middles },
    { cells: ["Chair", "A1", "pc", "12.50"] },
    { cells: ["Table", "B7", "pc", "80.00"] },
    { cells: ["Lamp", "C2", "m", "15.25"] },
  ];
  expect((await shownOf(rows, columns)).slice(1, 3)).toEqual([
    "(Name | Code of the article | Unit | Price in euros)",
    "Chair | A1 | pc | 12.50",
  ]);
});

// The first row lies 11 points below the headings, nearer than the 16 between the other rows, as
// the second line of a heading would. It must still become a row, and not be joined to the
// headings above it.
test("headings that lie near the first row are apart from it", async () => {
  const rows = [
    { cells: ["Article", "Number", "Price", "Duty"] },
    { cells: ["Chair with arms", "A-1252", "977.37", "86.08"], step: 11 },
    { cells: ["Mouse", "B-524", "3.38", "19.67"] },
    { cells: ["Lamp", "A-3295", "80.39", "9.35"] },
  ];
  const columns: Column[] = [["left", 60], ["left", 200], ...STATEMENT.slice(2, 4)];
  expect((await shownOf(rows, columns)).slice(0, 3)).toEqual([
    "Article | Number | Price | Duty",
    "(Article | Number | Price | Duty)",
    "Chair with arms | A-1252 | 977.37 | 86.08",
  ]);
});

// The texts in the third column begin with small letters, just as lines that go on from the one
// before do. The dates and amounts beside them make them rows, so they must keep their marks.
test("a ledger whose texts begin with small letters isn't running text", async () => {
  const rows = [
    { cells: ["Date", "Supplier", "Purpose", "Paid", "Balance"] },
    { cells: ["01/03", "Rossi & Co.", "upkeep of the heating", "310.00", "9,100.00"] },
    { cells: ["02/03", "Falk", "electricity in January", "12.00", "9,088.00"] },
    { cells: ["03/03", "Acme Ltd.", "cleaning of the stairs", "88.00", "9,000.00"] },
  ];
  const columns = STATEMENT.with(2, ["left", 210]).with(3, ["right", 420]);
  expect(await shownOf(rows, columns)).toContain(
    "03/03 | Acme Ltd. | cleaning of the stairs | 88.00 | 9,000.00",
  );
});

// "Current assets" stands between the headings and the first figures, where a further line of
// headings could be. Two equal bracketed lines are expected, one after each section title, and
// neither may contain the title's words.
test("the title of a table's first section isn't a heading of the others", async () => {
  const columns: Column[] = [
    ["left", 60],
    ["right", 300],
    ["right", 400],
  ];
  const rows = [
    ["", "2026", "2025"],
    ["Current assets"],
    ["Cash", "1,200", "1,300"],
    ["Stock", "200", "300"],
    ["Fixed assets"],
    ["Land", "5,000", "5,000"],
  ];
  const shown = await shownOf(
    rows.map((cells) => ({ cells })),
    columns,
  );
  expect(shown.filter((text) => text.startsWith("("))).toEqual([
    "(| 2026 | 2025)",
    "(| 2026 | 2025)",
  ]);
});

// The label's two lines lie 12 points apart and the other rows 22, so both are joined into one
// block without columns. "Cash" below it must still find the headings, which is why the bracketed
// line comes after the label and not before it.
test("a label of two lines without amounts doesn't part rows from their headings", async () => {
  const columns: Column[] = [["left", 60], ...STATEMENT.slice(2, 4)];
  const rows = [
    { cells: ["in EUR", "2026", "2025"], isBold: true },
    { cells: ["Provisions for pensions and"], step: 22 },
    { cells: ["similar obligations"], step: 12 },
    { cells: ["Cash", "1,200", "1,300"], step: 22 },
    { cells: ["Stock", "200", "300"], step: 22 },
  ];
  expect(await shownOf(rows, columns)).toEqual([
    "in EUR | 2026 | 2025",
    "Provisions for pensions and similar obligations",
    "(in EUR | 2026 | 2025)",
    "Cash | 1,200 | 1,300",
    "Stock | 200 | 300",
  ]);
});

// Five places are drawn but three columns are expected. "Hours" ends at about 229 while its
// figures begin beyond 270, so heading and figures share no stretch of the line. The "$" at 310
// lies far from its amount, which ends at 420, and must join it instead of forming a column.
test("headings need not touch their amounts, and a currency's sign may stand apart", async () => {
  const columns: Column[] = [
    ["left", 60],
    ["left", 200],
    ["right", 290],
    ["left", 310],
    ["right", 420],
  ];
  const rows = [
    { cells: ["Item", "Hours", "", "Fee", ""], isBold: true },
    { cells: ["Survey", "", "3", "$", "300.00"] },
    { cells: ["Plan", "", "12", "", "1,200.00"] },
    { cells: ["Visit", "", "", "", "80.00"] },
  ];
  expect(await shownOf(rows, columns)).toEqual([
    "Item | Hours | Fee",
    "(Item | Hours | Fee)",
    "Survey | 3 | $ 300.00",
    "Plan | 12 | 1,200.00",
    "Visit | | 80.00",
  ]);
});

// "1,100" is about 25 points wide. Ending at 167 it begins about 8 points behind the column that
// ends at 134; ending at 163, about 4 points behind it. A space at this size is 2.78 points wide,
// so the second case is close to the distance of words.
test.each([
  ["close together", 167],
  ["as close as words do", 163],
])("cells that stand %s are still apart", async (_, end) => {
  const columns: Column[] = [
    ["left", 60],
    ["right", 134],
    ["right", end],
  ];
  const rows = [
    { cells: ["Item", "2026", "2025"] },
    { cells: ["Revenue", "1,250", "1,100"] },
    { cells: ["Fees", "1,300", "150"] },
    { cells: ["Loss", "", "120"] },
  ];
  expect(await shownOf(rows, columns)).toEqual([
    "Item | 2026 | 2025",
    "(Item | 2026 | 2025)",
    "Revenue | 1,250 | 1,100",
    "Fees | 1,300 | 150",
    "Loss | | 120",
  ]);
});

// Both years, and both amounts of a row, are inside one drawn text, so the page holds no edge
// between them. As "120" ends where the pair does, a mark could put it below the wrong year; plain
// text is expected instead.
test("where amounts are drawn as one text, the rows get no mark", async () => {
  const rows = [
    { cells: ["Item", "2026 2025"] },
    { cells: ["North", "1,250 1,100"] },
    { cells: ["South", "120"] },
  ];
  const columns: Column[] = [
    ["left", 60],
    ["right", 163],
  ];
  expect(await shownOf(rows, columns)).toContain("North 1,250 1,100");
});

// "Unit price CHF" is about 66 points wide and begins some 2 points behind the end of "Price EUR",
// which is less than a space. In the first row of amounts, "310'000.00" begins at about 214, some
// 3 points behind the 2 that ends at 211.
test("headings that fill their columns are apart, and so is a short number beside a long amount", async () => {
  const edges = [211, 263, 330.8];
  const columnsAt = (offset: number): Column[] => [
    ["left", 60],
    ...edges.map((x): Column => ["right", x - offset]),
  ];
  const rows = [
    ["Article", "No.", "Price EUR", "Unit price CHF"],
    ["Monitor", "2", "310'000.00", "295'400.10"],
    ["Mouse", "12", "9.20", "11.80"],
    ["Lamp", "7", "81.30", "2'400.70"],
  ];
  const [headings, ...shown] = rows.map((cells) => cells.join(" | "));
  // The headings end one point further left than the amounts, so they are not aligned with them to
  // the point either.
  const drawn = rows.map((cells, row) => ({ cells, columns: columnsAt(row === 0 ? 1 : 0) }));
  expect(await shownOf(drawn, [])).toEqual([headings, `(${headings})`, ...shown]);
});

// Each position takes two rows: number and name, then the amounts alone. The first kind of row has
// texts where headings might be and stands right above figures, so it could pass for the headings
// of the next amounts.
test.each([
  ["without headings", []],
  ["below headings", ["Position", "Works", "Quantity", "Price", "Total"]],
])("a position above its amounts is no heading of the next ones, %s", async (_, headings) => {
  const columns: Column[] = [
    ["left", 60],
    ["left", 130],
    ["right", 320],
    ["right", 400],
    ["right", 480],
  ];
  // Without headings the first row has no cells and draws nothing, though its step still counts.
  // The rows with a number and a name list two cells, but three further marks are expected, since
  // the columns come from the table as a whole.
  const rows = [
    { cells: headings, isBold: true },
    { cells: ["01.02.0010", "Outer wall of bricks, 36 cm"] },
    { cells: ["", "", "386 m²", "112.60", "43,463.60"] },
    { cells: ["01.02.0020", "Inner wall of sand-lime bricks"] },
    { cells: ["", "", "214 m²", "68.90", "14,744.60"] },
    { cells: ["01.02.0030", "Lintels"] },
    { cells: ["", "", "38 pcs", "31.20", "1,185.60"] },
  ];
  const names = headings.join(" | ");
  expect(await shownOf(rows, columns)).toEqual([
    ...(names ? [names, `(${names})`] : []),
    "01.02.0010 | Outer wall of bricks, 36 cm | | |",
    "| | 386 m² | 112.60 | 43,463.60",
    "01.02.0020 | Inner wall of sand-lime bricks | | |",
    "| | 214 m² | 68.90 | 14,744.60",
    "01.02.0030 | Lintels | | |",
    "| | 38 pcs | 31.20 | 1,185.60",
  ]);
});

// The doses end at 300 and the names begin at 304.5. "not for children" runs from 170 to about
// 236, so it ends before the doses of the other rows begin and shares no edge with them. It must
// still fill the Dose column and not open a new one.
test("cells that nearly touch are apart, and a text in place of an amount has no column of its own", async () => {
  const columns: Column[] = [
    ["left", 60],
    ["right", 300],
    ["left", 304.5],
    ["right", 480],
  ];
  const rows = [
    { cells: ["Drug", "Dose", "Nurse", "Price"], isBold: true },
    { cells: ["Heparin", "5 IU × 4", "Anna Berg", "1,200.50"] },
    { cells: ["Ramipril", "10 mg × 1", "Tom Hardy", "310.20"] },
    { cells: ["Digoxin", "2.5 mg × 2", "J. Silva", "42.90"] },
    {
      cells: ["Insulin", "not for children", "Anna Berg", "77.00"],
      columns: columns.with(1, ["left", 170]),
    },
    { cells: ["Metformin", "40 g × 3", "Petr Novak", "512.10"] },
  ];
  const [headings, ...others] = rows.map(({ cells }) => cells.join(" | "));
  expect(await shownOf(rows, columns)).toEqual([headings, `(${headings})`, ...others]);
});

// "Winter" begins at 365, five points behind the end of the Spent column, and "Summer" at 165, to
// the left of all figures, so what they span isn't clear. Neither may appear in the headings. The
// row with "none" and "open" has words in place of amounts and must not be read as a line of
// headings.
test("a heading for several columns is left out where it may be that of others, and a row of words is none", async () => {
  const columns: Column[] = [
    ["left", 60],
    ["right", 260],
    ["right", 360],
    ["right", 460],
    ["right", 560],
  ];
  const groups = {
    cells: ["Summer", "Winter"],
    columns: [165, 365].map((x): Column => ["left", x]),
  };
  const rows = [
    { ...groups, isBold: true },
    { cells: ["Item", "Plan", "Spent", "Goal", "Paid"], isBold: true },
    { cells: ["Rent", "none", "none", "open", "open"] },
    { cells: ["Travel", "1,200.50", "1,310.20", "2,100.00", "2,200.10"] },
    { cells: ["Wages", "4,100.00", "4,200.20", "5,310.70", "5,400.90"] },
  ];
  const shown = await shownOf(rows, columns);
  expect(shown).toContain("Travel | 1,200.50 | 1,310.20 | 2,100.00 | 2,200.10");
  expect(shown.filter((text) => text.startsWith("("))).toEqual([
    "(Item | Plan | Spent | Goal | Paid)",
  ]);
});

// The row labels repeat the headings word for word. The fares rise by one for each zone in both
// directions, so the row of Zone 1 is 2.40, 3.40, 4.40 and that of Zone 3 is 4.40, 5.40, 6.40.
test("headings that are named as the rows are, as in a table of fares, stay headings", async () => {
  const zones = ["Zone 1", "Zone 2", "Zone 3"];
  const columns = [60, 200, 280, 360].map((x, at): Column => [at ? "right" : "left", x]);
  const fares = zones.map((zone, row) => [zone, ...zones.map((_, at) => `${2 + row + at}.40`)]);
  const rows = [["", ...zones], ...fares].map((cells) => ({ cells }));
  expect(await shownOf(rows, columns)).toContain("(| Zone 1 | Zone 2 | Zone 3)");
});

// "Exercice 2024" is about 63 points wide and ends at 245, so it begins some 2 points behind the
// heading that ends at 180. The amounts below are narrower and leave wide gaps, which show where
// the headings part. The last two rows each lack an amount, so the empty cells must be placed as
// well.
test("headings that stand as close as words do are still apart", async () => {
  const columns = [60, 180, 245, 290].map((x, at): Column => [at ? "right" : "left", x]);
  const rows = [
    { cells: ["", "Exercice 2025", "Exercice 2024", "Variation"] },
    { cells: ["Ventes", "1 245 300", "1 102 200", "13,0 %"], step: 30 },
    { cells: ["Achats", "731 000", "690 500", "5,9 %"], step: 30 },
    { cells: ["Loyers", "12 300", "", ""], step: 30 },
    { cells: ["Dons", "", "800", ""], step: 30 },
  ];
  expect(await shownOf(rows, columns)).toEqual([
    "| Exercice 2025 | Exercice 2024 | Variation",
    "(| Exercice 2025 | Exercice 2024 | Variation)",
    "Ventes | 1 245 300 | 1 102 200 | 13,0 %",
    "Achats | 731 000 | 690 500 | 5,9 %",
    "Loyers | 12 300 | |",
    "Dons | | 800 |",
  ]);
});

test("columns that mix texts at the left with amounts at the right have one heading", async () => {
  // Only two points lie between the columns, as in a spreadsheet.
  const edges = [60, 150, 250, 350, 450];
  // Texts that end in a figure go to the right end of their column, the others to its left.
  // "49,436.40" thus ends at 148 and "none" beside it begins at 150, while "Amount" begins at 60.
  // One column has cells on both sides and must neither be split nor get a second heading.
  const sideOf = (text: string, at: number): Column =>
    /\d$/.test(text) ? ["right", edges[at + 1]! - 2] : ["left", edges[at]!];
  const table = [
    ["Amount", "Limit", "Used", "Payee"],
    ["49,436.40", "none", "326", "Rossi & Co."],
    ["6,832.07", "3,000", "unlimited", "Falk"],
    ["21.40", "12,000", "1,807", "Dahl AS"],
    ["310.00", "see note", "unlimited", "Acme Ltd."],
  ];
  const rows = table.map((cells) => ({ cells, columns: cells.map(sideOf) }));
  const [headings, ...shown] = table.map((cells) => cells.join(" | ").replace("  ", " "));
  expect(await shownOf(rows, [])).toEqual([headings, `(${headings})`, ...shown]);
});

// The first amount ends at 189, or at 181 with the sign, and the second begins between 2 and 3
// points behind it. That is less than the space inside "1 245 300,50 €", so the distance alone
// can't tell a new column from the next group of digits.
test.each([
  ["", "1.245.300,50", "1.102.200,50"],
  [" €", "1 245 300,50 €", "1 102 200,50 €"],
])("amounts%s that nearly touch stand in their own columns", async (unit, one, other) => {
  const rows = [
    { cells: ["Account", "2025", "2024", "Change"] },
    { cells: ["Sales", one, other, "13,0 %"] },
    { cells: ["Bank", `900,50${unit}`, "", "—"] },
    { cells: ["Rent", `120,00${unit}`, `118,00${unit}`, "1,7 %"] },
  ];
  const width = unit ? 69 : 61;
  const shown = await shownOf(rows, [
    ["left", 60],
    ["right", 250 - width],
    ["right", 250],
    ["right", 340],
  ]);
  expect(shown).toContain(`Sales | ${one} | ${other} | 13,0 %`);
});

// The descriptions are alike, so their words stand below each other: "20", "40" and "60" begin at
// the same x in three rows, as the figures of a column would. They must stay inside the one
// Article cell.
test("the words of a text that are drawn one by one are no cells of their own", async () => {
  const columns: Column[] = [
    ["left", 60],
    ["left", 110],
    ["right", 400],
    ["right", 470],
  ];
  const table = [
    ["Code", "Article", "Price", "Duty"],
    ["A-100", "Pump 20 l with 2 filters", "120.00", "24.00"],
    ["A-200", "Pump 40 l with 2 filters", "340.00", "68.00"],
    ["A-300", "Pump 60 l with 4 filters", "410.00", "82.00"],
    ["B-10", "Costs of the year 2025", "12.50", "2.50"],
    ["B-20", "Costs of the year 2024", "22.50", "4.50"],
    ["B-30", "Costs of the year 2023 and before", "31.50", "6.30"],
  ];
  const rows = table.map((cells) => ({ cells, isInWords: true }));
  const [headings, ...shown] = table.map((cells) => cells.join(" | "));
  expect(await shownOf(rows, columns)).toEqual([headings, `(${headings})`, ...shown]);
});

// Each inner list holds the groups of digits of one amount, which are drawn as separate texts; an
// empty list is an empty cell. The reader has to join the groups again although the first ones,
// like "1" and "12", stand below each other.
test("an amount whose thousands are drawn apart behind a narrow space stands in one column", async () => {
  const ends = [330, 430, 530];
  const rows = [
    ["Miete", ["2", "939,17"], [], ["12", "445,20"]],
    ["Strom", [], ["4", "332,57"], ["8", "112,63"]],
    ["Wasser", ["819,22"], [], ["7", "293,41"]],
    ["Post", ["307,94"], [], ["6", "985,47"]],
    ["Bank", [], ["1", "163,39"], ["8", "148,86"]],
    ["Steuer", ["1", "250", "000,00"], [], ["1", "241", "851,14"]],
    ["Zinsen", ["831,78"], [], ["1", "241", "019,36"]],
  ] as const;
  const drawn = rows.map(([label, ...amounts]) => {
    const cells: string[] = [label];
    const columns: Column[] = [["left", 60]];
    for (const [place, groups] of amounts.entries()) {
      for (const [at, digits] of groups.entries()) {
        // Figures are 5.56 points wide, commas 2.78, and the space is 1.5.
        const after = groups.slice(at + 1).join("");
        const width = after.replace(",", "").length * 5.56 + (after.includes(",") ? 2.78 : 0);
        cells.push(digits);
        // Places each group by what follows it. For "1", "250", "000,00" ending at 330, the first
        // group has eight figures and a comma behind it, 47.26 points, and two narrow spaces of
        // 1.5, so it ends at 279.74. The next one begins at 281.24, exactly 1.5 further on.
        columns.push(["right", ends[place]! - width - 1.5 * (groups.length - 1 - at)]);
      }
    }
    return { cells, columns };
  });
  const headings: Column[] = ends.map((x) => ["right", x]);
  const shown = await shownOf(
    [
      { cells: ["Zweck", "Soll", "Haben", "Saldo"], columns: [["left", 60], ...headings] },
      ...drawn,
    ],
    [],
  );
  // The groups are expected with a normal space between them. An empty amount joins to an empty
  // string, which leaves two spaces between its marks, and these become one, as in the shown text.
  const expected = rows.map((row) =>
    row
      .map((cell) => (typeof cell === "string" ? cell : cell.join(" ")))
      .join(" | ")
      .replaceAll("  ", " "),
  );
  expect(shown.slice(2)).toEqual(expected);
});

test("a minus that is drawn after its amount, or between its digits, stands before it", async () => {
  const columns: Column[] = [["left", 60], ...STATEMENT.slice(2, 4)];
  const rows = [
    { cells: ["Item", "2026", "2025"] },
    { cells: ["Sales", "842.07", "329.06"] },
    // Figures are 5.56 points wide, and so is the dash.
    {
      cells: ["Loss", "611.00", "329.00", "–"],
      columns: [...columns, ["right", 439.42] as Column],
    },
    { cells: ["Tax", "16", "–", "352", "41.00"] },
  ].map((row) => {
    // The row with five cells is the one whose amount is drawn in parts: "16" from 369.38 to
    // 380.5, then the dash that ends at 369.38, then "352" up to 400. From left to right this
    // reads –16 352.
    if (row.cells.length < 5) return row;
    const at = (x: number): Column => ["right", x];
    return { ...row, columns: [columns[0]!, at(380.5), at(369.38), at(400), columns[2]!] };
  });
  expect((await shownOf(rows, columns)).slice(2)).toEqual([
    "Sales | 842.07 | 329.06",
    "Loss | 611.00 | –329.00",
    "Tax | –16 352 | 41.00",
  ]);
});

// The negative steps move back up: "Item" stands at 784, "Unit" at 789.75, "price" at 778.25, and
// "Duty" and "Amount" at 784 again. "Duty" thus lies halfway between the two lines and a few
// points to the right of them, and must join neither.
test("a heading beside one with two lines, between which it stands, is apart from it", async () => {
  const columns: Column[] = [
    ["left", 60],
    ["right", 200],
    ["right", 225],
    ["right", 265],
  ];
  const rows = [
    { cells: ["Item", "", "", ""] },
    { cells: ["", "Unit", "", ""], step: -5.75 },
    { cells: ["", "price", "", ""], step: 11.5 },
    { cells: ["", "", "Duty", "Amount"], step: -5.75 },
    { cells: ["Filter", "3.50", "20%", "35.00"], step: 22 },
    { cells: ["Book", "18.00", "0%", "18.00"] },
    { cells: ["Hose", "6.00", "20%", "6.00"] },
  ];
  expect(await shownOf(rows, columns)).toContain("(Item | Unit price | Duty | Amount)");
});

// Three layouts that look like tables but aren't: running text in three columns, labels with their
// values, and contents with page numbers. Each is drawn as a document of its own, and any mark in
// its text makes the test fail, whatever the rest looks like.
test("lists, contents and columns of running text get no mark", async () => {
  const columns: Column[] = [
    ["left", 60],
    ["left", 230],
    ["left", 400],
  ];
  const prose = [
    [
      "The tenant shall keep the rooms",
      "clean, and shall tell the landlord",
      "of any damage as soon as it is",
    ],
    [
      "clean and in good order, and may",
      "when he sees it, so that it can be",
      "noticed, but need not mend what",
    ],
    [
      "not paint the walls in a colour that",
      "mended before it grows any worse",
      "somebody else has broken, unless",
    ],
    [
      "the landlord does not like at all.",
      "and harms the rest of the house.",
      "he had asked them to come in.",
    ],
  ];
  const pages = [
    prose.map((cells) => ({ cells, step: 12 })),
    [
      ["Name:", "Anna Berg"],
      ["Town:", "Bath"],
      ["Rent:", "900"],
    ].map((cells) => ({ cells })),
    [
      ["1. Term", "3"],
      ["2. Rent", "4"],
      ["3. Notice", "7"],
    ].map((cells) => ({ cells })),
  ];
  for (const rows of pages) {
    expect((await shownOf(rows, columns)).filter((text) => text.includes("|"))).toEqual([]);
  }
});

// Each word is drawn by itself at the place its character has in the line, so the columns exist
// just as runs of spaces. The blocks are read without the helper, because the difference between
// undefined and an empty string matters here: letterhead and ruled line have no columns, the row
// of headings has columns but none above it.
test("a ledger that is typed with spaces has its columns, below a letterhead and a ruled line", async () => {
  const pdf = await PDFDocument.create();
  const page = pdf.addPage([595, 842]);
  const font = await pdf.embedFont(StandardFonts.Courier);
  const lines = [
    "BROWN & HOLT LLP     TRIAL BALANCE AT 31 MARCH 2026        Page 1",
    "",
    "Code  Account                      Debit       Credit  Prior year",
    "-----------------------------------------------------------------",
    "1000  Office equipment         14,250.00                12,100.00",
    "1001  Depreciation - equipment               4,380.50    3,120.00",
    "1200  Bank current account      9,120.33                (1,450.20)",
    "4010  Sales - tax advice                    31,250.00",
  ];
  for (const [at, line] of lines.entries()) {
    // A character of Courier is 6 points wide at size 10, so a word's index gives its x: "Account"
    // is at index 6 and begins at 86. The blank line draws nothing but still takes its 12 points,
    // which sets the letterhead apart from the headings.
    for (const { 0: word, index } of line.matchAll(/\S+/g))
      page.drawText(word, { x: 50 + 6 * index, y: 800 - 12 * at, size: 10, font });
  }
  const [content] = await withPdf(await pdf.save(), readPages);
  const headings = "Code | Account | Debit | Credit | Prior year";
  expect(content!.blocks.map(({ text, shown, columns }) => [shown ?? text, columns])).toEqual([
    [lines[0]!.replace(/ +/g, " "), undefined],
    [headings, ""],
    [lines[3], undefined],
    ["1000 | Office equipment | 14,250.00 | | 12,100.00", headings],
    ["1001 | Depreciation - equipment | | 4,380.50 | 3,120.00", headings],
    ["1200 | Bank current account | 9,120.33 | | (1,450.20)", headings],
    ["4010 | Sales - tax advice | | 31,250.00 |", headings],
  ]);
});

// "1 to 31 March" ends at 540, exactly above the Balance column, so it could pass for the first
// line of that heading. The real headings are expected third, after two lines of letterhead, and
// with no word of these in them.
test("an address and a date above a table aren't its headings", async () => {
  const rows: Row[] = [
    { cells: ["Harbour Bank", "", "", "", "1 to 31 March"] },
    { cells: ["Anna Berg, 18 Canal Street"], step: 20 },
    { cells: ["Date", "Description", "Debit", "Credit", "Balance"], step: 20 },
    { cells: ["02/03", "Brandt, invoice 114", "", "2,500.00", "14,500.00"] },
    { cells: ["05/03", "Rossi & Co., repair", "1,200.00", "", "13,300.00"] },
  ];
  const headings = "Date | Description | Debit | Credit | Balance";
  expect((await shownOf(rows, STATEMENT)).slice(2, 4)).toEqual([headings, `(${headings})`]);
});

// The two rows above are in four columns of their own and look like a table. The headings of the
// items are set apart from them in three ways in turn: by bold type, by a wider step of 34, and by
// a sentence in between that begins at 57.
test("the customer and the dates above an invoice's items aren't their headings", async () => {
  const pairs: Column[] = [
    ["left", 60],
    ["left", 150],
    ["left", 300],
    ["left", 390],
  ];
  const above: Row[] = [
    { cells: ["Customer", "Blue Door Bakery", "Invoice date", "4 November 2026"], columns: pairs },
    { cells: ["Reference", "PO 7781", "Due date", "4 December 2026"], columns: pairs },
  ];
  const items: Row[] = [
    { cells: ["Desk lamp", "", "2", "49.90", "99.80"] },
    { cells: ["Shipping", "", "", "", "6.90"] },
  ];
  const headings = { cells: ["Description", "", "Quantity", "Price", "Amount"] };
  const sentence: Row = { cells: ["We charge as agreed for:"], columns: [["left", 57]], step: 20 };
  const parts = [
    [{ ...headings, isBold: true }],
    [{ ...headings, step: 34 }],
    [sentence, headings],
  ];
  for (const part of parts) {
    const shown = await shownOf([...above, ...part, ...items], STATEMENT);
    // The last two lines are the items, so the third from the end is the line of headings. The
    // pattern leaves open whether the place at 130, which is empty in all these rows, counts as a
    // column, but demands the names in their order.
    expect(shown.at(-3)).toMatch(/^\(Description \|.* Quantity \| Price \| Amount\)$/);
  }
});

// The second line of headings lies 12 points below the first and has no cell for "Note". It is
// shown as a row of its own, and its "£000" is also added to each year, so the rows of amounts
// stand below "2025 £000" and not below the unit alone.
test("what amounts are counted in is part of their headings", async () => {
  const rows = [
    { cells: ["", "Note", "2025", "2024"] },
    { cells: ["", "", "£000", "£000"], step: 12 },
    { cells: ["Revenue", "3", "12,450", "11,020"] },
    { cells: ["Cost of sales", "4", "(7,310)", "(6,905)"] },
    { cells: ["Legal fees", "", "(50)", "(45)"] },
  ];
  const columns: Column[] = [
    ["left", 60],
    ["middle", 250],
    ["right", 350],
    ["right", 420],
  ];
  expect(await shownOf(rows, columns)).toEqual([
    "| Note | 2025 | 2024",
    "| | £000 | £000",
    "(| Note | 2025 £000 | 2024 £000)",
    "Revenue | 3 | 12,450 | 11,020",
    "Cost of sales | 4 | (7,310) | (6,905)",
    "Legal fees | | (50) | (45)",
  ]);
});

// "Language trips" ends at about 126 and its first amount begins at about 131; the second follows
// the first at a similar distance of some 5 points. The rows lie 12 points apart, as near as lines
// of one paragraph, so neither direction leaves a wide gap.
test("rows whose cells nearly touch are apart, also where they lie as near as lines do", async () => {
  const rows = [
    { cells: ["in EUR", "2026", "2025"], isBold: true },
    { cells: ["Courses", "12,400", "11,050"], step: 12 },
    { cells: ["Language trips", "13,900", "14,120"], step: 12 },
    { cells: ["Hall", "2,210", "1,980"], step: 12 },
    { cells: ["Total", "28,510", "27,150"], step: 12 },
  ];
  const columns: Column[] = [
    ["left", 60],
    ["right", 162],
    ["right", 198],
  ];
  expect(await shownOf(rows, columns)).toEqual([
    "in EUR | 2026 | 2025",
    "(in EUR | 2026 | 2025)",
    "Courses | 12,400 | 11,050",
    "Language trips | 13,900 | 14,120",
    "Hall | 2,210 | 1,980",
    "Total | 28,510 | 27,150",
  ]);
});

// "18 December 2026" begins at 208 and ends at about 293, six points before "yes" at 299. With
// rows this far apart, the evidence for a gap is that the cells of the following rows begin at the
// same places; both distances must give the same result.
test.each([30, 60])(
  "the cells of rows that lie %i points apart are told from words by where those of the next row begin",
  async (step) => {
    const rows = [
      ["Title", "Lent to", "Return by", "Back"],
      ["Lord of the Flies", "Carla Conti", "18 December 2026", "yes"],
      ["Animal Farm", "David Dunn", "18 December 2026", "no"],
      ["The Hobbit", "Kim Keller", "8 January 2027", "no"],
    ];
    const columns: Column[] = [
      ["left", 60],
      ["left", 146],
      ["left", 208],
      ["left", 299],
    ];
    const headings = "Title | Lent to | Return by | Back";
    const shown = await shownOf(
      rows.map((cells, at) => ({ cells, isBold: at === 0, step })),
      columns,
    );
    expect(shown).toEqual([
      headings,
      `(${headings})`,
      ...rows.slice(1).map((cells) => cells.join(" | ")),
    ]);
  },
);

// The last row draws its texts at 60 and 240, exactly where two columns begin. It lies 120 points
// below the row before, twice the usual distance, and is therefore expected as plain text outside
// the table.
test.each([
  ["as high as the others", 60],
  ["low", 16],
])(
  "a timetable of high rows has its columns where its headings are %s, and ends where a text lies farther below",
  async (_, first) => {
    const days = ["Lesson", "Mon", "Tue", "Wed"];
    const rows = [
      ["1", "Maths", "Art", ""],
      ["2", "History", "", "Maths"],
      ["3", "", "English", "Art"],
      ["4", "Sport", "", "History"],
    ];
    const columns: Column[] = [
      ["left", 60],
      ["left", 150],
      ["left", 240],
      ["left", 330],
    ];
    const shown = await shownOf(
      [
        { cells: days, isBold: true },
        ...rows.map((cells, at) => ({ cells, step: at === 0 ? first : 60 })),
        { cells: ["Northfield", "", "Room 12"], step: 120 },
      ],
      columns,
    );
    const headings = days.join(" | ");
    const inColumns = rows.map((cells) => cells.join(" | ").replaceAll("|  |", "| |").trim());
    expect(shown).toEqual([headings, `(${headings})`, ...inColumns, "Northfield Room 12"]);
  },
);

// "Art" and "Sport" stand 18 points below lesson 1 and 18 above lesson 2, as lessons that span
// both do. "Long break" begins at the Tue column and is a line of its own. Just the end of the
// result is checked: the rows below the break must have the days as headings again.
test("a timetable keeps its columns below a break, also where lessons before it span two rows", async () => {
  const days = ["", "Mon", "Tue", "Wed", "Thu"];
  const columns: Column[] = [60, 130, 220, 310, 400].map((x) => ["left", x]);
  const shown = await shownOf(
    [
      { cells: days, isBold: true },
      { cells: ["1", "", "Maths", "", ""], step: 36 },
      { cells: ["", "Art", "", "", "Sport"], step: 18 },
      { cells: ["2", "", "", "French", ""], step: 18 },
      { cells: ["", "", "Long break"], step: 36 },
      { cells: ["3", "Music", "", "", "Latin"], step: 36 },
      { cells: ["4", "", "Maths", "", "French"], step: 36 },
    ],
    columns,
  );
  const headings = "(| Mon | Tue | Wed | Thu)";
  expect(shown.slice(-4)).toEqual([
    "Long break",
    headings,
    "3 | Music | | | Latin",
    "4 | | Maths | | French",
  ]);
});

// In size 6 the raised figure is 3.336 points wide. The amounts with a note end that much before
// 400, so it is the note that ends at 400, where the plain amounts do. It must neither take the
// place of the amount nor become a cell.
test("the number of a note stays with its amount, though it ends where other amounts do", async () => {
  const amounts: Column[] = [
    ["left", 60],
    ["right", 300],
    ["right", 400],
  ];
  const withNote = amounts.with(2, ["right", 400 - 3.336]);
  const rows = [
    { cells: ["Division", "2025", "2024"] },
    { cells: ["Retail", "1,250", "1,100"] },
    { cells: ["Wholesale", "980", "1,020"], note: "2", columns: withNote },
    { cells: ["Online", "455", "310"] },
    { cells: ["Other", "12", "8"], note: "3", columns: withNote },
  ];
  expect(await shownOf(rows, amounts)).toEqual([
    "Division | 2025 | 2024",
    "(Division | 2025 | 2024)",
    "Retail | 1,250 | 1,100",
    "Wholesale | 980 | 1,020²",
    "Online | 455 | 310",
    "Other | 12 | 8³",
  ]);
});

test("a timetable has its times below their trains, also where one doesn't stop", async () => {
  const rows = [
    { cells: ["Train", "IR 17", "IC 8", "IR 19"] },
    { cells: ["Bern", "06:04", "06:34", "07:04"], step: 12 },
    { cells: ["Burgdorf", "06:19", "|", "07:19"], step: 12 },
    { cells: ["Langenthal", "06:33", "06:58", "07:33"], step: 12 },
  ];
  const columns: Column[] = [
    ["left", 60],
    ["middle", 125],
    ["middle", 155],
    ["middle", 185],
  ];
  // A train that passes without stopping is drawn as an upright stroke, the same character that
  // parts the cells. It is expected as the similar sign "│", so a reader of the row can tell this
  // cell from a mark.
  expect(await shownOf(rows, columns)).toEqual([
    "Train | IR 17 | IC 8 | IR 19",
    "(Train | IR 17 | IC 8 | IR 19)",
    "Bern | 06:04 | 06:34 | 07:04",
    "Burgdorf | 06:19 | │ | 07:19",
    "Langenthal | 06:33 | 06:58 | 07:33",
  ]);
});

// The bold headings lie some 2 to 3 points apart, about the width of a space. The "x" and "o"
// below them are far narrower than "Yes" and "No" and leave a clear gap, so the cells show where
// the headings must be cut.
test("headings as close as words are apart above cells that are narrower than they", async () => {
  const rows = [
    { cells: ["Cover", "Yes", "No", "Premium"], isBold: true },
    { cells: ["Fire", "x", "o", "120.00"] },
    { cells: ["Theft", "o", "x", "85.00"] },
    { cells: ["Glass", "o", "o", "32.00"] },
  ];
  const columns: Column[] = [
    ["left", 60],
    ["middle", 101.5],
    ["middle", 120],
    ["right", 171.5],
  ];
  const shown = await shownOf(rows, columns);
  expect(shown.slice(1, 3)).toEqual(["(Cover | Yes | No | Premium)", "Fire | x | o | 120.00"]);
});

// "Due" begins at 130, five points behind the years, which end at 125, whereas its own dates end
// at 225. "Year" at 60 ends before the years below it begin at about 103. Places are given for the
// headings alone; the other rows get right edges of 125, 225, 325 and 425.
test("headings at the left of years, dates and terms belong to these", async () => {
  const rows = [
    { cells: ["Year", "Due", "Term", "Rate"], places: [60, 130, 230, 330] },
    { cells: ["2026", "30.03.2026", "10 years", "3.15%"] },
    { cells: ["2027", "09.03.2027", "15 years", "3.42%"] },
  ].map(({ cells, places }) => ({
    cells,
    columns: cells.map(
      (_, at): Column => (places ? ["left", places[at]!] : ["right", 125 + 100 * at]),
    ),
  }));
  expect((await shownOf(rows, [])).slice(1)).toEqual([
    "(Year | Due | Term | Rate)",
    "2026 | 30.03.2026 | 10 years | 3.15%",
    "2027 | 09.03.2027 | 15 years | 3.42%",
  ]);
});

test("a row of limits such as <0.6 is apart from the one above it", async () => {
  const rows = [
    { cells: ["Test", "Result", "Unit", "Range"], isBold: true },
    { cells: ["Leukocytes", "7.4", "/nL", "4.0 - 10.0"] },
    { cells: ["Glucose", "118", "mg/dL", "70 - 99"], step: 17 },
    { cells: ["TSH", "2.31", "mU/L", "0.40 - 4.00"] },
    { cells: ["CRP", "< 0.6", "mg/L", "< 5.0"] },
  ];
  const columns: Column[] = [
    ["left", 60],
    ["right", 250],
    ["left", 270],
    ["left", 340],
  ];
  expect((await shownOf(rows, columns)).slice(-2)).toEqual([
    "TSH | 2.31 | mU/L | 0.40 - 4.00",
    "CRP | < 0.6 | mg/L | < 5.0",
  ]);
});

// "2024–25" has the same form as "44–46", but it is a heading in the first row, while the sizes
// are figures below theirs. "44–46" is 27.8 points wide and ends about 4 points before the next
// column at 120. Opening hours, mixed with "closed", must also count as cells and not as headings.
test("ranges are figures below their headings, and those of years are headings", async () => {
  const columns: Column[] = [
    ["left", 60],
    ["left", 88],
    ["left", 120],
    ["left", 170],
  ];
  const sizes = [
    { cells: ["Size", "EU", "UK", "2024–25"] },
    { cells: ["S", "44–46", "34–36", "1,200"] },
    { cells: ["M", "48–50", "38–40", "950"] },
    { cells: ["L", "52–54", "42–44", "1,010"] },
  ];
  expect(await shownOf(sizes, columns)).toEqual([
    "Size | EU | UK | 2024–25",
    "(Size | EU | UK | 2024–25)",
    "S | 44–46 | 34–36 | 1,200",
    "M | 48–50 | 38–40 | 950",
    "L | 52–54 | 42–44 | 1,010",
  ]);
  const hours = [
    { cells: ["Day", "Morning", "Afternoon"] },
    { cells: ["Monday", "closed", "13:30–18:30"] },
    { cells: ["Tuesday", "08:30–12:00", "closed"] },
  ];
  const shown = await shownOf(hours, [columns[0]!, ["left", 150], ["left", 260]]);
  expect(shown.slice(1, 3)).toEqual([
    "(Day | Morning | Afternoon)",
    "Monday | closed | 13:30–18:30",
  ]);
});

// The first row lies 13.75 points below the headings and the others 15 apart, so it is even nearer
// to them than to the next row. Results end at 146 and units begin at 148.5, just 2.5 points on,
// while the headings are set in the middle and line up with neither edge.
test("headings as close as words are apart from the row that lies as near as lines do", async () => {
  const rows = [
    { cells: ["Test", "Result", "Unit", "Reference range", "Flag"], isBold: true },
    { cells: ["Haemoglobin", "11.2", "g/dL", "12.0 – 15.5", "L"], step: 13.75 },
    { cells: ["Leukocytes", "7.4", "/nL", "4.0 – 10.0", ""], step: 15 },
    { cells: ["Glucose", "118", "mg/dL", "70 – 99", "H"], step: 15 },
  ];
  const headings: Column[] = [
    ["middle", 75],
    ["middle", 131],
    ["middle", 162.5],
    ["middle", 218],
    ["middle", 270],
  ];
  const cells: Column[] = [
    ["left", 37.5],
    ["right", 146],
    ["left", 148.5],
    ["left", 179],
    ["middle", 270],
  ];
  const shown = await shownOf([{ ...rows[0]!, columns: headings }, ...rows.slice(1)], cells);
  expect(shown.slice(1, 3)).toEqual([
    "(Test | Result | Unit | Reference range | Flag)",
    "Haemoglobin | 11.2 | g/dL | 12.0 – 15.5 | L",
  ]);
});

test("each balance stands below its heading, also if it says on which side it is", async () => {
  const rows = [
    { cells: ["Date", "Details", "Balance"], isBold: true },
    { cells: ["", "Brought forward", "4,412.29 CR"] },
    { cells: ["05/03/2026", "Rent", "310.00 DR"] },
  ];
  const columns: Column[] = [
    ["left", 60],
    ["left", 140],
    ["right", 400],
  ];
  expect(await shownOf(rows, columns)).toEqual([
    "Date | Details | Balance",
    "(Date | Details | Balance)",
    "| Brought forward | 4,412.29 CR",
    "05/03/2026 | Rent | 310.00 DR",
  ]);
});

// The amounts stand 6 points below the label's first line and 6 above its second, on a line to
// themselves, and their columns end exactly 50 points apart. They are expected in the row of the
// second line, "training", each in its own cell and not joined to a single text.
test("amounts at equal distances stay apart where they have a line to themselves", async () => {
  const columns: Column[] = [
    ["left", 60],
    ["right", 250],
    ["right", 300],
    ["right", 350],
    ["left", 380],
  ];
  const rows = [
    { cells: ["Item", "2024", "2025", "2026", "Remarks"], isBold: true },
    { cells: ["Rent", "13,246", "18,108", "47,549", ""] },
    { cells: ["New nets for the", "", "", "", "decided in the"] },
    { cells: ["", "32,481", "32,868", "31,433", ""], step: 6 },
    { cells: ["training", "", "", "", "meeting"], step: 6 },
    { cells: ["Prizes", "1,634", "35,113", "49,386", ""] },
  ];
  expect((await shownOf(rows, columns)).slice(2)).toEqual([
    "Rent | 13,246 | 18,108 | 47,549 |",
    "New nets for the | | | | decided in the",
    "training | 32,481 | 32,868 | 31,433 | meeting",
    "Prizes | 1,634 | 35,113 | 49,386 |",
  ]);
});

// The lower table ends its columns at 169 and 234, the upper one at 200, 245 and 300. Its headings
// stand about 6 points apart, so they could be taken for one text, and its rows could then fall to
// "Hours" and "Rate" from above.
test("a table has its own headings, even if these nearly touch and another one stands above", async () => {
  const columns: Column[] = [
    ["left", 60],
    ["right", 200],
    ["right", 245],
    ["right", 300],
  ];
  const next: Column[] = [
    ["left", 60],
    ["right", 169],
    ["right", 234],
  ];
  const rows = [
    { cells: ["Earnings", "Hours", "Rate", "Amount"], isBold: true },
    { cells: ["Overtime", "15.18", "14.82", "454.97"] },
    { cells: ["Gross pay", "", "", "4,887.22"] },
    { cells: ["Deductions"], isBold: true, step: 24 },
    { cells: ["Deduction", "This month", "Year to date"], columns: next, isBold: true, step: 20 },
    { cells: ["Income tax", "37.38", "8,300.90"], columns: next },
    { cells: ["Student loan", "753.82", "6,460.85"], columns: next },
  ];
  const shown = await shownOf(rows, columns);
  expect(shown.slice(-3)).toEqual([
    "(Deduction | This month | Year to date)",
    "Income tax | 37.38 | 8,300.90",
    "Student loan | 753.82 | 6,460.85",
  ]);
});

// "Group" has its middle at 270, between the columns that end at 250 and 320, and belongs to both.
// Each heading is put together from the top down out of three lines: group, year and unit.
test("headings of several lines have the one above them, which stands between two columns", async () => {
  const columns: Column[] = [
    ["left", 60],
    ["right", 250],
    ["right", 320],
    ["right", 390],
    ["right", 460],
  ];
  const groups: Column[] = [
    ["middle", 270],
    ["middle", 410],
  ];
  const rows = [
    { cells: ["Group", "Company"], columns: groups },
    { cells: ["", "2025", "2024", "2025", "2024"] },
    { cells: ["", "£’000", "£’000", "£’000", "£’000"], step: 12 },
    { cells: ["Paper bag", "7.35", "6.09", "36.66", "30.10"] },
    { cells: ["Tape", "3.71", "2.57", "29.30", "21.00"] },
  ];
  const shown = await shownOf(rows, columns);
  expect(shown.slice(-3)).toEqual([
    "(| Group 2025 £’000 | Group 2024 £’000 | Company 2025 £’000 | Company 2024 £’000)",
    "Paper bag | 7.35 | 6.09 | 36.66 | 30.10",
    "Tape | 3.71 | 2.57 | 29.30 | 21.00",
  ]);
});

// Each case is one list, and the outer brackets are needed because the runner spreads a case into
// arguments. The first case is a single sentence without a number, the second three numbered ones
// below each other, whose words line up from row to row like cells.
test.each([[[""]], [["1.", "2.", "3."]]])(
  "sentences below a table get no mark, even if a number in them ends where a column does: %j",
  async (numbers) => {
    const columns: Column[] = [
      ["left", 60],
      ["right", 250],
      ["right", 330],
    ];
    // The 14 ends at 250, exactly where the amounts of 2024 end. It begins 2.78 points behind the
    // words before it, and the next ones follow 2.8 points later, which is the width of a space:
    // these are words of one sentence.
    const words: Column[] = [
      ["right", 84.4],
      ["right", 236.1],
      ["right", 250],
      ["left", 252.8],
    ];
    const sentence = ["At the meeting in the small hall all", "14", "members voted for it."];
    const rows = [
      { cells: ["Item", "2024", "2025"], isBold: true },
      { cells: ["Rent", "13,246", "18,108"] },
      { cells: ["Prizes", "1,634", "35,113"] },
      ...numbers.map((number) => ({ cells: [number, ...sentence], columns: words })),
    ];
    const shown = await shownOf(rows, columns);
    const texts = numbers.map((number) => [number, ...sentence].join(" ").trim());
    expect(shown.slice(-numbers.length)).toEqual(texts);
  },
);

// "IC 7072" runs from 150 to about 185. The texts "ab" and "an" before it end near 131, and the
// times begin at 192, so the heading stands above neither of them. It belongs to the times, and
// the first two columns keep empty headings.
test("a heading beside the times below it belongs to these, and not to the texts before them", async () => {
  const headings: Column[] = [
    ["left", 150],
    ["left", 250],
    ["left", 350],
  ];
  const columns: Column[] = [
    ["left", 60],
    ["left", 120],
    ["left", 192],
    ["left", 292],
    ["left", 392],
  ];
  const rows = [
    { cells: ["IC 7072", "IC 5443", "RE 1946"], columns: headings },
    { cells: ["Brig", "ab", "12:01", "09:03", "11:01"] },
    { cells: ["Spiez", "an", "12:19", "09:20", "11:17"] },
  ];
  const shown = await shownOf(rows, columns);
  expect(shown.slice(-3)).toEqual([
    "(| | IC 7072 | IC 5443 | RE 1946)",
    "Brig | ab | 12:01 | 09:03 | 11:01",
    "Spiez | an | 12:19 | 09:20 | 11:17",
  ]);
});

// "Description" in the middle of 160 begins at about 135, while "Basic pay" ends at about 103. The
// heading has nothing below it, but the labels are the one column to the left of the hours.
test("a heading in the middle of a wide column is that of its labels", async () => {
  const headings: Column[] = [
    ["middle", 160],
    ["middle", 300],
    ["middle", 380],
  ];
  const columns: Column[] = [
    ["left", 60],
    ["right", 330],
    ["right", 410],
  ];
  const rows = [
    { cells: ["Description", "Hours", "Rate"], columns: headings },
    { cells: ["Basic pay", "162.50", "18.40"] },
    { cells: ["Overtime", "6.00", "27.60"] },
  ];
  const shown = await shownOf(rows, columns);
  expect(shown.slice(-3)).toEqual([
    "(Description | Hours | Rate)",
    "Basic pay | 162.50 | 18.40",
    "Overtime | 6.00 | 27.60",
  ]);
});

// "195" ends at 281.82 and "117" begins at 283.32, a gap of 1.5 points, so they are the number 195
// 117. The amounts of the rows above also end at 281.82, which makes that place look like the end
// of a column and must not split the number.
test("thousands behind a narrow space stay in their amount where those of another table end below them", async () => {
  const columns: Column[] = [
    ["left", 60],
    ["right", 281.82],
    ["right", 300],
    ["right", 400],
  ];
  const rows = [
    { cells: ["Income tax", "293,25", "", "761,33"] },
    { cells: ["Union fee", "49,31", "", "414,57"] },
    { cells: ["Pension", "810,47", "", "900,61"] },
    { cells: ["Glass", "195", "117", "53,95"] },
    { cells: ["Theft", "210", "768", "260,71"] },
  ];
  expect((await shownOf(rows, columns)).slice(-2)).toEqual([
    "Glass | 195 117 | 53,95",
    "Theft | 210 768 | 260,71",
  ]);
});

// These headings are themselves figures, years, dates or units, which in other places are taken
// for amounts. The second row leaves one amount empty, so the columns have to hold even where a
// cell is missing.
test.each([
  ["numbers", ["Hole", "1", "2", "3"]],
  ["years in a currency", ["", "Note", "2025 £", "2024 £"]],
  ["years behind a currency", ["", "Note", "EUR 2025", "EUR 2024"]],
  ["dates before a currency", ["", "Note", "31.12.2025 EUR", "31.12.2024 EUR"]],
  ["names beside what the amounts are counted in", ["CHF 1,000", "Jan", "Feb", "Mar"]],
])("headings may be %s", async (_, headings) => {
  const columns: Column[] = [
    ["left", 60],
    ["right", 300],
    ["right", 400],
    ["right", 500],
  ];
  const rows = [
    { cells: headings },
    { cells: ["A", "5", "312", "418"] },
    { cells: ["B", "7", "", "250"] },
  ];
  const text = headings.join(" | ").trim();
  expect(await shownOf(rows, columns)).toEqual([
    text,
    `(${text})`,
    "A | 5 | 312 | 418",
    "B | 7 | | 250",
  ]);
});

// The days stand in the middle of their columns and the numbers at their left: "Mon" begins at
// about 80, and the 4 below it ends at about 66. The first week has four empty cells and small
// numbers, as a second line of headings might, but it must be the first row.
test("the first week of a calendar is no heading, and the days stand below theirs", async () => {
  const WEEKDAYS = ["Mon", "Tue", "Wed", "Thu", "Fri", "Sat", "Sun"];
  const weeks = [
    ["", "", "", "", "1", "2", "3"],
    ["4", "5", "6", "7", "8", "9", "10"],
    ["11", "12", "13", "14", "15", "16", "17"],
  ];
  const places = (side: Column[0], x: number) =>
    WEEKDAYS.map((_, at): Column => [side, x + 70 * at]);
  const rows = [
    { cells: WEEKDAYS, columns: places("middle", 90) },
    ...weeks.map((cells) => ({ cells })),
  ];
  const text = WEEKDAYS.join(" | ");
  expect(await shownOf(rows, places("left", 60))).toEqual([
    text,
    `(${text})`,
    ...weeks.map((cells) => cells.join(" | ").replace(/ +/g, " ").trim()),
  ]);
});

// 1950, 2025, 2050 and 1990 could be years, and they follow the title "First floor", where new
// headings might begin. The currency behind them makes them prices. The same headings are expected
// twice, as the title lies between the two sections.
test.each(["€", "EUR"])("prices in %s that look like years are no headings", async (currency) => {
  const columns: Column[] = [
    ["left", 60],
    ["right", 300],
    ["right", 400],
  ];
  const price = (amount: number) => `${amount} ${currency}`;
  const rows = [
    { cells: ["Work", "Smith Ltd.", "Brown & Co."] },
    { cells: ["Hall", price(850), price(910)] },
    { cells: ["First floor"] },
    { cells: ["Kitchen", price(1950), price(2025)] },
    { cells: ["Bath", price(2050), price(1990)] },
  ];
  const shown = await shownOf(rows, columns);
  expect(shown.filter((line) => line.startsWith("("))).toEqual([
    "(Work | Smith Ltd. | Brown & Co.)",
    "(Work | Smith Ltd. | Brown & Co.)",
  ]);
});

// "Written off" has its middle at 405, above the columns that end at 390 and 450, and "Value"
// stands above the last one at 510. The test demands just that the last "End" isn't put below
// "Written off"; it leaves open how the headings read otherwise.
test("a column between two headings of several columns isn't put below the wrong one", async () => {
  const columns: Column[] = [
    ["left", 40],
    ...[150, 210, 270, 330, 390, 450, 510].map((x): Column => ["right", x]),
  ];
  const above: Column[] = [
    ["middle", 225],
    ["middle", 405],
    ["middle", 490],
  ];
  const rows = [
    { cells: ["Cost", "Written off", "Value"], columns: above },
    { cells: ["Asset", "Start", "Bought", "Sold", "End", "Total", "Year", "End"] },
    { cells: ["Cars", "9,650", "1,200", "2,200", "7,450", "5,131", "1,490", "2,319"] },
    { cells: ["Tools", "1,890", "425", "", "2,315", "1,900", "210", "415"] },
  ];
  const [headings] = (await shownOf(rows, columns)).slice(-3);
  expect(headings).not.toContain("Written off End");
});

// "Pieces" ends at about 190, its figures end at 199, and "Net weight kg" begins at 201. Laid over
// each other, headings and figures leave gaps no wider than those between words, so the gap
// between two columns can't be found by looking at all rows at once.
test("headings at the left of their amounts are apart, though these stand between them like words", async () => {
  const headings: Column[] = [
    ["left", 40],
    ["left", 160],
    ["left", 201],
    ["left", 301],
  ];
  const columns: Column[] = [
    ["left", 40],
    ["right", 199],
    ["right", 299],
    ["right", 370],
  ];
  const rows: Row[] = [
    { cells: ["Goods", "Pieces", "Net weight kg", "Value USD"], columns: headings },
    { cells: ["Ball bearings", "198", "18.6", "369.39"] },
    { cells: ["Books, printed", "161", "438.6", "31.33"] },
    { cells: ["Pumps", "149", "774.6", "105.57"] },
  ];
  expect(await shownOf(rows, columns)).toEqual([
    "Goods | Pieces | Net weight kg | Value USD",
    "(Goods | Pieces | Net weight kg | Value USD)",
    "Ball bearings | 198 | 18.6 | 369.39",
    "Books, printed | 161 | 438.6 | 31.33",
    "Pumps | 149 | 774.6 | 105.57",
  ]);
});

// "17.20" covers about 255 to 280. "Paid out" ends some 18 points before it and "Paid in" begins
// 10 points behind it, so the wrong heading is the nearer one. No row has an amount for "Paid in",
// and its column must stay empty rather than take these.
test("the heading of an empty column takes no amounts from those beside it", async () => {
  const headings: Column[] = [
    ["left", 40],
    ["left", 200],
    ["left", 290],
    ["left", 380],
  ];
  const columns: Column[] = [
    ["left", 40],
    ["right", 280],
    ["right", 370],
    ["right", 460],
  ];
  const rows: Row[] = [
    { cells: ["", "Paid out", "Paid in", "Balance"], columns: headings },
    { cells: ["Rent", "17.20", "", "1,000.00"] },
    { cells: ["Water", "9.30", "", "990.70"] },
  ];
  expect(await shownOf(rows, columns)).toEqual([
    "| Paid out | Paid in | Balance",
    "(| Paid out | Paid in | Balance)",
    "Rent | 17.20 | | 1,000.00",
    "Water | 9.30 | | 990.70",
  ]);
});

// Both tables have the same places and the same font, so just the wider step of 30 and the words
// show that new headings begin. "not there" stands in place of an amount and leaves two empty
// cells behind it, which must not end the table.
test("a table directly below another one has its own headings, also in the same font", async () => {
  const rows: Row[] = [
    { cells: ["Date", "Text", "Paid out", "Paid in", "Balance"] },
    { cells: ["01.03.", "Rent", "900.00", "", "1,100.00"] },
    { cells: ["02.03.", "Refund", "", "20.00", "1,120.00"] },
    { cells: ["Day", "Person", "Hours", "Rate", "Amount"], step: 30 },
    { cells: ["Monday", "Weber", "8.00", "40.00", "320.00"] },
    { cells: ["Tuesday", "Keller", "not there", "", ""] },
    { cells: ["Friday", "Keller", "2.00", "45.00", "90.00"] },
  ];
  expect((await shownOf(rows, STATEMENT)).slice(-5)).toEqual([
    "Day | Person | Hours | Rate | Amount",
    "(Day | Person | Hours | Rate | Amount)",
    "Monday | Weber | 8.00 | 40.00 | 320.00",
    "Tuesday | Keller | not there | |",
    "Friday | Keller | 2.00 | 45.00 | 90.00",
  ]);
});

// The headings follow each other at about 3.5 points. "19.62" begins at about 197.6, slightly
// before the place where the hours end at 198, so the two columns touch when seen from above. No
// row fills both, and the headings have to be cut at the right edges of the amounts.
test("headings as close as words are cut where the columns below them are", async () => {
  const columns: Column[] = [
    ["left", 44],
    ["right", 198],
    ["right", 222.6],
    ["right", 275.6],
  ];
  const rows: Row[] = [
    { cells: ["Kind", "Hours", "Rate", "This month"] },
    { cells: ["Travel", "47.87", "", "446.97"] },
    { cells: ["Allowance", "", "19.62", "449.48"] },
    { cells: ["Basic pay", "7.39", "", "169.37"] },
  ];
  expect((await shownOf(rows, columns)).slice(1)).toEqual([
    "(Kind | Hours | Rate | This month)",
    "Travel | 47.87 | | 446.97",
    "Allowance | | 19.62 | 449.48",
    "Basic pay | 7.39 | | 169.37",
  ]);
});

// "CR" and "DR" are drawn apart from their amounts and are equally wide, so in each row they begin
// and end at the same x, as the cells of a sixth column would. They must stay in the cell of the
// balance.
test("the side of a balance stays with it, though both are drawn by themselves below each other", async () => {
  const rows: Row[] = [
    { cells: ["Date", "Text", "Paid out", "Paid in", "Balance"] },
    { cells: ["01.03.", "Rent", "900.00", "", "1,100.00 CR"], isInWords: true },
    { cells: ["02.03.", "Refund", "", "20.00", "1,120.00 CR"], isInWords: true },
    { cells: ["03.03.", "Water", "1,200.00", "", "80.00 DR"], isInWords: true },
    { cells: ["04.03.", "Interest", "", "0.50", "79.50 DR"], isInWords: true },
  ];
  expect((await shownOf(rows, STATEMENT)).slice(1)).toEqual([
    "(Date | Text | Paid out | Paid in | Balance)",
    "01.03. | Rent | 900.00 | | 1,100.00 CR",
    "02.03. | Refund | | 20.00 | 1,120.00 CR",
    "03.03. | Water | 1,200.00 | | 80.00 DR",
    "04.03. | Interest | | 0.50 | 79.50 DR",
  ]);
});

// Drawn word by word, the 1 of "Page 1" is a text of its own that ends at 400, where the Paid out
// amounts do. It lies 30 points below the last row and is expected outside the table.
test("the number of the page isn't a row of the table above it, whose amounts end where it does", async () => {
  const rows: Row[] = [
    { cells: ["Date", "Text", "Paid out", "Paid in", "Balance"] },
    { cells: ["01.03.", "Rent", "900.00", "", "1,100.00"] },
    { cells: ["02.03.", "Water", "20.00", "", "1,080.00"] },
    { cells: ["03.03.", "Energy", "80.00", "", "1,000.00"] },
    { cells: ["Page 1"], columns: [["right", 400]], isInWords: true, step: 30 },
  ];
  expect((await shownOf(rows, STATEMENT)).slice(-2)).toEqual([
    "03.03. | Energy | 80.00 | | 1,000.00",
    "Page 1",
  ]);
});

// Two lines of words interrupt the table, and they must act differently. "Costs of operating the
// two halls:" is a section title, so the headings hold again below it. The sentence, which begins
// at 60 in one case and at 57 in the other, ends the table, and the two rows after it get no
// marks.
test.each([
  ["The auditor has confirmed these figures.", 60],
  ["These are the figures of the group:", 57],
])("a table below “%s” doesn't take the headings of the one above", async (sentence, left) => {
  const columns: Column[] = [
    ["left", 60],
    ["right", 300],
    ["right", 400],
  ];
  const rows: Row[] = [
    { cells: ["in EUR", "2025", "2024"] },
    { cells: ["Sales", "81,200", "77,450"] },
    { cells: ["Costs of operating the two halls:"] },
    { cells: ["Wages", "40,110", "39,870"] },
    { cells: [sentence], columns: [["left", left]] },
    { cells: ["Employees", "41"] },
    { cells: ["Sites", "2"] },
  ];
  expect((await shownOf(rows, columns)).slice(1)).toEqual([
    "(in EUR | 2025 | 2024)",
    "Sales | 81,200 | 77,450",
    "Costs of operating the two halls:",
    "(in EUR | 2025 | 2024)",
    "Wages | 40,110 | 39,870",
    sentence,
    "Employees 41",
    "Sites 2",
  ]);
});

// Almost all cells are words, so the first row of "covered" looks much like the headings above it.
// The case runs with bold and with plain headings, because without the change of font just the
// places and the empty first cell are left to tell them apart.
test("a comparison in words has the names of the offers as its headings, and no row besides", async () => {
  const columns: Column[] = [
    ["left", 60],
    ["left", 190],
    ["left", 330],
    ["left", 450],
  ];
  const headings = { cells: ["", "Alpina", "Helios Versicherung", "Mutual of Leeds"] };
  const rows = [
    ["Water damage", "covered", "covered up to 20,000", "covered"],
    ["Theft of bicycles", "not covered", "covered up to 2,000", "covered up to 3,500"],
    ["Hotline", "24 hours a day, all year", "1 month, at any time", "by phone"],
    ["Storm and hail", "covered", "covered", "not covered"],
    ["Premium a year", "1,240.00", "1,118.50", "1,305.00"],
  ];
  const shown = rows.map((cells) => cells.join(" | "));
  const read = headings.cells.join(" | ").trim();
  for (const isBold of [true, false])
    expect(
      await shownOf([{ ...headings, isBold }, ...rows.map((cells) => ({ cells }))], columns),
    ).toEqual([read, `(${read})`, ...shown]);
});

test("a table without headings below a title doesn't take those of the table above it", async () => {
  const offers: Row[] = [
    { cells: ["Work", "Alpine", "Falk", "Brandt"] },
    { cells: ["New boiler", "1,240.00", "1,118.50", "1,305.00"] },
    { cells: ["Yearly service", "240.00", "260.00", "230.00"] },
  ];
  const fees: Row[] = [
    { cells: ["Late fee", "", "", "20.00"] },
    { cells: ["Second reminder", "", "", "35.00"] },
  ];
  const columns: Column[] = [
    ["left", 60],
    ["right", 300],
    ["right", 400],
    ["right", 500],
  ];
  const headings = "(Work | Alpine | Falk | Brandt)";
  // Draws the offers, the title and the fees, with the given step between the title and the first
  // fee, and returns what follows from "Fees" on. The rows of the offers are the same in each
  // call, so a different result comes from the title's place or the steps alone.
  const read = async (title: Row, step = 16) => {
    const [first, ...others] = fees;
    const shown = await shownOf([...offers, title, { ...first!, step }, ...others], columns);
    return shown.slice(shown.indexOf("Fees"));
  };
  const below = ["Fees", "Late fee 20.00", "Second reminder 35.00"];
  // Three layouts of the same title. With 24 points above and below it, or beginning at 57 instead
  // of 60, it opens something new and the fees get no marks. With 24 above but the usual 16 below,
  // it is a section of the table, and the headings of the offers hold again.
  expect(await read({ cells: ["Fees"], step: 24 }, 24)).toEqual(below);
  expect(await read({ cells: ["Fees"], columns: [["left", 57]] })).toEqual(below);
  expect(await read({ cells: ["Fees"], step: 24 }), "A section of the same table").toEqual([
    "Fees",
    headings,
    "Late fee | | | 20.00",
    "Second reminder | | | 35.00",
  ]);
});

// The line begins at 59, one point left of the cells, and lies 12 points below the last row,
// nearer than the 16 between rows. It must join neither that row nor the headings "2026" and
// "2025" below it, which replace the quarters though they end at the same places.
test("a line between two tables that begins at the left of their cells belongs to neither", async () => {
  const columns: Column[] = [
    ["left", 60],
    ["right", 300],
    ["right", 400],
  ];
  const rows: Row[] = [
    { cells: ["€ million", "Q3 2026", "Q3 2025"] },
    { cells: ["Revenue", "41.2", "38.9"] },
    { cells: ["Net debt", "12.0", "15.1"] },
    { cells: ["Employees by country:"], columns: [["left", 59]], step: 12 },
    { cells: ["", "2026", "2025"] },
    { cells: ["Germany", "214", "209"] },
    { cells: ["Italy", "17", "16"] },
  ];
  expect((await shownOf(rows, columns)).slice(-6)).toEqual([
    "Net debt | 12.0 | 15.1",
    "Employees by country:",
    "| 2026 | 2025",
    "(| 2026 | 2025)",
    "Germany | 214 | 209",
    "Italy | 17 | 16",
  ]);
});
