/** What a field is told to do, such as `REF _Ref1 \r \h`. */
export interface Instruction {
  /** In lower case. */
  readonly keyword: string;
  /** What follows the keyword, up to the first switch. */
  readonly target: string | undefined;
  /** The switches without their backslashes, such as "r" or "*", each with the values that follow it. */
  readonly switches: ReadonlyMap<string, readonly string[]>;
}

/** Matches a quoted text, a switch or a word. */
const TOKEN = /["“”„]([^"“”„]*)["“”„]?|\\(\S)|[^\s"“”„\\]+/g;

/** Reads a field's code. */
export function instructionIn(code: string): Instruction {
  const [keyword, ...tokens] = code.matchAll(TOKEN);
  const switches = new Map<string, string[]>();
  let target: string | undefined;
  let values: string[] | undefined;
  for (const [word, quoted, name] of tokens) {
    if (name !== undefined) {
      values = switches.get(name) ?? [];
      switches.set(name, values);
    } else if (values) values.push(quoted ?? word);
    else target ??= quoted ?? word;
  }
  return { keyword: keyword?.[0].toLowerCase() ?? "", target, switches };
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

const NUMBER_FORMATS: Record<string, string> = {
  arabic: "decimal",
  ROMAN: "upperRoman",
  roman: "lowerRoman",
  ALPHABETIC: "upperLetter",
  alphabetic: "lowerLetter",
  arabicdash: "numberInDash",
  cardtext: "cardinalText",
  ordtext: "ordinalText",
  ordinal: "ordinal",
};

/** The `w:numFmt` in which the instruction wants a number, if it says so. */
export function numberFormatIn({ switches }: Instruction): string | undefined {
  const formats = (switches.get("*") ?? []).flatMap((name) => {
    const sized = /^[A-Z]/.test(name) ? name.toUpperCase() : name.toLowerCase();
    return NUMBER_FORMATS[sized] ?? NUMBER_FORMATS[name.toLowerCase()] ?? [];
  });
  return formats[0];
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
