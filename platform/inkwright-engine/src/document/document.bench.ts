import { compare } from "@kyr/test-kit/bench.ts";
import { SaxesParser } from "saxes";
import { edit, open, paragraphsIn } from "../testing/documents.ts";
import { partsOf } from "../testing/docx-fixture.ts";
import { longDocument } from "../testing/long-document.ts";

const PARAGRAPHS = 10_000;
const bytes = longDocument(PARAGRAPHS);
const half = longDocument(PARAGRAPHS / 2);
const markup = partsOf(bytes)["word/document.xml"]!;

await compare({
  name: "importing 10,000 paragraphs, against a bare pass of the parser",
  limit: 3,
  subject: () => open(bytes),
  baseline: () => new SaxesParser().write(markup).close(),
});

// Each round edits a document that nothing has read yet.
const fresh = await Promise.all(Array.from({ length: 8 }, () => open(bytes)));
await compare({
  name: "one tracked edit with its export, against an import",
  limit: 2,
  async subject() {
    const document = fresh.pop()!;
    await edit(
      document,
      (draft) => {
        const block = draft.body().content().blocklevels()[PARAGRAPHS / 2]!;
        if (block.type === "paragraph") block.asTextView().setText("Section", { begin: 0, end: 6 });
      },
      "Bob",
    );
    await document.export({ format: "docx" });
  },
  baseline: () => open(bytes),
});

async function changeEveryParagraph(file: Uint8Array) {
  const document = await open(file);
  await edit(
    document,
    (draft) => {
      for (const paragraph of paragraphsIn(draft.body().content()))
        paragraph.asTextView().addInlineText("!");
      draft.revisions().accept({
        ids: draft
          .revisions()
          .all()
          .map(({ id }) => id),
      });
    },
    "Bob",
  );
  await document.export({ format: "docx" });
}

await compare({
  name: "changing every paragraph and accepting it all: twice the document",
  limit: 2.5,
  rounds: 5,
  subject: () => changeEveryParagraph(bytes),
  baseline: () => changeEveryParagraph(half),
  baselineRuns: 2,
});

async function copyAsPdf(file: Uint8Array) {
  const document = await open(file);
  await document.export({ format: "pdf" });
}

await compare({
  name: "a PDF copy: twice the document",
  limit: 2.5,
  rounds: 5,
  subject: () => copyAsPdf(bytes),
  baseline: () => copyAsPdf(half),
  baselineRuns: 2,
});
