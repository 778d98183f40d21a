/*
 * Tests how citations are located in indexed documents and graded against the claims they support.
 * The setup indexes a lease and a rider with five blocks, each standing for a different case:
 * plain text, a picture without text, an item that is part of a sentence, a table row, and a
 * passage with a pointer in place of bounds. A mock judge records what it was asked, so the tests
 * can check both the place returned to the page and the passages sent for grading, which may
 * differ in their text.
 */
import { writeFileSync } from "node:fs";
import { indexDocument } from "@kyr/agent-runtime/testing/indexed-document.ts";
import { expect, test, vi } from "vitest";
import type { CitationSupportJudge } from "../citations/citation-support-judge.ts";
import { JOB, startTestHost } from "../testing/live-documents.ts";
import { createCitationMethods } from "./wiring-citations.ts";

const bounds = { x: 1, y: 2, width: 3, height: 4 };
const [RENT, TERM, PICTURE, ITEM] = ["aaaaaaaa", "bbbbbbbb", "cccccccc", "dddddddd"];
const ROW = "eeeeeeee";

async function setUp() {
  const { services, context, root, path } = await startTestHost();
  const { docbundlesDir } = services.harnessPaths.state;
  await indexDocument(docbundlesDir, root, "lease.pdf", [
    { id: RENT, page: { pageIndex: 2 }, bounds, text: "Rent is 900." },
    { id: PICTURE, page: { pageIndex: 0 }, bounds },
    {
      id: ITEM,
      page: { pageIndex: 0 },
      bounds,
      text: "• He leaves",
      opening: "If it is late:",
      continues: true,
    },
    {
      id: ROW,
      page: { pageIndex: 0 },
      bounds,
      text: "Legal fees 5,000",
      shown: "Legal fees | | 5,000",
      columns: "in EUR | 2024 | 2025",
    },
  ]);
  await indexDocument(docbundlesDir, root, "rider.docx", [
    {
      id: TERM,
      page: { pageIndex: 0 },
      pointer: "/body/3",
      text: "The lease runs for two years from the first of March.",
    },
  ]);
  // The score tells how many passages were sent: 0.9 for several, 0.5 for one.
  const judge = vi.fn<CitationSupportJudge>(async (_, passages) =>
    passages.length > 1 ? { p: 0.9, relevance: 0.8 } : { p: 0.5 },
  );
  // Page 0 is empty and page 1 holds the whole file as text, so a block found by its text is
  // reported with pageIndex 1.
  const currentCitationPageTexts = async (bytes: Uint8Array) => ["", String(bytes)];
  const api = createCitationMethods(
    { ...services, judgeCitationSupport: judge, currentCitationPageTexts },
    context,
  );
  return { api, judge, path };
}

/**
 * The bounds x, y, width and height come back as left, top, width and height, in a list of
 * rectangles.
 */
const RENT_PLACE = {
  ok: true,
  pageIndex: 2,
  rects: [{ left: 1, top: 2, width: 3, height: 4 }],
  passage: { text: "Rent is 900." },
};

test("a passage is graded together with the others that its sentence cites", async () => {
  const { api, judge } = await setUp();
  const rent = { docPath: "lease.pdf", blockId: RENT };
  const term = { docPath: "rider.docx", blockId: TERM };
  // This document was never indexed, so it drops out of the sentence without failing the query.
  const lost = { docPath: "gone.pdf", blockId: TERM };
  const resolutions = await api.resolveCitationBlocks(JOB, "lease.pdf", [
    { blockId: RENT, claim: "together", sentence: [lost, term, rent] },
    { blockId: RENT, claim: "not listed", sentence: [term] },
    { blockId: RENT },
    { blockId: PICTURE, claim: "no text" },
    { blockId: TERM, claim: "unknown" },
  ]);
  // Only the first query had two passages to judge, so only it is marked judgedTogether. The
  // picture is located but has no passage and no support, and TERM is unknown because it belongs
  // to the other document.
  expect(resolutions).toStrictEqual([
    { ...RENT_PLACE, support: { p: 0.9, relevance: 0.8 }, judgedTogether: true },
    { ...RENT_PLACE, support: { p: 0.5 } },
    RENT_PLACE,
    { ok: true, pageIndex: 0, rects: RENT_PLACE.rects },
    { ok: false, miss: "unknown-id" },
  ]);
  const rentPassage = { text: "Rent is 900.", docPath: "lease.pdf", pageIndex: 2 };
  // Two of the five queries reach the judge. The last argument is the position of the cited
  // passage: 1 when it stands behind the rider's, 0 when it is alone. In the second call the
  // sentence leaves out the cited block, so the passage is graded by itself.
  expect(judge.mock.calls).toStrictEqual([
    [
      "together",
      [
        {
          text: "The lease runs for two years from the first of March.",
          docPath: "rider.docx",
          revisions: [],
        },
        rentPassage,
      ],
      1,
    ],
    ["not listed", [rentPassage], 0],
  ]);
});

test("a part of a sentence is graded as such, and shown alone", async () => {
  const { api, judge } = await setUp();
  const queries = [{ blockId: ITEM, claim: "He leaves." }];
  const [resolution] = await api.resolveCitationBlocks(JOB, "lease.pdf", queries);
  expect(resolution).toMatchObject({ passage: { text: "• He leaves" } });
  // The judge also gets the opening words above the item, and an ellipsis because the sentence
  // goes on. The passage returned to the page has neither.
  const text = "If it is late:\n• He leaves …";
  expect(judge).toHaveBeenCalledWith(
    "He leaves.",
    [{ text, docPath: "lease.pdf", pageIndex: 0 }],
    0,
  );
});

test("a table's row is graded and shown with its columns, below their headings", async () => {
  const { api, judge } = await setUp();
  const claim = "Legal fees were 5,000 in 2025.";
  expect(
    await api.resolveCitationBlocks(JOB, "lease.pdf", [{ blockId: ROW, claim }]),
  ).toMatchObject([{ passage: { text: "Legal fees | | 5,000" } }]);
  const [, [passage]] = judge.mock.lastCall!;
  // The headings go above the row with its separators kept, so that 5,000 can be matched to the
  // column for 2025.
  expect(passage!.text).toBe("in EUR | 2024 | 2025\nLegal fees | | 5,000");
});

test("a failing judge leaves the place as it is", async () => {
  const { api, judge } = await setUp();
  // The error is passed on as the support, and the location itself still succeeds.
  judge.mockResolvedValue({ error: "down" });
  expect(
    await api.resolveCitationBlocks(JOB, "lease.pdf", [{ blockId: RENT, claim: "x" }]),
  ).toEqual([{ ...RENT_PLACE, support: { error: "down" } }]);
});

test("a block of a changed document is found again by its text", async () => {
  const { api, path } = await setUp();
  const resolve = (subpath: string) => api.resolveCitationBlock(JOB, subpath, TERM);
  // While the document is unchanged the stored pointer is used. The block has no bounds, hence no
  // rectangles.
  expect(await resolve("rider.docx")).toMatchObject({ pointer: "/body/3", rects: [] });
  writeFileSync(
    path("rider.docx"),
    "Preamble. The lease runs for two years from the first of March.",
  );
  expect(await resolve("rider.docx")).toMatchObject({
    pageIndex: 1,
    blockText: "The lease runs for two years from the first of March.",
  });
  // The row is searched for by its plain text, without the separators of its shown form, and what
  // was matched comes back as textOnPage.
  writeFileSync(path("lease.pdf"), "in EUR 2024 2025\nLegal fees 5,000");
  expect(await api.resolveCitationBlock(JOB, "lease.pdf", ROW)).toMatchObject({
    pageIndex: 1,
    rects: [],
    textOnPage: "Legal fees 5,000",
  });
  // The text is no longer anywhere in the file, so the block counts as stale and no guess at a
  // place is made.
  writeFileSync(path("rider.docx"), "Something else.");
  expect(await resolve("rider.docx")).toEqual({ ok: false, miss: "stale" });
  // A document without an index and a path that leaves the folder both give the same miss, and
  // neither throws.
  for (const subpath of ["never-read.pdf", "../../outside.pdf"]) {
    expect(await resolve(subpath)).toEqual({ ok: false, miss: "no-bundle" });
  }
});
