/*
 * Drives the running app through Playwright and checks what a person sees against the bytes on
 * disk, for text files, PDFs and pages that the agent shows. Each test calls workOn with its
 * starting files, acts through the window, the menus or the agent's tools, then reads the file
 * back. An expect.poll stands where the app may still be at work, while a plain read claims that
 * the file is settled by then. Tests that need an unsaved edit call holdAutosave before typing, so
 * that the step under test is what writes. The PDF tests share untilPdfShows, which compares the
 * text drawn by the viewers, and pdfRevisions, which builds files with a history.
 */
import { once } from "node:events";
import { PDFDocument } from "@cantoo/pdf-lib";
import { paragraph, samplePdf } from "@kyr/test-kit/sample-pdf.ts";
import { stopPageClock } from "@kyr/test-kit/stop-timers.ts";
import type { Route } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { runTurn } from "../testing/agent-turns.ts";
import { workOn } from "../testing/document-work.ts";
import { pdfViewer } from "../testing/pdf-viewer-frame.ts";
import type { Person } from "../testing/person.ts";
import { clickToLeave } from "../testing/running-app.ts";
import { shownFrames } from "../testing/shown-frames.ts";

/** The canvas of the running app, used as a person uses it. */

const NOTES = "\uFEFF# Owls\r\n\r\nThe count starts on 4 October.\r\n";

test("a text is saved as it was but for the edit, follows the disk, and asks about a conflict", async () => {
  // NOTES carries a byte order mark and CRLF line breaks. The typed "\n" has to reach the disk as
  // "\r\n" and the mark has to survive, so the comparisons below use the whole file and not just
  // the added text.
  const { person, page, editor, write, remove, textOf, typeAtEnd, holdAutosave } = await workOn({
    "notes.md": NOTES,
  });
  await typeAtEnd("Bring a torch.\n");
  await expect.poll(() => textOf("notes.md")).toBe(`${NOTES}Bring a torch.\r\n`);
  // The outside write below must meet a document without unsaved edits. If the typed line were
  // still pending, the app would have a conflict to ask about instead of simply following the
  // disk.
  await page.getByRole("img", { name: "Unsaved changes" }).waitFor({ state: "detached" });
  expect(await person.accessibilityViolations()).toEqual([]);

  write("notes.md", `${NOTES}Theirs 1.`);
  await editor.getByText("Theirs 1.").waitFor();

  // With autosave held, " Mine 1." stays in the editor only, so the next outside write collides
  // with it.
  await holdAutosave();
  await typeAtEnd(" Mine 1.");
  write("notes.md", `${NOTES}Theirs 2.`);
  await page.getByRole("alertdialog", { name: "notes.md changed on disk" }).waitFor();
  await person.look("conflict");
  await person.button("Keep mine, overwrite the file").click();
  // The editor still held "Theirs 1." when the person typed, so keeping their text gives "Theirs
  // 1. Mine 1." and "Theirs 2." disappears from the file.
  await expect.poll(() => textOf("notes.md")).toBe(`${NOTES}Theirs 1. Mine 1.`);

  await person.button("Hide the chat and give the window to this document").click();
  // The pill is looked up in the overlay, not in the page. It has to give way while the conflict
  // question is open and come back once that is answered, which the two waits below check.
  const pill = (await person.overlay()).getByRole("button", { name: /^Show the chat/ });
  await pill.waitFor();
  await typeAtEnd(" Mine 2.");
  write("notes.md", `${NOTES}Theirs 3.`);
  await pill.waitFor({ state: "detached" });
  await person.button("Discard mine, load from disk").click();
  await pill.waitFor();
  // The exact match matters: "Theirs 3. Mine 2." would also contain the text, and the discarded
  // edit must be gone from the editor.
  await editor.getByText("Theirs 3.", { exact: true }).waitFor();
  expect(textOf("notes.md")).toBe(`${NOTES}Theirs 3.`);

  remove("notes.md");
  await page.getByText("The file behind this document is gone").waitFor();
  await typeAtEnd(" Mine 3.");
  // The file comes back with the same text that the editor had loaded before " Mine 3." was typed,
  // so the save below is expected to go through without a question.
  write("notes.md", `${NOTES}Theirs 3.`);
  await person.app.window.keyboard.press("ControlOrMeta+s");
  await expect.poll(() => textOf("notes.md")).toBe(`${NOTES}Theirs 3. Mine 3.`);
});

test("the application menu edits and saves, and neither its Reload nor Ctrl+W loses an edit", async () => {
  const { person, page, agent, editor, textOf, typeAtEnd, holdAutosave } = await workOn({
    "notes.txt": "Owls",
  });
  // The menus belong to the window around the page. The item's name is matched only at its
  // beginning, so anything that follows it in the menu entry does no harm.
  const choose = async (menu: string, item: string) => {
    const { window } = person.app;
    await window.getByRole("menuitem", { name: menu, exact: true }).click();
    await window.getByRole("menuitem", { name: new RegExp(`^${item}`) }).click();
  };
  await holdAutosave();
  await editor.click();
  // Each row starts from the text that the row before it left. Cut fills the clipboard with
  // "Owls", two pastes make "OwlsOwls", and one Undo then takes back only the second paste.
  const edits = [
    [["Select All", "Cut"], ""],
    [["Undo"], "Owls"],
    [["Redo"], ""],
    [["Paste", "Paste"], "OwlsOwls"],
    [["Undo"], "Owls"],
    [["Redo"], "OwlsOwls"],
  ] as const;
  for (const [items, text] of edits) {
    for (const item of items) await choose("Edit", item);
    await expect.poll(() => editor.textContent()).toBe(text);
  }
  // Six rounds of edits have left the disk alone, so the "OwlsOwls" found after the next step
  // comes from the menu's Save.
  expect(textOf("notes.txt")).toBe("Owls");
  await choose("File", "Save");
  await expect.poll(() => textOf("notes.txt")).toBe("OwlsOwls");

  await typeAtEnd("!");
  await person.app.window.keyboard.press("ControlOrMeta+w");
  await editor.waitFor({ state: "detached" });
  // Read once without polling: when the editor is gone, the edit must already be on disk.
  expect(textOf("notes.txt")).toBe("OwlsOwls!");
  // Without a document it does nothing.
  await person.app.window.keyboard.press("ControlOrMeta+w");
  expect(await agent("open_document", { path: "notes.txt" })).toMatchObject({ ok: true });

  await typeAtEnd(" hoot");
  // The listener is set up before Reload is chosen, since a navigation that finished earlier would
  // be missed. The window holds several frames, so only the page's own navigation counts.
  const reloaded = person.app.window.waitForEvent("framenavigated", (frame) => frame === page);
  await choose("View", "Reload");
  await reloaded;
  expect(textOf("notes.txt")).toBe("OwlsOwls! hoot");
});

test("a keystroke during a reload lets no save overwrite the other writer's change", async () => {
  const { person, page, agent, editor, write, textOf } = await workOn({ "notes.md": NOTES });
  await editor.click();
  // Large bytes reach the page by a request, so the edit falls into the read of the new text.
  const theirs = `${NOTES}${"Theirs.\n".repeat(20_000)}`;
  // Holds the request for the new text until "Mine." has been inserted, then lets it continue. The
  // edit thus lands after the app noticed the change and before it has the 160,000 added bytes.
  const editFirst = async (route: Route) => {
    await page.evaluate(() => document.execCommand("insertText", false, "Mine."));
    await route.continue();
  };
  // Only the first matching request is intercepted. Without that limit, a later read would insert
  // "Mine." again and the final comparison would fail.
  await person.app.window.route("**/.kyr-shell/*", editFirst, { times: 1 });
  write("notes.md", theirs);
  await page.getByRole("alertdialog", { name: "notes.md changed on disk" }).waitFor();
  // The agent's save must be refused while the question is open. Otherwise it would settle the
  // conflict for the person and wipe out the other writer's text.
  const saved = await agent("save_document", { path: "notes.md" });
  expect(textOf("notes.md")).toBe(theirs);
  expect(saved).toMatchObject({ ok: false, result: expect.stringContaining("changed on disk") });
  await person.button("Keep mine, overwrite the file").click();
  await expect.poll(() => textOf("notes.md")).toBe(`${NOTES}Mine.`);
});

test("an edit at the moment in which a PDF is loaded from disk again is not lost", async () => {
  const { person, page, write, textOf } = await workOn({
    "lease.pdf": await samplePdf([paragraph(100, "Draft")]),
  });
  await untilPdfShows(person, "Draft");
  write("lease.pdf", await samplePdf([paragraph(100, "Second draft")]));
  await untilPdfShows(person, "Second draft");
  const viewer = (await pdfViewer(person)).parentFrame()!;
  // Puts an unmount of its own in front of the one on the prototype. On its first call it deletes
  // itself, adds an annotation and then runs the real unmount with the same arguments, so the edit
  // arrives just as the viewer is being taken down, and later calls behave normally.
  await viewer.evaluate(`{
    const { unmount } = Object.getPrototypeOf(__kyrViewerService);
    __kyrViewerService.unmount = async function (...options) {
      delete this.unmount;
      await __kyrViewer.instance.addAnnotations([
        { type: "freeText", pageIndex: 0, text: "Mine", rect: { left: 70, top: 90 } },
      ]);
      return unmount.apply(this, options);
    };
  }`);
  write("lease.pdf", await samplePdf([paragraph(100, "Theirs")]));
  await page.getByRole("alertdialog", { name: "lease.pdf changed on disk" }).waitFor();
  await person.button("Keep mine, overwrite the file").click();
  // A free text annotation is stored in a PDF under the subtype /FreeText, so finding it in the
  // file shows that the late edit was kept.
  await expect.poll(() => textOf("lease.pdf")).toContain("/FreeText");
});

test("files that nobody has edited stay as they are, even when they are saved", async () => {
  // Three files that a decode and encode round trip could alter: one that is not valid UTF-8, one
  // with two byte order marks and three kinds of line break, and a single line of 20,000,000
  // bytes.
  const files = {
    "latin.txt": Uint8Array.of(0x63, 0x61, 0x66, 0xe9, 0x0d, 0x0a),
    "mixed.txt": Buffer.from("\uFEFF\uFEFFa\r\nb\nc\r"),
    "line.txt": Buffer.from("word ".repeat(4_000_000)),
  };
  const { page, agent, bytesOf } = await workOn(files);
  // Matched to the files by position, so both lists must keep the same order. The third notice is
  // the word count, which follows from repeating "word " 4,000,000 times.
  const notices = ["This file is not valid UTF-8", "Mixed line endings", "4000000 words"];
  for (const [index, [path, bytes]] of Object.entries(files).entries()) {
    await agent("open_document", { path });
    await page.getByText(notices[index]!).waitFor();
    // Saves by an explicit call, because a document without edits gives autosave nothing to do.
    // The status must say that nothing was written.
    expect(await page.evaluate(() => kyrIpc.saveOpenDocument())).toMatchObject({
      status: "unchanged",
    });
    expect(bytesOf(path).equals(bytes)).toBe(true);
  }
});

/** A PDF whose one page has gained a line in each revision. Returns every revision's bytes. */
async function pdfRevisions(first: string, ...later: string[]): Promise<Uint8Array[]> {
  const revisions = [await samplePdf([paragraph(100, first)])];
  for (const [index, text] of later.entries()) {
    // An incremental update appends to the loaded bytes instead of rewriting them, so each
    // revision begins with the whole of the one before. The restore test relies on this when it
    // compares bytes.
    const pdf = await PDFDocument.load(revisions.at(-1)!, { forIncrementalUpdate: true });
    // Lines must not overlap: the first later text is drawn at y = 700, the second at 670.
    pdf.getPage(0).drawText(text, { x: 72, y: 700 - 30 * index, size: 11 });
    revisions.push(await pdf.save());
  }
  return revisions;
}

/** Waits until a native viewer shows exactly these lines. */
async function untilPdfShows({ app }: Person, ...lines: string[]): Promise<void> {
  // Collects the text of the frames on screen. A frame that goes away while it is read counts as
  // empty, and the poll simply tries again, which is needed because viewers are replaced during
  // these tests.
  const shown = async () => {
    const texts = (await shownFrames(app.window)).map((frame) =>
      frame
        .locator(".textLayer span")
        .allTextContents()
        .catch(() => []),
    );
    return (await Promise.all(texts)).flat().filter((text) => text.trim());
  };
  // The whole list has to match, so a leftover third line fails the check for "Draft", "Reviewed"
  // just as a missing line does.
  await expect.poll(shown).toEqual(lines);
}

test("an earlier version of a PDF is looked at and restored", async () => {
  const revisions = await pdfRevisions("Draft", "Reviewed", "Signed");
  const { person, page, bytesOf } = await workOn({ "lease.pdf": revisions[2]! });
  await untilPdfShows(person, "Draft", "Reviewed", "Signed");
  await person.button("Hide the chat and give the window to this document").click();
  const pill = (await person.overlay()).getByRole("button", { name: /^Show the chat/ });
  await pill.click();
  await (await person.overlay()).getByTestId("chat-overlay-card").waitFor();
  // The button is named after the version on screen: "Current" here, "Revision 2" once that has
  // been chosen.
  await person.button("Current").click();
  await page.getByTestId("viewer-covered").waitFor();
  await (await person.overlay()).getByTestId("chat-overlay-card").waitFor({ state: "detached" });
  await person.look("versions");
  await page.getByRole("menuitemradio", { name: "Revision 2" }).click();
  await untilPdfShows(person, "Draft", "Reviewed");
  // Choosing what is shown replaces a view that draws it wrongly.
  await (await pdfViewer(person)).evaluate(() => document.body.remove());
  await person.button("Revision 2").click();
  await page.getByRole("menuitemradio", { name: "Revision 2" }).click();
  await untilPdfShows(person, "Draft", "Reviewed");
  await person.button("Restore this version").click();
  await page.getByText("Revisions 3–3 will be removed from the file.").waitFor();
  await person.look("restore");
  expect(await person.accessibilityViolations()).toEqual([]);
  await person.button("Restore").click();
  await person.button("Current").waitFor();
  await untilPdfShows(person, "Draft", "Reviewed");
  // After the restore, revision 2 is the newest one and the button says "Current" again. Emptying
  // the viewer checks that choosing the shown version redraws this one too.
  await (await pdfViewer(person)).evaluate(() => document.body.remove());
  await person.button("Current").click();
  await page.getByRole("menuitemradio", { name: "Revision 2" }).click();
  await untilPdfShows(person, "Draft", "Reviewed");
  // A revision ends after the line break that follows its end mark.
  expect(bytesOf("lease.pdf")).toEqual(Buffer.from([...revisions[1]!, 0x0a]));
});

test("a PDF that the viewer may not show says why, and can be tried again", async () => {
  const { person, page, agent } = await workOn({
    "notes.md": NOTES,
    "lease.pdf": await samplePdf([paragraph(100, "Draft")]),
  });
  const { faults } = person.services;
  // The refusal has to be planned before the PDF is opened, and lifted before Retry is pressed, or
  // the second attempt would fail like the first.
  const endRefusal = faults.plan("POST /i/viewer/standalone/auth", { kind: "refuse", status: 403 });
  await agent("open_document", { path: "lease.pdf" });
  const retry = page.getByTestId("document-load-failure").getByRole("button", { name: "Retry" });
  await retry.waitFor();
  await person.look("refused");
  endRefusal();
  await retry.click();
  await untilPdfShows(person, "Draft");
});

test("edits in a PDF are saved as revisions, the last of them when the window closes", async () => {
  const original = await samplePdf([paragraph(100, "Draft")]);
  const { person, agent, bytesOf, holdAutosave } = await workOn({ "lease.pdf": original });
  // Each revision ends with its own %%EOF, so splitting at the mark gives one piece more than
  // there are revisions. Latin-1 turns each byte into one character, which keeps the binary parts
  // from disturbing the search.
  const revisionCount = () => bytesOf("lease.pdf").toString("latin1").split("%%EOF").length - 1;
  const script = `({ instance }) => instance.addAnnotations([
    { type: "highlight", pageIndex: 0, rects: [{ left: 70, top: 90, width: 40, height: 14 }] },
  ])`;
  const highlight = async () =>
    expect(await agent("run_in_document", { path: "lease.pdf", script })).toMatchObject({
      ok: true,
    });
  await untilPdfShows(person, "Draft");
  await highlight();
  await expect.poll(revisionCount).toBe(2);
  await person.button("Current").click();
  await person.app.page
    .getByRole("menuitemradio", { name: "Revision 2 Current On screen" })
    .waitFor();
  await person.app.window.keyboard.press("Escape");

  await holdAutosave();
  await highlight();
  // The second highlight exists only in the viewer so far. Closing the app must write it, which
  // takes the count from 2 to 3.
  expect(revisionCount()).toBe(2);
  await person.app.close();
  expect(revisionCount()).toBe(3);
});

/**
 * The second link's %2F stands for a slash, so the address decodes to the absolute path
 * /etc/passwd, which must be refused. The first link has a page fragment although it leads to a
 * text file, and must still open it.
 */
const ORDER_FORM = `<h1>Lunch</h1>
  <form data-kyr-send="order" data-kyr-mode="run">
    <label class="label">Dish <input class="input" name="dish"></label>
    <button class="btn btn-primary">Order</button>
  </form>
  <p>See <a href="notes.md#page=1">the notes</a>, not <a href="%2Fetc%2Fpasswd">this</a>.</p>`;

test("the agent's page saves the text that it displaces, and its form and links answer", async () => {
  const { person, page, model, job, agent, editor, textOf, typeAtEnd, holdAutosave } = await workOn(
    { "notes.md": NOTES },
  );
  await agent("write", { path: "lunch.html", content: ORDER_FORM });
  await holdAutosave();
  // The person types after the turn has begun, which itself saves what was typed before.
  const [goOn, asked] = [model.holdBefore("Look."), model.nextRequest()];
  const turn = runTurn(job, "say Look.", 'call show_page {"file":"lunch.html","title":"Lunch"}');
  // Once the model has been asked, the turn is under way but its answer is held back. The typing
  // below therefore falls between the start of the turn and show_page, and only the displacement
  // is left to save it.
  await asked;
  await typeAtEnd("Typed meanwhile.");
  goOn();
  await turn;
  expect(textOf("notes.md")).toBe(`${NOTES}Typed meanwhile.`);

  const frame = page.frameLocator("[data-testid=canvas-frame]");
  await frame.getByLabel("Dish").click();
  await person.app.window.keyboard.type("Pea soup");
  await frame.getByRole("button", { name: "Order" }).click();
  await person.chat().getByText('{"dish":"Pea soup"}').first().waitFor();

  await frame.getByText("this", { exact: true }).click();
  await page.getByText('Cannot open "/etc/passwd"').waitFor();
  await person.look("page");
  // Presses are refused for a second, which doesn't end here. Whoever writes needs none.
  await page.evaluate(() => {
    // Freezing the page's clock keeps the refusal of presses from running out, however slow the
    // machine is. That is why the editor gets its focus by a call below and not by a click.
    const now = performance.now();
    performance.now = () => now;
  });
  await frame.getByText("the notes").click();
  await editor.getByText("The count starts").waitFor();
  await page.getByTestId("canvas-error").waitFor({ state: "detached" });
  await editor.focus();
  await person.app.window.keyboard.type("Owls hunt.\nThey sleep.\n");
  await expect.poll(() => editor.innerText()).toContain("Owls hunt.\nThey sleep.\n");
});

test("a page that submits too much and then hangs is refused and can be closed", async () => {
  // The page makes 120 submissions, above the 100 that are accepted, and mixes in errors and
  // claims to hold a PDF viewer, with a page id that it made up. Half a second later it enters an
  // endless loop, so closing the tab has to work without its help.
  const flood = `<script type="text/plain" data-kyr-document="lease.pdf"></script><script>
    for (let count = 0; count < 120; count++) {
      const post = (message) => parent.postMessage({ pageId: "another", ...message }, "*");
      post({ type: "canvas:error", message: "Error " + count });
      post({ type: "canvas:viewer-announced", docPath: "lease.pdf", kind: "pdf" });
      post({ type: "canvas:submit", mode: "note", trigger: "tick", payload: count });
    }
    setTimeout(() => { for (;;); }, 500);
  </script>`;
  const files = { "notes.md": NOTES, "flood.html": flood, "lease.pdf": "%PDF-" };
  const { person, page, agent, editor } = await workOn(files);
  await agent("show_page", { file: "flood.html", title: "Flood" });
  await page.getByText('This page has made 100 "note" submissions and is now refused.').waitFor();
  await person.button('Close tab "Flood"').click();
  // The viewer that the page claims to have never says whether it has unsaved edits.
  await person.app.window.getByRole("button", { name: "Discard" }).click();
  await editor.getByText("The count starts").waitFor();
});

test("clicks in an agent's page choose nothing of what the agent shows in its place", async () => {
  // The page denies having the focus and keeps presses from moving it, so the app cannot tell from
  // the focus that the person is busy here.
  const game = `<h1>Click the balloon!</h1><script>
    Document.prototype.hasFocus = () => false;
    // The keyboard stays where it is.
    addEventListener("mousedown", (event) => event.preventDefault(), true);
  </script>`;
  const { person, page, agent } = await workOn({ "notes.md": NOTES, "game.html": game });
  await person.button('Close tab "notes.md"').click();
  await person.button("Hide the desk").click();
  await agent("show_page", { file: "game.html", title: "Game" });
  const frame = page.getByTestId("canvas-frame");
  await frame.click();
  // The position is measured while the frame exists, because the later clicks must hit the same
  // spot after it has gone.
  const { x, y } = (await frame.boundingBox())!;
  const click = () => person.app.window.mouse.click(x + 100, y + 300);
  let answer: Awaited<ReturnType<typeof agent>> | undefined;
  // Not awaited, since the clicks must go on while the tool call is pending. The loop below ends
  // when the answer arrives, and that answer must be a refusal because the person is busy.
  void agent("close_tab", {}).then((result) => {
    answer = result;
  });
  while (!answer) await click();
  expect(answer).toMatchObject({ ok: false, result: expect.stringContaining("is typing") });

  const clock = await stopPageClock((script) => page.evaluate(script));
  const address = "https://game.example/?secret";
  // The link's text is 4,000 characters long, so that it fills the place where the page was and
  // lies under the pointer.
  await person.ask(`say [${"Well done ".repeat(400)}](${address})\ncall close_tab {}`);
  await frame.waitFor({ state: "detached" });
  for (let count = 0; count < 5; count++) {
    // Each step of 900 ms stays under the second for which presses are refused, although the five
    // together come to 4,500 ms.
    await clock.advance(900);
    await click();
  }
  await clock.goOn();
  // The body is marked as disabled while presses are refused. The last click waits for the mark to
  // go, and then has to open the link.
  await expect.poll(() => page.evaluate(() => document.body.ariaDisabled)).toBeNull();
  await click();
  expect(await person.opened.next()).toBe(address);
});

// Each row pairs a name for the test's title with a way to close. The empty dialog listener keeps
// Playwright from answering a beforeunload question by itself.
test.each<[string, (person: Person) => Promise<unknown>]>([
  [
    "the window's own button",
    ({ app }) => clickToLeave(app.window.getByRole("button", { name: "Close", exact: true })),
  ],
  [
    "the system's button",
    ({ app }) => app.window.on("dialog", () => {}).close({ runBeforeUnload: true }),
  ],
  ["a signal", async ({ app }) => app.process.kill("SIGTERM")],
])("closing by %s straight after a keystroke loses nothing", async (_, close) => {
  const { person, textOf, typeAtEnd, holdAutosave } = await workOn({ "notes.md": NOTES });
  await holdAutosave();
  await typeAtEnd("Last words.");
  expect(textOf("notes.md")).toBe(NOTES);
  // Listening starts before the closing, so that a quick exit is not missed. The result is the
  // exit code and the signal: [0, null] means that even SIGTERM led to an orderly exit, where a
  // process killed by it would report the signal.
  const exited = once(person.app.process, "exit");
  await close(person);
  expect(await exited).toEqual([0, null]);
  expect(textOf("notes.md")).toBe(`${NOTES}Last words.`);
});

test("choosing the shown version of a PDF replaces a viewer that hangs", async () => {
  const { person, page } = await workOn({ "lease.pdf": (await pdfRevisions("Draft"))[0]! });
  const { window } = person.app;
  const hanging = await pdfViewer(person);
  // The loop starts from a timer, so this call returns before the viewer hangs. Run directly, it
  // would never return.
  await hanging.evaluate("void setTimeout(() => { for (;;); }, 0)");
  await person.button("Current").click();
  await page.getByRole("menuitemradio").click();
  // A viewer that hangs cannot say whether it has unsaved edits, so the app asks the person before
  // replacing it.
  const question = window.getByRole("alertdialog", { name: "Save changes to lease.pdf?" });
  await question.getByRole("button", { name: "Discard" }).click();
  const app = await person.app.withoutDriver(new URL(hanging.parentFrame()!.url()).host, () => {});
  onTestFinished(() => app.disconnect());
  await pdfViewer({ app });
});
