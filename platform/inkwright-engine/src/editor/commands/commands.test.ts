/*
 * Runs editor commands against small documents built from markup and compares what they leave with
 * the expected text, markup or list of changes. A test opens a file through `sessionOn`, puts the
 * selection at an offset in a paragraph, runs one or more commands, and then reads the document or
 * the session's snapshot. Offsets count characters from the start of the paragraph, so the numbers
 * in the tables depend on the exact words of the fixtures. Where a test runs in both modes, it
 * often accepts all changes before it compares, so that a tracked edit has to end in the same
 * result as a direct one.
 */
import { expect, test } from "vitest";
import { storeOf } from "../../document/document.ts";
import { addComment } from "../../edits/comments.ts";
import { extentOf } from "../../model/drawings.ts";
import { listReaderOf } from "../../model/numbering.ts";
import { plainTextOf } from "../../model/pieces.ts";
import { allParagraphsOf, mustLocate } from "../../model/stories.ts";
import type { PackageState } from "../../package/package.ts";
import {
  changesOf,
  decideAll,
  markupOf,
  open,
  reopened,
  textsOf,
} from "../../testing/documents.ts";
import {
  ann,
  comment,
  commented,
  docxOf,
  field,
  guided,
  inserted,
  listItem,
  NUMBERING,
  note,
  noteReference,
  PIXEL_PNG,
  paragraph,
  partsOf,
  run,
  table,
  zipOf,
} from "../../testing/docx-fixture.ts";
import type { ActionContext } from "../actions/action.ts";
import { INSERT_ACTIONS } from "../actions/insert-actions.ts";
import { LAYOUT_ACTIONS } from "../actions/layout-actions.ts";
import { deleteBeside, deleteSelection } from "./deleting.ts";
import { setLink } from "./links.ts";
import { breakPage, insertPicture, setUpPage } from "./pages.ts";
import { pasteLines } from "./pasting.ts";
import { type Command, caretAt, selectedText } from "./selection.ts";
import { Session } from "./session.ts";
import { addColumn, addRow, goToCell, removeColumn, removeRow } from "./tables.ts";
import { breakParagraph, typeText } from "./typing.ts";

/**
 * The words are 11 characters long, and offsets further down count on that: behind "Dear " the
 * prompt ends at 5 + 11 = 16, behind "Name: " at 6 + 11 = 17.
 */
const PROMPT = run("Click here.", '<w:rStyle w:val="Platzhaltertext"/>');

/**
 * `PROMPT_STYLE` doesn't declare this style, so a prompt that wears it can be known as one only by
 * the flag of its content control and not by its look.
 */
const GREY = '<w:rStyle w:val="Grey"/>';

/** For the part `styles`: that of prompts, in a file of a German word processor. */
const PROMPT_STYLE =
  '<w:style w:type="character" w:styleId="Platzhaltertext"><w:name w:val="Placeholder Text"/></w:style>';

/** A content control that shows a prompt. */
function promptControl(content: string): string {
  // The empty element `showingPlcHdr` is what marks the content as a prompt. Without it the same
  // words would be ordinary text of a form field, which typing changes letter by letter.
  return `<w:sdt><w:sdtPr><w:showingPlcHdr/></w:sdtPr><w:sdtContent>${content}</w:sdtContent></w:sdt>`;
}

/** A session on a file. `at` is a place in the paragraph that has these words. */
async function sessionOn(bytes: Uint8Array) {
  // The session works on the store of the opened document, so what a command changes can be read
  // back through `document` without saving first.
  const document = await open(bytes);
  const session = new Session(storeOf(document));
  // The paragraph is looked up in the current state at each call, so `at` also works after edits,
  // as long as the words are still there. It takes the first paragraph that contains them, in
  // notes as well as in the body. An empty string therefore gives the first paragraph of all, and
  // words that occur nowhere make the lookup throw.
  const at = (words: string, offset: number) => ({
    key: allParagraphsOf(session.snapshot.state).find((each) => plainTextOf(each).includes(words))!
      .key,
    offset,
  });
  return { document, session, at };
}

test.each([
  ["the body", "body", "mid"],
  ["an earlier note", "first", "mid"],
  ["a later note", "last", "dle"],
])("a selection from a note into %s has the part on that side", async (_, words, selected) => {
  // The body refers to the notes in the order 4, 3, 2, while the file stores them as 2, 3, 4.
  // "first" and "last" go by the references, so a comparison by place in the notes part would turn
  // the expected halves round.
  const { session, at } = await sessionOn(
    docxOf(paragraph(["body", noteReference(4), noteReference(3), noteReference(2)]), {
      footnotes: note(2, "last") + note(3, "middle") + note(4, "first"),
    }),
  );
  // The anchor splits "middle" into "mid" and "dle". A head in the body or in an earlier note lies
  // before it, which selects "mid"; a head in a later note lies behind it, which selects "dle".
  // The text on the head's side is not part of the result.
  session.select({ anchor: at("middle", 3), head: at(words, 1) });
  expect(selectedText(session.snapshot)).toBe(selected);
});

test.each([
  ["edit", "Party"],
  ["review", "Party"],
  ["edit", "Street"],
] as const)("in %s mode, deleting the row of %s keeps two merges apart", async (mode, words) => {
  // In a vertical merge, "restart" begins a merged cell and "continue" extends the one above. A
  // "continue" has no other tie to its cell than its place below it.
  const merged = (kind: string, text = "") =>
    `<w:tcPr><w:vMerge w:val="${kind}"/></w:tcPr>${paragraph(text)}`;
  // The first column holds two merged cells, Seller over two rows and Buyer over three. Without
  // the Party row, Buyer's "restart" is gone, and the cells beside Street and Town would join
  // Seller unless the first of them becomes a "restart". Without the Street row only a "continue"
  // goes. Both cases leave two cells of two rows each.
  const rows = [
    [merged("restart", "Seller"), "Name"],
    [merged("continue"), "Seat"],
    [merged("restart", "Buyer"), "Party"],
    [merged("continue"), "Street"],
    [merged("continue"), "Town"],
  ];
  const { document, session, at } = await sessionOn(docxOf([table(rows), paragraph("end")]));
  session.setMode(mode);
  session.select(caretAt(at(words, 0).key, 0));
  session.run(removeRow);
  // In review mode the row is only marked as deleted until this call. Accepting takes it out, so
  // both modes can be held against the same list.
  await decideAll(document, "accept");
  expect((await markupOf(document)).match(/restart|continue/g)).toEqual([
    "restart",
    "continue",
    "restart",
    "continue",
  ]);
});

// "proposed" has 8 letters, so [8, 8] is its end, [3, 3] lies within it and [0, 8] covers it. The
// last column lists the paragraphs that have to stand between "before" and "Title" once the
// proposal is rejected.
test.each<["edit" | "review", string, [begin: number, end: number], Command[], string[]]>([
  ["edit", "at the end of", [8, 8], [typeText(" mine")], [" mine"]],
  ["edit", "within", [3, 3], [typeText("mine ")], ["mine "]],
  ["edit", "over", [0, 8], [typeText("mine")], ["mine"]],
  ["edit", "below", [8, 8], [breakParagraph, typeText("mine")], ["mine"]],
  ["edit", "in lines behind", [8, 8], [pasteLines(["one", "two"])], ["one", "two"]],
  ["review", "below", [8, 8], [breakParagraph, typeText("mine")], ["mine"]],
])("in %s mode, what is written %s a proposed paragraph outlives its rejection", async (...row) => {
  const [mode, , [begin, end], commands, left] = row;
  // Both the words and the paragraph's end are marked as Ann's insertion. Rejecting therefore
  // removes the end too, and text that was written into this paragraph would run into "Title" if
  // it had no paragraph end of its own.
  const proposed = paragraph(
    [inserted("proposed", ann(1))],
    '<w:rPr><w:ins w:id="2" w:author="Ann"/></w:rPr>',
  );
  const { document, session, at } = await sessionOn(
    docxOf([paragraph("before"), proposed, paragraph("Title", '<w:outlineLvl w:val="0"/>')]),
  );
  session.setMode(mode);
  session.select({ anchor: at("proposed", begin), head: at("proposed", end) });
  for (const command of commands) session.run(command);
  // Only Ann's changes are rejected. The session has another author, so what it wrote in review
  // mode stays as an open proposal and still counts as text.
  await decideAll(document, "reject", "Ann");
  expect(await textsOf(document)).toEqual(["before", ...left, "Title"]);
});

test.each([
  ["an empty line", [""]],
  ["a paragraph", ["new "]],
  ["the first of two paragraphs", ["new ", "newer"]],
])(
  "what is written into %s that somebody has begun with Enter doesn't run into the text above",
  async (...row) => {
    // The first text goes into the line that Enter began, the others into further paragraphs below
    // it. For the empty line `first` is "", so nothing is typed before the mode changes.
    const [, [first = "", ...others]] = row;
    const body = ["Rent", "Title"].map((text) => paragraph(text));
    const { document, session, at } = await sessionOn(docxOf(body));
    session.author = "Ann";
    session.setMode("review");
    session.select(caretAt(at("Rent", 0).key, 4));
    session.breakParagraph();
    session.type(first);
    // The selection is kept before the further paragraphs are typed, because "mine" has to go
    // behind the first text. With "new " and "newer" it lands after "new " and not at the end of
    // "newer".
    const { selection } = session.snapshot;
    for (const text of others) {
      session.breakParagraph();
      session.type(text);
    }
    // From here on, typing is not tracked, although the author is still Ann. That is why "mine"
    // outlives the rejection of her changes, while the paragraph around it was begun by a tracked
    // Enter.
    session.setMode("edit");
    session.select(selection);
    session.type("mine");
    await decideAll(document, "reject", "Ann");
    expect(await textsOf(document)).toEqual(["Rent", "mine", "Title"]);
  },
);

test.each([
  ["into", false],
  ["below", true],
])("what is written %s a deleted paragraph stays apart from the next one", async (_, isBelow) => {
  const texts = ["Rent", "Costs", "Term"];
  const { document, session, at } = await sessionOn(docxOf(texts.map((text) => paragraph(text))));
  session.setMode("review");
  // The selection reaches to the start of "Term", so the end of the "Costs" paragraph is deleted
  // along with its word. Accepting then has to keep "Water" from running into "Term".
  session.select({ anchor: at("Costs", 0), head: at("Term", 0) });
  session.run(deleteSelection);
  // In review mode the deleted word is still in the paragraph, so `at` finds it, and offset 5 is
  // the place behind its last letter.
  session.select(caretAt(at("Costs", 0).key, 5));
  if (isBelow) session.breakParagraph();
  session.type("Water");
  // The rejection is tried on a second document, because deciding changes the document it is
  // given. The first one keeps its open changes for the acceptance below.
  const rejected = await reopened(document);
  await decideAll(rejected, "reject");
  expect(await textsOf(rejected)).toEqual(texts);
  await decideAll(document, "accept");
  expect(await textsOf(document)).toEqual(["Rent", "Water", "Term"]);
});

// The number counts presses of Backspace. From the end of "Fees", 10 presses take its 4 letters,
// the paragraph end before it and the 5 letters of "Costs", which leaves one empty paragraph for
// "Water". From the start of "Term", a single press takes the empty line above.
test.each<[string, string[], [words: string, offset: number], number, Command[], string[]]>([
  ["an empty line", ["Rent", "", "Term"], ["Term", 0], 1, [typeText("Its ")], ["Rent", "Its Term"]],
  [
    "an empty line, and begins one,",
    ["Rent", "", "Term"],
    ["Term", 0],
    1,
    [breakParagraph, typeText("Its ")],
    ["Rent", "", "Its Term"],
  ],
  [
    "two paragraphs",
    ["Rent", "Costs", "Fees", "Term"],
    ["Fees", 4],
    10,
    [typeText("Water")],
    ["Rent", "Water", "Term"],
  ],
])("who takes back %s with Backspace and types on gets the same in a review", async (...row) => {
  const [, texts, [words, offset], count, commands, expected] = row;
  for (const mode of ["edit", "review"] as const) {
    const { document, session, at } = await sessionOn(docxOf(texts.map((text) => paragraph(text))));
    session.setMode(mode);
    session.select(caretAt(at(words, 0).key, offset));
    // Each press starts from the selection that the one before left. In review mode the caret has
    // to pass text that is already marked as deleted, or the later presses would have no effect
    // and the result would differ from that of edit mode.
    for (let left = count; left > 0; left--) session.run(deleteBeside("backward", "character"));
    for (const command of commands) session.run(command);
    await decideAll(document, "accept");
    expect(await textsOf(document), mode).toEqual(expected);
  }
});

test.each(["edit", "review"] as const)(
  "in %s mode, a merged cell outlives the row in which it begins",
  async (mode) => {
    const merged = (kind: string, text = "") =>
      `<w:tcPr><w:vMerge w:val="${kind}"/></w:tcPr>${paragraph(text)}`;
    // "Fees" is stored in the first row only, and the merged cells below it are empty. When that
    // row goes, the text has to move into the cell beside "Children", which now begins the merge.
    // The empty string before "Families" is the paragraph of the cell that still continues it.
    const rows = [
      [merged("restart", "Fees"), "Adults"],
      [merged("continue"), "Children"],
      [merged("continue"), "Families"],
    ];
    const { document, session, at } = await sessionOn(docxOf([table(rows), paragraph("end")]));
    session.setMode(mode);
    session.select(caretAt(at("Adults", 0).key, 0));
    session.run(removeRow);
    await decideAll(document, "accept");
    expect(await textsOf(document)).toEqual(["Fees", "Children", "", "Families", "end"]);
  },
);

// The base has three characters, and the comment is asked for from 1 to 2, the middle one. The
// guide belongs to the base as a whole, so both ends of the range have to move outward, to before
// the reading and behind the base.
test("a comment on a part of a word with a phonetic guide takes in the whole word", async () => {
  const { document, session, at } = await sessionOn(
    docxOf(paragraph(guided("契約書", "けいやくしょ"))),
  );
  const content = { author: "Pat", text: "Why?" };
  session.change(
    (state, editing) => addComment(state, at("契", 1), at("契", 2), content, editing).state,
  );
  expect(await markupOf(document)).toMatch(/RangeStart.*けいやくしょ.*契約書.*RangeEnd/);
});

// "Dear " takes 5 characters and "[Type a name]" 13, so the prompt lies between 5 and 18. Offset 9
// is inside it and typing replaces it. Offset 18 is behind it, where typing adds text and
// Backspace removes all 13 characters at once.
test.each<[string, number, Command, string]>([
  ["typing in", 9, typeText("Ann"), "Dear Ann!"],
  ["typing behind", 18, typeText("Ann"), "Dear [Type a name]Ann!"],
  ["Backspace behind", 18, deleteBeside("backward", "character"), "Dear !"],
])("%s a template's prompt changes it only as a whole", async (_, offset, command, text) => {
  const prompt = field("MACROBUTTON NoMacro [Type a name]", []);
  const { document, session, at } = await sessionOn(docxOf(paragraph(["Dear ", prompt, "!"])));
  session.select(caretAt(at("Dear", 0).key, offset));
  session.run(command);
  expect(await textsOf(document)).toEqual([text]);
});

// Offset 9 falls inside the prompt in each case that has it, and 16 is its end behind "Dear ". In
// the last case the prompt is itself the letter "A": typing "A" at its end has to give one "A",
// not two, although the text looks the same before and after.
test.each([
  ["in a line", paragraph(["Dear ", promptControl(PROMPT), "!"]), 9, "Dear Ann!"],
  ["in a line, from behind it,", paragraph(["Dear ", promptControl(PROMPT)]), 16, "Dear Ann"],
  ["with two looks", paragraph(["Dear ", promptControl(PROMPT + run(" Or here."))]), 9, "Dear Ann"],
  ["in a style of its own", paragraph(promptControl(run("Click here.", GREY))), 9, "Ann"],
  ["that has a paragraph", promptControl(paragraph(PROMPT)), 9, "Ann"],
  ["that is the first letter typed", promptControl(paragraph(run("A"))), 1, "Ann"],
])("typing in the prompt of a content control %s replaces it", async (_, body, offset, text) => {
  const { document, session, at } = await sessionOn(docxOf(body, { styles: PROMPT_STYLE }));
  session.select(caretAt(at("", 0).key, offset));
  // The letters come one at a time, because the first has to end the prompt. If the control still
  // counted as showing one, each letter would replace the letter before it and only the last would
  // be left.
  for (const letter of "Ann") session.type(letter);
  expect(await textsOf(document)).toEqual([text]);
  // The typed text must not inherit the look of the prompt, be it the placeholder style or the one
  // of `GREY`. No other text in these documents has a character style, so the word may not occur
  // at all.
  expect(await markupOf(document)).not.toContain("rStyle");
});

test.each(["edit", "review"] as const)(
  "typing in a prompt of several paragraphs replaces all of them in %s mode",
  async (mode) => {
    // One control holds all three paragraphs, and the caret stands in the middle one. The first
    // letter has to clear the paragraphs before and after it too, and leave a single one to type
    // in.
    const prompt = promptControl(
      ["Dear reader,", "Thank you.", "Yours"].map((each) => paragraph(each)).join(""),
    );
    const { document, session, at } = await sessionOn(docxOf([prompt, paragraph("end")]));
    session.setMode(mode);
    session.select(caretAt(at("Thank", 0).key, 3));
    for (const letter of "Ann") session.type(letter);
    const accepted = await reopened(document);
    await decideAll(accepted, "accept");
    expect(await textsOf(accepted)).toEqual(["Ann", "end"]);
  },
);

test("typing in a cell of a prompt leaves its other cells and the text around them", async () => {
  // The control holds a table between two paragraphs. Here the typed text replaces only the words
  // of the caret's cell, as clearing the whole control would take the form itself away.
  const form = [paragraph("Deliver to"), table([["Name", "Street"]]), paragraph("Thank you.")];
  const prompt = promptControl(form.join(""));
  const { document, session, at } = await sessionOn(docxOf([prompt, paragraph("end")]));
  session.select(caretAt(at("Street", 0).key, 3));
  session.type("Quay 1");
  expect(await textsOf(document)).toEqual(["Deliver to", "Name", "Quay 1", "Thank you.", "end"]);
});

test.each<[string, string, number, Command]>([
  ["Delete at the end of its line", "Name", 17, deleteBeside("forward", "character")],
  ["Backspace at the start of its line", "tail", 0, deleteBeside("backward", "character")],
  ["a space behind it", "Name", 17, typeText(" ")],
  ["a page break behind it", "Name", 17, breakPage],
  ["a tab before it", "tail", 0, typeText("\t")],
  ["new words before it", "tail", 0, typeText("Hello ")],
])("the prompt of a content control outlasts %s", async (_, words, offset, command) => {
  // In the first line the prompt comes last and ends at 17, in the second it comes first and
  // begins at 0. The commands thus work right at its border without entering it.
  const lines = [
    ["Name: ", promptControl(PROMPT)],
    [promptControl(PROMPT), " tail"],
  ];
  const { document, session, at } = await sessionOn(docxOf(lines.map((line) => paragraph(line))));
  session.select(caretAt(at(words, 0).key, offset));
  session.run(command);
  // Two controls with one flag and one text each make four matches. Fewer would mean that a prompt
  // was lost or that its control no longer counts as showing one.
  expect((await markupOf(document)).match(/showingPlcHdr\/|Click here\./g)).toHaveLength(4);
});

test("what is typed after Enter is visible, even if the text before ends in hidden words", async () => {
  const { document, session, at } = await sessionOn(
    docxOf(paragraph([run("900 euros"), run(" (or 1200)", "<w:b/><w:vanish/>")])),
  );
  // "900 euros" has 9 characters and the hidden words 10, so 19 is the end of the paragraph. The
  // new text takes over the bold of the run before it but not its hiding, which would make it
  // vanish while one types.
  session.select(caretAt(at("900", 0).key, 19));
  session.run(breakParagraph);
  session.run(typeText("new"));
  expect(await markupOf(document)).toMatch(/<rPr><b\/><\/rPr><t>new</);
});

// The hidden runs lie from 0 to 3 and from 7 to 10, with "900 " between them. At 0, 3 and 10 the
// caret is at a border, so "x" is visible. At 8 it is inside the second run, so "x" is hidden and
// only "900 " is left to see. Replacing everything from 0 to 10 makes it visible again.
test.each([
  [0, 0, "x900 "],
  [3, 3, "x900 "],
  [8, 8, "900 "],
  [8, 10, "900 "],
  [10, 10, "900 x"],
  [0, 10, "x"],
])(
  "where hidden text is shown, text typed from %i to %i is hidden only within it",
  async (begin, end, visible) => {
    const hidden = run("HID", "<w:vanish/>");
    const { document, session, at } = await sessionOn(docxOf(paragraph([hidden, "900 ", hidden])));
    const { key } = at("900", 0);
    session.showsHiddenText = true;
    session.select({ anchor: { key, offset: begin }, head: { key, offset: end } });
    session.run(typeText("x"));
    // The markup is cut at the end of each run, and runs with `vanish` are dropped. What is left
    // without its tags is the visible text.
    const runs = (await markupOf(document))
      .split("</r>")
      .filter((each) => !each.includes("vanish"));
    expect(runs.join("").replace(/<.*?>/g, "")).toBe(visible);
  },
);

test.each<[string, Command]>([
  ["typed", typeText("x")],
  ["pasted", pasteLines(["x"])],
])("what is %s after words that their style hides is visible", async (_, command) => {
  const styles =
    '<w:style w:type="character" w:styleId="Note"><w:rPr><w:vanish/></w:rPr></w:style>';
  const hidden = run("HID", '<w:rStyle w:val="Note"/>');
  const { document, session, at } = await sessionOn(docxOf(paragraph(["900", hidden]), { styles }));
  session.select(caretAt(at("900", 0).key, 6));
  session.run(command);
  session.run(typeText("y"));
  // The hiding comes from the character style "Note", so the new run has to go without that style.
  // The pattern also wants "x" and "y" in one run, so the second letter must continue the first
  // and not start another run.
  expect(await markupOf(document)).toMatch(/"Note"\/><\/rPr><t>HID<\/t><\/r><r>(<rPr\/>)?<t>xy</);
});

test("what is typed in a paragraph whose style hides text is visible, and stays in one piece", async () => {
  const styles =
    '<w:style w:type="paragraph" w:styleId="Form"><w:rPr><w:vanish/></w:rPr></w:style>';
  const { document, session, at } = await sessionOn(
    docxOf([paragraph("HID", '<w:pStyle w:val="Form"/>'), paragraph()], { styles }),
  );
  session.select(caretAt(at("HID", 0).key, 3));
  for (const letter of "xyz") session.run(typeText(letter));
  // The paragraph's style hides each run that says nothing itself, so leaving `vanish` out is not
  // enough and the run has to switch it off. The three letters share one run because the text
  // typed before already has that property.
  expect(await markupOf(document)).toContain('<r><rPr><vanish val="0"/></rPr><t>xyz</t></r>');
});

// "HID" lies from 0 to 3, "900." from 3 to 7 and "DEN" from 7 to 10. Four characters back from 7
// or forward from 3 take just "900.", and so does one word. The caret then stands between two
// hidden runs and must not take over the look of either.
test.each([
  ["backward", "character", 7, 4],
  ["forward", "character", 3, 4],
  ["backward", "word", 7, 1],
  ["forward", "word", 3, 1],
] as const)(
  "deleting %s by %s beside hidden words leaves these, and what is typed then is visible",
  async (direction, unit, offset, times) => {
    const hidden = (text: string) => run(text, "<w:vanish/>");
    const { document, session, at } = await sessionOn(
      docxOf([paragraph("above"), paragraph([hidden("HID"), "900.", hidden("DEN")]), paragraph()]),
    );
    session.select(caretAt(at("900", 0).key, offset));
    for (let time = 0; time < times; time++) session.run(deleteBeside(direction, unit));
    session.run(typeText("x"));
    const markup = await markupOf(document);
    expect(markup).toMatch(/vanish\/><\/rPr><t>HID<.*vanish\/><\/rPr><t>DEN</);
    expect(markup).toMatch(/<r><t>[^<]*x/);
  },
);

test.each<[string, (session: Session, key: number) => unknown, string]>([
  ["nothing was done", () => {}, "one \ufffcx three"],
  ["the person typed on", (session) => session.type("abc"), "one \ufffcabcx three"],
  [
    "another one was pasted",
    (session) => session.run(insertPicture(PIXEL_PNG)),
    "one \ufffc\ufffcx three",
  ],
  [
    "the person selected other words",
    (session, key) => session.select({ anchor: { key, offset: 8 }, head: { key, offset: 13 } }),
    "one \ufffc x",
  ],
])(
  "a picture that was pasted over a word comes to its place when, meanwhile, %s",
  async (_, act, text) => {
    const { session, at } = await sessionOn(docxOf(paragraph("one two three")));
    const { key } = at("two", 0);
    session.select({ anchor: { key, offset: 4 }, head: { key, offset: 7 } });
    // The place is held while "two" is still selected. The returned function runs a command there
    // later, whatever the selection is by then.
    const runThere = session.holdPlace();
    act(session, key);
    runThere(insertPicture(PIXEL_PNG));
    session.type("x");
    expect(allParagraphsOf(session.snapshot.state).map(plainTextOf)).toEqual([text]);
  },
);

test("a picture is no wider than the text around it, its column or its cell", async () => {
  // A PNG file stores its width in bytes 16 to 19 and its height in bytes 20 to 23, highest byte
  // first. Setting bytes 18 and 22 to 0x10 makes both at least 4096 pixels, too wide for any of
  // these places.
  const widePicture = PIXEL_PNG.with(18, 0x10).with(22, 0x10);
  // `replace` with a string changes the first match only, so one stated width in the table becomes
  // 1. A cell that narrow can't be meant, and the picture is expected at the full 468 points.
  const unstated = table([["narrow"]]).replace("2000", "1");
  const columns = '<w:sectPr><w:cols w:num="2" w:space="360"/></w:sectPr>';
  const { session, at } = await sessionOn(
    docxOf([
      paragraph("news", columns),
      paragraph("text"),
      table([["first", "second"]]),
      unstated,
      paragraph("end"),
    ]),
  );
  const widths = ["news", "text", "second", "narrow"].map((word) => {
    session.select({ anchor: at(word, 0), head: at(word, 0) });
    session.run(insertPicture(widePicture));
    return extentOf(mustLocate(session.snapshot.state, at(word, 0).key).element).width;
  });
  // Sizes are in points and the markup's widths in twentieths of a point. The text is 468 wide;
  // two columns with a gap of 360 / 20 = 18 leave (468 - 18) / 2 = 225 each. A cell of 2000 loses
  // a margin of 108 on both sides, which gives 1784 / 20 = 89.2.
  expect(widths).toEqual([225, 468, (2000 - 2 * 108) / 20, 468]);
});

test("a screenshot of a phone is no taller than the text of its page", async () => {
  // The bytes give a width of 4 * 256 = 1024 and a height of 16 * 256 = 4096 pixels. At the height
  // limit of 648 points the same proportion of 1 to 4 gives a width of 648 / 4 = 162.
  const tall = PIXEL_PNG.with(18, 4).with(19, 0).with(22, 0x10).with(23, 0);
  const { session, at } = await sessionOn(docxOf([paragraph("chat")]));
  session.select({ anchor: at("chat", 4), head: at("chat", 4) });
  session.run(insertPicture(tall));
  const { element } = mustLocate(session.snapshot.state, at("chat", 0).key);
  expect(extentOf(element)).toEqual({ width: 162, height: 648 });
});

// 11811 pixels per metre and 300 pixels per inch are the same density in the units of the two
// formats. It is put into the bytes as four hex digits, 2e23 or 012c, once for each direction.
test.each([
  ["PNG", 11811, "00000009704859730000%s0000%s0100000000"],
  ["JPEG", 300, "ffd8ffe000104a46494600010101%s%s0000ffc0001108006402580301110002110103110100"],
])(
  "a scanned signature in a %s file is as large as on its paper",
  async (kind, density, markup) => {
    const note = Uint8Array.fromHex(markup.replaceAll("%s", density.toString(16).padStart(4, "0")));
    // The width becomes 2 * 256 + 88 = 600 pixels. At 300 pixels per inch that is 2 inches, or 144
    // points.
    const wide = PIXEL_PNG.with(18, 2).with(19, 0x58);
    // The density goes in at byte 33, right behind the signature of 8 bytes and the header chunk
    // of 25, since a PNG file has to begin with those two. For JPEG, `note` is the whole file by
    // itself.
    const png = [...wide.subarray(0, 33), ...note, ...wide.subarray(33)];
    const { session, at } = await sessionOn(docxOf([paragraph("Yours")]));
    session.select({ anchor: at("Yours", 5), head: at("Yours", 5) });
    session.run(insertPicture(kind === "PNG" ? new Uint8Array(png) : note));
    const { element } = mustLocate(session.snapshot.state, at("Yours", 0).key);
    // 11811 pixels per metre are not quite 300 per inch, so the width is compared to one decimal
    // and not exactly.
    expect(extentOf(element).width).toBeCloseTo(144, 1);
  },
);

// The two cells are the corners of the selection, in either order: from c1 up to b3 takes rows b
// and c. For columns, the corners' rows don't matter, so a2 to c2 still removes one column and a2
// to c3 removes two.
test.each<[string, Command, string, string, string]>([
  ["rows", removeRow, "a1", "b2", "c1 c2 c3"],
  ["rows, from below,", removeRow, "c1", "b3", "a1 a2 a3"],
  ["columns", removeColumn, "a1", "a2", "a3 b3 c3"],
  ["columns of several rows", removeColumn, "a2", "c3", "a1 b1 c1"],
  ["column of several rows", removeColumn, "a2", "c2", "a1 a3 b1 b3 c1 c3"],
])("deleting the selected %s leaves the others", async (_, command, from, to, left) => {
  const rows = ["a", "b", "c"].map((row) => [1, 2, 3].map((column) => `${row}${column}`));
  const { document, session, at } = await sessionOn(docxOf([table(rows), paragraph("end")]));
  session.select({ anchor: at(from, 1), head: at(to, 1) });
  session.run(command);
  expect((await textsOf(document)).join(" ")).toBe(`${left} end`);
});

// Empty cells appear as an extra space in the joined text. The selection is in b2, but a new
// column gets its text in the first row: "a1 new a2 b1  b2" has "new" in row a and an empty cell
// in row b.
test.each<[string, Command, string]>([
  ["row above", addRow("above"), "a1 a2 new  b1 b2"],
  ["row below", addRow("below"), "a1 a2 b1 b2 new "],
  ["column on the left", addColumn("left"), "a1 new a2 b1  b2"],
  ["column on the right", addColumn("right"), "a1 a2 new b1 b2 "],
])("what is typed after adding a %s stands there", async (_, command, texts) => {
  const rows = ["a", "b"].map((row) => [1, 2].map((column) => `${row}${column}`));
  const { document, session, at } = await sessionOn(docxOf([table(rows), paragraph("end")]));
  session.select({ anchor: at("b2", 0), head: at("b2", 2) });
  session.run(command);
  session.run(typeText("new"));
  expect((await textsOf(document)).join(" ")).toBe(`${texts} end`);
});

// Levels count from 0, and the empty item starts at level 2. Three presses bring it to 1, then to
// 0, then out of the list, where the reader gives no level. No press adds a paragraph, so there
// are still three texts at the end.
test("Enter on an empty item goes up a level at a time, and then leaves the list", async () => {
  const items = [listItem("Sign"), listItem("Pay", 1, 1), listItem("", 1, 2)];
  const { document, session } = await sessionOn(docxOf(items, { numbering: NUMBERING }));
  const lastOf = (state: PackageState) => allParagraphsOf(state).at(-1)!;
  session.select(caretAt(lastOf(session.snapshot.state).key, 0));
  const levels: (number | undefined)[] = [];
  for (let time = 0; time < 3; time++) {
    session.breakParagraph();
    const { state } = session.snapshot;
    levels.push(listReaderOf(state)(lastOf(state))?.level);
  }
  expect(levels).toEqual([1, 0, undefined]);
  expect(await textsOf(document)).toEqual(["Sign", "Pay", ""]);
});

test("a picture from a file comes to where it was asked for, and replaces nothing that is selected by then", async () => {
  const { session, at } = await sessionOn(docxOf(paragraph("one two three")));
  const { key } = at("two", 0);
  session.select({ anchor: { key, offset: 4 }, head: { key, offset: 7 } });
  // The promise stands for a file dialog that is still open. It lets the test change the selection
  // between the call of the action and the choice of a file.
  const file = Promise.withResolvers<{ name: string; bytes: Uint8Array }>();
  const controls = { choosePicture: () => file.promise } as Partial<ActionContext["controls"]>;
  // The action is started without waiting for it, because it can't finish before the file is
  // there. It has to take note of the selected "two" before it waits, since "three" is selected by
  // the time it goes on.
  const inserted = INSERT_ACTIONS["insert.image"]!.run!({ session, controls } as ActionContext);
  session.select({ anchor: { key, offset: 8 }, head: { key, offset: 13 } });
  file.resolve({ name: "photo.jpg", bytes: PIXEL_PNG });
  await inserted;
  expect(selectedText(session.snapshot)).toBe("three");
  expect(allParagraphsOf(session.snapshot.state).map(plainTextOf)).toEqual(["one \ufffc three"]);
});

// In the expected text, brackets mark the form field, a slash a line break and a bar the end of a
// paragraph. A field inside a line can't hold a paragraph end, so lines pasted into it are parted
// by a break. Offset 3 with nothing selected counts as before the field, while 3 to 6 selects its
// text and stays inside.
test.each([
  ["into a form field", 4, 4, "To [Aone/two!nn] here"],
  ["over words of a form field", 4, 6, "To [Aone/two!] here"],
  ["over all text of a form field", 3, 6, "To [one/two!] here"],
  ["before a form field", 3, 3, "To one|two![Ann] here"],
  ["behind a form field", 7, 7, "To [Ann] one|two!here"],
])("lines pasted %s keep the words around them in order", async (_, begin, end, expected) => {
  const field = `<w:sdt><w:sdtPr/><w:sdtContent>${run("Ann")}</w:sdtContent></w:sdt>`;
  for (const mode of ["edit", "review"] as const) {
    const { document, session, at } = await sessionOn(docxOf(paragraph(["To ", field, " here"])));
    const { key } = at("Ann", 0);
    session.setMode(mode);
    session.select({ anchor: { key, offset: begin }, head: { key, offset: end } });
    session.run(pasteLines(["one", "two"]));
    session.run(typeText("!"));
    await decideAll(document, "accept");
    const markup = await markupOf(document);
    // Tags that are not in this table vanish from the text. The bar added to the expected text
    // below is the end of the last paragraph.
    const signs = { "<br/>": "/", "</p>": "|", "<sdt>": "[", "</sdt>": "]" };
    const text = markup.replace(/<.*?>/g, (tag) => signs[tag as keyof typeof signs] ?? "");
    expect(text).toBe(`${expected}|`);
  }
});

// The markers stand inside the field, around its only run. Deleting the run's letters leaves the
// field with the markers alone or with nothing, and it still has to be found as the place for new
// text.
test.each([
  ["", ""],
  ['<w:proofErr w:type="spellStart"/>', '<w:proofErr w:type="spellEnd"/>'],
  ['<w:bookmarkStart w:id="7" w:name="name"/>', '<w:bookmarkEnd w:id="7"/>'],
])(
  "a form field whose words are deleted one by one takes in what is typed then (%s)",
  async (start, end) => {
    const content = `${start}${run("An", "<w:b/>")}${end}`;
    const form = `<w:sdt><w:sdtPr/><w:sdtContent>${content}</w:sdtContent></w:sdt>`;
    const { document, session, at } = await sessionOn(docxOf(paragraph(["To ", form, " here"])));
    session.select(caretAt(at("An", 0).key, 5));
    // "To " and "An" end at 5, so two presses empty the field. The bold of the deleted run has to
    // be remembered, as the pattern below wants it on "Eva".
    for (let letter = 0; letter < 2; letter++) session.run(deleteBeside("backward", "character"));
    for (const letter of "Eva") session.run(typeText(letter));
    expect(await textsOf(document)).toEqual(["To Eva here"]);
    expect(await markupOf(document)).toMatch(
      /<sdtContent>(<\w+Start [^>]*>|<proofErr[^>]*>)?<r><rPr><b\/><\/rPr><t>Eva<\/t><\/r>/,
    );
  },
);

// A bar marks a paragraph that ends a section. When "thanks" and its end are replaced, the "x"
// takes over the section's end, and when the selection starts at "nex" so does that paragraph. If
// all the text of the section goes, its end goes too. If only the end is selected, it is what the
// person wants to remove, and the texts join.
test.each<[string, [string, number], [string, number], string]>([
  ["its last article", ["thanks", 0], ["contacts", 0], "title| news x| contacts"],
  ["the end of its text", ["news", 2], ["contacts", 0], "title| nex| contacts"],
  ["its end and more of the next one", ["thanks", 0], ["contacts", 7], "title| news x| s"],
  ["all of it", ["news", 0], ["contacts", 0], "title| xcontacts"],
  ["nothing but its end", ["thanks", 6], ["contacts", 0], "title| news thanksxcontacts"],
])(
  "a section keeps its columns as long as text of it stays, when one types over %s",
  async (_, from, to, expected) => {
    const columns = '<w:sectPr><w:cols w:num="2"/></w:sectPr>';
    for (const mode of ["edit", "review"] as const) {
      const { document, session, at } = await sessionOn(
        docxOf([
          paragraph("title", "<w:sectPr/>"),
          paragraph("news", "<w:keepNext/>"),
          paragraph("thanks", `<w:jc w:val="center"/>${columns}`),
          paragraph("contacts"),
        ]),
      );
      session.setMode(mode);
      session.select({ anchor: at(...from), head: at(...to) });
      session.run(typeText("x"));
      await decideAll(document, "accept");
      const paragraphs = (await markupOf(document)).match(/<p>.*?<\/p>/g)!;
      const texts = paragraphs.map(
        (each) => each.replace(/<[^>]*>/g, "") + (each.includes("sectPr") ? "|" : ""),
      );
      expect(texts.join(" "), mode).toBe(expected);
    }
  },
);

test.each<[string, string, string]>([
  ["first", "Petrov", "letterhead account | bank |"],
  ["first two", "Rossi", "letterhead bank |"],
])(
  "letters keep their headers and footers when the %s of their document go",
  async (_, next, expected) => {
    // The names "letterhead", "account" and "bank" are only ids of references. No parts stand
    // behind them, as the test looks at which references each section has and not at their
    // content.
    const margin = (name: string, type: string, id: string) =>
      `<w:${name}Reference w:type="${type}" r:id="${id}"/>`;
    const letterhead = margin("header", "first", "letterhead");
    const account = margin("footer", "default", "account");
    const bank = margin("footer", "default", "bank");
    for (const mode of ["edit", "review"] as const) {
      const { document, session, at } = await sessionOn(
        docxOf([
          paragraph("Okafor"),
          paragraph("a", `<w:sectPr>${letterhead}${account}</w:sectPr>`),
          paragraph("Petrov", "<w:sectPr><w:titlePg/></w:sectPr>"),
          paragraph("Rossi"),
          `<w:sectPr>${bank}<w:titlePg/></w:sectPr>`,
        ]),
      );
      session.setMode(mode);
      session.select({ anchor: at("Okafor", 0), head: at(next, 0) });
      session.run(deleteBeside("forward", "character"));
      await decideAll(document, "accept");
      // The pattern picks the ids of the references and the closing tags of the sections, in
      // order. The opening tag doesn't match, because the dot wants a character before the name.
      const margins = (await markupOf(document)).match(/(?<=id=")\w+|<.sectPr>/g)!;
      expect(margins.join(" ").replaceAll("</sectPr>", "|"), mode).toBe(expected);
    }
  },
);

test.each([
  ["Backspace below", "contacts", "backward"],
  ["Delete in", "", "forward"],
] as const)(
  "%s the empty line that ends a section takes the line, and only then its end",
  async (_, words, direction) => {
    const { document, session } = await sessionOn(
      docxOf([paragraph("news"), paragraph("", "<w:sectPr/>"), paragraph("contacts")]),
    );
    // The paragraph is compared as a whole, since `at` looks for words within a text and would
    // give "news" for an empty string.
    const line = allParagraphsOf(session.snapshot.state).find(
      (each) => plainTextOf(each) === words,
    )!;
    session.select(caretAt(line.key, 0));
    session.run(deleteBeside(direction, "character"));
    // After the first press the empty line is gone, but its section end has moved to "news", so
    // "contacts" is still in a section of its own. Only the second press removes that end and
    // joins the two texts.
    expect(await markupOf(document)).toMatch(
      /^<p><pPr><sectPr\/><\/pPr>.*news.*<\/p><p>.*contacts/,
    );
    session.run(deleteBeside("backward", "character"));
    expect(await textsOf(document)).toEqual(["newscontacts"]);
  },
);

test.each(["edit", "review"] as const)(
  "Backspace in the empty line that ends a section takes the line in %s mode",
  async (mode) => {
    const { document, session } = await sessionOn(
      docxOf([paragraph("news"), paragraph("", "<w:sectPr/>"), paragraph("contacts")]),
    );
    session.setMode(mode);
    // Here the caret is in the empty line itself and not below it. The line has to go in the same
    // way, with the section's end handed up to "news" even when the deletion was tracked.
    session.select(caretAt(allParagraphsOf(session.snapshot.state)[1]!.key, 0));
    session.run(deleteBeside("backward", "character"));
    await decideAll(document, "accept");
    expect(await textsOf(document)).toEqual(["news", "contacts"]);
    expect(await markupOf(document)).toMatch(/sectPr.*news/);
  },
);

// The field has no characters, so offset 3 is before it, in it and behind it at once. The text has
// to go inside, since otherwise no place in the line would lead into the field.
test("text is typed into a form field that another program has left empty", async () => {
  const form = "<w:sdt><w:sdtPr/><w:sdtContent><w:r><w:rPr/></w:r></w:sdtContent></w:sdt>";
  const { document, session, at } = await sessionOn(docxOf(paragraph(["To ", form, "."])));
  session.select(caretAt(at("To", 0).key, 3));
  session.run(typeText("Eva"));
  expect(await markupOf(document)).toMatch(/<sdtContent>.*Eva.*<\/sdtContent>/);
});

test("an emptied form field goes with the words around it", async () => {
  const form = `<w:sdt><w:sdtPr/><w:sdtContent>${run("Ann")}</w:sdtContent></w:sdt>`;
  const { document, session, at } = await sessionOn(docxOf(paragraph(["To ", form, " here"])));
  const { key } = at("Ann", 0);
  // The first deletion empties the field. The second takes the spaces on both sides of it, from 2
  // to 4 in "To  here", and as the field lies between them it has to go with them.
  for (const [begin, end] of [
    [3, 6],
    [2, 4],
  ] as const) {
    session.select({ anchor: { key, offset: begin }, head: { key, offset: end } });
    session.run(deleteBeside("backward", "character"));
  }
  expect(await markupOf(document)).not.toContain("sdt");
});

test("an emptied form field is no tracked change by itself", async () => {
  const form = "<w:sdt><w:sdtPr/><w:sdtContent><w:r><w:rPr/></w:r></w:sdtContent></w:sdt>";
  const { document, session, at } = await sessionOn(docxOf(paragraph(["To ", form, " here"])));
  session.setMode("review");
  const { key } = at("To", 0);
  session.select(caretAt(key, 3));
  session.run(typeText("E"));
  session.run(deleteBeside("backward", "character"));
  // Taking back one's own tracked letter leaves nothing to decide. Neither the letter nor the
  // field that is empty again may stay behind as a change.
  expect(await changesOf(document)).toEqual([]);
  // The field adds no characters, so 8 is the whole line: 3 for "To " and 5 for " here". The words
  // around the field become tracked deletions, while its empty run must hold no mark of one.
  session.select({ anchor: { key, offset: 0 }, head: { key, offset: 8 } });
  session.run(deleteBeside("backward", "character"));
  expect(await markupOf(document)).toMatch(/<sdtContent><r>((?!del).)*<\/sdtContent>/);
});

test("an empty form field stays when an empty line above it is deleted", async () => {
  const form = "<w:sdt><w:sdtPr/><w:sdtContent><w:r><w:rPr/></w:r></w:sdtContent></w:sdt>";
  // The second and the third line both have no text, but the third holds a form field. Joining
  // them has to drop the bare line and keep the field, though the texts alone wouldn't show a
  // difference.
  const lines = [paragraph("one"), paragraph(""), paragraph([form])];
  const { document, session } = await sessionOn(docxOf(lines));
  session.select(caretAt(allParagraphsOf(session.snapshot.state)[1]!.key, 0));
  session.run(deleteBeside("forward", "character"));
  expect(await textsOf(document)).toEqual(["one", ""]);
  expect(await markupOf(document)).toContain("<sdt>");
});

test("a line that was only a form field is gone when it was deleted one by one", async () => {
  const form = `<w:sdt><w:sdtPr/><w:sdtContent>${run("An")}</w:sdtContent></w:sdt>`;
  const { document, session, at } = await sessionOn(docxOf([paragraph("one"), paragraph([form])]));
  session.select(caretAt(at("An", 0).key, 2));
  // Two presses take the letters of "An", and the third takes the line. The empty field must not
  // hold the line back, and nothing of it may remain in the text above.
  for (let key = 0; key < 3; key++) session.run(deleteBeside("backward", "character"));
  expect(await markupOf(document)).toBe("<p><r><t>one</t></r></p>");
});

test.each<[string, Command]>([
  ["typed", typeText("5.1.")],
  ["pasted", pasteLines(["5.1."])],
])("a date that is %s over an automatic one replaces it", async (_, command) => {
  const code = `DATE \\@ '1.12.'`;
  const simple = `<w:fldSimple w:instr="${code}">${run("1.12.")}</w:fldSimple>`;
  // The same date is tried in both forms that a field can have in a file, as a sequence of runs
  // and as a single element around its result.
  for (const date of [field(code, "1.12."), simple]) {
    const { document, session, at } = await sessionOn(
      docxOf(paragraph(["Bonn, ", date, " (noon)"])),
    );
    const { key } = at("1.12.", 0);
    // "Bonn, " has 6 characters and "1.12." has 5, so the selection covers the field's result
    // exactly. If the new text went into the field, the next update would overwrite it with the
    // current date, so the instruction has to go as well.
    session.select({ anchor: { key, offset: 6 }, head: { key, offset: 11 } });
    session.run(command);
    session.run(typeText("27"));
    expect(await markupOf(document)).not.toContain("DATE");
    expect(await textsOf(document)).toEqual(["Bonn, 5.1.27 (noon)"]);
  }
});

test.each([
  ["bold text", run("Jane", "<w:b/>")],
  ["a form field", field("FORMTEXT", "Jane")],
  ["a link", field('HYPERLINK "https://old.org"', "Jane")],
])("a word pasted over %s leaves the same as a typed one", async (_, replaced) => {
  // Each command gets a new document from the same content, so the two markups can be compared as
  // whole strings.
  const markupAfter = async (command: Command) => {
    const { document, session, at } = await sessionOn(docxOf(paragraph(["Name: ", replaced, "."])));
    const { key } = at("Jane", 0);
    session.select({ anchor: { key, offset: 6 }, head: { key, offset: 10 } });
    session.run(command);
    return markupOf(document);
  };
  expect(await markupAfter(pasteLines(["Ann"]))).toBe(await markupAfter(typeText("Ann")));
});

test.each([
  ["behind a link", 10, 10],
  ["before a link", 0, 0],
  ["over a link", 0, 10],
])("lines pasted %s don't lead where it does", async (_, begin, end) => {
  const link = `<w:hyperlink w:anchor="old">${run("old.org/me")}</w:hyperlink>`;
  const { document, session, at } = await sessionOn(docxOf(paragraph(link)));
  const { key } = at("old.org", 0);
  session.select({ anchor: { key, offset: begin }, head: { key, offset: end } });
  session.run(pasteLines(["one", "two"]));
  // The links are cut out together with their content. Both lines have to be found in what
  // remains, so neither may have been pasted inside the link.
  const unlinked = (await markupOf(document)).replace(/<hyperlink.*?<\/hyperlink>/g, "");
  expect(unlinked).toMatch(/one.*two/);
});

test("lines pasted at the end of a paragraph look like its text", async () => {
  // `ARIAL` is declared further down, which works because it is read only when the test runs,
  // after the whole module has been loaded. At the top level of the module, this line would throw.
  const { document, session, at } = await sessionOn(docxOf(paragraph(run("Arial", ARIAL))));
  session.select(caretAt(at("Arial", 0).key, 5));
  // The first line is empty and just ends the paragraph at the caret. The look of "Arial" has to
  // carry over it to both lines that follow.
  session.run(pasteLines(["", "one", "two"]));
  expect((await markupOf(document)).match(/28"\/><\/rPr><t>(one|two)</g)).toHaveLength(2);
});

test("a very long row of cells can be pasted", async () => {
  const { session, at } = await sessionOn(docxOf(paragraph("Sum")));
  const { key } = at("Sum", 0);
  // The length is the point of this test: a single line with 130,000 tabs has to come through
  // complete and stay one paragraph.
  const cells = "\t".repeat(130_000);
  session.select(caretAt(key, 3));
  session.run(pasteLines([cells]));
  expect(allParagraphsOf(session.snapshot.state).map(plainTextOf)).toEqual([`Sum${cells}`]);
});

const ARIAL = '<w:rFonts w:ascii="Arial"/><w:sz w:val="28"/>';

// One case leaves the old text in the paragraph above and the other deletes it letter by letter.
// In the second, no text is left to copy the look from, so the paragraph has to have kept it.
test.each<[string, (session: Session) => unknown]>([
  ["after Enter", (session) => session.run(breakParagraph)],
  [
    "in the emptied paragraph",
    (session) => {
      for (const _ of "Arial") session.run(deleteBeside("backward", "character"));
    },
  ],
])("what is typed %s looks like the text before", async (_, change) => {
  const { document, session, at } = await sessionOn(docxOf(paragraph(run("Arial", ARIAL))));
  session.select(caretAt(at("Arial", 0).key, 5));
  change(session);
  session.run(typeText("new"));
  expect(await markupOf(document)).toMatch(
    /<r><rPr><rFonts ascii="Arial"\/><sz val="28"\/><\/rPr><t>new</,
  );
});

test("Enter at the end of a heading leaves its bookmark and its comment in it", async () => {
  // The end of the bookmark comes behind the comment and the word, so the caret at 4 could be
  // before or behind it. The new paragraph has to begin after it, or the bookmark would reach into
  // the next paragraph.
  const heading = `<w:bookmarkStart w:id="7" w:name="clause"/>${commented("Rent", 3)}<w:bookmarkEnd w:id="7"/>`;
  const { document, session, at } = await sessionOn(docxOf(paragraph(heading)));
  session.select(caretAt(at("Rent", 0).key, 4));
  session.run(breakParagraph);
  session.run(typeText("new"));
  expect(await markupOf(document)).toMatch(
    /<bookmarkEnd id="7"\/><\/p><p><r><t>new<\/t><\/r><\/p>$/,
  );
});

test("Enter at the end of a clause in the style of headings begins the next clause", async () => {
  const styles =
    '<w:style w:type="paragraph" w:styleId="Heading2"><w:name w:val="heading 2"/></w:style>';
  const clause = paragraph("Rent is due.", '<w:pStyle w:val="Heading2"/>');
  const { document, session, at } = await sessionOn(docxOf(clause, { styles }));
  session.select(caretAt(at("Rent is due.", 0).key, 12));
  session.run(breakParagraph);
  session.run(typeText("new"));
  // The clause is a full sentence in a heading's style. Both it and the paragraph after Enter have
  // the style, which makes two matches.
  expect((await markupOf(document)).match(/<pStyle val="Heading2"\/>/g)).toHaveLength(2);
});

test("text after Enter in review mode looks like the text before, which is no further change", async () => {
  const { document, session, at } = await sessionOn(docxOf(paragraph(run("Arial", ARIAL))));
  session.setMode("review");
  session.select(caretAt(at("Arial", 0).key, 5));
  for (const text of ["one", "two"]) {
    session.run(breakParagraph);
    session.run(typeText(text));
  }
  expect((await markupOf(document)).match(/28"\/><\/rPr><t>(one|two)</g)).toHaveLength(2);
  // No author was set, so the changes carry the name "Anonymous". The list must have insertions
  // alone: copying the look to the new text may not be recorded as a change of format.
  expect(await changesOf(document)).toEqual(
    ["", "one", "two"].map((text) => `insertion Anonymous: ${text}`),
  );
});

test("text after Enter behind a prompt doesn't look like one in review mode either", async () => {
  const body = promptControl(paragraph(PROMPT));
  const { document, session, at } = await sessionOn(docxOf(body, { styles: PROMPT_STYLE }));
  session.setMode("review");
  // Offset 11 is the end of "Click here.", so Enter comes directly behind the prompt. The new text
  // has neither its style nor any other property.
  session.select(caretAt(at("Click", 0).key, 11));
  session.run(breakParagraph);
  session.run(typeText("Ann"));
  expect(await markupOf(document)).toContain("<r><t>Ann</t></r>");
});

test("a new row has the font and the direction of the row above", async () => {
  const cell = paragraph(run("שם", `${ARIAL}<w:rtl/>`), "<w:bidi/>");
  const { document, session, at } = await sessionOn(docxOf([table([[cell]]), paragraph("end")]));
  session.select(caretAt(at("שם", 0).key, 0));
  // The table has one cell, so there is no next one to go to and the step adds a row. The text
  // typed there needs the direction of the paragraph above as well as the font and direction of
  // its run.
  session.run(goToCell(1));
  session.run(typeText("new"));
  expect(await markupOf(document)).toMatch(
    /<pPr><bidi\/>.*<\/pPr><r><rPr><rFonts ascii="Arial"\/><sz val="28"\/><rtl\/><\/rPr><t>new</,
  );
});

test("in a new row, a column of automatic numbers goes on, and in a new column it doesn't", async () => {
  const rows = table([[listItem(""), "Ann"]]);
  const { document, session, at } = await sessionOn(
    docxOf([rows, paragraph("end")], { numbering: NUMBERING }),
  );
  // Both calls work on the same document, one after the other. The first adds a row, whose first
  // cell gets a number like the one above, so there are 2. The second adds a column, and the count
  // has to stay at 2.
  const numbersAfter = async (command: Command) => {
    session.run(command);
    return (await markupOf(document)).match(/<numPr>/g)?.length;
  };
  session.select(caretAt(at("Ann", 0).key, 3));
  expect(await numbersAfter(goToCell(1))).toBe(2);
  expect(await numbersAfter(addColumn("right"))).toBe(2);
});

test("in review mode, each cell of a new row looks like the one above, and not like the one before", async () => {
  const rows = table([[paragraph(run("Total", ARIAL)), "900"]]);
  const { document, session, at } = await sessionOn(docxOf([rows, paragraph("end")]));
  session.setMode("review");
  session.select(caretAt(at("900", 0).key, 3));
  // The first step leaves the last cell and adds the row, the second moves on within it. "Waste"
  // then stands below "Total" in its font, and "50" below "900" without properties, although
  // "Waste" comes just before it.
  for (const text of ["Waste", "50"]) {
    session.run(goToCell(1));
    session.run(typeText(text));
  }
  expect(await markupOf(document)).toMatch(/<sz val="28"\/><\/rPr><t>Waste<.*<r><t>50</);
});

test("in text that runs from right to left, Align Right is the format's left", async () => {
  const { document, session, at } = await sessionOn(docxOf(paragraph("שלום", "<w:bidi/>")));
  session.select(caretAt(at("שלום", 0).key, 0));
  const [left, right] = ["left", "right"].map((side) => LAYOUT_ACTIONS[`layout.align-${side}`]!);
  const context = { session } as ActionContext;
  expect([left!.isActive!(context), right!.isActive!(context)]).toEqual([false, true]);
  // In a paragraph from right to left, the stored "right" means the end of the line, which is on
  // the left side. Align Left therefore writes "right", and a paragraph without a setting already
  // counts as aligned right.
  left!.run!(context);
  expect(await markupOf(document)).toContain('<jc val="right"/>');
  expect([left!.isActive!(context), right!.isActive!(context)]).toEqual([true, false]);
});

test("a link in a footnote declares the new part that lists it", async () => {
  const files = partsOf(
    docxOf(paragraph(["a", noteReference(2)]), { footnotes: note(2, "noted") }),
  );
  // Without this entry, the file doesn't say what type its `.rels` parts have. The new part for
  // the footnotes' links then needs a declaration under its own name, which the last check looks
  // for.
  const types = files["[Content_Types].xml"]!.replace(/<Default Extension="rels"[^>]*>/, "");
  const { document, session, at } = await sessionOn(
    zipOf({ ...files, "[Content_Types].xml": types }),
  );
  session.select({ anchor: at("noted", 0), head: at("noted", 5) });
  session.run(setLink("https://example.org"));
  const saved = partsOf(await document.export({ format: "docx" }));
  expect(saved["word/_rels/footnotes.xml.rels"]).toContain("https://example.org");
  expect(saved["[Content_Types].xml"]).toMatch(
    /PartName="\/word\/_rels\/footnotes.xml.rels" ContentType="[^"]*relationships\+xml"/,
  );
});

test.each(["edit", "review"] as const)(
  "in %s mode, a comment that ends in a deleted row keeps its reference",
  async (mode) => {
    const start = '<w:commentRangeStart w:id="1"/>';
    // Both the end of the range and the reference stand in the row that is removed, while the
    // range begins above the table. They have to move on to the next cell's text together, as a
    // start without them would leave the comment without a place.
    const end = `<w:commentRangeEnd w:id="1"/><w:r><w:commentReference w:id="1"/></w:r>`;
    const rows = table([[paragraph(["one", end])], ["two"]]);
    const { document, session, at } = await sessionOn(
      docxOf([paragraph([start, "before"]), rows, paragraph("end")], {
        comments: comment("Why?", ann(1)),
      }),
    );
    session.setMode(mode);
    session.select(caretAt(at("one", 0).key, 0));
    session.run(removeRow);
    await decideAll(document, "accept");
    expect(await markupOf(document)).toMatch(
      /RangeStart id="1"\/>.*before.*<p><commentRangeEnd id="1"\/><r><commentReference id="1"\/><\/r><r><t>two/,
    );
  },
);

test("new margins leave the room for binding", async () => {
  const { document, session } = await sessionOn(
    docxOf([paragraph("a"), '<w:sectPr><w:pgMar w:gutter="567"/></w:sectPr>']),
  );
  // Only the left margin is given, so the other attributes of the existing element have to stay.
  // Building it anew would lose the 567 for the binding.
  session.run(setUpPage({ left: 720 }));
  expect(await markupOf(document)).toMatch(/gutter="567".* left="720"/);
});

test("a property follows the style, also where a section's properties precede it", async () => {
  // The section's properties stand before the style here, although the format wants the style
  // first. The alignment has to come right behind the style, so it can't be put simply at the
  // start or the end.
  const properties = '<w:sectPr/><w:pStyle w:val="Normal"/>';
  const { document, session, at } = await sessionOn(docxOf([paragraph("a", properties)]));
  session.select(caretAt(at("a", 0).key, 0));
  LAYOUT_ACTIONS["layout.align-center"]!.run!({ session } as ActionContext);
  expect(await markupOf(document)).toMatch(/<pStyle val="Normal"\/><jc val="center"\/>/);
});
