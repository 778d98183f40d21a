import { baseFormOf, stemOf, wordsOf } from "../text/words.ts";

/** Words that make a statement another one when one side takes the other's place. */
const OPPOSITES = `
  allow permit / forbid prohibit ban
  allowed permitted / forbidden prohibited banned
  before / after
  increase raise rise grow growth / decrease reduce reduction lower decline fall drop dropped
  minimum least / maximum most
  more / less fewer
  include / exclude
  keep retain / delete erase destroy
  net / gross / operating
  accept approve / reject refuse deny
  landlord lessor / tenant lessee
  buyer purchaser / seller vendor
  employer / employee
  lender / borrower
  licensor / licensee
  start begin commence / end terminate expire
  daily / weekly / monthly / quarterly / annually yearly
  win / lose`
  .trim()
  .split("\n")
  .map((line) => line.split("/").map((side) => side.trim().split(" ")));

/** These look like a negation and are none: "not later than" sets a limit, as "by" does. */
const SEEMING_NEGATIONS =
  /\b(?:not? (?:later|more|less|fewer|earlier) than|not exceed\w*|not only|whether or not|without prejudice|without (?:undue |any )?delay|nicht nur)\b/gi;
const NEGATIONS =
  /\b(?:not|no|never|none|neither|nothing|nobody|without|cannot|nicht|kein\w*|niemals|ohne)\b|n['’]t\b/gi;
const CLAUSES = /[;:,]\s|\s(?:and|but|und|aber)\s/;

/** Whether a sentence that has a claim's words says the opposite of it. */
export function areOpposed(claim: string, sentence: string): boolean {
  const clause = closestClause(claim, sentence);
  const negations = countNegations(claim) + countNegations(clause);
  // Two negations may cancel each other or not: only the clear cases count.
  if (negations === 1) return true;
  const [ours, theirs] = [formsIn(claim), formsIn(sentence)];
  return OPPOSITES.some((sides) => {
    const [one, other] = [sideOf(sides, ours), sideOf(sides, theirs)];
    return one !== undefined && other !== undefined && one !== other;
  });
}

function countNegations(text: string): number {
  return text.replace(SEEMING_NEGATIONS, "").match(NEGATIONS)?.length ?? 0;
}

/** The clause that shares most words with the claim, so that a "not" elsewhere does not count. */
function closestClause(claim: string, sentence: string): string {
  const words = new Set(wordsOf(claim).map(stemOf));
  const shared = (clause: string) =>
    wordsOf(clause).filter((word) => words.has(stemOf(word))).length;
  return sentence
    .split(CLAUSES)
    .reduce((best, clause) => (shared(clause) > shared(best) ? clause : best), "");
}

/** A text's words, each also without an ending and in its base form. */
function formsIn(text: string): Set<string> {
  return new Set(
    wordsOf(text).flatMap((word) => [word, word.replace(/(?:e?s|d)$/, ""), baseFormOf(word)]),
  );
}

/** The one side that a text's words take, if it is only one. */
function sideOf(sides: readonly (readonly string[])[], words: ReadonlySet<string>) {
  const taken = sides.filter((side) => side.some((word) => words.has(word)));
  return taken.length === 1 ? taken[0] : undefined;
}
