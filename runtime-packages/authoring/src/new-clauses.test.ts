/*
 * Checks that paragraphs inserted into a Word document, or removed from it, leave the numbers,
 * look and spacing that their neighbours suggest. Small contracts are built as markup strings,
 * opened as documents and changed through `insertBlocks` or `removeBlocks` at the id that `idOf`
 * finds for some words. `paragraphsOf` then reduces a document to a text and a string of
 * properties for each paragraph, and most expectations compare these with literals or with the
 * state before the change. Two tables share `expectLikeNeighbours`, which runs a case once
 * outright and once as an accepted proposal. A document is opened anew for each case, so the
 * shared bodies carry no change from one case to the next.
 */
import {
  ann,
  attributed,
  deleted,
  type FixtureParts,
  field,
  inserted,
  listItem,
  NUMBERING,
  paragraph,
  partsOf,
  run,
} from "@kyr/inkwright-engine/testing/docx-fixture.ts";
import { expect, test } from "vitest";
import { idOf, opened, textsOf } from "./testing/opened.ts";

/** A list with these number formats and labels, one for each level. */
function numbering(...levels: [format: string, label: string][]): string {
  // The position in the argument list is the level, counted from zero. The indent grows with it:
  // level 0 gets a left indent of 600 and level 1 one of 1200, with 600 of hanging each time. Each
  // level starts at 1.
  const definitions = levels.map(
    ([format, label], at) =>
      `<w:lvl w:ilvl="${at}"><w:start w:val="1"/><w:numFmt w:val="${format}"/><w:lvlText w:val="${label}"/><w:pPr><w:ind w:left="${600 * (at + 1)}" w:hanging="600"/></w:pPr></w:lvl>`,
  );
  // Both the definition and the list that uses it have the id 1, which is what `item` refers to.
  // Two results of this function would therefore clash in one document; further lists come from
  // `numberingOf`.
  return `<w:abstractNum w:abstractNumId="1">${definitions.join("")}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="1"/></w:num>`;
}

/** The same as the list with another id. */
function numberingOf(id: string, ...levels: [format: string, label: string][]): string {
  // Matches the id of the definition, the id of the list and the list's reference to its
  // definition, which have to change together. The level's `<w:start w:val="1"/>` isn't matched,
  // so a list with the id 2 still counts from 1.
  const ids = /(abstractNumId|w:numId|abstractNumId w:val)="1"/g;
  // `$1` puts the matched attribute name back, so `w:numId="1"` becomes `w:numId="2"` for the id
  // "2".
  return numbering(...levels).replace(ids, `$1="${id}"`);
}

/**
 * The level counts from 1 as headings do, but the markup counts outline levels from 0, so level 1
 * is written as 0. The id also serves as the style's name, which is how a test below gets a style
 * that is called "Heading 2". A `w:numPr` in `properties` ties the style to a list, so its
 * paragraphs are numbered without any list markup of their own.
 */
const style = (id: string, level: number, properties = "") =>
  `<w:style w:type="paragraph" w:styleId="${id}"><w:name w:val="${id}"/><w:pPr>${properties}<w:outlineLvl w:val="${level - 1}"/></w:pPr></w:style>`;
const styled = (id: string) => `<w:pStyle w:val="${id}"/>`;
/**
 * An item of the list with the id 1. The level counts from 0, so `item("Hours", 1)` lies one level
 * below `item("Work")`.
 */
const item = (text: string | string[], level = 0) => listItem(text, 1, level);
/**
 * The hanging part is as wide as the indent, so the first line begins at the margin and the text
 * after a typed number and a tab lines up with the lines below.
 */
const INDENT = '<w:ind w:left="700" w:hanging="700"/>';
const ARIAL = '<w:rFonts w:ascii="Arial"/>';
/**
 * Here the paragraph itself has the outline level, without a style, so it is a heading by its own
 * properties.
 */
const HEADING = '<w:keepNext/><w:spacing w:before="240"/><w:outlineLvl w:val="0"/>';

/**
 * The same spacing without the outline level: such a paragraph looks like a heading, but its
 * markup doesn't say that it is one.
 */
const HEADING_LOOK = '<w:keepNext/><w:spacing w:before="240"/>';

/** As some programs write it, each list below a heading has a definition of its own. */
const LISTS_BELOW_HEADINGS = [
  numbering(["decimal", "%1."]),
  ...["2", "3"].map((id) => numberingOf(id, ["decimal", "%1)"], ["lowerLetter", "(%2)"])),
].join("");

/**
 * One entry for each way of numbering or laying out a contract: the paragraphs, then the other
 * parts that the document needs. `satisfies` checks the entries and still keeps their names, so
 * the tables below can only name contracts that exist. The tests find paragraphs by words that
 * they contain, and the first match counts: "ARTICLE I" is also in "ARTICLE II", but finds the
 * right one because that stands higher up. Keep this in mind when adding or reordering paragraphs.
 */
const CONTRACTS = {
  decimal: [
    [item("Work"), item("Hours", 1), item("Rest", 1), item("Pay"), item("Amount", 1)],
    { numbering: NUMBERING },
  ],
  points: [
    [item("Terms"), item("Client", 1), item("his heirs", 2), item("his firm", 2), item("Law")],
    { numbering: numbering(["decimal", "%1."], ["lowerLetter", "(%2)"], ["lowerRoman", "(%3)"]) },
  ],
  articles: [
    [
      paragraph([run("Scope", "<w:b/>")], styled("Art")),
      paragraph("It is wide."),
      paragraph([run("Fees", "<w:b/>")], styled("Art")),
    ],
    {
      numbering: numbering(["upperRoman", "Article %1"]),
      styles: style("Art", 1, '<w:numPr><w:numId w:val="1"/></w:numPr>'),
    },
  ],
  typed: [
    [
      paragraph([run("8.\tLaw", "<w:b/><w:u/>")], HEADING),
      paragraph([run("8.1\tEngland", ARIAL)], INDENT),
      paragraph("(a)\tand Wales", '<w:ind w:left="1400"/>'),
      paragraph([run("8.2\tCourts", ARIAL)], INDENT),
    ],
    {},
  ],
  sections: [
    [
      paragraph("§ 1 Object", HEADING),
      paragraph("1. A flat", INDENT),
      paragraph("§ 2 Rent", HEADING),
      paragraph("1. It is paid", INDENT),
      paragraph("(1) monthly", '<w:ind w:left="1400"/>'),
      paragraph("(2) in cash", '<w:ind w:left="1400"/>'),
    ],
    {},
  ],
  headings: [
    [paragraph("Rent", styled("H1")), paragraph("It is low."), paragraph("Law", styled("H1"))],
    {
      numbering: numbering(["decimal", "%1."], ["lowerLetter", "(%2)"]),
      styles: style("H1", 1, '<w:numPr><w:numId w:val="1"/></w:numPr>'),
    },
  ],
  clausesWithHeadingStyles: [
    [
      paragraph("Scope", styled("H1")),
      paragraph("He may in particular:", styled("H2")),
      item("sign;", 2),
      paragraph("Law", styled("H1")),
    ],
    {
      numbering: numbering(["decimal", "%1."], ["decimal", "%1.%2"], ["lowerLetter", "(%3)"]),
      styles: [
        style("H1", 1, '<w:numPr><w:numId w:val="1"/></w:numPr>'),
        style("H2", 2, '<w:numPr><w:ilvl w:val="1"/><w:numId w:val="1"/></w:numPr>'),
      ].join(""),
    },
  ],
  articlesWithDash: [
    [item("Objet"), item("Le bail", 1), item("Loyer")],
    { numbering: numbering(["decimal", "Article %1 –"], ["decimal", "%1.%2."]) },
  ],
  listsBelowSections: [
    [
      paragraph("§ 1", HEADING),
      item("Lokal"),
      paragraph("§ 2", HEADING),
      listItem("Czynsz", 2, 0),
      listItem("Termin", 2, 0),
    ],
    {
      numbering: `${numbering(["decimal", "%1."], ["decimal", "%2)"])}<w:num w:numId="2"><w:abstractNumId w:val="1"/><w:lvlOverride w:ilvl="0"><w:startOverride w:val="1"/></w:lvlOverride></w:num>`,
    },
  ],
  headingsOfTwoLevels: [
    [paragraph("Scope", styled("Art")), paragraph("Work", styled("Sec")), paragraph("It is hard.")],
    {
      numbering: numbering(["decimal", "Article %1"], ["decimal", "Section %1.%2"]),
      styles:
        style("Art", 1, '<w:numPr><w:numId w:val="1"/></w:numPr>') +
        style("Sec", 2, '<w:numPr><w:ilvl w:val="1"/><w:numId w:val="1"/></w:numPr>'),
    },
  ],
  listsBelowHeadings: [
    [
      paragraph("Duties", styled("Art")),
      listItem("sweep", 2),
      listItem("stairs", 2, 1),
      listItem("mop", 2),
      listItem("dust", 2),
      paragraph("Rights", styled("Art")),
      listItem("rest", 3),
      listItem("eat", 3),
      paragraph("Signed"),
    ],
    {
      numbering: LISTS_BELOW_HEADINGS,
      styles: style("Art", 1, '<w:numPr><w:numId w:val="1"/></w:numPr>'),
    },
  ],
  listsBelowTypedHeadings: [
    [
      paragraph("1. Rent", styled("Art")),
      item("It is low."),
      item("It is due monthly."),
      paragraph("2. Law", styled("Art")),
      paragraph("That of Kent holds."),
    ],
    { numbering: numbering(["decimal", "%1."], ["decimal", "%2."]), styles: style("Art", 1) },
  ],
  listsBelowBoldTitles: [
    [paragraph([run("1. Rent", "<w:b/>")]), item("It is low."), item("It is due monthly.")].concat([
      paragraph([run("2. Law", "<w:b/>")]),
      paragraph("That of Kent holds."),
    ]),
    { numbering: numbering(["decimal", "%1."], ["decimal", "%2."]) },
  ],
  listBelowLastBoldTitle: [
    [
      paragraph([run("1. Rent", "<w:b/>")]),
      paragraph("It is low."),
      paragraph([run("2. Pets", "<w:b/>")]),
      item("cats"),
      item("dogs"),
    ],
    { numbering: numbering(["decimal", "%1."]) },
  ],
  typedListBelowHeadings: [
    [
      paragraph("1. Rent", styled("Art")),
      paragraph("2. Pets", styled("Art")),
      paragraph("1. cats", INDENT),
      paragraph("2. dogs", INDENT),
      paragraph("3. Law", styled("Art")),
    ],
    { styles: style("Art", 1) },
  ],
  requirements: [[paragraph("REQ-1\tThe pump starts.", INDENT), paragraph("3. Valves")], {}],
  annexes: [
    [
      paragraph("Terms"),
      paragraph([run("Annex A", "<w:b/>")], HEADING_LOOK),
      paragraph("A.1\tOak chairs", INDENT),
      paragraph("Signed"),
    ],
    {},
  ],
  will: [
    [item("I leave Ann my house."), item("I leave Bob my boat.")],
    { numbering: numbering(["upperRoman", "%1."]) },
  ],
  pointsNumberedLikeClauses: [
    [
      item("Work"),
      item("It is hard.", 1),
      item("It is long.", 1),
      item("Pay"),
      item("It is low.", 1),
      item("It is late.", 1),
      item("Law"),
    ],
    { numbering: numbering(["decimal", "%1."], ["decimal", "%2."]) },
  ],
  pointsOfOneClause: [
    [
      paragraph("(1) Rent", INDENT),
      paragraph("1. cold", '<w:ind w:left="1400"/>'),
      paragraph("2. warm", '<w:ind w:left="1400"/>'),
      paragraph("(2) Term", INDENT),
    ],
    {},
  ],
  withoutSpaces: [
    [paragraph("1.Scope", INDENT), paragraph("1.1.Work", '<w:ind w:left="1400"/>')],
    {},
  ],
  renumbered: [
    [
      paragraph("1. Scope", INDENT),
      paragraph([deleted("2", ann(1)), inserted("3", ann(2)), ". Law"], INDENT),
    ],
    {},
  ],
  restarted: [
    [paragraph("Duties"), item("sweep"), paragraph("Rights")],
    { numbering: numbering(["lowerLetter", "%1)"]) },
  ],
  paddedNumbers: [
    [
      paragraph("ARTICLE I", HEADING),
      paragraph("Section 1.01 Terms", INDENT),
      paragraph("ARTICLE II", HEADING),
      paragraph("Section 2.01 Price", INDENT),
      paragraph("(a) Cash", '<w:ind w:left="1400"/>'),
    ],
    {},
  ],
  titlesOfTwoLines: [
    [
      paragraph([run("ARTICLE I", "<w:b/>")], '<w:jc w:val="center"/>'),
      paragraph([run("SALE", "<w:b/>")], '<w:spacing w:after="240"/>'),
      paragraph("The buyer pays the price."),
    ],
    {},
  ],
  schedules: [
    [
      paragraph([run("SCHEDULE 1", "<w:b/>")], '<w:jc w:val="center"/>'),
      paragraph("The Company", '<w:spacing w:after="240"/>'),
      paragraph("The company is called Low Ltd."),
    ],
    {},
  ],
  capitals: [
    [
      paragraph("LETTER"),
      paragraph("OUR FEES", "<w:keepNext/>"),
      paragraph("They are low."),
      paragraph("ANN BERG"),
    ],
    {},
  ],
  sentencesAsTitles: [
    [
      paragraph([run("Section 1. Pay.", "<w:b/>")], HEADING_LOOK),
      paragraph("The salary is paid monthly.", '<w:jc w:val="both"/>'),
      paragraph("Signed by both of them in Leeds."),
    ],
    {},
  ],
  sectionsWithZero: [
    [
      paragraph([run("1.0\tSCOPE", "<w:b/>")], HEADING_LOOK),
      paragraph("1.1\tPumps", INDENT),
      paragraph("Approved"),
    ],
    {},
  ],
  numbersWithoutSigns: [
    [paragraph([run("1\tWork", "<w:b/>")], HEADING_LOOK), paragraph("1.1\tHours", INDENT)],
    {},
  ],
  boldNumbers: [[paragraph([run("1.1", "<w:b/>"), "\tThe client pays."])], {}],
  boldClauses: [
    [paragraph([run("1.\tLaw", "<w:b/>")], INDENT), paragraph("1.1\tEngland", INDENT)],
    {},
  ],
  titles: [
    [
      paragraph([run("LEASE", '<w:b/><w:sz w:val="40"/>')], '<w:jc w:val="center"/>'),
      paragraph("Made in May"),
      paragraph([run("Duties", "<w:b/>")], '<w:spacing w:before="240"/>'),
      paragraph("The tenant sweeps the stairs."),
      paragraph("Signed in Leeds"),
    ],
    {},
  ],
  letter: [
    [
      paragraph("Ann Berg"),
      `<w:p><w:hyperlink w:anchor="a">${run("ann@berg.example", '<w:u w:val="single"/>')}</w:hyperlink></w:p>`,
      paragraph("3 May 2026", '<w:jc w:val="right"/>'),
      paragraph("6. Mai 2026", '<w:jc w:val="right"/>'),
      paragraph("Here is the lease."),
    ],
    {},
  ],
  address: [
    [
      paragraph("Bob Rossi", INDENT),
      paragraph("Leeds", INDENT),
      paragraph("Here is the lease.", '<w:ind w:firstLine="300"/>'),
    ],
    {},
  ],
  priceList: [
    [
      paragraph("Drinks", HEADING),
      paragraph("Cappuccino\t3.40", INDENT),
      paragraph("Tea\t2.80", INDENT),
      paragraph("All prices include VAT."),
    ],
    {},
  ],
  textAboveList: [
    [paragraph("The scope is wide.", '<w:spacing w:after="240"/>'), item("The rent is low.")],
    { numbering: NUMBERING },
  ],
  romanSections: [
    [paragraph("Article II\tLaw", HEADING), paragraph("Section II.1\tEngland has courts.", INDENT)],
    {},
  ],
  numberedSections: [
    [
      item("Rent"),
      item("It is low.", 1),
      item("in winter;", 2),
      item("Law"),
      item("It is old.", 1),
    ],
    { numbering: numbering(["decimal", "§ %1"], ["decimal", "(%2)"], ["lowerLetter", "%3)"]) },
  ],
  textBelowInnerHeadings: [
    [
      paragraph("Scope", styled("Art")),
      paragraph("Work", styled("Sec")),
      paragraph("It is hard.", '<w:jc w:val="both"/>'),
      paragraph("They have signed it.", '<w:spacing w:before="900"/>'),
    ],
    { styles: style("Art", 1) + style("Sec", 2) },
  ],
  positions: [
    [
      ["01.02.0010\tWalls", "\t386\tm²\t112.60"],
      ["01.02.0020\tDoors", "\t2\tpcs\t900.00"],
    ].flatMap(([position, amounts]) => [
      paragraph([run(position!, "<w:b/>")], HEADING_LOOK),
      paragraph("They are painted white.", INDENT),
      paragraph(amounts!, '<w:tabs><w:tab w:val="right" w:pos="4000"/></w:tabs>'),
    ]),
    {},
  ],
  contents: [
    [
      ...["Scope\t1", "Fees\t2"].map((line) =>
        paragraph(line, '<w:tabs><w:tab w:val="right" w:leader="dot" w:pos="9000"/></w:tabs>'),
      ),
      paragraph("It is signed here."),
    ],
    {},
  ],
  dashes: [[paragraph("Tools"), paragraph("–\tbroom", INDENT), paragraph("End")], {}],
  bullets: [
    [paragraph("Tools"), listItem("broom", 2), paragraph("End"), paragraph("Date")],
    { numbering: NUMBERING },
  ],
} satisfies Record<string, [string[], FixtureParts]>;

/** The number, the text and the properties of each paragraph, without those of tracked changes. */
async function paragraphsOf(document: Awaited<ReturnType<typeof opened>>) {
  // Automatic numbers aren't in the text of the markup, so they are read from the document model.
  // Blocks other than paragraphs give null rather than being left out, which keeps the positions
  // in step with the blocks.
  const numbers = await document.read((draft) =>
    draft
      .body()
      .content()
      .blocklevels()
      .map((block) => (block.type === "paragraph" ? block.listNumber() : null)),
  );
  // The look is taken from the exported file, so the tests compare what is really written and not
  // only what the model holds.
  const markup = partsOf(await document.export("docx"))["word/document.xml"]!;
  // The n-th match is paired with the n-th number from above. This holds because the bodies here
  // consist of paragraphs that follow one another. The pattern asks for the bare `<w:p>` tag, so
  // `<w:pPr>` doesn't begin a match, and the `s` flag lets a paragraph span several lines.
  return Array.from(markup.matchAll(/<w:p>.*?<\/w:p>/gs), ([one], at) => {
    // Tabs have to be turned into characters before the other tags are dropped. In the other
    // order, "8.", a tab and "Law" would read "8.Law", and a typed number couldn't be told from
    // one without its tab.
    const text = one.replace(/<w:tab\/>/g, "\t").replace(/<[^>]*>/g, "");
    // Takes the properties of the paragraph and of its runs, so bold type or another font counts
    // as a difference in look, too. A paragraph without any gives an empty string.
    const properties = one.match(/<w:[pr]Pr>.*?<\/w:[pr]Pr>/gs)?.join("") ?? "";
    // An automatic number is set before the text with a space: "1.2" and "Breaks" give "1.2
    // Breaks". Where there is no number, or no text, the filter also drops the space, so an
    // unnumbered empty paragraph gives an empty text.
    return { text: [numbers[at], text].filter(Boolean).join(" "), properties };
  });
}

// `shown` tells whether a number became automatic: a list number is read without its final full
// stop, so "3. Leave" turns into "3 Leave" in a list, while "3. Tax" stays as it is where numbers
// are typed. An automatic number follows its list and not what was written: below the second
// heading, "2. Tax" becomes "3 Tax". `like` names, in order, the old paragraphs whose look the new
// ones must have. It may be shorter than `shown`, even empty; the look of the rest is then not
// checked.
test.each<
  [keyof typeof CONTRACTS, after: string, written: string, shown: string[], like: string[]]
>([
  ["decimal", "Hours", "1.2 Breaks", ["1.2 Breaks"], ["Hours"]],
  [
    "decimal",
    "Amount",
    "3. Leave\n3.1 Days\n3.2 Sickness",
    ["3 Leave", "3.1 Days", "3.2 Sickness"],
    ["Pay", "Amount", "Amount"],
  ],
  ["decimal", "Amount", "3 Leave\n3.1 Days", ["3 Leave", "3.1 Days"], ["Pay", "Amount"]],
  ["decimal", "Amount", "{#2.2} Date", ["2.2 Date"], ["Amount"]],
  ["decimal", "Amount", "7.2 Date", ["7.2 Date"], []],
  ["decimal", "Hours", "1. Early\n2. Late", ["1 Early", "2 Late"], []],
  ["decimal", "Rest", "1.3 percent of it", ["1.3 percent of it"], []],
  ["points", "his firm", "(iii) his bank", ["1(a)(iii) his bank"], ["his firm"]],
  [
    "points",
    "his firm",
    "(b) Agent\n(i) his wife",
    ["1(b) Agent", "1(b)(i) his wife"],
    ["Client", "his firm"],
  ],
  ["points", "Law", "(a) English", ["2(a) English"], ["Client"]],
  [
    "articles",
    "Fees",
    "# {#Article III} **Term**\nOne year.",
    ["Article III Term", "One year."],
    ["Fees"],
  ],
  ["articles", "Scope", "1. broad\n2. long", ["1 broad", "2 long"], []],
  ["articles", "It is wide", "1. broad\n2. long", ["1 broad", "2 long"], []],
  ["articles", "It is wide", "Article II Parties", ["Article II Parties"], ["Fees"]],
  [
    "typed",
    "Courts",
    "# **9. Costs**\n9.1 None\n(a) at all",
    ["9.\tCosts", "9.1\tNone", "(a)\tat all"],
    ["Law", "Courts", "and Wales"],
  ],
  [
    "positions",
    "900.00",
    "01.02.0025\tSills\nThey are made of stone.\n\t12\tpcs\t98.00",
    ["01.02.0025\tSills", "They are made of stone.", "\t12\tpcs\t98.00"],
    ["Doors", "painted", "386"],
  ],
  ["contents", "signed", "Date:\t30 December", ["Date:\t30 December"], ["signed"]],
  ["typed", "and Wales", "(b) and Kent", ["(b)\tand Kent"], ["and Wales"]],
  [
    "sections",
    "in cash",
    "§ 3 Term\n1. Long\n2. Fixed",
    ["§ 3 Term", "1. Long", "2. Fixed"],
    ["Rent", "paid", "paid"],
  ],
  ["sections", "in cash", "2. It rises", ["2. It rises"], ["paid"]],
  ["sections", "in cash", "(3) at once", ["(3) at once"], ["cash"]],
  [
    "articlesWithDash",
    "Loyer",
    "Article 3 - Durée\n3.1 Trois ans",
    ["Article 3 – Durée", "3.1 Trois ans"],
    ["Loyer", "Le bail"],
  ],
  ["articlesWithDash", "Loyer", "{#Article 3 –} Durée", ["Article 3 – Durée"], ["Loyer"]],
  [
    "listsBelowSections",
    "Termin",
    "§ 3\n1. Kaucja\n2. Zwrot",
    ["§ 3", "1 Kaucja", "2 Zwrot"],
    ["§ 2"],
  ],
  ["listsBelowSections", "Termin", "1. Kaucja\n1. Zwrot", ["1 Kaucja", "2 Zwrot"], []],
  ["listsBelowSections", "Termin", "1) Kaucja\n2) Zwrot", ["2(1) Kaucja", "2(2) Zwrot"], []],
  [
    "headingsOfTwoLevels",
    "hard",
    "# Article 2 Fees\n## Section 2.1 Pay",
    ["Article 2 Fees", "Section 2.1 Pay"],
    ["Scope", "Work"],
  ],
  ["headings", "low", "## 2. Term\nIt is long.", ["2 Term", "It is long."], ["Rent", "low"]],
  [
    "listsBelowHeadings",
    "eat",
    "# 3. Law\n1) English\n2) Old\n(a) very\n(b) or so\n3) Fair",
    ["3 Law", "1) English", "2) Old", "2(a) very", "2(b) or so", "3) Fair"],
    ["Rights"],
  ],
  [
    "listsBelowHeadings",
    "mop",
    "# Law\n1) English\n  (a) very\n  (b) or so",
    ["2 Law", "1) English", "1(a) very", "1(b) or so"],
    ["Rights"],
  ],
  [
    "clausesWithHeadingStyles",
    "sign",
    "2. Deputies\n2.1 He may not appoint one.",
    ["2 Deputies", "2.1 He may not appoint one."],
    ["Scope", "particular"],
  ],
  ["listsBelowHeadings", "eat", "# 3 Law\n1) English", ["3 Law", "1) English"], ["Rights"]],
  [
    "listsBelowTypedHeadings",
    "Kent",
    "{#1} It is old.\n{#2} It is hard.\n# 3. Tax\n{#1} It is high.\n{#2} It is paid.",
    ["1 It is old.", "2 It is hard.", "3. Tax", "1 It is high.", "2 It is paid."],
    [],
  ],
  ["listsBelowTypedHeadings", "Kent", "1. It is old.", ["1 It is old."], []],
  ["listsBelowBoldTitles", "Kent", "1. It is old.", ["1 It is old."], []],
  [
    "listBelowLastBoldTitle",
    "dogs",
    "**3. Law**\nThat of Kent.",
    ["3. Law", "That of Kent."],
    ["Rent"],
  ],
  ["listBelowLastBoldTitle", "dogs", "# 3. Law", ["3. Law"], ["Rent"]],
  ["listBelowLastBoldTitle", "dogs", "3. birds", ["3 birds"], ["dogs"]],
  ["typedListBelowHeadings", "dogs", "3. birds", ["3. birds"], ["dogs"]],
  ["typedListBelowHeadings", "dogs", "# 3. Tax", ["3. Tax"], ["Law"]],
  ["restarted", "Rights", "a) rest\nb) eat", ["a) rest", "b) eat"], []],
  [
    "paddedNumbers",
    "Cash",
    "Section 2.02 Closing\nARTICLE III\nSection 3.01 Costs\nSection 3.02 Law",
    ["Section 2.02 Closing", "ARTICLE III", "Section 3.01 Costs", "Section 3.02 Law"],
    ["Price", "ARTICLE I", "Price", "Price"],
  ],
  ["paddedNumbers", "Price", "Section 2.2 Closing", ["Section 2.02 Closing"], ["Price"]],
  ["paddedNumbers", "Cash", "ARTICLE III COSTS", ["ARTICLE III COSTS"], ["ARTICLE I"]],
  [
    "pointsOfOneClause",
    "Term",
    "(3) Bail\n1. cash\n2. gold",
    ["(3) Bail", "1. cash", "2. gold"],
    ["Rent", "cold", "cold"],
  ],
  [
    "pointsNumberedLikeClauses",
    "late",
    "3. It is taxed.\n3. Rest\n1. It is short.\n2. It is paid.",
    ["3 It is taxed.", "3 Rest", "1 It is short.", "2 It is paid."],
    ["low", "Pay", "low", "low"],
  ],
  [
    "annexes",
    "chairs",
    "A.2 Oak beds\n**Annex B**\nB.1 Delivery",
    ["A.2\tOak beds", "Annex B", "B.1\tDelivery"],
    ["chairs", "Annex A", "chairs"],
  ],
  [
    "typed",
    "Courts",
    "# **8A. Costs**\n8A.1 None\n8.2A Fees",
    ["8A.\tCosts", "8A.1\tNone", "8.2A\tFees"],
    ["Law", "England", "Courts"],
  ],
  [
    "requirements",
    "starts",
    "REQ-2 The pump stops.\n3D pumps are new.",
    ["REQ-2\tThe pump stops.", "3D pumps are new."],
    ["starts"],
  ],
  ["will", "house", "II. I leave Tom my hat.", ["II I leave Tom my hat."], ["house"]],
  ["pointsNumberedLikeClauses", "hard", "2. It is fun.", ["2 It is fun."], ["hard"]],
  ["headings", "Law", "2. Tax", ["3 Tax"], ["Rent"]],
  ["listsBelowTypedHeadings", "monthly", "2. Tax", ["2. Tax"], ["Rent"]],
  ["points", "firm", "1(a)(ii) is not his.", ["1(a)(ii) is not his."], []],
  ["points", "firm", "(i) and (ii) are his.", ["(i) and (ii) are his."], []],
  [
    "points",
    "firm",
    "(iii) his bank and (iv) his dog.",
    ["1(a)(iii) his bank and (iv) his dog."],
    [],
  ],
  [
    "listsBelowHeadings",
    "stairs",
    "1(b) cellar\nc. attic",
    ["1(b) cellar", "1(c) attic"],
    ["stairs", "stairs"],
  ],
  ["withoutSpaces", "Work", "1.2.Pay\n2. Law", ["1.2.Pay", "2. Law"], ["Work", "Scope"]],
  ["decimal", "Amount", "3.Leave", ["3 Leave"], ["Pay"]],
  ["renumbered", "Law", "4. Costs", ["4. Costs"], ["Scope"]],
  ...[
    "Article I applies as well.",
    "Article II applies as well.",
    "Article II Section 1 applies as well.",
    "Article II(1) applies as well.",
  ].map((text): [keyof typeof CONTRACTS, string, string, string[], string[]] => [
    "articles",
    "Fees",
    text,
    [text],
    ["It is wide"],
  ]),
  ["dashes", "broom", "– mop\n- rag", ["–\tmop", "–\trag"], ["broom", "broom"]],
  [
    "romanSections",
    "courts",
    "Section II.2 Wales has some.\nArticle III Costs\nSection III.1 They are low.",
    ["Section II.2\tWales has some.", "Article III\tCosts", "Section III.1\tThey are low."],
    ["courts", "Law", "courts"],
  ],
  ["numberedSections", "old", "a) in Wales;", ["§ 2(1)(a) in Wales;"], ["winter"]],
  [
    "numberedSections",
    "old",
    "§ 2(2) Leeds has a court.\n§ 2(2)(a) in summer;",
    ["§ 2(2) Leeds has a court.", "§ 2(2)(a) in summer;"],
    ["low", "winter"],
  ],
  ["textBelowInnerHeadings", "hard", "# Pay\nIt is low.", ["Pay", "It is low."], ["Scope", "hard"]],
  ["dashes", "End", "- mop", ["–\tmop"], ["broom"]],
  [
    "titles",
    "stairs",
    "Rights\nThe tenant may rest.",
    ["Rights", "The tenant may rest."],
    ["Duties"],
  ],
  ["titles", "Made in", "Rights\n1. to rest", ["Rights", "1. to rest"], ["Duties"]],
  ["titles", "stairs", "**Rights**", ["Rights"], ["Duties"]],
  ["capitals", "low", "## Travel\nBy train.", ["TRAVEL", "By train."], ["FEES", "low"]],
  [
    "sentencesAsTitles",
    "monthly",
    "Section 2. Rest.\nThere are 28 days of holiday.",
    ["Section 2. Rest.", "There are 28 days of holiday."],
    ["Section 1", "monthly"],
  ],
  [
    "sectionsWithZero",
    "Pumps",
    "2.0 TESTS\n2.1 Pressure",
    ["2.0\tTESTS", "2.1\tPressure"],
    ["SCOPE", "Pumps"],
  ],
  [
    "numbersWithoutSigns",
    "Hours",
    "2 Pay\n2.1 Amount\n3 months pass.",
    ["2\tPay", "2.1\tAmount", "3 months pass."],
    ["Work", "Hours"],
  ],
  [
    "titlesOfTwoLines",
    "price",
    "ARTICLE II\nLAW\nIt is:",
    ["ARTICLE II", "LAW", "It is:"],
    ["ARTICLE I", "SALE", "price"],
  ],
  [
    "schedules",
    "Low Ltd",
    "SCHEDULE 2\nHandover\nOf the keys to Ann Berg.",
    ["SCHEDULE 2", "Handover", "Of the keys to Ann Berg."],
    ["SCHEDULE 1", "Company"],
  ],
  ["titles", "stairs", "## Rights\nTo rest", ["Rights", "To rest"], ["Duties"]],
  [
    "boldClauses",
    "England",
    "# 2. Costs\n2.1 None",
    ["2.\tCosts", "2.1\tNone"],
    ["Law", "England"],
  ],
  ["titles", "stairs", "Ann Berg\nLeeds", ["Ann Berg", "Leeds"], ["Signed", "Signed"]],
  [
    "titles",
    "stairs",
    "Dear Ann,\nHere it is.",
    ["Dear Ann,", "Here it is."],
    ["Signed", "Signed"],
  ],
  [
    "letter",
    "lease",
    "Rights\nThe tenant may rest.",
    ["Rights", "The tenant may rest."],
    ["lease"],
  ],
  ["letter", "Ann Berg", "3. Rights", ["3. Rights"], ["lease"]],
  ["letter", "lease", "4. Rights", ["4. Rights"], ["lease"]],
  ["letter", "lease", "7. Rights", ["7. Rights"], ["lease"]],
  ["address", "Bob", "Low Road", ["Low Road"], ["Bob"]],
  ["priceList", "Drinks", "Hot milk\t2.50", ["Hot milk\t2.50"], ["Tea"]],
  ["priceList", "Cappuccino", "Hot milk\t2.50", ["Hot milk\t2.50"], ["Tea"]],
  ["priceList", "Tea", "Hot milk\t2.50", ["Hot milk\t2.50"], ["Tea"]],
  ["textAboveList", "low", "It is old.", ["It is old."], ["scope"]],
  ["bullets", "broom", "- mop", ["mop"], ["broom"]],
  ["bullets", "End", "- mop", ["mop"], ["broom"]],
  ["bullets", "Tools", "- mop", ["mop"], ["broom"]],
])(
  "in %s numbering, below %j, %j goes on from its neighbours",
  (name, after, written, shown, like) =>
    expectLikeNeighbours(name, { side: "after", words: after }, written, { shown, like }),
);

// Here the new paragraph takes the number of the one that it is put before. `moved` is what the
// old one reads afterwards: an automatic number counts on, so "1.1 Hours" becomes "1.2 Hours",
// while a typed one isn't rewritten, so there are two paragraphs with "8." in a row.
test.each<[keyof typeof CONTRACTS, before: string, written: string, shown: string, moved: string]>([
  ["decimal", "Hours", "1.1 Breaks", "1.1 Breaks", "1.2 Hours"],
  ["typed", "Law", "# **8. Costs**", "8.\tCosts", "8.\tLaw"],
  ["typed", "England", "8.1 Wales", "8.1\tWales", "8.1\tEngland"],
  ["typed", "and Wales", "(a) and Kent", "(a)\tand Kent", "(a)\tand Wales"],
  ["sections", "Object", "§ 1 Parties", "§ 1 Parties", "§ 1 Object"],
  ["listsBelowSections", "Lokal", "1. Strony", "1 Strony", "2 Lokal"],
  ["listsBelowSections", "Czynsz", "1. Kaucja", "1 Kaucja", "2 Czynsz"],
  ["listsBelowSections", "Czynsz", "{#1} Kaucja", "1 Kaucja", "2 Czynsz"],
  ["paddedNumbers", "ARTICLE I", "ARTICLE I", "ARTICLE I", "ARTICLE I"],
])(
  "in %s numbering, before %j, %j takes its place and looks like it",
  (name, before, written, shown, moved) =>
    expectLikeNeighbours(name, { side: "before", words: before }, written, {
      shown: [shown],
      like: [before],
      moved,
    }),
);

/** Inserts a text outright and as a proposal, and expects these paragraphs, and all others as they were. */
async function expectLikeNeighbours(
  name: keyof typeof CONTRACTS,
  { side, words }: { side: "before" | "after"; words: string },
  written: string,
  { shown, like, moved }: { shown: string[]; like: string[]; moved?: string },
) {
  // The body holds strings, and callers hand on a copy of the array, so the shared contract stays
  // as it is for the next test.
  const [body, parts] = CONTRACTS[name];
  // Both ways must end in the same document. The options without `propose` change it at once; the
  // others record revisions by Ada, which are accepted before anything is compared.
  for (const options of [{}, { propose: true, author: "Ada" }]) {
    const document = await opened([...body], parts);
    // The state before the insertion is the measure for both the look of the new paragraphs and
    // the unchanged look of the old ones, so it has to be read first.
    const before = await paragraphsOf(document);
    // Where the first new paragraph is expected. "Hours" is at 1 in the decimal contract, so a
    // text after it is expected at 2, and a text before it at 1, where "Hours" itself was.
    const at = before.findIndex(({ text }) => text.includes(words)) + (side === "after" ? 1 : 0);
    const id = await idOf(document, words);
    const place = side === "after" ? { after: id } : { before: id };
    const { blocks } = await document.insertBlocks(written, place, options);
    // The number of blocks must match before the positions below mean anything, since the new
    // paragraphs are cut out by their count.
    expect(blocks).toHaveLength(shown.length);
    // Without this, the new paragraphs would still be marked as insertions, and the comparison is
    // meant for the settled document.
    if (options.propose) await document.acceptRevisions({ author: "Ada" });
    const now = await paragraphsOf(document);
    // `splice` also takes the new paragraphs out of `now`, so what remains lines up one to one
    // with `before`.
    const added = now.splice(at, shown.length);
    expect(added.map(({ text }) => text)).toEqual(shown);
    // The models are looked up in the old state, so that a new paragraph with the same words can't
    // be compared with itself.
    const peers = like.map((each) => before.find(({ text }) => text.includes(each))!.properties);
    // Only as many new paragraphs are compared as there are models: with three written and one
    // named, the second and third are left out.
    expect(added.slice(0, like.length).map(({ properties }) => properties)).toEqual(peers);
    // Compares the look of the old paragraphs but not their texts, because automatic numbers below
    // the insertion may rightly have moved on.
    expect(now.map(({ properties }) => properties)).toEqual(
      before.map(({ properties }) => properties),
    );
    // The new paragraphs are gone from `now`, so the one at this index is the one that was pushed
    // down.
    if (moved) expect(now[at]!.text).toBe(moved);
  }
}

// The report has bold lines, "Contents" and "Table 1: Costs", but neither is the heading of a part
// within a section. The new heading must therefore take the style for its level, which is defined
// here although no paragraph uses it yet.
test("the first part of a section has a heading of its own, and doesn't look like the title of the contents", async () => {
  const title = (text: string) => paragraph([run(text, "<w:b/>")]);
  const report = [
    title("Contents"),
    paragraph("What it costs to heat old homes, and who pays for it.", INDENT),
    paragraph("Costs", styled("H1")),
    paragraph("They are high in most of the homes that we have seen."),
    title("Table 1: Costs"),
    paragraph("Health", styled("H1")),
    paragraph("It is better in all of the homes that we have seen."),
  ];
  const headings = { styles: style("H1", 1) + style("Heading 2", 2) };
  const document = await opened(report, headings);
  const written = "## Illness\nChildren were ill for three days a year.";
  await document.insertBlocks(written, { after: await idOf(document, "better") });
  // "better" is in the last paragraph of the report, so the two new ones are the last two of the
  // document.
  const added = (await paragraphsOf(document)).slice(-2);
  // The whole properties are compared: the heading has its style and nothing else, so no bold run
  // has been copied from the lines above, and the text is as plain as the other texts.
  expect(added).toEqual([
    { text: "Illness", properties: `<w:pPr>${styled("Heading 2")}</w:pPr>` },
    { text: "Children were ill for three days a year.", properties: "" },
  ]);
});

// The counterpart of the test above: a style for the second level is defined here as well, but
// "Method" shows that this report sets such headings as bold lines, and that example wins. The
// figure's caption is also bold and nearer to the insertion, but it has a field that counts
// figures and must not hide the pattern.
test("the first subsection with a heading looks like the others where these are bold lines", async () => {
  const title = (text: string) => paragraph([run(text, "<w:b/>")]);
  const seen = "most of the homes that we have seen.";
  const report = [
    paragraph("Costs", styled("H1")),
    title("Method"),
    paragraph(`We have counted the costs of ${seen}`),
    paragraph("Health", styled("H1")),
    paragraph(`It is better in ${seen}`),
    paragraph([run("Figure ", "<w:b/>"), field("SEQ Figure", run("1", "<w:b/>"))]),
    paragraph(`It shows the air in ${seen}`),
  ];
  const document = await opened(report, { styles: style("H1", 1) + style("Heading 2", 2) });
  await document.insertBlocks("## Illness", { after: await idOf(document, "the air") });
  const markup = partsOf(await document.export("docx"))["word/document.xml"];
  // Looks for the complete markup of a bold paragraph, so a heading with a style, or with any
  // other property, would fail.
  expect(markup).toContain(title("Illness"));
});

// "2. April" could be read as a date in the way of "6. Mai 2026", which the letter above contains.
// Here it follows the item with the number 1, so it must become the second item. The missing full
// stop in "2 April payment" shows that the number is automatic.
test("a new item about a month is no date in an English document", async () => {
  const opening = paragraph("These are the payments that the parties have agreed on:");
  const document = await opened([opening, item("January payment")], { numbering: NUMBERING });
  await document.insertBlocks("2. April payment", { after: await idOf(document, "January") });
  expect((await paragraphsOf(document)).at(-1)!.text).toBe("2 April payment");
});

// The last column lists the bold pieces of the whole document in order. In the first row the typed
// number isn't bold, so just the word that was written in bold may appear. In the second the old
// number is bold and its text isn't, so the new number alone has to become bold.
test.each<[keyof typeof CONTRACTS, after: string, written: string, bold: string[]]>([
  ["paddedNumbers", "Price", "Section 2.02 **<u>Law.</u>** None.", ["Law."]],
  ["boldNumbers", "pays", "1.2 The firm works.", ["1.1", "1.2"]],
])("in %s numbering, a typed number is as bold as its neighbours", async (name, ...rest) => {
  const [after, written, bold] = rest;
  const [body, parts] = CONTRACTS[name];
  const document = await opened([...body], parts);
  await document.insertBlocks(written, { after: await idOf(document, after) });
  const markup = partsOf(await document.export("docx"))["word/document.xml"]!;
  // Goes from a bold mark to the next text and captures it, which gives one entry for each bold
  // run.
  const words = markup.matchAll(/<w:b\/>.*?<w:t[^>]*>([^<]*)/gs);
  expect(Array.from(words, ([, each]) => each)).toEqual(bold);
});

// The order of the two insertions matters. The new list below "Rights" comes first, so that the
// later item below "sweep" would reveal a shared list: "rest" would then count on from "mop" as c)
// instead of keeping a).
test("lists that begin anew get numbers of their own", async () => {
  const [body, parts] = CONTRACTS.restarted;
  const document = await opened([...body], parts);
  await document.insertBlocks("a) rest\nb) eat", { at: "end" });
  await document.insertBlocks("b) mop", { after: await idOf(document, "sweep") });
  const texts = (await paragraphsOf(document)).map(({ text }) => text);
  expect(texts).toEqual(["Duties", "a) sweep", "b) mop", "Rights", "a) rest", "b) eat"]);
});

// The headings share one list and the points below them have others. A new first heading therefore
// moves "Duties" from 1 to 2, while the points below it must read as before.
test("a list in a new section leaves the numbers of the lists below it", async () => {
  const [body, parts] = CONTRACTS.listsBelowHeadings;
  const document = await opened([...body], parts);
  const before = await paragraphsOf(document);
  await document.insertBlocks("# 1. Parties\n1) Ann\n2) Bob", {
    before: await idOf(document, "Duties"),
  });
  const texts = (await paragraphsOf(document)).map(({ text }) => text);
  expect(texts.slice(0, 4)).toEqual(["1 Parties", "1) Ann", "2) Bob", "2 Duties"]);
  // The three new paragraphs push the old ones down by three, so the four points that were at 1 to
  // 4 are now at 4 to 7.
  expect(texts.slice(4, 8)).toEqual(before.slice(1, 5).map(({ text }) => text));
});

// "Put out:" stands between the new list and the old one, so the new items must not join the old
// list, though they have the same signs. If they did, "paper" would become 3.
test("a list above the text of the only other one leaves its numbers", async () => {
  const body = [paragraph("Be quiet:"), paragraph("Put out:"), item("paper"), item("glass")];
  const document = await opened(body, { numbering: NUMBERING });
  await document.insertBlocks("1. at night\n2. on Sundays", {
    after: await idOf(document, "quiet"),
  });
  const texts = (await paragraphsOf(document)).map(({ text }) => text);
  const lists = ["Be quiet:", "1 at night", "2 on Sundays", "Put out:", "1 paper", "2 glass"];
  expect(texts).toEqual(lists);
});

// In the second row, `$&` repeats the matched opening tag and the style goes right behind it, so
// "Rent" is both a list item and a paragraph with a heading style. The date stands between the
// title and the clauses, so the clauses don't follow the insertion directly.
test.each([
  ["", [item("Rent"), item("Law")]],
  [
    "a date and ",
    [paragraph("3 May"), item("Rent").replace("<w:pPr>", `$&${styled("H1")}`), item("Law")],
  ],
])(
  "a list that is written with its introduction above %sclauses is none of them",
  async (_, below) => {
    const parts = { numbering: NUMBERING, styles: style("H1", 1) };
    const document = await opened([paragraph("Lease"), ...below], parts);
    // The first line ends in a colon and introduces the two names, so these are the parties to the
    // contract and not its first clauses.
    const written = "It is made between:\n1. Ann\n2. Bob";
    await document.insertBlocks(written, { after: await idOf(document, "Lease") });
    const texts = (await paragraphsOf(document)).map(({ text }) => text);
    const parties = ["It is made between:", "1 Ann", "2 Bob"];
    expect(texts.slice(0, 4)).toEqual(["Lease", ...parties]);
    // Counts from the end because the second row has a date above the clauses. Had the names
    // joined the clauses' list, these would now be 3 and 4.
    expect(texts.slice(-2)).toEqual(["1 Rent", "2 Law"]);
  },
);

const clause = (text: string) => paragraph(text, INDENT);
/**
 * The empty paragraph that serves as space. Its property is a mark: the tests below expect it on
 * the spaces that were added, which shows that a space is copied from those in the document and
 * not made up.
 */
const blank = paragraph([], "<w:keepNext/>");
/**
 * In this and the following bodies, plain words and finished markup are mixed. The tests wrap a
 * string in a paragraph unless it begins with "<".
 */
const SPACED = [clause("1. Work"), blank, clause("2. Pay"), blank, paragraph("Signed"), "Ann"];
const SECTIONS = [clause("§ 1 Work"), "It is long.", blank, clause("§ 2 Pay"), "It is low."];
/**
 * The two texts of the first section stand together, and a closing text is set apart at the end. A
 * section that is added after the last one needs a space above it and must leave the one above the
 * closing text.
 */
const CLOSED = [clause("§ 1 Work"), "It is long.", "It is hard.", blank, clause("§ 2 Pay")].concat([
  "It is low.",
  blank,
  "They have signed it.",
]);
/**
 * Here the titles have a space below them as well as above, while the numbered paragraphs below a
 * title stand together.
 */
const TITLES = ["§ 1 Work", blank, "(1) It is long.", "(2) It is hard.", blank, "§ 2 Pay"];
const BELOW_TITLES = [...TITLES, blank, "(1) It is low.", blank];
/**
 * The only space follows the title. The clauses stand together, so it must not be taken for the
 * space between clauses.
 */
const BELOW_TITLE = ["LEASE", blank, clause("1. Work"), clause("2. Pay")];
const LETTER = ["Here is the lease.", blank, "Please sign it.", blank, "Ann"];
/**
 * The lines of the address stand together, but the other texts are separated. A new line within
 * the address must join it, without a space.
 */
const ADDRESS = ["Bob", "Leeds", blank, "3 May", blank, "Dear Bob,", blank, "It is so."];
/**
 * A separated text follows the sections. New sections must still have none between their heading
 * and their text.
 */
const SPACED_TEXTS = [...SECTIONS, blank, "It is fair."];
/**
 * It has no text, like a space, but it draws a line, so it can't stand for the distance between
 * paragraphs.
 */
const RULE = paragraph([], '<w:pBdr><w:bottom w:val="single"/></w:pBdr>');
const LONG = "One is so.\nTwo is so.\nThree is so.";

// `now` has the first word of each paragraph, joined by bars, so two bars in a row mean an empty
// paragraph between them and a bar at the end means an empty last one. The clauses read
// "1.||2.||Signed|Ann" at first; two more after "Pay" give "1.||2.||3.||4.||Signed|Ann", with a
// space on either side of each new clause and none between the last two lines, which had none
// before.
test.each<[string, string[], place: object, written: string, now: string]>([
  ["clauses", SPACED, { after: "Pay" }, "3. Law\n\n4. Costs", "1.||2.||3.||4.||Signed|Ann"],
  ["clauses", SPACED, { before: "Signed" }, "3. Law", "1.||2.||3.||Signed|Ann"],
  ["clauses", SPACED, { before: "Work" }, "1. Law\nIt is old.", "1.||It||1.||2.||Signed|Ann"],
  ["sections", SECTIONS, { after: "low" }, "§ 3 Law\nIt is old.", "§|It||§|It||§|It"],
  ["sections", SECTIONS, { before: "Pay" }, "§ 2 Law\nIt is old.", "§|It||§|It||§|It"],
  ["sections", SECTIONS, { after: "low" }, "§ 3 Law\n- old\n- new", "§|It||§|It||§|old|new"],
  ["clauses", SPACED, { before: "Work" }, "Ann\nLeeds", "Ann|Leeds||1.||2.||Signed|Ann"],
  [
    "sections",
    SECTIONS,
    { after: "low" },
    "§ 3 Law\nIt is old.\n§ 4 Tax\nIt is low.",
    "§|It||§|It||§|It||§|It",
  ],
  [
    "sections",
    SPACED_TEXTS,
    { after: "fair" },
    "§ 3 Law\nIt is old.\n§ 4 Tax\nIt is low.",
    "§|It||§|It||It||§|It||§|It",
  ],
  ["texts", LETTER, { after: "Ann" }, LONG, "Here||Please||Ann||One||Two||Three"],
  ["texts", LETTER, { after: "lease" }, LONG, "Here||One||Two||Three||Please||Ann"],
  ["texts", ADDRESS, { after: "Leeds" }, "Wales", "Bob|Leeds|Wales||3||Dear||It"],
  [
    "texts",
    ADDRESS,
    { after: "Leeds" },
    "12 High Street\nWales",
    "Bob|Leeds|12|Wales||3||Dear||It",
  ],
  [
    "texts",
    ["Bob", "Leeds", blank, "It is so.", blank, "Ann"],
    { after: "Bob" },
    "Flat 3",
    "Bob|Flat|Leeds||It||Ann",
  ],
  ["texts", ADDRESS, { before: "Leeds" }, "York", "Bob|York|Leeds||3||Dear||It"],
  ["texts", LETTER, { after: "lease" }, "(a) rent;\n(b) costs.", "Here||(a)|(b)||Please||Ann"],
  [
    "titles",
    BELOW_TITLES,
    { after: "low" },
    "(2) It is due.\n§ 3 Law\n(1) It is old:\na) very;\nb) or so.",
    "§||(1)|(2)||§||(1)|(2)||§||(1)|a)|b)|",
  ],
  ["titles", BELOW_TITLES, { before: "Pay" }, "(3) It is fun.", "§||(1)|(2)|(3)||§||(1)|"],
  ["titles", BELOW_TITLES, { after: "Work" }, "(1) It is fun.", "§||(1)|(1)|(2)||§||(1)|"],
  ["sections", CLOSED, { after: "low" }, "§ 3 Law\nIt is old.", "§|It|It||§|It||§|It||They"],
  ["sections", CLOSED, { after: "low" }, "It is due.", "§|It|It||§|It|It||They"],
  ["no texts", ["It is so.", "Ann", blank], { after: "Ann" }, LONG, "It|Ann|One|Two|Three|"],
  [
    "only the end",
    ["It is so.", "It is fair.", blank, "Ann"],
    { after: "fair" },
    LONG,
    "It|It|One|Two|Three||Ann",
  ],
  ["only the title", BELOW_TITLE, { after: "Work" }, "2. Law", "LEASE||1.|2.|2."],
  ["only the title", BELOW_TITLE, { before: "Work" }, "1. Law", "LEASE||1.|1.|2."],
  ["only the title", BELOW_TITLE, { after: "Pay" }, "3. Law\n4. Costs", "LEASE||1.|2.|3.|4."],
])("where empty paragraphs separate %s, $2 $3", async (_, body, place, written, now) => {
  const document = await opened(
    body.map((each) => (each.startsWith("<") ? each : paragraph(each))),
  );
  // The place has a single key, the side, whose value is the words to look for. They are replaced
  // by the id of their paragraph below.
  const [[side, words]] = Object.entries(place) as [[string, string]];
  const where = { [side]: await idOf(document, words) } as { after: string };
  const { count, blocks } = await document.insertBlocks(written, where, {});
  // Spaces that are added don't count. The written text is split at runs of line breaks, so an
  // empty line in it is no paragraph either: "3. Law", an empty line and "4. Costs" make two.
  expect([count, blocks.length]).toEqual(Array(2).fill(written.split(/\n+/).length));
  const paragraphs = await paragraphsOf(document);
  expect(paragraphs.map(({ text }) => text.split(" ")[0]).join("|")).toBe(now);
  const empty = paragraphs.filter(({ text }) => text === "").map(({ properties }) => properties);
  // A set drops repetitions, so this says that there is at least one empty paragraph and that all
  // of them look like `blank`.
  expect(new Set(empty)).toEqual(new Set(["<w:pPr><w:keepNext/></w:pPr>"]));
});

// When a paragraph between two spaces goes, one of the spaces goes with it: without "Pay", one is
// left between "1." and "Signed". At the end of the letter, the space above "Ann" goes, as nothing
// follows it any more. Where just the text of a section is removed, its heading stays and needs
// the space before the next section.
test.each<[string[], removed: string[], now: string]>([
  [SPACED, ["Work"], "2.||Signed|Ann"],
  [SPACED, ["Pay"], "1.||Signed|Ann"],
  [LETTER, ["Ann"], "Here||Please"],
  [SECTIONS, ["Work", "long"], "§|It"],
  [SECTIONS, ["long"], "§||§|It"],
  [BELOW_TITLES, ["Work", "long", "hard"], "§||(1)|"],
])("a removed paragraph leaves no more space than there was: %#", async (body, removed, now) => {
  for (const options of [{}, { propose: true, author: "Ada" }]) {
    const document = await opened(
      body.map((each) => (each.startsWith("<") ? each : paragraph(each))),
    );
    const ids = [];
    // All ids are looked up before anything is removed, so that one removal can't affect the
    // search for the next paragraph.
    for (const words of removed) ids.push(await idOf(document, words));
    // The count covers the paragraphs that were asked for, not the space that disappears with
    // them.
    expect((await document.removeBlocks(ids, options)).count).toBe(ids.length);
    if (options.propose) await document.acceptRevisions({ author: "Ada" });
    const paragraphs = await paragraphsOf(document);
    expect(paragraphs.map(({ text }) => text.split(" ")[0]).join("|")).toBe(now);
  }
});

// These paragraphs are empty but do more than separate: one breaks the page, and the others carry
// a colleague's tracked change, which removing them would lose. When "Bob" goes, two empty
// paragraphs meet, and here both must stay, unlike the plain ones in the test above.
test.each([
  ["that begins a new page", paragraph([], "<w:pageBreakBefore/>")],
  ["that a colleague proposes", paragraph([], `<w:rPr><w:ins ${attributed(ann(1))}/></w:rPr>`)],
  [
    "that a colleague has formatted",
    paragraph(
      [],
      `<w:jc w:val="center"/><w:pPrChange ${attributed(ann(1))}><w:pPr/></w:pPrChange>`,
    ),
  ],
])("an empty paragraph %s stays when its neighbour is removed", async (_, space) => {
  const document = await opened(
    ["Ann", blank, "Bob", space, "Annex"].map((each) =>
      each.startsWith("<") ? each : paragraph(each),
    ),
  );
  await document.removeBlocks([await idOf(document, "Bob")]);
  const paragraphs = await paragraphsOf(document);
  expect(paragraphs.map(({ text }) => text)).toEqual(["Ann", "", "", "Annex"]);
});

// The replacement is written below a paragraph that is itself proposed for removal. It must take
// over that paragraph's number and not the next one: "2. Wages" stays 2 although "Pay" still
// stands in the document until the proposal is accepted.
test.each<[keyof typeof CONTRACTS, removed: string[], written: string, shown: string[]]>([
  ["decimal", ["Pay", "Amount"], "2. Wages\n2.1 Sum", ["2 Wages", "2.1 Sum"]],
  ["decimal", ["Hours"], "1.1 Shifts", ["1.1 Shifts"]],
  ["typed", ["England"], "8.1 Wales", ["8.1\tWales"]],
  ["listsBelowHeadings", ["sweep"], "1) clean", ["1) clean"]],
])("in %s numbering, what replaces %j is numbered like it", async (name, removed, ...rest) => {
  const [written, shown] = rest;
  const [body, parts] = CONTRACTS[name];
  const options = { propose: true, author: "Ada" };
  // The result must not depend on whether the old paragraphs are marked as removed before or after
  // the new ones are written.
  for (const isWrittenFirst of [false, true]) {
    const document = await opened([...body], parts);
    const before = await paragraphsOf(document);
    const at = before.findIndex(({ text }) => text.includes(removed[0]!));
    const ids: string[] = [];
    for (const words of removed) ids.push(await idOf(document, words));
    if (!isWrittenFirst) await document.removeBlocks(ids, options);
    // The last removed paragraph serves as the anchor in both orders. This works because a
    // proposed removal leaves it in the document until it is accepted.
    await document.insertBlocks(written, { after: await idOf(document, removed.at(-1)!) }, options);
    if (isWrittenFirst) await document.removeBlocks(ids, options);
    await document.acceptRevisions({ author: "Ada" });
    const now = await paragraphsOf(document);
    // After acceptance the old paragraphs are gone, so the new ones begin where the first of them
    // was.
    expect(now.slice(at, at + shown.length).map(({ text }) => text)).toEqual(shown);
    // There are as many new paragraphs as removed ones, so the lists of properties can be equal
    // only if each new one looks like the one that it replaces.
    expect(now.map(({ properties }) => properties)).toEqual(
      before.map(({ properties }) => properties),
    );
  }
});

// Numbers in brackets aren't the signs of this contract's clauses, so they stay typed text, both
// above the clauses and in the midst of them.
test.each(["Between", "Rest"])("(1) and (2) below %j are none of the clauses", async (words) => {
  const [body, parts] = CONTRACTS.decimal;
  const document = await opened([paragraph("Between"), ...body], parts);
  const texts = (await paragraphsOf(document)).map(({ text }) => text);
  const written = ["(1) Ann Berg", "(2) Bob Rossi"];
  await document.insertBlocks(written.join("\n"), { after: await idOf(document, words) });
  const at = texts.findIndex((text) => text.includes(words)) + 1;
  // The whole document is compared, so this also fails if a clause below the insertion has got
  // another number.
  expect((await paragraphsOf(document)).map(({ text }) => text)).toEqual(
    texts.toSpliced(at, 0, ...written),
  );
});

// The first title has a line break inside one paragraph. A new title takes over its look but not
// its number of lines: "§ 2" is written with a break and has two lines, "§ 3" is written without
// one and has one.
test("a new title has as many lines as it is written in", async () => {
  const title = "<w:r><w:t>§ 1</w:t><w:br/><w:t>Work</w:t></w:r>";
  const document = await opened([paragraph([title]), paragraph("It is hard.")]);
  await document.insertBlocks("**§ 2**<br>**Pay**\n**§ 3**\nIt is so.", { at: "end" });
  // Read by `textsOf`, which shows a break as a new line. `paragraphsOf` drops the tag, so it
  // would run "§ 1" and "Work" together.
  const titles = (await textsOf(document)).filter((text) => text.startsWith("§"));
  expect(titles).toEqual(["§ 1\nWork", "§ 2\nPay", "§ 3"]);
});

// Three ways to number the same headings. The automatic one ignores the number that it is given,
// because its style belongs to a list that counts by itself.
test.each<[string, heading: (number: number, text: string) => string]>([
  ["typed", (number, text) => paragraph(`${number}. ${text}`, styled("H1"))],
  ["bold", (number, text) => paragraph([run(`${number}. ${text}`, "<w:b/>")])],
  ["automatic", (_, text) => paragraph(text, styled("Art"))],
])(
  "short items between %s headings with the same numbers stay in their lists",
  async (_, heading) => {
    const body = [heading(1, "Safety"), listItem("Gloves", 2), heading(2, "Parts")].concat([
      listItem("Motor", 3),
      listItem("Screws", 3, 1),
      listItem("Bolts", 3, 1),
      heading(3, "Service"),
    ]);
    // Both levels show just their own number and a full stop. "1." may thus belong to either level
    // of a list or to a heading, and the sign alone doesn't tell which one is meant.
    const lists = ["1", "2", "3"].map((id) =>
      numberingOf(id, ["decimal", "%1."], ["decimal", "%2."]),
    );
    const styles = style("H1", 1) + style("Art", 1, '<w:numPr><w:numId w:val="1"/></w:numPr>');
    const parts = { numbering: lists.join(""), styles };
    // Above, written, and the paragraph whose look is expected. "1. Oil" below "Motor", which is 1
    // itself, can't go on at the same level, so it begins the inner one and looks like "Screws".
    // "3. Nuts" follows "Bolts", the second inner item, although the next heading has the number 3
    // as well.
    for (const [above, written, peer] of [
      ["Gloves", "2. Boots", "Gloves"],
      ["Motor", "1. Oil", "Screws"],
      ["Screws", "2. Clips", "Screws"],
      ["Bolts", "3. Nuts", "Bolts"],
    ] as const) {
      const document = await opened(body, parts);
      await document.insertBlocks(written, { after: await idOf(document, above) });
      const now = await paragraphsOf(document);
      // The texts begin with their numbers, so the words are sought at the end.
      const { properties } = now.find(({ text }) => text.endsWith(peer))!;
      const at = now.findIndex(({ text }) => text.endsWith(above)) + 1;
      // A list number is read without its full stop, so "2. Boots" is expected as "2 Boots". This
      // also proves that the number is automatic and hasn't stayed in the text.
      expect(now[at]).toEqual({ text: written.replace(".", ""), properties });
    }
  },
);

// The points are written without indentation, yet they belong inside "Rubbish", whose list has
// bullets from its second level on. They must not land on the level of "Rubbish", where they would
// get numbers.
test.each(["Rubbish", "paper"])(
  "below %j, a point inside a numbered item needs no indentation",
  async (above) => {
    const levels = numbering(["decimal", "%1."], ["bullet", "•"], ["bullet", "o"]);
    const body = [item("Rubbish"), item("paper", 1), item("Garden")];
    const document = await opened(body, { numbering: levels });
    await document.insertBlocks("- glass\n  - green\n- metal", {
      after: await idOf(document, above),
    });
    const now = await paragraphsOf(document);
    const at = now.findIndex(({ text }) => text.endsWith(above)) + 1;
    // Reads the level of each item from its properties. All the paragraphs of this document are
    // list items, so there is a match for each.
    const depths = now.map(({ properties }) => /ilvl w:val="(\d)/.exec(properties)![1]);
    expect(now.slice(at, at + 3).map(({ text }) => text)).toEqual(["glass", "green", "metal"]);
    // The outermost points are on level 1, one below the numbered item, and the indented "green"
    // is one deeper still.
    expect(depths.slice(at, at + 3)).toEqual(["1", "2", "1"]);
    // Had a point taken a number of the outer list, "Garden" would have moved on from 2.
    expect(now.at(-1)!.text).toBe("2 Garden");
  },
);

// The signs decide between the two lists: "3." has a full stop like "Rent" and "Terms", so it goes
// on from them even directly below an item with a bracket. In the second row the written 1 is
// taken already, so the item becomes 2 and "Terms" moves on to 3.
test.each([
  ["Terms", "3. Law", ["1 Rent", "2 Terms", "1) cash", "2) gold", "3 Law"]],
  ["Rent", "1. Price", ["1 Rent", "2 Price", "3 Terms", "1) cash", "2) gold"]],
])("below %j, %j is an item of the list whose signs it has", async (above, written, shown) => {
  const lists = numbering(["decimal", "%1."]) + numberingOf("2", ["decimal", "%1)"]);
  const body = [item("Rent"), item("Terms"), listItem("cash", 2), listItem("gold", 2)];
  const document = await opened(body, { numbering: lists });
  // The bracketed items belong to "Terms", so what comes after it is inserted below "gold", the
  // last of them.
  const after = await idOf(document, above === "Terms" ? "gold" : above);
  await document.insertBlocks(written, { after });
  expect((await paragraphsOf(document)).map(({ text }) => text)).toEqual(shown);
});

// The last item has extra space below it to close the list. A new item above it must take its look
// from "Work", or there would be a gap in the middle of the list.
test("an item between two others isn't spaced like the last of the list", async () => {
  const last = item("Pay").replace("</w:numPr>", '</w:numPr><w:spacing w:after="240"/>');
  const document = await opened([item("Work"), last], { numbering: NUMBERING });
  await document.insertBlocks("2. Rest", { after: await idOf(document, "Work") });
  const [first, added] = await paragraphsOf(document);
  expect(added).toEqual({ text: "2 Rest", properties: first!.properties });
});

// Both levels of the old list have the same signs, so the new items could be mistaken for inner
// points of it. They must begin again at 1 and be on the outermost level.
test("a new list below a text is no part of another one", async () => {
  const body = [item("Book early."), item("Keep the tickets."), paragraph("Ask Ann.")];
  const two = numbering(["decimal", "%1."], ["decimal", "%2."]);
  const document = await opened(body, { numbering: two });
  await document.insertBlocks("It is paid for:\n1. illness\n2. snow", { at: "end" });
  const added = (await paragraphsOf(document)).slice(-2);
  expect(added.map(({ text }) => text)).toEqual(["1 illness", "2 snow"]);
  for (const { properties } of added) expect(properties).toContain('<w:ilvl w:val="0"/>');
});

// The document defines no list at all, so the new one can't copy anything. The bulleted points
// must not interrupt the count: "Notice" has to be 2.
test("a new numbered list may have bulleted points", async () => {
  const document = await opened([blank]);
  await document.insertBlocks("1. Fees\n   - Travel\n   - Meals\n2. Notice", { at: "end" });
  const texts = (await paragraphsOf(document)).map(({ text }) => text);
  expect(texts).toEqual(["", "1 Fees", "Travel", "Meals", "2 Notice"]);
});

// There is nothing above to go by, so the look comes from the clauses below. The old numbers are
// typed and stay, which is why 1 and 2 appear twice; a single set of properties shows that the
// four look the same.
test("several clauses before the first typed one look like it, too", async () => {
  const document = await opened([clause("1. Work"), clause("2. Pay")]);
  await document.insertBlocks("1. Law\n2. Tax", { before: await idOf(document, "Work") });
  const paragraphs = await paragraphsOf(document);
  expect(paragraphs.map(({ text }) => text)).toEqual(["1. Law", "2. Tax", "1. Work", "2. Pay"]);
  expect(new Set(paragraphs.map(({ properties }) => properties)).size).toBe(1);
});

// The old points repeat the number of their clause, but the new one is written without it. It is
// typed text, so it must stay as written and not turn into "4.2(c)".
test("a point keeps its number where others have that of their clause before it", async () => {
  const document = await opened([paragraph("4.2(a) Rent"), paragraph("4.2(b) Water")]);
  await document.insertBlocks("(c) Light", { after: await idOf(document, "Water") });
  expect(await textsOf(document)).toEqual(["4.2(a) Rent", "4.2(b) Water", "(c) Light"]);
});

// If the empty paragraph with the line were taken for a space, the three new texts would be
// separated by copies of it.
test("a line between paragraphs is no space that separates them", async () => {
  const document = await opened([paragraph("Ann Berg"), RULE, paragraph("Here is the lease.")]);
  await document.insertBlocks(LONG, { at: "end" });
  const texts = (await paragraphsOf(document)).map(({ text }) => text);
  expect(texts).toEqual(["Ann Berg", "", "Here is the lease.", ...LONG.split("\n")]);
});

// A single empty paragraph with no text around it doesn't show that texts are separated, so no
// spaces may be added between the new ones.
test("several paragraphs in an empty document stand together", async () => {
  const document = await opened([blank]);
  await document.insertBlocks(LONG, { at: "end" });
  const texts = (await paragraphsOf(document)).map(({ text }) => text);
  expect(texts).toEqual(["", ...LONG.split("\n")]);
});

// The headings take their numbers from a list whose second level has letters. The new point joins
// that level below "Law", which is 2, and so reads "2(a)", but it must not get the style that
// makes its neighbours headings.
test("a point below a numbered heading is no heading", async () => {
  const [body, parts] = CONTRACTS.headings;
  const document = await opened([...body], parts);
  await document.insertBlocks("(a) English", { at: "end" });
  const { text, properties } = (await paragraphsOf(document)).at(-1)!;
  expect(text).toBe("2(a) English");
  expect(properties).not.toContain("pStyle");
});
