import { textBeforeChanges, withoutWordMarkup } from "../text/words.ts";
import { type Cell, cellsIn, haveSameWords } from "./cells.ts";
import { isFigure, isOtherFigure, isSame, type Saying, sayingOf, type Term } from "./figures.ts";
import { readPassages, withoutChangeList } from "./passages.ts";
import { COLUMN_BORDER, statementsOf, withoutNumber } from "./statements.ts";

/** What a passage says, as far as it can speak against a claim. */
interface ReadPassage {
  /** Each sentence that says something by itself, with and without its asides. */
  sentences: readonly Saying[];
  cells: readonly Cell[];
  /** All sentences, also those that were deleted or depend on others. */
  everSaid: readonly Saying[];
  /** The numbers of all these, and their dates. */
  numbers: ReadonlySet<number>;
  dates: readonly Term[];
}

/** Words in brackets, unless they have a figure or stand right behind one and its unit. */
const ASIDES = /\((?<!\d\P{L}{0,3}(?:\p{L}+\s)?\()[^()\d]*\)/gu;

const NOT = new Set<unknown>(["not", "nicht"]);

/** Whether a passage says one of a claim's sentences with another figure, or with or without a "not". */
export function speaksAgainst(passage: string, claim: string): boolean {
  const cited = withoutChangeList(passage);
  const text = cited.split(COLUMN_BORDER).join("\n\n");
  const { sentences, language } = readPassages([text]);
  const read = (sentence: string) => sayingOf(withoutNumber(sentence)[0] ?? sentence, language);
  const versions = [withoutWordMarkup(text), textBeforeChanges(text) ?? ""];
  const everSaid = versions.flatMap(statementsOf).map(read);
  const figures = everSaid.flat().filter(isFigure);
  const said: ReadPassage = {
    sentences: sentences.flatMap((one) => [...new Set([one, one.replace(ASIDES, "")])]).map(read),
    cells: cellsIn(cited, language),
    everSaid,
    numbers: new Set(figures.map(Number)),
    dates: figures.filter((one) => typeof one !== "string"),
  };
  return statementsOf(claim)
    .map(read)
    .some((stated) => saysOtherFigure(said, stated) || saysOpposite(said, stated));
}

/** Whether only one figure of a sentence is unknown to the passage, which has another one in its place. */
function saysOtherFigure(
  { sentences, cells, numbers, dates }: ReadPassage,
  stated: Saying,
): boolean {
  const isKnown = (figure: Term) =>
    typeof figure === "string"
      ? numbers.has(Number(figure))
      : dates.some((date) => isSame(figure, date));
  const [figure, another] = stated.filter((one) => isFigure(one) && !isKnown(one));
  if (!figure || another) return false;
  const place = stated.indexOf(figure);
  const words = stated.toSpliced(place, 1);
  const meant = new Set([
    ...sentences
      .filter((one) => one.length === stated.length && areSame(one.toSpliced(place, 1), words))
      .map((one) => one[place]!),
    ...cells.filter((cell) => haveSameWords(words, cell.words)).map((cell) => cell.figure),
  ]);
  return meant.size > 0 && [...meant].every((given) => isOtherFigure(figure, given));
}

/** Whether the passage says a sentence but for one "not", and nowhere the sentence itself. */
function saysOpposite({ sentences, everSaid }: ReadPassage, stated: Saying): boolean {
  const affirmed = stated.filter((one) => !NOT.has(one));
  const isOpposite = (sentence: Saying) =>
    Math.abs(sentence.length - stated.length) === 1 &&
    areSame(
      sentence.filter((one) => !NOT.has(one)),
      affirmed,
    );
  return sentences.some(isOpposite) && !everSaid.some((one) => areSame(one, stated));
}

function areSame(one: Saying, other: Saying): boolean {
  return one.length === other.length && one.every((it, at) => isSame(it, other[at]!));
}
