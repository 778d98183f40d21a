const MONTHS =
  "january february march april may june july august september october november december".split(
    " ",
  );

const ISO_DATE = /\b(\d{4})-(\d\d)-(\d\d)\b/g;
const DOTTED_DATE = /\b(\d\d?)\.(\d\d?)\.(\d{4})\b/g;
const DIGITS = /\d+(?:[.,'’\u00a0\u202f]\d+)*/g;
const ORDINAL_ENDING = /\b(\d+)(?:st|nd|rd|th)\b/gi;

/**
 * Writes a text's dates and digits in one way: "2027-03-01" as "1 march 2027", "1,000.50" and
 * "1.000,50" as "1000.5", "1st" as "1".
 */
export function plainNumbers(text: string): string {
  return text
    .replace(ISO_DATE, (_, year, month, day) => writeDate(day, month, year))
    .replace(DOTTED_DATE, (_, day, month, year) => writeDate(day, month, year))
    .replace(DIGITS, plainNumber)
    .replace(ORDINAL_ENDING, "$1");
}

function writeDate(day: string, month: string, year: string): string {
  return `${Number(day)} ${MONTHS[Number(month) - 1] ?? month} ${year}`;
}

function plainNumber(text: string): string {
  const [first = "", ...groups] = text.split(/\D/);
  if (groups.length === 0) return text;
  const separators = new Set(text.replace(/\d/g, ""));
  const areThousands = (some: string[]) => some.every((group) => group.length === 3);
  if (separators.size === 1 && areThousands(groups)) return first + groups.join("");
  // A section's number, such as 4.2.1, is no amount.
  if (separators.size === 1 && groups.length > 1) return text;
  const whole = first + groups.slice(0, -1).join("");
  const decimals = (groups.at(-1) ?? "").replace(/0+$/, "");
  return decimals ? `${whole}.${decimals}` : whole;
}

const VALUES = new Map(
  [
    "zero one two three four five six seven eight nine ten eleven twelve thirteen fourteen fifteen sixteen seventeen eighteen nineteen twenty",
    "- first second third fourth fifth sixth seventh eighth ninth tenth eleventh twelfth",
  ].flatMap((words) => words.split(" ").map((word, value) => [word, value] as const)),
);
for (const [index, word] of "thirty forty fifty sixty seventy eighty ninety".split(" ").entries()) {
  VALUES.set(word, 30 + 10 * index);
}
const MULTIPLES = new Map([
  ["hundred", 100],
  ["thousand", 1000],
  ["million", 1_000_000],
  ["billion", 1_000_000_000],
]);

/** "One" is a number in front of these, and mostly a pronoun elsewhere. */
const MEASURES =
  /^(?:hundred|thousand|million|billion|day|week|month|year|hour|minute|percent|time|cop)/;

/** Replaces the number words of a list by digits: "twenty", "five", "thousand" become "25000". */
export function foldNumberWords(words: readonly string[]): string[] {
  const folded: string[] = [];
  for (let index = 0; index < words.length; ) {
    const run = numberAt(words, index);
    folded.push(run ? String(run.value) : (words[index] ?? ""));
    index += run?.length ?? 1;
  }
  return folded;
}

/** The number that starts at an index, and how many words it takes. */
function numberAt(words: readonly string[], start: number) {
  let total = 0;
  let current = 0;
  let length = 0;
  for (let index = start; index < words.length; index += 1) {
    const word = words[index] ?? "";
    const next = words[index + 1] ?? "";
    const multiple = length > 0 ? MULTIPLES.get(word) : undefined;
    if (multiple !== undefined) {
      if (multiple === 100) current *= multiple;
      else {
        total += current * multiple;
        current = 0;
      }
    } else {
      const value = startsNumber(word, next, length)
        ? (VALUES.get(word) ?? Number(word))
        : undefined;
      // "Thirty, sixty" are two numbers: only a smaller number can continue a larger one.
      if (value === undefined || (current % 100 > 0 && (current % 100 < 20 || value >= 10))) break;
      current += value;
    }
    length += 1;
  }
  return length > 0 ? { value: total + current, length } : undefined;
}

function startsNumber(word: string, next: string, length: number): boolean {
  if (/^\d/.test(word)) return length === 0 && MULTIPLES.has(next);
  if (word === "one" && length === 0) return MEASURES.test(next);
  return VALUES.has(word);
}
