/*
 * Checks how prose is cut into sentences, whether a leading number belongs to its sentence, and
 * which language a text is in. The tables hold short samples in several languages, mostly built
 * around a full stop that could be read either way. Each row goes straight into a pure function,
 * so rows share no state and their order doesn't matter.
 */
import { expect, test } from "vitest";
import { languageOf, opensWithFigure, sentenceSpans } from "./prose.ts";

// A bar marks each place where a sentence has to end. Any other full stop, as in "ca. 900" or "31.
// März", must not cut. The sentences of a row are judged as one text, so their small words
// together decide its language.
test.each([
  ["Der Vertrag endet am 31. März 2027. | Die Miete beträgt ca. 900 Euro."],
  ["The limit is 30. | Rent is due. | It was sold to Acme Inc. | The notice follows."],
  ["3. Rent. | The rent is due. | 4. Deposit. | Ms. J. K. Smith keeps it, e.g. in Annex B."],
  ["Der 1. FC Nürnberg zahlt die 2. Rate am 15. Mai. | Danach ist Ruhe."],
  ["Tiere verbietet Ziffer 4. | Kinder sind gern gesehen, auch im 3. Hof."],
  ["Umowa z dnia 3. maja 2026 r. wygasa. | Smlouva končí 31. 12. 2026."],
  ["Am **31**. März endet er. | Rent . . . . . 900, deposit ..... 1,800"],
  ["Huslejen er kr. 5.000 om måneden. | Keller overtager lejemålet den 21. mar. 2025."],
  ["On 5 May Mr. O’Brien pays Dr. De Luca. | The rent is due."],
  ["Am 5. Mai mietet Fa. Keller das 3. OG der Bahnhofstr. 12 für 900 Euro. | Es ist leer."],
  ["On Mon. 5 May Keller moves to 12 Park Ave. New York. | The rent is due."],
  ["Le 5 mai M. Le Goff paie 900 euros. | Il signe."],
  ["Am 5. Mai zahlt die Keller GmbH & Co. KG die Miete. | Sie beträgt 900 Euro."],
  ["Le bail entre Moreau & Co. Lyon et Keller prend fin le 15 avr. 2027. | Il est renouvelé."],
  ["“24. Dezember 2026: Das Büro ist zu.” | Die Miete beträgt 900 Euro."],
  ["He said: “Stop!” | Then he left … and came back. | Why?"],
  ["It rained in 1939.² | “Nobody left.”¹² | The flow is A⁰.⁷⁴ Qp."],
  ["4.2. The tenant pays. | 4.3. He leaves. | It costs 4.5. | Keller pays."],
  ["租期为两年。|通知期限为三十天"],
  ["Cena činí 900 Kč vč. DPH a je splatná ve 3 splátkách. | Smlouva končí."],
  ["The option ends at 11:59 p.m. EST on 5 May. | Keller pays inv. No. 5."],
  ["La tensión es de 120/80, sat. O2 97 %. | El paciente descansa."],
  ["Voraussichtl. Mietbeginn ist der 1. Mai. | Keller zahlt monatl. 850,00 €."],
  [
    "Czynsz wynosi 900 zł. | Kaucja wynosi 1 800 zł. | Spółka Nowak płaci w ciągu 14 dni. | Umowa wygasa.",
  ],
  ["Nájem činí 900 Kč. | Kauce činí 1 800 Kč. | Novák platí do 14 dnů. | Smlouva končí."],
  ["Lejen er 900 kr. | Keller betaler moms. | El precio incluye el IVA. | Ruiz paga 900 euros."],
  ["Resultatet var t.kr. 1.250 mod 300. | Prisen er 900 kr. ekskl. MOMS."],
])("the sentences of %j", (marked) => {
  // The bar goes with the space after it, so "2027. | Die" becomes "2027. Die". The second
  // replacement is for the Chinese row, whose bar has no space.
  const text = marked.replaceAll("| ", "").replaceAll("|", "");
  // A span includes the white space after its sentence, hence the trimming.
  const sentences = sentenceSpans(text).map(({ start, end }) => text.slice(start, end).trim());
  expect(sentences).toEqual(marked.split("|").map((sentence) => sentence.trim()));
});

// True means part of the sentence, false a marker. "1.500" counts as an amount for its group of
// three digits, while "2.1.3" is a clause even before a small letter.
test.each([
  [true, "31. März 2027"],
  [true, "24. 12. 2026"],
  [true, "1. bis 3. Mai"],
  [true, "21. mar. 2025"],
  [true, "3. Quartal"],
  [true, "12.5 CHF"],
  [true, "1.500 Mitarbeiter"],
  [true, "24. 12. Weihnachten"],
  [true, "31.12.2026 Übergabe"],
  [true, "31.12. 2026 Übergabe"],
  [false, "1. Rent"],
  [false, "1. 3 Monate"],
  [false, "2.1 The tenant"],
  [false, "2.1.3 half of it"],
  [false, "4) May"],
  [false, "1. Rate limits"],
  [false, "4. Den lejer, som ikke betaler, skal fraflytte."],
  [false, "1. March 31, 2027: the lease ends"],
  [false, "1. Montag, 5. Mai: Übergabe"],
  [false, "4. 10.01.2028 Übergabe"],
  [false, "4. -12.50 Euro"],
])("it is %s that the number of %j belongs to its sentence", (isFigure, text) => {
  expect(opensWithFigure(text)).toBe(isFigure);
});

// "April" is a month in English and German, so the given language decides. "März" isn't English,
// so "en" is passed over there.
test.each([
  ["3. April payment", "en", false],
  ["3. April: Zahlung", "de", true],
  ["3. April", undefined, true],
  ["3. March payment", undefined, false],
  ["3. März: Zahlung", "en", true],
  ["3 April is the day", "en", true],
] as const)(
  "whether %j opens with a date is told by the language %s around it",
  (text, language, isDate) => {
    expect(opensWithFigure(text, language)).toBe(isDate);
  },
);

// "is" counts for English and Dutch, but "the" puts English ahead by two to one. "Miete" is no
// small word, so nothing is counted.
test("small words tell the language", () => {
  expect(["The rent is due.", "Die Miete ist fällig.", "Miete"].map(languageOf)).toEqual([
    "en",
    "de",
    undefined,
  ]);
});
