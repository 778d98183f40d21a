/*
 * Exercises a document from reading and searching through edits, proposals and comment replies to
 * refused operations. Fixtures build the content, and the shared group opens a fresh copy for each
 * test on each route, so both successes and failures must come out alike on every route. Results
 * are read back through the document's own text, outline, comments and model.
 */
import {
  ann,
  comment,
  commented,
  deleted,
  inserted,
  paragraph,
  table,
} from "@kyr/inkwright-engine/testing/docx-fixture.ts";
import { afterEach, describe, expect, test, vi } from "vitest";
import type { AuthoringDocument } from "./document.ts";
import { idOf, opened, ROUTES, textsOf } from "./testing/opened.ts";

// One test sets the host's author label in the environment; left in place, it could change the
// label of later proposals.
afterEach(() => void vi.unstubAllEnvs());

const ADA = { propose: true, author: "Ada" };
const MARKED_UP = [
  paragraph(["Rent is ", inserted("nine hundred", ann(1)), deleted("free", ann(2)), "."]),
  paragraph([commented("Deposit", 7), " of ", commented("two months", 8)]),
];
/**
 * Both texts contain "is it", so that piece is ambiguous while "NEEDED" finds one thread. Cy's
 * name is also what makes a proposal under "Cy" collide with an existing author.
 */
const COMMENTS = {
  comments: comment("Is it needed?", { id: 7, author: "Cy" }) + comment("Is it two?", ann(8)),
};
/**
 * Works as a callback by itself, but a callback that calls it fails: once rebuilt from source
 * text, that callback no longer sees this module's scope.
 */
const outside = () => 1;

test("gives the text, the outline and matches with their context", async () => {
  const document = await opened([
    paragraph("aaaa"),
    paragraph(),
    table([[paragraph("x") + table([["deep"]]) + paragraph(), "y"]]),
  ]);
  expect(await document.text()).toBe("aaaa\nx\ndeep\ny");
  const cell = await idOf(document, "deep");
  // Blocks of the nested table carry the outer cell's id, because only cells of top-level tables
  // are addressed. Empty paragraphs appear here, though the plain text leaves them out.
  expect(await document.outline()).toEqual([
    { kind: "paragraph", text: "aaaa", id: await idOf(document, "aaaa") },
    { kind: "paragraph", text: "" },
    { kind: "table", id: expect.any(String) },
    { kind: "paragraph", text: "x", id: cell },
    { kind: "table", id: cell },
    { kind: "paragraph", text: "deep", id: cell },
    { kind: "paragraph", text: "", id: cell },
    { kind: "paragraph", text: "y", id: await idOf(document, "y") },
  ]);
  // Matches don't overlap: "aaaa" yields 0 and 2, not 1.
  expect(await document.find("aa")).toMatchObject([{ index: 0 }, { index: 2 }]);
  // The pattern also matches the empty string at many positions, and those matches are dropped.
  // The context reaches 40 characters each way, which here covers the whole text.
  expect(await document.find(/e*/)).toEqual([
    { index: 8, text: "ee", context: "aaaa\nx\ndeep\ny" },
  ]);
  expect(await document.find("")).toEqual([]);
});

describe.each(ROUTES)("%s", (route) => {
  const open = () => opened(MARKED_UP, COMMENTS, route);

  test("replaces by a pattern with groups, beside another author's change", async () => {
    const document = await open();
    // $1 expands to "two" because the query is a pattern. The next call searches for a string, so
    // its "$&" must land in the text literally.
    expect(await document.replaceText(/(\w+) months/, "months: $1", ADA)).toEqual({ count: 1 });
    await document.replaceText("Rent", "$& Fee");
    await document.acceptRevisions({ author: "Ada" });
    expect(await textsOf(document)).toEqual([
      "$& Fee is {++nine hundred++}{--free--}.",
      "Deposit of months: two",
    ]);
  });

  test("replies under the agent's label, or the host's", async () => {
    const document = await open();
    // The piece is matched without regard to case. A number, as in the second reply, counts
    // threads from 1.
    expect(await document.replyToComment("NEEDED", "Yes", ADA)).toEqual({
      thread: "Is it needed?",
      author: "AI - Ada",
    });
    vi.stubEnv("VELTRANE_DOC_AUTHOR", "AI - a@b.example");
    await document.replyToComment(2, "No", { propose: true });
    expect(await document.comments("open")).toEqual([
      {
        text: "Is it needed?",
        author: "Cy",
        resolved: false,
        replies: [{ text: "Yes", author: "AI - Ada" }],
      },
      expect.objectContaining({ replies: [{ text: "No", author: "AI - a@b.example" }] }),
    ]);
  });

  test("a proposal may rework the changes under its own label, and a plain edit may not", async () => {
    const document = await opened(paragraph("One"), {}, route);
    await document.replaceText("One", "Two", ADA);
    await expect(document.replaceText("Two", "Six")).rejects.toThrow("AI - Ada's");
    // Ada's own insertion is reworked in place, so "Two" leaves no deletion behind and only the
    // original "One" stays struck.
    await document.replaceText("Two", "Six", ADA);
    expect(await textsOf(document)).toEqual(["{--One--}{++Six++}"]);
  });

  // Each case pairs part of the expected message with the call that must fail. The cases cover
  // other authors' changes, author labels, callbacks that can't be sent as source, arguments that
  // JSON would alter, and replies without a clear target or text.
  test.each<[string, (document: AuthoringDocument) => Promise<unknown>]>([
    [
      `this edit removes Ann's 1 ("nine hundred"), Ann's 2 ("free") —`,
      async (document) => document.removeBlocks([await idOf(document, "Rent")]),
    ],
    [`changes text inside Ann's 1`, (document) => document.replaceText("nine", "ten", ADA)],
    [
      `"Cy" already authors`,
      (document) => document.replaceText("Rent", "Fee", { ...ADA, author: "Cy" }),
    ],
    [
      "is a recorded label",
      (document) => document.replaceText("a", "b", { ...ADA, author: "AI - Ada" }),
    ],
    [
      'propose("outside") needs a non-empty author',
      (document) => document.propose(outside, null, " "),
    ],
    ["edit(): the callback used `outside`", (document) => document.edit(() => outside())],
    [
      "is not plain data",
      (document) => document.edit((draft) => draft.body().content().addParagraph(0)),
    ],
    ["bound or native", (document) => document.edit(outside.bind(null))],
    ["not a method", (document) => document.edit({ method() {} }.method)],
    ["arg.items[1] is NaN", (document) => document.edit(outside, { items: [1, Number.NaN] })],
    ["arg.at is a Date", (document) => document.edit(outside, { at: new Date() })],
    ["arg.none is undefined", (document) => document.edit(outside, { none: undefined })],
    ["no comment thread 0; the document has 2", (document) => document.replyToComment(0, "x")],
    ['2 comment threads contain "is it"', (document) => document.replyToComment("is it", "x")],
    ["a reply needs some text", (document) => document.replyToComment(1, " ")],
  ])("refuses with %s, and changes nothing", async (message, attempt) => {
    // The model is compared whole, so a partial edit made before the error would also fail the
    // test.
    const document = await open();
    const before = await document.model();
    await expect(attempt(document)).rejects.toThrow(message);
    expect(await document.model()).toEqual(before);
    // A further edit fetches the editor's own state.
    await document.replaceText("Deposit", "Bond");
    // The outline's text holds inserted and deleted words alike without marks, hence
    // "hundredfree". Only "Bond" may differ from the fixture.
    expect((await document.outline()).map(({ text }) => text)).toEqual([
      "Rent is nine hundredfree.",
      "Bond of two months",
    ]);
  });
});

test("two changes that share an id don't make every edit look like tampering", async () => {
  // Both insertions use the same annotation id, and "Edit" lies outside them, so the proposal
  // touches neither.
  const document = await opened([
    paragraph(inserted("one", ann(1))),
    paragraph(["Edit ", inserted("another", ann(1))]),
  ]);
  expect(await document.replaceText("Edit", "Done", ADA)).toEqual({ count: 1 });
});

test("the person's name returns after overlapping proposals", async () => {
  const document = await opened(MARKED_UP, COMMENTS);
  const { author } = await document.replyToComment(1, "Mine");
  // Both proposals start before either has finished, so each reply must still get its own label.
  const replies = await Promise.all(
    ["Ada", "Bob"].map((author) => document.replyToComment(1, "Ours", { propose: true, author })),
  );
  expect(replies).toMatchObject([{ author: "AI - Ada" }, { author: "AI - Bob" }]);
  // A plain reply must carry the same author as the one made before the proposals, not a label
  // left over from them.
  expect(await document.replyToComment(1, "Mine again")).toMatchObject({ author });
});
