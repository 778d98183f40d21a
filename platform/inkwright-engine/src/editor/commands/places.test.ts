import { expect, test } from "vitest";
import { type InkwrightDocument, storeOf } from "../../document/document.ts";
import { type Decision, decideRevisions } from "../../edits/decisions.ts";
import { paragraphsOf } from "../../model/blocks.ts";
import { bodyOf } from "../../model/parts.ts";
import { plainTextOf } from "../../model/pieces.ts";
import { revisionsOf } from "../../model/revisions.ts";
import { allParagraphsOf } from "../../model/stories.ts";
import {
  edit,
  open,
  paragraphAt,
  randomSource,
  reopened,
  textsOf,
} from "../../testing/documents.ts";
import {
  docxOf,
  note,
  noteReference,
  paragraph,
  partsOf,
  zipOf,
} from "../../testing/docx-fixture.ts";
import { mixedDocument } from "../../testing/mixed-document.ts";
import { editRandomly } from "../../testing/random-edits.ts";
import { caretAt, selectedStretches } from "./selection.ts";
import { Session } from "./session.ts";

const SEEDS = Array.from({ length: 60 }, (_, seed) => seed);

/** The same document, in which every letter is another one, so that a test can follow each by itself. */
function withDistinctLetters(bytes: Uint8Array): Uint8Array {
  const { "word/document.xml": markup, ...others } = partsOf(bytes);
  let letter = 0x4e00;
  const distinct = markup!.replace(
    /(<w:(?:t|delText)\b[^>]*>)(.*?)(?=<\/w:)/g,
    (_, tag, text: string) => tag + text.replace(/./g, () => String.fromCharCode(letter++)),
  );
  return zipOf({ ...others, "word/document.xml": distinct });
}

function selectedIn({ snapshot }: Session): string {
  return selectedStretches(snapshot)
    .map(({ paragraph, begin, end }) => plainTextOf(paragraph).slice(begin, end))
    .join("");
}

/** Tabs, breaks and objects can't be told apart, so they don't count at the ends of a selection. */
function lettersOf(text: string): string {
  return text.replace(/[\s\ufffc]/g, "");
}

type Random = (bound: number) => number;

function selectRandomly(session: Session, random: Random): void {
  const paragraphs = paragraphsOf(bodyOf(session.snapshot.state));
  const index = random(paragraphs.length);
  const [anchor, head] = [index, index + random(3)].map((at) => {
    const chosen = paragraphs[at] ?? paragraphs.at(-1)!;
    return { key: chosen.key, offset: random(plainTextOf(chosen).length + 1) };
  });
  session.select({ anchor: anchor!, head: head! });
}

function decideRandomly(session: Session, decision: Decision, random: Random): void {
  session.change((state) => {
    const ids = revisionsOf(state).flatMap(({ id }) => (random(2) === 0 ? id : []));
    return decideRevisions(state, decision, ids).state;
  });
}

/** What is left of a selected text, or nothing if anything else has come between. */
function leftOf(chosen: string, { snapshot }: Session): string {
  const all = paragraphsOf(bodyOf(snapshot.state)).map(plainTextOf).join("");
  const left = [...lettersOf(all)].filter((each) => chosen.includes(each));
  const stretch = all.slice(all.indexOf(left[0]!), all.lastIndexOf(left.at(-1)!) + 1);
  let at = 0;
  const isChosen = [...stretch].every((each) => {
    at = chosen.indexOf(each, at) + 1;
    return at > 0;
  });
  return left.length > 0 && isChosen ? lettersOf(stretch) : "";
}

/** A document with tracked changes by Bob, in which a test can follow each letter. */
async function reviewedDocument(random: Random): Promise<InkwrightDocument> {
  const original = await open(mixedDocument());
  await edit(original, (each) => editRandomly(each, random), "Bob");
  return open(withDistinctLetters(await original.export({ format: "docx" })));
}

test.each<[string, (session: Session, document: InkwrightDocument, random: Random) => unknown]>([
  [
    "the agent edits",
    (_, document, random) => edit(document, (each) => editRandomly(each, random)),
  ],
  [
    "the agent edits with tracked changes",
    (_, document, random) => edit(document, (each) => editRandomly(each, random), "Ann"),
  ],
  ["changes are accepted", (session, _, random) => decideRandomly(session, "accept", random)],
  ["changes are rejected", (session, _, random) => decideRandomly(session, "reject", random)],
])("when %s, or that is undone, the selection keeps its words or ends", async (_, change) => {
  for (const seed of SEEDS) {
    const random = randomSource(seed);
    const document = await reviewedDocument(random);
    const session = new Session(storeOf(document));
    const steps = [
      () => change(session, document, random),
      () => session.travel("undo"),
      () => session.travel("redo"),
    ];
    for (const step of steps) {
      selectRandomly(session, random);
      const chosen = selectedIn(session);
      await step();
      expect(lettersOf(selectedIn(session)), `seed ${seed}, step ${steps.indexOf(step)}`).toBe(
        leftOf(chosen, session),
      );
    }
  }
});

test("what another program changes in the file never gets into the selection", async () => {
  for (const seed of SEEDS) {
    const random = randomSource(seed);
    const document = await reviewedDocument(random);
    const session = new Session(storeOf(document));
    selectRandomly(session, random);
    const chosen = selectedIn(session);
    const newer = await reopened(document);
    await edit(newer, (each) => editRandomly(each, random));
    session.takeIn(storeOf(await reopened(newer)));
    const added = [...lettersOf(selectedIn(session))].filter((each) => !chosen.includes(each));
    expect(added, `seed ${seed}`).toEqual([]);
  }
});

test("a caret in a note that is deleted moves to where the note was", async () => {
  const body = [paragraph("Title"), paragraph(["Rent", noteReference(2), " is due."])];
  const document = await open(docxOf(body, { footnotes: note(2, "Monthly.") }));
  const session = new Session(storeOf(document));
  const { key } = allParagraphsOf(session.snapshot.state).at(-1)!;
  session.select(caretAt(key, 3));
  await edit(document, (draft) =>
    paragraphAt(draft, 1).asTextView().setText("", { begin: 4, end: 5 }),
  );
  session.type("!");
  expect(await textsOf(document)).toEqual(["Title", "Rent! is due."]);
});
