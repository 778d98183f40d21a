/*
 * Generates sentences in nine languages from templates and checks that quoting, claim extraction,
 * judging, Word insertion and word-level diffing neither alter them nor take one for another. The
 * templates are filled while the module loads, so the tests share the same EXAMPLES and SENTENCES.
 * Each example pairs a sentence with twins that differ from it in one respect, such as a value, a
 * sign or a dropped condition. One seeded generator supplies the draws, so an added or moved call
 * to `random` changes the examples made after it.
 */
import { parseBlocks, parseEditLine } from "@kyr/authoring/edit-lines.ts";
import { opened, textsOf } from "@kyr/authoring/testing/opened.ts";
import { wordHunks } from "@kyr/authoring/word-hunks.ts";
import { listItem, NUMBERING } from "@kyr/inkwright-engine/testing/docx-fixture.ts";
import { judge } from "@kyr/local-services/judge/judge.ts";
import { passagesIn } from "@kyr/local-services/quoting/passages.ts";
import { sentencesOf } from "@kyr/local-services/text/words.ts";
import { describe, expect, test } from "vitest";
import { claimAt } from "./citation-claims.ts";

/**
 * Sentences as contracts, letters and minutes have them. {d} is a day, {a} an amount, {p} a percentage,
 * {n} a small number, {c} a clause's number, {x} and {y} the parties. What stands between bars is a
 * condition.
 */
const TEMPLATES = {
  en: `|Unless {y} objects in writing, |{x} may raise the rent by {p} from {d}.
    {x} pays {y} {a} on {d}.
    The lease between {x} and {y} ends on {d}| unless it is renewed in writing|.
    {x} may terminate the contract with {n} months' notice| in the event of a breach|.
    Delivery to {x} takes {n} - {n}0 days from {d}.
    Under clause {c}, interest of {p} is due to {y} after {n} days.
    {d} is the last day on which {x} may withdraw| for good reason|.
    The result of {x} for the year was {a}, {p} less than planned.
    {x} may buy the shares for {a} until 11:59 p.m. EST on {d}.`,
  de: `|Sofern {y} nicht widerspricht, |darf {x} die Miete zum {d} um {p} erhöhen.
    {d} ist der letzte Tag, an dem {x} kündigen kann.
    {x} zahlt an {y} am {d} einen Betrag von {a} zzgl. {p} Zinsen.
    Der Vertrag endet am {d} mit der Übergabe an {y}|, sofern {x} zustimmt|.
    Die Kaution beträgt gem. Ziff. {c} ca. {a} und ist bis zum {d} fällig.
    {x} haftet {y} für Schäden bis {a}| bei grober Fahrlässigkeit|.
    {n}. Rate: {x} überweist {a} bis zum {d}.
    {n}. Impfung: {d}, Praxis {x}.
    Fällig {n}. Tranche: {a}, {x}.
    |Voraussichtl. |Übergabe der Wohnung an {y} ist am {d}.
    {x} zahlt {a} einschl. Heizung am {d}.`,
  fr: `|Sous réserve de l'accord de {y}, |{x} peut céder le bail avant le {d}.
    {x} verse à {y} la somme de {a} le {d}.
    Le bail prend fin le {d}|, sauf accord écrit de {y}|.
    Selon l'art. {c}, des intérêts de {p} sont dus à {x} après {n} jours.
    {x} peut résilier le contrat avec un préavis de {n} mois| en cas de faute grave|.`,
  es: `|Si {y} no se opone, |{x} podrá prorrogar el contrato hasta el {d}.
    {x} paga a {y} la cantidad de {a} el {d}.
    El contrato termina el {d}|, salvo acuerdo escrito de {y}|.
    Según la cláusula {c}, {x} debe intereses del {p} después de {n} días.
    {x} puede subarrendar el piso por {n} meses| con el permiso de {y}|.`,
  it: `|Salvo opposizione di {y}, |{x} può cedere il contratto entro il {d}.
    {x} paga a {y} la somma di {a} il {d}.
    Il contratto termina il {d}|, salvo diverso accordo con {y}|.
    Ai sensi dell'art. {c}, {x} deve interessi del {p} dopo {n} giorni.
    {x} può recedere con un preavviso di {n} mesi| in caso di giusta causa|.`,
  nl: `|Tenzij {y} bezwaar maakt, |mag {x} de huur op {d} met {p} verhogen.
    {x} betaalt aan {y} een bedrag van {a} op {d}.
    De huurovereenkomst eindigt op {d}|, tenzij {y} schriftelijk instemt|.
    Volgens art. {c} is {x} na {n} dagen een rente van {p} verschuldigd.
    {x} mag de woning {n} maanden onderverhuren| met toestemming van {y}|.`,
  da: `|Medmindre {y} gør indsigelse, |kan {x} hæve lejen med {p} den {d}.
    {d} er den sidste dag, hvor {x} kan opsige aftalen.
    {x} betaler {a} til {y} den {d}.
    Lejemålet ophører den {d}|, medmindre {y} skriftligt accepterer andet|.
    Efter pkt. {c} betaler {x} en rente på {p} efter {n} dage.
    {n}. rate på {a} forfalder den {d}.
    {n}. Dosis fik {x} den {d}.`,
  pl: `|Jeżeli {y} nie wniesie sprzeciwu, |{x} może podnieść czynsz o {p}.
    {x} płaci {y} kwotę {a} w dniu {d}.
    Umowa wygasa w dniu {d}|, o ile {y} wyrazi zgodę na piśmie|.
    Zgodnie z art. {c} {x} płaci odsetki w wysokości {p} po {n} dniach.
    {d} jest ostatnim dniem, w którym {x} może odstąpić od umowy| z ważnych powodów|.`,
  cs: `|Pokud {y} nevznese námitky, |může {x} zvýšit nájem o {p}.
    {d} je poslední den, kdy může {x} odstoupit od smlouvy.
    {x} zaplatí {y} částku {a} dne {d}.
    Smlouva končí dne {d}|, pokud {y} písemně souhlasí|.
    Podle čl. {c} platí {x} úrok {p} po {n} dnech.
    {n}. splátka ve výši {a} je splatná dne {d}.
    {x} zaplatí {a} vč. DPH dne {d}.`,
};

type Language = keyof typeof TEMPLATES;

let seed = 50;
/**
 * Repeats the same sequence in each run. The seed first becomes 50 × 48,271 = 2,413,550, so the
 * first draw, random(4) for a year, returns 2 and gives 2028. The product stays below 2^53 and is
 * therefore exact. A seed of 0 would stay 0.
 */
function random(below: number): number {
  seed = (seed * 48_271) % 2_147_483_647;
  return seed % below;
}
/**
 * The list must not be empty, since the assertion hides an undefined item.
 */
const oneOf = <Item>(items: readonly Item[]) => items[random(items.length)]!;

const PARTIES = ["Keller", "Brandt", "Acme Ltd.", "Dr. De Luca", "Mr. O’Brien", "Rossi & Co. KG"];
const CURRENCIES = ["€", "CHF", "EUR", "$", "zł", "Kč", "kr."];

function valueFor(slot: string, language: Language): string {
  const locale = language === "en" ? "en-GB" : language;
  // Spanish and Polish leave four-digit numbers ungrouped by default, hence "always". `digits` is
  // only a minimum: 12.5 keeps its fraction even with 0.
  const number = (value: number, digits = 0) =>
    value.toLocaleString(locale, { minimumFractionDigits: digits, useGrouping: "always" });
  if (slot === "d") {
    // Days stop at 28, so that the date exists in every month.
    const day = Date.UTC(2026 + random(4), random(12), 1 + random(28));
    const month = oneOf(["long", "short", "2-digit"] as const);
    return new Date(day).toLocaleDateString(locale, { day: "numeric", month, year: "numeric" });
  }
  if (slot === "a") {
    // The last draw asks for 0 or 2 decimals, so in English 15.5 is written as "15.5" or "15.50".
    const amount = number(oneOf([900, 1250, 12_500, 1_750_000, 12.5]) + random(90), random(2) * 2);
    const sign = oneOf(["", "", "", "-", "–"]);
    const currency = oneOf(CURRENCIES);
    // The sign comes first in both orders: "-€ 945" in English, "-945 €" in German.
    return ["en", "da"].includes(language)
      ? `${sign}${currency} ${amount}`
      : `${sign}${amount} ${currency}`;
  }
  if (slot === "p") return `${number(1 + random(200) / 10, 1)}${language === "en" ? "" : " "}%`;
  if (slot === "c") return `${1 + random(20)}.${1 + random(20)}`;
  // {n} runs from 2 to 29, so the plural nouns in the templates fit it.
  return slot === "n" ? String(2 + random(28)) : oneOf(PARTIES);
}

type Values = Record<string, string>;

/**
 * Fills a template and keeps or drops its condition. The bar pattern is greedy and replaces once,
 * so a template can have only one condition. Values go in through a function, because a "$" in a
 * plain replacement string could be read as a pattern. A party ending in "Ltd." before the full
 * stop would leave two dots, which become one.
 */
function written(template: string, values: Values, hasCondition = true): string {
  return template
    .replace(/\|(.*)\|/, hasCondition ? "$1" : "")
    .replace(/\{(\w)\}/g, (_, slot) => values[slot]!)
    .replace("..", ".");
}

/** A sentence and its twins, each of which says something else. */
function example(language: Language, template: string) {
  const values: Values = {};
  // Every slot gets a value, even one that the template lacks, because the twins below need an
  // amount and both parties.
  for (const slot of "danpcxy") values[slot] = valueFor(slot, language);
  // With equal parties, swapping them would change nothing.
  while (values.y === values.x) values.y = valueFor("y", language);
  // A slot used twice counts once, and its twin changes both places: "3 - 30 days" may become "5 -
  // 50 days".
  const slots = [...new Set(Array.from(template.matchAll(/\{(\w)\}/g), ([, slot]) => slot!))];
  const twins = slots.map((slot) => {
    let other = valueFor(slot, language);
    while (other === values[slot]) other = valueFor(slot, language);
    return { ...values, [slot]: other };
  });
  const amount = values.a!;
  // Flips the sign: "-€ 945" loses its minus, and "€ 945" gains one.
  twins.push({ ...values, a: /^[-–]/.test(amount) ? amount.slice(1) : `-${amount}` });
  // The pound is not among CURRENCIES, so this twin always has another currency.
  twins.push({ ...values, a: amount.replace(/\p{Sc}|[A-Z]{3}|zł|Kč|kr\./u, "£") });
  twins.push({ ...values, x: values.y!, y: values.x! });
  const sentence = written(template, values);
  // A twin may change a slot or condition that the template doesn't have. It then equals the
  // sentence and is filtered out below.
  const falsified = [
    ...twins.map((twin) => written(template, twin)),
    written(template, values, false),
  ];
  return { sentence, twins: new Set(falsified.filter((twin) => twin !== sentence)) };
}

/**
 * The 59 templates give 2,950 sentences. The test of their number needs at least 34 variants of
 * each.
 */
const VARIANTS = 50;

/**
 * The variants of one template lie next to each other, which the sampling and the rewording test
 * rely on.
 */
const EXAMPLES = Object.entries(TEMPLATES).flatMap(([language, templates]) =>
  templates
    .split("\n")
    .flatMap((template) =>
      Array.from({ length: VARIANTS }, () => example(language as Language, template.trim())),
    ),
);
const SENTENCES = EXAMPLES.map(({ sentence }) => sentence);

test("there are two thousand sentences", () => {
  expect(SENTENCES.length).toBeGreaterThanOrEqual(2000);
});

/** What an answer claims that writes this sentence before a citation. */
function claimOf(sentence: string): string | undefined {
  // The sentence's full stop moves behind the citation. The text before and after it must stay out
  // of the claim.
  const answer = `As agreed: yes.\n\n${sentence.replace(/\.$/, "")} [1](a.docx#block=1). More follows.`;
  return claimAt(answer, answer.indexOf("[1]"));
}

function isSupported(claim: string | undefined, passage: string): boolean {
  // A missing claim is judged as an empty one, and a score of 0.7 already counts as support.
  const question = { instructions: "The passage supports the claim." };
  return judge({ claim: claim ?? "", passage }, { supported: question }).supported!.noul >= 0.7;
}

describe("dates, amounts and conditions", () => {
  test("are quoted as they stand", () => {
    for (const file of ["a.docx", "a.md"]) {
      // Each sentence is a line of its own after a place and a tab, so a passage that was split,
      // merged or trimmed breaks the equality.
      const shown = SENTENCES.map((sentence) => `${file}#block=1\t${sentence}`).join("\n");
      expect(passagesIn(shown).map(({ text }) => text)).toEqual(SENTENCES);
    }
    // Dots in abbreviations, ordinals and names must not end a sentence.
    expect(SENTENCES.map(sentencesOf)).toEqual(SENTENCES.map((sentence) => [sentence]));
  });

  test("are claimed whole, and supported by their own place", () => {
    // Number formatting puts no-break spaces into some languages' amounts, while a claim has plain
    // ones.
    expect(SENTENCES.map(claimOf)).toEqual(SENTENCES.map((one) => one.replace(/\s/g, " ")));
    // The clause number in front is in the passage only, and must not cost the claim its support.
    const passageOf = (sentence: string) => `4.2 ${sentence}`;
    expect(SENTENCES.filter((one) => !isSupported(one, passageOf(one)))).toEqual([]);
  });

  test("are not supported by a place that says something else", () => {
    // Here the twin is the claim and the original sentence is the passage. A failure lists the
    // pairs that were wrongly accepted.
    const wrong = EXAMPLES.flatMap(({ sentence, twins }) =>
      [...twins]
        .filter((twin) => isSupported(claimOf(twin), sentence))
        .map((twin) => [twin, sentence]),
    );
    expect(wrong).toEqual([]);
  });

  test("are written into Word documents as they stand", async () => {
    // A sentence that starts with a number and a dot may be parsed as a list item, so its marker
    // is put back before its runs.
    const texts = parseBlocks(SENTENCES.join("\n")).map(({ list, runs }) =>
      [list && "marker" in list && list.marker, ...runs.map(({ text }) => text)].join(""),
    );
    expect(texts).toEqual(SENTENCES);
    // Takes the first three variants of each template, 177 sentences, rather than all of them.
    const some = SENTENCES.filter((_, index) => index % VARIANTS < 3);
    const document = await opened(listItem("First"), { numbering: NUMBERING });
    await document.insertBlocks(some.join("\n"), { at: "end" });
    expect(await textsOf(document)).toEqual(["First", ...some]);
  });

  test("come out of a rewording as they were given", () => {
    for (const [index, sentence] of SENTENCES.entries()) {
      // The neighbour is mostly another variant of the same template, and at a boundary a
      // different sentence altogether. For index 0, at(-1) takes the last one.
      const old = SENTENCES.at(index - 1)!;
      let [text, end] = ["", 0];
      // Rebuilds the new sentence from the old one. Each prefix is measured from the start of
      // `old`, so hunks must come in order. If "b" in "a b c" becomes "x", the loop adds "a " and
      // "x", sets `end` to 3, and the tail " c" follows.
      for (const hunk of wordHunks(old, parseEditLine(sentence).runs)) {
        text += old.slice(end, hunk.prefix.length) + hunk.segments.map((one) => one.text).join("");
        end = hunk.prefix.length + hunk.old.length;
      }
      expect(text + old.slice(end)).toBe(sentence);
    }
  });
});
