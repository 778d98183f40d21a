/*
 * Checks how tracked changes are listed, grouped by block and decided, using small fixture
 * documents built in memory. The listing test reads one model through both functions. The deciding
 * tests run once per route and go through the document's accept and reject methods, so ownership
 * rules and the all-or-nothing result must hold on each route.
 */
import {
  attributed,
  inserted,
  paragraph,
  run,
  table,
} from "@kyr/inkwright-engine/testing/docx-fixture.ts";
import { afterEach, describe, expect, test, vi } from "vitest";
import { RevisionRefusedError } from "./revision-decision.ts";
import { listRevisions, revisionsByBlock } from "./revisions.ts";
import { opened, ROUTES, textsOf } from "./testing/opened.ts";

// A host label left stubbed would change whose changes count as the caller's in the next case.
afterEach(() => void vi.unstubAllEnvs());

const by = (author: string, id: number) => ({ id, author });

test("lists each change once, and groups a row's change under each of its cells", async () => {
  const document = await opened([
    paragraph(inserted([run("big "), run("dog", "<w:b/>")], by("Ann", 1))),
    paragraph("x".repeat(100), `<w:rPr><w:del ${attributed(by("Ann", 2))}/></w:rPr>`),
    paragraph("Next"),
    table([["a", paragraph(inserted("b", by("Bob", 4)))]], {
      0: `<w:del ${attributed(by("Ann", 3))}/>`,
    }),
  ]);
  const model = await document.readingModel();
  // Added by hand to stand for a change tied to no block; both functions must still return it,
  // last and with an empty context.
  model.unplaced.push({ type: "tcMerge", id: "9" });
  // Change 1 spans two runs yet appears once with their joined text, and the 100-character
  // paragraph is cut to 80.
  expect(listRevisions(model).map(({ id, type, context }) => [id, type, context])).toEqual([
    ["1", "ins", "big dog"],
    ["2", "del", "x".repeat(80)],
    ["3", "del", ""],
    ["4", "ins", "b"],
    ["9", "tcMerge", ""],
  ]);
  // The three paragraphs before the table give only two entries, so the slice starts at the first
  // cell.
  expect(revisionsByBlock(model).slice(2)).toEqual([
    { id: expect.any(String), text: "a", revisions: [expect.objectContaining({ id: "3" })] },
    expect.objectContaining({ text: "{++b++}", revisions: [expect.anything(), expect.anything()] }),
    { text: "", revisions: [{ id: "9", type: "tcMerge", context: "" }] },
  ]);
});

describe.each(ROUTES)("deciding %s", (route) => {
  const open = () =>
    opened(
      paragraph([inserted("hers", by("Ann", 1)), " ", inserted("mine", by("AI - Bob", 2))]),
      {},
      route,
    );

  // "Bob" matches no recorded author, so it falls back to the label "AI - Bob", which also marks
  // change 2 as the caller's. An empty ids list selects nothing, unlike an absent one.
  test.each([
    [{ author: "Bob" }, {}, "", "{++hers++} "],
    [{ ids: ["2"] }, {}, "AI - Bob", "{++hers++} "],
    [{ author: "Ann" }, { includeOthers: true }, "", " {++mine++}"],
    [{ ids: [] }, {}, "", "{++hers++} {++mine++}"],
  ])("rejects %j with %j under the host label %j", async (filter, options, host, text) => {
    vi.stubEnv("VELTRANE_DOC_AUTHOR", host);
    const document = await open();
    await document.rejectRevisions(filter, options);
    expect(await textsOf(document)).toEqual([text]);
  });

  // Ownership is checked before missing ids, so ["1", "5"] reports Ann's 1, while ["2", "5"] gets
  // as far as reporting 5.
  test.each([
    [{}, "", "acceptRevisions(): Ann's 1, AI - Bob's 2 are not known to be yours"],
    [{ author: "AI - Bob" }, "", "AI - Bob's 2 is not known to be yours"],
    [{ author: "AI - Cy" }, "", "is a recorded label, not a name"],
    [{ author: "Cy" }, "", 'recorded as "AI - <the name you proposed under>".'],
    [
      { author: "Bob" },
      "AI - Bob",
      'is by "Bob" — nothing was changed. Yours are recorded as "AI - Bob".',
    ],
    [{ ids: ["2", "5"] }, "AI - Bob", "not present in this document: 5 —"],
    [{ ids: ["1", "5"] }, "AI - Bob", "Ann's 1 is not known"],
  ])("refuses %j under the host label %j", async (filter, host, message) => {
    vi.stubEnv("VELTRANE_DOC_AUTHOR", host);
    await expect((await open()).acceptRevisions(filter)).rejects.toThrow(message);
  });

  test("one change that the engine refuses leaves all undecided", async () => {
    const numbering = `<w:numPr><w:numberingChange ${attributed(by("Ann", 2))} w:original="1."/></w:numPr>`;
    const document = await opened(paragraph(inserted("a", by("Ann", 1)), numbering), {}, route);
    await expect(document.rejectRevisions({}, { includeOthers: true })).rejects.toThrow(
      RevisionRefusedError,
    );
    // Succeeds only if change 1 is still pending, which shows that the refused call committed
    // nothing.
    expect(await document.acceptRevisions({ ids: ["1"] }, { includeOthers: true })).toBe(1);
  });
});
