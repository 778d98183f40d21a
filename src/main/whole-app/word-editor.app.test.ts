/*
 * Tests the Word editor in the running app, with a signed-in person at the keyboard and a model
 * that carries out the lines of its prompt as a script. Each test puts one file into a fresh
 * folder, has the agent open it, finds the page that shows the editor, and then types or clicks
 * there while the agent or another program may change the same file. What counts in most cases is
 * the file on disk: it is read again and compared by its text, tracked changes and comments.
 * Saving runs beside the typing, so such checks are repeated until they hold, except where
 * everything must have been written already.
 */
import { createHash } from "node:crypto";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { SERVICE_ADDRESSES } from "@kyr/agent-protocol/service-addresses.ts";
import { changesOf, open, read, textsOf } from "@kyr/inkwright-engine/testing/documents.ts";
import {
  comment,
  commented,
  docxOf,
  field,
  listItem,
  NUMBERING,
  paragraph,
  partsOf,
  run,
} from "@kyr/inkwright-engine/testing/docx-fixture.ts";
import { pageTexts } from "@kyr/pdf-text/document-text.ts";
import { withPdf } from "@kyr/pdf-text/open-pdf.ts";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import type { Frame } from "playwright-core";
import { expect, test } from "vitest";
import type { Person } from "../testing/person.ts";
import { sitDownSignedIn } from "../testing/shared-person.ts";
import { shownFrames } from "../testing/shown-frames.ts";

const ANNA = "anna@example.com";
/**
 * Tracked changes carry their author's name: what the person types stands under the address alone,
 * what the agent proposes under the address with this prefix. The tests tell the two apart by it.
 */
const AGENT = `AI - ${ANNA}`;

const CLAUSES = [
  paragraph("The rent is due monthly."),
  paragraph("The notice period is ninety days."),
  paragraph(commented("Pets are not allowed.", 7)),
];
/**
 * The id has to be the 7 that the third clause refers to; it ties the comment's text to the
 * passage it is about.
 */
const COMMENTS = { comments: comment("Not even a cat?", { id: 7, author: "Ben" }) };
const LEASE = docxOf(CLAUSES, COMMENTS);

/** A signed-in person whose folder holds one file, with a model that does what the prompt says. */
async function sitDownWith(name: string, content: Uint8Array | string) {
  const folder = temporaryFolder();
  const file = join(folder, name);
  writeFileSync(file, content);
  const person = await sitDownSignedIn(folder);
  const model = await person.connectScriptedModel();
  // Builds one line of the script. `call("replace-text", { find: "ninety" })` becomes `call
  // replace-text {"path":"lease.docx","find":"ninety"}`, with the file named relative to the
  // person's folder.
  const call = (tool: string, args: object = {}) =>
    `call ${tool} ${JSON.stringify({ path: name, ...args })}`;
  return { person, model, folder, file, call };
}

/**
 * Looks once and doesn't wait, so it serves both for finding an editor and for checking that it is
 * gone. The text should occur in a single place of the document, as `isVisible` refuses a locator
 * with several matches.
 */
async function findEditor({ app }: Person, text: string): Promise<Frame | undefined> {
  for (const frame of await shownFrames(app.window)) {
    if (await frame.locator(".sheets").getByText(text).isVisible()) return frame;
  }
  return undefined;
}

/** The page whose Word editor shows this text. */
function editorShowing(person: Person, text: string): Promise<Frame> {
  // The frames are listed anew at each attempt, because the editor's page may come up only while
  // this is waiting; the error makes `eventually` try again.
  return eventually(async () => {
    const frame = await findEditor(person, text);
    if (!frame) throw new Error(`No editor shows "${text}".`);
    return frame;
  });
}

/** Opens the card of a change or a comment, which is a pin in a narrow pane. */
async function openCard(editor: Frame, name: string) {
  // A name given as a string also matches as part of a longer one, so what follows the colon may
  // be anything. The person's address doesn't match the agent's card, where the prefix comes
  // between "by" and the address.
  await editor.getByRole("button", { name: `Show ${name}:` }).click();
  return editor.getByRole("article", { name: `${name}:` });
}

test("the person types in review mode while the agent proposes an edit, then decides and replies", async () => {
  const { person, model, file, call } = await sitDownWith("lease.docx", LEASE);
  const { keyboard } = person.app.window;
  // Has to be set up before the job starts. The model then stops after opening the document and
  // before its edit, until `proceed` is called.
  const proceed = model.holdBefore("Shortening.");
  await person.startJob(
    [
      call("open_document"),
      "say Shortening.",
      call("replace-text", { find: "ninety", replacement: "sixty" }),
      "say Proposed.",
    ].join("\n"),
  );
  const editor = await editorShowing(person, "The rent is due");
  await editor.getByRole("button", { name: "More tools" }).click();
  await editor.getByRole("button", { name: "Mode: Editing" }).click();
  await editor.getByRole("menuitemcheckbox", { name: "Review Mode" }).click();
  await editor.getByText("The notice period").click();
  await keyboard.press("End");

  // The agent's edit lands before the caret, in the same paragraph, in the middle of the typing.
  await keyboard.type(" It runs");
  // The edit is released between two pieces of typing. The next piece has 16 characters at 30 ms
  // each, so the keys go on for about half a second while the edit arrives.
  proceed();
  await keyboard.type(" from the day of", { delay: 30 });
  await person.chat().getByText("Proposed.", { exact: true }).waitFor();
  await keyboard.type(" receipt.");
  // The three pieces in a row. The file has to hold them as one single insertion: an edit that
  // moved the caret or took away the focus would split the text or lose part of it.
  const typed = " It runs from the day of receipt.";
  await eventually(async () =>
    expect(await changesOf(await open(readFileSync(file)))).toEqual([
      `deletion ${AGENT}: ninety`,
      `insertion ${AGENT}: sixty`,
      `insertion ${ANNA}: ${typed}`,
    ]),
  );
  await person.look("word-changes");

  // The person's own insertion is accepted and the agent's proposal rejected, so the clause ends
  // up with "ninety" and the typed sentence.
  await (await openCard(editor, `Change by ${ANNA}`))
    .getByRole("button", { name: "Accept" })
    .click();
  await (await openCard(editor, `Change by ${AGENT}`))
    .getByRole("button", { name: "Reject" })
    .click();
  await (await openCard(editor, "Comment by Ben")).getByRole("textbox", { name: "Reply" }).click();
  // The line break at the end is the Enter key, which sends the reply.
  await keyboard.type("A cat is fine.\n");
  await eventually(async () => {
    const saved = await open(readFileSync(file));
    expect(await read(saved, (draft) => draft.commentThreads().all())).toMatchObject([
      { comment: { author: "Ben" }, replies: [{ author: ANNA, text: "A cat is fine." }] },
    ]);
    expect(await changesOf(saved)).toEqual([]);
    // The wish to track changes is stored in the file apart from the changes themselves. It has to
    // outlast the last decision, as the reopened editor takes its mode from it.
    expect(saved.asksForTracking()).toBe(true);
    expect(await textsOf(saved)).toEqual([
      "The rent is due monthly.",
      `The notice period is ninety days.${typed}`,
      "Pets are not allowed.",
    ]);
  });
  await person.look("word-decided");
  expect(await person.accessibilityViolations(editor)).toEqual([]);

  // The review goes on, though the file has no tracked change any more.
  await person.button("New task").click();
  // The next editor may be in another page.
  await eventually(async () => expect(await findEditor(person, "The rent is due")).toBeUndefined());
  // The earlier task goes by the start of its prompt, whose first line was the call that opened
  // the document.
  await person.button(/^call open_document/).click();
  const reopened = await editorShowing(person, "The rent is due");
  await reopened.getByText("The rent is due").click();
  await keyboard.press("End");
  // Review mode isn't switched on again here, yet the text has to arrive as a tracked insertion.
  // Of the two spaces in the expected line, one belongs to the list's format and one was typed.
  await keyboard.type(" Soon.");
  await eventually(async () =>
    expect(await changesOf(await open(readFileSync(file)))).toEqual([`insertion ${ANNA}:  Soon.`]),
  );
});

test("a Word file that another program changes leaves the keyboard at the caret", async () => {
  const { person, file, call } = await sitDownWith(
    "lease.docx",
    docxOf([paragraph("One."), paragraph("Two.")]),
  );
  const { keyboard } = person.app.window;
  await person.startJob(call("open_document"));
  const editor = await editorShowing(person, "Two.");
  await editor.getByText("Two.").click();
  await keyboard.press("End");
  // The new first paragraph moves "Two." from second to third place, so the caret has to move
  // along with its text and not keep its position by number.
  writeFileSync(file, docxOf([paragraph("New."), paragraph("One."), paragraph("Two.")]));
  await editor.getByText("New.").waitFor();
  // Typed without another click, and only once the new content is shown; the keys land in the
  // right place only if focus and caret have outlasted the reload.
  await keyboard.type(" Mine.");
  await eventually(async () =>
    expect(await textsOf(await open(readFileSync(file)))).toEqual(["New.", "One.", "Two. Mine."]),
  );
});

test("a reply that is half written when the document leaves the screen is kept", async () => {
  const { person, file, call } = await sitDownWith("lease.docx", LEASE);
  const { keyboard } = person.app.window;
  const writeReply = async (text: string) => {
    const editor = await editorShowing(person, "The rent is due");
    await (await openCard(editor, "Comment by Ben"))
      .getByRole("textbox", { name: "Reply" })
      .click();
    // No Enter follows, so the reply is still a draft when the document leaves the screen.
    await keyboard.type(text);
  };
  // Reads the replies from the file on disk, not from the editor, so a draft that is merely
  // remembered by the app doesn't count.
  const replies = async () => {
    const threads = await read(await open(readFileSync(file)), (draft) =>
      draft.commentThreads().all(),
    );
    return threads.flatMap((thread) => thread.replies.map((reply) => reply.text));
  };
  await person.startJob(call("open_document"));
  await writeReply("A cat is");
  await person.button("New task").click();
  await eventually(async () => expect(await replies()).toEqual(["A cat is"]));
  await person.button(/^call open_document/).click();
  // The second draft has to become a reply of its own and must not continue or replace the first
  // one, which was already kept.
  await writeReply("or a dog");
  await person.app.close();
  // Checked once without repeating: when closing has finished, the draft must be in the file,
  // since no process is left that could still write it.
  expect(await replies()).toEqual(["A cat is", "or a dog"]);
});

test("the review goes on when another program changes the file, and no comment is lost", async () => {
  const { person, file, call } = await sitDownWith("lease.docx", LEASE);
  const { keyboard } = person.app.window;
  await person.startJob(call("open_document"));
  const editor = await editorShowing(person, "The rent is due");
  await editor.getByRole("button", { name: "More tools" }).click();
  await editor.getByRole("button", { name: "Mode: Editing" }).click();
  await editor.getByRole("menuitemcheckbox", { name: "Review Mode" }).click();
  // Selects the word under the middle of the paragraph, which the comment is then attached to.
  await editor.getByText("The notice period").dblclick();
  await editor.getByRole("button", { name: "Insert", exact: true }).click();
  await editor.getByRole("menuitem", { name: "Add Comment" }).click();
  await keyboard.type("Too long?");
  // The comment wasn't sent with a key or a button; clicking elsewhere is all that happens to it.
  await editor.getByText("The rent is due").click();
  await keyboard.press("End");
  // The other program's version is built from the original clauses and comments. It knows neither
  // of the review mode nor of the new comment, so the editor has to carry both over into it.
  writeFileSync(file, docxOf([paragraph("New."), ...CLAUSES], COMMENTS));
  await editor.getByText("New.").waitFor();
  await keyboard.type(" Soon.");
  await person.button("New task").click();
  await eventually(async () => {
    const saved = await open(readFileSync(file));
    expect(await changesOf(saved)).toEqual([`insertion ${ANNA}:  Soon.`]);
    const threads = await read(saved, (draft) => draft.commentThreads().all());
    expect(threads.map(({ comment }) => comment.text)).toEqual(["Not even a cat?", "Too long?"]);
    // Which word the double click hits depends on the layout, so any single word will do. An empty
    // anchor or a whole sentence would mean that the comment has lost its place.
    expect(threads[1]!.anchor.ranges[0]!.text).toMatch(/^\w+$/);
  });
});

test("a citation opens at its paragraph, also after the text above it has changed", async () => {
  const clauses = Array.from({ length: 80 }, (_, n) => paragraph(`Clause ${n} says little.`));
  const cited = "The deposit is paid back in full.";
  // Puts the cited paragraph at index 70, after clauses 0 to 69, far enough down that it has to be
  // scrolled to.
  const long = docxOf(clauses.toSpliced(70, 0, paragraph(cited)));
  const { person, file, call } = await sitDownWith("lease.docx", long);
  const { keyboard } = person.app.window;
  await person.startJob(`${call("read")}\ncite deposit`);
  // Clicks the citation and repeats the check until exactly one passage is marked, with the whole
  // cited text and entirely within the visible height of the editor's page. A mark left over from
  // before would make it two.
  async function followCitation(): Promise<Frame> {
    await person.citation("lease.docx").click();
    const editor = await editorShowing(person, cited);
    await eventually(async () => {
      const marks = await editor.locator(".highlight").evaluateAll((all) =>
        all.map((mark) => {
          const { top, bottom } = mark.getBoundingClientRect();
          return { text: mark.textContent, isInView: top > 0 && bottom < innerHeight };
        }),
      );
      expect(marks).toEqual([{ text: cited, isInView: true }]);
    });
    return editor;
  }
  const editor = await followCitation();
  await person.look("word-citation");

  // Clicking here scrolls back to the top, so that following the citation again has to find the
  // way down by itself.
  await editor.getByText("Clause 0 says").click();
  await keyboard.press("Home");
  // Each line break ends a paragraph, so two new ones stand before clause 0 and the cited
  // paragraph moves from index 70 to 72.
  await keyboard.type("Preamble\nParties\n");
  await followCitation();
  // Also makes sure that the file holds both new paragraphs before the restart, after which the
  // citation has to find its text in the changed document.
  await eventually(async () =>
    expect((await textsOf(await open(readFileSync(file)))).indexOf(cited)).toBe(72),
  );
  await person.restart();
  await person.app.page
    .getByRole("button", { name: /^call read/ })
    .first()
    .click();
  await followCitation();
});

test("the editor gets the keys that the app's menu has too, inserts a picture and downloads a copy", async () => {
  const { person, folder, call } = await sitDownWith("lease.docx", LEASE);
  const { window } = person.app;
  await window.emulateMedia({ colorScheme: "dark" });
  await person.startJob(call("open_document"));
  const editor = await editorShowing(person, "The rent is due");
  await editor.getByText("The rent is due").click();
  await window.keyboard.press("End");
  await window.keyboard.type(" Or never.");
  // Both shortcuts have to reach the editor and not the menu: the first takes back " Or never.",
  // whose absence is checked in the copy at the end, and the second sets the zoom.
  await window.keyboard.press("Control+z");
  await window.keyboard.press("Control+0");
  await editor.getByRole("button", { name: "Zoom: 100%" }).waitFor();

  const picture = join(folder, "picture.png");
  // Any small image will do, so a corner of the window itself is used instead of a stored file.
  await window.screenshot({ path: picture, clip: { x: 0, y: 0, width: 60, height: 40 } });
  await editor.getByRole("button", { name: "Insert", exact: true }).click();
  await editor.getByRole("menuitem", { name: "Insert Image" }).click();
  // The dialogs belong to the app's window and not to the editor's page, which is why they are
  // looked for in `window`.
  await window.getByRole("textbox", { name: "Path", exact: true }).fill(picture);
  await window.getByRole("button", { name: "Open", exact: true }).click();
  await editor.locator(".sheets img[src]").waitFor();
  await person.look("word-dark");

  // No name is typed for the copy. The dialog proposes this one, which keeps the original from
  // being overwritten.
  const copy = join(folder, "lease (copy).docx");
  await editor.getByRole("button", { name: "More tools" }).click();
  await editor.getByRole("button", { name: "Download" }).click();
  await editor.getByRole("menuitem", { name: "Download DOCX" }).click();
  await window.getByRole("button", { name: "Save", exact: true }).click();
  await window.getByText("“lease (copy).docx” is saved").waitFor();
  await window.getByRole("button", { name: "OK" }).click();
  expect(await textsOf(await open(readFileSync(copy)))).toContain("The rent is due monthly.\ufffc");
});

test("a PDF copy has the letters of every script that the machine has a font for", async () => {
  const { person, folder, call } = await sitDownWith("lease.docx", docxOf(paragraph("Аренда")));
  const { window } = person.app;
  await person.startJob(call("open_document"));
  const editor = await editorShowing(person, "Аренда");
  await editor.getByRole("button", { name: "More tools" }).click();
  await editor.getByRole("button", { name: "Download" }).click();
  await editor.getByRole("menuitem", { name: "Download PDF" }).click();
  // Only the folder is given; the file keeps the proposed name, which is the document's with the
  // ending changed.
  await window.getByRole("textbox", { name: "Path", exact: true }).fill(folder);
  await window.getByRole("button", { name: "Save", exact: true }).click();
  await window.getByRole("button", { name: "OK" }).click();
  const copy = readFileSync(join(folder, "lease.pdf"));
  // One entry for each page, so a single page is expected. The letters are read back as text: had
  // they been drawn as empty boxes or left out, they would not be found.
  expect(await withPdf(copy, pageTexts)).toEqual([expect.stringMatching("Аренда")]);
});

// The first item of each case only completes the test's title. The object in the Word file has a
// size of 300 by 90 points but no picture to draw, and the RTF file has a header besides its text,
// so each copy lacks something that the person must hear about.
test.each([
  [
    "an embedded table",
    "costs.docx",
    docxOf([
      paragraph("Your costs:"),
      paragraph(`<w:r><w:object><v:shape style="width:300pt;height:90pt"/></w:object></w:r>`),
    ]),
    "PDF copies have gaps",
  ],
  [
    "the letterhead of an RTF file",
    "costs.rtf",
    "{\\rtf1\\ansi{\\header Harbour Lettings\\par}Your costs:\\par}",
    "if the RTF file has headers, footers or pictures, they are missing",
  ],
])("who sends a PDF copy is told that it lacks %s", async (_, name, statement, notice) => {
  const { person, call } = await sitDownWith(name, statement);
  const { window } = person.app;
  await person.startJob(call("open_document"));
  const editor = await editorShowing(person, "Your costs:");
  await editor.getByRole("button", { name: "More tools" }).click();
  await editor.getByRole("button", { name: "Download" }).click();
  await editor.getByRole("menuitem", { name: "Download PDF" }).click();
  await window.getByRole("button", { name: "Save", exact: true }).click();
  await window.getByRole("button", { name: "OK" }).click();
  // The notice appears in the editor's page once the copy is saved, so it doesn't keep the person
  // from getting the file.
  await editor.getByRole("alert").getByText(notice).waitFor();
});

test("the name of a copy that is typed at once isn't written into the document", async () => {
  const { person, folder, file, call } = await sitDownWith("lease.docx", docxOf(CLAUSES[0]!));
  const { window } = person.app;
  await person.startJob(call("open_document"));
  const editor = await editorShowing(person, "The rent is due");
  await editor.getByRole("button", { name: "More tools" }).click();
  await editor.getByText("The rent is due").click();
  // Leaves the caret in the document, so that keys which come before the dialog is ready would be
  // written there if nothing held them back.
  await window.keyboard.press("End");
  await editor.getByRole("button", { name: "Download" }).click();
  await editor.getByRole("menuitem", { name: "Download PDF" }).click();
  // Typed straight after the menu item, without waiting for the dialog, as a person would who
  // expects the name field at once.
  await window.keyboard.type("For my solicitor", { delay: 30 });
  await window.getByRole("button", { name: "Save", exact: true }).click();
  await window.getByRole("button", { name: "OK" }).click();
  // The file still has the proposed name, so the early keys didn't end up in part of the name
  // either.
  expect(readdirSync(folder)).toContain("lease.pdf");
  // Once the dialogs are closed, the keyboard belongs to the document again, at the same caret.
  // The comparison below is exact, so one stray letter of the name would make it fail.
  await window.keyboard.type(" Or weekly.");
  await eventually(async () =>
    expect(await textsOf(await open(readFileSync(file)))).toEqual([
      "The rent is due monthly. Or weekly.",
    ]),
  );
});

test("another format is only shown: typing changes nothing, and the view follows the file", async () => {
  // The space after `\ansi` ends the control word and isn't part of the text.
  const rtf = (text: string) => `{\\rtf1\\ansi ${text}\\par}`;
  const { person, file, call } = await sitDownWith("note.rtf", rtf("Call the landlord."));
  await person.startJob(call("open_document"));
  const editor = await editorShowing(person, "Call the landlord.");
  await editor.getByRole("button", { name: "More tools" }).click();
  // The mode can be seen but not changed: the button is there and disabled.
  await editor.getByRole("button", { name: "Mode: Viewing", disabled: true }).waitFor();
  await editor.getByText("Call the landlord.").click();
  await person.app.window.keyboard.type("No.");
  expect(await editor.getByRole("textbox", { name: "Document" }).innerText()).not.toContain("No.");
  expect(await person.app.page.evaluate(() => kyrIpc.openDocumentDirty())).toBeNull();

  writeFileSync(file, rtf("Write to the landlord."));
  // The two sentences differ in their beginning, so this text can be found only after the view has
  // taken up the new content.
  await editorShowing(person, "Write to the landlord.");
});

test("a Word file that can't be opened says why", async () => {
  // A docx file is a zip archive, whose directory stands at its end. Without the last 40 bytes the
  // closing record is gone, and the archive can't be read although its start looks right.
  const { person, call } = await sitDownWith("lease.docx", LEASE.slice(0, -40));
  await person.startJob(call("open_document"));
  await person.app.page.getByText(`"lease.docx" can't be opened: `).first().waitFor();
  await person.look("word-failure");
});

test("the skill's example embeds the editor in a page, where the agent edits and saves", async () => {
  const { person, folder, file, call } = await sitDownWith("letter.docx", LEASE);
  const skill = readFileSync("resources/runtime/packages/viewer-control/SKILL.md", "utf8");
  // Takes the first block marked as `js`. The `s` flag lets the dot cross line ends, and the lazy
  // `*?` stops at the first closing fence; without such a block the test fails here.
  const script = /```js\n(.*?)```/s.exec(skill)![1]!;
  // The page is built from the skill's own text, so an example that no longer works makes this
  // test fail. Only the placeholder for the editor's address is filled in, and the `bytes` element
  // names the file to be loaded.
  writeFileSync(
    join(folder, "letter.html"),
    `<script type="text/plain" id="bytes" data-kyr-document="letter.docx"></script>
    <div id="viewer" style="height: 80vh"></div>
    <script type="module">${script.replace("WORD_SDK", SERVICE_ADDRESSES.inkwrightCdn)}</script>`,
  );
  await person.startJob(`call show_page {"file": "letter.html"}\nsay Shown.`);
  const editor = await editorShowing(person, "The rent is due");
  await editor.getByText("The rent is due").click();
  await person.app.window.keyboard.press("End");
  await person.app.window.keyboard.type(" In advance.");
  await person.chat().getByText("Shown.", { exact: true }).waitFor();

  await person.ask(call("replace-text", { find: "ninety", replacement: "sixty" }));
  await editor.getByRole("textbox", { name: "Document" }).getByText("sixty").waitFor();
  await eventually(async () => {
    const saved = await open(readFileSync(file));
    // Review mode wasn't switched on, so the person's words are in the text but not among the
    // changes, while the agent's edit is tracked all the same.
    expect(await changesOf(saved)).toEqual([
      `deletion ${AGENT}: ninety`,
      `insertion ${AGENT}: sixty`,
    ]);
    expect(await textsOf(saved)).toContain("The rent is due monthly. In advance.");
  });
  await person.look("word-in-page");
});

test("edits that follow the opening of a document at once all arrive", async () => {
  // The colon keeps the texts apart: "Clause 1: open." doesn't occur in "Clause 11: open.", so
  // each edit finds exactly one place.
  const clauses = Array.from({ length: 12 }, (_, index) => `Clause ${index}: open.`);
  const content = docxOf(clauses.map((text) => paragraph(text)));
  const { person, file, call } = await sitDownWith("terms.docx", content);
  const edits = clauses.map((text) =>
    call("replace-text", {
      find: text,
      replacement: text.replace("open", "done"),
      untracked: true,
    }),
  );
  // The edits follow the opening without a pause, so the first ones may come while the editor is
  // still loading the document.
  await person.startJob([call("open_document"), ...edits, "say Finished."].join("\n"));
  await person.chat().getByText("Finished.", { exact: true }).waitFor();
  // Read once without repeating: "Finished." comes after the last call, and an edit that was
  // reported as done has to be in the file by then.
  expect(await textsOf(await open(readFileSync(file)))).toEqual(
    clauses.map((text) => text.replace("open", "done")),
  );
});

test("references follow a clause that the agent adds, and a date corrected by hand is what the file says", async () => {
  // The bookmark encloses the clause that the reference below points to by its name.
  const target = `<w:bookmarkStart w:id="1" w:name="_Ref1"/>${run("Pay the rent.")}<w:bookmarkEnd w:id="1"/>`;
  const day = `DATE \\@ "d MMMM yyyy"`;
  // Both fields carry a stored result. The reference says 7 although its clause is the second in
  // the list, so a right number can only come from counting. The date has a French result, which
  // must not be replaced by today's date.
  const contract = docxOf(
    [
      paragraph(["Bonn, ", field(day, run("12 mars 2025", '<w:lang w:val="fr-FR"/>')), "."]),
      listItem("Keep the flat clean."),
      listItem(target),
      paragraph(["Who fails clause ", field("REF _Ref1 \\r \\h", "7"), " has to leave."]),
    ],
    { numbering: NUMBERING },
  );
  const { person, file, call } = await sitDownWith("contract.docx", contract);
  const first = "Keep the flat clean.";
  // The tool is told the place by a hash of "0", a line break and the block's text, cut to 16 hex
  // digits. It is worked out here because the script is fixed before the agent has read the
  // document; it has to match the way the tool forms it.
  const before = createHash("sha256").update(`0\n${first}`).digest("hex").slice(0, 16);
  await person.startJob(
    [
      call("open_document"),
      call("insert-block", { before, text: "1. Greet the neighbours." }),
      "say Done.",
    ].join("\n"),
  );
  // The agent's clause comes first in the list, which makes the clause referred to number 3.
  const editor = await editorShowing(person, "Who fails clause 3");
  const { keyboard } = person.app.window;
  await editor.getByText(first).click();
  await keyboard.press("Home");
  // Splits off another list item in front of "Keep the flat clean.", so the clause referred to
  // becomes number 4 without any edit to the reference.
  await keyboard.type("Open the windows.\n");
  await editor.getByText("Who fails clause 4").waitFor();
  await editor.getByText("Bonn,").click();
  await keyboard.press("End");
  // Steps back over the full stop, so that the four Backspaces remove exactly "2025".
  await keyboard.press("ArrowLeft");
  for (let digit = 0; digit < 4; digit++) await keyboard.press("Backspace");
  await keyboard.type("1999");
  await person.look("word-fields");
  await eventually(async () => {
    const markup = partsOf(readFileSync(file))["word/document.xml"]!;
    // Once it is corrected by hand, the date must be plain text. If the field were still there,
    // its result could be worked out anew and the correction would be lost.
    expect(markup).not.toContain("DATE");
    // Tags may stand between the year and the full stop, as the two can be in different runs. The
    // dots in the next pattern match the backslashes of the field's code, which has to remain with
    // 4 as its stored result.
    expect(markup).toMatch(/ 1999(<[^>]*>)*\./);
    expect(markup).toMatch(/REF _Ref1 .r .h(<[^>]*>)*4</);
  });
});
