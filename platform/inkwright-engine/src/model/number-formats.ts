import { chineseNumber, englishCardinal, englishOrdinal } from "./number-words.ts";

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

const HEBREW_HUNDREDS = ["", "ק", "ר", "ש"];
const HEBREW_TENS = ["", "י", "כ", "ל", "מ", "נ", "ס", "ע", "פ", "צ"];
const HEBREW_UNITS = ["", "א", "ב", "ג", "ד", "ה", "ו", "ז", "ח", "ט"];

const ORDINAL_ENDINGS: Record<string, string> = { one: "st", two: "nd", few: "rd" };
const ORDINAL_RULES = new Intl.PluralRules("en", { type: "ordinal" });

/** What follows the digits of an ordinal number in other languages; elsewhere that is a full stop. */
const FOREIGN_ENDINGS: Record<string, (number: number) => string> = {
  fr: (number) => (number === 1 ? "er" : "e"),
  nl: () => "e",
  es: () => "º",
  it: () => "º",
  pt: () => "º",
};

/** Beyond this, letters and Roman numerals would only grow longer. */
const LARGEST_SPELLED = 3999;

/** Formats that count through an alphabet, and then double its letters. */
const ALPHABETS: Record<string, string> = {
  upperLetter: "ABCDEFGHIJKLMNOPQRSTUVWXYZ",
  lowerLetter: "abcdefghijklmnopqrstuvwxyz",
  russianUpper: "АБВГДЕЖЗИКЛМНОПРСТУФХЦЧШЩЫЭЮЯ",
  russianLower: "абвгдежзиклмнопрстуфхцчшщыэюя",
  chicago: "*†‡§",
  hebrew2: "אבגדהוזחטיכלמנסעפצקרשת",
  arabicAlpha: "أبتثجحخدذرزسشصضطظعغفقكلمنهوي",
  arabicAbjad: "أبجدهوزحطيكلمنسعفصقرشتثخذضظغ",
  ganada: "가나다라마바사아자차카타파하",
  chosung: "ㄱㄴㄷㄹㅁㅂㅅㅇㅈㅊㅋㅌㅍㅎ",
  aiueo:
    "アイウエオカキクケコサシスセソタチツテトナニヌネノハヒフヘホマミムメモヤユヨラリルレロワヲン",
  iroha:
    "イロハニホヘトチリヌルヲワカヨタレソツネナラムウヰノオクヤマケフコエテアサキユメミシヱヒモセスン",
};

/** Formats with a sign for each number, and digits after the last. */
const SIGNS: Record<string, string> = {
  decimalEnclosedCircle: "①②③④⑤⑥⑦⑧⑨⑩⑪⑫⑬⑭⑮⑯⑰⑱⑲⑳",
  decimalEnclosedCircleChinese: "①②③④⑤⑥⑦⑧⑨⑩⑪⑫⑬⑭⑮⑯⑰⑱⑲⑳",
  decimalEnclosedParen: "⑴⑵⑶⑷⑸⑹⑺⑻⑼⑽⑾⑿⒀⒁⒂⒃⒄⒅⒆⒇",
  decimalEnclosedFullstop: "⒈⒉⒊⒋⒌⒍⒎⒏⒐⒑⒒⒓⒔⒕⒖⒗⒘⒙⒚⒛",
  ideographEnclosedCircle: "㊀㊁㊂㊃㊄㊅㊆㊇㊈㊉",
  ideographTraditional: "甲乙丙丁戊己庚辛壬癸",
  ideographZodiac: "子丑寅卯辰巳午未申酉戌亥",
};

/** Formats with other digits, and the names of those. */
const DIGITS: Record<string, string> = {
  decimalFullWidth: "fullwide",
  decimalFullWidth2: "fullwide",
  ideographDigital: "hanidec",
  japaneseDigitalTenThousand: "hanidec",
  taiwaneseDigital: "hanidec",
  hindiNumbers: "deva",
  thaiNumbers: "thai",
};

/** Whether numbers in this format are written as word processors do. They have words in all languages. */
export function isKnownFormat(format: string, language = "en"): boolean {
  const isInWords = format === "cardinalText" || format === "ordinalText";
  return isInWords
    ? language.startsWith("en")
    : format === "decimal" || formatNumber(2, format) !== "2";
}

/**
 * Writes a list or note number in a `w:numFmt` format, or by an example such as "001". Words are
 * English, and `language` only chooses the ending of ordinal digits. Unknown formats give digits.
 */
export function formatNumber(number: number, format: string, language = "en"): string {
  if (format === "none") return "";
  if (/^0+1\b/.test(format)) return String(number).padStart(format.search(/1/) + 1, "0");
  if (number < 1 || number > LARGEST_SPELLED) return String(number);
  const alphabet = entryOf(ALPHABETS, format.replace(/FullWidth$/, ""));
  if (alphabet) return letters(number, [...alphabet]);
  const signs = entryOf(SIGNS, format);
  if (signs) return [...signs][number - 1] ?? String(number);
  const digits = entryOf(DIGITS, format);
  if (digits) return number.toLocaleString("en", { numberingSystem: digits, useGrouping: false });
  const isEnglish = language.startsWith("en");
  switch (format) {
    case "upperRoman":
      return roman(number);
    case "lowerRoman":
      return roman(number).toLowerCase();
    case "hebrew1":
      return hebrew(number);
    case "decimalZero":
      return String(number).padStart(2, "0");
    case "numberInDash":
      return `- ${number} -`;
    case "ordinal":
      return number + (isEnglish ? ordinalEnding(number) : foreignEnding(number, language));
    case "cardinalText":
      return isEnglish ? englishCardinal(number) : String(number);
    case "ordinalText":
      return isEnglish ? englishOrdinal(number) : String(number);
    default:
      return chineseNumber(number, format) ?? String(number);
  }
}

function entryOf(table: Record<string, string>, key: string): string | undefined {
  return Object.hasOwn(table, key) ? table[key] : undefined;
}

function ordinalEnding(number: number): string {
  return ORDINAL_ENDINGS[ORDINAL_RULES.select(number)] ?? "th";
}

function foreignEnding(number: number, language: string): string {
  return FOREIGN_ENDINGS[language.slice(0, 2).toLowerCase()]?.(number) ?? ".";
}

function hebrew(number: number): string {
  const [hundreds, rest] = [Math.floor(number / 100), number % 100];
  // 15 and 16 are written as nine and six or seven; ten and five or six would spell a holy name.
  const digits =
    rest === 15 || rest === 16
      ? HEBREW_UNITS[9]! + HEBREW_UNITS[rest - 9]!
      : HEBREW_TENS[Math.floor(rest / 10)]! + HEBREW_UNITS[rest % 10]!;
  return "ת".repeat(Math.floor(hundreds / 4)) + HEBREW_HUNDREDS[hundreds % 4] + digits;
}

function roman(number: number): string {
  let rest = number;
  let text = "";
  for (const [digits, value] of ROMAN_DIGITS) {
    for (; rest >= value; rest -= value) text += digits;
  }
  return text;
}

/** After the last letter come the doubled ones. */
function letters(number: number, alphabet: readonly string[]): string {
  return alphabet[(number - 1) % alphabet.length]!.repeat(Math.ceil(number / alphabet.length));
}
