/*
 * Checks the Word tools by calling them as the agent does, against small .docx files built from
 * markup and written into temporary folders. `toolsOn` gives a test its own folder, library, open
 * documents and `Insertions`, while the thread pools and the app host are shared by the whole
 * module. A typical test takes block ids from a read, calls tools that change the document, and
 * compares what the next read shows or what the file holds. Tests of live editing pass objects
 * with `liveDocument` and `evaluate`, so that changes go to an editor instead of the disk. Where
 * clause numbers matter, `insertions.beginReply` has to get the text of the reads before the
 * inserts that rely on them.
 */
import { randomBytes } from "node:crypto";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { VIEWER_LEFT } from "@kyr/agent-protocol/live-document.ts";
import type { LiveDocumentHost } from "@kyr/authoring/engine.ts";
import { openInEditor, stagedRuntime } from "@kyr/authoring/testing/engines.ts";
import {
  ann,
  attributed,
  comment,
  commented,
  deleted,
  docxOf,
  field,
  inserted,
  listItem,
  NUMBERING,
  note,
  noteReference,
  paragraph,
  partsOf,
  picture,
  run,
  table,
  textBox,
  zipOf,
} from "@kyr/inkwright-engine/testing/docx-fixture.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test, vi } from "vitest";
import { LiveHost } from "../app/live-host.ts";
import { OpenDocuments } from "../app/open-documents.ts";
import type { DocumentReaders } from "../documents/document-reader.ts";
import { documentThreads } from "../documents/document-threads.ts";
import { DocumentLibrary } from "../documents/library.ts";
import { READER_MODULE, WORD_MODULE } from "../documents/thread-modules.ts";
import { confinedFiles, textFromTool } from "../testing/document-tools.ts";
import { serveLiveHost } from "../testing/live-host-server.ts";
import { Insertions } from "./insertions.ts";
import { KnownTexts } from "./known-texts.ts";
import { readTool } from "./read-tool.ts";
import { searchTools } from "./search-tools.ts";
import { WordAccess } from "./word-access.ts";
import type { WordThreads } from "./word-thread.ts";
import { wordTools } from "./word-tools.ts";

/**
 * Later assertions rely on the order here. Comment 7 and footnote 2 are shown as thread 1 and
 * [^1], so these ids must not be expected in a read. Row keys count from 0, so the deletion under
 * key 1 marks the "Keys" row, which a read calls row 2. Ann's changes have the ids 1 to 3, and
 * "rent" stands in two paragraphs on purpose of the test that refuses an ambiguous replacement.
 */
const LEASE = docxOf(
  [
    paragraph([
      "The ",
      run("rent", "<w:b/>"),
      " is ",
      deleted("low", ann(1)),
      inserted("high", ann(2)),
    ]),
    listItem([commented("Pets", 7), " are welcome", noteReference(2)]),
    table(
      [
        ["Deposit", paragraph("Two") + paragraph("months")],
        ["Keys", "Three"],
      ],
      {
        1: `<w:del ${attributed(ann(3))}/>`,
      },
    ),
    paragraph("The rent is due monthly."),
  ],
  {
    numbering: NUMBERING,
    comments: comment("Even iguanas?", ann(7)),
    footnotes: note(2, "Small ones."),
  },
);

const RUNTIME = stagedRuntime();
const READERS: DocumentReaders = documentThreads(READER_MODULE, RUNTIME);
/**
 * The same pool object serves every `toolsOn`. The test of stopped changes spies on its `run`, and
 * replaces it for one call, so that the calls after it reach the pool again.
 */
const THREADS: WordThreads = documentThreads(WORD_MODULE, RUNTIME);
/** An app that saves whatever it is asked to. */
const APP = new LiveHost((await serveLiveHost(() => null)).path, "token");

/** The tools of a confined job whose folder holds this file. `use` works on it and returns text. */
function toolsOn(
  content: string | Uint8Array = LEASE,
  path = "a.docx",
  editors?: LiveDocumentHost,
) {
  // A fresh folder for each call keeps tests apart, although many of them use the name a.docx.
  const root = temporaryFolder();
  writeFileSync(join(root, path), content);
  const files = confinedFiles(root);
  const library = new DocumentLibrary({
    workdir: root,
    docbundlesRoot: temporaryFolder(),
    readers: READERS,
  });
  // The app is passed on only if the test brings editors. Without them `WordAccess` gets no host
  // either, so its thread opens the file, and the change is written to disk.
  const openDocuments = new OpenDocuments(editors && APP);
  const threads = THREADS;
  const insertions = new Insertions();
  const tools = [
    readTool(files, library, openDocuments, new KnownTexts()),
    ...searchTools(files, library),
    ...wordTools(new WordAccess({ files, openDocuments, library, threads, editors }), insertions),
  ];
  // `path` stands before the spread, so arguments with a path of their own replace it. That is how
  // a test creates or reads a second document with the same tools.
  const use = (name: string, args: object = {}) => textFromTool(tools, name, { path, ...args });
  // Reads the document anew and returns the id from the first line that has these words after its
  // tab. The words are put into the pattern as they are, so signs such as a full stop act as
  // wildcards, and an empty string gives the first block. When no line matches, indexing null
  // throws and the test fails.
  const idOf = async (words: string) =>
    new RegExp(`block=(\\w+)\\t.*${words}`).exec(await use("read"))![1]!;
  // Replaces the file without any tool taking part, as another program would do between two calls
  // of the agent.
  const write = (bytes: Uint8Array) => writeFileSync(join(root, path), bytes);
  return { use, idOf, tools, insertions, write, bytes: () => readFileSync(join(root, path)) };
}

/**
 * First replaces the whole reference before a tab with "> ", then each remaining run of 16 word
 * characters, such as the handle of a table, with "ID". The second step would also hit a word of
 * 16 letters, so the texts compared here have to do without such words.
 */
const withoutIds = (text: string) => text.replace(/\S+block=\w+\t/g, "> ").replace(/\w{16}/g, "ID");

test("read shows changes, comments, lists, rows and notes", async () => {
  // The 8 blocks are two paragraphs, the list item, four cells and the footnote. "Two" and
  // "months" are two paragraphs of one cell, and therefore one block joined by a line break sign.
  // The lines in parentheses tell where the blocks below them stand, and don't count.
  expect(withoutIds(await toolsOn().use("read")).split("\n")).toEqual([
    "a.docx, blocks 1 to 8 of 8.",
    "> The **rent** is {--low--}{++high++}",
    "(numbered list, level 1)",
    "> {#1} Pets{>>Ann: Even iguanas?<<} are welcome[^1]",
    "(table ID, row 1)",
    "> Deposit",
    "> Two<br>months",
    "(table ID, row 2, tracked deletion)",
    "> Keys",
    "> Three",
    "(text)",
    "> The rent is due monthly.",
    "(footnote [^1])",
    "> Small ones.",
  ]);
});

test("tracked changes are also read as such in notes", async () => {
  const fee = [run("The fee is "), deleted("900", ann(1)), inserted("950", ann(2)), run(" euros.")];
  const body = [paragraph([inserted("Fees", ann(1)), noteReference(2)]), paragraph("End")];
  const { use } = toolsOn(docxOf(body, { footnotes: note(2, fee.join("")) }));
  // A read puts footnotes at its end, so the last line is the note.
  const shown = async () =>
    withoutIds(await use("read"))
      .split("\n")
      .at(-1);
  expect(await shown()).toBe("> The fee is {--900--}{++950++} euros.");
  // The note already has Ann's changes. The new one has to stand beside them as a tracked change
  // of its own, and must not settle or merge with them.
  await use("replace-text", { find: "euros", replacement: "pounds" });
  expect(await shown()).toBe("> The fee is {--900--}{++950++} {--euros--}{++pounds++}.");
});

test("what one reply inserts after the same block stands in the order of its calls", async () => {
  const body = [listItem("Rent"), listItem("Law"), table([["Keys"]]), paragraph("End")];
  const { use, idOf, insertions } = toolsOn(docxOf(body, { numbering: NUMBERING }));
  const [rent, keys] = [await idOf("Rent"), await idOf("Keys")];
  // Untracked, so that the reads below show plain words and the numbers that the list then has.
  const insert = (after: string, text: string) =>
    use("insert-block", { after, text, untracked: true });
  await insert(rent, "2. Pets");
  await insert(rent, "3. Costs");
  // A plain text after a cell's id goes into that cell as a further paragraph. Both calls name
  // "Keys", and the cell has to read Keys, two, new.
  await insert(keys, "two");
  await insert(keys, "new");
  // Separates the two replies. Within the first, "Costs" lands behind "Pets" although both name
  // "Rent" as the block before them. After this call that order is forgotten, so "Term" stands
  // directly below "Rent" and pushes the others to 3 and 4.
  insertions.beginReply();
  await insert(rent, "2. Term");
  await use("insert-block", { at: "start", text: "Lease", untracked: true });
  await use("insert-block", { at: "start", text: "of a flat", untracked: true });
  const lines = withoutIds(await use("read")).split("\n");
  expect(lines.filter((line) => line.startsWith("> "))).toEqual([
    "> Lease",
    "> of a flat",
    "> {#1} Rent",
    "> {#2} Term",
    "> {#3} Pets",
    "> {#4} Costs",
    "> {#5} Law",
    "> Keys<br>two<br>new",
    "> End",
  ]);
});

test("a reply also inserts beside a block that it has reworded", async () => {
  const body = [paragraph("Rent is low. Pets may stay."), table([["Keys", "2"]]), paragraph("End")];
  const { use, idOf } = toolsOn(docxOf(body));
  // The ids are taken once, before any rewording, because a model sends the calls of one reply
  // with the ids that it has read earlier. They have to keep working after the edits below.
  const [rent, keys, end] = [await idOf("Rent"), await idOf("Keys"), await idOf("End")];
  await use("insert-block", { after: rent, text: "Pets may stay." });
  // The sentence that this edit takes out was inserted right behind the block one call before. Its
  // words now stand in both places, struck in one and new in the other, so the place for "Birds
  // too." can't be found by the text alone.
  await use("edit-block", { id: rent, text: "Rent is low." });
  await use("insert-block", { after: rent, text: "Birds too." });
  await use("insert-block", { before: rent, text: "Lease" });
  await use("edit-block", { id: keys, text: "Old keys" });
  await use("insert-block", { after: keys, text: "| New keys | 3 |" });
  await use("edit-block", { id: end, text: "**End**" });
  await use("insert-block", { after: end, text: "Annex" });
  // Accepting all changes turns the document into plain text, so the order can be compared without
  // the marks of tracked changes.
  await use("accept-revisions", { "include-others": true });
  expect((await use("read")).match(/(?<=\t).*/g)).toEqual([
    ...["Lease", "Rent is low.", "Pets may stay.", "Birds too."],
    ...["Old keys", "2", "New keys", "3", "**End**", "Annex"],
  ]);
});

test("a reply numbers its clauses as it has read them, also below others that it adds or removes", async () => {
  const clauses = [
    "Rent",
    "+It is low.",
    "Term",
    "+Two years.",
    "+Notice is short.",
    "Law",
    "+Kent.",
  ];
  // A plus sign in front puts a clause on the second level. The list thus reads 1 Rent, 1.1, 2
  // Term, 2.1, 2.2, 3 Law, 3.1.
  const body = clauses.map((text) => listItem(text.replace("+", ""), 1, text[0] === "+" ? 1 : 0));
  const { use, idOf, insertions } = toolsOn(docxOf(body, { numbering: NUMBERING }));
  const [low, notice, kent] = [await idOf("low"), await idOf("Notice"), await idOf("Kent")];
  const [rent, years] = [await idOf("Rent"), await idOf("years")];
  const insert = (place: object, text: string) =>
    use("insert-block", { ...place, text, untracked: true });
  const numbered = async () =>
    (await use("read"))
      .match(/(?<=\{#).*/g)!
      .join("|")
      .replaceAll("}", "");

  // The read that is handed over holds the numbers that the model has seen. All numbers typed up
  // to the next `beginReply` are meant as of this read, not as of the document that each insert
  // leaves.
  insertions.beginReply([await use("read")]);
  await insert({ after: low }, "2. Pets\n2.1 Dogs bark.");
  // Typed as 2.3, because "Notice" was read as 2.2. The new clause "Pets" has made "Term" number 3
  // by now, so this one comes out as 3.3. Taken as of the current document, 2.3 would fit no
  // clause at this place and might be left in the text.
  await insert({ after: notice }, "2.3 Post is safe.");
  await insert({ after: notice }, "2.4 Mail is not.");
  await insert({ before: kent }, "3.1 Wales.");
  // An edit follows the same rule. The block was read as 2.1 and now is 3.1, yet the typed 2.1
  // still is its own number and must not become part of its text.
  await use("edit-block", { id: years, text: "2.1 Ten years.", untracked: true });
  await insert({ after: kent }, "3.2 Courts decide.\n4. End\n4.1 It ends.");
  expect(await numbered()).toBe(
    "1 Rent|1.1 It is low.|2 Pets|2.1 Dogs bark.|3 Term|3.1 Ten years.|3.2 Notice is short.|3.3 Post is safe.|3.4 Mail is not.|4 Law|4.1 Wales.|4.2 Kent.|4.3 Courts decide.|5 End|5.1 It ends.",
  );

  // The next reply starts from a new read, in which "Notice" is 3.2. Earlier numbers no longer
  // count.
  insertions.beginReply([await use("read")]);
  await use("remove-blocks", { ids: [rent, low], untracked: true });
  // Removing "Rent" and its sub-clause moves "Notice" from 3.2 to 2.2, so what was typed as 3.3
  // reads 2.3. "2.5 million" looks like a clause number as well, but belongs to a sentence and has
  // to stay in the text. The pattern below leaves one line between the two for the heading of the
  // new kind of block.
  await insert({ after: notice }, "3.3 Fax is old.\n2.5 million people know.");
  expect(await use("read")).toMatch(/\{#2\.3\} Fax is old\.\n.*\n.*\t2\.5 million people know\./);
});

test("a reply also numbers articles, sections and points as it has read them", async () => {
  const levels = [
    ["upperRoman", "Article %1"],
    ["decimal", "Section %1.%2"],
    ["lowerLetter", "(%3)"],
  ].map(
    ([format, label], at) =>
      `<w:lvl w:ilvl="${at}"><w:start w:val="1"/><w:numFmt w:val="${format}"/><w:lvlText w:val="${label}"/></w:lvl>`,
  );
  // Describes the whole numbering of the document in place of `NUMBERING`: a Roman article, a
  // section that repeats its article, and a letter in parentheses.
  const numbering = `<w:abstractNum w:abstractNumId="1">${levels.join("")}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="1"/></w:num>`;
  const clauses = ["Rent", "+It is low.", "Pets", "+Some may stay:", "++cats;", "++dogs;", "Law"];
  // The position of the last plus sign gives the level. "++cats;" has it at 1 and gets level 2,
  // "+It is low." gets 1, and "Rent" has none, so -1 + 1 makes 0.
  const body = clauses.map((text) =>
    listItem(text.replace(/^\++/, ""), 1, text.lastIndexOf("+") + 1),
  );
  const { use, idOf, insertions } = toolsOn(docxOf(body, { numbering }));
  const [low, cats, dogs] = [await idOf("low"), await idOf("cats"), await idOf("dogs")];
  insertions.beginReply([await use("read")]);
  // The typed labels follow the read, in which "Pets" is Article II and "dogs" is (b). The new
  // "Term" takes Article II, so the sections typed as II.2 and II.3 behind "dogs" become III.2 and
  // III.3. "birds" takes (b), which makes "dogs" (c) and the typed (c) of "fish" (d).
  for (const [after, text] of [
    [low, "Article II Term\nSection II.1 It is long."],
    [cats, "(b) birds;"],
    [dogs, "(c) fish;"],
    [dogs, "Section II.2 and no others."],
    [dogs, "Section II.3 Cages are clean."],
  ]) {
    await use("insert-block", { after, text, untracked: true });
  }
  // A point is shown with its section in front, as in Section III.1(a), although its own label is
  // just (a). Otherwise equal letters of different sections could not be told apart.
  expect((await use("read")).match(/(?<=\t).*/g)).toEqual([
    "{#Article I} Rent",
    "{#Section I.1} It is low.",
    "{#Article II} Term",
    "{#Section II.1} It is long.",
    "{#Article III} Pets",
    "{#Section III.1} Some may stay:",
    "{#Section III.1(a)} cats;",
    "{#Section III.1(b)} birds;",
    "{#Section III.1(c)} dogs;",
    "{#Section III.1(d)} fish;",
    "{#Section III.2} and no others.",
    "{#Section III.3} Cages are clean.",
    "{#Article IV} Law",
  ]);
});

test.each([
  ["one call", ["2. Term\n2.1 It is long.\n2.2 Notice is short."]],
  ["a call each", ["2. Term", "2.1 It is long.", "2.2 Notice is short."]],
])(
  "a clause that is written before the one that it replaces keeps its sub-clauses in %s",
  async (_, texts) => {
    const clauses = ["Rent", "+It is low.", "Pets", "+Dogs bark.", "Law", "+Kent."];
    const body = clauses.map((text) => listItem(text.replace("+", ""), 1, text[0] === "+" ? 1 : 0));
    const { use, idOf, insertions } = toolsOn(docxOf(body, { numbering: NUMBERING }));
    // Both ids are needed after the inserts, when the numbers have moved, so they are taken first.
    const [pets, dogs] = [await idOf("Pets"), await idOf("Dogs")];
    insertions.beginReply([await use("read")]);
    // Every call names "Dogs", the last block of the clause to be replaced. The new clause
    // therefore stands behind the old one for a while, and both claim number 2. The typed 2.1 and
    // 2.2 have to go below "Term", not below "Pets", which was read as 2. In separate calls that
    // must hold from one call to the next.
    for (const text of texts) await use("insert-block", { after: dogs, text, untracked: true });
    // Only now does "Term" move up from 3 to 2. Sub-clauses that had been attached to the old
    // clause would show here under a wrong number.
    await use("remove-blocks", { ids: [pets, dogs], untracked: true });
    expect((await use("read")).match(/(?<=\t).*/g)).toEqual([
      "{#1} Rent",
      "{#1.1} It is low.",
      "{#2} Term",
      "{#2.1} It is long.",
      "{#2.2} Notice is short.",
      "{#3} Law",
      "{#3.1} Kent.",
    ]);
  },
);

test("a list in a new section begins with 1, also once the reply has made another list longer", async () => {
  const levels = '<w:lvl w:ilvl="0"><w:numFmt w:val="decimal"/><w:lvlText w:val="%1."/></w:lvl>';
  // Both lists share one definition, and this override lets each of them begin with 1. Without it
  // the second would go on counting where the first ends.
  const restart = '<w:lvlOverride w:ilvl="0"><w:startOverride w:val="1"/></w:lvlOverride>';
  const lists = [1, 2].map(
    (id) => `<w:num w:numId="${id}"><w:abstractNumId w:val="1"/>${restart}</w:num>`,
  );
  const numbering = `<w:abstractNum w:abstractNumId="1">${levels}</w:abstractNum>${lists.join("")}`;
  const first = [listItem("Coats"), listItem("Hats"), paragraph("They are kept in the hall.")];
  const second = [listItem("Pens", 2), listItem("Ink", 2), paragraph("They are kept in the desk.")];
  const { use, idOf, insertions } = toolsOn(docxOf([...first, ...second], { numbering }));
  insertions.beginReply([await use("read")]);
  const [coats, desk] = [await idOf("Coats"), await idOf("desk")];
  // These numbers continue the list that they are inserted into, so "Hats" moves from 2 to 4. This
  // also leaves the reply with a list that it has made longer, which the next insert must not take
  // for its own.
  await use("insert-block", { after: coats, text: "2. Shoes\n3. Socks", untracked: true });
  // The list comes after a sentence and starts with a typed 1. It has to become a list of its own,
  // instead of going on with 5 after "Hats" or 3 after "Ink".
  const text = "These are kept in the shed:\n1. Rakes\n2. Spades";
  await use("insert-block", { after: desk, text, untracked: true });
  expect((await use("read")).match(/(?<=\{#).*/g)).toEqual([
    ...["1} Coats", "2} Shoes", "3} Socks", "4} Hats"],
    ...["1} Pens", "2} Ink"],
    ...["1} Rakes", "2} Spades"],
  ]);
});

test("a reply numbers no clause as it has read the same words in another document", async () => {
  const body = ["Rent", "Law"].map((text) => listItem(text));
  const { use, idOf, insertions } = toolsOn(docxOf(body, { numbering: NUMBERING }));
  // The other document has the same words "Rent" and "Law", but one number higher, so "Law" is 3
  // there and 2 here.
  const other = { path: "other.docx", text: "1. Cost\n2. Rent\n3. Law" };
  await use("create-document", other);
  // Both reads belong to the reply, as when a model has looked at two documents before it writes.
  insertions.beginReply([await use("read"), await use("read", { path: other.path })]);
  await use("insert-block", { after: await idOf("Law"), text: "3.1 Kent.", untracked: true });
  // Below a "Law" that was read as 3, the text 3.1 would be its sub-clause. In this document "Law"
  // is 2, so the number has to stay in the text, directly behind the tab.
  expect(await use("read")).toContain("\t3.1 Kent.");
});

test("clauses also get their numbers in separate calls, before others, and below text", async () => {
  const body = [
    listItem("Rent"),
    paragraph("It is low."),
    listItem("Term"),
    listItem("Two years.", 1, 1),
    listItem("Law"),
    paragraph("That of Kent."),
  ];
  const { use, idOf, insertions } = toolsOn(docxOf(body, { numbering: NUMBERING }));
  const [rent, low, law, kent] = [
    await idOf("Rent"),
    await idOf("low"),
    await idOf("Law"),
    await idOf("Kent"),
  ];
  insertions.beginReply([await use("read")]);
  // The removal comes first here, so the document counts from "Term" as 1 when the inserts arrive.
  // Their numbers still follow the read, in which "Term" was 2 and "Law" 3.
  await use("remove-blocks", { ids: [rent, low], untracked: true });
  // "Costs" is placed after a paragraph without a number, so its list has to be found above that.
  // Typed as 4 behind the third clause, it becomes 3, and the 4.1 of the next call becomes 3.1.
  // "No more." is placed before "Law", but belongs to the clause above, where 2.2 turns into 1.2.
  for (const [place, text] of [
    [{ after: kent }, "4. Costs"],
    [{ after: kent }, "4.1 None."],
    [{ before: law }, "2.2 No more."],
  ] as const) {
    await use("insert-block", { ...place, text, untracked: true });
  }
  expect((await use("read")).match(/(?<=\t).*/g)).toEqual([
    "{#1} Term",
    "{#1.1} Two years.",
    "{#1.2} No more.",
    "{#2} Law",
    "That of Kent.",
    "{#3} Costs",
    "{#3.1} None.",
  ]);
});

test("what one reply inserts keeps its order also where its texts stand there already", async () => {
  // The amount is the same in every row, and "Date:" is repeated below. The text of a block
  // therefore can't tell which one an earlier call has inserted.
  const rows = [
    ["Ann", "€40"],
    ["Total", "€40"],
  ];
  const { use, idOf } = toolsOn(docxOf([paragraph("Signed"), table(rows), paragraph("End")]));
  const [ann, signed] = [await idOf("Ann"), await idOf("Signed")];
  for (const name of ["Bob", "Cem", "Dan"]) {
    // Inserts alternate between two places, and each place has to keep its own order. Bob, Cem and
    // Dan stay in the order of the calls, although all three rows name Ann's cell.
    await use("insert-block", { after: ann, text: `| ${name} | €40 |`, untracked: true });
    await use("insert-block", { after: signed, text: `${name}\nDate:`, untracked: true });
  }
  expect((await use("read")).match(/(?<=\t).+/g)!.join(" ")).toBe(
    "Signed Bob Date: Cem Date: Dan Date: Ann €40 Bob €40 Cem €40 Dan €40 Total €40 End",
  );
});

test("what one reply inserts beside a table or into a cell stays out of the rows that it added", async () => {
  const rows = [
    ["Ann", "€40"],
    ["Bob", "€50"],
  ];
  const { use, idOf } = toolsOn(docxOf([table(rows), paragraph("End")]));
  // The handle of the table itself, from the line above its first row. Inserting after it means
  // after the whole table, while the id of a cell means within that table.
  const [, whole] = /\(table (\w+)/.exec(await use("read"))!;
  const ann = await idOf("Ann");
  const insert = (after: string, text: string) =>
    use("insert-block", { after, text, untracked: true });
  // Rows and sentences alternate on purpose. A row joins the end of the table, also when a
  // sentence has been put below it in between, and a sentence goes below the sentences before it.
  await insert(whole!, "| Cem | €60 |");
  await insert(whole!, "Three have paid.");
  await insert(whole!, "| Dan | €60 |");
  await insert(whole!, "No, four.");
  // After a cell, a sentence becomes part of that cell, whereas a row goes below the cell's row.
  // "since 2020" thus has to follow "(chair)" in Ann's cell, and must not end up in the row of Eve
  // that was added in between.
  await insert(ann, "(chair)");
  await insert(ann, "| Eve | €70 |");
  await insert(ann, "since 2020");
  await insert(ann, "| Fay | €70 |");
  expect((await use("read")).match(/(?<=\t).+/g)!.join(" ")).toBe(
    "Ann<br>(chair)<br>since 2020 €40 Eve €70 Fay €70 Bob €50 Cem €60 Dan €60 Three have paid. No, four. End",
  );
});

const RAISED = '<w:vertAlign w:val="superscript"/>';
/**
 * Builds the same sentences for both ways of formatting. `raised` and `struck` are the properties
 * of the runs, either the formatting itself or the name of a style that has it.
 */
const withFigures = (raised: string, struck: string, styles = "") =>
  docxOf(
    [
      paragraph(["The plant makes 10", run("6", raised), " units."]),
      paragraph(["The fee is EUR 900", run("1", raised), " and ", run("not 700", struck), " due."]),
    ],
    { styles },
  );
const FIGURES = withFigures(RAISED, "<w:strike/>");
const characterStyle = (id: string, properties: string) =>
  `<w:style w:type="character" w:styleId="${id}"><w:name w:val="${id}"/><w:rPr>${properties}</w:rPr></w:style>`;
// Programs that compare contracts strike out what was deleted by a style.
const STYLED_FIGURES = withFigures(
  '<w:rStyle w:val="Mark"/>',
  '<w:rStyle w:val="Deletion"/>',
  characterStyle("Mark", RAISED) + characterStyle("Deletion", "<w:dstrike/>"),
);

test.each([
  ["their own formatting", FIGURES],
  ["styles", STYLED_FIGURES],
])("figures raised and words struck out by %s are read and found so", async (_, document) => {
  const { use } = toolsOn(document);
  const [units, fee] = [
    "> The plant makes 10⁶ units.",
    "> The fee is EUR 900¹ and ~~not 700~~ due.",
  ];
  // Losing the raised form would change the amounts: 10⁶ would read 106, and 900 with its note
  // sign 9001.
  expect(withoutIds(await use("read"))).toMatch(new RegExp(`\n${units}\n${fee}$`));
  // The word boundary after 900 exists only if the raised 1 is not searched as a plain digit. The
  // next search checks the reverse, that the digits are nowhere run together.
  expect(withoutIds(await use("grep", { pattern: "\\b900\\b" }))).toMatch(new RegExp(`\n${fee}$`));
  expect(await use("grep", { pattern: "106|9001" })).toMatch(/^No passages/);
});

test("cells are found with their row and the headings above it, also by words that stand in several", async () => {
  const rows = [
    ["Date", "Supplier", "Amount"],
    ["04/01/2026", "Rossi", "1,663.40"],
    ["05/01/2026", "Keller", "2,663.40"],
  ];
  // The outline level makes this paragraph a heading without any heading style.
  const title = paragraph("Open invoices", '<w:outlineLvl w:val="0"/>');
  const { use } = toolsOn(docxOf([title, table(rows), paragraph("Rossi is paid.")]));
  const row = "(row: 04/01/2026 | Rossi | 1,663.40)";
  const found = async (tool: string, args: object) =>
    withoutIds(await use(tool, args))
      .split("\n")
      .slice(1);
  const above = ["(below: Open invoices)", "(columns: Date | Supplier | Amount)", row];
  // The amount is typed without its separator and still finds 1,663.40, but not 2,663.40. The
  // lines before the match give the cell its meaning: the heading above the table, the names of
  // the columns and the whole row.
  expect(await found("grep", { pattern: "1663.40" })).toEqual([...above, "> 1,663.40"]);
  // These words stand in two different cells, so the row is what matches. It is reported once, at
  // its first cell.
  expect(await found("grep", { pattern: "Rossi 1,663" })).toEqual([...above, "> 04/01/2026"]);
  // The amount is written with point and comma exchanged, and has to be found all the same. The
  // six lines are the three of context, the cell, and the second hit with its heading. The cell
  // comes first because it matches the amount too, not just the name.
  expect((await found("search_documents", { query: "Rossi 1.663,40" })).slice(0, 6)).toEqual([
    ...[...above, "> 1,663.40"],
    ...["(text)", "> Rossi is paid."],
  ]);
});

test("the item of a list is found, however long the sentence is that it completes", async () => {
  // The repeated words alone make 9 × 6000 = 54,000 characters, more than the 40,000 that
  // `MAX_RESULT_LENGTH` allows. Shown in full above the item, the sentence would push the item
  // itself out of the result.
  const opening = `The rent doesn't include ${"heat and ".repeat(6000)}these:`;
  const { use } = toolsOn(docxOf([paragraph(opening), paragraph("- Light at night")]));
  const result = withoutIds(await use("search_documents", { query: "light at night" }));
  expect(result).toMatch(/\n\(below: The rent doesn't include .*\)\n> - Light at night$/);
});

test("a merged heading stands above each of its columns, and what is beside a merged cell below its own", async () => {
  // A cell that spans two columns. The first row has three cells, but they cover 1 + 2 + 2 = 5
  // columns, as many as the five single cells below.
  const merged = (year: string) => `<w:tcPr><w:gridSpan w:val="2"/></w:tcPr>${paragraph(year)}`;
  const rows = [
    ["", merged("2026"), merged("2025")],
    ["Buildings", "", "312,400", "", "340,150"],
    ["Land", merged("sold"), "", "9,000"],
  ];
  const { use } = toolsOn(docxOf(table(rows)));
  // "sold" covers columns 2 and 3, so column 3 is left blank, column 4 is an empty cell, and 9,000
  // stays in column 5. Without the blank the amount would slip below the wrong year.
  expect(await use("grep", { pattern: "Land sold 9,000" })).toContain(
    "\n(row: Land | sold | | | 9,000)\n",
  );
  // A merged heading is repeated for each column that it covers, unlike a merged cell in the row
  // itself, which is given once. So 312,400 in column 3 can be matched with 2026.
  expect(await use("grep", { pattern: "Buildings" })).toContain(
    "\n(columns: | 2026 | 2026 | 2025 | 2025)\n(row: Buildings | | 312,400 | | 340,150)\n",
  );
});

test("each cell is read in its column, beside and below merged ones", async () => {
  const wide = `<w:tcPr><w:gridSpan w:val="3"/></w:tcPr>${paragraph("Holiday")}`;
  const long = (text: string) => `<w:tcPr><w:vMerge w:val="restart"/></w:tcPr>${paragraph(text)}`;
  const continued = `<w:tcPr><w:vMerge/></w:tcPr>${paragraph()}`;
  const rows = [
    ["Name", "Mon", "Tue", "Wed", "Thu", "Pay"],
    ["Costa", "early", "late", "", "late", long("960")],
    ["Dietz", wide, "night", continued],
  ];
  const { use } = toolsOn(docxOf(table(rows)));
  // The row of Dietz has four cells in the markup, which cover 1 + 3 + 1 + 1 = 6 columns. The last
  // one continues the cell above and is read as empty, so its heading says that it is merged.
  expect(withoutIds(await use("read"))).toContain(
    "\n(table ID, row 3, cells in columns 1, 2–4, 5, 6 (merged with the one above))\n> Dietz\n> Holiday\n> night\n> ",
  );
  // The 960 applies to both rows but stands in the upper one. It is shown with the columns, behind
  // the slash, so that the row of Dietz doesn't look as if it had no pay.
  expect(await use("grep", { pattern: "Dietz" })).toContain(
    "\n(columns: Name | Mon | Tue | Wed | Thu | Pay / | | | | | 960)\n(row: Dietz | Holiday | | | night |)\n",
  );
});

test("tick boxes are read as those of a PDF form, and are ticked by writing them so", async () => {
  const { use, idOf } = toolsOn(docxOf([paragraph("☐ Cats ☑ Dogs"), paragraph("☐ Birds")]));
  expect(withoutIds(await use("read"))).toContain("> [ ] Cats [x] Dogs\n> [ ] Birds");
  await use("edit-block", { id: await idOf("Dogs"), text: "[x] Cats [x] Dogs", untracked: true });
  const birds = { find: "[ ] Birds", replacement: "[x] Birds" };
  await use("replace-text", { ...birds, untracked: true });
  expect(withoutIds(await use("read"))).toContain("> [x] Cats [x] Dogs\n> [x] Birds");
  // The text is searched in the form in which it is read, so the signs of the boxes themselves are
  // not found.
  expect(await use("grep", { pattern: "☑|☐" })).toMatch(/^No passages/);
});

test("ticks and boxes from a symbol font are read and changed as others are", async () => {
  // Such a sign is an element with a font and a code, and has no text. A reader that collects text
  // alone would drop it.
  const symbol = (code: string) => `<w:r><w:sym w:font="Wingdings" w:char="${code}"/></w:r>`;
  const choice = [symbol("F0FE"), " Debit ", symbol("F0A8"), " Invoice"];
  const body = [paragraph(choice), table([["Seats", paragraph(symbol("F0FC"))]])];
  const { use, idOf } = toolsOn(docxOf(body));
  expect(withoutIds(await use("read"))).toContain("> [x] Debit [ ] Invoice\n");
  expect(withoutIds(await use("read"))).toContain("> Seats\n> ✓");
  await use("replace-text", { find: "[ ] Invoice", replacement: "[x] Invoice", untracked: true });
  const text = "[ ] Debit [x] Invoice";
  // One box is cleared and the other stays ticked in the same call, so each has to be matched with
  // its own sign.
  await use("edit-block", { id: await idOf("Debit"), text, untracked: true });
  expect(withoutIds(await use("read"))).toContain(`> ${text}\n`);
});

test.each([
  ["une durée de ", " jours", "92"],
  ["Fait à ", "", "Saint-Malo"],
  ["", ", locataire", "Anne Le Goff"],
  ["Loyer : ", " € par mois", "650"],
  ["payable le ", ", au plus tard le 10.", "5"],
  ["Il finit le ", ".", "1er mai 2027"],
])(
  "what is written between %j and %j takes the place of a form's blank",
  async (before, after, value) => {
    // The blank of an empty form field may consist of different kinds of spaces. Ordinary spaces
    // are tried just where words stand before the field.
    const blanks = ["\u2002".repeat(5), "\u00a0\u00a0\u00a0", ...(before ? ["      "] : [])];
    for (const blank of blanks) {
      const { use, idOf, bytes } = toolsOn(
        docxOf([paragraph("Bail"), paragraph([before, field("FORMTEXT", blank), after])]),
      );
      const text = `${before}${value}${after}`;
      // One case begins with the field itself, so its block is looked up by the words behind it.
      const id = await idOf(before || "locataire");
      await use("edit-block", { id, text, untracked: true });
      const markup = partsOf(bytes())["word/document.xml"]!;
      // Drops the XML declaration, which ends with a line break, and turns every run of tags into
      // one bar. What remains is the text by runs, such as |Bail|une durée de |FORMTEXT|92|
      // jours|. This shows that nothing of the blank is left and that the words around it weren't
      // touched.
      expect(markup.replace(/^.*\r\n/, "").replace(/(<[^>]*>)+/g, "|")).toBe(
        `|Bail|${before && `${before}|`}FORMTEXT|${value}${after && `|${after}`}|`,
      );
      // The value has to stand between the field's separator and its end. Behind the end it would
      // look the same on the page, but the form field would be empty.
      expect(markup).toMatch(new RegExp(`"separate".*${value}.*"end"`));
    }
  },
);

test("signs that stand as private characters in the symbol font are read and changed as such", async () => {
  // The character has a private code, and its meaning comes from the font of the run. Read without
  // the font, it would be an unknown sign.
  const sign = (character: string) => run(character, '<w:rFonts w:ascii="Symbol"/>');
  const { use, idOf } = toolsOn(
    docxOf(paragraph([sign("\uf0a3"), " 6 bar at 20 ", sign("\uf0b1"), "5 ", sign("\uf0b0"), "C"])),
  );
  expect(withoutIds(await use("read"))).toContain("> ≤ 6 bar at 20 ±5 °C");
  expect(await use("grep", { pattern: "≤ 6" })).toContain("≤ 6 bar");
  await use("replace-text", { find: "≤ 6", replacement: "≤ 8", untracked: true });
  const text = "≤ 8 bar at 20 ±4 °C";
  // Only the 5 changes here, to 4. The signs around it are typed as they were read and have to be
  // recognised as those in the document.
  await use("edit-block", { id: await idOf("bar"), text, untracked: true });
  expect(withoutIds(await use("read"))).toContain(`> ${text}`);
});

test("searches find words and amounts that changed only in part", async () => {
  // An old text marked as deleted, directly followed by its replacement, as a word processor
  // tracks a change within a word or number.
  const change = (old: string, text: string) => [deleted(old, ann(1)), inserted(text, ann(2))];
  const notice = ["The notice period is ", ...change("three", "six"), " months."];
  const rent = ["The rent is 1,", ...change("2", "3"), "50 from 1", ...change("5", "6"), " May."];
  const { use } = toolsOn(docxOf([paragraph(notice), paragraph(rent)]));
  // The searched text is the one after the changes. In "1,250" just the 2 was replaced by 3, so
  // 1350 is found across the marks, also without its comma, and 15 May has become 16 May.
  for (const pattern of ["is six months", "1350", "from 16 May"]) {
    expect(await use("grep", { pattern }), pattern).toMatch(/^1 passage found/);
  }
  // Both queries lead to the same paragraph, so one check does for both. The date is written in
  // figures here and with the month's name in the document.
  for (const query of ["1,350", "16/05"]) {
    expect(await use("search_documents", { query }), query).toContain("{--2--}{++3++}");
  }
});

test("text with raised figures is replaced as it was read, and keeps their formatting", async () => {
  const { use } = toolsOn(FIGURES);
  const untracked = true;
  // The words to find contain the raised figure as a read shows it, although the file has a plain
  // 6 with formatting there. If that formatting were lost in the replacement, the next read would
  // show 106.
  await use("replace-text", { find: "10⁶ units", replacement: "10⁶ pieces", untracked });
  await use("replace-text", { find: "EUR 900¹ and", replacement: "EUR 950¹ and", untracked });
  const read = await use("read");
  expect(read).toContain("The plant makes 10⁶ pieces.");
  expect(read).toContain("The fee is EUR 950¹ and");
});

test("a change whose editor closes before it is made goes to the file", async () => {
  const record = { sessionId: "viewer:1:/a.docx", kind: "inkwright" };
  // The first call finds an open editor and later ones find none. The second attempt that
  // `WordAccess` makes therefore works on the file.
  const liveDocument = vi.fn().mockResolvedValue(null).mockResolvedValueOnce(record);
  const evaluate = vi.fn().mockRejectedValue(new Error(VIEWER_LEFT.closed));
  const { use } = toolsOn(LEASE, "a.docx", { liveDocument, evaluate });
  const change = { find: "monthly", replacement: "yearly" };
  expect(await use("replace-text", change)).toContain("a.docx is saved.");
  expect(await use("read")).toContain("yearly");
  // The failure came before the editor reported a change, so it is allowed to repeat the work. One
  // call shows that the repetition, and the read after it, no longer went to the editor.
  expect(evaluate).toHaveBeenCalledOnce();
});

test("a change that the open editor is making when the agent is stopped is waited for and reported", async () => {
  const { evaluate } = await openInEditor(LEASE);
  const stop = new AbortController();
  // `tools` is needed as well, because `use` passes no signal on.
  const { tools, use } = toolsOn(LEASE, "a.docx", {
    liveDocument: async () => ({ sessionId: "viewer:1:/a.docx", kind: "inkwright" }),
    async evaluate(_, script, arg, author) {
      // An argument marks a script that changes the document. By the time it arrives here,
      // `WordAccess` has declared the change begun and no longer listens to the signal. The stop
      // thus comes at the first moment at which it must not end the work.
      if (arg !== undefined) stop.abort();
      return evaluate(script, arg, author);
    },
  });
  const args = { path: "a.docx", find: "monthly", replacement: "yearly" };
  const result = await textFromTool(tools, "replace-text", args, stop.signal);
  expect(result).toContain("a.docx is saved.");
  expect(await use("list-revisions")).toContain("yearly");
});

test("pictures stay in the open editor, whose text is read and changed", async () => {
  const files = partsOf(docxOf([paragraph(picture()), paragraph("Rent is due monthly.")]));
  // Written as hexadecimal digits, 50,000 random bytes make a part of 100,000 characters, which
  // can't be compressed to almost nothing.
  const photo = randomBytes(50_000).toString("hex");
  const editor = await openInEditor(zipOf({ ...files, "word/media/pixel.png": photo }));
  const sizes: number[] = [];
  const { use } = toolsOn(LEASE, "a.docx", {
    liveDocument: async () => ({ sessionId: "viewer:1:/a.docx", kind: "inkwright" }),
    async evaluate(_, ...script) {
      const result = await editor.evaluate(...script);
      // Records how much each script sends back from the editor to the program.
      sizes.push(JSON.stringify(result).length);
      return result;
    },
  });
  await use("replace-text", { find: "monthly", replacement: "yearly" });
  expect(await use("list-revisions")).toContain("yearly");
  // The limit is 25,000 characters. A result that contained the picture would have at least
  // 100,000.
  expect(Math.max(...sizes)).toBeLessThan(photo.length / 4);
  const edited = partsOf(await editor.document.export({ format: "docx" }));
  // Leaving the picture out of the transfer must not take it out of the document that the editor
  // holds.
  expect(edited["word/media/pixel.png"]).toBe(photo);
});

test("a change stays reported when the editor closes before it can be read back", async () => {
  const editor = await openInEditor(LEASE);
  let hasChanged = false;
  const { use } = toolsOn(LEASE, "a.docx", {
    liveDocument: async () => ({ sessionId: "viewer:1:/a.docx", kind: "inkwright" }),
    async evaluate(_, script, arg, author) {
      // Fails each script after the change with a reason that normally leads to a second attempt.
      // Here that would insert the clause twice, so `WordAccess` has to remember that the editor
      // has made the change, and to report it as made but not read back.
      if (hasChanged) throw new Error(VIEWER_LEFT.closed);
      const result = await editor.evaluate(script, arg, author);
      hasChanged = arg !== undefined;
      return result;
    },
  });
  const change = { at: "end", text: "New clause" };
  expect(await use("insert-block", change)).toContain("The change was made in the open editor");
});

test("read shows what headers and footers say, as far as it is more than a page number", async () => {
  // The table in the later header is more than a number and is read. The footer has just "12",
  // which says nothing about the document and is left out.
  const file = (header: string) =>
    docxOf(paragraph("Rent"), { header, laterHeader: table([["Draft"]]), footer: paragraph("12") });
  const { use } = toolsOn(file(paragraph(["Invoice ", textBox("2026-310")])));
  // The words stand in a text box within a header, outside the body, and can be replaced there
  // too.
  await use("replace-text", { find: "2026-310", replacement: "2026-311" });
  expect((await use("read")).split("\n").slice(2)).toEqual([
    expect.stringContaining("headers and footers"),
    "Invoice<br>2026-311",
    "Draft",
  ]);
  expect(await toolsOn(docxOf(paragraph("Rent"), { footer: paragraph("12") })).use("read")).toMatch(
    /Rent$/,
  );
});

test("words are emphasised by writing them so, also in a block with tracked changes", async () => {
  const { use } = toolsOn(docxOf(paragraph(["Pay “30 days” ", run("after", "<w:b/>"), " it."])));
  // Gets the id before each edit, as the block is changed four times in a row.
  const idNow = async () => /block=(\w+)/.exec(await use("read"))![1]!;
  const edit = async (text: string) => use("edit-block", { id: await idNow(), text });
  // The text differs from the document only in its straight quotation marks, which count as the
  // same as the curved ones. So nothing is left to change.
  expect(await edit('Pay "30 days" **after** it.')).toContain("already reads so");
  expect(await edit('Pay "**30 days**" after it.')).toContain("\tPay “**30 days**” after it.");
  expect(await edit("**Pay** “60 days” after it.")).toContain("now reads");
  expect(await edit("Pay “60 days” after <u>it</u>.")).toContain("after <u>it</u>.");
  // Emphasis is changed without a mark of its own, whereas words are tracked. The deleted 30 still
  // shows the bold type that the second edit gave it, and the emphasis of "Pay" is gone because
  // the last text no longer had it.
  expect(await use("read")).toContain("\tPay “{--**30**--}{++60++} days” after <u>it</u>.");
});

test("a block keeps its emphasis when its text is copied from the result of an edit", async () => {
  const { use, idOf } = toolsOn(docxOf(paragraph([run("Term:", "<w:b/>"), " Two years"])));
  const said = await use("edit-block", { id: await idOf("Two"), text: "**Term:** Three years" });
  // The shown text contains the marks of the tracked change from Two to Three, along with the bold
  // heading. Sent back with one word emphasised, it must add this emphasis and neither write the
  // marks as characters nor drop the bold type.
  const [, id, shown] = /block=(\w+)\t(.*)/.exec(said)!;
  await use("edit-block", { id, text: shown!.replace("years", "**years**") });
  expect(await use("read")).toContain("\t**Term:** {--Two--}{++Three++} **years**");
});

test.each([
  ["u", "1. Rent.", "<u>1. Rent.</u> It is high.", "<u>1. Rent.</u> It is {--low.--}{++high.++}"],
  [
    "u",
    "1.1\tRent.",
    "<u>1.1 Rent.</u> It is high.",
    "<u>1.1\tRent.</u> It is {--low.--}{++high.++}",
  ],
  ["b", "A.2\tRent.", "**A.2\tRent.** It is high.", "**A.2\tRent.** It is {--low.--}{++high.++}"],
  ["b", "Article 4\tRent", "**Article 4 Rent** is low.", "**Article 4\tRent** {--It --}is low."],
])("an emphasised typed number is written once: %s, %s", async (look, title, text, now) => {
  const body = paragraph([run(title, `<w:${look} w:val="single"/>`), " It is low."]);
  const { use, idOf } = toolsOn(docxOf(body));
  // The number is typed text and lies within the emphasis, and the new text repeats it there. It
  // has to be recognised despite a space in place of the tab, or the clause would begin with it
  // twice. In the last case that leaves a single change, the deletion of "It ".
  expect(await use("edit-block", { id: await idOf("Rent"), text })).toContain(`\t${now}\n`);
});

test("markup that is copied from a read into a rewording does not become text", async () => {
  const body = paragraph([run("Rent", '<w:u w:val="single"/>'), commented(" is", 7), " due"]);
  const { use } = toolsOn(docxOf(body, { comments: comment("When?", ann(7)) }));
  const [, id, shown] = /block=(\w+)\t(.*)/.exec(await use("read"))!;
  expect(shown).toBe("<u>Rent</u> is{>>Ann: When?<<} due");
  const said = await use("edit-block", { id, text: shown!.replace("due", "owed") });
  // The comment was copied along with the text. It still hangs on the same words and its content
  // is not written into the paragraph, so just "due" is replaced.
  expect(said).toContain("\t<u>Rent</u> is{>>Ann: When?<<} {--due--}{++owed++}");
});

test("tracked changes that are copied from a read into a new text are written as accepted", async () => {
  const { use } = toolsOn(docxOf(paragraph("Rent")));
  // Of the copied marks, the deleted words fall away and the inserted ones become plain text,
  // which makes "It is due in 60 days".
  const text = "It is {--very --}due in {--30--}{++60++} days";
  const said = await use("insert-block", { at: "end", text, untracked: true });
  expect(said).toContain("\tIt is due in 60 days\n");
  // A replacement is treated likewise, so what is written for 60 is just 90.
  await use("replace-text", { find: "60", replacement: "{--60--}{++90++}", untracked: true });
  expect(await use("read")).toContain("\tIt is due in 90 days");
});

test("a line break is replaced and written as read shows it", async () => {
  const { use } = toolsOn(docxOf(paragraph(["Hill Farm", "<w:r><w:br/></w:r>", "York"])));
  const change = { find: "Farm<br>York", replacement: "Farm<br>Hull<br>England" };
  await use("replace-text", { ...change, untracked: true });
  const { use: useOther } = toolsOn(docxOf(paragraph("Hill Farm")));
  await useOther("replace-text", { find: "Farm", replacement: "Farm<br/>York", untracked: true });
  // In a search the break counts as a space. A sign that had been written as characters would show
  // up in this line. Both spellings, with and without the slash, have to give a real break.
  expect(await use("grep", { pattern: "<br>|Hull" })).toContain("Hill Farm Hull England");
  expect(await useOther("grep", { pattern: "Farm" })).toContain("Hill Farm York");
});

test("an item that is reworded as Markdown has it gets no second bullet", async () => {
  const body = [listItem("milk", 2), paragraph("milk shake")];
  const { use, idOf } = toolsOn(docxOf(body, { numbering: NUMBERING }));
  // The first block is an item of a bulleted list, which draws its own bullet, so the typed one is
  // dropped. The second is an ordinary paragraph, where the dash is part of the text. The line
  // break behind "milk" keeps `idOf` from finding "milk shake".
  for (const [words, shown] of [
    ["milk\n", "tea"],
    ["milk shake", "- tea"],
  ]) {
    const said = await use("edit-block", {
      id: await idOf(words!),
      text: "- tea",
      untracked: true,
    });
    expect(said).toContain(`\t${shown}\n`);
  }
});

test("the asterisks of a calculation and of notes are written, not taken for emphasis", async () => {
  const { use, bytes } = toolsOn(docxOf([paragraph("Sum"), paragraph("End")]));
  const plainText = () => partsOf(bytes())["word/document.xml"]!.replace(/<[^>]*>/g, "");
  // Multiplication and powers, with and without spaces. A reader of Markdown could take some pairs
  // of these asterisks for emphasis, and the formula would lose them.
  const signs = "12 * 900 + 3*4*5 + 2**3 + 2**4 + 5*x + 3*y";
  const text = `${signs} = *10,860* €* or 5 %*, **net**, Mieter*innen, Ver*mieter*, Käufer*innen`;
  // Emphasis is removed from the text around the amount, "net" and the end of "Vermieter", where a
  // pair encloses words. The single asterisks behind €, % and within "Mieter*innen" stay.
  const written = `${signs} = 10,860 €* or 5 %*, net, Mieter*innen, Vermieter, Käufer*innen`;
  await use("insert-block", { at: "end", text, untracked: true });
  expect(plainText()).toContain(`SumEnd${written}`);
  const [, id] = /block=(\w+)\tSum/.exec(await use("read"))!;
  await use("edit-block", { id, text, untracked: true });
  // The same text has to come out the same when it rewords a block as when it is inserted. "End"
  // follows directly, which shows that nothing was left behind it.
  expect(plainText()).toContain(`${written}End`);
});

test("a text about tags keeps them as it has them when one of its words is changed", async () => {
  const text = "Write <br> for a new line and <u>words</u> to underline them.";
  const { use, bytes } = toolsOn(docxOf([paragraph(text)]));
  const [, id] = /block=(\w+)\tWrite/.exec(await use("read"))!;
  // The document has these tags as characters. Since the new text repeats them unchanged, they
  // must not turn into a line break and an underline, as they would in new words.
  await use("edit-block", { id, text: text.replace("new", "fresh"), untracked: true });
  const written = partsOf(bytes())["word/document.xml"]!.replace(/<[^>]*>/g, "");
  const plain = written.replaceAll("&lt;", "<").replaceAll("&gt;", ">");
  expect(plain).toContain(text.replace("new", "fresh"));
});

/**
 * Has curved quotation marks, a curved apostrophe and a no-break space before the percent sign,
 * none of which a model tends to type.
 */
const TYPESET = "The “Client” has 30 days’ notice and 4\u00a0% interest from 3 March.";

test.each<[tool: string, args: object, shown: string]>([
  [
    "edit-block",
    { text: `The "Client" has 30 days' notice and 4 % interest from 3 April.` },
    "The “Client” has 30 days’ notice and 4\u00a0% interest from 3 {--March.--}{++April.++}",
  ],
  [
    "edit-block",
    { text: `The "Agent" has 30 days' notice and 5 % interest from 3 March.` },
    "The {--“Client”--}{++“Agent”++} has 30 days’ notice and {--4--}{++5++}\u00a0% interest from 3 March.",
  ],
  [
    "replace-text",
    {
      find: `"Client" has 30 days' notice and 4 %`,
      replacement: `"Client" has 60 days' notice and 4 %`,
    },
    "The “Client” has {--30--}{++60++} days’ notice and 4\u00a0% interest from 3 March.",
  ],
  [
    "replace-text",
    { find: "“Client”", replacement: '"Client"' },
    'The {--“Client”--}{++"Client"++} has 30 days’ notice and 4\u00a0% interest from 3 March.',
  ],
  ["insert-block", { at: "end", text: `The "Client's" tax` }, "{++The “Client’s” tax++}"],
])("%s takes plain characters for typeset ones: %j", async (tool, args, shown) => {
  const { use, idOf } = toolsOn(docxOf(paragraph(TYPESET)));
  // Only `edit-block` needs an id. "Client" stands in the paragraph that all of the cases work on.
  await use(tool, { ...(tool === "edit-block" && { id: await idOf("Client") }), ...args });
  expect(await use("read")).toContain(`\t${shown}`);
});

test.each([
  [
    "5 March – net — or −5 %",
    "5 April - net - or -5 %",
    "5 {--March--}{++April++} – net — or −5 %",
  ],
  ["a – b — c", "a – b – c", "a – b {--—--}{++–++} c"],
  ["It ends.  It is over.", "It ends. It is done.", "It ends.  It is {--over.--}{++done.++}"],
  ["It ends here", "It\tends here", "It{-- --}{++\t++}ends here"],
  ["4.1\tEnglish law", "4.1 Scottish law", "4.1\t{--English--}{++Scottish++} law"],
  ["»Haus« und „Hof“", '"Hof" und "Hof"', "{--»Haus«--}{++»Hof«++} und „Hof“"],
  ["Das ‚alte‘ Haus", "Das 'neue' Haus", "Das {--‚alte‘--}{++‚neue‘++} Haus"],
  ["Kündi\u00adgung im Mai", "Kündigung im Juni", "Kündi\u00adgung im {--Mai--}{++Juni++}"],
])("of %j, %j changes no character that was only typed plainly", async (old, text, shown) => {
  // `idOf` gets the first four characters, which stand at the start of the block under test. The
  // second paragraph adds quotation marks and a dash of its own to the document.
  const { use, idOf } = toolsOn(docxOf([paragraph(old), paragraph("„Und“ – so")]));
  // Plain signs match typeset ones: a hyphen any dash, a single space a double one, and a word
  // without its soft hyphen the one that has it. A sign that is itself typeset is meant as
  // written, so a short dash does replace a long one, and a tab a space. New words in plain
  // quotation marks get the kind that stood at their place.
  await use("edit-block", { id: await idOf(old.slice(0, 4)), text });
  expect(await use("read")).toContain(`\t${shown}\n`);
});

test.each([
  ["It is due - net - in 2026-2027.", "It is {++due ++}– net – in 2026–2027."],
  [
    "It is - gross - in 2026-2028.",
    "It is – {--net--}{++gross++} – in {--2026–2027.--}{++2026–2028.++}",
  ],
  ["It is - in 2026-118.", "It is – {--net – --}in {--2026–2027.--}{++2026-118.++}"],
])("dashes that are typed as hyphens stay as they were: %j", async (text, shown) => {
  const { use, idOf } = toolsOn(docxOf(paragraph("It is – net – in 2026–2027.")));
  // Hyphens match the dashes that stand there, and a changed range such as 2026-2028 gets the dash
  // of the one it replaces. In 2026-118 the hyphen stays, as the text there is no longer a range
  // of years.
  await use("edit-block", { id: await idOf("net"), text });
  expect(await use("read")).toContain(`\t${shown}`);
});

test("all spellings of some words are replaced at once, or none", async () => {
  const { use, bytes } = toolsOn(docxOf([paragraph("Bob's cat"), paragraph("Bob’s dog")]));
  const before = bytes();
  // The straight apostrophe matches both spellings, so the words stand in the document twice.
  // Without `all`, the call is refused as a whole rather than changing the first place.
  const change = { find: "Bob's", replacement: "Ann and Bob's" };
  await expect(use("replace-text", change)).rejects.toThrow("2 times, so nothing was changed");
  expect(bytes().equals(before)).toBe(true);
  expect(await use("replace-text", { ...change, all: true })).toContain("Replaced in 2 places.");
  // Just "Ann and " is inserted. Each place keeps the apostrophe that it had.
  expect(await use("read")).toMatch(
    /\{\+\+Ann and \+\+\}Bob's cat\n.*\{\+\+Ann and \+\+\}Bob’s dog/,
  );
});

test("the agent hears of replaced words that are left in the marks of an index", async () => {
  // An index mark is a field whose text isn't shown on the page. Of the two marks in the paragraph
  // just one contains "Berg", which is why the message counts 1.
  const mark = (words: string) => field(` XE "${words}:rent" `, []);
  const paragraphs = [paragraph(["Berg pays", mark("Berg"), mark("Graz")]), paragraph("Graz")];
  const { use } = toolsOn(docxOf(paragraphs));
  const result = await use("replace-text", { find: "Berg", replacement: "Tal" });
  expect(result).toContain("1 place. The old words still stand in 1 hidden mark for the index");
  expect(await use("replace-text", { find: "pays", replacement: "owes" })).not.toContain("index");
});

test("a paragraph can be cited and changed again after words in it were replaced", async () => {
  const { use } = toolsOn(docxOf([paragraph("We read 42 papers."), paragraph("Nine were old.")]));
  const result = await use("replace-text", { find: "42", replacement: "31" });
  expect(result).toMatch(
    /^Replaced in 1 place\. The block now reads:\n\S+\tWe read .*31.* papers\.\n/,
  );
  // Captures the first eight characters of the id in the result. The next read has to show exactly
  // these as the id of the reworded paragraph, so the agent can go on without reading again.
  const [, id] = /&block=(\w{8})\w*\t/.exec(result)!;
  expect(await use("read")).toContain(`&block=${id}\tWe read`);
  expect(await use("insert-block", { after: id, text: "Few were new." })).toContain("Inserted");
});

test("no spelling is replaced in what another one was replaced by", async () => {
  const { use } = toolsOn(docxOf([paragraph("Bob’s dog"), paragraph("Bob's cat")]));
  // The replacement contains the words to find. If the spellings were replaced one after the other
  // in the changed text, the second pass would find the first result and add another comma.
  const change = { find: "Bob's", replacement: "Bob's,", all: true, untracked: true };
  expect(await use("replace-text", change)).toContain("Replaced in 2 places.");
  expect(await use("read")).toMatch(/\tBob’s, dog\n.*\tBob's, cat/);
});

/**
 * Automatic numbers run from the list into the table: "Rent" is 1, "The tenant" 2.1, "Bins"
 * 2.1(a), "Keys" 2.2 and "Notice" 3. "9.1 This number" is typed text and has none. The second
 * clause mentions 2.1 and 2, and another paragraph 9.1, so that a search can confuse a reference
 * with the clause it refers to.
 */
const CONTRACT = docxOf(
  [
    listItem("Rent"),
    listItem("The rent is due monthly, as clause 2.1 and clause 2 say."),
    listItem("The tenant keeps the flat and the garden in good order at all times.", 1, 1),
    listItem("Bins go out weekly.", 1, 2),
    listItem("A bullet", 2),
    table([
      [`<w:tcPr><w:vMerge w:val="restart"/></w:tcPr>${listItem("Keys are returned.", 1, 1)}`],
      [`<w:tcPr><w:vMerge/></w:tcPr>${listItem("", 1, 1)}`],
      [listItem("Notice is written.") + listItem("By post.", 1, 1)],
    ]),
    paragraph("See clause 9.1."),
    paragraph("9.1 This number was typed, and belongs to the text of its paragraph."),
  ],
  {
    numbering: NUMBERING.replace(
      '"decimal"/><w:lvlText w:val="%1.%2.%3."',
      '"lowerLetter"/><w:lvlText w:val="(%3)"',
    ),
  },
);

test.each([
  ["1.2\tThe rent is low.", "The rent is high.", "1.2\tThe rent is high."],
  ["1.2\tThe rent is low.", "1.3 The rent is low.", "1.3\tThe rent is low."],
  ["1.2 The rent is low.", "The rent is high.", "1.2 The rent is high."],
  ["A.2\tThe rent is low.", "The rent is high.", "A.2\tThe rent is high."],
  ["A.2\tThe rent is low.", "A.3 The rent is low.", "A.3\tThe rent is low."],
  ["(2)\tAnn pays.", "(3) Bob Rossi pays.", "(3)\tBob Rossi pays."],
  ["Section I.2\tAnn pays.", "They share the rent.", "Section I.2\tThey share the rent."],
  ["3.1.- Le loyer est bas.", "Le loyer est haut.", "3.1.- Le loyer est haut."],
  ["12.5 Stunden dauert es.", "Es dauert lange.", "Es dauert lange."],
  ["(a) cats;", "dogs;", "(a) dogs;"],
  ["3\tRent", "## Wages", "## 3\tWages"],
  ["3. Mai 2026", "Im Mai 2026", "Im Mai 2026"],
  ["2.5 Zimmer", "Drei Zimmer", "Drei Zimmer"],
  ["Choose a date", "30 December", "30 December"],
  ["Raum 3 Decke", "Decke in Raum 3", "Decke in Raum 3"],
  ["2.3.1", "void", "void"],
  ["J. Smith signs.", "Mr Smith signs.", "Mr Smith signs."],
  ["2 cats", "Some cats", "Some cats"],
])("%j that is reworded as %j reads %j", async (old, text, now) => {
  const { use, idOf } = toolsOn(docxOf([paragraph(old)]));
  // The document has one block, which the empty string finds. A typed number in the form of a
  // clause number is kept if the new text has none, and replaced if it brings another. Amounts,
  // dates and initials, such as "12.5 Stunden", "3. Mai" and "J. Smith", are ordinary words and go
  // with the old text.
  await use("edit-block", { id: await idOf(""), text, untracked: true });
  expect(withoutIds(await use("read"))).toContain(`> ${now}`);
});

test("read shows the automatic numbers of clauses in full, also in tables", async () => {
  // Picks each number with the first word after it. The bullet and the typed 9.1 are absent, as
  // neither has an automatic number. Sub-clauses appear with the numbers of their parents, as in
  // 2.1(a).
  expect((await toolsOn(CONTRACT).use("read")).match(/\{#.*?\} \w+/g)).toEqual([
    "{#1} Rent",
    "{#2} The",
    "{#2.1} The",
    "{#2.1(a)} Bins",
    "{#2.2} Keys",
    "{#3} Notice",
    "{#3.1} By",
  ]);
});

test.each([
  ["clause 2.1", "{#2.1} The tenant"],
  ["what does 2.1(a) say", "{#2.1(a)} Bins"],
  ["clause 9.1", "9.1 This"],
  ["Section 3", "{#3} Notice is written. {#3.1} By post."],
])("a search for %j finds that clause before what refers to it", async (query, start) => {
  const found = await toolsOn(CONTRACT).use("search_documents", { query });
  // The first line is the summary, so the next one is the best hit. In "Section 3" the two
  // paragraphs of the cell are one block, and the search shows them in one line.
  expect(found.split("\n")[1]).toContain(`\t${start}`);
});

test.each([
  ["Bins", "{#2.1(a)} Bins go out daily.", "{#2.1(a)} Bins go out daily."],
  ["Bins", "2.1(a) Bins go out daily.", "{#2.1(a)} Bins go out daily."],
  ["Bins", "(a) Bins go out daily.", "{#2.1(a)} Bins go out daily."],
  ["Bins", "**a)** Bins go out daily.", "{#2.1(a)} Bins go out daily."],
  ["Bins", "A bin goes out daily.", "{#2.1(a)} A bin goes out daily."],
  ["Keys", "2.2. Keys are kept.", "{#2.2} Keys are kept."],
  ["Rent", "**1.** Fees", "{#1} Fees"],
  ["Rent", "1. Fees", "{#1} Fees"],
  ["Rent", "1 flat", "{#1} 1 flat"],
  ["Keys", "2.1 applies.", "{#2.2} 2.1 applies."],
  ["monthly", "2. Oktober 2026 ist der Tag.", "{#2} 2. Oktober 2026 ist der Tag."],
  ["Keys", "2.2 CHF are due.", "{#2.2} 2.2 CHF are due."],
  ["Rent", "1. April payment", "{#1} April payment"],
])("a clause's own number is not written into it: %s becomes %j", async (word, text, result) => {
  const { use, idOf } = toolsOn(CONTRACT);
  // The list draws the number itself, so a typed one would appear twice. It is dropped in full, as
  // 2.1(a), or in part, as (a) or a). It stays if it is another clause's number, as 2.1 in clause
  // 2.2, or begins a sentence, as in "1 flat", "2.2 CHF" or a full date.
  const said = await use("edit-block", { id: await idOf(word), text, untracked: true });
  expect(said).toContain(`\t${result}\n`);
});

test.each([
  ["# 1 Fees", "Fees"],
  ["# 1 year", "1 year"],
])("a heading's own number is not written into it: %s", async (text, result) => {
  // Puts the style with the name "heading 1" in front of the list properties, which gives a
  // heading that is numbered by a list.
  const heading = listItem("Rent").replace("<w:numPr>", '<w:pStyle w:val="H"/><w:numPr>');
  const styles = `<w:style w:type="paragraph" w:styleId="H"><w:name w:val="heading 1"/></w:style>`;
  const { use, idOf } = toolsOn(docxOf(heading, { numbering: NUMBERING, styles }));
  const said = await use("edit-block", { id: await idOf("Rent"), text, untracked: true });
  expect(said).toContain(`${result}\n`);
  // Excludes the number in front of the result, once for a heading that would show it twice, and
  // once for "1 1 year", where the 1 belongs to the words.
  expect(said).not.toContain(`1 ${result}`);
});

test("a clause's own number is not written into a text that begins with the same digit", async () => {
  const { use, idOf } = toolsOn(docxOf(listItem("12 tenants share it."), { numbering: NUMBERING }));
  // The clause's number 1 is also the first digit of 12 and 14. Comparing character by character
  // could match these digits with each other and leave a piece of the typed number in the text.
  const text = "1. 14 tenants share it.";
  const said = await use("edit-block", { id: await idOf("tenants"), text, untracked: true });
  expect(said).toContain("\t{#1} 14 tenants share it.\n");
});

test("a long document is read in parts, or around a block that a search found", async () => {
  // Each paragraph has more than 100 characters, so 900 of them come to over 90,000, more than
  // twice what a result can hold.
  const clauses = Array.from({ length: 900 }, (_, at) => `Clause ${at + 1} ${"says ".repeat(20)}`);
  const { use } = toolsOn(docxOf(clauses.map((text) => paragraph(text))));
  const [, next] = /Read on from block (\d+)\./.exec(await use("read"))!;
  // The block named at the end of the first part has to be the first one of the next, so that no
  // clause is skipped or read twice.
  expect(await use("read", { from: Number(next) })).toMatch(
    new RegExp(`^.*\\n.*\\tClause ${next} `),
  );
  const [, block] = /block=(\w+)/.exec(await use("grep", { pattern: "Clause 800 " }))!;
  // The read begins three blocks before the one that was found, to show what leads up to it. From
  // there the remaining 104 blocks fit into one result.
  expect(await use("read", { block })).toMatch(/^a\.docx, blocks 797 to 900 of 900\.\n/);
});

test.each([
  ["a.docx", LEASE, "iguanas", "> {#1} Pets are welcome[^1] {>>Ann: Even iguanas?<<}"],
  ["a.docx", LEASE, "high", "> The rent is {--low--}{++high++}"],
  ["a.rtf", "{\\rtf1 Rent is due.\\par}", "rent", "> Rent is due."],
])("a search in %s finds its words, case %#", async (path, content, query, line) => {
  const found = await toolsOn(content, path).use("search_documents", { query });
  // In a search result a comment stands behind the text instead of at its place, so that it
  // doesn't tear the sentence apart. Its words are searched as well, which is how "iguanas" finds
  // the clause about pets.
  expect(withoutIds(found).split("\n")[1]).toBe(line);
});

test("a large document is read and changed while the program goes on", async () => {
  const file = docxOf(Array.from({ length: 4000 }, (_, at) => paragraph(`Clause ${at}`)));
  const { use, bytes } = toolsOn(file);
  for (const work of [
    () => use("search_documents", { query: "clause" }),
    () => use("replace-text", { find: "Clause 3000", replacement: "Gone" }),
  ]) {
    let turns = 0;
    // Counts how often this thread gets to run a timer while the work goes on. The counter stands
    // still as long as something blocks the thread.
    const timer = setInterval(() => turns++, 1);
    await work();
    clearInterval(timer);
    // Work in this thread would leave it none.
    expect(turns).toBeGreaterThan(20);
  }
  // Makes sure that the replacement really took place, as a call without effect would also leave
  // the thread free.
  expect(bytes().equals(file)).toBe(false);
});

test.each(["while it is worked out", "before it is written"])(
  "a change that is stopped %s does not land later",
  async (moment) => {
    const { tools, bytes } = toolsOn();
    const stop = new AbortController();
    const { promise: workedOut, resolve } = Promise.withResolvers<void>();
    const run = THREADS.run.bind(THREADS);
    // Wraps one call of the pool to stop the agent at a chosen moment. In the first case the
    // signal comes while the thread is working. In the second it comes when the outcome is there,
    // but `WordAccess` has not yet declared the write begun. There a second abort in `finally`
    // after the first has no effect.
    vi.spyOn(THREADS, "run").mockImplementationOnce(async (request, options) => {
      if (moment === "while it is worked out") setImmediate(() => stop.abort());
      try {
        return await run(request, options);
      } finally {
        stop.abort();
        resolve();
      }
    });
    const args = { path: "a.docx", find: "Deposit", replacement: "Bond" };
    const stopped = textFromTool(tools, "replace-text", args, stop.signal);
    await expect(stopped).rejects.toThrow("aborted");
    // The tool's promise rejects as soon as it is stopped, perhaps before the work behind it has
    // ended. Waiting for that end and one more turn of the event loop gives a late write the
    // chance to show.
    await workedOut;
    await new Promise(setImmediate);
    expect(bytes().equals(LEASE)).toBe(true);
  },
);

test("items after a heading get numbers, also when the heading is in a list that shows nothing", async () => {
  // A level without number, sign or indent, as some documents use for their headings. All nine
  // levels are like that.
  const level = (at: number) =>
    `<w:lvl w:ilvl="${at}"><w:numFmt w:val="none"/><w:suff w:val="nothing"/><w:lvlText w:val=""/><w:pPr><w:ind w:left="0" w:hanging="0"/></w:pPr></w:lvl>`;
  const levels = Array.from({ length: 9 }, (_, at) => level(at)).join("");
  const numbering = `<w:abstractNum w:abstractNumId="1">${levels}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="1"/></w:num>`;
  const { use, idOf } = toolsOn(docxOf([listItem("Terms"), paragraph("End")], { numbering }));
  // Going on with the list of "Terms" would leave the new items without visible numbers. They need
  // a list that shows them, and have to begin with 1.
  await use("insert-block", { after: await idOf("Terms"), text: "1. Rent\n2. Deposit" });
  const text = await use("read");
  expect(text).toMatch(/^.*\n\S+\tTerms\n/);
  expect(text).toContain("{#1} {++Rent++}");
  expect(text).toContain("{#2} {++Deposit++}");
});

test("changes are tracked unless that is declined, and the agent can take its own back", async () => {
  const { use, idOf } = toolsOn();
  await use("insert-block", { after: await idOf("Pets"), text: "2. No smoking" });
  await use("remove-blocks", { ids: [await idOf("due monthly")] });
  // Declines tracking, so this change is none of those that are listed or rejected below, and
  // "Bond" has to survive.
  await use("replace-text", { find: "Deposit", replacement: "Bond", untracked: true });
  await use("reply-comment", { thread: "1", text: "Yes." });
  // Of the four calls, just the inserted item and the removed paragraph are tracked changes of the
  // agent.
  expect(await use("list-revisions")).toMatch(
    /- id \d+, ins by AI - Document Assistant .*"No smoking"/,
  );
  expect(await use("list-comments")).toBe(
    "1. Ann: Even iguanas?\n   Reply by AI - Document Assistant: Yes.",
  );
  expect(await use("read")).toContain("{--The rent is due monthly.--}");

  // Two changes go back: the item is taken out and the paragraph stays. Ann's three changes have
  // another author and must not be counted.
  expect(await use("reject-revisions", { author: "Document Assistant" })).toBe(
    "2 tracked changes rejected.\na.docx is saved.",
  );
  // These are Ann's deletion of "low" and insertion of "high". Deciding on another author's
  // changes has to be asked for explicitly.
  await use("accept-revisions", { ids: ["1", "2"], "include-others": true });
  expect(withoutIds(await use("read"))).toMatch(
    /is high\n.*\n.*\n.*\n> Bond\n.*> The rent is due/s,
  );
  expect(await use("read")).not.toContain("smoking");
});

test("the agent is told which references an edit takes away, but not of those that move within their block", async () => {
  // The bookmark marks "Term" as the target, and the field below shows its number and updates
  // itself. Typing "clause 1" looks the same but gives plain text.
  const mark = '<w:bookmarkStart w:id="1" w:name="_Ref1"/><w:bookmarkEnd w:id="1"/>';
  const reference = field("REF _Ref1 \\r \\h", "1");
  const body = [
    listItem([mark, "Term"]),
    paragraph(["Pay, as under clause ", reference, "."]),
    paragraph("Notices are free."),
    paragraph(["Heat is cheap ", field('ADDIN CITE {"id":1}', "(Berg, 2024)"), "."]),
  ];
  const { use, idOf } = toolsOn(docxOf(body, { numbering: NUMBERING }));
  const edit = async (words: string, text: string, untracked = false) =>
    use("edit-block", { id: await idOf(words), text, untracked });
  // The new text still has the words "clause 1", only further to the front, so the field moves
  // with them and nothing is lost.
  expect(await edit("Pay", "As under clause 1, pay.", true)).not.toContain("references");
  expect(await edit("Notices", "Notices are free, see clause 1.")).not.toContain("references");
  // The reference is dropped here. The message quotes it with the word before it, so that the
  // agent can recognise the place.
  expect(await edit("pay", "Pay.")).toContain('references that update themselves: "clause 1".');
  // Removes the target, not a reference. The message is about fields within the removed text, so
  // it stays silent.
  expect(await use("remove-blocks", { ids: [await idOf("Term")] })).not.toContain("references");
  const lost = 'references that update themselves: "cheap (Berg, 2024)".';
  expect(await use("remove-blocks", { ids: [await idOf("Heat")] })).toContain(lost);
});

test("a moved paragraph is listed at both places, and decided as one", async () => {
  const moved = (side: string, id: number) =>
    paragraph([`<w:move${side} ${attributed(ann(id))}>${run("Pets")}</w:move${side}>`]);
  const { use } = toolsOn(docxOf([moved("From", 1), paragraph("Rent"), moved("To", 2)]));
  expect(await use("list-revisions")).toMatch(/id 1, del .*id 2, ins /s);
  // Names one half of the move, yet both are decided. Rejecting the insertion alone would leave
  // the text deleted at its old place and missing at the new one.
  const answer = await use("reject-revisions", { ids: ["2"], "include-others": true });
  expect(answer).toMatch(/^2 tracked changes rejected, as moved text /);
  expect((await use("read")).match(/Pets/g)).toHaveLength(1);
});

test("a clause that somebody has typed behind another isn't listed as if both were new", async () => {
  const clauses = [
    paragraph("Sheet 2087", `<w:rPr><w:ins ${attributed(ann(1))}/></w:rPr>`),
    paragraph(inserted("Let until June", ann(2))),
  ];
  const { use } = toolsOn(docxOf([...clauses, paragraph("End")]));
  expect((await use("list-revisions")).match(/(?<=:\d\d: ).*/g)).toEqual([
    'only the paragraph break after "Sheet 2087"',
    '"Let until June"',
  ]);
});

test("rows are removed by their cells, once each and as tracked changes", async () => {
  const rows = [
    ["Ann", "€40"],
    ["Bob", "€40"],
    ["Cem", "€25"],
    ["Total", "€105"],
  ];
  const { use, idOf } = toolsOn(docxOf([table(rows), paragraph("End")]));
  // "Cem" and "€25" stand in the same row, so these ids name two rows by three cells. "End" is
  // outside the table.
  const [bob, cem, fee, end] = await Promise.all(["Bob", "Cem", "€25", "End"].map(idOf));
  await expect(use("remove-blocks", { ids: [bob] })).rejects.toThrow("row with remove-rows");
  // One id without a row is enough to refuse the whole call. The next call finds Bob's row still
  // unmarked.
  await expect(use("remove-rows", { ids: [bob, end] })).rejects.toThrow("is no table cell");
  expect(await use("remove-rows", { ids: [bob, cem, fee] })).toBe(
    "Marked as deleted: 2 rows.\n- Bob | €40\n- Cem | €25\na.docx is saved.",
  );
  expect(await use("list-revisions")).toContain("Bob");
  await use("accept-revisions", { author: "Document Assistant" });
  expect((await use("read")).match(/(?<=\t).+/g)).toEqual(["Ann", "€40", "Total", "€105", "End"]);
});

test("an edit tells what its sums read now, and nothing that the person types meanwhile", async () => {
  const file = docxOf([
    paragraph("Pets"),
    table([
      ["Ann", "40"],
      ["Bob", "25"],
      ["Total", paragraph(field("=SUM(B1:B2)", "65"))],
    ]),
    paragraph("End"),
  ]);
  const editor = await openInEditor(file);
  let typed = 0;
  const { use, idOf } = toolsOn(file, "a.docx", {
    liveDocument: async () => ({ sessionId: "viewer:1:/a.docx", kind: "inkwright" }),
    async evaluate(_, script, arg, author) {
      const result = await editor.evaluate(script, arg, author);
      if (arg !== undefined) {
        // Plays the person who types after each change but before the program reads the document
        // back. The paragraph gets a new number each time, so a plain comparison of before and
        // after would report it.
        await editor.document.transaction(({ draft }) => {
          draft.replaceText(/^Pets.*/g, `Pets eat ${++typed}`);
          return { commit: true, result: null };
        });
      }
      return result;
    },
  });
  // The sum was 40 + 25 = 65 and becomes 40 + 30 = 70. The agent hears of it because it has not
  // written that cell itself.
  expect(await use("edit-block", { id: await idOf("25"), text: "30" })).toContain(
    'now read: "70" (=SUM(B1:B2)).',
  );
  // The added amount is 0, so the total stays 70 and there is nothing to tell.
  const row = await use("insert-block", { after: await idOf("Bob"), text: "| Cem | 0 |" });
  expect(row).not.toMatch(/update themselves|Pets/);
  // One script with an argument ran for each of the two calls, so both changes were made in the
  // editor and neither was repeated.
  expect(typed).toBe(2);
});

test("a new document can be read back", async () => {
  const { use } = toolsOn();
  // `toolsOn` makes no such subfolder, so creating the document has to make it.
  const path = "letters/new.docx";
  await use("create-document", { path, text: "# Notice\n- We **leave**" });
  expect(withoutIds(await use("read", { path }))).toContain(
    "> # Notice\n(bulleted list, level 1)\n> We **leave**",
  );
});

test("advice names only what the agent has", async () => {
  // One cell has two paragraphs and two others read alike, and the paragraph above has a picture.
  // In none of these can a whole block simply be reworded.
  const cells = table([[paragraph("Two") + paragraph("months"), "same", "same"]]);
  const { use, idOf } = toolsOn(docxOf([paragraph(["Logo ", picture()]), cells]));
  for (const words of ["Logo", "months", "same"]) {
    // Turns the refusal into text. If the edit were to succeed, its result would fail the match
    // below.
    const refusal = await use("edit-block", { id: await idOf(words), text: "x" }).catch(String);
    // The advice has to name the tool, and must not go on to mention edit(), a function that a
    // script would call and the agent doesn't have.
    expect(refusal).toMatch(/Use replace-text (?!.*edit\(\))/);
  }
  const lease = toolsOn();
  const edit = { id: await lease.idOf("Small ones"), text: "x" };
  await expect(lease.use("edit-block", edit)).rejects.toThrow("is in a footnote; use replace-text");
  const cell = { id: await lease.idOf("Two<br>"), text: "Three weeks" };
  await expect(lease.use("edit-block", cell)).rejects.toThrow("holds 2 paragraphs");
  // Tracked by default, so the next edit meets a paragraph that is itself the agent's pending
  // insertion.
  await use("insert-block", { at: "end", text: "Cats are welcome." });
  const own = { id: await idOf("Cats"), text: "Cats are allowed." };
  await expect(use("edit-block", own)).rejects.toThrow("Change your own words in it");
  await expect(use("insert-block", { at: "end", text: "| a |" })).rejects.toThrow(
    "cannot be inserted as blocks yet — write it as paragraphs, or add the table by a script",
  );
});

/**
 * A link in the form in which sources are cited in the chat, with an encoded file name, page and
 * block. In a document it would lead nowhere.
 */
const CITED = "The rent is low [1](lease%20%282%29.pdf#page=3&block=1a2b3c4d).";

test.each([
  ["replace-text", { find: "rent", replacement: "fee" }, "stands in a.docx 2 times"],
  ["replace-text", { find: "garage", replacement: "shed" }, "doesn't stand in a paragraph"],
  ["replace-text", { find: "high", replacement: "fair" }, "another author's tracked change"],
  ["replace-text", { find: "Pets", replacement: "**Cats**" }, "writes plain text"],
  ["insert-block", { text: "x" }, "exactly one of after, before and at"],
  ["insert-block", { at: "end", text: "{#7} No smoking" }, "{#7} shows an automatic number"],
  ["replace-text", { find: "Pets", replacement: "{#1} Cats" }, "shows an automatic number"],
  ["create-document", { path: "b.docx", text: "{#1} Pets" }, "shows an automatic number"],
  ["create-document", { path: "b.docx", text: "Pets[^1]" }, "no new notes can be written"],
  ["insert-block", { at: "end", text: "Pets[^1] are welcome" }, "no new notes can be written"],
  ["create-document", { path: "b.docx", text: CITED }, "Name the source in words"],
  ["insert-block", { at: "end", text: CITED }, "Name the source in words"],
  ["replace-text", { find: "Pets", replacement: CITED }, "Name the source in words"],
  ["reply-comment", { thread: 1, text: CITED }, "Name the source in words"],
  ["edit-block", { id: "00000000", text: "x" }, "no block has the id"],
  ["accept-revisions", {}, "not known to be yours"],
  ["create-document", { text: "x" }, "already exists"],
  ["create-document", { path: "../out.docx", text: "x" }, "only changes files in its own folder"],
  ["create-document", { path: "a.md", text: "x" }, "is no Word document"],
])("%s refuses %j and leaves the file", async (tool, args, message) => {
  const { use, bytes } = toolsOn();
  await expect(use(tool, args)).rejects.toThrow(message);
  // A refusal has to come before anything is written, so the comparison covers every byte and not
  // just the text. Cases that name another path must not touch this file either.
  expect(bytes().equals(LEASE)).toBe(true);
});

/** The lease, with its archive claiming this size for every file. */
function claiming(size: number): Buffer {
  // Copies the bytes, as `LEASE` is shared by other tests.
  const bytes = Buffer.from(LEASE);
  // Jumps from one entry of the archive's central directory to the next by its signature, until
  // `indexOf` returns -1. The first pass at 0 just starts the search, so nothing is written there.
  for (let at = 0; at >= 0; at = bytes.indexOf("PK\x01\x02", at + 1)) {
    // In such an entry the unpacked size is a 32-bit number, 24 bytes after the start. Even 2 **
    // 31 fits in.
    if (at > 0) bytes.writeUInt32LE(size, at + 24);
  }
  return bytes;
}

const PARTS = partsOf(LEASE);
/**
 * The entity is declared but not used anywhere. The declaration alone has to be reason enough to
 * refuse the file.
 */
const WITH_DOCTYPE = `<!DOCTYPE a [<!ENTITY e SYSTEM "file:///etc/passwd">]>${PARTS["word/document.xml"]}`;

test.each([
  ["encrypted", Buffer.from("d048f4bd4db907b6".padEnd(1024, "0"), "hex"), "password"],
  ["truncated", LEASE.subarray(0, LEASE.length / 2), ""],
  ["lying about its sizes", claiming(10), ""],
  ["too large unpacked", claiming(2 ** 31), "500 MB"],
  ["with a DOCTYPE", zipOf({ ...PARTS, "word/document.xml": WITH_DOCTYPE }), "DOCTYPE"],
  ["a PDF", Buffer.from("%PDF-1.7"), "PDF"],
])("a file that is %s is refused in one sentence, and stays as it was", async (_, file, word) => {
  const { use, bytes } = toolsOn(file);
  // Requires a single line that begins with the file's name and ends with exactly one full stop.
  // An empty `word` leaves the reason open. A claimed size of 10 is less than the files have,
  // while 2 ** 31 is over two billion bytes and exceeds the limit of 500 MB.
  await expect(use("read")).rejects.toThrow(
    new RegExp(`^a\\.docx can't be read: its? [^\\n]*${word}[^\\n]*(?<!\\.)\\.$`),
  );
  // One unreadable file must not fail the search of the folder. It is named as not searched
  // instead.
  expect(await use("search_documents", { query: "rent" })).toContain("Not searched: a.docx (it");
  await expect(use("insert-block", { at: "end", text: "x" })).rejects.toThrow(word);
  expect(bytes().equals(file)).toBe(true);
});

test("a cell is not changed for another that read the same when the agent read it", async () => {
  const marks = (...rows: [string, string][]) => docxOf([table(rows)]);
  const { use, write } = toolsOn(marks(["Ann", "7"], ["Ben", "7"]));
  // Takes the id from the line below Ann, where her 7 stands. Ben's cell reads the same, so just
  // the order tells the two apart.
  const [, ann] = /Ann\n.*block=(\w+)\t7/.exec(await use("read"))!;
  // Now Ben's is the first cell that reads 7, and Ann's old id would lead to it. `WordAccess`
  // notices that the id is shorter than the block now needs to be cited, and refuses before
  // anything is changed.
  write(marks(["Ann", "6"], ["Ben", "7"]));
  await expect(use("edit-block", { id: ann, text: "8" })).rejects.toThrow(
    "Read the document again",
  );
  await expect(use("remove-rows", { ids: [ann] })).rejects.toThrow("Read the document again");
  // A new read gives Ben's cell an id that is valid now, so the edit goes through and Ann's 6
  // stays.
  const [, ben] = /Ben\n.*block=(\w+)\t7/.exec(await use("read"))!;
  await use("edit-block", { id: ben, text: "8", untracked: true });
  expect(withoutIds(await use("read"))).toMatch(/Ann\n> 6\n.*\n> Ben\n> 8$/);
});
