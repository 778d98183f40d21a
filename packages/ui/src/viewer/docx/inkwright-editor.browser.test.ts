/*
 * Mounts the Word editor in a real browser page and checks it through the returned handle, the
 * published context and the controls a person would use. The mocked SDK hands out the engine built
 * from its sources, so the mount code, the version counting and the load gate work with a real
 * editor. A test usually mounts some fixture bytes, waits for the document to load, and then
 * types, edits the model or takes in newer bytes. The system is shared by the tests, while
 * elements and editors are removed as each test finishes.
 */
import { createInkwrightSystem as createRealSystem } from "@kyr/inkwright-engine/page.ts";
import { edit, open, textsOf } from "@kyr/inkwright-engine/testing/documents.ts";
import { docxOf, inserted, paragraph } from "@kyr/inkwright-engine/testing/docx-fixture.ts";
import { choose } from "@kyr/inkwright-engine/testing/mounted-editor.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { type InkwrightMountOptions, mountInkwrightViaInkwright } from "./inkwright-editor.ts";
import { documentLoadGate } from "./inkwright-load-gate.ts";
import { createDocumentLocation, createInkwrightSystem } from "./inkwright-sdk.ts";

// No test page reaches the engine's host, so the engine comes from its sources.
vi.mock("./inkwright-sdk.ts", () => ({
  createInkwrightSystem: vi.fn(),
  createDocumentLocation: vi.fn(),
}));
vi.mocked(createInkwrightSystem).mockImplementation(createRealSystem);
// The place itself serves as the location, so the real editor receives plain pointers and ranges.
vi.mocked(createDocumentLocation).mockImplementation(async (_saved, place) => place);

/**
 * The engine's own editor type has members that the app's interface leaves out, such as getAuthor,
 * which a test below calls.
 */
type RealEditor = Awaited<ReturnType<Awaited<ReturnType<typeof createRealSystem>>["createEditor"]>>;

const PLAIN = docxOf(paragraph("Rent is due."));
/**
 * The insertion's id is what a later test accepts. As it is the only tracked change, accepting it
 * leaves none.
 */
const TRACKED = docxOf(paragraph(inserted("No pets.", { id: 1, author: "Ann" })));
/**
 * Has no tracked change at all, only the setting that asks for them, so it covers the other half
 * of the review check.
 */
const TO_TRACK = docxOf(paragraph("Rent is due."), { settings: "<w:trackRevisions/>" });

function emptyElement(): HTMLElement {
  const element = document.body.appendChild(document.createElement("div"));
  // The editor's host takes 100% of its parent's width and height, so the parent needs a size of
  // its own.
  element.style.cssText = "width:1000px;height:600px";
  onTestFinished(() => element.remove());
  return element;
}

/**
 * Options override the defaults. A test that passes its own publishContext can't use this helper,
 * because the editor is read from the mock created here.
 */
async function mount(bytes: Uint8Array, options: Partial<InkwrightMountOptions> = {}) {
  const element = emptyElement();
  const publishContext = vi.fn();
  const all = { docPath: "old/a.DOCX", publishContext, ...options };
  const handle = await mountInkwrightViaInkwright(element, bytes, all);
  // A test may destroy the editor earlier itself: disposing of the stack a second time does
  // nothing.
  onTestFinished(handle.destroy);
  const editor: RealEditor = publishContext.mock.lastCall![0].editor;
  // Listens only from the moment it is called. Right after the mount that is early enough for the
  // first load; for a later one, call it before the step that causes the load.
  const nextLoad = () => new Promise<void>((resolve) => editor.on("document.load", resolve));
  return { element, handle, editor, publishContext, nextLoad };
}

const modeControl = (name: string) => page.getByRole("button", { name: `Mode: ${name}` });

// The page has one system, so this test has to come before any that creates it.
test("an engine that could not be loaded is asked for again, and then kept", async () => {
  // Only the first call fails. The failure clears the kept promise, so the second mount calls
  // again and the third reuses that result: three mounts, two calls.
  vi.mocked(createInkwrightSystem).mockRejectedValueOnce(new Error("unreachable"));
  await expect(mount(PLAIN)).rejects.toThrow("unreachable");
  await mount(PLAIN);
  await mount(PLAIN);
  expect(createInkwrightSystem).toHaveBeenCalledTimes(2);
});

test.each([
  ["Editing", PLAIN, {}],
  ["Reviewing", TRACKED, { tool: "editing with tracked changes on" }],
  ["Reviewing", TO_TRACK, { tool: "editing with tracked changes on" }],
])(
  "a document opens for %s, and so does its preview once it is editable",
  async (name, bytes, attention) => {
    const opened = await mount(bytes);
    await expect.element(modeControl(name)).toBeEnabled();
    // Without this, two editors would be on the page and the mode button could be found twice.
    opened.handle.destroy();

    const { handle } = await mount(bytes, { mode: "view" });
    await expect.element(modeControl("Viewing")).toBeDisabled();
    // Without an argument the document decides the mode anew, so the "view" of the mount has no
    // lasting effect.
    await handle.makeEditable!();
    await expect.element(modeControl(name)).toBeEnabled();
    expect(await handle.sampleAttention!()).toEqual(attention);
    // An explicit "review" wins over what the document suggests, which matters for the plain one.
    await handle.makeEditable!("review");
    await expect.element(modeControl("Reviewing")).toBeEnabled();
  },
);

test("the choice to track changes is reported, and again when the last one is decided", async () => {
  const { handle, editor, nextLoad } = await mount(TRACKED);
  await nextLoad();
  const reports: boolean[] = [];
  const unsubscribe = handle.onReviewed!((isReviewed) => reports.push(isReviewed));
  // Accepting changes the content but not the mode, so the listener gets the first true while the
  // editor is still in review.
  await edit(editor.currentDocument(), (draft) => draft.revisions().accept({ ids: ["1"] }));
  // Edit Mode reports false and Review Mode true. View Mode reports nothing, since it says nothing
  // about tracking.
  for (const mode of ["Edit Mode", "Review Mode", "View Mode"]) await choose("Mode", mode);
  unsubscribe();
  await choose("Mode", "Edit Mode");
  expect(reports).toEqual([true, false, true]);
});

test("another format is locked in view mode, and offers nothing to save", async () => {
  // The format outranks the requested "edit".
  const { handle } = await mount(PLAIN, { docPath: "a.dotx", mode: "edit" });
  await expect.element(modeControl("Viewing")).toBeDisabled();
  expect([handle.live, handle.makeEditable]).toEqual([undefined, undefined]);
});

test("a newer file replaces the open one and keeps the caret, unless there are edits", async () => {
  const { handle, nextLoad } = await mount(docxOf(paragraph("One.") + paragraph("Two.")));
  await nextLoad();
  const text = page.getByRole("textbox", { name: "Document" });
  await text.click();
  await userEvent.keyboard("{Control>}{End}{/Control}");
  const newer = docxOf(paragraph("New.") + paragraph("One.") + paragraph("Two."));
  // The array is evaluated in order, so isDirty is asked after the newer file has been taken in.
  expect([await handle.applyDiskBytes!(newer), handle.live!.isDirty()]).toEqual([true, false]);
  // The caret stood after "Two." before a paragraph was added above it. The typed text must land
  // there still, not at the old distance from the start.
  await userEvent.keyboard(" Mine.");
  await expect.element(text).toHaveTextContent("New.One.Two. Mine.");
  // Now the typed words are unsaved, so the same bytes are refused and the text stays.
  expect([handle.live!.isDirty(), await handle.applyDiskBytes!(newer)]).toEqual([true, false]);
  await expect.element(text).toHaveTextContent("New.One.Two. Mine.");
});

test("what others have written stays when the person undoes their own edits, which is then saved", async () => {
  const { handle, nextLoad } = await mount(docxOf(paragraph("One.")), { author: "Pat" });
  await nextLoad();
  const { readBytes, markSaved, isDirty } = handle.live!;
  const onEdited = vi.fn();
  await page.getByRole("textbox", { name: "Document" }).click();
  await userEvent.keyboard("{Control>}{End}{/Control} Mine.");
  const mine = await readBytes();
  markSaved(mine.version);
  const theirs = await open(mine.bytes);
  // With an author named, the old word stays beside the new one, hence "OneTwo" below. The same
  // call without an author, in a later test, leaves only the new word.
  await edit(theirs, (draft) => draft.replaceText("One", "Two"), "Ann");
  const file = await theirs.export({ format: "docx" });
  // Created before the file is taken in, so that the load can't pass unheard.
  const isDrawn = nextLoad();
  await handle.applyDiskBytes!(file);
  await isDrawn;
  handle.onEdited!(onEdited);
  expect([isDirty(), (await readBytes()).bytes]).toEqual([false, file]);
  const texts: string[][] = [];
  // The first undo removes " Mine." and the second finds nothing more of Pat's, so Ann's change
  // stays and the document remains saved. The two redos mirror this.
  for (const key of ["z", "z", "y", "y"]) {
    await userEvent.keyboard(`{Control>}${key}{/Control}`);
    const { bytes, version } = await readBytes();
    texts.push([...(await textsOf(await open(bytes))), String(isDirty())]);
    // Saving after each key makes the next isDirty tell about that key alone. It also leaves the
    // document saved for the newer file below, which would otherwise be refused.
    markSaved(version);
  }
  expect(texts.map((each) => each.join(" "))).toEqual([
    "OneTwo. true",
    "OneTwo. false",
    "OneTwo. Mine. true",
    "OneTwo. Mine. false",
  ]);
  expect(onEdited).toHaveBeenCalledTimes(2);
  // The start time marks this version as the agent's work, so a single undo takes it back. Ann's
  // version came without one and could not be undone.
  await handle.applyDiskBytes!(docxOf(paragraph("Three. Mine.")), Date.now());
  await userEvent.keyboard("{Control>}z{/Control}");
  expect(await textsOf(await open((await readBytes()).bytes))).toEqual(["OneTwo. Mine."]);
});

// The third case holds the person's choice of "edit" against a document with tracked changes: the
// open one had them already, so the review doesn't start anew.
test.each<[string, Uint8Array, string?]>([
  ["review", PLAIN, "Review Mode"],
  ["view", TRACKED, "View Mode"],
  ["edit", TRACKED, "Edit Mode"],
  ["edit", PLAIN],
])("the mode %s goes on when a newer file is taken in", async (mode, bytes, chosen) => {
  const { handle, editor, nextLoad } = await mount(bytes);
  await nextLoad();
  if (chosen) await choose("Mode", chosen);
  expect([await handle.applyDiskBytes!(bytes), editor.getEditorMode()]).toEqual([true, mode]);
});

test("the first tracked changes that come with a newer file start the review", async () => {
  const { handle, nextLoad } = await mount(PLAIN);
  await nextLoad();
  await handle.applyDiskBytes!(TRACKED);
  await expect.element(modeControl("Reviewing")).toBeEnabled();
  expect(await handle.sampleAttention!()).toEqual({ tool: "editing with tracked changes on" });
});

test("edits and a replaced document count as changes; the first load does not", async () => {
  const { handle, editor, publishContext, nextLoad } = await mount(PLAIN, { author: "Pat" });
  const [live, onEdited] = [handle.live!, vi.fn()];
  // Registered before the load, so that a report of the first load would be noticed.
  handle.onEdited!(onEdited);
  await nextLoad();
  expect([editor.getAuthor(), live.isDirty(), onEdited.mock.calls]).toEqual(["Pat", false, []]);
  const first = await live.readBytes();
  expect(first).toEqual({ bytes: PLAIN, version: 0 });
  // The same object, so an unchanged document is not exported again.
  expect((await live.readBytes()).bytes).toBe(first.bytes);

  await edit(editor.currentDocument(), (draft) => draft.replaceText("due", "owed"));
  const edited = await live.readBytes();
  expect([live.isDirty(), onEdited.mock.calls.length]).toEqual([true, 1]);
  expect(await textsOf(await open(edited.bytes))).toEqual(["Rent is owed."]);
  live.markSaved(edited.version);
  expect(live.isDirty()).toBe(false);

  const other = await open(TRACKED);
  // Bypasses takeIn, which would count the new document as no edit. The edit above was version 1,
  // and the swap becomes version 2 as soon as isDirty looks, before the load event.
  editor.setCurrentDocument(other);
  expect([live.isDirty(), await live.readBytes()]).toEqual([true, { bytes: TRACKED, version: 2 }]);
  // The context was published once, but its document is a getter and follows the swap.
  expect(publishContext.mock.lastCall![0].document).toBe(other);
  await nextLoad();
  expect(onEdited).toHaveBeenCalledTimes(2);
});

// Edits and comment copies draw on one counter. Here "Why" gets 1, "Why not" 2, the edit 3, and
// the unchanged comment 4, because its copy must also contain the edit.
test("a copy with a half-written comment is newer than any save, until the comment has gone", async () => {
  const { handle, editor, nextLoad } = await mount(PLAIN);
  await nextLoad();
  const { readComments, readBytes, markSaved, isDirty } = handle.live!;
  const onEdited = vi.fn();
  handle.onEdited!(onEdited);
  expect(await readComments!()).toBeNull();
  await page.getByRole("textbox", { name: "Document" }).click();
  await choose("Insert", "Add Comment");
  await userEvent.keyboard("Why");
  const first = (await readComments!())!.version;
  // A copy doesn't count as an edit, and asking since version 1 for unchanged comments gives null.
  expect([isDirty(), await readComments!(first)]).toEqual([false, null]);
  await userEvent.keyboard(" not");
  const second = (await readComments!(first))!.version;
  await edit(editor.currentDocument(), (draft) => draft.replaceText("Rent", "Fee"));
  const saved = (await readBytes()).version;
  markSaved(saved);
  expect(saved).toBeGreaterThan(second);
  const third = (await readComments!(second))!.version;
  expect(third).toBeGreaterThan(saved);

  onEdited.mockClear();
  await userEvent.keyboard("{Escape}");
  // This isDirty call is what notices that the comment has gone: it raises the count to 5 and
  // calls the listener, so the calls are counted after it. A file saved as copy 4 still holds the
  // comment and is therefore out of date.
  expect([isDirty(third), onEdited.mock.calls.length]).toEqual([true, 1]);
  markSaved((await readBytes()).version);
  expect([isDirty(), await readComments!()]).toEqual([false, null]);
});

test("the app's theme stops at the host, which goes with the editor", async () => {
  const { element, handle, publishContext } = await mount(PLAIN);
  element.style.cssText += "--background:black;color:red;color-scheme:dark";
  const style = getComputedStyle(element.querySelector("[data-kyr-inkwright-host]")!);
  // A custom property set to "initial" reads as empty. The initial colour follows the colour
  // scheme, so black also shows that the host's light scheme holds.
  expect([style.getPropertyValue("--background"), style.color]).toEqual(["", "rgb(0, 0, 0)"]);
  handle.destroy();
  expect([element.innerHTML, publishContext.mock.lastCall]).toEqual(["", [null]]);
});

test("a mount that fails leaves neither an editor nor its host", async () => {
  const element = emptyElement();
  const docPath = "old/a.docx";
  // The cut-off bytes fail at import, before a host exists.
  await expect(
    mountInkwrightViaInkwright(element, PLAIN.slice(0, 99), { docPath }),
  ).rejects.toThrow(`"a.docx" can't be opened`);
  const publishContext = vi.fn().mockThrow(new Error("refused"));
  await expect(
    mountInkwrightViaInkwright(element, PLAIN, { docPath, publishContext }),
  ).rejects.toThrow("refused");
  // The call that sends null is registered only after publishing succeeds, so the last call still
  // holds the context of the failed mount.
  const { editor } = publishContext.mock.lastCall![0];
  expect(await editor.navigateTo({ pointer: "" })).toEqual({ ok: false, reason: "destroyed" });
  expect(element.innerHTML).toBe("");
});

test("a wait for the first load gives up, and a later one still sees the load", async () => {
  const editor = { on: vi.fn(), off: vi.fn() };
  const { whenLoaded } = documentLoadGate(editor, "a.docx", 1);
  await expect(whenLoaded()).rejects.toThrow("the editor did not finish loading a.docx within 1ms");
  // The second argument of the last "on" call is the gate's own handler. Running out of time ends
  // only that wait, not the promise behind it.
  editor.on.mock.lastCall![1]();
  await expect(whenLoaded()).resolves.toBeUndefined();
});

test("a cited paragraph stays marked while others write in it and above it", async () => {
  const cited = "The fee is 145 euros.";
  const versionOf = (...texts: string[]) => docxOf(texts.map((text) => paragraph(text)));
  const { handle, nextLoad } = await mount(versionOf("Fees", cited, "It is due in May."));
  await nextLoad();
  const pointer = "/container/document/body/elements/1";
  await handle.showCitation({ pageIndex: 0, rects: [], pointer, blockText: cited });
  const text = page.getByRole("textbox", { name: "Document" }).element();
  // A highlight may be split over several elements, so their texts are joined.
  const marked = () =>
    [...text.querySelectorAll(".highlight")].map(({ textContent }) => textContent).join("");
  expect(marked()).toBe(cited);
  // The paragraph moves from index 1 to 2 and then 3, while the pointer's old index holds "Draft".
  // The added " Net." must stay outside the mark.
  for (const above of [["Draft"], ["Draft", "Terms"]]) {
    const newer = versionOf("Fees", ...above, `${cited} Net.`, "It is due in May.");
    await handle.applyDiskBytes!(newer);
    await expect.poll(marked).toBe(cited);
  }
});
