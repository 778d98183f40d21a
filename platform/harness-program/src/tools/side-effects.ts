// What a change to a Word document does beside what the agent asked for. It has to hear of that.
import type { BlockSummary } from "@kyr/authoring/blocks.ts";
import type { AuthoringDocument } from "@kyr/authoring/document.ts";
import { blockTarget } from "../documents/citation-target.ts";
import { onOneLine } from "../documents/word-index.ts";

/** An open document, and what the agent calls it. */
export interface NamedDocument {
  document: AuthoringDocument;
  name: string;
}

/** Most blocks that are shown after one change. */
export const MAX_CHANGED_SHOWN = 20;

/** Runs work that changes a document, and adds to its outcome which other blocks read differently, such as a sum. */
export async function tellingOtherBlocks(
  { document, name }: NamedDocument,
  work: () => Promise<string>,
): Promise<string> {
  const known = new Set((await textsOf(document)).map(({ id }) => id));
  const outcome = await work();
  const isNamed = ({ id }: BlockSummary) => outcome.includes(blockTarget(name, 0, id));
  const now = await textsOf(document);
  const others = now.filter((block) => !known.has(block.id) && !isNamed(block));
  if (others.length > MAX_CHANGED_SHOWN) return outcome;
  // A new text takes the id of the first block that reads the same, and the last of these gets another one.
  const changed = others.filter(
    ({ markdown }) =>
      !now.some((each) => each.markdown === markdown && known.has(each.id) && isNamed(each)),
  );
  if (changed.length === 0) return outcome;
  const lines = changed.map(
    ({ id, markdown }) =>
      `- ${blockTarget(name, 0, id)} reads ${JSON.stringify(onOneLine(markdown))}`,
  );
  return [outcome, "This has changed other blocks, too:", ...lines].join("\n");
}

/** All paragraphs and table cells that have an id. */
export async function textsOf(document: AuthoringDocument): Promise<BlockSummary[]> {
  const elements = await document.elementsNow();
  return elements
    .flatMap((element) => (element.kind === "table" ? element.cells : [element]))
    .map(({ id, raised, text }) => ({ id, markdown: raised ?? text }));
}

interface Reference {
  /** The same for all that lead to the same place in the same way. */
  readonly instruction: string;
  /** What it reads, with the word in front of it. */
  readonly text: string;
}

const TYPES = new Set(["ref", "pageref", "noteref"]);

/** Most references that are named after one change. */
const MOST_NAMED = 10;

/**
 * Runs work that changes a document, and adds to its outcome which references are gone. One such as the "4.2" of "see
 * clause 4.2" follows the number of its clause, but is only text where its words are written anew.
 */
export async function tellingLostReferences(
  document: AuthoringDocument,
  work: () => Promise<string>,
): Promise<string> {
  const before = await referencesIn(document);
  const outcome = await work();
  if (before.length === 0) return outcome;
  const left = (await referencesIn(document)).map(({ instruction }) => instruction);
  const lost = before.filter(({ instruction }) => {
    const index = left.indexOf(instruction);
    if (index >= 0) left.splice(index, 1);
    return index < 0;
  });
  if (lost.length === 0) return outcome;
  const texts = new Set(lost.map(({ text }) => JSON.stringify(text)));
  const named = [...texts.values().take(MOST_NAMED), ...(texts.size > MOST_NAMED ? ["…"] : [])];
  return `${outcome}\nThat took away references that update themselves: ${named.join(", ")}. Where these words still stand, or are written anew, they are plain text that stays as it is. If so, tell the person.`;
}

function referencesIn(document: AuthoringDocument): Promise<Reference[]> {
  return document.read((draft) =>
    draft
      .fields()
      .all()
      .filter(({ definition, isDeleted }) => TYPES.has(definition.type) && !isDeleted)
      .flatMap(({ definition: { instruction }, anchor }) => {
        const [first] = anchor.ranges;
        if (!first) return [];
        const before = first.paragraph.asTextView().getPlainText().slice(0, first.range.begin);
        const [word] = /\S{0,30}\s?$/.exec(before.slice(-31))!;
        return { instruction, text: word + first.text };
      }),
  );
}
