/*
 * Pins how the judge grades a claim against passages of documents, by examples in several
 * languages. The judge compares words and figures, so the grades fall into three bands: at least
 * 0.7 for a claim that is stated, below 0.1 for one that is contradicted, and between them
 * whatever can't be told. Most tests send one claim with one passage through a helper and check
 * its band. Others number several passages in one text and also ask which of them are relevant.
 * Many rows are near misses of one another, so a looser or stricter comparison tends to fix one
 * table and break another.
 */
import { describe, expect, test } from "vitest";
import { judge } from "./judge.ts";

/**
 * Questions are told apart by their instructions. The number in `relevant` is the one in brackets
 * before a passage, so it counts from 1.
 */
const SUPPORTED = { instructions: "The passage supports the claim." };
const relevant = (n: number) => ({
  instructions: `Passage [${n}] contains information the claim relies on.`,
});

/**
 * Both sentences are reused as passages far below. NOTICE gives its number twice, in words and in
 * digits, so claims may use either.
 */
const RENT = "The rent is due on the first day of each month.";
const NOTICE = "Either party may terminate this lease by giving ninety (90) days' written notice.";

/**
 * Asks one question about one passage. With a single passage a contradiction can be found at all;
 * several passages cited together are never graded as speaking against a claim.
 */
const grade = (claim: string, passage: string) =>
  judge({ claim, passage, source: "lease.pdf" }, { supported: SUPPORTED }).supported!.noul;

// The claim has to be a sentence of the passage once spelling is evened out: line breaks,
// emphasis, number formats, dates, hyphenation, note marks, list numbers and tracked changes.
describe("a passage supports a quotation, however it is written", () => {
  // The row with the repeated "rent, " tests a quotation that ends in "…". Its part before the
  // dots has 16 + 40 × 6 = 256 characters, more than the 200 that such a cut needs, so it is
  // compared with just the beginning of the passage's sentence.
  test.each([
    [`“${RENT}”`, `3. Rent. ${RENT} It is paid by transfer.`],
    [`“4.2 ${RENT}”`, `4.2 ${RENT.replace(" the first", "\nthe **first**")}`],
    ["Rent is due on the 1st day of each month.", RENT],
    ["Either party may terminate this lease by giving 90 days' written notice.", NOTICE],
    ["The lease begins on 1 March 2027.", "This lease begins on 2027-03-01."],
    ["The rent is CHF 1,850.", "The rent is CHF 1'850."],
    [`“The tenant pays ${"rent, ".repeat(40)}…”`, `The tenant pays ${"rent, ".repeat(50)}and tax.`],
    ["It was a productive year.", "It was a pro- ductive year."],
    ["The rent is 950 euros.", "The rent is {--900--}{++950++} euros."],
    ["“敷金は二十万円とする。”", "家賃は毎月末日までに支払う。敷金は二十万円とする。"],
    ["The notice period is 120 days.", "The notice period is one hundred and twenty days."],
    ["It costs 250,000 euros.", "It costs two hundred and fifty thousand euros."],
    ["It costs 1,000,000 euros.", "It costs 1 000 000 euros."],
    ["The result was (€1,200) in 2026.", "7.1 The result was (€1,200) in 2026."],
    ["Der Vertrag endet am 31. März 2027.", "Der Vertrag endet am\n31. März 2027."],
    ["The lease ends on 31 December 2026.", "The lease ends on 31.12.26."],
    ["Die Frist beträgt 3 Monate.", "Die Frist beträgt drei Monate."],
    ["2. Rent: 900 euros", "These are the terms of the lease.\nRent: 900 euros"],
    ["3. maj ophører lejemålet.", "3. maj ophører lejemålet."],
    ["Où faut-il l’envoyer ?", "Ou\u0300 faut-il l’envoyer ?"],
    ["Notes matter here.", "Notes matter here.\n[1] Notes:\nNone."],
    ["The rent is 900 euros.", "Lease agreement\n1. The rent is 900 euros.\n2. It ends in May."],
    ["The rent is 900 euros.", "Lease agreement\n\nThe rent is 900 euros."],
    ["The rent is 900 euros.", "\uf0b7 The rent is 900 euros."],
    ["The rent is EUR 900 for 120 m2.", "The rent¹ is EUR 900² for 120 m²."],
    ["The notice period is 3 months.", "The notice period is 3⁴ months."],
    ["It makes 1,000,000 units.", "It makes 10⁶ units."],
    ["Hull spent £400 in 1939.", "It rained.¹ Hull spent £400 in 1939.² It ended."],
    [
      "It ends in May.",
      "4. If it is sold:\n(1) Keller pays.\n(2) Brandt pays.\n5. It ends in May.",
    ],
  ])("%s", (claim, passage) => {
    // A stated claim is graded 0.95, so 0.7 leaves room to tune the grades without touching the
    // tests.
    expect(grade(claim, passage)).toBeGreaterThanOrEqual(0.7);
  });
});

// Claims that share many words with their passage and still aren't stated by it. A reader can
// often tell that they are wrong, but a comparison of words can't, so neither support nor
// contradiction may come out.
describe("comparing words can't decide whether a passage supports", () => {
  // The kinds of near miss are mixed: swapped parties, another unit or currency, a condition
  // before or behind the sentence, list items that depend on their opening line, and sentences cut
  // short. "$50" against "€50" is left open because the number is the same and just a sign
  // differs, which isn't another figure.
  test.each([
    ["Either party may end the lease with 90 days' notice.", NOTICE],
    ["The landlord pays for small repairs.", "The tenant pays for small repairs."],
    ["The employer gives notice.", "The employee gives notice."],
    ["Sick leave rose to 4.1%.", "Sick leave fell to 4.1%."],
    ["Net profit was 38 million.", "Operating profit was 38 million."],
    ["The stay lasts at least 30 days.", "The stay lasts at most 30 days."],
    ["The stay lasts 30 days.", "The stay lasts up to 30 days."],
    ["Delivery takes 5 days.", "Delivery takes 5 to 10 days."],
    ["The price rose from 8 to 5 euros.", "The price rose from 5 to 8 euros."],
    ["Interest is 4 %.", "Interest is 4 % a year above the base rate."],
    ["The fee is $50.", "The fee is €50."],
    ["It makes 10 units.", "It makes 10⁶ units."],
    ["It takes 10 days.", "It takes 10² days."],
    ["It takes 100 days.", "It takes 10² days."],
    ["The result was 5 million.", "The result was -5 million."],
    ["Brandt indemnifies Keller.", "Keller indemnifies Brandt."],
    ["The goods are shipped from Oslo.", "The goods are shipped from Hamburg to Oslo."],
    ["The tenant pays the taxes.", "The tenant pays the rent and the landlord pays the taxes."],
    ["Keller pays rent and pays taxes.", "Keller pays rent and Brandt pays taxes."],
    ["The tenant pays the rent.", "The brother of the tenant pays the rent."],
    ["The tenant pays the rent.", "The sub-tenant pays the rent."],
    ["The rent amounts to 1,800 euros.", "The rent deposit amounts to 1,800 euros."],
    ["The landlord may terminate.", "If the rent is late, the landlord may terminate."],
    ["Brandt was fined by Keller.", "Brandt was fined by the court in Oslo for fraud by Keller."],
    ["The tenant leaves the flat.", "The tenant, asked in writing, leaves the flat."],
    ["Pets are allowed.", "Pets are allowed in the flat only with consent."],
    ["The tenant may not smoke.", "The tenant may not smoke in the hall."],
    ["The tenant pays rent.", "The tenant pays. Rent is due monthly."],
    ["The lease begins on 1 March 2027.", "The lease begins on 01/03/2027."],
    ["The office opens at 9 a.m.", "The office opens at 09:00."],
    ["The lease ends on 31 December 2026.", "The lease ends on 12/31/26."],
    ["Laut § 4 Abs. 2 beträgt die Miete 900 Euro.", "Die Miete beträgt 900 Euro."],
    ["The result was €1,200.", "The result was (€1,200)."],
    ["The result was CHF 1,200.", "The result was –CHF 1,200."],
    ["Der Anteil beträgt 1125 Prozent.", "Der Anteil beträgt 1,125 Prozent."],
    ["Das Paket wiegt 1.500 kg.", "Das Paket wiegt 1,500 kg."],
    ["Clause 4.1 applies to the tenant.", "Clause 4.10 applies to the tenant."],
    ["Die Fläche beträgt 80 m³.", "Die Fläche beträgt 80 m²."],
    ["Die Frist beträgt 2 Jahre.", "Die Frist beträgt 2½ Jahre."],
    ["The fee is $50.", "The fee is A$50."],
    ["Dem Mieter schuldet der Vermieter Geld.", "Der Mieter schuldet dem Vermieter Geld."],
    ["24. Juni: Übergabe Brandt an Keller.", "24. Juni: Übergabe an Brandt Keller."],
    ["The tenant may sublet.", "The tenant may sublet\n1. with consent\n2. in May"],
    ["The tenant may sublet.", "The tenant may sublet\n- with consent"],
    ["Delivery takes 5.", "Delivery takes 5 - 10 days."],
    ["Delivery takes 5.", "Delivery takes 5\n- 10 days."],
    ["The lease begins on 1 May.", "The lease begins on 1 May - 5 June at the latest."],
    ["900 euros after tax.", "- 900 euros after tax."],
    ["Brandt debe a Keller 500 euros.", "A Brandt debe Keller 500 euros."],
    ["The tenant may sublet.", "The tenant may sublet with the permission of the landlord."],
    ["“The tenant may sublet …”", "The tenant may sublet with the permission of the landlord."],
    ["The landlord may enter.", "In an emergency, the landlord may enter."],
    ["The landlord may enter.", "The landlord may enter for good reason."],
    ["The landlord is liable for negligence.", "The landlord is liable for gross negligence."],
    ["Acme gives a guarantee.", "Acme gives a limited guarantee."],
    ["The rent is 900 euros.", "The rent is 900 euros in the first year."],
    ["The rent is 900 euros.", "The rent is 900 euros and the heating."],
    ["The rent is 900 euros.", "The rent is 900 euros; from May 950 euros."],
    ["The salary is 5,000 euros.", "The salary is 5,000 euros a month."],
    ["The costs are 900 euros.", "The costs, the heating excluded, are 900 euros."],
    ["The seller bears the cost.", "The seller bears the cost and the buyer repays half."],
    ["The contract is void.", "The tenant argues that the flat is damp and the contract is void."],
    ["Acme employs 240 people.", "Acme, the union denies, employs 240 people."],
    ["The tenant may sublet.", "The tenant may sublet:\n- with consent\n- in an emergency"],
    ["The tenant may sublet.", "4. The tenant may sublet\n- with consent"],
    ["The tenant may sublet.", "The tenant may sublet • with consent"],
    ["The tenant may sublet.", "The tenant may sublet,\n\nif the landlord agrees."],
    ["The tenant may sublet.", "4. The tenant may sublet\n\n▪ with consent\n\n▪ in an emergency"],
    ["The tenant may sublet.", "The tenant may sublet. (Only with consent.)"],
    ["The tenant may sublet.", "The tenant may sublet. This does not apply to the garage."],
    ["The price is €38.", "The price is €38. It applies only up to 200 m²."],
    ["The price is €38.", "The price is €38. However, steel is charged by weight."],
    ["Der Preis beträgt 38 Euro.", "Der Preis beträgt 38 Euro. Dies gilt nicht für Stahl."],
    ["The tenant may sublet.", "The tenant may sublet …"],
    ["The tenant pays interest.", "If the rent is late:\nThe tenant pays interest."],
    ["The tenant pays interest.", "(b) the tenant pays interest."],
    ["The rent is 900 euros.", "The rent is 900 euros*"],
    [
      "The tenant may sublet.",
      `${RENT} It is paid by transfer to the landlord's account at his bank. The tenant may sublet`,
    ],
    ["The tenant pays.", "If the rent is late:\n1. The lease ends.\n2. The tenant pays."],
    ["The tenant pays.", "4. If the rent is late:\n4.1. The lease ends.\n4.2. The tenant pays."],
    ["The tenant pays.", "If the rent is late:\na. The lease ends.\nb. The tenant pays."],
    ["Smoking is allowed.", "Nobody may claim that:\n• Smoking is allowed."],
    ["The lease is void.", "The tenant says: “The flat is damp. The lease is void.”"],
    ["Keller pays 900 euros.", "On 5 May Brandt joined Acme Ltd. Keller pays 900 euros."],
    ["4.2 The rent is 900 euros.", "4.3 The rent is 900 euros."],
    ["2. Impfung: Bonn, Keller", "Das sind die Termine.\n1. Impfung: Bonn, Keller"],
    ["… Miller pays 900 euros.", "On 6 May Cllr. Miller pays 900 euros."],
    ["On 5 May Brandt joined Acme Ltd. Keller pays 900 euros.", "Keller pays 900 euros."],
    ["Stühle aus Eiche 3.500 Euro", "Stühle aus Eiche 3 500 Euro"],
    ["Mitarbeiter zahlen 5 Euro.", "1.500 Mitarbeiter zahlen 5 Euro."],
    ["The flat has number 5.", "The flat has number 5a."],
    ["The plan costs 5 euros.", "The plan A costs 5 euros."],
    ["The door is 8' high.", 'The door is 8" high.'],
    ["Le bail est conclu pour 3 ans.", "Le bail du 5 mai 2020 est conclu pour trois ans."],
    ["Im 3. Quartal stieg der Umsatz um 5 %.", "Der Umsatz stieg im dritten Quartal um 5 %."],
    ["Okres wynosi 3 miesiące.", "Okres wynosi od 1 maja trzy miesiące."],
    ["Der Gewinn betrug 1 Billion Euro.", "Der Gewinn betrug 1 Mrd Euro."],
    ["No pets are allowed.", "No, pets are allowed."],
    ["The lessor says the lessee is liable.", "The lessor, says the lessee, is liable."],
    ["3 tenants pay rent.", "3. Tenants pay rent."],
    ["Profit was 5 million.", "(Net) profit was 5 million."],
    ["The width is 5 mm.", "The width is ~5 mm."],
    ["The output is 5 mW.", "The output is 5 MW."],
    ["The rent is 900 euros.", "The rent is 900 euros (net)."],
    ["The tenant pays rent.", "The tenant pays rent; this does not apply in May."],
    ["The buyer pays the price.", "The buyer pays the price; in the first year he pays half."],
    ["Keller pays the gas.", "Keller pays the gas and the power up to 100 euros."],
    ["Costs are paid by the tenant.", "Heating costs are paid by the tenant."],
    ["Der Gewinn betrug 1.200 EUR.", "Der Gewinn betrug 1.200- EUR."],
    ["The exponent of the area is 0.74.", "Qp = k · A⁰.⁷⁴ · (1 − 0.38 f)"],
    ["Le locataire peut sous-louer.", "Le locataire peut sous-louer, sauf refus du bailleur."],
    ["Le bailleur peut résilier.", "En cas de retard, le bailleur peut résilier."],
    [
      "Heating is included.",
      'The rent is due.{-- Heating is included.--}\n[This block has tracked changes:\n- deletion by Ann: "Heating is included."]',
    ],
  ])("%s", (claim, passage) => {
    // Both bounds matter. The lower one keeps a merely different wording from counting as a
    // contradiction, the upper one keeps it from counting as support.
    expect(grade(claim, passage)).toBeGreaterThanOrEqual(0.1);
    expect(grade(claim, passage)).toBeLessThan(0.7);
  });
});

// Each claim repeats the passage's sentence but for one figure or one "not", which is what the
// judge takes for a contradiction.
describe("a passage does not support", () => {
  // "5%" against ".5%" differs by one power of ten. A difference of two or three could be cents,
  // percent or thousands and would be forgiven, but a factor of ten makes another figure.
  test.each([
    ["another day", "The rent is due on the fifth day of each month.", RENT],
    ["the opposite", "The tenant may sublet the flat.", "The tenant may not sublet the flat."],
    ["its negation", "The tenant may not sublet the flat.", "The tenant may sublet the flat."],
    ["another share", "Growth was 5%.", "Growth was .5%."],
    ["another rate", "12.5 CHF per hour is the rate.", "13.5 CHF per hour is the rate."],
    ["another day", "Am 30. Mai zahlt Dr. Keller.", "Am 31. Mai zahlt Dr. Keller."],
    ["an amount with its note's number", "The rent is EUR 9001.", "The rent is EUR 900¹."],
    ["another power", "It makes 106 units.", "It makes 10⁶ units."],
  ])("%s", (_, claim, passage) => {
    // A contradiction is graded 0.05. The middle grade of 0.4 would fail here.
    expect(grade(claim, passage)).toBeLessThan(0.1);
  });
});

// A table passage holds a line of headings and one row, with " | " between the cells. For a cell
// of a Word table, the cell's own text follows on another line.
describe("of a table's row", () => {
  // Heading and amount belong together by position: 12,000 stands below 2024 and 13,000 below
  // 2025.
  const RENT_ROW =
    "in EUR | 2024 | 2025\nRent and heating of the office in the old town | 12,000 | 13,000";
  // The empty cell must keep its place, or 5,000 would slide from 2025 to 2024.
  const FEES_ROW = "in EUR | 2024 | 2025\nLegal fees | | 5,000";
  // The note number 3 is a figure that isn't an amount, and the headings carry a unit besides the
  // year. A claim that names just the year therefore doesn't have all words of a cell.
  const REVENUE_ROW = "| Note | 2025 €'000 | 2024 €'000\nRevenue | 3 | 12,450 | 11,020";
  const CASH_ROW = "in CHF | 2025 | 2024\nFlüssige Mittel | 1'245'300.50 | 988'120.00";
  // The row begins with a number. The search for the first amount skips the first column, so
  // "7000" and "Wages" both count as names of the row.
  const WAGES_ROW =
    "No. | Account | Jan | Feb | Mar | Apr\n7000 | Wages | 7,058.14 | 6,771.25 | 4,344.05 | 1,672.41";
  // The code and the "A4" have digits but are names. The first cell that begins with a number is
  // the quantity, 6.
  const CODED_ROW = "Code | Article | Quantity | Amount\nKB-204 | Desk lamp A4 | 6 | £207.00";
  const TOTAL_ROW = "Description | Quantity | Amount\nTotal | | £6,377.16";
  /** As a cell of a Word document's table is shown. */
  const FEES_CELL = `${FEES_ROW}\n5,000`;
  // The line above is another row rather than headings, and each amount has words behind it.
  const DEPOSIT_CELL = "Rent | 900 a month\nDeposit | 1,800 once\n1,800 once";
  // The second cell rejects what the first one says, so the first may not be taken as a statement
  // of the document.
  const REJECTED_CELL =
    "Claim | Decision\nThe delay is due to late plans. | rejected\nThe delay is due to late plans.";
  // Two rows of headings are joined by " / ", and the row starts with an empty cell.
  const MERGED_CELL = "Wood | Board | Price / Oak\n| Planed, 40 mm | 84.20\nPlaned, 40 mm";
  // A row may be quoted with or without its borders. A single cell is supported when the claim
  // ends with a quotation mark, as then it claims just that the words are there.
  test.each([
    ["Rent and heating of the office in the old town 12,000 13,000", RENT_ROW],
    ["Legal fees | | 5,000", FEES_ROW],
    ["Legal fees | | 5,000", FEES_CELL],
    ["“ Planed, 40 mm 84.20”", MERGED_CELL],
    ["“5,000”", FEES_CELL],
    ["Deposit 1,800 once", DEPOSIT_CELL],
    ["“The delay is due to late plans.”", REJECTED_CELL],
  ])("the words support %s", (claim, passage) => {
    expect(grade(claim, passage)).toBeGreaterThanOrEqual(0.7);
  });

  // Here the claims are sums, averages, rates, other units, other languages or additional facts.
  // Wages of 7,058.14, 6,771.25, 4,344.05 and 1,672.41 make 19,845.85, a figure that the row lacks
  // but that is right. It isn't refuted because the claim's other words aren't those of any one
  // cell.
  test.each([
    ["Legal fees were 5,000 in 2025.", FEES_ROW],
    ["Legal fees were 5,000 in 2025.", FEES_CELL],
    ["The law firm received 5,000 euros in 2025.", FEES_ROW],
    ["Legal fees came to 5 million euros.", "In millions | 2025\nLegal fees | 5.0"],
    ["On 31 December 2025, cash was 1,200 thousand.", "Assets | Amount\nCash | 1,200"],
    ["Revenue rose from €11,020,000 to €12,450,000.", REVENUE_ROW],
    ["Revenue grew by 13% in 2025.", REVENUE_ROW],
    ["Revenue grew by €1.43 million in 2025.", REVENUE_ROW],
    ["Revenue was €12.5m in 2025.", REVENUE_ROW],
    ["The company had CHF 1.25 million in cash.", CASH_ROW],
    ["Flüssige Mittel am 31.12.2025: 1'245'300.50 CHF", CASH_ROW],
    ["Revenue (01.01.2025-31.12.2025) was 12,450 thousand.", REVENUE_ROW],
    ["Invoice 2026-0391 comes to £6,377.16.", TOTAL_ROW],
    ["Rechnung 4711: 6.377,16 £", TOTAL_ROW],
    ["Invoice 2026-0391 charges £207.00 for six desk lamps.", CODED_ROW],
    ["Customer 20417 was charged £207 for desk lamps.", CODED_ROW],
    ["Faktura 318/11/2026: desk lamp | 207.00", CODED_ROW],
    ["Total of INV-391 for 2025/26: £6,377.16", TOTAL_ROW],
    ["Revenue exceeded 12 million in FY25.", REVENUE_ROW],
    ["Revenue averaged 11.7 million over the two years.", REVENUE_ROW],
    ["Revenue in 2025 was 1.13 times that of 2024.", REVENUE_ROW],
    ["W 2025 roku przychody wyniosły 12,5 mln euro.", REVENUE_ROW],
    ["Nobody was paid for legal advice in 2024.", FEES_ROW],
    ["Die Abrechnung ergibt für Sie 1.981,12 Euro.", "Summe | 18.832,51 | 1.981,12"],
    ["There were no legal fees in 2024.", "in Tsd. EUR | 2025 | 2024\nRechtskosten | 15.799 | –"],
    ["The table costs 199.19 with VAT.", "Tisch | 167,39 | 19 %"],
    ["The law firm received 5,000 euros for its advice.", "Frais juridiques 5 000"],
    ["Revenue came to €12.45 million.", "Umsatz (in Tsd. €) 12.450"],
    ["Der Einzelpreis des Kabels beträgt 3,12.", "Artikel | Einzelpreis\nKabel | 3,12"],
    ["Wages totalled 19,845.85 for the four months.", WAGES_ROW],
    ["Wages were 18,173.44 in the first quarter.", WAGES_ROW],
    ["On average, wages were 4,961.46 a month.", WAGES_ROW],
    ["Revenue was about €239,000 a week in 2025.", REVENUE_ROW],
    ["Legal fees were the third most expensive item.", FEES_ROW],
    ["The four suppliers got 5,405.75.", "Date | Supplier | Amount"],
    ["Pets are allowed.", "Topic | Old | New\nPets | Pets are allowed. | Pets are not allowed."],
  ])("nothing speaks against %s", (claim, passage) => {
    // No upper bound: these rows just have to stay clear of a contradiction, and some claims
    // repeat figures of the table exactly.
    expect(grade(claim, passage)).toBeGreaterThanOrEqual(0.1);
  });

  // The same sentence in quotation marks is supported in the table above. Without them the claim
  // asserts it as a fact, so the cell that the passage ends with is left out of the comparison.
  test("a sentence in one cell isn't stated, since the others may reject it", () => {
    const claim = "The delay is due to late plans.";
    expect(grade(claim, REJECTED_CELL)).toBeGreaterThanOrEqual(0.1);
    expect(grade(claim, REJECTED_CELL)).toBeLessThan(0.7);
  });

  test("nothing speaks against a date that the row has in another spelling", () => {
    // Twelve spellings that can all mean 4 January. Some lack the year, and others, such as "4/1",
    // could also mean 1 April.
    const dates = "04/01/2026 04-01-26 04.01.26 2026-01-04 04.01. 4/1 04-Jan-26"
      .split(" ")
      .concat("4 January 2026", "January 4", "4. Januar 2026", "4 stycznia 2026", "1/4/2026");
    // Tries each spelling as the claim against each as the row, 144 pairs in all. Two dates are
    // the same if any of their readings agree in the parts that both name.
    const refuted = dates.flatMap((given) =>
      dates.filter((claimed) => {
        const row = `Date | Supplier | Amount\n${given} | Rossi & Co. | 1,663.40`;
        return grade(`On ${claimed}, Rossi was paid EUR 1,663.40.`, row) < 0.1;
      }),
    );
    // Comparing lists instead of counting makes a failure show the claimed spellings that were
    // refuted.
    expect(refuted).toEqual([]);
  });

  // The figures stand below another heading or in another row. "5,000 in 2024" uses two figures
  // that the table has, so it is merely unclear, while 13,000 is unknown to its passage.
  test.each([
    ["Legal fees were 5,000 in 2024.", FEES_ROW],
    ["Legal fees were 13,000 in 2025.", FEES_ROW],
    ["In 2025, the rent was 12,000.", RENT_ROW],
    ["2024 5,000", FEES_ROW],
    ["Rent 900 a month", DEPOSIT_CELL],
    ["Emma | 2- | | 3", "Name | Test 1 | Test 2 | Test 3\nEmma | 2- | 3 |"],
    ["Emma | 2 | 4", "Name | Test 1 | Test 2 | Test 3\nEmma | 2 | | 4"],
  ])("the figures don't support %s", (claim, passage) => {
    // Just the upper bound is checked, since some of these are contradicted and others left open.
    expect(grade(claim, passage)).toBeLessThan(0.7);
  });

  // Traced for the first row: 7,000 is the one figure that the passage lacks. Without "were" and
  // "in", the claim's other words are "Legal fees" and "2025", which are the row's name and the
  // heading above 5,000. So the cell speaks for another amount. In the second row, the headings
  // are split at " / ", and the part with three cells is taken because the row has three.
  test.each([
    ["Legal fees were 7,000 in 2025.", FEES_ROW],
    ["Legal fees in 2025: 7,000", `in EUR | | / Item | 2024 | 2025\nLegal fees | | 5,000`],
    ["The rent for 2027 is 16,500.", "Year | Rent\n2027 | 16,200"],
    [NOTICE.replace("ninety (90)", "thirty"), `Topic | Rule\nTermination | ${NOTICE}`],
    ["The amount for the Desk lamp A4 (KB-204) is £270.00.", `${CODED_ROW}\n£207.00`],
  ])("the row speaks against %s", (claim, passage) => {
    expect(grade(claim, passage)).toBeLessThan(0.1);
  });

  // Unlike the table above, these claims put the row in words of their own or use another unit. A
  // wrong figure can't then be tied to one cell, and it stays unclear.
  test.each([
    ["Revenue was 12,400 in 2025.", REVENUE_ROW],
    ["Revenue was €13.5 million in 2025.", REVENUE_ROW],
    ["Revenue grew by 15% in 2025.", REVENUE_ROW],
    ["The company had CHF 1.35 million in cash.", CASH_ROW],
    ["Invoice 2026-0391 comes to £6,733.16.", TOTAL_ROW],
    ["Wages were 18,273.44 in the first quarter.", WAGES_ROW],
    ["The notice period is four months.", "Deposit | Notice\n1,800 | 3 months"],
    ["The seller insures the goods at his own expense.", `Topic | Rule\nTermination | ${NOTICE}`],
  ])("a slip in a claim's own words is left open: %s", (claim, passage) => {
    expect(grade(claim, passage)).toBeGreaterThanOrEqual(0.1);
    expect(grade(claim, passage)).toBeLessThan(0.7);
  });
});

// Guards against patterns that backtrack: with 200,000 equal signs, quadratic work would run into
// the test's time limit. The grade itself is of less interest, so one loose bound is enough.
test("a passage with a long run of one sign is judged at once", () => {
  expect(
    grade("The rent is 900 euros.", `The rent is 950 euros.${"§".repeat(200_000)}`),
  ).toBeLessThan(0.7);
});

// The claim is split before "and the", and each clause is a sentence of another passage. The third
// passage shares nothing with either.
test("passages that are judged together support a claim together, each for its own part", () => {
  const passage = `[1] lease.pdf, page 3:\nThe rent is 900 euros.\n\n[2] lease.pdf, page 4:\nThe deposit is 1,800 euros.\n\n[3] notes.pdf, page 1:\nThe caretaker answers within a day.`;
  const answers = judge(
    { claim: "The rent is 900 euros and the deposit is 1,800 euros.", passage },
    {
      supported: SUPPORTED,
      relevant0: relevant(1),
      relevant1: relevant(2),
      relevant2: relevant(3),
    },
  );
  // Support needs each clause to be found somewhere, whereas one clause is enough to make a
  // passage relevant. The third passage gets the middle grade of 0.4, hence the bound of 0.5.
  expect(answers.supported!.noul).toBeGreaterThanOrEqual(0.7);
  expect(answers.relevant0!.noul).toBeGreaterThanOrEqual(0.5);
  expect(answers.relevant1!.noul).toBeGreaterThanOrEqual(0.5);
  expect(answers.relevant2!.noul).toBeLessThan(0.5);
});

// The payment stands in the first row and the city in the second, while the third belongs to
// another supplier. Neither of the first two states the claim alone, so they must merely not be
// ruled out.
test("rows of tables that are judged together each have their part", () => {
  // The headers in brackets and the blank lines separate the passages, so the layout of this text
  // matters.
  const passage = `[1] ledger.pdf, page 1:
Date | Supplier | Amount
04/01/2026 | Rossi & Co. | 1,663.40

[2] suppliers.docx:
Supplier | City
Rossi & Co. | Milan
Milan

[3] ledger.pdf, page 2:
Date | Supplier | Amount
05/02/2026 | Hofmann | 2,750.00`;
  const claim = "Rossi & Co. of Milan was paid EUR 1,663.40 on 4 January 2026.";
  const answers = judge(
    { claim, passage },
    {
      supported: SUPPORTED,
      relevant0: relevant(1),
      relevant1: relevant(2),
      relevant2: relevant(3),
    },
  );
  // The middle grade of 0.4 meets all four bounds: the judge may leave the whole question open,
  // but may not refute it.
  expect(answers.supported!.noul).toBeGreaterThanOrEqual(0.1);
  expect(answers.relevant0!.noul).toBeGreaterThanOrEqual(0.3);
  expect(answers.relevant1!.noul).toBeGreaterThanOrEqual(0.3);
  expect(answers.relevant2!.noul).toBeLessThan(0.5);
});

test("rows of a table are relevant to their sum", () => {
  // The four amounts add up to 5,405.75, which is the sum claimed below.
  const amounts = ["1,663.40", "2,750.00", "980.10", "12.25"];
  const passage = amounts
    .map(
      (amount, at) => `[${at + 1}] a.pdf, page 1:\nSupplier | Amount\nSupplier ${at} | ${amount}`,
    )
    .join("\n\n");
  // Names count from 0 and passages from 1, hence `at + 1` in the question.
  const questions = {
    supported: SUPPORTED,
    ...Object.fromEntries(amounts.map((_, at) => [`relevant${at}`, relevant(at + 1)])),
  };
  // The grades come in the order of the questions, with "supported" first. The last check of this
  // test relies on that.
  const grades = (claim: string) =>
    Object.values(judge({ claim, passage }, questions)).map(({ noul }) => noul);
  // The exact sum and a rounded one must leave support and each row's relevance open. The second
  // argument of `expect` names the sum that failed.
  for (const sum of ["5,405.75", "about 5,400"]) {
    expect(Math.min(...grades(`Altogether, the suppliers got ${sum}.`)), sum).toBeGreaterThan(0.3);
  }
  // A sum that is 1,000 too high must not be supported. Since the judge doesn't add, it isn't
  // expected to refute it either.
  expect(grades("Altogether, the suppliers got 6,405.75.")[0]).toBeLessThan(0.7);
});

const CHAIR = "Article | Price\nChair | 189.00";
const DESK = "Article | Price\nDesk | 549.00";
const START = "The lease begins on 1 June 2026.";

// The results are right but stand in no single passage: 2 × 189 + 549 = 927, which with 21% VAT is
// 1,121.67, and six months from 1 June end on 1 December.
test.each([
  ["Two chairs and a desk cost €1,121.67 with VAT.", CHAIR, DESK, "Prices exclude VAT of 21%."],
  ["So the earliest day on which you can leave is 1 December 2026.", "It lasts six months.", START],
  ["Die Miete beträgt 900 Euro, und Haustiere sind verboten.", "The rent is £900.", "No pets."],
])("what is worked out or put together from several places is left open: %s", (claim, ...texts) => {
  const passage = texts.map((text, at) => `[${at + 1}] a.pdf, page 1:\n${text}`).join("\n\n");
  const questions = Object.fromEntries(texts.map((_, at) => [`relevant${at}`, relevant(at + 1)]));
  // "supported" is taken out so that the rest holds just the passages' relevance, which has a
  // higher lower bound.
  const { supported, ...parts } = judge({ claim, passage }, { supported: SUPPORTED, ...questions });
  expect(supported!.noul).toBeGreaterThanOrEqual(0.1);
  for (const { noul } of Object.values(parts)) expect(noul).toBeGreaterThanOrEqual(0.3);
});

// The second passage depends on the condition that the first one ends with. Passages are read in
// order for support, so the sentence isn't taken to hold by itself.
test("a passage that goes on with another one is not taken for a rule of its own", () => {
  const passage = `[1] lease.docx:\nIf the rent is late:\n\n[2] lease.docx:\nThe tenant pays interest.`;
  const answers = judge(
    { claim: "The tenant pays interest.", passage },
    { supported: SUPPORTED, relevant0: relevant(1), relevant1: relevant(2) },
  );
  expect(answers.supported!.noul).toBeLessThan(0.7);
  // Relevance is judged from each passage alone, and there the sentence matches in full.
  expect(answers.relevant1!.noul).toBeGreaterThanOrEqual(0.5);
});

/**
 * The times stand below "Opens" and "Closes", so the claim that uses them in one sentence names
 * two cells at once.
 */
const TIMETABLE = "Day | Opens | Closes\nMonday | 08:30 | 18:30";

// 17:30 and 5:30 pm are the same time, and a claim may write either. The comparison also forgives
// a difference of exactly 12 hours, for passages that use the 24-hour clock.
test.each([
  ["The office closes at 5:30 pm on Fridays.", "The office closes at 17:30 on Fridays."],
  ["Guests must leave by 11:00 on Mondays.", "Guests must leave by 11 a.m. on Mondays."],
  ["Quiet hours are from 22:00 to 06:00.", "Quiet hours are from 10 pm to 6 am."],
  ["Das Büro ist von 8:30 bis 17 Uhr offen.", "Das Büro ist von 8.30 bis 17.00 Uhr offen."],
  ["On Monday, it is open from 8.30 am to 6.30 pm.", TIMETABLE],
])("nothing speaks against a time of day in another spelling: %s", (claim, passage) => {
  expect(grade(claim, passage)).toBeGreaterThanOrEqual(0.1);
});

// One hour's difference is no matter of spelling, so the rest of the sentence being equal makes it
// a contradiction.
test.each([
  ["The office closes at 18:30 on Fridays.", "The office closes at 17:30 on Fridays."],
  ["Quiet hours are from 10 pm to 7 am.", "Quiet hours are from 10 pm to 6 am."],
])("another time of day speaks against %s", (claim, passage) => {
  expect(grade(claim, passage)).toBeLessThan(0.1);
});

/**
 * The passages from here on are shared by several tables below, with true claims in some and
 * altered ones in others. Changing a figure here means working out the claims again.
 */
const POWER = "Electricity costs 0.45 GBP per kWh; the standing charge is 53.2 pence a day.";
const LEASE = "The lease begins on 1 July 2026 and runs for a fixed term of fifteen (15) years.";
/**
 * The net amount follows from the two figures: 6,589.99 − 1,052.19 = 5,537.80.
 */
const INVOICE =
  "The total amount due is EUR 6,589.99, which includes VAT of EUR 1,052.19. Please pay by 15 April.";
const BUDGET = "The treasurer reported income of 48,200 and expenses of 51,750 for the year.";
const SIGNING = "The Agreement was signed by Northgate Ltd on 14 March 2024 in Rotterdam.";
/**
 * "8:20 h" is a duration, which makes 8.33 hours or 500 minutes, whereas "08:10" is a time of day.
 */
const HOURS_ROW = "Name | Start | Worked\nKeller | 08:10 | 8:20 h";
const SHIPPING = "Shipping costs EUR 4.95, for every order up to EUR 75.";
/**
 * A tracked change within a number: before it the rent was 16,000 and after it 16,200. Both have
 * to be read as whole figures.
 */
const CHANGED_ROW = "Year | Rent\n2027 | 16,{--0--}{++2++}00";
/**
 * Two changed digits, one in a date and one in an amount: 15 March and 150 euros became 16 March
 * and 160 euros.
 */
const CHANGED_DATE = "The fair is on 1{--5--}{++6++} March 2026 and costs 1{--5--}{++6++}0 euros.";
const ORDER_ROW = "Order no. 8812 | 4 May 2026 | £12.50";
/**
 * "3 420" is one number with a space in it, but right behind a month its 3 looks like a day.
 */
const USED = "In January 3 420 kWh were used.";
/**
 * The first day has no month beside it and takes that of the second.
 */
const COURSE = "The course takes place from 1 to 15 July 2026.";
/**
 * Fourteen days, two weeks and ten working days from Monday, 9 November 2026, all lead to 23
 * November.
 */
const PAYABLE = (term: string) => `It is dated 9 November 2026 and must be paid within ${term}.`;
/**
 * "the 20th" has to take its month from the date before it.
 */
const INSTALMENTS = "The first instalment is due on 5 March, and the second on the 20th.";
const MIETE = "Der Mietvertrag beginnt im Oktober. Die Kaution beträgt 2.850,00 Euro.";

// Most figures here can be worked out from the passage: fifteen years are 180 months, 51,750 −
// 48,200 = 3,550, six chairs at 249.90 cost 1,499.40, and 24,600 without 23% VAT is 20,000. The
// judge does no such sums, so it must neither support nor refute them.
test.each([
  ["The unit price is 45p.", POWER],
  ["The standing charge is £0.53 a day.", POWER],
  ["The lease runs for 180 months.", LEASE],
  ["The lease begins on 01/07/2026.", LEASE],
  ["The total amount due is EUR 5,537.80 without VAT.", INVOICE],
  ["Expenses for the year were 3,550 above income.", BUDGET],
  ["Expenses for the year were 7% above income.", BUDGET],
  ["Keller worked 8.33 h.", HOURS_ROW],
  ["Keller worked 500 minutes.", HOURS_ROW],
  ["The rent is EUR 17,400 for the year.", "The rent is EUR 1,450 a month, and due each year."],
  ["Six chairs cost 1,499.40.", "Article | Number | Price\nChair | 6 | 249.90"],
  ["A chair costs 249.90.", "Article | Number | Amount\nChair | 6 | 1,499.40"],
  ["Zwei Stühle kosten 499,80.", "Artikel | Preis\nStuhl | 249,90"],
  ["60% of the power is bought.", "Source | Share\nSolar power | 40%"],
  ["Without VAT, it costs 20,000.", "Article | Price | VAT\nOven | 24,600 | 23%"],
  ["The rent is 2025.50.", "Item | Amount\nRent | 2,025.50"],
  ["Screws cost 66 211,74.", "Article | Prix\nVis | 66 211,7 4"],
  ["The three phases begin in January.", "The phases begin in January, March and on 5 June."],
  ["The rent is 900.", "The rent is due monthly."],
  ["An order of EUR 50 costs EUR 54.95 with shipping.", SHIPPING],
  ["Legal fees were 0 in 2025.", "Item | 2025\nLegal fees | –"],
  ["A chair costs 249 euros.", "Article | Price\nChair | 249.90 euros"],
  ["The lease runs from 1 July 2026 to 30 June 2041.", LEASE],
  ["The agreement was signed before 15 March 2024.", SIGNING],
  ["The agreement was signed after 2023.", SIGNING],
  ["The result improved by 326%.", "in EUR | 2025 | 2024\nResult | 113 | (50)"],
])("a figure in another unit, or one worked out, is no contradiction: %s", (claim, passage) => {
  expect(grade(claim, passage)).toBeGreaterThanOrEqual(0.1);
  expect(grade(claim, passage)).toBeLessThan(0.7);
});

// A claim may cite a clause or an order number that the passage lacks or writes elsewhere. Such a
// number mustn't be taken for a wrong amount.
test.each([
  ["The lease runs for a term of fifteen years (2.1).", LEASE],
  ["The lease runs for a term of fifteen years [2.1, 3.4(a)].", LEASE],
  ["“2.1 The lease begins on 1 July 2026.”", LEASE],
  ["2.1: The lease begins on 1 July 2026.", LEASE],
  ["It ends after a breach of 2.3 or 3.1.", "It ends after a breach of clause 2.3 or clause 3.1."],
  ["Order 8812 is dated 4 May 2026.", ORDER_ROW],
  ["Rechnungsnummer: 4711", "Invoice no. 4711 | Page 1 of 2"],
])("the number of a clause or document is no contradiction: %s", (claim, passage) => {
  expect(grade(claim, passage)).toBeGreaterThanOrEqual(0.1);
});

// The numbers that count as known are gathered from the text before and after its changes, so the
// old figure can be named without being refuted.
test.each([
  ["The rent for 2027 is 16,200.", CHANGED_ROW],
  ["The rent for 2027 was raised from 16,000 to 16,200.", CHANGED_ROW],
  ["On 16 March 2026, the fair costs 160 euros.", CHANGED_DATE],
])("a figure is known before and after one of its digits changed: %s", (claim, passage) => {
  expect(grade(claim, passage)).toBeGreaterThanOrEqual(0.1);
});

// These dates and amounts are right but need a month carried over, a period added, or "January 3
// 420" read as an amount. None may be refuted for want of that reading.
test.each([
  ["January 3 420 kWh were used.", USED],
  ["janvier 3 420", "Mois | kWh\nJanvier | 3 420"],
  ["The course takes place from July 1 to July 15, 2026.", COURSE],
  ["The course takes place on 1 July.", COURSE],
  ["The second instalment is due on 20 March.", INSTALMENTS],
  ["It must be paid by 23 November 2026.", PAYABLE("14 days")],
  ["It must be paid by 23 November 2026.", PAYABLE("two weeks")],
  ["It must be paid by 23 November 2026.", PAYABLE("ten working days")],
])("a month may have several days, or an amount: %s", (claim, passage) => {
  expect(grade(claim, passage)).toBeGreaterThanOrEqual(0.1);
});

// Paraphrases, other languages and claims that are simply false all end up here. Without a
// sentence in common, the judge has nothing to compare a figure or a "not" with.
test.each([
  ["You can leave the flat after three months.", NOTICE],
  ["An oral termination isn't enough.", NOTICE],
  ["The contract may be cancelled in writing by each of the two sides.", NOTICE],
  ["Beide Seiten können den Vertrag mit einer Frist von drei Monaten kündigen.", NOTICE],
  ["The tenant has to put down a security before he moves in.", MIETE],
  ["Der Vertrag gilt erst ab dem Herbst, und nicht schon ab dem Sommer.", MIETE],
  ["Payment is expected no later than 15/04/2026.", INVOICE],
  ["The club spent more than it earned.", BUDGET],
  ["The deadline for transferring money to the landlord falls at the beginning.", RENT],
  ["Keller finds the rent too high.", "The rent is 900 euros.{>>Keller: I find this too high.<<}"],
])("other words or another language are no contradiction: %s", (claim, passage) => {
  // Wrong claims are among these, so the upper bound matters as much as the lower.
  expect(grade(claim, passage)).toBeGreaterThanOrEqual(0.1);
  expect(grade(claim, passage)).toBeLessThan(0.7);
});

// The counterpart to the tables above: with the same passages, one figure that fits no reading is
// a contradiction. 16,500 is neither the old rent of 16,000 nor the new one of 16,200.
test.each([
  ["The lease ends on 1 June 2027.", "The lease ends on 1 July 2027."],
  ["Die Kaution beträgt 2.580 Euro.", MIETE],
  ["The rent for 2027 is 16,500.", CHANGED_ROW],
  ["In January 3 240 kWh were used.", USED],
  ["The course takes place from July 2 to July 15, 2026.", COURSE],
])("another figure or subject speaks against %s", (claim, passage) => {
  expect(grade(claim, passage)).toBeLessThan(0.1);
});

// Many of these claims are false, yet the passage has no sentence with the same other words, so
// they stay unclear. "4 kg" against "4.6 kg" could also be a figure that was cut off, which counts
// as no other figure.
test.each([
  ["The exponent of the area is 0.64.", "Qp = k · A⁰.⁷⁴ · (1 − 0.38 f)"],
  ["Either party may end the lease with 30 days' notice.", NOTICE],
  ["The period is 100 days.", "The period is one hundred and twenty days."],
  ["It was sold to Acme Ltd. Keller pays 950 euros.", "Keller pays 900 euros."],
  ["Le bail dure 4 ans.", "Le bail du 5 mai 2020 dure trois ans."],
  ["The deposit is 1,800 euros.", RENT],
  ["The rent includes heating.", "The rent {--includes heating--} is due monthly."],
  ["The standing charge is 61 pence a day.", POWER],
  ["The lease runs for a term of ten years.", LEASE],
  ["The lease runs for a term of ten years (2.1).", LEASE],
  ["The lease begins on 11 July 2026.", LEASE],
  ["The total amount due is EUR 6,859.99.", INVOICE],
  ["The income for the year was 42,800.", BUDGET],
  ["The agreement was signed on 14 May 2024.", SIGNING],
  ["The agreement was signed in March 2025.", SIGNING],
  ["Ferritin was 81 \u00b5g/L.", "Test | Result | Unit\nFerritin | 18 | \u03bcg/L"],
  ["Weber turned 48.", "The car seats 5."],
  ["Keller worked 9.5 h.", HOURS_ROW],
  ["A box weighs 4 kg.", "Article | Weight\nBox | 4.6 kg"],
  ["Delivery to the islands costs 83.20.", MIETE],
  ["The caretaker cleans the stairs and the windows every week.", INVOICE],
  ["Trout swim in the river until the first snow falls.", "The kestrel hovers over the road."],
  ["On 16 March 2026, the fair costs 170 euros.", CHANGED_DATE],
  ["Order 8821 is dated 4 May 2026.", ORDER_ROW],
  ["The second instalment is due on 25 March.", INSTALMENTS],
  ["It must be paid by 27 November 2026.", PAYABLE("14 days")],
  ["The tenant may sublet the flat.", "2. ~~The tenant may sublet the flat.~~ Pets are allowed."],
])("what no sentence of the passage says otherwise is left open: %s", (claim, passage) => {
  expect(grade(claim, passage)).toBeGreaterThanOrEqual(0.1);
  expect(grade(claim, passage)).toBeLessThan(0.7);
});

/**
 * Neither bracket stands right behind a figure and its unit, as "wide" comes between. Both may
 * therefore be left out by a claim.
 */
const WIDTH = "The column (without its frame) is 96 mm wide (see below), and 40 cm high.";

// The first claim lacks the brackets and the second has them, so the passage's sentence is
// compared in both forms. "30 days" against "3 days" shows again that a factor of ten isn't a
// matter of scale.
test.each([
  ["The column is 86 mm wide, and 40 cm high.", WIDTH],
  ["The column (without its frame) is 96 mm wide (see below), and 60 cm high.", WIDTH],
  ["The card can be used abroad.", "It is blue. The card cannot be used abroad."],
  ["3.1 The buyer pays within 60 days.", "3.1 The buyer pays within 30 days."],
  ["Le bail dure 4 ans.", "Le bail dure 3 ans. Il commence en mai."],
  [
    "Die Miete beträgt 1.250,50 Euro.",
    "Die Miete beträgt 1.350,50 Euro. Sie ist am Ersten fällig.",
  ],
  ["It was signed on 14 May 2024.", "It was signed on 14 March 2024."],
  ["It takes 30 days.", "It takes 3 days."],
])("a sentence with one other figure, or a “not”, speaks against %s", (claim, passage) => {
  expect(grade(claim, passage)).toBeLessThan(0.1);
});

// Each row has a reason why a differing figure or "not" doesn't count. 6 months stands elsewhere
// in the sentence; 96 rounded to one digit is 100; "2025/26" shortens a year; and "(morning and
// evening)" is right behind a figure with its unit, so it can't be dropped. With two unknown
// figures, as in the second row, no contradiction is looked for.
test.each([
  ["The lease lasts 6 months.", "The lease lasts 5 months, and 6 months for students."],
  ["It takes 5 months, or 3 months in May.", "It takes 6 months, or 2 months in May."],
  ["The dose is 10 mg.", "The dose is 5 mg (morning and evening)."],
  ["The price is €121.", "The price is €100 (plus 21% VAT)."],
  ["The ship is about 100 metres long.", "The ship is about 96 metres long."],
  ["Profit was 4.9 million.", "Profit was 4.85 million."],
  ["Interest is 1 %.", "Interest is 0.9 %."],
  ["It was signed in May.", "It was signed in March."],
  ["It was signed on 14 May.", "It was signed on 14 May 2024."],
  ["It is open until 5:30.", "It is open until 17:30."],
  ["The budget for 2025/2026 is approved.", "The budget for 2025/26 is approved."],
  ["The tenant is not liable.", "If he is late:\n- The tenant is liable."],
  ["The tenant may sublet.", "The tenant may {++not ++}sublet."],
  ["8. The patch doubles in size.", "3. The patch doubles in size."],
  ["Dogs are not allowed.", "[ ] Dogs are allowed.\n[x] Dogs are not allowed."],
  ["The rent is 10,800.", "Item | Monthly amount\nThe rent | 900"],
  ["Enquiries of Spain: 150", "Rights | Enquiries | Treaty | Enquiries\nSpain | 268 | Spain | 153"],
  ["The share of Malta was 1.1.", "Country | Share\nMalta | 1.1"],
])("no sentence speaks against %s", (claim, passage) => {
  expect(grade(claim, passage)).toBeGreaterThanOrEqual(0.1);
  expect(grade(claim, passage)).toBeLessThan(0.7);
});

// The same claims would be refuted by the first passage alone, but a second one may change it: 5
// years extended by 2 make 7. With more than one passage, no contradiction is sought.
test.each([
  ["The lease lasts 7 years.", "The lease lasts 5 years.", "It is extended by 2 years."],
  ["The tenant may not sublet.", "The tenant may sublet.", "Instead of clause 4: No subletting."],
])("what several passages are cited for may be worked out from them: %s", (claim, ...texts) => {
  const passage = texts.map((text, at) => `[${at + 1}] a.pdf, page 1:\n${text}`).join("\n\n");
  const questions = { supported: SUPPORTED, relevant0: relevant(1), relevant1: relevant(2) };
  // The same range applies to support and to both relevance grades, so neither passage may be
  // found to state the claim or be dismissed.
  for (const { noul } of Object.values(judge({ claim, passage }, questions))) {
    expect(noul).toBeGreaterThanOrEqual(0.3);
    expect(noul).toBeLessThan(0.7);
  }
});
