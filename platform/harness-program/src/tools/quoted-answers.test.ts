/*
 * Plays conversations between the local quoting model and the agent's document tools, on files
 * made up in each test, and checks which passages the answers quote. `answerTo` carries tool calls
 * and results back and forth until the model answers in text. Quotes are then taken from the
 * answer as the words between “ and ” that a bracket follows. Some tests call `grep` or
 * `search_documents` directly, to check the context lines on which the right quote depends.
 */
import { PDFDocument } from "@cantoo/pdf-lib";
import type { Message } from "@kyr/local-services/gateway/conversation.ts";
import { quotingModel } from "@kyr/local-services/quoting/quoting-model.ts";
import { paragraph, type SampleLine, samplePdf, withScan } from "@kyr/test-kit/sample-pdf.ts";
import { expect, test } from "vitest";
import { toolsOn } from "../testing/document-tools.ts";

/** What the quoting model answers, given tools of the agent. */
async function answerTo(question: string, use: ReturnType<typeof toolsOn>["use"]): Promise<string> {
  const tools = ["read", "find", "grep", "search_documents"];
  const messages: Message[] = [{ kind: "person", text: question }];
  // Ends only when the model gives a text. Until then each call and its result join the messages,
  // and the model is asked again with the whole conversation.
  for (;;) {
    for (const part of quotingModel({ messages, tools })) {
      if (part.kind === "text") return part.text;
      // The length grows by two with every call, so the ids run 1, 3, 5 and never repeat.
      const id = String(messages.length);
      const args = JSON.stringify(part.arguments);
      messages.push({ kind: "call", id, name: part.name, arguments: args });
      messages.push({ kind: "result", callId: id, text: await use(part.name, part.arguments) });
    }
  }
}

const CLOSING = paragraph(400, "I confirm that these statements are true and complete.");

const STAFF = [
  ["Name", "Department", "Office"],
  ["Anna Berg", "Sales", "Hamburg"],
  ["Omar Haddad", "Legal", "Lyon"],
  ["Mei Tanaka", "Design", "Osaka"],
];

/** Drawn column by column and from the bottom up. */
function table(turnedBy: number) {
  // After the reversal, drawing starts with "Osaka" at x 372, y 154 and ends with "Name" at x 72,
  // y 100. The order in the file says nothing about rows; only the positions show which cells
  // belong together.
  const cells = [0, 1, 2].flatMap((column) =>
    STAFF.map((row, at) => ({ text: row[column]!, x: 72 + 150 * column, y: 100 + 18 * at })),
  );
  return samplePdf([[...cells.reverse(), ...CLOSING]], { turnedBy });
}

async function form() {
  const pdf = await PDFDocument.load(
    await samplePdf([[...paragraph(100, "City of birth"), ...CLOSING]]),
  );
  // The answer is the value of a form field and not part of the page's own text, so it is found
  // only if fields are read along with the words beside them.
  const field = pdf.getForm().createTextField("city");
  field.setText("Lagos");
  // pdf-lib measures y from the bottom of the page, whereas the y of the sample lines grows
  // downwards. So 737 lies near the top, beside "City of birth".
  field.addToPage(pdf.getPage(0), { x: 200, y: 737, width: 200, height: 18 });
  return pdf.save();
}

async function halfScanned() {
  const typed = paragraph(100, "The tenant pays the rent on the first day of each month.");
  // The second page has no lines of its own and gets the scan; index 1 is the "page 2" that the
  // answers must report as unread.
  return withScan(await samplePdf([typed, []]), [1]);
}

// `[^“]*` before the first quotation mark makes the expected row the first quote of the answer,
// not just one of several.
test.each([
  ["a table", () => table(0), "Where is Omar Haddad?", /^[^“]*“Omar Haddad \| Legal \| Lyon”/],
  [
    "a turned page",
    () => table(90),
    "Where is Mei Tanaka?",
    /^[^“]*“Mei Tanaka \| Design \| Osaka”/,
  ],
  ["a form", form, "What is the city of birth?", /^[^“]*“City of birth \\\[Lagos\\\]”/],
  ["a scan", halfScanned, "How high is the deposit?", /Not searched: page 2 of a\.pdf \(no text/],
  ["a scan's summary", halfScanned, "Summarize a.pdf", /Not read: page 2 \(no text/],
])(
  "asked about %s, the local model quotes the answer or says what was not read",
  async (_, pdf, question, answer) => {
    const { use } = toolsOn({ "a.pdf": await pdf() });
    expect(await answerTo(question, use)).toMatch(answer);
  },
);

/** A page with the same table for each supplier, with its name above or below it. */
async function offersPdf(nameAt: number, look: Pick<SampleLine, "size" | "isBold"> = {}) {
  // The price of the chair is the one cell that differs between the tables, so a quote shows which
  // supplier's table was taken.
  const prices = { Castellan: "48.00", "Nordvik Inc.": "52.00", Hallberg: "45.00" };
  const offers = Object.entries(prices).flatMap(([name, price], at) => {
    // Offers start 150 apart and their last row is at 64. A name at -18 stands above its own
    // table; one at 88 stands 24 below it and 62 above the next offer.
    const row = (y: number, ...cells: string[]) =>
      cells.map((text, column) => ({ text, x: 72 + 150 * column, y: 100 + 150 * at + y }));
    return [
      { text: name, x: 72, y: 100 + 150 * at + nameAt, ...look },
      ...row(0, "It was made on 4 May, and the committee has asked for more time."),
      ...row(32, "Article", "Pieces", "Price"),
      ...row(48, "Desk", "2", "598.00"),
      ...row(64, "Chair", "4", price),
    ];
  });
  return samplePdf([offers]);
}

// A heading may stand out by its size alone or, at a smaller size, by bold type; both must be
// recognized.
test.each([{ size: 16 }, { size: 13, isBold: true }])(
  "of tables with the same columns, the local model quotes the one whose heading has the name that is asked for: %j",
  async (look) => {
    const { use } = toolsOn({ "a.pdf": await offersPdf(-18, look) });
    const answer = await answerTo("What is Nordvik's price for a chair?", use);
    // The question says "Nordvik's" and the page "Nordvik Inc.", yet just this one row may be
    // quoted.
    expect(Array.from(answer.matchAll(/“(.*?)” \[/g), ([, quote]) => quote)).toEqual([
      "Chair | 4 | 52.00",
    ]);
    expect(await use("grep", { pattern: "52.00" })).toContain(
      "\n(below: Nordvik Inc.)\n(columns: Article | Pieces | Price)\n",
    );
  },
);

test("a row below no known heading isn't taken for one of the table before", async () => {
  const table = (price: string) => `\n\n| Article | Price |\n|---|---|\n| Desk | ${price} |\n\n`;
  // The first name is a Markdown heading, the second merely a bold paragraph, which isn't certain
  // enough to name the table below it.
  const { use } = toolsOn({
    "a.md": `## Castellan${table("612")}**Nordvik**${table("598")}`,
  });
  const found = await use("grep", { pattern: "Desk" });
  // The marker stands before the second row, so splitting there leaves one supplier's row in each
  // part. Without the marker, `nordvik` would be undefined and the last check would fail.
  const [castellan, nordvik] = found.split("(heading unknown)\n(columns: Article | Price)\n");
  expect(castellan).toMatch(/\(below: ## Castellan\)\n\(columns: Article \| Price\)\n.*612\n$/);
  expect(nordvik).toMatch(/^.*598\n/);
});

test("no row is told the name that stands below the table before", async () => {
  const { use } = toolsOn({ "a.pdf": await offersPdf(88, { size: 16 }) });
  // Castellan and Nordvik each stand between their own table and the next one, which might wrongly
  // take them as its heading. Hallberg is left out of the pattern because no table follows it.
  expect(await use("grep", { pattern: "Chair" })).not.toMatch(/Castellan|Nordvik/);
});

test("from a Markdown table, the local model quotes the rows that answer, and no others", async () => {
  // The names run from "Pupil Adams" to "Pupil Tdams", alike but for one letter. The mark is the
  // position modulo 7: S is at 18 and has 4, while 6 occurs at positions 6 and 13, which are G and
  // N.
  const names = Array.from({ length: 20 }, (_, at) => `Pupil ${String.fromCharCode(65 + at)}dams`);
  const rows = names.map((name, at) => `| ${name} | ${at % 7} | ${at === 5 ? "late twice" : ""} |`);
  const { use } = toolsOn({
    "marks.md": ["# Marks", "", "| Name | October | Remark |", "|---|---|---|", ...rows].join("\n"),
  });
  const quotesFor = async (question: string) =>
    Array.from((await answerTo(question, use)).matchAll(/“(.*?)” \[/g), ([, quote]) => quote);
  expect(await quotesFor("Who was late twice?")).toEqual(["Pupil Fdams | 5 | late twice"]);
  expect(await quotesFor("Which mark did Sdams get in October?")).toEqual(["Pupil Sdams | 4 |"]);
  expect(await quotesFor("Who got 6 in October?")).toEqual([
    "Pupil Gdams | 6 |",
    "Pupil Ndams | 6 |",
  ]);
});

// Item numbers are easy to confuse here: 2.3 begins 2.3.1 and is also mentioned in the text of
// 2.4. A question without a number, about "the door", fits two rows and should get both.
test.each([
  ["What does item 2.3 cost at Miller's?", ["2.3 | Oak door | 1 | 3,450.00"]],
  ["What does position 2.3 cost at Miller's?", ["2.3 | Oak door | 1 | 3,450.00"]],
  ["What does item 2.3.1 cost at Miller's?", ["2.3.1 | Handle | 2 | 45.00"]],
  ["What is the price of 2.3 at Miller's?", ["2.3 | Oak door | 1 | 3,450.00"]],
  ["What does item 2.4 cost at Brown's?", ["2.4 | Instead of 2.3: steel door | 1 | (3,100.00)"]],
  [
    "How much does the door cost at Miller's?",
    ["2.3 | Oak door | 1 | 3,450.00", "2.4 | Instead of 2.3: steel door | 1 | (2,890.00)"],
  ],
])(
  "of several offers, the local model quotes the item and the bidder that are meant: %s",
  async (question, expected) => {
    // The two files differ in the prices of the oak and steel doors, so the quoted price shows
    // whose offer was used. The handle's row is the same in both and must still be quoted once.
    const offer = (oak: string, steel: string) =>
      [
        "| Item | Description | Pieces | Price |",
        "|---|---|---|---|",
        `| 2.3 | Oak door | 1 | ${oak} |`,
        "| 2.3.1 | Handle | 2 | 45.00 |",
        `| 2.4 | Instead of 2.3: steel door | 1 | (${steel}) |`,
      ].join("\n");
    const { use } = toolsOn({
      "Offer Brown.md": offer("3,980.00", "3,100.00"),
      "Offer Miller.md": offer("3,450.00", "2,890.00"),
    });
    const answer = await answerTo(question, use);
    expect(Array.from(answer.matchAll(/“(.*?)” \[/g), ([, quote]) => quote)).toEqual(expected);
  },
);

test.each([
  ["What does item 2.1 cost?", ["2.1 Window, oak. 14 pieces at €605.00."]],
  ["What does position 2.3 cost?", ["2.3 Door, oak. One piece at €3,610.00."]],
  [
    "When must the shell be finished?",
    [
      "Revision 2 planned the end of the shell for 16 July.",
      "Shell | Miller & Sons | 12 April | 30 July | earthworks",
    ],
  ],
])(
  "what only mentions the thing that is meant hides no price or date of it: %s",
  async (question, expected) => {
    // The sentence on ordering together names both items but gives no price, and the roof's row
    // mentions the shell only as what it depends on. Neither may appear among the quotes. The
    // revision does give a date for the end of the shell, so it is expected beside the table's
    // row.
    const { use } = toolsOn({
      "offer.md": [
        "2.1 Window, oak. 14 pieces at €605.00.",
        "2.3 Door, oak. One piece at €3,610.00.",
        "If item 2.3 is ordered together with item 2.1, its price falls by 5 %.",
      ].join("\n\n"),
      "schedule.md": [
        "| Trade | Company | Start | End | Depends on |",
        "|---|---|---|---|---|",
        "| Shell | Miller & Sons | 12 April | 30 July | earthworks |",
        "| Roof | Dach & Co. | 2 August | 27 August | shell |",
        "",
        "Revision 2 planned the end of the shell for 16 July.",
      ].join("\n"),
    });
    const answer = await answerTo(question, use);
    expect(Array.from(answer.matchAll(/“(.*?)” \[/g), ([, quote]) => quote)).toEqual(expected);
  },
);

test("a search shows what a list's item completes", async () => {
  const lines = ["Proposals that were not accepted", "• The roof is flat.", "The cellar is dry."];
  // The lines stand 40 apart, at 100, 140 and 180. The third has no bullet and so isn't part of
  // the list.
  const pdf = await samplePdf([lines.flatMap((text, at) => paragraph(100 + 40 * at, text))]);
  const { use } = toolsOn({ "a.pdf": pdf });
  // Without the line above it, "The roof is flat." would read as a fact and not as a rejected
  // proposal. The pattern ends right after the item, so the cellar may not follow.
  expect(await use("search_documents", { query: "flat roof" })).toMatch(
    /\n\(below: Proposals that were not accepted:\)\n\S+\t• The roof is flat\.$/,
  );
});

test("what stands below a title with a “not” doesn't answer what is asked without one", async () => {
  const { use } = toolsOn({
    "proposals.md":
      "# Proposals\n\n## Not accepted\n\nThe roof is flat.\n\n## Accepted\n\nThe cellar is larger.",
  });
  // "Not accepted" contains the word asked for, so matching words alone would bring up the roof.
  // The last question makes sure that the roof is still found when the "not" is asked for.
  expect(await answerTo("Which proposals are accepted?", use)).not.toContain("The roof is flat.");
  expect(await answerTo("Which proposals are accepted?", use)).toContain("The cellar is larger.");
  expect(await answerTo("Which proposals are not accepted?", use)).toContain("The roof is flat.");
});

/** Amounts that differ in their thousands only, and some that differ in all digits. */
const PAYMENTS = Array.from({ length: 120 }, (_, index) => ({
  supplier: `Supplier ${String.fromCharCode(65 + (index % 12), 65 + Math.floor(index / 12))}`,
  cents: 166_340 + 100_000 * (index % 12) + 1713 * Math.floor(index / 12),
}));

/**
 * 166,340 cents become 1,663.40 in English and 1.663,40 in German. The two fraction digits are
 * forced, since 40 cents would otherwise shrink to a single 4.
 */
const SPELLINGS: Record<string, (cents: number) => string> = Object.fromEntries(
  ["en", "de", "fr", "de-CH"].map((locale) => {
    const format = new Intl.NumberFormat(locale, { minimumFractionDigits: 2 });
    return [locale, (cents) => format.format(cents / 100)];
  }),
);
// No separator between the thousands: 1663.40.
SPELLINGS.plain = (cents) => (cents / 100).toFixed(2);

// Every spelling of the ledger meets every spelling of the question, which makes 25 pairs, five of
// them with the same spelling on both sides.
test.each(Object.keys(SPELLINGS))(
  "a payment among 120 in a ledger as of %s is found, however its amount is typed",
  async (written) => {
    const rows = PAYMENTS.map(
      ({ supplier, cents }) => `${supplier}, repair ${SPELLINGS[written]!(cents)}`,
    );
    const { use } = toolsOn({
      "ledger.md": ["The payments to all suppliers", ...rows].join("\n\n"),
    });
    for (const [index, type] of Object.values(SPELLINGS).entries()) {
      // Steps of 29 reach 0, 29, 58, 87 and 116, all within the 120 payments. Both the thousands
      // and the remaining digits change each time: index 29 is Supplier FC with 6,697.66.
      const { supplier, cents } = PAYMENTS[index * 29]!;
      const typed = type(cents);
      const answer = await answerTo(`Which supplier was paid ${typed}?`, use);
      expect(answer.match(/“.*?” \[/g), typed).toEqual([expect.stringContaining(`${supplier},`)]);
    }
  },
);

test("a payment is found by its day, however the date is typed", async () => {
  const days = Array.from({ length: 24 }, (_, index) => String(index + 1).padStart(2, "0"));
  // Even days go to Rossi and odd ones to Keller. The day is also part of the amount, so 14 March
  // is Rossi's 1.143,40, and that amount proves that the right row was found.
  const rows = days.map((day, index) => {
    return `${index % 2 ? "Rossi" : "Keller"}, repair ${day}.03.26 1.${day}3,40`;
  });
  // The one payment in April, for the question that names a month without a day.
  rows.push("Brandt, repair 02.04.26 1.250,00");
  const { use } = toolsOn({
    "ledger.md": ["The payments to all suppliers", ...rows].join("\n\n"),
  });
  // Two of these have no year and one has a French month, while the ledger writes 14.03.26
  // throughout.
  const typed = ["14 March 2026", "March 14", "2026-03-14", "14/03/2026", "14.3.", "14 mars 2026"];
  for (const date of typed) {
    // The row must come directly after the result's first line, so a hit further down isn't
    // enough.
    expect(await use("search_documents", { query: date }), date).toMatch(
      /^.*\n\S+\tRossi.* 14\.03/,
    );
    for (const question of [`Who was paid on ${date}?`, `How much did Rossi get on ${date}?`]) {
      const answer = await answerTo(question, use);
      expect(answer.match(/“.*?” \[/g), question).toEqual([expect.stringContaining("1.143,40")]);
    }
  }
  const inApril = await answerTo("What was paid in April 2026?", use);
  expect(inApril.match(/“.*?” \[/g)).toEqual([expect.stringContaining("Brandt")]);
});
