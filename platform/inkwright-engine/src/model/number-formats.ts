const ROMAN_DIGITS = Object.entries({
  M: 1000,
  CM: 900,
  D: 500,
  CD: 400,
  C: 100,
  XC: 90,
  L: 50,
  XL: 40,
  X: 10,
  IX: 9,
  V: 5,
  IV: 4,
  I: 1,
});

const ORDINAL_ENDINGS: Record<string, string> = { one: "st", two: "nd", few: "rd" };
const ORDINAL_RULES = new Intl.PluralRules("en", { type: "ordinal" });

/** Beyond this, letters and Roman numerals would only grow longer. */
const LARGEST_SPELLED = 3999;

/** Writes a list or note number in a `w:numFmt` format. Unknown formats give digits. */
export function formatNumber(number: number, format: string): string {
  if (format === "none") return "";
  if (number < 1 || number > LARGEST_SPELLED) return String(number);
  switch (format) {
    case "upperRoman":
      return roman(number);
    case "lowerRoman":
      return roman(number).toLowerCase();
    case "upperLetter":
      return letters(number);
    case "lowerLetter":
      return letters(number).toLowerCase();
    case "decimalZero":
      return String(number).padStart(2, "0");
    case "ordinal":
      return `${number}${ORDINAL_ENDINGS[ORDINAL_RULES.select(number)] ?? "th"}`;
    default:
      return String(number);
  }
}

function roman(number: number): string {
  let rest = number;
  let text = "";
  for (const [digits, value] of ROMAN_DIGITS) {
    for (; rest >= value; rest -= value) text += digits;
  }
  return text;
}

/** After Z come AA, BB and so on. */
function letters(number: number): string {
  return String.fromCharCode(65 + ((number - 1) % 26)).repeat(Math.ceil(number / 26));
}
