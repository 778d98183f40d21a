/** A piece of text as it was drawn, and where it begins on the page. */
export interface Run {
  text: string;
  x: number;
}

const RIGHT_TO_LEFT = /[\p{Script=Arabic}\p{Script=Hebrew}\p{Script=Syriac}\p{Script=Thaana}]/u;
const LEFT_TO_RIGHT = /[\p{L}\p{N}]/u;
/** Matches contextual letter forms that are encoded as separate characters. */
const LETTER_SHAPES = /[\uFB1D-\uFDFF\uFE70-\uFEFC]+/gu;

/**
 * The text of a line. Some programs draw Arabic and Hebrew letter by letter from the left, so
 * starting with the last letter; such text is reversed.
 */
export function textInReadingOrder(runs: readonly Run[]): string {
  const ordered = isDrawnBackwards(runs) ? turnedRound(runs.flatMap(partsOf)) : runs;
  return ordered
    .map(({ text }) => text)
    .join("")
    .replace(LETTER_SHAPES, (letters) => letters.normalize("NFKC"));
}

function isDrawnBackwards(runs: readonly Run[]): boolean {
  const drawn = runs.filter(isRightToLeft);
  const steps = drawn.slice(1).map((run, index) => Math.sign(run.x - drawn[index]!.x));
  return steps.reduce((sum, step) => sum + step, 0) > 0;
}

/** The run without the space after it, and without a full stop that stands to the left of its number. */
function partsOf({ text, x }: Run): Run[] {
  return text.split(/(?= $)|(?<=^[.,:;!?])(?=\d)/).map((part) => ({ text: part, x }));
}

function turnedRound(runs: readonly Run[]): Run[] {
  return isMostlyRightToLeft(runs)
    ? withReversed(reversed(runs), isLeftToRight)
    : withReversed(runs, isRightToLeft);
}

const OTHER_SIDE: Record<string, string> = { "(": ")", ")": "(", "[": "]", "]": "[" };

/** Brackets come as they look on the page, so they change sides. */
function reversed(runs: readonly Run[]): Run[] {
  return runs
    .toReversed()
    .map(({ text, x }) => ({ text: text.replace(/[()[\]]/g, (side) => OTHER_SIDE[side]!), x }));
}

/** Reverses each sequence of such runs, with the spaces and punctuation between them. */
function withReversed(runs: readonly Run[], isPart: (run: Run) => boolean): Run[] {
  const result = [...runs];
  let start = 0;
  let end = 0;
  const turnRound = () => result.splice(start, end - start, ...reversed(result.slice(start, end)));
  for (const [index, run] of runs.entries()) {
    if (isPart(run)) {
      if (start === end) start = index;
      end = index + 1;
    } else if (isRightToLeft(run) || isLeftToRight(run)) {
      turnRound();
      start = end;
    }
  }
  turnRound();
  return result;
}

/** Whether more of the text is in a script that runs from right to left than in any other. */
export function isMostlyRightToLeft(runs: readonly Pick<Run, "text">[]): boolean {
  const lengthOf = (isCounted: typeof isRightToLeft) =>
    runs.filter(isCounted).reduce((sum, { text }) => sum + text.length, 0);
  return lengthOf(isRightToLeft) > lengthOf(isLeftToRight);
}

/** Whether a text has letters of a script that runs from right to left. */
export function isRightToLeft({ text }: Pick<Run, "text">): boolean {
  return RIGHT_TO_LEFT.test(text);
}

function isLeftToRight({ text }: Pick<Run, "text">): boolean {
  return !RIGHT_TO_LEFT.test(text) && LEFT_TO_RIGHT.test(text);
}
