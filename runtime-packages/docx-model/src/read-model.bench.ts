import { edit, open, paragraphAt, read } from "@kyr/inkwright-engine/testing/documents.ts";
import { longDocument } from "@kyr/inkwright-engine/testing/long-document.ts";
import { compare } from "@kyr/test-kit/bench.ts";
import { readModel } from "./read-model.ts";

/**
 * A long contract with a tracked rewording in every hundred paragraphs, and in every five hundred an
 * inserted empty paragraph and table, whose changes have no range.
 */
async function reviewed(paragraphs: number): Promise<Uint8Array> {
  const document = await open(longDocument(paragraphs));
  await edit(
    document,
    (draft) => {
      for (let at = 0; at < paragraphs; at += 100) {
        paragraphAt(draft, at).asTextView().setText("Section", { begin: 0, end: 6 });
      }
      const body = draft.body().content();
      for (let at = 0; at < paragraphs; at += 500) {
        body.addParagraph(at);
        body.addTable(at, { rows: 4, columns: 2 });
      }
    },
    "Ann",
  );
  return document.export({ format: "docx" });
}

/** Each call reads a document that nothing has read yet. */
async function readerOf(bytes: Uint8Array, calls = ROUNDS + 1) {
  const fresh = await Promise.all(Array.from({ length: calls }, () => open(bytes)));
  return () => {
    const document = fresh.pop()!;
    return readModel((callback) => read(document, callback));
  };
}

const ROUNDS = 5;
const whole = await reviewed(10_000);

await compare({
  name: "the read model of 10,000 paragraphs with tracked changes, against an import",
  limit: 2,
  rounds: ROUNDS,
  subject: await readerOf(whole),
  baseline: () => open(whole),
});

await compare({
  name: "the read model of twice the document",
  limit: 2.5,
  rounds: ROUNDS,
  subject: await readerOf(whole),
  baseline: await readerOf(await reviewed(5000), 2 * (ROUNDS + 1)),
  baselineRuns: 2,
});
