import { paragraph, type SampleLine, samplePdf } from "@kyr/test-kit/sample-pdf.ts";
import { expect, test } from "vitest";
import type { Matrix } from "./geometry.ts";
import { withPdf } from "./open-pdf.ts";
import { joinSelected, readSelected } from "./selected-text.ts";

/** What is copied of pages, from the first letter of one passage to the last of another. */
async function copied(pages: readonly SampleLine[][], from?: string, to?: string) {
  return withPdf(await samplePdf(pages), async (document) => {
    const selected = [];
    for (let number = 1; number <= pages.length; number++) {
      const page = await document.getPage(number);
      const content = await page.getTextContent({ includeMarkedContent: true });
      const text = content.items.map((item) => ("str" in item ? item.str : "")).join("");
      const start = from ? text.indexOf(from) : 0;
      const end = to ? text.indexOf(to, start) + to.length : Infinity;
      const toPage = page.getViewport({ scale: 1 }).transform as Matrix;
      selected.push(readSelected(content, toPage, { start, end }));
    }
    return joinSelected(selected);
  });
}

const at = (x: number, y: number, ...lines: string[]): SampleLine[] =>
  lines.map((text, index) => ({ text, x, y: y + 14 * index }));

const LEFT = [
  "Answers depend on improv-",
  "ing the retrieval, which is",
  "well known. Even the well-",
  "known models of Baden-",
  "Baden need it, since a pas-",
];
const RIGHT = [
  "sage that is out of place",
  "misleads them. That holds",
  "for short- and long-term",
  "memory, and for whatever",
  "the model has to look up.",
];
const COLUMNS = [...at(72, 100, ...LEFT), ...at(250, 100, ...RIGHT)];

const YEARS = [
  ...at(72, 100, ...LEFT.slice(0, -1), "Baden need it, as in the years 1840–"),
  ...at(250, 100, "1870 that are out of place.", ...RIGHT.slice(1)),
];

const ROWS = [
  ["Year", "Rent", "Heating"],
  ["2024", "900", "120"],
  ["2025", "", "130"],
  ["2026", "950", "140"],
];
const TABLE = ROWS.flatMap((row, y) =>
  row.flatMap((text, x) => (text ? { text, x: 72 + 90 * x, y: 100 + 14 * y } : [])),
);

/** A table whose columns are as close as words: the prices end right before the times of delivery. */
const PRICES = [
  ["N-600", "390.41", "8 weeks"],
  ["N-900", "540.00", "9 weeks"],
  ["N-1200", "679.74", "10 weeks"],
].flatMap(([article, price, delivery], row) => [
  ...at(72, 100 + 14 * row, article!),
  ...at(160, 100 + 14 * row, price!),
  ...at(193, 100 + 14 * row, delivery!),
]);

const LIST = [
  ...at(72, 90, "Three things decided where a mill was built:"),
  ...["Water had to be near.", "Workers had to live near it.", "Roads had to be dry."].flatMap(
    (text, index) => [...at(86, 104 + 12 * index, "•"), ...at(108, 104 + 12 * index, text)],
  ),
  ...["Year", "Mills", "Workers"].flatMap((text, x) => at(72 + 76 * x, 139, text)),
  ...["1790", "150", "12,000"].flatMap((text, x) => at(72 + 76 * x, 150, text)),
];

/** Some of the gaps lie above each other, as those between cells do. */
const JUSTIFIED = [
  ["Reports to parliament", 71],
  ["from", 175],
  ["1832–1833 describe", 202],
  ["children", 57],
  ["who", 99],
  ["fell", 126],
  ["asleep", 149],
  ["at", 184],
  ["the", 200],
  ["machines.", 222],
  ["The", 272],
  ["commissioners wrote down what they heard, word for", 57],
] as const;
const REPORT = JUSTIFIED.map(([text, x], index) => {
  return { text, x, y: 100 + 12 * (index > 10 ? 2 : index > 2 ? 1 : 0), size: 10 };
});

const NARROW = [
  ...at(72, 100, "The owners built the mills for", "the workers, not for the coal."),
  ...at(72, 133, "Well-known inventors were not", "the first to think of machines."),
];

const BODY = "The tenant shall keep the rooms clean and shall tell the landlord of any damage";
const LETTER = [
  ...paragraph(100, "Anna Gruber", "Hellbrunner Street 34", "5020 Salzburg"),
  ...paragraph(200, BODY, "as soon as it is noticed."),
  ...paragraph(260, "Rough winds do shake the darling buds of May,", "And summer is too short."),
];

test.each<[string, SampleLine[], from: string, to: string, string]>([
  ["a broken word", COLUMNS, "depend", "retrieval", "depend on improving the retrieval"],
  ["a part of a broken word", COLUMNS, "prov", "ing", "proving"],
  [
    "a word of two, and a name",
    COLUMNS,
    "well-",
    "Baden need",
    "well-known models of Baden-Baden need",
  ],
  ["a sentence in two columns", COLUMNS, "since", "place", "since a passage that is out of place"],
  [
    "a sentence with a figure at the top of the next column",
    YEARS,
    "need",
    "1870",
    "need it, as in the years 1840–1870",
  ],
  ["words with a shared end", COLUMNS, "short", "memory", "short- and long-term memory"],
  ["rows", TABLE, "2024", "140", "2024\t900\t120\n2025\t\t130\n2026\t950\t140"],
  ["rows from the middle of one", TABLE, "900", "130", "\t900\t120\n2025\t\t130"],
  ["cells", TABLE, "950", "140", "950\t140"],
  [
    "cells that stand as close as words do",
    PRICES,
    "540.00",
    "10 weeks",
    "\t540.00\t9 weeks\nN-1200\t679.74\t10 weeks",
  ],
  ["only one row of such cells", PRICES, "N-900", "9 weeks", "N-900\t540.00\t9 weeks"],
  [
    "a list above a table",
    LIST,
    "Three",
    "Year",
    `Three things decided where a mill was built:
• Water had to be near.
• Workers had to live near it.
• Roads had to be dry.
Year`,
  ],
  [
    "a justified line with a year",
    REPORT,
    "Reports",
    "children",
    "Reports to parliament from 1832–1833 describe children",
  ],
  ["the ends of paragraphs with full lines", NARROW, "coal", "known", "coal.\nWell-known"],
  ["an address", LETTER, "Anna", "Salzburg", "Anna Gruber\nHellbrunner Street 34\n5020 Salzburg"],
  ["a paragraph", LETTER, "any damage", "soon as", "any damage as soon as"],
  ["verses", LETTER, "buds", "And summer", "buds of May,\nAnd summer"],
])("%s can be copied", async (_, page, from, to, text) => {
  expect(await copied([page], from, to)).toBe(text);
});

test("a sentence goes on over the page", async () => {
  const pages = [
    paragraph(100, "This lease ends on the last day"),
    paragraph(100, "of each year."),
  ];
  expect(await copied(pages)).toBe("This lease ends on the last day of each year.");
});
