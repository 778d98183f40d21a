/*
 * Runs `formatNumber` over a table in which each row holds a format, the numbers with their
 * expected texts, and sometimes a language.
 */
import { expect, test } from "vitest";
import { formatNumber } from "./number-formats.ts";

// The "upperLetter" row passes the end of the alphabet: 28 is the second letter, doubled. The
// "upperRoman" row lies just outside 1 to 3999, where digits are expected. "toString" is a name
// that every object inherits, so it must not be found as a format.
test.each<[string, Record<number, string>, string?]>([
  ["cardinalText", { 1: "One", 21: "Twenty-one", 110: "One hundred ten", 2000: "Two thousand" }],
  ["ordinalText", { 1: "First", 12: "Twelfth", 20: "Twentieth", 32: "Thirty-second" }],
  ["ordinalText", { 1: "1" }, "de-DE"],
  ["ordinal", { 1: "1st", 2: "2nd", 11: "11th" }],
  ["ordinal", { 1: "1er", 2: "2e" }, "fr-FR"],
  ["ordinal", { 1: "1." }, "de-DE"],
  ["001, 002, 003, ...", { 1: "001", 12: "012", 1234: "1234" }],
  ["decimalZero", { 1: "01", 12: "12" }],
  ["upperLetter", { 1: "A", 26: "Z", 28: "BB" }],
  ["lowerRoman", { 1994: "mcmxciv" }],
  ["russianLower", { 3: "в" }],
  ["chicago", { 1: "*", 4: "§", 6: "††" }],
  ["hebrew1", { 1: "א", 15: "טו", 16: "טז", 17: "יז", 20: "כ", 99: "צט", 115: "קטו", 500: "תק" }],
  ["hindiNumbers", { 10: "१०" }],
  ["decimalEnclosedCircle", { 3: "③", 21: "21" }],
  ["ideographTraditional", { 2: "乙" }],
  ["chineseCountingThousand", { 1: "一", 10: "十", 12: "十二", 20: "二十", 111: "一百一十一" }],
  ["chineseCountingThousand", { 101: "一百零一", 1001: "一千零一", 1010: "一千零一十" }],
  ["japaneseCounting", { 11: "十一", 110: "百十", 101: "百一" }],
  ["chineseLegalSimplified", { 3: "叁", 15: "壹拾伍" }],
  ["upperRoman", { 0: "0", 4000: "4000" }],
  ["toString", { 7: "7" }],
])("numbers as %s: %o", (format, written, language) => {
  // Object keys arrive as strings, hence `Number`. Rows without a language pass undefined, which
  // selects the default "en".
  for (const [number, text] of Object.entries(written))
    expect(formatNumber(Number(number), format, language)).toBe(text);
});
