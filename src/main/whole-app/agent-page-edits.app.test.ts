/*
 * Drives the whole app with clicks and keys to check that a person's edits in an agent's page are
 * neither lost nor written over another version unasked. Each test shows a page whose script
 * registers textareas as document editors, and types into them. Leaving with edits brings up the
 * save question, and saving over a file that changed on disk brings up the conflict question. The
 * phases of a test build on each other: each starts from the text and the files that the one
 * before has left.
 */
import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { runTurn } from "../testing/agent-turns.ts";
import { workOn } from "../testing/document-work.ts";

/** What the person edits in a document that an agent's page embeds. */

/**
 * A page with a small editor of its own, in a shadow tree as the real one. The document's bytes are its
 * text.
 */
const LETTER_PAGE = `<script type="text/plain" id="bytes" data-kyr-document="letter.docx"></script>
<div id="viewer"></div>
<script>
  const field = document.createElement("textarea");
  viewer.attachShadow({ mode: "open" }).append(field);
  field.ariaLabel = "Letter";
  field.value = atob(bytes.textContent);
  const doc = { export: async () => new TextEncoder().encode(field.value).buffer };
  const on = (_, listener) => field.addEventListener("input", listener);
  const editor = { on, currentDocument: () => doc };
  kyrCanvas.registerViewer({ docPath: "letter.docx", kind: "inkwright", editor, document: doc });
</script>`;

// The letter grows from "Dear" over "Dear Sir" and "Dear Sir, hello" to "Dear Sir, hello again",
// so an expected text depends on all the edits before it.
test("edits in an agent's page are asked about, saved and shown again", async () => {
  const work = await workOn({
    "notes.md": "Owls.",
    "letter.docx": "Dear",
    "letter.html": LETTER_PAGE,
  });
  const { person, page, model, job, agent, editor, write, textOf } = work;
  const { window } = person.app;
  const letter = page.frameLocator("[data-testid=canvas-frame]").getByLabel("Letter");
  const question = window.getByRole("alertdialog", { name: "Save changes to letter.docx?" });
  const conflict = page.getByRole("alertdialog", { name: "letter.docx changed on disk" });

  async function type(text: string) {
    // The keys go to the window, so the click has to focus the field first, and End moves past the
    // text that stands there. Waiting for the mark lets the app hear of the edit before the next
    // step.
    await letter.click();
    await window.keyboard.press("ControlOrMeta+End");
    await window.keyboard.type(text);
    await page.getByRole("img", { name: "Unsaved changes" }).waitFor();
  }

  expect(await agent("show_page", { file: "letter.html", title: "Letter" })).toMatchObject({
    ok: true,
  });
  await type(" Sir");
  // What nobody has saved yet is there after a crash, too.
  const copies = join(person.app.userData, "unsaved-edits/*/*/content");
  // The copy may appear some time after the typing, hence the poll. The glob has to find exactly
  // one.
  await expect
    .poll(() => globSync(copies).map((copy) => readFileSync(copy, "utf8")))
    .toEqual(["Dear Sir"]);
  // Cancel must keep both the page and its edit, or the second round would have nothing to ask
  // about.
  for (const leave of ["New task", "Settings"]) {
    await person.button(leave).click();
    await question.getByRole("button", { name: "Cancel" }).click();
    await question.waitFor({ state: "detached" });
  }
  // The agent's call returns while the question is still open; it gets a reason instead of waiting
  // for the person.
  expect((await agent("show_page", { file: "letter.html" })).result).toContain(
    "the person is being asked whether to save the open document's edits first",
  );
  await question.getByRole("button", { name: "Cancel" }).click();

  await window.keyboard.press("ControlOrMeta+s");
  await expect.poll(() => textOf("letter.docx")).toBe("Dear Sir");
  // Going to another tab and back shows that the page returns with the saved text, not with the
  // "Dear" it was first given.
  await page.getByRole("tab", { name: "notes.md" }).click();
  await editor.getByText("Owls.").waitFor();
  await page.getByRole("tab", { name: "Letter" }).click();
  await expect.poll(() => letter.inputValue()).toBe("Dear Sir");
  await type(", hello");
  await window.keyboard.press("ControlOrMeta+s");
  await expect.poll(() => textOf("letter.docx")).toBe("Dear Sir, hello");

  // The file changes while the field still builds on "Dear Sir, hello". The save may not write
  // then: the disk keeps "Theirs" until the person has chosen.
  write("letter.docx", "Theirs");
  await type(" again");
  await window.keyboard.press("ControlOrMeta+s");
  await conflict.waitFor();
  expect(textOf("letter.docx")).toBe("Theirs");
  expect((await agent("open_document", { path: "notes.md" })).result).toContain(
    "the person is being asked which version to keep",
  );
  await person.button("Keep mine, overwrite the file").click();
  await expect.poll(() => textOf("letter.docx")).toBe("Dear Sir, hello again");
  // The file is written a moment before the save has ended.
  await page.getByRole("img", { name: "Unsaved changes" }).waitFor({ state: "detached" });
  // Asked for before the turn starts, since the request could otherwise have gone by already.
  const heard = model.nextRequest();
  await runTurn(job, "say Go on.");
  expect(await heard).toContain("The person kept their own version");

  // Here the conflict comes up on the way out: Save in the question meets the changed file, and
  // discarding puts the text from disk in the field.
  write("letter.docx", "Theirs");
  await type("!");
  await person.button("New task").click();
  await question.getByRole("button", { name: "Save" }).click();
  await conflict.waitFor();
  await person.button("Discard mine, load from disk").click();
  await expect.poll(() => letter.inputValue()).toBe("Theirs");
});

/** A page with an editor for each of these documents. */
const pageOf = (...names: string[]) =>
  "<body>" +
  names
    .map(
      (name) => `<script type="text/plain" data-kyr-document="${name}"></script>
<div class="viewer" id="${name}"></div>`,
    )
    .join("\n") +
  `<script>
  for (const viewer of document.querySelectorAll(".viewer")) {
    const field = document.createElement("textarea");
    viewer.attachShadow({ mode: "open" }).append(field);
    field.ariaLabel = viewer.id;
    field.value = atob(viewer.previousElementSibling.textContent);
    const doc = { export: async () => new TextEncoder().encode(field.value).buffer };
    const on = (_, listener) => field.addEventListener("input", listener);
    const editor = { on, currentDocument: () => doc };
    const docPath = field.ariaLabel;
    kyrCanvas.registerViewer({ docPath, kind: "inkwright", editor, document: doc });
  }
</script>`;

test("of two documents in a page, each is asked about once, and only with its own edits given up", async () => {
  const { person, page, agent, write, textOf } = await workOn({
    "notes.md": "Owls.",
    "letter.docx": "Letter",
    "memo.docx": "Memo",
    "both.html": pageOf("letter.docx", "memo.docx"),
  });
  const { window } = person.app;
  const field = (name: string) =>
    page.frameLocator("[data-testid=canvas-frame]").getByLabel(name, { exact: true });
  const question = (name: string) =>
    window.getByRole("alertdialog", { name: `Save changes to ${name}?` });
  expect(await agent("show_page", { file: "both.html" })).toMatchObject({ ok: true });
  await expect.poll(() => field("letter.docx").inputValue()).toBe("Letter");
  async function type(name: string) {
    await field(name).click();
    await window.keyboard.press("ControlOrMeta+End");
    await window.keyboard.type(" of mine");
    await page.getByRole("img", { name: "Unsaved changes" }).waitFor();
  }
  await type("letter.docx");
  await type("memo.docx");
  // Only the letter's file moves on under its edit, so one of the two saves meets a conflict.
  // Giving up the letter's edit must not take the memo's along, which still reaches the disk as
  // "Memo of mine".
  write("letter.docx", "Theirs");
  await person.button("New task").click();
  await question("letter.docx").getByRole("button", { name: "Save" }).click();
  await person.button("Discard mine, load from disk").click();
  await question("memo.docx").getByRole("button", { name: "Save" }).click();
  await expect.poll(() => field("letter.docx").inputValue()).toBe("Theirs");
  expect([textOf("letter.docx"), textOf("memo.docx")]).toEqual(["Theirs", "Memo of mine"]);

  await type("letter.docx");
  // The double click asks to leave twice, and one answer has to settle both.
  await person.button("New task").dblclick();
  await question("letter.docx").getByRole("button", { name: "Discard" }).click();
  await person.button(/^Open a folder/).waitFor();
  // A second question could come late, so its absence counts only after a second has passed.
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 1000)));
  expect(await question("letter.docx").count()).toBe(0);
  expect(textOf("letter.docx")).toBe("Theirs");
});
