// What a change to a Word document does beside what the agent asked for. It has to hear of that.
import type { AuthoringDocument } from "@kyr/authoring/document.ts";
import { counted } from "./tool.ts";

/** A field that updates itself. */
interface Field {
  readonly instruction: string;
  readonly result: string;
  /** The result with the word in front of it, such as "clause 4.2". */
  readonly words: string;
}

/** Citations are among them: word processors make "citation" fields, and reference managers "addin" ones. */
const REFERENCES = new Set(["ref", "pageref", "noteref", "citation", "addin"]);

function isFormula({ instruction }: { readonly instruction: string }): boolean {
  return instruction.startsWith("=");
}

/** Most fields that are named for one reason after one change. */
const MOST_NAMED = 10;

/**
 * Runs work that changes a document, and adds to its outcome which sums and references read differently now, and which
 * references are gone. One such as the "4.2" of "see clause 4.2" follows the number of its clause, but is only text
 * where its words are written anew.
 */
export async function tellingSideEffects(
  document: AuthoringDocument,
  work: () => Promise<string>,
): Promise<string> {
  const before = await fieldsIn(document);
  const outcome = await work();
  if (before.length === 0) return outcome;
  const now = await fieldsIn(document);
  const renewed = without(now, before, (field) =>
    isFormula(field) ? field.result : `${field.result} ${field.instruction}`,
  );
  const lost = without(before, now, ({ instruction }) => instruction).filter(
    (field) => !isFormula(field),
  );
  return [
    outcome,
    ...(renewed.length > 0 ? [`These update themselves, and now read: ${named(renewed)}.`] : []),
    ...(lost.length > 0
      ? [
          `That took away references that update themselves: ${named(lost)}. Where these words still stand, or are written anew, they are plain text that stays as it is. If so, tell the person.`,
        ]
      : []),
  ].join("\n");
}

/** Tells of replaced words that still stand in the hidden marks from which an index is made; empty if there are none. */
export async function leftInIndex(document: AuthoringDocument, words: string[]): Promise<string> {
  const fields = await document.read((draft) => draft.fields().all());
  const marks = fields.filter(
    ({ definition: { type, instruction }, isDeleted }) =>
      type === "xe" && !isDeleted && words.some((each) => instruction.includes(each)),
  );
  if (marks.length === 0) return "";
  return ` The old words still stand in ${counted(marks.length, "hidden mark")} for the index, which only another word processor can change. Tell the person.`;
}

/** The fields that have no counterpart among others. */
function without(
  fields: readonly Field[],
  others: readonly Field[],
  keyOf: (field: Field) => string,
): Field[] {
  const counts = new Map<string, number>();
  for (const key of others.map(keyOf)) counts.set(key, (counts.get(key) ?? 0) + 1);
  return fields.filter((field) => {
    const key = keyOf(field);
    const count = counts.get(key) ?? 0;
    counts.set(key, count - 1);
    return count <= 0;
  });
}

function named(fields: readonly Field[]): string {
  const texts = new Set(
    fields.map((field) => {
      const words = JSON.stringify(field.words);
      return isFormula(field) ? `${words} (${field.instruction})` : words;
    }),
  );
  return [...texts.values().take(MOST_NAMED), ...(texts.size > MOST_NAMED ? ["…"] : [])].join(", ");
}

function fieldsIn(document: AuthoringDocument): Promise<Field[]> {
  return document.read((draft) =>
    draft
      .fields()
      .all()
      .filter(
        ({ definition, isDeleted }) =>
          !isDeleted && (REFERENCES.has(definition.type) || isFormula(definition)),
      )
      .flatMap(({ definition: { instruction }, anchor }) => {
        const [first] = anchor.ranges;
        if (!first) return [];
        const before = first.paragraph.asTextView().getPlainText().slice(0, first.range.begin);
        const [word] = /\S{0,30}\s?$/.exec(before.slice(-31))!;
        return { instruction, result: first.text, words: word + first.text };
      }),
  );
}
