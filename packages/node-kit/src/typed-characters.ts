import { normalized } from "./normalized.ts";

/** What a typesetter has several of and a keyboard only one. */
const QUOTES_AND_SPACES: Record<string, string> = {
  "'": "‘’‚‛",
  '"': "“”„‟«»",
  "-": "\u2010\u2011",
  " ": "\u00a0\u2000-\u200a\u202f\u205f\u3000",
};
const LONG_DASHES = "\u2012-\u2015\u2212";

const typedFor = (set: Record<string, string>) =>
  Object.entries(set).map(([typed, others]) => ({ typed, others: new RegExp(`[${others}]`, "g") }));

const PLAIN = typedFor(QUOTES_AND_SPACES);
const PLAIN_DASHES = typedFor({ "-": LONG_DASHES });

/**
 * The text as one types it, with plain quotation marks, spaces and dashes. One character becomes one
 * character, so that offsets stay.
 */
export function asTyped(text: string, { keepsLongDashes = false } = {}): string {
  const sets = keepsLongDashes ? PLAIN : [...PLAIN, ...PLAIN_DASHES];
  return sets.reduce((plain, { typed, others }) => plain.replace(others, typed), text);
}

const SOFT_HYPHEN = "\u00ad";

/** Soft hyphens, which nobody sees, and letters whose accents are characters of their own. */
const UNSEEN_DIFFERENCES = /\u00ad|\p{L}\p{M}+/gu;

/**
 * The places where a text has these words, whether typed or typeset, one after the other. A space stands for
 * a tab as well, and soft hyphens may stand between their letters.
 */
export function* placesOf(words: string, text: string): Generator<{ start: number; end: number }> {
  const wanted = asSeen(words).searched;
  if (wanted === "") return;
  const { searched, changes } = asSeen(text);
  let [next, shift] = [0, 0];
  /** Where a place of the searched text is in the text. Has to be asked for in rising order. */
  const offsetOf = (place: number, isEnd: boolean) => {
    for (; next < changes.length; next++) {
      const { end, length, removed } = changes[next]!;
      // The last letter doesn't take the soft hyphen behind it along.
      if (end > place || (end === place && isEnd && length === 0)) break;
      shift += removed;
    }
    return place + shift;
  };
  for (
    let at = searched.indexOf(wanted);
    at >= 0;
    at = searched.indexOf(wanted, at + wanted.length)
  ) {
    yield { start: offsetOf(at, false), end: offsetOf(at + wanted.length, true) };
  }
}

/** A text as it is searched, and what became shorter there. */
function asSeen(text: string) {
  const changes: { end: number; length: number; removed: number }[] = [];
  let shift = 0;
  const searched = asTyped(text)
    .replaceAll("\t", " ")
    .replace(UNSEEN_DIFFERENCES, (found, at: number) => {
      const seen = found === SOFT_HYPHEN ? "" : normalized(found, "NFC");
      const { length } = seen;
      const removed = found.length - length;
      if (removed !== 0) changes.push({ end: at - shift + length, length, removed });
      shift += removed;
      return seen;
    });
  return { searched, changes };
}

/** The first quoted words, with the spaces that some languages have inside the marks. */
const QUOTED =
  /(?<![\p{L}\p{N}])([“”„«»])(\s?)(?=[\p{L}\p{N}])[^“”„«»\n]*?(\s?)([“”«»])(?![\p{L}\p{N}])/u;

/** The single quotation marks that go with double ones. */
const SINGLE: Record<string, string> = { "“": "‘", "”": "’", "„": "‚", "«": "‹", "»": "›" };

/** A dash or hyphen between spaces, with the characters beside it. */
const DASH = new RegExp(`(?<=(\\S)[ \u00a0])[-${LONG_DASHES}](?=[ \u00a0](\\S))`, "g");

/**
 * A new text with the quotation marks, apostrophes and dashes of the document that it is for, unless that has
 * plain ones too.
 */
export function typesetLike(document: string, text: string): string {
  let typeset = text;
  const [quoted, mark = "“", space, endSpace, endMark = "”"] = QUOTED.exec(document) ?? [];
  if (quoted && !document.includes('"')) {
    typeset = typeset.replace(
      /(?<![\p{L}\p{N}])"(?=\S)([^"\n]*)(?<=\S)"/gu,
      (_, quoted) => mark + space + quoted + endSpace + endMark,
    );
  }
  if ((quoted || document.includes("’")) && !document.includes("'")) {
    typeset = typeset
      .replace(
        /(?<![\p{L}\p{N}])'(?=\p{L})((?:[^'’\n]|(?<=\p{L})['’](?=\p{L}))*)(?<=\S)['’](?!\p{L})/gu,
        (_, quoted) => SINGLE[mark] + quoted + SINGLE[endMark],
      )
      .replaceAll("'", "’");
  }
  const dashes = dashesIn(document);
  return typeset.replace(DASH, (dash, ...beside) =>
    dash === "-" ? (dashes.get(standsInFigures(beside)) ?? dash) : dash,
  );
}

/** The dash of a text between words, and that between figures, where it may be a minus. */
function dashesIn(text: string): Map<boolean, string> {
  const dashes = new Map<boolean, string>();
  for (const [dash, ...beside] of text.matchAll(DASH)) {
    const place = standsInFigures(beside);
    if (dash === "-" || !dashes.has(place)) dashes.set(place, dash);
  }
  return dashes;
}

function standsInFigures([before, after]: readonly string[]): boolean {
  return /^\d\d$/.test(`${before}${after}`);
}

const QUOTATION_MARK = /["“”„‟«»]/g;
const SINGLE_MARK = /['‘’‚‛‹›]/g;
const DASHES = `[-\u2010\u2011${LONG_DASHES}]`;
/** Matches a dash that is no minus: one stands right before its amount, as in "–$ 5". */
const ANY_DASH = new RegExp(`(?<=\\S)${DASHES}|${DASHES}(?!\\S)`, "g");

/**
 * A text with the quotation marks and dashes of the one that it replaces, in place of its plain ones. Only if
 * both have as many, opening and closing or between such characters in the same order.
 */
export function withMarksOf(replaced: string, text: string): string {
  const dashed = withSignsOf(replaced, text, ANY_DASH, "-", (before, after) =>
    [before, after]
      .map((beside) => (/\s/.test(beside) ? " " : /\d/.test(beside) ? "0" : "a"))
      .join(),
  );
  const roleOfMark = (before: string) => (/[\s([]/.test(before) ? "(" : ")");
  const marked = withSignsOf(replaced, dashed, SINGLE_MARK, "'", roleOfMark);
  const hasInnerSpaces = /«[\u00a0\u202f]/.test(replaced);
  return hasInnerSpaces ? marked : withSignsOf(replaced, marked, QUOTATION_MARK, '"', roleOfMark);
}

function withSignsOf(
  replaced: string,
  text: string,
  signs: RegExp,
  typed: string,
  roleOf: (before: string, after: string) => string,
): string {
  const rolesIn = (each: string) =>
    Array.from(each.matchAll(signs), ({ index }) =>
      roleOf(each[index - 1] ?? " ", each[index + 1] ?? " "),
    ).join();
  if (rolesIn(replaced) !== rolesIn(text)) return text;
  const present = replaced.match(signs) ?? [];
  let at = 0;
  return text.replace(signs, (sign) => {
    const old = present[at++]!;
    return sign === typed ? old : sign;
  });
}
