/**
 * How prose is written in the languages of the documents: where a sentence ends, and which number is a
 * list's marker and which belongs to the sentence. Where a text doesn't tell, the answer is the one that
 * leaves the text as it was written.
 */

/**
 * The commonest small words of each language, by which a text's language is recognised. A sentence may open
 * with them, and none is an abbreviation.
 */
const SMALL_WORDS = {
  en: "the a an of to and is are by for with on at from this that it its be shall may any each either if in as or no not we you he she they there please",
  de: "der die das den dem des ein eine einen einer und ist sind für mit von zu zum zur im am an auf bei er sie es wird werden nicht oder wenn in kein keine wir bitte",
  fr: "a le la les un une des du de et est sont pour avec par sur au aux il elle ce cette en dans ne pas ou si",
  es: "a el la los las un una del de y es son para con por sobre al se este esta en no o si día",
  it: "a il lo la gli le un una del della dei di e è sono per con da al nel si questo questa in non o se",
  nl: "de het een van en is zijn voor met door op aan te bij dit deze in niet of als wordt worden uur",
  da: "den det en et af og er for med til på ved i som ikke eller hvis skal kan kr",
  pl: "i w z na do nie jest są od dla po przez oraz się za o lub jeżeli to ten ta zł dni lat",
  cs: "a v z na do je jsou od pro po s se k o nebo pokud ten ta to za ve ke kč dnů",
} as const;

export type Language = keyof typeof SMALL_WORDS;

export const LANGUAGES = Object.keys(SMALL_WORDS) as Language[];

const setOf = (words: string) => new Set(words.split(/\s+/));

/** The languages that each small word belongs to. */
const languagesOf = new Map<string, Language[]>();
for (const language of LANGUAGES) {
  for (const word of setOf(SMALL_WORDS[language])) {
    languagesOf.set(word, [...(languagesOf.get(word) ?? []), language]);
  }
}

/** The languages that have a full stop between a day and its month, as in "31. März". */
const WITH_DOTTED_DAYS: readonly Language[] = ["de", "da", "pl", "cs"];

/**
 * The names of the months as they stand beside a day. They are written out because every page reads this
 * module at its start, and would wait for nine date formats.
 */
const MONTH_NAMES: Readonly<Record<Language, string>> = {
  en: "january february march april may june july august september october november december",
  de: "januar februar märz april mai juni juli august september oktober november dezember",
  fr: "janvier février mars avril mai juin juillet août septembre octobre novembre décembre",
  es: "enero febrero marzo abril mayo junio julio agosto septiembre octubre noviembre diciembre",
  it: "gennaio febbraio marzo aprile maggio giugno luglio agosto settembre ottobre novembre dicembre",
  nl: "januari februari maart april mei juni juli augustus september oktober november december",
  da: "januar februar marts april maj juni juli august september oktober november december",
  pl: "stycznia lutego marca kwietnia maja czerwca lipca sierpnia września października listopada grudnia",
  cs: "ledna února března dubna května června července srpna září října listopadu prosince",
};

/** The languages that have each of these names. */
const MONTHS = new Map<string, Language[]>();
for (const language of LANGUAGES) {
  for (const name of setOf(MONTH_NAMES[language]))
    MONTHS.set(name, [...(MONTHS.get(name) ?? []), language]);
}
for (const name of "jänner jan feb mar mär mrz apr jun jul aug sep sept okt nov dez dec".split(
  " ",
)) {
  MONTHS.set(name, [...LANGUAGES]);
}

/** What is counted with "1.", "2." and so on, in the languages that write ordinals with a full stop. */
const ORDINAL_NOUNS = setOf(
  `quartal halbjahr tertial stockwerk etage obergeschoss og ug auflage kalenderwoche kw woche monat jahr
  lesung instanz mahnung klasse platz jahrhundert weltkrieg lebensjahr nachtrag advent sonntag montag
  dienstag mittwoch donnerstag freitag samstag vorsitzender senat kammer halbzeit kvartal halvår måned
  udgave instans rykker kvartał półrocze rata piętro wydanie tydzień miesiąc dzień instancja čtvrtletí
  pololetí splátka patro vydání týden měsíc dodatek hälfte geschoss jh jahrestag geburtstag teilzahlung
  teilrechnung abschlag abschlagszahlung bauabschnitt afdrag`,
);

/**
 * Further ones in the languages that write "the first" as "1.". Elsewhere they also begin list items:
 * "1. Rate limits", "1. Den lejer …".
 */
const ORDINAL_NOUNS_OF: Partial<Record<Language, ReadonlySet<string>>> = {
  de: setOf("rate stock tag rang person"),
  da: setOf("rate person sal uge år dag"),
  pl: setOf("rata rok"),
  cs: setOf("den rok"),
};

/** Words that follow an amount. Those in small letters need no mention. */
const UNITS =
  /^(?:\p{Sc}|[%‰]|°\s?[CF](?!\p{L})|(?:EUR|USD|CHF|GBP|PLN|CZK|DKK|SEK|NOK|HUF|JPY|CNY|Kč|Euros?|Franken|Prozent|Promille|Cent|Mio|Mrd|Tsd|Millionen|Milliarden|Tage?n?|Wochen?|Monaten?|Jahren?|Stunden?|Minuten|Uhr|Meter|Liter|Kilogramm|Tonnen|Stück|Quadratmeter)(?!\p{L}))/u;

/** The source of a pattern for an amount after its sign, as in "+ 19 % VAT" and "- € 50". */
export const SIGNED_FIGURE = String.raw`\s+(?:\p{Sc}|[A-Z]{3}\s)?\s?\d`;

/** The bullets of lists. The last three are how word processors write theirs into PDF files. */
export const BULLETS = "•▪‣◦·●\uf0b7\uf0a7\uf0d8";

const LONGEST_HEADING = 100;

/** The most characters of a text that its opening or its language is judged by. */
const OPENING = 80;
const SAMPLE = 4000;

/**
 * Whether a text is long or ends a sentence. Others are often titles, addresses or signature lines.
 */
export function isRunningText(text: string): boolean {
  return text.length >= 60 || endsAsSentence(text);
}

const NOT =
  /(?<!\p{L})(?:(?:can)?not|nicht|(?:ca|do|does|did|is|are|was|were|has|have|had|wo|would|could|should)nt)(?!\p{L})|n['’]t(?!\p{L})/iu;

/** Whether a text has a "not", as the title "Proposals that were not accepted" does. */
export function hasNot(text: string): boolean {
  return NOT.test(text);
}

/** Whether a text has a few words and ends as a sentence does. */
function endsAsSentence(text: string): boolean {
  return /[.!?;]["'”’»)]*\s*$/u.test(text.slice(-OPENING)) && /\s\S+\s+\S/u.test(text);
}

/** The language that most of a text's small words belong to, unless two have as many. */
export function languageOf(text: string): Language | undefined {
  const counts = new Map<Language, number>();
  for (const [word] of text.slice(0, SAMPLE).matchAll(/\p{L}+/gu)) {
    for (const one of languagesOf.get(word.toLowerCase()) ?? [])
      counts.set(one, (counts.get(one) ?? 0) + 1);
  }
  const [first, second] = [...counts].sort(([, one], [, other]) => other - one);
  return first && first[1] > (second?.[1] ?? 0) ? first[0] : undefined;
}

/** Whether a text is no heading, even without a full stop at its end. */
export function isSentence(text: string): boolean {
  return text.length > LONGEST_HEADING || endsAsSentence(text);
}

/**
 * Whether the number that a text opens with is part of its first sentence, as in "31. März", "3. Rate"
 * or "12.5 CHF". Otherwise it is the marker of a list item or clause. The language of the text around it
 * tells whether "3. April" is a date, as in German, or an item, as in English.
 */
export function opensWithFigure(text: string, language?: Language): boolean {
  const opening = text.slice(0, OPENING).replace(/^[\s*_“„"]+/, "");
  const [marker, number = "", stop] = /^(\d+(?:[.,'’]\d+)*)([.)]?)\s*/.exec(opening) ?? [];
  if (marker === undefined || stop === ")") return false;
  const rest = opening.slice(marker.length);
  if (/^\d{1,2}\.\d{1,2}\.\s?\d{4}(?!\d)/.test(opening)) return true;
  if (/^\d{1,3}(?:[.,'’]\d{3})+$/.test(number)) return true;
  if (/^\d{1,2}$/.test(number) && continuesDate(rest, stop && { language })) return true;
  if (/^[123]\d$/.test(number) && /^(?:1[0-2]|0?[1-9])\.(?!\d)/.test(rest)) return true;
  // "2.2.1 drawings" is a clause.
  if (/^(?:\d+\.){2}\d(?:\.\d+)*$/.test(number)) return false;
  if (stop) return /^\d+$/.test(number) && continuesOrdinal(rest, languageOf(text));
  return /^\p{Ll}/u.test(rest) || UNITS.test(rest);
}

/** "31. März", "24. 12. 2026", "1. bis 3. Mai", but not "1. March 31, 2027". */
function continuesDate(rest: string, dotted: "" | { language?: Language } = ""): boolean {
  const languages = MONTHS.get(firstWord(rest)) ?? [];
  const { language } = dotted || {};
  const writers = language && languages.includes(language) ? [language] : languages;
  const isDay = writers.some((each) => !dotted || WITH_DOTTED_DAYS.includes(each));
  return (
    (isDay && !/^\p{L}+\.? \d\d?,? \d{4}/u.test(rest)) ||
    /^(?:1[0-2]|0?[1-9])\.\s*(?:\d{4}|\d\d)\b(?!\.\d)/.test(rest) ||
    /^(?:(?:[-–—/+&]|und|u\.|bis|oder|og|til|eller|i|do|lub|a|až|nebo)\s*)\d{1,2}\.(?!\d)/.test(
      rest,
    )
  );
}

/** "2. Quartal"; "2. Rate" only in a language that has it; but not "2. Montag, 5. Mai". */
function continuesOrdinal(rest: string, language: Language | undefined): boolean {
  const noun = /^\p{L}+, \d/u.test(rest) ? "" : firstWord(rest);
  return ORDINAL_NOUNS.has(noun) || (ordinalNounsOf(language)?.has(noun) ?? false);
}

function ordinalNounsOf(language: Language | undefined) {
  return language && ORDINAL_NOUNS_OF[language];
}

/** Whether "2. Impfung" may be "the second". The language of a text such as "2. Impfung: Bonn" is unknown. */
export function mayBeOrdinal(number: string, language: Language | undefined): boolean {
  return /^\d\d?\b/.test(number) && (!language || ordinalNounsOf(language) !== undefined);
}

function firstWord(text: string): string {
  return /^[\p{L}\p{M}]+/u.exec(text)?.[0].toLowerCase() ?? "";
}

/** Longer abbreviations that mostly have a further word after them, as in "approx. Euro 900". */
const LONG_ABBREVIATIONS = setOf(
  "arts artt para paras approx ziff např avda blvd sched dept resp bijv corp bros no",
);

/**
 * What may be cut short: a few letters other than "VAT", letters with a full stop between them, and a word
 * that ends before the vowel of "-lich".
 */
const MAY_BE_CUT = /^\p{L}\p{Ll}{0,2}$|\p{L}\.\p{L}|[bcdfgkmnpstvxz]h?l$/u;

/** Titles, which only have a name after them, even one such as "De Luca" or "Le Goff". */
const TITLES = setOf(
  `mr mrs ms messrs dr prof gen sen rev sr sra srta dña sig avv dott geom mme mlle dhr mevr drs hr hrn
  ing adv mec inż mgr judr mudr phdr`,
);

/** Numbers that name a place, such as "§ 4" or "Ziffer 4.2", and so are no amount and no "fourth". */
export const REFERENCES =
  /(?<!\p{L})(?:§|sections?|clauses?|articles?|art\.|paragraphs?|pages?|chapters?|annex(?:es)?|appendix|items?|no\.|ziffern?|ziff\.|nr\.|absatz|abs\.|satz|artikel|anlage|anhang|bijlage|bilag|seite|punkt|pkt\.?|stk\.|ust\.|čl\.|odst\.)\s?\d+(?:\.\d+)*/giu;

export interface Span {
  start: number;
  end: number;
}

/**
 * A full stop, question or exclamation mark with the quotes and brackets that it closes, and the number of
 * a note. The "⁷⁴" of "A⁰.⁷⁴" is none.
 */
const POSSIBLE_END =
  /(?<![.!?…])([.!?…]+)["'”“’»)\]*_]*(?:(?<![⁰¹²³⁴-⁹]\.)[⁰¹²³⁴-⁹]+)?(?:\s+|$)|[。！？]+["'”’」』）)\]*_]*\s*|[\u2029\u0085]\s*/g;

/** How much of a text before a full stop tells an abbreviation. */
const LONGEST_ABBREVIATION = 16;

/** A figure, but not the number of a list's item or clause. */
const FIGURE = /^\d(?!\d?(?:\.\d{1,2})*[.)\]]\s)/;

/** The "4.2" or "a" in front of a clause, without its full stop. */
const ITEM_NUMBER = /(?:^|[.:;]\s)["“„«(*_]*(?:\d{1,3}(?:\.\d{1,3})+|[a-z])[*_]*$/;

/**
 * The sentences of a text, which cover it without gaps. An unsure end, such as that of "Acme Ltd."
 * before a name, ends one only with `endIfUnsure`.
 */
export function sentenceSpans(text: string, { endIfUnsure = false } = {}): Span[] {
  const language = languageOf(text);
  const spans: Span[] = [];
  let start = 0;
  for (const match of text.matchAll(POSSIBLE_END)) {
    const end = match.index + match[0].length;
    const [whole, mark = ""] = match;
    const isSure = end === text.length || /[\u2029\u0085]/.test(whole);
    const stop = { start, stop: match.index, next: end };
    if (!isSure && mark.startsWith("....")) continue;
    if (!isSure && mark === "." && goesOn(text, stop, language, endIfUnsure)) continue;
    if (!isSure && mark === "…" && /\p{Ll}/u.test(text[end]!)) continue;
    spans.push({ start, end });
    start = end;
  }
  if (start < text.length) spans.push({ start, end: text.length });
  return spans;
}

/** A short word, which may be an abbreviation that is not known here. */
const AFTER_SHORT_WORD = /(?<!\p{L})\p{L}{1,5}\.[*_]* *$/u;

/**
 * Whether a sentence may have begun before a place where `sentenceSpans` cuts, as in "On 5 May Cllr.
 * Miller pays". No list has every abbreviation, but a small word opens a sentence.
 */
export function mayBeginEarlier(text: string, start: number): boolean {
  const before = text.slice(Math.max(0, start - LONGEST_ABBREVIATION), start);
  return (
    AFTER_SHORT_WORD.test(before) && !languagesOf.has(firstWord(text.slice(start, start + OPENING)))
  );
}

/** The places of a full stop, of the sentence's start before it and of the next word after it. */
interface Stop {
  start: number;
  stop: number;
  next: number;
}

/** Whether a sentence goes on after a full stop. */
function goesOn(
  text: string,
  { start, stop, next }: Stop,
  language: Language | undefined,
  endIfUnsure: boolean,
): boolean {
  const rest = text.slice(next, next + OPENING).replace(/^["'“„«(*_[|\s]+/, "");
  if (/^\p{Ll}/u.test(rest)) return true;
  const before = text.slice(Math.max(0, stop - LONGEST_ABBREVIATION), stop).replace(/[*_]+$/, "");
  // Dots lead from an entry to its figure: "Rent . . . 900".
  if (/^\./.test(rest) || /\.\s$/.test(before)) return true;
  if (ITEM_NUMBER.test(text.slice(Math.max(start, stop - LONGEST_ABBREVIATION), stop))) return true;
  const [word = ""] = /(?:\p{L}[\p{L}\p{M}.]*|(?<![^\s(*_"“„«])\d{1,3})$/u.exec(before) ?? [];
  const opensSentence =
    endIfUnsure ||
    (languagesOf.has(firstWord(rest)) && !/^\p{L}(?:\p{L}*[.\d]|['’\p{Lu}])/u.test(rest));
  if (/^\d/.test(word)) {
    const reference = before.match(REFERENCES)?.at(-1);
    if (reference && before.endsWith(reference)) return /^\d/.test(rest);
    const isNumber = /^["“„«(*_]*\d+[*_]*$/.test(text.slice(start, stop));
    const isFigure = /^\d/.test(rest) || continuesDate(rest) || continuesOrdinal(rest, language);
    return isNumber || isFigure || (mayBeOrdinal(word, language) && !opensSentence);
  }
  const plain = word.toLowerCase();
  if (TITLES.has(plain) || /^MM?$/.test(word)) return true;
  if (FIGURE.test(rest) || UNITS.test(rest)) return true;
  if (opensSentence) return false;
  if (LONG_ABBREVIATIONS.has(plain) || /^(?:\p{L}\.)*\p{L}$/u.test(word)) return true;
  if (/^\d/.test(rest) && !opensWithFigure(rest)) return false;
  const isFirstWord = /^\P{L}*\p{L}+$/u.test(text.slice(Math.max(start, stop - OPENING), stop));
  if (isFirstWord) return !TITLES.has(firstWord(rest));
  return MAY_BE_CUT.test(word) && !languagesOf.has(plain) && !MONTHS.has(plain);
}

/**
 * A text without the marker of a list item, heading or quote that it opens with. A doubtful one stays, as
 * in "2. Impfung am 5. Mai", which no small word follows.
 */
export function withoutListMarker(text: string): string {
  const [marker, number] = /^\s*(?:[-+*•]|(\d{1,9})\.|\d{1,9}\)|#{1,6}|>)\s+/.exec(text) ?? [];
  if (!marker || opensWithFigure(text)) return text;
  const rest = text.slice(marker.length);
  const isDoubtful = number && !languagesOf.has(firstWord(rest));
  return isDoubtful && mayBeOrdinal(number, languageOf(text)) ? text : rest;
}

/**
 * The source of a pattern for the character before an asterisk that is text, as in "5*x + 3*y" and
 * "Mieter*innen und Vermieter*innen". That of "Ver*mieter*" begins emphasis.
 */
export const BEFORE_TYPED_ASTERISK = String.raw`[\p{sc=Latin}\d](?=\*[\p{L}\d])(?!\*\p{L}+\*(?!\p{L}))`;
