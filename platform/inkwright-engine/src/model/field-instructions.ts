/** What a field is told to do, such as `REF _Ref1 \r \h`. */
export interface Instruction {
  /** In lower case; "=" for a formula. */
  readonly keyword: string;
  /** What follows the keyword. */
  readonly target: string | undefined;
  /** Whether more than one thing follows the keyword before the first switch. */
  readonly hasMoreTargets: boolean;
  /** The switches without their backslashes, such as "r" or "*", each with the values that follow it. */
  readonly switches: ReadonlyMap<string, readonly string[]>;
  /** Its code, if it has other fields in it from which the result is worked out. */
  readonly parts?: readonly (string | Instruction)[];
}

/** Matches a quoted text, a switch or a word. */
const TOKEN = /["“”„]([^"“”„]*)["“”„]?|\\(\S)|[^\s"“”„\\]+/g;

/** Reads a field's code. */
export function instructionIn(code: string): Instruction {
  const [first, ...tokens] = code.matchAll(TOKEN);
  const switches = new Map<string, string[]>();
  const targets: string[] = [];
  let values = targets;
  for (const [word, quoted, name] of tokens) {
    if (name === undefined) values.push(quoted ?? word);
    else {
      values = switches.get(name) ?? [];
      switches.set(name, values);
    }
  }
  const keyword = first?.[0].toLowerCase() ?? "";
  return {
    keyword: keyword.startsWith("=") ? "=" : keyword,
    target: targets[0],
    hasMoreTargets: targets.length > 1,
    switches,
  };
}

/** Where a `HYPERLINK` leads: an address, or "#" and the name of a bookmark. */
export function hyperlinkTarget({
  keyword,
  target = "",
  switches,
}: Instruction): string | undefined {
  const [place] = switches.get("l") ?? [];
  return (keyword === "hyperlink" && (place ? `${target}#${place}` : target)) || undefined;
}

const NUMBER_FORMATS = new Map([
  ["arabic", "decimal"],
  ["ROMAN", "upperRoman"],
  ["roman", "lowerRoman"],
  ["ALPHABETIC", "upperLetter"],
  ["alphabetic", "lowerLetter"],
  ["arabicdash", "numberInDash"],
  ["cardtext", "cardinalText"],
  ["ordtext", "ordinalText"],
  ["ordinal", "ordinal"],
]);

/** Formats that the language of the text decides. */
const FORMATS_IN_WORDS = new Set(["cardinalText", "ordinalText", "ordinal"]);

/** What else an instruction says about its result: the letters and the look. */
const OTHER_FORMATS = new Set("upper lower caps firstcap mergeformat charformat".split(" "));

/** The `w:numFmt` in which the instruction wants a number, if it says so. */
export function numberFormatIn({ switches }: Instruction): string | undefined {
  return switches
    .get("*")
    ?.map(numberFormatNamed)
    .find((format) => format !== undefined);
}

/** Whether a number reads in the format that the instruction wants as a word processor writes it. */
export function hasKnownFormat({ switches }: Instruction): boolean {
  return (switches.get("*") ?? []).every((name) => {
    const format = numberFormatNamed(name);
    return format ? !FORMATS_IN_WORDS.has(format) : OTHER_FORMATS.has(name.toLowerCase());
  });
}

function numberFormatNamed(name: string): string | undefined {
  const sized = /^[A-Z]/.test(name) ? name.toUpperCase() : name.toLowerCase();
  return NUMBER_FORMATS.get(sized) ?? NUMBER_FORMATS.get(name.toLowerCase());
}

/** Adds or subtracts two numbers. */
const SUM = /^\s*=\s*(\d{1,9})\s*([+-])\s*(\d{1,9})\s*(?:$|\\)/;

/** Compares two numbers, and shows one of two texts, of which the second may be missing. */
const COMPARISON =
  /^\s*IF\s+"?(\w+)"?\s*(<=|>=|<>|<|>|=)\s*"?(\w+)"?\s+"([^"]*)"\s*(?:"([^"]*)"\s*)?(?:$|\\)/i;

/** By the relation of two numbers, in which orders they may be. */
const ORDERS: Record<string, readonly number[]> = {
  "<": [-1],
  "<=": [-1, 0],
  "=": [0],
  ">=": [0, 1],
  ">": [1],
  "<>": [-1, 1],
};

/** What a code gives that adds or compares two numbers; nothing for any other. */
export function calculatedText(code: string): string | undefined {
  const straight = code.replace(/[“”„]/g, '"');
  const [, first, sign, second] = SUM.exec(straight) ?? [];
  if (sign) return String(Number(first) + Number(`${sign}${second}`));
  const [, left = "", relation, right = "", text, other = ""] = COMPARISON.exec(straight) ?? [];
  if (!relation) return undefined;
  // Roman numbers are only the same or not.
  const order = Math.sign(Number(left) - Number(right)) || Number(left !== right);
  return ORDERS[relation]!.includes(order) ? text : other;
}

/** The switches by which a reference to a style states the number of the paragraph instead of its text. */
const TITLE_NUMBERS = ["n", "r", "w", "s"];

/** What a reference to a style shows of a paragraph in it. For captions, "s" leaves the "Chapter" out of "Chapter 2." */
export function repeatedTitle(
  { switches }: Instruction,
  title: string,
  label: string | undefined,
): string | undefined {
  if (!TITLE_NUMBERS.some((name) => switches.has(name))) return title;
  const number = label?.trim().replace(/\.$/, "");
  return switches.has("s") ? number?.split(" ").at(-1) : number;
}

/** The text in the letters that the instruction wants, such as all capitals. */
export function withLettersOf({ switches }: Instruction, text: string): string {
  const cases = (switches.get("*") ?? []).map((name) => name.toLowerCase());
  if (cases.includes("upper")) return text.toLocaleUpperCase();
  if (cases.includes("lower")) return text.toLocaleLowerCase();
  if (cases.includes("caps"))
    return text.replace(/(?<!\p{L})\p{L}/gu, (first) => first.toLocaleUpperCase());
  return cases.includes("firstcap")
    ? text.replace(/\p{L}/u, (first) => first.toLocaleUpperCase())
    : text;
}
