/*
 * Holds conversations with quotingModel and checks the text that it answers in the end. A helper
 * runs the tools that the model calls and puts calls and results into the message list, which the
 * model gets again until it gives text. By default the tools work on a few documents in memory;
 * many tests put one fixed result in their place, so that only the choice among its lines is
 * tested. Such results have to keep to the format that passagesIn reads: target, tab and text,
 * with lines in brackets above the rows of tables. A few tests call quotingModel or bestQuotes
 * directly.
 */
import { describe, expect, test } from "vitest";
import type { Message } from "../gateway/conversation.ts";
import { wordsOf } from "../text/words.ts";
import { quotingModel } from "./quoting-model.ts";
import { bestQuotes } from "./ranking.ts";

/**
 * The position of a text decides its block, page or line number, and tests cite these. Add new
 * texts at the end of a document, or the citations below no longer fit. An empty text in a
 * Markdown document is a blank line, which ends a paragraph when the document is read.
 */
const DOCUMENTS: Record<string, string[]> = {
  "contracts/lease.pdf": [
    "This lease is made between Maria Keller (landlord) and Jonas Brandt (tenant) for the flat at 12 Linden Street.",
    "2. Rent",
    "The monthly rent is CHF 1,850, heating included. The rent is due on the first day of each month.",
    "The tenant pays a deposit of CHF 3,700 before moving in. The deposit is returned within 30 days after the end of the lease.",
    "5. Termination",
    "Either party may terminate the lease with three months' written notice.",
    "7. Parking",
    "One space in the courtyard belongs to the flat.",
    "Subletting needs the landlord's consent.",
    "8. Garden",
    "The garden is open to all tenants.",
  ],
  "notes/meeting.md": [
    "# Launch",
    "",
    "We decided to move the launch of the rent calculator to 15 September 2026.",
    "The **marketing budget** is 40,000 euros, see [the plan](plan.md).",
  ],
  "cleaning.pdf": [
    "§ 6 Place of jurisdiction",
    "The place of jurisdiction is Kassel.",
    "Article 7 Written form",
    "Changes of this agreement need the written form.",
  ],
  "miete.md": [
    "Der Vertrag endet am 31. März 2027 mit der Übergabe der Wohnung.",
    "",
    "Die Miete beträgt ca. 900 Euro.",
    "",
    "24. Dezember 2026: Das Büro ist geschlossen. Schreiben Sie an max_m_muster@example.org.",
  ],
  "asia.pdf": [
    "家賃は毎月末日までに支払う。敷金は二十万円とする。",
    "租金每月支付。押金为三千元。",
  ],
  "report.pdf": [
    "We have decided to open a second warehouse in Gdansk. It will start operating in February 2027.",
    "The first warehouse employs 60 people, who are paid above the usual rates.",
    "Warehouse robots 4 CHF 90,000",
    "The Owner insures the building.",
  ],
};

/** Each document's passages, five a page, as the agent's tools write them. */
const PASSAGES = Object.entries(DOCUMENTS).flatMap(([path, texts]) =>
  texts.map((text, index) => {
    // Indexes 0 to 4 are on page 1 and 5 to 9 on page 2, so the eleventh text of the lease is
    // block b10 on page 3. Blocks are counted through the document and don't begin again on each
    // page.
    const page = 1 + Math.floor(index / 5);
    return { path, page, line: `${path}#page=${page}&block=b${index}\t${text}` };
  }),
);

/**
 * Stands in for the agent's tools. A name that none of the conditions catches is treated as a
 * search by words, which looks at the query only and so narrows nothing down to a folder or
 * document.
 */
function runTool(name: string, args: Record<string, string | number>): string {
  // Lists scan.pdf too, which has no entry in DOCUMENTS, so that there is a document that can be
  // named but not read.
  if (name === "find") return [...Object.keys(DOCUMENTS), "scan.pdf"].join("\n");
  // The person picks the second option, whatever is offered. The cast is needed because the
  // arguments are typed as strings and numbers, while the options are a list.
  if (name === "ask") return `The person answered: ${(args.options as unknown as string[])[1]}`;
  // Without a range everything is read, as no document here has anywhere near 99 pages.
  if (name === "read")
    return read(String(args.path), Number(args.from ?? 1), Number(args.to ?? 99));
  if (name === "grep") {
    // Tested against what stands behind the tab, so that a pattern can't match the path or the
    // block number.
    const pattern = new RegExp(String(args.pattern), "i");
    return PASSAGES.filter(({ line }) => pattern.test(line.split("\t")[1] ?? ""))
      .map(({ line }) => line)
      .join("\n");
  }
  const wanted = String(args.query).split(" ");
  // One shared word is enough to be found. Many passages that don't answer come along that way,
  // and picking the right one is left to the model.
  const found = PASSAGES.filter(({ line }) =>
    wordsOf(line.split("\t")[1] ?? "").some((word) => wanted.includes(word)),
  );
  // Each search names the unsearched document again. The test that wants it told only once in a
  // conversation relies on this.
  const left = "Not searched: scan.pdf (it has only pictures, and no text).";
  return [`${found.length} passages found. ${left}`, ...found.map(({ line }) => line)].join("\n");
}

/**
 * Gives text files as numbered lines and other documents as lines with a target, the two formats
 * that passagesIn tells apart by the first line. The range of pages has no effect on text files.
 */
function read(path: string, from: number, to: number): string {
  if (path.endsWith(".md")) {
    const lines = DOCUMENTS[path]!.map((text, index) => `${index + 1}\t${text}`);
    // The first line has to hold an example with “#” and “lines=1-9”. From it passagesIn takes the
    // target up to “lines=” and adds the numbers of each paragraph, such as 3-4 for two lines
    // without a blank one between them.
    return [`${path}. Cite lines like this: ${path}#page=1&lines=1-9`, ...lines].join("\n");
  }
  // Has no tab, and so gives no passage. The answer can only pass the sentence on.
  if (path === "scan.pdf") return "scan.pdf can't be read: it has only pictures, and no text.";
  const lines = PASSAGES.filter((one) => one.path === path && one.page >= from && one.page <= to);
  return [`${path}, some pages.`, ...lines.map(({ line }) => line)].join("\n");
}

/**
 * Leaves out “ask”, so that by default the model has to put a question to the person into its
 * answer. The test that wants the tool used adds it.
 */
const ALL_TOOLS = ["read", "ls", "find", "grep", "search_documents"];

/** Holds a conversation and gives the last answer, with the tools that led to it. */
function converse(questions: readonly string[], tools = ALL_TOOLS, run = runTool) {
  // One list for all questions, so that a later question is answered with the earlier questions,
  // results and answers before it.
  const messages: Message[] = [];
  let used: string[] = [];
  let answer = "";
  for (const text of questions) {
    messages.push({ kind: "person", text });
    // Emptied for each question, so that what is returned belongs to the last one only.
    used = [];
    // A round that only calls tools leaves the answer empty. Its results are then in the list, and
    // the model is asked again.
    for (answer = ""; !answer; ) {
      // Fails the test when five calls have led to no text, where a model that keeps on searching
      // would otherwise never end.
      expect(used.length).toBeLessThan(5);
      for (const part of quotingModel({ messages, tools })) {
        if (part.kind === "text") {
          answer += part.text;
          messages.push({ kind: "model", text: part.text });
          continue;
        }
        // Unique because the list grows by two with each call: after the first question come “call
        // 1” and “call 3”.
        const id = `call ${messages.length}`;
        used.push(part.name);
        const result = run(part.name, part.arguments as Record<string, string>);
        const args = JSON.stringify(part.arguments);
        messages.push({ kind: "call", id, name: part.name, arguments: args });
        messages.push({ kind: "result", callId: id, text: result });
      }
    }
  }
  return { answer, used, quotes: [...answer.matchAll(/“(.*?)” \[\d+\]\((\S+)\)/g)] };
}

/**
 * The first quote of the last answer, or undefined if that answer has none. The earlier questions
 * only lead up to it.
 */
const quoteOf = (...questions: string[]) => converse(questions).quotes[0]?.[1];

test("an answer quotes the sentence word for word, cites its place and says that it only quotes", () => {
  const { answer, used } = converse(["When is the rent due?"]);
  // The passage also has a sentence with the amount of the rent, which must not be quoted along
  // with this one. The [1] counts the quotes and isn't the page.
  expect(answer).toContain(
    "“The rent is due on the first day of each month.” [1](contracts/lease.pdf#page=1&block=b2)",
  );
  expect(answer).toContain("I only quote");
  expect(used).toEqual(["search_documents"]);
});

// Several answers lack the question's own words: “cancel” has to lead to “terminate”, and the
// courtyard is about parking only through the heading above it. Others check where a sentence
// ends, as the full stops in “31. März”, “ca. 900” and “24. Dezember” end none. The Markdown of
// the marketing budget is to be gone from the quote, while the underscores within the e-mail
// address have to stay.
test.each([
  ["Who is the landlord?", "Maria Keller (landlord)"],
  ["How much is the rent?", "CHF 1,850"],
  ["How long is the notice period?", "three months' written notice"],
  ["Can I cancel the contract?", "may terminate the lease"],
  ["What does the lease say about parking?", "One space in the courtyard"],
  ["What is the marketing budget?", "The marketing budget is 40,000 euros, see the plan."],
  ["Can I sublet the flat?", "Subletting needs"],
  ["Hi, when is the rent due", "The rent is due"],
  ["How do you terminate the lease?", "Either party may terminate"],
  // The answer stands in the sentence after the one that has the question's words.
  ["When will the warehouse in Gdansk open?", "It will start operating in February 2027."],
  ["What do the warehouse robots cost?", "Warehouse robots 4 CHF 90,000"],
  ["Wann endet der Vertrag?", "Der Vertrag endet am 31. März 2027 mit der Übergabe der Wohnung."],
  ["Wie hoch ist die Miete?", "Die Miete beträgt ca. 900 Euro."],
  ["Wann ist das Büro geschlossen?", "24. Dezember 2026: Das Büro ist geschlossen."],
  ["Wie ist die Adresse von muster@example.org?", "an max_m_muster@example.org."],
  ["Parking?", "One space in the courtyard"],
  ["Change of agreements?", "Changes of this agreement"],
])("%s", (question, expected) => {
  expect(quoteOf(question)).toContain(expected);
});

test.each([
  ["Where is the place of jurisdiction?", "The place of jurisdiction is Kassel."],
  ["What needs the written form?", "Changes of this agreement need the written form."],
])("a heading with its number is no answer: %s", (question, expected) => {
  // Compares the whole list, so the heading may not even come second. “§ 6 Place of jurisdiction”
  // has all the words of the question, but without its number it is just three words that end no
  // sentence.
  expect(converse([question]).quotes.map(([, text]) => text)).toEqual([expected]);
});

test.each(["What is the notice period?", "How long is the notice period?"])(
  "a length of time answers when it is that of the thing asked about: %s",
  (question) => {
    // The first passage has two lengths of time and the word “notice” as well, so neither is
    // enough to decide. Twelve and six months are how long the agreement runs; only the 30 days
    // belong to the notice.
    const passages = [
      "The agreement runs for twelve months. It then renews for further periods of six months unless one party gives notice.",
      "Either party may end this agreement by giving the other 30 days’ notice in writing.",
    ].map((text, index) => `terms.docx#page=1&block=b${index}\t${text}`);
    const { quotes } = converse([question], ALL_TOOLS, () =>
      ["2 passages found.", ...passages].join("\n"),
    );
    expect(quotes[0]?.[1]).toContain("30 days’ notice");
  },
);

test.each(["When is the invoice due?", "What is the due date of the invoice?"])(
  "the date of a document isn't taken for the day on which something is due: %s",
  (question) => {
    // Has the very word “date” that the second question uses, and a full date besides. The name of
    // the file speaks for both lines alike, since both come from the same invoice.
    const date = "Invoice%207.pdf#page=1&block=b1\tTo: Ada Lind Date: 1 July 2026";
    const due = "Invoice%207.pdf#page=1&block=b2\tThe amount is due on 22 July 2026.";
    const { quotes } = converse([question], ALL_TOOLS, () =>
      ["2 passages found.", date, due].join("\n"),
    );
    expect(quotes[0]?.[1]).toContain("The amount is due");
  },
);

test("a “when” behind another question word gives a condition, and asks for no time", () => {
  // This passage has a length of time, “within two weeks”, which would speak for it if the
  // question were taken to ask for a time. Otherwise the two differ mainly in “with” and
  // “without”.
  const found = [
    "rules.pdf#page=1&block=a1\tA pupil who misses a test with an excuse writes it within two weeks.",
    "rules.pdf#page=1&block=a2\tA pupil who misses a test without an excuse gets the mark F.",
  ];
  const question = "What happens when a pupil misses a test without an excuse?";
  const { quotes } = converse([question], ALL_TOOLS, () =>
    ["2 passages found.", ...found].join("\n"),
  );
  // The other passage may be quoted too; it is enough that this one is among the quotes.
  expect(quotes.map(([, text]) => text)).toContainEqual(expect.stringContaining("the mark F"));
});

test("a search is repeated until all documents have been read", () => {
  // The first two searches find a document that is still being read, and the third reaches
  // runTool. That makes three calls, which stays below the limit in converse.
  let searches = 0;
  const { used, quotes } = converse(["When is the rent due?"], ALL_TOOLS, (name, args) =>
    ++searches < 3
      ? "No passages found in 1 document. Not searched: lease.pdf (still being read; search again in a moment)."
      : runTool(name, args),
  );
  expect(used).toEqual(Array(3).fill("search_documents"));
  expect(quotes[0]?.[1]).toContain("The rent is due");
});

test("a question may go on from the one before, and ask for more", () => {
  const questions = ["When is the rent due?", "And how much is it?", "What about the deposit?"];
  // “It” has to be taken for the rent of the question before, as the second question names nothing
  // itself.
  expect(quoteOf(...questions.slice(0, 2))).toContain("CHF 1,850");
  expect(quoteOf(...questions)).toContain("a deposit of CHF 3,700");
  // Here “it” is the deposit, from the third question, and no longer the rent.
  expect(quoteOf(...questions, "When do I get it back?")).toContain("returned within 30 days");
  // The garden's sentence was the first answer, so asking for more must not bring it again.
  const more = converse(["Who may use the garden?", "anything else?"]);
  expect(more.answer).not.toContain("The garden is open to all tenants.");
});

test("what the app puts before a question narrows it down and is no part of it", () => {
  // Selects a folder, which stands for all documents below it.
  const selection =
    "<selected-documents>\nThe person selected these.\n- notes/\n</selected-documents>\n\n";
  const viewer =
    '<viewer-context>\nThe Veltrane PDF viewer is open with "contracts/lease.pdf", showing page 1.\n</viewer-context>\n\n';
  // The open lease speaks of rent as well, but the selected folder goes before what the viewer
  // shows. The answer therefore comes from the meeting notes.
  expect(quoteOf(`${viewer}${selection}What about the rent?`)).toContain("rent calculator");
  expect(converse(["What are the meeting notes about?"]).answer).toContain(
    "“We decided to move the launch of the rent calculator to 15 September 2026.” [1](notes/meeting.md#page=1&lines=3-4)",
  );
  // “This document” is the one open in the viewer. The answer says what it can't do, and still
  // quotes from that document.
  const overview = converse([`${viewer}Can you summarise this document?`]);
  expect(overview.answer).toContain("I can't summarise");
  expect(overview.quotes[0]?.[2]).toContain("contracts/lease.pdf");
  // The last message is nothing but a notice. An answer with a quote shows that the question
  // before it still counts.
  expect(
    quoteOf("What is due?", "<document-restored>\nA notice.\n</document-restored>"),
  ).toBeDefined();
});

// Messages that are answered without a quote: greetings, thanks, changes to files, comparisons,
// questions about the app or the list of documents, a document without text, and a search that
// finds nothing fitting.
test.each([
  ["Hello!", "quote the passages"],
  ["thanks, great", "You're welcome"],
  ["Please replace CHF by EUR in the lease", "I have left your files as they are"],
  ["Compare the two leases", "I can't compare them"],
  ["Can you tell me how the two leases differ?", "I can't compare them"],
  ["What are the differences between lease.pdf and cleaning.pdf?", "I can't compare them"],
  ["How do I connect a model?", "Settings"],
  ["Which documents do I have here?", "- notes/meeting.md"],
  ["What does scan.pdf say?", "scan.pdf can't be read: it has only pictures"],
  ["Is there a swimming pool?", "I found no passage about “swimming” or “pool”"],
])("%s", (question, expected) => {
  const { answer, quotes } = converse([question]);
  expect(answer).toContain(expected);
  expect(quotes).toEqual([]);
});

test("of several versions of a document that say the same, one is quoted", () => {
  // Only the sentence in the middle has the word of the topic, so the quote also has to leave out
  // its neighbours.
  const passages = ["a.pdf", "b.pdf"].map((path) => ({
    target: `${path}#page=1&block=b1`,
    text: "The office is old. The fee is 5 euros. It rains.",
    isHeading: false,
  }));
  const topic = { words: [{ stem: "fee", weight: 1 }] };
  // The limit leaves room for the second document, and the interest is the same for both. Only
  // their equal wording keeps the list at one quote.
  const quotes = bestQuotes(passages, topic, { limit: 3, interest: () => 1 });
  expect(quotes.map(({ text }) => text)).toEqual(["The fee is 5 euros."]);
});

test("what many documents say alike is quoted rather than a passage with one rarer word", () => {
  // “Guide” stands in one passage of 21, so a weight by rarity alone would favour the plan. The
  // papers have “mill”, “closed” and “fire”, but each of these is common here.
  const papers = Array.from(
    { length: 20 },
    (_, index) => `papers/${index}.docx#page=1&block=b1\tThe mill closed after a fire.`,
  );
  const plan = "plan.docx#page=1&block=b2\tThank the guide at the mill.";
  const { answer } = converse(
    ["Does a guide say that the mill closed after a fire?"],
    ALL_TOOLS,
    () => ["21 passages found.", ...papers, plan].join("\n"),
  );
  // The dot matches no line break, so the quote has to follow directly on the one line that
  // introduces it.
  expect(answer).toMatch(/^.*\n\n“The mill closed after a fire.”/);
});

test("a question about Emma Clarke isn't answered from Emma Clark's paper", () => {
  // The names stand only in the paths, where %20 is a space, and they differ by one letter. Were
  // they compared by their beginnings, both papers would fit.
  const papers = [
    "papers/Emma%20Clark.docx#page=1&block=b1\tThe pond is one metre deep.",
    "papers/Emma%20Clarke.docx#page=1&block=b1\tThe pond is two metres deep.",
  ];
  const { answer } = converse(["How deep is the pond that Emma Clarke measured?"], ALL_TOOLS, () =>
    ["2 passages found.", ...papers].join("\n"),
  );
  expect(answer).toContain("two metres");
  expect(answer).not.toContain("one metre");
});

test("what a list says about somebody is found, also when their own paper bears their name", () => {
  // In the Word table each cell is a block of its own, and the line above it holds the whole row.
  // The quote is therefore “6 | Emma Clark | 17”, though block b2 has only the name. The headings
  // go for both rows, as a line for a row doesn't end them.
  const found = [
    "papers/Emma%20Clark.docx#page=1&block=b1\tName: Emma Clark",
    "(columns: No. | Name | Total)",
    "(row: 6 | Emma Clark | 17)",
    "marks.docx#page=1&block=b2\tEmma Clark",
    "(row: 7 | Emma Clarke | 22)",
    "marks.docx#page=1&block=b3\tEmma Clarke",
  ];
  const answerTo = (question: string) =>
    converse([question], ALL_TOOLS, () => ["3 passages found.", ...found].join("\n")).answer;
  expect(answerTo("What is Emma Clark's total?")).toMatch(/^.*\n\n“6 \| Emma Clark \| 17”/);
  expect(answerTo("What is Emma Clark's total?")).not.toContain("Emma Clarke");
  // With its ending the name means the document, and no longer the pupil. The total stands in
  // another document and so has to stay out.
  expect(answerTo("What is the total in Emma Clark.docx?")).not.toContain("17");
});

test("whoever has a figure in the column that the question names is quoted, and it is said when there are more", () => {
  // The figures are chosen to stand in wrong columns too: 15 is also a content mark and a running
  // number, and 10 is a running number, a content mark and part of the heading “Language (10)”.
  const rows = [
    "1 | Samuel Day | 15 | 8 | 23",
    "10 | Amelia Hughes | 19 | 7 | 26",
    "15 | Ava Lind | 8 | 4 | 12",
    "23 | George Pappas | 19 | 10 | 29",
    ...["Tom Baker", "Liam West", "Mei Lin"].map((name, at) => `${at + 3} | ${name} | 10 | 5 | 15`),
  ];
  const answerTo = (question: string, found = rows) =>
    converse([question], ALL_TOOLS, () =>
      [
        "7 passages found.",
        "(columns: No. | Name | Content (20) | Language (10) | Total (30))",
        ...found.flatMap((row, at) => [`(row: ${row})`, `marks.docx#page=1&block=b${at}\t${row}`]),
      ].join("\n"),
    );
  const quotesFor = (question: string) => answerTo(question).quotes.map(([, text]) => text);
  // Three rows have 10 for content and Amelia Hughes has it as her number. Only George Pappas has
  // it under “Language”.
  expect(quotesFor("Who got 10 for language?")).toEqual([rows[3]]);
  // The last three rows, with 10 and 5 that make 15. Samuel Day, with 15 for content, and Ava
  // Lind, whose number is 15, don't count.
  expect(quotesFor("Who has 15 marks in total?")).toEqual(rows.slice(4));
  const more = "There are more such passages";
  expect(answerTo("Who has 15 in total?").answer).not.toContain(more);
  // Three fitting rows are quoted without a remark. A fourth is enough for the answer to say that
  // there are more.
  const withFour = [...rows, "30 | Ethan Will | 8 | 7 | 15"];
  expect(answerTo("Who has 15 in total?", withFour).answer).toContain(more);
});

describe("a list of marks", () => {
  // The first table has two rows of headings, joined by “ / ”. Its fourth column is thus “Essay”
  // and “Content (20)”, and its fifth “Essay” and “Language (10)”. The line “(text)” ends the
  // headings of the table before it, so that the note about Carl isn't taken for a row of it.
  const found = [
    "(columns: Name | Test 1 | Test 2 | Essay | Essay / | | | Content (20) | Language (10))",
    "marks.docx#page=1&block=a1\tAnna Lenz | 2- | 1 | 14 | 5",
    "marks.docx#page=1&block=a2\tBela Orban | absent | 2 | 10 | 9",
    "marks.docx#page=1&block=a3\tCarl Busch | 1 | absent | 12 | 10",
    "marks.docx#page=1&block=a4\tDina Saleh | 2 | 1- | 5 | A",
    "marks.docx#page=1&block=a5\tEmil Roth | 3 | | 12 | 9",
    "(columns: No. | Group | Points)",
    "groups.md#page=1&lines=3-3\t1 | Anna, Bela | 34",
    "groups.md#page=1&lines=4-4\t34 | Carl | 21",
    "(columns: Name | Essay | Test | Oral)",
    "Marks%208B.md#page=1&lines=3-3\tIvo Maric | B | A | C",
    "Marks%208B.md#page=1&lines=4-4\tJon Falk | A | B | C",
    "(columns: Class | Test | Room)",
    "plan.md#page=1&lines=3-3\t8B | Monday | 12",
    "(text)",
    "notes.txt#page=1&lines=1-1\tCarl wrote the essay in class 8B.",
    "worksheet.pdf#page=1&block=b1\tQuestion 2 (5 marks)",
  ];
  const answerTo = (...questions: string[]) =>
    converse(questions, ALL_TOOLS, () => ["12 passages found.", ...found].join("\n"));
  // Nearly every figure also stands where it isn't meant. Anna has her 1 in test 2 and Carl his in
  // test 1, and “2-” is no 2. Dina's A is for language, which is part of the essay, so she follows
  // Jon. For “8B” in the question about the test, the file's name tells the class. The group with
  // 34 points must not be confused with the one numbered 34.
  test.each([
    ["Who got a 1 in test 1?", ["Carl"]],
    ["Who got a 1 in test 2?", ["Anna"]],
    ["Who got a 1- in test 2?", ["Dina"]],
    ["Who got a 2 in test 1?", ["Dina"]],
    ["Who was absent in test 1?", ["Bela"]],
    ["Who has 10 for language?", ["Carl"]],
    ["Who has 5 marks for content?", ["Dina"]],
    ["Who got an A in the essay?", ["Jon", "Dina"]],
    ["Who in 8B got an A in the test?", ["Ivo"]],
    ["What did Carl in 8B write?", ["Carl wrote"]],
    ["How many marks is question 2?", ["Question 2"]],
    ["What gives 34 points?", ["1 \\| Anna"]],
  ])("%s", (question, beginnings) => {
    const { quotes } = answerTo(question);
    // The list has to fit in length and order, so one row too many fails as well. The beginnings
    // are patterns, which is why the bar in “1 \\| Anna” is escaped.
    expect(quotes.map(([, text]) => text)).toEqual(
      beginnings.map((beginning) => expect.stringMatching(`^${beginning}`)),
    );
  });
  test("a class that stands once for several rows counts for each of them", () => {
    // The class stands only in the first row of each group. For the rows below, their first cell
    // is empty and the class follows the headings behind “ / ”, from where columnsOf fills it in.
    // Ben Carter has his A in the test, and Noah Fischer belongs to 8A, so neither may be quoted.
    const rows = [
      "(columns: Class | Name | Essay | Test)",
      "(row: 8B | Emma Clark | A | D)",
      "all.docx#page=1&block=c1\t8B",
      "(columns: Class | Name | Essay | Test / 8B)",
      "(row: | Ben Carter | B | A)",
      "all.docx#page=1&block=c2\tBen Carter",
      "(row: | Omar Aziz | A | C)",
      "all.docx#page=1&block=c3\tOmar Aziz",
      "(columns: Class | Name | Essay | Test / 8A)",
      "(row: | Noah Fischer | A | C)",
      "all.docx#page=1&block=c4\tNoah Fischer",
    ];
    const { quotes } = converse(["Who in class 8B got an A in the essay?"], ALL_TOOLS, () =>
      ["4 passages found.", ...rows].join("\n"),
    );
    expect(quotes.map(([, text]) => text)).toEqual([
      "8B | Emma Clark | A | D",
      "| Omar Aziz | A | C",
    ]);
  });
  test("all who have the name are quoted, whatever their marks", () => {
    const namesake = "8b.docx#page=1&block=c1\tAnna Lenz | 4 | 3 | 12 | 6";
    // The headings are repeated because each table brings its own. The two pupils have different
    // marks in test 1, and the question doesn't tell which of them is meant.
    const results = ["2 passages found.", ...found.slice(0, 2), found[0]!, namesake].join("\n");
    const { quotes } = converse(["What did Anna Lenz get in test 1?"], ALL_TOOLS, () => results);
    expect(quotes).toHaveLength(2);
  });
});

test("what somebody else does is part of the question, as in “When should Jack see me?”", () => {
  // The first passage has Jack and a date in its text, while the second has his name only in its
  // path. “See me” has to count as words of the question for the second to win.
  const found = [
    "received.docx#page=1&block=b1\tJack Miller | 11 November | late",
    "Jack%20Miller.docx#page=1&block=b2\tPlease see me on Tuesday at 14:15.",
  ];
  const quotesFor = (question: string) =>
    converse([question], ALL_TOOLS, () => ["2 passages found.", ...found].join("\n")).quotes;
  expect(quotesFor("When should Jack see me?").map(([, text]) => text)).toEqual([
    "Please see me on Tuesday at 14:15.",
  ]);
  // Here “see” only belongs to how the person asks, so it must not lead to the passage with “see
  // me”.
  expect(quotesFor("I need to see when Jack was late")[0]?.[1]).toContain("11 November");
});

test.each([
  ["Who got a 5?", "Paul Roth | 5"],
  ["Whose essay was handed in on 5 November?", "Olivia Grant | 5 November"],
])("the 5 of “5 November” is no mark, but a day: %s", (question, expected) => {
  // Both rows have a 5. Neither question may bring the other's row: a mark of 5 is no day, and the
  // day is no mark.
  const found = [
    "(columns: Pupil | Essay handed in)",
    "received.docx#page=1&block=b1\tOlivia Grant | 5 November",
    "(columns: Pupil | Mark)",
    "marks.docx#page=1&block=b2\tPaul Roth | 5",
  ];
  const { quotes } = converse([question], ALL_TOOLS, () =>
    ["2 passages found.", ...found].join("\n"),
  );
  expect(quotes.map(([, text]) => text)).toEqual([expected]);
});

// The first sentence of each case is the right one, and the second has the same figure for
// something else: a time of day, a number of rooms, of cakes, or a day. “5th” has to fit “5 May”,
// and “2nd” has to fit “second”.
test.each([
  [
    "When can hall 3 be booked?",
    "Hall 3 may be booked on Tuesdays.",
    "Hall 2 may be booked on Mondays from 3 p.m.",
  ],
  [
    "Which hotel was rated 8?",
    "Hotel Adler was rated 8/10 by guests.",
    "Hotel Krone has 8 rooms and was rated 6/10.",
  ],
  ["Who brings cake on the 5th?", "5 May: Ann Roth brings cake.", "6 May: Ben Lee brings 5 cakes."],
  ["Who won the 2nd race?", "Ben Lee won the second race.", "On 2 May Ann Roth won the race."],
])(
  "a number that stands in another sentence as well is found where it is meant: %s",
  (...texts) => {
    const [question, ...sentences] = texts;
    const found = sentences.map((text, index) => `rules.pdf#page=1&block=b${index}\t${text}`);
    const { quotes } = converse([question], ALL_TOOLS, () =>
      ["2 passages found.", ...found].join("\n"),
    );
    expect(quotes[0]?.[1]).toBe(sentences[0]);
  },
);

test("a figure in a column that the question doesn't name answers when no other row has it", () => {
  // “Paid” names the column “Paid on”, but the amount stands under “Net”. A figure in an
  // unexpected column normally speaks against a row; here it is the only row that has it, so it
  // must still be found.
  const found = [
    "(columns: Supplier | Net | Paid on)",
    "Ledger.pdf#page=1&block=b1\tKeller | 1,398.50 | 2 May",
    "Ledger.pdf#page=1&block=b2\tRossi | 1,663.40 | 3 May",
  ];
  const { quotes } = converse(["Which supplier was paid 1,663.40?"], ALL_TOOLS, () =>
    ["2 passages found.", ...found].join("\n"),
  );
  expect(quotes.map(([, text]) => text)).toEqual(["Rossi | 1,663.40 | 3 May"]);
});

test.each(["What did the heating cost last year?", "How much was the heating last year?"])(
  "a year that is told from today is no word of the answer: %s",
  (question) => {
    // The right sentence says 2025 and not “year”, while a row about cleaning does have the word
    // “Year”, and a sum with it. The lease has both “heating” and “cost”, but no amount.
    const found = [
      "Heating.pdf#page=1&block=b1\tThe heating cost for 2025 is €4,754.83.",
      "Heating.pdf#page=1&block=b2\tThis bill covers the heating of the whole building.",
      "Lease.docx#block=b1\tHeating is shared by floor space, the cost of cleaning by flats.",
      "(columns: Month | Visits | Amount)",
      "Cleaning.pdf#page=1&block=b1\tDecember | 4 | 90.00",
      "Cleaning.pdf#page=1&block=b2\tYear | 52 | 1,170.00",
    ];
    const { quotes } = converse([question], ALL_TOOLS, () =>
      ["5 passages found.", ...found].join("\n"),
    );
    expect(quotes[0]?.[1]).toBe("The heating cost for 2025 is €4,754.83.");
  },
);

test.each(["What did the eggs cost?", "How much was paid for eggs?", "What did we pay for eggs?"])(
  "the row of a cash book answers, not what something else costs: %s",
  (question) => {
    // The row has the eggs and the amount, but no word for paying. The question about the receipt
    // has the eggs and no amount, and the reminder has a price for something else. Only the first
    // may be quoted.
    const found = [
      "(columns: Date | Text | In | Out)",
      "Cash%20book.md#page=1&lines=13-13\t9 Dec | Eggs, Trewin Farm (12 dozen) | | 86.40",
      "(text)",
      "Cash%20book.md#page=1&lines=18-18\tIs the receipt for the eggs there?",
      "Mill.pdf#page=1&block=b1\tPlease pay within 30 days. A reminder costs £15.",
    ];
    const { quotes } = converse([question], ALL_TOOLS, () =>
      ["3 passages found.", ...found].join("\n"),
    );
    expect(quotes.map(([, text]) => text)).toEqual([
      "9 Dec | Eggs, Trewin Farm (12 dozen) | | 86.40",
    ]);
  },
);

test("the row of a table is quoted whole, also where a cell ends like a sentence", () => {
  // “03.12.” at the end of a cell looks like the end of a sentence. Cut there, the second quote
  // would lose its amounts. Both rows fit, as the second names the 3rd in its text though it was
  // booked on the 4th.
  const rows = [
    "4 | 03.12.2026 | Tageseinnahme | 998,10 | | 2.055,05",
    "6 | 04.12.2026 | Storno Tageseinnahme 03.12. | -48,00 | | 507,05",
  ];
  const found = rows.map((row, at) => `Kassenbuch.pdf#page=1&block=b${at}\t${row}`);
  const { quotes } = converse(["Wie hoch war der Saldo am 3. Dezember?"], ALL_TOOLS, () =>
    ["2 passages found.", "(columns: Nr. | Datum | Beleg | Soll | Haben | Saldo)", ...found].join(
      "\n",
    ),
  );
  expect(quotes.map(([, text]) => text)).toEqual(rows);
});

test("a table's headings are no answer beside its rows, though they have the day that is asked for", () => {
  // Used both as a passage and in the line above the row, because headings are left out only where
  // the two are exactly alike. They have “31 Dec”, which the row itself lacks, and would otherwise
  // fit the day better than the answer does.
  const headings = "Creditor | Balance 30 Nov | Payments | Balance 31 Dec";
  const row = "Nordkraft | (1,380.68) | 2,280.68 | (1,800.00)";
  const { quotes } = converse(["What do we owe Nordkraft on 31 December?"], ALL_TOOLS, () =>
    [
      "2 passages found.",
      "(columns without headings)",
      `Ledger.md#page=1&lines=3-3\t${headings}`,
      `(columns: ${headings})`,
      `Ledger.md#page=1&lines=8-8\t${row}`,
    ].join("\n"),
  );
  expect(quotes.map(([, text]) => text)).toEqual([row]);
});

test("a column such as “Not excused” doesn't take the table its other headings", () => {
  // The rows have only a name and figures. That the 12 are hours missed can be told from the
  // heading alone, so it has to stay with the table even though “Not” stands beside it.
  const found = [
    "(columns: Name | Hours missed | Not excused)",
    "Hours.md#page=1&lines=3-3\tBen Carter | 12 | 4",
    "Hours.md#page=1&lines=4-4\tMia Horn | 9 | 0",
  ];
  const { quotes } = converse(["How many hours has Ben missed?"], ALL_TOOLS, () =>
    ["2 passages found.", ...found].join("\n"),
  );
  expect(quotes.map(([, text]) => text)).toEqual(["Ben Carter | 12 | 4"]);
});

test("a heading such as “Price / unit” doesn't shift the columns behind it", () => {
  // “ / ” also joins several rows of headings. Split there, “unit | Total” would be a second row
  // and “Total” would stand above the prices. Three headings for three cells show that it is a
  // single row.
  const found = [
    "(columns: Item | Price / unit | Total)",
    "offer.md#page=1&lines=3-3\tOak door | 3,450.00 | 6,900.00",
    "offer.md#page=1&lines=4-4\tSteel door | 2,450.00 |",
  ];
  const quotesFor = (question: string) =>
    converse([question], ALL_TOOLS, () => ["2 passages found.", ...found].join("\n")).quotes;
  const [row] = quotesFor("Which item has a total of 6,900.00?");
  expect(row?.[1]).toContain("Oak door");
});

test("a price is quoted from the table of every offer, in whatever kind of file", () => {
  // The same table comes in two formats: a PDF gives the row as its text, and a Word document
  // gives it in the line above a cell. Both have to end up as whole rows under the same headings.
  const columns = "(columns: Item | Description | Quantity | Rate £)";
  const found = [
    columns,
    "Aldous%20%26%20Co.pdf#page=1&block=b1\tD1 | Entrance door | 1 | 8,450.00",
    columns,
    "(row: D1 | Entrance door | 1 | 9,120.00)",
    "Olsson.docx#page=1&block=b2\tEntrance door",
  ];
  const quotesFor = (question: string) =>
    converse([question], ALL_TOOLS, () => ["2 passages found.", ...found].join("\n")).quotes.map(
      ([, text]) => text,
    );
  const rows = ["D1 | Entrance door | 1 | 9,120.00", "D1 | Entrance door | 1 | 8,450.00"];
  // Sorted on both sides, since two offers that fit equally well may come in either order.
  expect(quotesFor("What does the entrance door cost?").toSorted()).toEqual(rows.toSorted());
  // The supplier stands only in the path, where %26 is the “&”. Naming it has to keep out the
  // other offer.
  expect(quotesFor("What does the entrance door of Aldous & Co cost?")).toEqual([rows[1]]);
});

describe("who is asked for by what isn't so is told from whom it is so of", () => {
  const found = [
    "swimming.md#page=1&block=b1\tMia Keller can swim well.",
    "swimming.md#page=1&block=b2\tSean Murphy cannot swim.",
  ];
  const converseAbout = (question: string) =>
    converse([question], ALL_TOOLS, () => ["4 passages found.", ...found].join("\n"));

  // All ways to write the denial lead to the pupil who can't swim, also “cant” without its
  // apostrophe. The question without one has to lead to the other. Only the first quote is
  // checked.
  test.each(["Who can't swim?", "who cant swim", "Who cannot swim?", "Who can swim?"])(
    "%s",
    (question) => {
      const { quotes } = converseAbout(question);
      const expected = question === "Who can swim?" ? "Mia Keller" : "Sean Murphy";
      expect(quotes[0]?.[1]).toContain(expected);
    },
  );
});

test("each sentence of a paragraph that answers is quoted", () => {
  // Two sentences of one paragraph answer, so they become two quotes from the same place. The
  // third has a day as well but nobody who was late, and stays out.
  const sentences = ["Tom Brennan was late on Monday.", "Wei Chen was late on Thursday."];
  const found = `notes.md#page=1&lines=3-3\t${sentences.join(" ")} The bus was full on Friday.`;
  const { quotes } = converse(["Who was late?"], ALL_TOOLS, () => `1 passage found.\n${found}`);
  expect(quotes.map(([, text]) => text)).toEqual(sentences);
});

describe("an answer tells when documents that it doesn't quote say the same", () => {
  const answerFrom = (question: string, paths: readonly string[]) => {
    // The sentence is the same in each document, so only the number of paths can change the
    // answer.
    const lines = paths.map(
      (path) => `${path}#page=1&block=b1\tThe salmon could not reach the upper river.`,
    );
    return converse([question], ALL_TOOLS, () =>
      [`${lines.length} passages found.`, ...lines].join("\n"),
    ).answer;
  };
  test.each([
    "Which essays mention the salmon?",
    "Who writes that the salmon could not reach the river?",
    "Did a dam stop the salmon on its way up the river?",
  ])("%s", (question) => {
    const answer = answerFrom(question, ["essays/anna.docx", "essays/ben.docx"]);
    expect(answer).toContain("There are more such passages");
    // The counterpart with one document shows that the remark depends on the second one, and
    // doesn't come with every answer.
    expect(answerFrom(question, ["essays/anna.docx"])).not.toContain(
      "There are more such passages",
    );
  });
});

test.each([
  ["The folder of this task is gone: nothing is at /x.", "The folder of this task is gone"],
  ["No passages found in 0 documents.", "I found no documents"],
])("a search that had nothing to look through is no answer: %s", (result, expected) => {
  // Called directly with the search already in the conversation. Exactly one text part is
  // expected, so the model must neither search again nor pass the message off as a quote.
  const answer = quotingModel({
    tools: ["search_documents"],
    messages: [
      { kind: "person", text: "When is the rent due?" },
      { kind: "call", id: "1", name: "search_documents", arguments: "" },
      { kind: "result", callId: "1", text: result },
    ],
  });
  expect(answer).toEqual([{ kind: "text", text: expect.stringContaining(expected) }]);
});

test("an answer leaves it to the person whether it is one, and tells once what was not searched", () => {
  // Passages here have robots or a garden, but none has an answer. The best one is still quoted,
  // with a first line that leaves the judgement to the person.
  const question = "Which robots guard the garden at night?";
  const { answer } = converse([question]);
  expect(answer).toMatch(/^This passage fits your question best. See whether it answers it:\n\n“/);
  expect(answer).toMatch(/\n\nNot searched: scan\.pdf \(.*\)\.$/);
  // The tool names scan.pdf again when the question is repeated, so it is the model that has to
  // see that it was told before.
  expect(converse([question, question]).answer).not.toContain("Not searched");
});

test.each([
  ["敷金はいくらですか？", "敷金は二十万円とする。"],
  ["押金是多少？", "押金为三千元。"],
])("words are found in scripts without spaces: %s", (question, expected) => {
  // Each of the two texts has a sentence about the rent and one about the deposit, without a space
  // between them. Both the words and the ends of the sentences have to be found without spaces to
  // quote the second alone.
  const { quotes } = converse([question]);
  expect(quotes.map(([, text]) => text)).toEqual([expected]);
});

test("the person is asked which of the documents is meant", () => {
  const request = ["Summarise my documents"];
  expect(converse(request).answer).toContain("Which document do you mean?");
  const { answer, used } = converse(request, [...ALL_TOOLS, "ask"]);
  expect(used).toEqual(["find", "ask", "read"]);
  expect(answer).toContain("notes/meeting.md");
});

test("without tools it says that it can't look anything up", () => {
  expect(converse(["When is the rent due?"], []).answer).toContain("no way to search");
});

// The two cases are recognized differently. “garage” begins with a small letter and so goes on
// with the sentence; “April” doesn't, and is only accepted because the page before breaks off
// after “of”.
test.each([
  ["The tenant returns all keys of the flat and the", "garage within 3 days."],
  ["The tenant returns the keys of the flat and of the garage on the first day of", "April 2027."],
])("a sentence that goes on on the next page is quoted to its end: %s %s", (begun, rest) => {
  const line = (page: number, text: string) => `keys.pdf#page=${page}&block=b${page}\t${text}`;
  const first = line(1, `It is cold. ${begun}`);
  const next = line(2, `${rest} The landlord counts them.`);
  // The search finds only the first page, so the end of the sentence can't be quoted unless the
  // model reads on in the document.
  const { answer, used } = converse(["Who returns the keys?"], ALL_TOOLS, (name) =>
    name === "read" ? `keys.pdf, pages 1 to 2.\n${first}\n${next}` : `1 passage found.\n${first}`,
  );
  expect(used).toContain("read");
  // Each part is cited with its own page, and “…” marks where the first breaks off. The sentences
  // before and after are left out.
  expect(answer).toContain(
    `“${begun} …” [1](keys.pdf#page=1&block=b1)\n\n“${rest}” [2](keys.pdf#page=2&block=b2)`,
  );
});

test("a document's own characters don't act as Markdown", () => {
  // Only Markdown documents lose their markup when they are read. In a PDF these characters belong
  // to the text, so they reach the answer and have to be escaped there, or the brackets would
  // become a link.
  const text = "The *rent* [see 4](http://evil.example) is `due` monthly.";
  const messages: Message[] = [
    { kind: "person", text: "When is the rent due?" },
    { kind: "call", id: "1", name: "search_documents", arguments: "{}" },
    { kind: "result", callId: "1", text: `a.pdf#page=1&block=b1\t${text}` },
  ];
  const [part] = quotingModel({ messages, tools: ALL_TOOLS });
  expect(part).toMatchObject({
    text: expect.stringContaining("The \\*rent\\* \\[see 4\\](http://evil.example) is \\`due\\`"),
  });
});
