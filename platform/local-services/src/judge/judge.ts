import { relevance, support } from "./grading.ts";

interface Question {
  instructions: string;
}

export interface Verdict {
  type: "noul";
  /** The probability, from 0 to 1, that the question's statement is true. */
  noul: number;
}

/** The heading of one of several passages in a text, such as "[2] lease.pdf, page 3:". */
const HEADING = /(?:^|\n\n)\[(\d+)\] .*:(?=\n)/g;
const ONE_PASSAGE = /\bpassage \[(\d+)\]/i;

/**
 * Answers questions about a claim and the passages that are to support it: whether they do, or, when
 * a question names one of the passages, whether that one has anything that the claim relies on. The rule by which it
 * judges stands in `grading.ts`.
 */
export function judge(
  { claim = "", passage = "" }: Readonly<Record<string, string>>,
  questions: Readonly<Record<string, Question>>,
): Record<string, Verdict> {
  // Only with several passages is there a question about each of them, and a heading above it.
  const hasSeveral = Object.values(questions).some((one) => ONE_PASSAGE.test(one.instructions));
  const passages = hasSeveral ? passagesIn(passage) : new Map([["1", passage]]);
  const answers = Object.entries(questions).map(([name, { instructions }]) => {
    const [, number] = ONE_PASSAGE.exec(instructions) ?? [];
    const noul = number
      ? relevance(claim, passages.get(number) ?? "")
      : support(claim, [...passages.values()]);
    return [name, { type: "noul", noul }] as const;
  });
  return Object.fromEntries(answers);
}

/** The passages by number. A line that looks like a heading out of turn belongs to its passage. */
function passagesIn(text: string): Map<string, string> {
  const headings: RegExpExecArray[] = [];
  for (const heading of text.matchAll(HEADING)) {
    if (Number(heading[1]) === headings.length + 1) headings.push(heading);
  }
  return new Map(
    headings.map((heading, index) => {
      const start = heading.index + heading[0].length;
      return [heading[1] ?? "", text.slice(start, headings[index + 1]?.index)];
    }),
  );
}
