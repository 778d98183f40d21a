/*
 * Checks block look-ups and bundle paths against real files in temporary folders. Some tests store
 * hand-made elements through `indexedDocument`; others let a `DocumentLibrary` read a generated
 * PDF or Word document and look up the ids that its passages cite. To make a document count as
 * changed, most overwrite it without reading it again, so that its hash no longer fits the
 * manifest and the answer depends on `currentPageTexts`. A result then has a page but no bounds,
 * or it is the miss `stale`.
 */
import { mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { parseWorkspaceCitation } from "@kyr/agent-protocol/citation-link.ts";
import { stagedRuntime } from "@kyr/authoring/testing/engines.ts";
import { MANIFEST_FILENAME } from "@kyr/docbundle/manifest.ts";
import { type RenditionState, sha256Hex } from "@kyr/docbundle/renditions.ts";
import { DocumentLibrary } from "@kyr/harness-program/documents/library.ts";
import { docxOf, table } from "@kyr/inkwright-engine/testing/docx-fixture.ts";
import { paragraph, samplePdf } from "@kyr/test-kit/sample-pdf.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { indexedDocument } from "../testing/indexed-document.ts";
import { lookupBlocks, resolveBundlePath } from "./block-lookup.ts";

const bounds = { x: 1, y: 2, width: 30, height: 4 };
const page = { pageIndex: 1 };
/**
 * Longer than the 600 characters at which a shown text is cut, so `text` and `wholeText` must
 * differ.
 */
const LONG = "x".repeat(700);
/**
 * Ends in a number without a full stop, so that a case can continue it to "12.5" or "12th", which
 * is no longer the same passage.
 */
const DEADLINE = "The tenant pays the rent by the 12";
const REVISION = { type: "ins", author: "AI - Ann", text: "rent" };
const CHANGE = { property: "bold", before: "off", after: "on" };

/**
 * The ids are grouped by their first eight characters, the shortest beginning that is looked up.
 * The two with "aaaaaaaa" make that beginning ambiguous. The id with "dddddddd" stands three
 * times, because a third element must not bring back an id that the second has ruled out. A cell
 * takes the page of its table unless it has its own, as the one on page 7 does. Elements without a
 * usable id, and entries that are no objects, are passed over.
 */
const ELEMENTS = [
  { id: "aaaaaaaa00000001", page, bounds, text: LONG },
  { id: "aaaaaaaa00000002", page, bounds, text: DEADLINE },
  {
    id: "bbbbbbbb00000001",
    page,
    cells: [
      { id: "cccccccc00000001", bounds, text: "in a table", cells: [null, "no element"] },
      { id: "cccccccc00000002", page: { pageIndex: 7 }, bounds },
    ],
  },
  { id: "dddddddd00000001", page, bounds },
  { id: "dddddddd00000001", page, bounds },
  { id: "dddddddd00000001", page, bounds },
  {
    id: "eeeeeeee00000001",
    page,
    pointer: "/body/3",
    text: "A paragraph that people can edit.",
    revisions: [
      { ...REVISION, date: 5 },
      { type: "rPrChange", properties: [CHANGE, { property: "x" }] },
      { author: "no type" },
      [],
      null,
    ],
  },
  { id: "eeeeeeee00000002", page, pointer: "/body/4" },
  { id: "ffffffff00000001", bounds },
  { id: "", page, bounds },
  { page, bounds },
  null,
];

const miss = (kind: string) => ({ ok: false, miss: kind });
const asBlocks = (ids: readonly string[]) => ids.map((blockId) => ({ blockId }));

test("a passage is shown with the words whole that the ends of lines have broken", async () => {
  const text = "A pro- ductive, well- known tenant of short- and long-term leases.";
  // The second element is there for its spelling: it shows that "well-known" has a hyphen, so
  // "well- known" keeps it while "pro- ductive" loses it. In "short- and" nothing was broken.
  // `wholeText` stays as it was stored.
  const found = await indexedDocument([
    { id: "aaaaaaaa00000001", page, bounds, text },
    { id: "aaaaaaaa00000002", page, bounds, text: "The well-known owner." },
  ]);
  const [result] = await lookupBlocks({ ...found, blocks: asBlocks(["aaaaaaaa00000001"]) });
  expect(result).toMatchObject({
    value: {
      text: "A productive, well-known tenant of short- and long-term leases.",
      wholeText: text,
    },
  });
});

test("finds each block of one request by its id or the beginning of it", async () => {
  const found = await indexedDocument(ELEMENTS);
  // Each key is an id to look up and its value the expected result. The keys keep this order only
  // because none consists of digits alone; an object would put such a key first.
  const expected = {
    aaaaaaa: miss("id-too-short"),
    aaaaaaaa: miss("ambiguous-id"),
    aaaaaaaa00000001: {
      ok: true,
      value: { pageIndex: 1, bounds, text: `${"x".repeat(600)}…`, wholeText: LONG },
    },
    AAAAAAAA00000001: miss("unknown-id"),
    bbbbbbbb: miss("no-geometry"),
    cccccccc00000001: {
      ok: true,
      value: { pageIndex: 1, bounds, text: "in a table", wholeText: "in a table" },
    },
    cccccccc00000002: { ok: true, value: { pageIndex: 7, bounds } },
    dddddddd: miss("unknown-id"),
    eeeeeeee00000001: {
      ok: true,
      value: {
        pageIndex: 1,
        pointer: "/body/3",
        blockText: "A paragraph that people can edit.",
        text: "A paragraph that people can edit.",
        wholeText: "A paragraph that people can edit.",
        revisions: [REVISION, { type: "rPrChange", properties: [CHANGE] }],
      },
    },
    eeeeeeee00000002: { ok: true, value: { pageIndex: 1, pointer: "/body/4", revisions: [] } },
    ffffffff: miss("no-geometry"),
  };
  // All ids go into one call, so the short one, which is answered without the index, must not
  // shift the results of the others.
  const results = await lookupBlocks({ ...found, blocks: asBlocks(Object.keys(expected)) });
  // The strict comparison also fails on a member that is present but undefined, such as a `text`
  // for the cell that has none.
  expect(results).toStrictEqual(Object.values(expected));
});

test("finds what the agent program cites, also when its page has moved", async () => {
  const [workdir, docbundlesRoot] = [temporaryFolder(), temporaryFolder()];
  const document = join(workdir, "lease.pdf");
  const sentence = "Either party may end this lease in writing.";
  writeFileSync(document, await samplePdf([paragraph(100, "Lease"), paragraph(120, sentence)]));
  const library = new DocumentLibrary({ workdir, docbundlesRoot });
  const { passages } = await library.read({ path: document });

  // The first passage is the heading on page one, so the second is the sentence on page two, with
  // the page index 1.
  const { block = "" } = parseWorkspaceCitation(passages[1]!.target("lease.pdf"));
  const place = resolveBundlePath(docbundlesRoot, workdir, "lease.pdf");
  // Besides failing early, the throw narrows the type, so that `place.value` can be used below.
  if (!place.ok) throw new Error(place.refusal);
  const request = { ...place.value, blocks: [{ blockId: block }] };
  const value = { pageIndex: 1, text: sentence, wholeText: sentence };
  expect(await lookupBlocks(request)).toMatchObject([
    { ok: true, value: { ...value, bounds: { x: expect.closeTo(72, 0) } } },
  ]);

  // Only the former second page is written, and the library doesn't read the file again. The
  // bundle still describes the old content, so the sentence has to be found in the text given
  // here, now on page index 0.
  writeFileSync(document, await samplePdf([paragraph(120, sentence)]));
  const currentPageTexts = async () => [`1\n${sentence}`];
  // The strict comparison makes sure that the old bounds are gone, since they belonged to the
  // earlier layout.
  expect(await lookupBlocks({ ...request, currentPageTexts })).toStrictEqual([
    { ok: true, value: { ...value, pageIndex: 0 } },
  ]);
});

test("a cell of a Word document's table comes with its headings and its row", async () => {
  const [workdir, docbundlesRoot] = [temporaryFolder(), temporaryFolder()];
  const path = join(workdir, "report.docx");
  const rows = [
    ["Costs", "", ""],
    ["in EUR", "2024", "31.12.2025"],
    ["Legal fees", "", "5,000"],
    ["Rent", "12,000", "13,000"],
  ];
  // The second table repeats the last two rows without the headings. The figure "13,000" is
  // therefore cited twice, once from a table with headings and once from a table without any.
  writeFileSync(path, docxOf([table(rows), table(rows.slice(2))]));
  const library = new DocumentLibrary({ workdir, docbundlesRoot, runtimeDir: stagedRuntime() });
  const { passages } = await library.read({ path });
  // The library is closed before the look-up, which needs nothing but the files of the bundle and
  // the document.
  await library.close();
  const place = resolveBundlePath(docbundlesRoot, workdir, "report.docx");
  if (!place.ok) throw new Error(place.refusal);
  const cells = passages.flatMap((passage) => passage.cells ?? []);
  const cited = cells.filter(({ text }) => text === "13,000");
  const blocks = cited.map(({ target }) => {
    return { blockId: parseWorkspaceCitation(target("report.docx")).block ?? "" };
  });
  // Cells are separated by a bar and the two rows of headings by a slash; the empty cells beside
  // "Costs" keep their places.
  const headings = "Costs | | / in EUR | 2024 | 31.12.2025";
  const rent = "Rent | 12,000 | 13,000";
  expect(await lookupBlocks({ ...place.value, blocks })).toMatchObject([
    { ok: true, value: { text: rent, wholeText: "13,000", opening: `${headings}\n${rent}` } },
    { ok: true, value: { text: rent, wholeText: "13,000", opening: rent } },
  ]);
});

/** A Word document with a table of sites and depths, which can be read and have its citations looked up. */
function documentWithDepths() {
  const [workdir, docbundlesRoot] = [temporaryFolder(), temporaryFolder()];
  const path = join(workdir, "notes.docx");
  const library = new DocumentLibrary({ workdir, docbundlesRoot, runtimeDir: stagedRuntime() });
  // The library has to stay open after this function returns, because a test writes and reads the
  // document several times.
  onTestFinished(() => library.close());
  const withHeadings = (rows: string[][]) => [["Site", "Depth"], ...rows];
  return {
    /** Writes the table and returns the ids by which its depths are cited. */
    async write(rows: string[][]) {
      writeFileSync(path, docxOf([table(withHeadings(rows))]));
      const { passages } = await library.read({ path });
      // With one passage for each row, the inner slice drops the site and the outer one the
      // heading: "Site, Depth" and "Selby, 20 cm" first give "Depth" and "20 cm", then just "20
      // cm".
      const depths = passages.flatMap(({ cells = [] }) => cells.slice(1)).slice(1);
      return depths.map(({ target }) => parseWorkspaceCitation(target("notes.docx")).block!);
    },
    lookUp(cited: string[], rows: string[][]) {
      const place = resolveBundlePath(docbundlesRoot, workdir, "notes.docx");
      if (!place.ok) throw new Error(place.refusal);
      // The present text is made from the rows that the test passes, one cell on each line, and
      // not read from the document.
      const currentPageTexts = async () => [withHeadings(rows).flat().join("\n")];
      return lookupBlocks({ ...place.value, blocks: asBlocks(cited), currentPageTexts });
    },
  };
}

test("a cited cell stays the same when a row with the same figure is added above it", async () => {
  const { write, lookUp } = documentWithDepths();
  const rows = [["Selby", "20 cm"]];
  const cited = await write(rows);
  for (const site of ["Goole", "Beal"]) {
    // Both lists grow at the front, so that `cited[n]` goes on belonging to `rows[n]`. After
    // "Goole" they stand for Goole and Selby, and Selby's id is still the one from the first
    // version of the document.
    rows.unshift([site, "20 cm"]);
    cited.unshift((await write(rows))[0]!);
  }
  const found = await lookUp(cited, rows);
  // Every depth is "20 cm", so only the row in the result tells whether an id has led to the right
  // cell.
  expect(found).toMatchObject(rows.map((row) => ({ ok: true, value: { row: row.join(" | ") } })));
});

test("a citation of a figure that was changed doesn't go to the same figure of another row", async () => {
  const { write, lookUp } = documentWithDepths();
  const [beal, goole, selby] = ["Beal", "Goole", "Selby"].map((site) => [site, "20 cm"]);
  const cited = await write([beal!, goole!, selby!]);
  // Beal's row is gone and Goole's depth has changed. Selby's "20 cm" is now the only one left,
  // and the other two citations must not slide to it.
  const now = [["Goole", "30 cm"], selby!];
  await write(now);
  const selbyNow = { ok: true, value: { row: "Selby | 20 cm" } };
  expect(await lookUp(cited, now)).toMatchObject([miss("stale"), miss("stale"), selbyNow]);
});

// Each line of the text is one cell. In the case with other headings "95" stands exactly once,
// below the right site, and is still not accepted: so short a text counts only together with its
// row and the headings above it.
test.each([
  ["stands elsewhere", "Site\nLead\nGoole\n95\nSelby\n95", true],
  ["was changed", "Site\nLead\nGoole\n95\nSelby\n96", false],
  ["stands there twice", "Site\nLead\nSelby\n95\nSelby\n95", false],
  ["is only a part of other texts now", "Site\nLead\nIn Selby\n95 mg", false],
  ["has other headings", "Site\nZinc\nSelby\n95", false],
])(
  "a short cell is looked for in a changed document with its row, which %s",
  async (_, text, isFound) => {
    const [id, long] = ["aaaaaaaa00000001", "aaaaaaaa00000002"];
    const pointer = "/body/1/rows/1/cells/1";
    const table = { page, pointer, row: "Selby | 95", columns: "Site | Lead" };
    // Long enough to be found by its own words, without the help of its row.
    const name = "The northern bank of the river";
    const elements = [
      { ...table, id, text: "95" },
      { ...table, id: long, text: name, row: `${name} | 95` },
    ];
    const found = await indexedDocument(elements);
    // The manifest keeps the hash of the first content, so from here on the document counts as
    // changed.
    writeFileSync(found.document, "%PDF-1.7 second");
    // The name is followed by 12 and no longer by 95, so its former row isn't there any more,
    // although the name itself is.
    const currentPageTexts = async () => [`${text}\n${name}\n12`];
    const results = await lookupBlocks({
      ...found,
      blocks: asBlocks([id, long]),
      currentPageTexts,
    });
    const opening = `${table.columns}\n${table.row}`;
    expect(results).toMatchObject([
      isFound
        ? { ok: true, value: { pageIndex: 0, pointer, blockText: "95", opening } }
        : miss("stale"),
      { ok: true, value: { text: name } },
    ]);
    // The name was found without its row. The opening would show the old figure 95 beside it, so
    // it has to be left out.
    expect(results[1]).not.toHaveProperty("value.opening");
  },
);

test("a cell of a changed document is found below merged headings, and as it is seen", async () => {
  const table = { page, pointer: "/body/1/rows/2/cells/1" };
  // The heading "2025" spans two columns and is stored for both, while the page shows it once.
  const columns = "Site | 2025 | 2025 | 2026 / | Lead | Zinc | Lead";
  const rows = ["Selby | 10⁶ | 7¹ | 8", "Goole | ~~4~~ 5 | [x] | 9"];
  const ids = ["aaaaaaaa00000001", "aaaaaaaa00000002"];
  const found = await indexedDocument(
    rows.map((row, at) => ({ ...table, id: ids[at]!, text: "8", row, columns })),
  );
  writeFileSync(found.document, "%PDF-1.7 second");
  // The page has these cells without markup: "10⁶" reads as 106, "7¹" as 71 and "[x]" as a ticked
  // box. The underscore keeps "4 5" together through the split and becomes a space afterwards.
  const cells = "Site 2025 2026 Lead Zinc Lead Selby 106 71 8 Goole 4_5 ☒ 9".split(" ");
  const text = cells.join("\n").replace("_", " ");
  const currentPageTexts = async () => [text];
  const results = await lookupBlocks({ ...found, blocks: asBlocks(ids), currentPageTexts });
  expect(results.map(({ ok }) => ok)).toEqual([true, true]);
});

// Here a line of the page holds a whole row, without bars between its cells. Another row may stand
// between the headings and the one looked for, but the line has to be that row alone: "Net Total
// £562.80" is a different one.
test.each([
  ["stands elsewhere", "Item Price\nDesk £500\nTotal £562.80\nPaid", true],
  ["was changed", "Item Price\nTotal £652.80", false],
  ["stands there twice", "Item Price\nTotal £562.80\nTotal £562.80", false],
  ["is only a part of a longer one", "Item Price\nNet Total £562.80", false],
  ["has other headings", "Item Cost\nTotal £562.80", false],
])(
  "a table's short row is looked for in a changed PDF, in which it %s",
  async (_, text, isFound) => {
    const block = { id: "aaaaaaaa00000001", page, bounds, text: "Total £562.80" };
    // The empty middle column is in the stored forms only; neither the block's text nor the page
    // shows it.
    const table = { shown: "Total | | £562.80", columns: "Item | | Price" };
    const found = await indexedDocument([{ ...block, ...table }]);
    writeFileSync(found.document, "%PDF-1.7 second");
    const blocks = asBlocks([block.id]);
    // The cover comes first, so a row that is found must have the page index 1.
    const currentPageTexts = async () => ["Cover", text];
    const [result] = await lookupBlocks({ ...found, blocks, currentPageTexts });
    expect(result).toMatchObject(isFound ? { ok: true, value: { pageIndex: 1 } } : miss("stale"));
    expect(result).not.toHaveProperty("value.bounds");
  },
);

/** A row of a table with a name of two lines. */
const ROW = [
  ["Date", "Payee", "Paid"],
  ["1 May", "Brandt and", ""],
  ["", "Sons Ltd.", "900.00"],
].flatMap((cells, line) =>
  cells.flatMap((text, at) => (text ? { text, x: 72 + 90 * at, y: 160 + 13 * line } : [])),
);

// Each case gives the lines that are drawn, the texts that are read from them now, and the texts
// that an earlier reader had stored for the same block. In the second case one row takes two
// lines, which were once two blocks.
test.each([
  ["read other letters", paragraph(160, "The end."), ["The end."], ["Thc end."]],
  [
    "cut a table's row in two",
    ROW,
    ["Date | Payee | Paid", "1 May | Brandt and Sons Ltd. | 900.00"],
    ["1 May Brandt and", "Sons Ltd. 900.00"],
  ],
])(
  "a citation from before, when the reader %s, still finds its place",
  async (_, lines, texts, before) => {
    const [workdir, docbundlesRoot] = [temporaryFolder(), temporaryFolder()];
    const path = join(workdir, "lease.pdf");
    writeFileSync(path, await samplePdf([[...paragraph(100, "Lease"), ...lines]]));
    // Each reading has a library of its own, so the second can know of the first only what the
    // bundle has kept.
    const read = () => new DocumentLibrary({ workdir, docbundlesRoot }).read({ path });
    const place = resolveBundlePath(docbundlesRoot, workdir, "lease.pdf");
    if (!place.ok) throw new Error(place.refusal);
    const { bundleDir } = place.value;
    const first = await read();

    // What an earlier version would have left in place of the last block.
    const manifestFile = join(bundleDir, MANIFEST_FILENAME);
    const manifest = JSON.parse(readFileSync(manifestFile, "utf8"));
    const stored = Object.values<RenditionState>(manifest.renditions).find(
      ({ format }) => format === "irlite",
    )!;
    const file = join(bundleDir, stored.path);
    const index = JSON.parse(readFileSync(file, "utf8"));
    const last = index.elements.pop();
    // The ids differ in their eighth character, "01234560" and "01234561", so that the shortest
    // beginning allowed still tells them apart.
    const ids = before.map((_, at) => `0123456${at}89abcdef`);
    // The replacements are copies of the last block, so they have its page and bounds but their
    // own ids and texts.
    index.elements.push(...before.map((text, at) => ({ ...last, id: ids[at], text, shown: text })));
    const earlier = JSON.stringify(index);
    writeFileSync(file, earlier);
    // The index is found and cached by its hash, so the manifest must have the one of the altered
    // file.
    Object.assign(stored, { hash: sha256Hex(earlier), size: earlier.length });
    Object.assign(stored.derivedFrom!, { providerVersion: "9" });
    writeFileSync(manifestFile, JSON.stringify(manifest));

    // The second reading gives the present texts again and not those just put into the index, so
    // the blocks looked up next come from an index that was replaced in between.
    expect((await read()).passages.map(({ text }) => text)).toEqual(["Lease", ...texts]);
    // This id comes from the first reading and must still be valid after the second.
    const { block = "" } = parseWorkspaceCitation(first.passages.at(-1)!.target("lease.pdf"));
    const blocks = asBlocks([...ids.map((id) => id.slice(0, 8)), block]);
    // The document itself hasn't changed, so the earlier blocks keep their bounds. They also keep
    // their old texts, even "Thc end.", which stands nowhere in the document.
    expect(await lookupBlocks({ ...place.value, blocks })).toMatchObject(
      [...before, texts.at(-1)].map((text) => ({
        ok: true,
        value: { pageIndex: 0, text, bounds: { x: expect.closeTo(72, 0) } },
      })),
    );
  },
);

test("a citation from before a change of the document is looked for in its text once that is read anew", async () => {
  const [workdir, docbundlesRoot] = [temporaryFolder(), temporaryFolder()];
  const path = join(workdir, "thesis.pdf");
  const [grown, reworded] = [
    "Sorting in blocks helps long texts.",
    "Short texts hardly gain from it.",
  ];
  // Unlike the tests that only overwrite the file, this reads it at once, so the bundle is up to
  // date and the blocks themselves must be known as outdated.
  const write = async (first: string, second: string) => {
    writeFileSync(path, await samplePdf([[...paragraph(100, first), ...paragraph(160, second)]]));
    return new DocumentLibrary({ workdir, docbundlesRoot }).read({ path });
  };
  const { passages } = await write(grown, reworded);
  const place = resolveBundlePath(docbundlesRoot, workdir, "thesis.pdf");
  if (!place.ok) throw new Error(place.refusal);
  const blocks = passages.map(({ target }) => ({
    blockId: parseWorkspaceCitation(target("thesis.pdf")).block!,
  }));

  // There are two changes in a row because a citation has to survive more than the first new
  // reading. The first paragraph only grows and still contains the cited sentence; the second is
  // reworded, so its citation is stale both times.
  for (const more of ["So it is used.", "So it is often used."]) {
    const texts = [`${grown} ${more}`, "Short texts gain little."] as const;
    await write(...texts);
    const currentPageTexts = async () => [texts.join("\n")];
    expect(await lookupBlocks({ ...place.value, blocks, currentPageTexts })).toStrictEqual([
      { ok: true, value: { pageIndex: 0, text: grown, wholeText: grown } },
      miss("stale"),
    ]);
  }
});

describe("when the document has changed since", () => {
  const OTHER = "Something else altogether, at great length";
  // The last value is the page on which the text is found, or undefined for a stale citation.
  // Capitals, double spaces and the marks of an insertion don't matter. The full stop in "12.
  // Then" ends the number, whereas in "12.5" it continues it. The letter "𐐨" takes two UTF-16
  // units, so looking at just one unit before the match would not show that a letter stands there.
  test.each([
    ["on one page", [OTHER, "x", `…\nTHE  tenant {++pays++} the rent by the 12. Then`], 2],
    ["in two places of a page", [`${DEADLINE} ${DEADLINE}`], undefined],
    ["on two pages", [DEADLINE, OTHER, DEADLINE], undefined],
    ["in a longer number", [`${DEADLINE}.5`], undefined],
    ["in a longer word", [`${DEADLINE}th`], undefined],
    ["behind the end of a word", [`Brea${DEADLINE}`], undefined],
    ["behind a letter of two units", [`𐐨${DEADLINE}`], undefined],
    ["nowhere", [OTHER], undefined],
    ["in a text that can't be had", null, undefined],
  ])("a block is found by its text: %s", async (_, pages, pageIndex) => {
    const found = await indexedDocument(ELEMENTS);
    writeFileSync(found.document, "%PDF-1.7 second");
    const currentPageTexts = vi.fn(async () => pages);
    // Only the first of these can be found: the second's text is on none of the pages, the third
    // has no text, and the fourth is in no element. Once the document has changed, even an unknown
    // id is stale, but one that is too short stays just that.
    const ids = ["aaaaaaaa00000002", "cccccccc00000001", "cccccccc00000002", "gggggggg", "short"];
    const results = await lookupBlocks({ ...found, blocks: asBlocks(ids), currentPageTexts });
    expect(results).toStrictEqual([
      pageIndex === undefined
        ? miss("stale")
        : { ok: true, value: { pageIndex, text: DEADLINE, wholeText: DEADLINE } },
      miss("stale"),
      miss("stale"),
      miss("stale"),
      miss("id-too-short"),
    ]);
    // The text is fetched once for the whole request, however many blocks need it.
    expect(currentPageTexts).toHaveBeenCalledOnce();
  });

  test("an editor's block keeps its text, but no pointer", async () => {
    const found = await indexedDocument(ELEMENTS);
    // A document that can't be read has no hash to compare, so it is treated like one that has
    // changed.
    rmSync(found.document);
    const [result] = await lookupBlocks({
      ...found,
      blocks: asBlocks(["eeeeeeee00000001"]),
      currentPageTexts: async () => ["a paragraph that people can edit."],
    });
    const text = "A paragraph that people can edit.";
    expect(result).toMatchObject({ ok: true, value: { pageIndex: 0, blockText: text } });
    // The pointer belonged to the earlier state of the document and might lead to another
    // paragraph now.
    expect(result).not.toHaveProperty("value.pointer");
  });

  test("no text is asked for without need, and a failure to give it is no failure", async () => {
    const found = await indexedDocument(ELEMENTS);
    writeFileSync(found.document, "%PDF-1.7 second");
    const currentPageTexts = vi.fn(async () => {
      throw new Error("The reader has crashed.");
    });
    const look = (...ids: string[]) =>
      lookupBlocks({ ...found, blocks: asBlocks(ids), currentPageTexts });
    // This block has no text that could be looked for, so the present text would be of no use.
    expect(await look("cccccccc00000002")).toEqual([miss("stale")]);
    expect(currentPageTexts).not.toHaveBeenCalled();
    // Now the text is asked for and the call fails. The failure counts as having no pages and
    // doesn't reach the caller.
    expect(await look("aaaaaaaa00000002")).toEqual([miss("stale")]);
  });

  test("an index of the content before it is out of date, too", async () => {
    const found = await indexedDocument(ELEMENTS);
    const second = Buffer.from("%PDF-1.7 second");
    writeFileSync(found.document, second);
    // After this the bundle knows the new bytes, so comparing the document with its manifest shows
    // no change. What gives the index away is the hash of the source it was made from.
    await found.bundle.reconcile("pdf", { bytes: second });
    const request = { ...found, blocks: asBlocks(["aaaaaaaa00000001"]) };
    expect(await lookupBlocks(request)).toEqual([miss("stale")]);
  });
});

describe("a broken bundle", () => {
  // The short id is refused before the bundle is read, so its miss is the same however broken that
  // is.
  const ids = ["aaaaaaaa00000001", "short"];

  // A null stands for a missing file. The last case names "constructor", which every plain object
  // inherits; it must not pass for a rendition of the bundle.
  test.each([
    ["no manifest", null, "no-bundle"],
    ["a cut manifest", '{"renditions": {', "no-bundle"],
    ["a manifest that is no object", "null", "no-bundle"],
    ["no renditions", '{"authoritativeRendition": "pdf"}', "no-bundle"],
    ["no original", '{"authoritativeRendition": "constructor", "renditions": {}}', "no-bundle"],
  ])("with %s", async (_, text, kind) => {
    const found = await indexedDocument(ELEMENTS);
    const manifest = join(found.bundleDir, MANIFEST_FILENAME);
    if (text === null) rmSync(manifest);
    else writeFileSync(manifest, text);
    const results = await lookupBlocks({ ...found, blocks: asBlocks(ids) });
    expect(results).toEqual([miss(kind), miss("id-too-short")]);
  });

  // Each of these has a wrong type somewhere. The schema turns it into an absent value, so that
  // the manifest as a whole stays readable and the real index is still found.
  test.each([[null], [{ format: 7, path: [], derivedFrom: "pdf" }], ["text"]])(
    "an odd rendition %j changes nothing",
    async (odd) => {
      const found = await indexedDocument(ELEMENTS);
      const request = { ...found, blocks: asBlocks(["aaaaaaaa00000002"]) };
      const path = join(found.bundleDir, MANIFEST_FILENAME);
      const manifest = JSON.parse(readFileSync(path, "utf8"));
      manifest.renditions.odd = odd;
      writeFileSync(path, JSON.stringify(manifest));
      expect(await lookupBlocks(request)).toMatchObject([{ ok: true, value: { bounds } }]);
    },
  );

  test.each([
    ["is gone", null],
    ["is cut", '{"elements": [{"id": "aaaa'],
    ["has no elements", "{}"],
    ["has no ids", '{"elements": [{"page": {"pageIndex": 1}}]}'],
  ])("whose index %s, until that is mended", async (_, text) => {
    // The additional element has no id and can't be found. It only gives the index of each case
    // another hash, because an index that an earlier test has loaded would otherwise be taken from
    // the cache and hide the damage.
    const found = await indexedDocument([...ELEMENTS, { text }]);
    const { path } = Object.values(found.bundle.getManifest().renditions).find(
      ({ format }) => format === "irlite",
    )!;
    const file = join(found.bundleDir, path);
    const sound = readFileSync(file);
    if (text === null) rmSync(file);
    else writeFileSync(file, text);
    const look = () => lookupBlocks({ ...found, blocks: asBlocks(ids) });
    expect(await look()).toEqual([miss("no-irlite"), miss("id-too-short")]);
    // The manifest still has the hash of this content. The look-up works again only because the
    // failed or mismatched reading wasn't kept in the cache under that hash.
    writeFileSync(file, sound);
    expect((await look())[0]).toMatchObject({ ok: true });
  });
});

test("what the bundle doesn't know, the document's earlier bundle may", async () => {
  const found = await indexedDocument([ELEMENTS[0]]);
  // The first id is in both bundles, on page index 5 here and 1 in the newer one, which takes
  // precedence. The second is only in this one. The third is in neither, so the miss of the newer
  // bundle stands.
  const earlier = [
    { id: "aaaaaaaa00000001", page: { pageIndex: 5 }, bounds },
    { id: "99999999", page, bounds },
  ];
  await found.index(found.legacyBundleDir!, earlier);
  const ids = ["aaaaaaaa00000001", "99999999", "88888888"];
  const results = await lookupBlocks({ ...found, blocks: asBlocks(ids) });
  expect(results).toMatchObject([
    { ok: true, value: { pageIndex: 1 } },
    { ok: true, value: { pageIndex: 1 } },
    miss("unknown-id"),
  ]);
});

test("finds the bundles of a document by its real path", () => {
  const top = temporaryFolder();
  const workspace = join(top, "workspace");
  mkdirSync(join(workspace, "sub"), { recursive: true });
  // One link leads to the workspace itself and another, inside it, to one of its folders, so that
  // a document can be reached by several paths.
  symlinkSync(workspace, join(top, "link"));
  symlinkSync(join(workspace, "sub"), join(workspace, "folder"));
  writeFileSync(join(top, "outside.pdf"), "");
  const locate = (path: string, allowExternal = false) =>
    resolveBundlePath(join(top, "bundles"), join(top, "link"), path, { allowExternal });

  // No such file has been written: a path is resolved as far as it exists.
  const place = locate("sub/a.pdf");
  expect(place).toMatchObject({
    ok: true,
    value: { checkoutPath: join(workspace, "sub/a.pdf"), relPath: "sub/a.pdf" },
  });
  // Every way to the document must give the same place, or it would have several bundles.
  expect(locate("folder/a.pdf")).toEqual(place);
  expect(locate(join(top, "link/folder/a.pdf"))).toEqual(place);

  const outside = join(top, "outside.pdf");
  expect(locate("../outside.pdf")).toEqual({ ok: false, refusal: "escapes-workspace" });
  const external = locate(outside, true);
  // Outside the workspace there is no relative path to give, so both members are the absolute one.
  expect(external).toMatchObject({ ok: true, value: { checkoutPath: outside, relPath: outside } });
  expect(external).not.toHaveProperty("value.legacyBundleDir");
  // Without its target the link can't be resolved. Allowing documents outside the workspace
  // doesn't help, since the workspace is resolved first.
  rmSync(workspace, { recursive: true });
  expect(locate("a.pdf", true)).toEqual({ ok: false, refusal: "no-workspace" });
});
