// A reference such as the "4.2" of "see clause 4.2" follows the number of its clause. One whose words are taken away, and
// maybe written at another place, is only text there.
import type { AuthoringDocument } from "@kyr/authoring/document.ts";

interface Reference {
  /** The same for all that lead to the same place in the same way. */
  readonly instruction: string;
  /** What it reads, with the word in front of it. */
  readonly text: string;
}

const TYPES = new Set(["ref", "pageref", "noteref"]);

/** Most references that are named after one change. */
const MOST_NAMED = 10;

/** Runs work that changes a document, and adds to its outcome which references are gone. */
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
