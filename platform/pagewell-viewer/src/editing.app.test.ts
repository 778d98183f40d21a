/*
 * Drives the viewer in a real browser with mouse, keyboard and scripts, and judges the outcome
 * mostly by the PDF that it exports. A test makes a lease with the fixtures, opens it with `view`,
 * acts, waits for the name of the edit with `expectEdit`, and then calls `save`, which compares
 * the export with the bytes saved before and hands back the new file to be read. That order
 * matters, because `save` demands exactly one new version while `expectUnedited` demands none. For
 * what other PDF readers would show, later tests load the saved bytes with pdf-lib and look at the
 * appearance streams.
 */
import {
  decodePDFRawStream,
  degrees,
  PDFBool,
  PDFDict,
  PDFDocument,
  PDFName,
  PDFNumber,
  type PDFRawStream,
  PDFStream,
  PDFString,
} from "@cantoo/pdf-lib";
import { accessibilityViolations } from "@kyr/test-kit/accessibility-violations.ts";
import { withIdeographFont } from "@kyr/test-kit/ideograph-font.ts";
import { stopPageClock } from "@kyr/test-kit/stop-timers.ts";
import type { Locator, Page } from "playwright-core";
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from "vitest";
import {
  addAnnotation,
  addForm,
  addStickyNote,
  addTotal,
  alteredLease,
  certifiedLease,
  encryptedLease,
  inlineFirstPage,
  leasePdf,
  unopened,
  versionsAdded,
  withDamagedRevision,
} from "./testing/fixtures.ts";
import {
  dragAcross,
  driveViewer,
  loadViewer,
  startViewerBrowser,
  type ViewerBrowser,
} from "./testing/viewer-browser.ts";

/**
 * One browser serves the tests of this file, and each test opens a page of its own in it. The
 * tests about fonts declare another variable of this name, which hides this one inside their
 * block.
 */
let browser: ViewerBrowser;
beforeAll(async () => {
  browser = await startViewerBrowser();
});
afterAll(() => browser.close());

/** Opens the bytes in a viewer. `save` expects one more version and returns what the file holds. */
async function view(bytes: Uint8Array, { newPage } = browser) {
  // The default for `newPage` is read from `browser` when `view` is called, so it works only once
  // `beforeAll` has run. Tests that have a browser of their own pass it as the second argument.
  const page = await newPage(bytes);
  const errors: Error[] = [];
  // Listens before the viewer loads, so that errors thrown while it starts count too. They are
  // compared after the page has closed, which makes a test fail for an uncaught error even if all
  // its own expectations held.
  page.on("pageerror", (error) => errors.push(error));
  onTestFinished(async () => {
    await page.close();
    expect(errors).toEqual([]);
  });
  await loadViewer(page);
  const viewer = driveViewer(page);
  const firstPage = viewer.pdfPage(1);
  await firstPage.locator(".annotationEditorLayer").waitFor({ state: "attached" });
  // The bytes that the next export is compared with. They start as the opened file and move on
  // with each `save`, so a version counts once. A test that calls `viewer.export()` directly
  // leaves them as they are.
  let saved = bytes;
  return {
    ...viewer,
    deposit: firstPage.getByText("The deposit is paid back"),
    // Returns once the first page's editor layer carries the class of the tool, not merely once
    // the button is clicked. Tests that must act before that moment click the button themselves.
    async pickTool(name: string, layerClass: string) {
      // Beside selected text, buttons of the same name follow.
      await viewer.button(name).first().click();
      await firstPage.locator(`.annotationEditorLayer.${layerClass}`).waitFor();
    },
    /** Searches for words, and closes the search at their first match. */
    async searchFor(words: string) {
      // The wait for the selected match comes before Escape: closing the search earlier could
      // leave nothing found, and the tests rely on the match becoming the selection.
      await page.keyboard.press("Control+f");
      await page.keyboard.type(words);
      await viewer.frame.locator(".highlight.selected", { hasText: words }).waitFor();
      await page.keyboard.press("Escape");
    },
    // Polls, because the event may come some time after the action. Each poll takes the events
    // gathered so far, so other names that came along are used up as well.
    expectEdit: (name: string) => expect.poll(viewer.takeEdits).toContain(name),
    async save() {
      const exported = await viewer.export();
      // Fails for no version as well as for two. Several edits since the last save must therefore
      // end up together in one, and a save without any edit has to be checked with
      // `expectUnedited` instead.
      expect(versionsAdded(saved, exported)).toBe(1);
      saved = exported;
      return unopened(exported);
    },
    async expectUnedited() {
      // Checks both sides: the export adds nothing to the bytes of the last save, and no event is
      // waiting. Events of earlier edits must have been taken before, or the second check fails on
      // them.
      expect(versionsAdded(saved, await viewer.export())).toBe(0);
      expect(await viewer.takeEdits()).toEqual([]);
    },
  };
}

test("a highlight that is still being made is an edit once the input is finished", async () => {
  const viewer = await view(await leasePdf());
  await dragAcross(viewer.page, viewer.deposit);
  await viewer.frame.locator(".textLayer .highlightButton").waitFor();
  // The click and `finishInput` run in one call inside the page, so no round trip to the test
  // gives the viewer extra time between them. The list of edits is copied right after the promise
  // resolves, which shows that the event had been sent by then.
  const edits = await viewer.run(async ({ instance, edits }) => {
    const button = ".textLayer .highlightButton";
    instance.contentDocument.querySelector<HTMLElement>(button)!.click();
    await instance.finishInput();
    return [...edits];
  });
  expect(edits).toEqual(["annotations.create"]);
  await viewer.button("Done").click();
  // With nothing left to finish, the second call must neither hang nor add an edit: the save that
  // follows still expects a single version.
  await viewer.run(({ instance }) => instance.finishInput());
  await viewer.save();
});

test("words that are selected already can be highlighted by a quick drag", async () => {
  const viewer = await view(await leasePdf());
  await dragAcross(viewer.page, viewer.deposit);
  await viewer.frame.locator(".textLayer .highlightButton").waitFor();
  await viewer.pickTool("Highlight", "highlightEditing");
  // The mouse has moved on before the page hears of the press.
  await viewer.deposit.evaluate((line) => {
    const { x, y, width, height } = line.getBoundingClientRect();
    const send = (type: string, along: number) => {
      const [clientX, clientY] = [x + along, y + height / 2];
      // The id is always that of the mouse.
      const init = { bubbles: true, clientX, clientY, pointerId: 1 };
      // Pointer and mouse events are different classes, and the page gets both kinds for one
      // press, as from a real mouse.
      const Input = type.startsWith("pointer") ? PointerEvent : MouseEvent;
      line.dispatchEvent(new Input(type, init));
    };
    // All four events are sent in one task. The viewer gets no chance to run a timer or draw
    // between press and release, which Playwright's own mouse, with a round trip for each step,
    // can't guarantee.
    send("pointerdown", 1);
    send("mousedown", 1);
    send("mousemove", width - 1);
    send("pointerup", width - 1);
  });
  await viewer.expectEdit("annotations.create");
});

test("a highlight is made, recoloured, commented on and undone, one version for each save", async () => {
  const viewer = await view(await leasePdf());
  const { page, frame } = viewer;
  await dragAcross(page, viewer.deposit);
  await frame.locator(".textLayer .highlightButton").click();
  await viewer.expectEdit("annotations.create");
  // This first save fixes the highlight's id, with which the later saves are compared.
  const first = await viewer.save();
  const [made] = await first.listAnnotations();
  const [words] = await first.findText("The deposit is paid back in full.", 0);
  expect(made).toMatchObject({ type: "highlight", pageIndex: 0, color: "#ffff98" });
  // The highlight's box needn't equal the box that the text search reports, so their tops may
  // differ by less than 4 units. A highlight on a neighbouring line would be further off.
  expect(Math.abs(made!.rects[0]!.top - words!.rects[0]!.top)).toBeLessThan(4);

  await viewer.button("Blue").last().click();
  await viewer.expectEdit("annotations.update");
  await viewer.button("Add comment").click();
  // The superfluous "x" is there to be removed later. While the comment is being typed, the
  // script's change is refused, and the Backspace after it proves that the caret is still in the
  // text box: "Whenx" becomes "When".
  await frame.getByRole("textbox", { name: "Comment" }).pressSequentially("Whenx");
  const interruption = viewer.run(({ instance }) => instance.removeAnnotations(["1R"]));
  await expect(interruption).rejects.toThrow("The person is typing");
  await page.keyboard.press("Backspace");
  await viewer.button("Save").click();
  await viewer.expectEdit("annotations.update");
  // Colour and comment were two edits but make one version. The same id shows that the annotation
  // was updated in place and not replaced by a new one.
  expect(await (await viewer.save()).listAnnotations()).toMatchObject([
    { id: made!.id, color: "#80ebff", comment: "When" },
  ]);
  // Saving the comment and the file leaves the highlight selected, and scripts see the new comment
  // on it.
  expect(await viewer.run(({ instance }) => instance.getSelectedAnnotations()?.toArray())).toEqual([
    { pageIndex: 0, text: { value: "When" } },
  ]);

  // Once the tool is put away, the comment is reached by the button in the page's annotation
  // layer, which is another way into the same editing as before.
  await viewer.button("Done").click();
  await frame.locator(".annotationLayer .annotationCommentButton").click();
  await viewer.button("Edit").click();
  await frame.getByRole("textbox", { name: "Comment" }).fill("How soon?");
  await viewer.button("Save").click();
  await viewer.expectEdit("annotations.update");
  expect(await (await viewer.save()).listAnnotations()).toMatchObject([{ comment: "How soon?" }]);

  // The undo steps reach back past three saves and past the moment when the tool was put away. The
  // last of them takes the highlight itself away, which is reported as a deletion and leaves no
  // annotation in the next save.
  await page.keyboard.press("Control+z");
  await viewer.expectEdit("annotations.update");
  await viewer.button("Undo").click();
  await viewer.button("Undo").click();
  await viewer.expectEdit("annotations.delete");
  expect(await (await viewer.save()).listAnnotations()).toEqual([]);
});

test("what was searched for can be highlighted by keyboard", async () => {
  const viewer = await view(await leasePdf());
  const { page, frame } = viewer;
  // The click puts the focus into the text of the page, so the search has a place to start from
  // and the Tab presses afterwards have one to go on from.
  await viewer.deposit.click();
  await viewer.searchFor("deposit is");
  await frame.locator(".textLayer .highlightButton").waitFor();
  // Screen readers go on reading where the focus is.
  expect(await viewer.deposit.evaluate((line) => line.matches(":focus"))).toBe(true);
  expect(await frame.locator("body").evaluate(() => String(getSelection()))).toBe("deposit is");
  // The button for a comment comes first.
  for (const key of ["Tab", "Tab", "Enter"]) await page.keyboard.press(key);
  await viewer.expectEdit("annotations.create");
  const [made] = await (await viewer.save()).listAnnotations();
  expect(made).toMatchObject({ type: "highlight", pageIndex: 0 });

  // With the highlighter in hand, a search changes nothing. What it has found can be highlighted in its turn.
  await viewer.searchFor("ninety");
  // The mark of the found words has to go before the checks, since the selection takes its place.
  // No edit may come of it, although selecting words with the mouse while the highlighter is in
  // use does make one.
  await frame.locator(".highlight.selected").waitFor({ state: "detached" });
  await viewer.expectUnedited();
  await frame.locator(".textLayer .highlightButton").waitFor();
  expect(await frame.locator("body").evaluate(() => String(getSelection()))).toBe("ninety");
  for (const key of ["Tab", "Tab", "Enter"]) await page.keyboard.press(key);
  await viewer.expectEdit("annotations.create");
  // Two, since the second highlight is added to the first one and doesn't replace it.
  expect(await (await viewer.save()).listAnnotations()).toHaveLength(2);
});

test("what was searched for with a tool in hand can be copied, also beside annotations", async () => {
  // QuadPoints names the corners in the order top left, top right, bottom left, bottom right, here
  // of a box 128 wide and 20 high. The annotation gives the page an annotation layer, beside which
  // the search has to work as well.
  const marked = await alteredLease((pdf) =>
    addAnnotation(pdf, {
      Subtype: "Highlight",
      Rect: [72, 700, 200, 720],
      QuadPoints: [72, 720, 200, 720, 72, 700, 200, 700],
      C: [1, 1, 0],
    }),
  );
  const viewer = await view(marked);
  const { frame } = viewer;
  await viewer.pickTool("Highlight", "highlightEditing");
  await viewer.searchFor("deposit is");
  // Polls, because the focus may move to the line only some time after the search has closed. The
  // selection is read after that, when it is settled.
  await expect.poll(() => viewer.deposit.evaluate((line) => line.matches(":focus"))).toBe(true);
  expect(await frame.locator("body").evaluate(() => String(getSelection()))).toBe("deposit is");
  await viewer.expectUnedited();
});

test("whoever looks for the place where they want to type on the page can type there", async () => {
  const viewer = await view(await leasePdf());
  const { page, frame } = viewer;
  await viewer.pickTool("Add text", "freetextEditing");
  await viewer.searchFor("deposit is");
  // The click must wait until the search has let go of its match. Otherwise the press could meet
  // the mark instead of the free page.
  await frame.locator(".highlight.selected").waitFor({ state: "detached" });
  const { x, y } = (await viewer.deposit.boundingBox())!;
  // 40 pixels to the right of the line's left edge and 60 below its top, which is a place near the
  // match but not on it. The words must become a text of their own there.
  await page.mouse.click(x + 40, y + 60);
  await page.keyboard.type("Anna Berg");
  await viewer.expectEdit("annotations.create");
  expect(await (await viewer.save()).listAnnotations()).toMatchObject([{ text: "Anna Berg" }]);
});

test("a passage that goes on over the page's end is highlighted on both pages", async () => {
  const viewer = await view(await leasePdf());
  const { mouse } = viewer.page;
  // At half size, and scrolled by 150 pixels, the line on the first page and the one on the second
  // are in the window together. The mouse needs that, because it can only press and release at
  // places that are in view.
  await viewer.frame.getByTitle("Zoom", { exact: true }).selectOption("0.5");
  await viewer.frame.locator(".Ormskel-Scroll").evaluate((scroller) => (scroller.scrollTop = 150));
  await viewer.pickTool("Highlight", "highlightEditing");
  const from = (await viewer.deposit.boundingBox())!;
  const to = (await viewer.pdfPage(2).getByText("Section 2").boundingBox())!;
  await mouse.move(from.x + 1, from.y + from.height / 2);
  await mouse.down();
  // The drag goes through nine intermediate moves, so the selection grows across the gap between
  // the pages as it would under a hand and doesn't jump.
  await mouse.move(to.x + to.width - 1, to.y + to.height / 2, { steps: 9 });
  await mouse.up();
  await viewer.expectEdit("annotations.create");
  // One drag becomes one annotation for each page. Each list of boxes must have exactly one entry,
  // less than 20 high: a highlight that had run on over further lines would have more boxes or a
  // taller one.
  const lineHeight = expect.toSatisfy((height) => height < 20);
  expect(await (await viewer.save()).listAnnotations()).toMatchObject([
    { type: "highlight", pageIndex: 0, rects: [{ height: lineHeight }] },
    { type: "highlight", pageIndex: 1, rects: [{ height: lineHeight }] },
  ]);
});

test("saves in the middle of typing have the text so far and leave the caret alone", async () => {
  // The lease gets a highlight first, so that the page already has an annotation while the texts
  // are typed and saved.
  const prepared = unopened(await leasePdf());
  const [match] = await prepared.findText("deposit is paid", 0);
  await prepared.addAnnotations([{ type: "highlight", ...match! }]);
  const viewer = await view(prepared.export());
  const { keyboard } = viewer.page;
  // Leaves out annotations that have no text, such as the highlight, and keeps the others in the
  // file's order. The text in progress is the last one.
  const savedTexts = async () =>
    (await (await viewer.save()).listAnnotations()).flatMap(({ text }) => text ?? []);
  await viewer.pickTool("Add text", "freetextEditing");
  for (const [x, y, words] of [
    [300, 300, ["The", "tenant", "pays"]],
    // Where the first one's bar appears.
    [370, 330, ["Paid", "in", "May"]],
  ] as const) {
    await viewer.pdfPage(1).click({ position: { x, y } });
    for (const [index, word] of words.entries()) {
      // Words after the first bring their space along. The saves for the first text thus hold
      // "The", then "The tenant", then "The tenant pays".
      await keyboard.type(index > 0 ? ` ${word}` : word);
      await keyboard.press("Control+s");
      expect((await savedTexts()).at(-1)).toBe(words.slice(0, index + 1).join(" "));
      expect(await viewer.takeEdits()).not.toEqual([]);
      // The save before has taken in everything, so a further export adds nothing. It also shows
      // that saving isn't itself reported as an edit.
      await viewer.expectUnedited();
    }
    // Puts the caret before the last word, for "May" by three steps to the left. An "x" is typed
    // there, a save follows, and Backspace must remove that very "x". Had the save moved the caret
    // to the end, the last letter would be gone instead and "xMay" would stay.
    for (const _ of words.at(-1)!) await keyboard.press("ArrowLeft");
    await keyboard.type("x");
    await savedTexts();
    await keyboard.press("Backspace");
  }
  expect(await savedTexts()).toEqual(["The tenant pays", "Paid in May"]);
  await viewer.takeEdits();
  // Zooming draws the texts again at another size, which must not count as a change to them.
  await viewer.button("Zoom in").click();
  await viewer.expectUnedited();
});

test("Tab goes on from the last field of a page to the first one of the next", async () => {
  const bytes = await alteredLease((pdf) => {
    // Names the fields by page: "total0" on the first, "total1" on the second and "total2" on the
    // third. They share one place, so only the page tells them apart.
    for (const [at, page] of pdf.getPages().entries()) {
      const field = pdf.getForm().createTextField(`total${at}`);
      field.addToPage(page, { x: 72, y: 540, width: 150, height: 14 });
    }
  });
  const viewer = await view(bytes);
  const { keyboard } = viewer.page;
  await viewer.frame.locator(".textWidgetAnnotation input").first().click();
  // The second page's field has to exist before Tab is pressed, or the focus would have nowhere to
  // go.
  await viewer.frame.locator(".textWidgetAnnotation input").nth(1).waitFor();
  await keyboard.type("1200");
  await keyboard.press("Tab");
  await keyboard.type("1300");
  const fields = await (await viewer.save()).listFields();
  // The third value stays empty, which shows that Tab went on by one field and not further.
  expect(fields.map(({ value }) => value)).toEqual(["1200", "1300", ""]);
});

test("each field of a form has the form's words for it as its name, or else its own name", async () => {
  const bytes = await alteredLease((pdf) => {
    addForm(pdf);
    const { dict } = pdf.getForm().getTextField("surname").acroField;
    // TU is the PDF entry for the name that a field shows to people. Only this field gets one, so
    // the others must fall back on their own names, and the radio buttons add their value to it:
    // "plan: monthly".
    dict.set(PDFName.of("TU"), PDFString.of("Tenant's surname"));
  });
  const { frame, page } = await view(bytes);
  for (const [role, name] of [
    ["textbox", "Tenant's surname"],
    ["checkbox", "agree"],
    ["radio", "plan: monthly"],
    ["radio", "plan: yearly"],
    ["combobox", "city"],
  ] as const)
    await frame.getByRole(role, { name, exact: true }).waitFor();
  // The first frame is the embedding page, the second one that of the viewer, whose contents are
  // checked here.
  expect(await accessibilityViolations(page.frames()[1]!)).toEqual([]);
});

test("the options of each tool can be used with a screen reader", async () => {
  const { page, pickTool } = await view(await leasePdf());
  for (const [tool, editing] of [
    ["Highlight", "highlightEditing"],
    ["Add text", "freetextEditing"],
    ["Draw", "inkEditing"],
  ] as const) {
    await pickTool(tool, editing);
    // The tool's name is passed along as a message, so that a failure in this loop says which of
    // the three it was about.
    expect(await accessibilityViolations(page.frames()[1]!), tool).toEqual([]);
  }
});

test("a text can be undone while it is being typed", async () => {
  const viewer = await view(await leasePdf());
  await viewer.pickTool("Add text", "freetextEditing");
  // Two texts at different heights. The second click ends the first text and begins the next,
  // which is still open when Undo is pressed. Undo takes all of "Late" away and leaves "Paid"
  // alone.
  for (const [y, text] of [
    [300, "Paid"],
    [500, "Late"],
  ] as const) {
    await viewer.pdfPage(1).click({ position: { x: 300, y } });
    await viewer.page.keyboard.type(text);
  }
  await viewer.button("Undo").click();
  expect(await (await viewer.save()).listAnnotations()).toMatchObject([{ text: "Paid" }]);
});

// In each row, `text` is typed first, `keys` end or delete it, and `left` is what must remain of
// it. The row without letters expects that an empty text vanishes.
test.each([
  { end: "finished", text: "Paid", keys: ["Escape"], left: ["Paid"] },
  { end: "left without a letter", text: "", keys: ["Escape"], left: [] },
  { end: "deleted", text: "Paid", keys: ["Escape", "Delete"], left: [] },
])(
  "a text that is begun when another has just been $end has all its letters, however busy the page is",
  async ({ text, keys, left }) => {
    const viewer = await view(await leasePdf());
    const { page, frame } = viewer;
    await viewer.pickTool("Add text", "freetextEditing");
    await viewer.pdfPage(1).click({ position: { x: 300, y: 500 } });
    await page.keyboard.type(text);
    // On a busy page, timers come late.
    const runTimers = await frame.locator("body").evaluateHandle(() => {
      // Timers of the frame are collected here and run only when the test says so, whatever delay
      // was asked for. This makes the late timers of a busy page repeatable.
      const held: (() => void)[] = [];
      window.setTimeout = ((run: () => void) => held.push(run)) as typeof setTimeout;
      return () => {
        // `splice` empties the list before the first callback runs. Timers that the callbacks set
        // in turn are therefore held until the next call and don't run in this one.
        for (const run of held.splice(0)) run();
      };
    });
    for (const key of keys) await page.keyboard.press(key);
    // pdf.js first moves a text that stays to its place in the reading order.
    if (left.length > 0) await runTimers.evaluate((run) => run());
    // The second text is begun while timers of the first are still waiting. They run between "La"
    // and "te", and if one of them took the focus or closed the open text, the last two letters
    // would be lost.
    await viewer.pdfPage(1).click({ position: { x: 300, y: 300 } });
    await page.keyboard.type("La");
    await runTimers.evaluate((run) => run());
    await page.keyboard.type("te");
    const texts = frame.locator(".freeTextEditor").allInnerTexts();
    // Sorted, because the order of the editors in the page depends on where the texts stand.
    // "Late" comes before "Paid" in the alphabet too.
    expect((await texts).toSorted()).toEqual(["Late", ...left]);
  },
);

test("a text stands where it was typed, also on a page with a unit of its own", async () => {
  // With a UserUnit of 3, one unit of the page is 3 points long, so a page of 595 by 842 units is
  // shown as one of 1785 by 2526 points.
  const bytes = await alteredLease((pdf) =>
    pdf.getPage(0).node.set(PDFName.of("UserUnit"), PDFNumber.of(3)),
  );
  const viewer = await view(bytes);
  await viewer.pickTool("Add text", "freetextEditing");
  const { width, height } = (await viewer.pdfPage(1).boundingBox())!;
  await viewer.pdfPage(1).click({ position: { x: width / 4, y: height / 2 } });
  await viewer.page.keyboard.type("Here");
  const [text] = await (await viewer.save()).listAnnotations();
  const { left, top } = text!.rects[0]!;
  // The click was at a quarter of the width and half of the height. That is about 446 of 1785 from
  // the left and 1263 of 2526 from the top, each with a tolerance of 0.05 of the whole. Without
  // the factor 3 for the unit, the position would be far off.
  expect(left / (3 * 595)).toBeCloseTo(0.25, 1);
  expect(top / (3 * 842)).toBeCloseTo(0.5, 1);
});

test("a save while a comment is being written has the text so far, which Cancel takes back", async () => {
  const viewer = await view(await leasePdf());
  const { page, frame } = viewer;
  await dragAcross(page, viewer.deposit);
  await frame.locator(".textLayer .highlightButton").click();
  await viewer.expectEdit("annotations.create");
  await viewer.save();

  const comment = frame.getByRole("textbox", { name: "Comment" });
  await viewer.button("Add comment").click();
  await comment.pressSequentially("When");
  await viewer.expectEdit("annotations.update");
  expect(await (await viewer.save()).listAnnotations()).toMatchObject([{ comment: "When" }]);
  await viewer.expectUnedited();
  // Typed without another click, so the caret must still be in the comment after two exports. The
  // result is "When exactly?" and not a new comment.
  await page.keyboard.type(" exactly?");
  await viewer.button("Save").click();
  await viewer.expectEdit("annotations.update");
  expect(await (await viewer.save()).listAnnotations()).toMatchObject([
    { comment: "When exactly?" },
  ]);

  await viewer.button("Done").click();
  await frame.locator(".annotationLayer .annotationCommentButton").click();
  await viewer.button("Edit").click();
  await comment.fill("Never mind");
  expect(await (await viewer.save()).listAnnotations()).toMatchObject([{ comment: "Never mind" }]);
  // Throws away the events of typing "Never mind". The update that is awaited below can then only
  // come from Cancel.
  await viewer.takeEdits();
  // The file already has "Never mind" from the save before. Cancel must thus do more than close
  // the box: it puts back "When exactly?", and that is an edit with a version of its own.
  await viewer.button("Cancel").click();
  await viewer.expectEdit("annotations.update");
  expect(await (await viewer.save()).listAnnotations()).toMatchObject([
    { comment: "When exactly?" },
  ]);
});

test("each stroke is an edit at once, also one that crosses another", async () => {
  const viewer = await view(await leasePdf());
  const { mouse } = viewer.page;
  await viewer.pickTool("Draw", "inkEditing");
  // The second stroke starts within the rectangle that the first one spans, from 300 to 400 across
  // and from 450 to 530 down. The press there has to draw, and must not pick up the stroke below
  // it.
  for (const [x, y] of [
    [300, 450],
    [340, 470],
  ] as const) {
    await mouse.move(x, y);
    await mouse.down();
    await mouse.move(x + 100, y + 80, { steps: 8 });
    await mouse.up();
    // Awaited inside the loop: each stroke has to be reported by itself before the next begins,
    // and not both when the tool is put away.
    await viewer.expectEdit("annotations.create");
  }
  expect(await (await viewer.save()).listAnnotations()).toMatchObject([
    { type: "ink" },
    { type: "ink" },
  ]);
  // Neither the new size nor putting the tool away may turn the finished strokes into further
  // edits.
  await viewer.button("Zoom out").click();
  await viewer.button("Done").click();
  await viewer.expectUnedited();
});

test("a file that is saved right after a stroke has it", async () => {
  const viewer = await view(await leasePdf());
  await viewer.pickTool("Draw", "inkEditing");
  const encoded = await viewer.run(async ({ instance }) => {
    const layer = instance.contentDocument.querySelector(".annotationEditorLayer")!;
    const { x, y } = layer.getBoundingClientRect();
    const send = (type: string, along: number, buttons: number) => {
      const place = { clientX: x + 150 + along, clientY: y + 300 + along };
      // The pen's events look like those of a mouse whose main button is down: `buttons` is 1
      // during the stroke and 0 at its end.
      const pointer = { pointerId: 1, pointerType: "mouse", isPrimary: true, buttons };
      layer.dispatchEvent(new PointerEvent(type, { ...place, ...pointer, bubbles: true }));
    };
    // Press, five moves and release go out in one task, along a diagonal from 0 to 40 pixels. The
    // export is called directly afterwards, before the viewer could have finished the stroke in a
    // later task, and must contain it nevertheless.
    send("pointerdown", 0, 1);
    for (const along of [8, 16, 24, 32, 40]) send("pointermove", along, 1);
    send("pointerup", 40, 0);
    // The bytes leave the page as base64 text and are decoded in the test. This export doesn't go
    // through `save`, so the number of versions isn't checked here.
    return new Uint8Array(await instance.exportPDF({ incremental: true })).toBase64();
  });
  const saved = unopened(Uint8Array.fromBase64(encoded));
  expect(await saved.listAnnotations()).toMatchObject([{ type: "ink" }]);
  await viewer.expectEdit("annotations.create");
});

test("a double click on a tool picks it up, as one click does", async () => {
  const viewer = await view(await leasePdf());
  // The second click of the pair must not put the tool down again. Both the layer's class and the
  // button's pressed state are checked, since they could differ.
  await viewer.button("Draw").dblclick();
  await viewer.pdfPage(1).locator(".annotationEditorLayer.inkEditing").waitFor();
  expect(await viewer.button("Draw").getAttribute("aria-pressed")).toBe("true");
});

test("a stroke that leaves the page is followed by the next one", async () => {
  const viewer = await view(await leasePdf());
  const { mouse } = viewer.page;
  await viewer.pickTool("Draw", "inkEditing");
  const { x, width } = (await viewer.pdfPage(1).boundingBox())!;
  // The first stroke ends 8 pixels to the right of the page, the second one 40 pixels inside it.
  // If the viewer missed a release outside the page, it would still think the first stroke was
  // going on, and the second would not be reported.
  for (const end of [x + width + 8, x + width - 40]) {
    await mouse.move(x + width - 100, 450);
    await mouse.down();
    await mouse.move(end, 480, { steps: 8 });
    await mouse.up();
    await viewer.expectEdit("annotations.create");
  }
});

test("words are selected with the mouse, also after a press that ended beside the page", async () => {
  const viewer = await view(await leasePdf());
  const { keyboard, mouse } = viewer.page;
  // Takes places in the browser's window. The five steps make the browser see a movement, as a
  // jump from press to release might select nothing.
  const drag = async (from: [x: number, y: number], to: [x: number, y: number]) => {
    await mouse.move(...from);
    await mouse.down();
    await mouse.move(...to, { steps: 5 });
    await mouse.up();
  };
  await viewer.pickTool("Add text", "freetextEditing");
  await viewer.pdfPage(1).click({ position: { x: 300, y: 300 } });
  await keyboard.type("Rent 900");
  await keyboard.press("Escape");
  const page = (await viewer.pdfPage(1).boundingBox())!;
  // A press that begins 60 pixels inside the page's right edge and is released 8 pixels outside.
  // What it leaves behind in the viewer must not disturb the selection below.
  await drag([page.x + page.width - 60, 500], [page.x + page.width + 8, 500]);
  const text = viewer.frame.locator(".freeTextEditor");
  await text.dblclick();
  const { x, y, width, height } = (await text.boundingBox())!;
  // Drags from the end of the text to a place 30 pixels left of it, which selects "Rent 900" as a
  // whole. Typing then replaces it, so the file has "850". If the drag had moved the text or
  // selected part of it, other letters would be left.
  await drag([x + width - 8, y + height / 2], [x - 30, y + height / 2]);
  await keyboard.type("850");
  expect(await (await viewer.save()).listAnnotations()).toMatchObject([{ text: "850" }]);
});

test("the saved deletion of an annotation that came with the file can be undone", async () => {
  const prepared = unopened(await leasePdf());
  const [match] = await prepared.findText("deposit is paid", 0);
  await prepared.addAnnotations([{ type: "highlight", ...match!, comment: "Why?", author: "Ben" }]);
  // Kept as the measure for the end of the test, with the id, comment and author that the file
  // came with.
  const original = await prepared.listAnnotations();
  const viewer = await view(prepared.export());
  await viewer.frame.locator(".annotationCommentButton").hover();
  await viewer.frame.getByRole("dialog").getByText("Ben").waitFor();
  await viewer.pickTool("Highlight", "highlightEditing");
  // Selecting a highlight of the file makes it editable but changes nothing yet, so no edit may be
  // reported.
  await viewer.frame.locator(".highlightEditor .internal").click();
  await viewer.expectUnedited();

  await viewer.page.keyboard.press("Delete");
  await viewer.expectEdit("annotations.delete");
  expect(await (await viewer.save()).listAnnotations()).toEqual([]);
  // The deletion is already in the file, so taking it back is reported as a creation and needs a
  // version of its own. The comparison with `toEqual` wants the annotation back with everything it
  // had.
  await viewer.button("Undo").click();
  await viewer.expectEdit("annotations.create");
  expect(await (await viewer.save()).listAnnotations()).toEqual(original);
});

test("a comment's popup holds its date beside any author", async () => {
  const prepared = unopened(await leasePdf());
  const [match] = await prepared.findText("deposit is paid", 0);
  // A long author's name with hardly a place to break it is the hard case for the width of the
  // popup.
  const author = "AI - anna@example.com";
  await prepared.addAnnotations([{ type: "highlight", ...match!, comment: "Why?", author }]);
  const viewer = await view(prepared.export());
  await viewer.frame.locator(".annotationCommentButton").hover();
  const popup = viewer.frame.getByRole("dialog");
  await popup.getByText(author).waitFor();
  // The difference is what sticks out to the side. Zero means that author and date fit without
  // being cut off or scrolled.
  expect(await popup.evaluate((each) => each.scrollWidth - each.clientWidth)).toBe(0);
});

test("whoever opens a comment by keyboard is told its text, and can edit or leave it", async () => {
  const prepared = unopened(await leasePdf());
  const [match] = await prepared.findText("deposit is paid", 0);
  await prepared.addAnnotations([{ type: "highlight", ...match!, comment: "Why?" }]);
  const { frame, page } = await view(prepared.export());
  const button = frame.locator(".annotationCommentButton");
  await button.focus();
  await page.keyboard.press("Enter");
  const popup = frame.getByRole("dialog", { name: "Comment", description: "Why?" });
  // Combining both locators waits until the popup itself has the focus. A screen reader then reads
  // its name and, as its description, the text of the comment.
  await popup.and(frame.locator(":focus")).waitFor();
  await page.keyboard.press("Tab");
  await frame.getByRole("button", { name: "Delete" }).and(frame.locator(":focus")).waitFor();
  await page.keyboard.press("Escape");
  // Escape gives the focus back to the button that opened the popup, so whoever uses the keyboard
  // doesn't lose their place.
  await button.and(frame.locator(":focus")).waitFor();
});

test("a sticky note shows its text and can be deleted", async () => {
  const viewer = await view(await alteredLease(addStickyNote));
  await viewer.frame.locator(".textAnnotation").click();
  await viewer.frame.getByRole("dialog").getByText("Ask the landlord").waitFor();
  // `count` doesn't wait, so this is checked only after the note's text has appeared. By then the
  // popup is complete, and the missing button isn't just late.
  expect(await viewer.button("Edit").count()).toBe(0);
  await viewer.button("Delete").click();
  await viewer.expectEdit("annotations.delete");
  expect(await (await viewer.save()).listAnnotations()).toEqual([]);
});

test("showing a form is no edit, and values that were saved can be put back", async () => {
  const viewer = await view(await alteredLease(addForm));
  // Finds controls by the name of their field. The radio buttons of "plan" share one name, hence
  // `first` and `last` below.
  const field = (name: string) => viewer.frame.locator(`[name="${name}"]`);
  const savedValues = async () =>
    (await (await viewer.save()).listFields()).map(({ value }) => value);
  // Only puts the focus into the field. Showing the form and entering a field must leave the file
  // as it is.
  await field("surname").click();
  await viewer.expectUnedited();
  await field("surname").fill("Okafor");
  await field("agree").check();
  await field("plan").first().check();
  await field("city").selectOption("Linz");
  await viewer.expectEdit("formFieldValues.update");
  expect(await savedValues()).toEqual(["Okafor", true, "monthly", "Linz"]);
  // Goes back to an empty field and an unticked box after these had been saved with values. Both
  // have to be written out as changes, since leaving them out would keep "Okafor" and the tick in
  // the file. The city isn't touched and stays.
  await field("surname").fill("");
  await field("agree").uncheck();
  await field("plan").last().check();
  expect(await savedValues()).toEqual(["", false, "yearly", "Linz"]);
});

test("a script's change joins the person's unsaved one, in one version and at the same place", async () => {
  // The first page is turned into a wide one of 842 by 595, so the pages differ in size. The
  // second page's place in the scrolled area then depends on the first one's own height.
  const viewer = await view(await alteredLease((pdf) => pdf.getPage(0).setSize(842, 595)));
  await viewer.pickTool("Highlight", "highlightEditing");
  await dragAcross(viewer.page, viewer.pdfPage(2).getByText("The deposit is paid back"));
  await viewer.expectEdit("annotations.create");
  const scrollTop = () =>
    viewer.frame.locator(".Ormskel-Scroll").evaluate((each) => each.scrollTop);
  const before = await scrollTop();
  const zoom = () => viewer.frame.getByRole("combobox", { name: "Zoom" }).textContent();
  const zoomBefore = await zoom();
  await viewer.run(async ({ instance }) => {
    const [match] = await instance.findText("ninety days", 1);
    // The person's highlight hasn't been saved at this point. The script's change has to keep it,
    // and the save below expects both in a single version.
    await instance.addAnnotations([{ type: "highlight", ...match! }]);
  });
  // The person's own event was taken before, so this one belongs to the script's highlight. A
  // second entry would mean that the person's highlight was reported again.
  expect(await viewer.takeEdits()).toEqual(["annotations.create"]);
  await expect.poll(() => viewer.pdfPage(2).locator(".highlightEditor").count()).toBe(2);
  expect([await scrollTop(), await zoom()]).toEqual([before, zoomBefore]);
  expect(await (await viewer.save()).listAnnotations(1)).toHaveLength(2);
  // In a narrower window the page is fitted anew. The poll waits for that, as the drag below needs
  // the places of the words after the change and not before it.
  await viewer.page.setViewportSize({ width: 700, height: 700 });
  await expect.poll(async () => (await viewer.pdfPage(2).boundingBox())!.width).toBeLessThan(700);

  await dragAcross(viewer.page, viewer.pdfPage(2).getByText("Section 2"));
  await viewer.expectEdit("annotations.create");
  // Three: the person's two and the script's one. Highlighting goes on as usual after a script's
  // change and a new fit.
  expect(await (await viewer.save()).listAnnotations(1)).toHaveLength(3);
});

test("a script's change never takes the form or the pen away, whenever the person begins", async () => {
  const viewer = await view(await alteredLease(addForm));
  const { page, frame } = viewer;
  const { keyboard, mouse } = page;
  const highlight = () =>
    viewer.run(async ({ instance }) => {
      const [match] = await instance.findText("ninety days", 0);
      await instance.addAnnotations([{ type: "highlight", ...match! }]);
    });
  const surname = (await frame.locator('[name="surname"]').boundingBox())!;
  // Not awaited, so that the person starts typing during the change. `allSettled` takes up a
  // refusal as a result, which would otherwise be an unhandled rejection, because a change that is
  // called off is allowed here.
  const first = Promise.allSettled([highlight()]);
  // The change has begun, and must be called off or be complete before the first letter.
  await mouse.click(surname.x + 20, surname.y + 5);
  // "12000" less two letters is "120", and "50" is added later, so the field must hold "12050" in
  // the end. A letter lost to the script's change would show in the number.
  await keyboard.type("12000");
  await keyboard.press("Backspace");
  await keyboard.press("Backspace");
  // It is made in the pause before the last letters.
  await highlight();
  // On a slow machine, the time between two steps would otherwise be a pause in which the change is made.
  const clock = await stopPageClock((script) => frame.locator("body").evaluate(script));
  await keyboard.type("50");
  let isChanged = false;
  // Begins while the page's clock stands still. The flag records whether the change gets through
  // while the person fills in the field or draws.
  const third = Promise.allSettled([highlight().then(() => (isChanged = true))]);
  await viewer.button("Draw").click();
  for (const x of [300, 340]) {
    await mouse.move(x, 450);
    await mouse.down();
    await mouse.move(x + 100, 500, { steps: 8 });
    await mouse.up();
    // Gives the page a second of its own clock, then a second of real time for work that doesn't
    // depend on timers. Even so, the change must wait while the pen is in use.
    await clock.advance(1000);
    await page.waitForTimeout(1000);
  }
  expect(isChanged).toBe(false);
  await clock.goOn();
  const outcomes = [...(await first), ...(await third)];
  // Changes that were called off have left no highlight, so only the successful ones count. The
  // two calls that were awaited directly must have worked and add two more. With both others
  // successful, that makes four highlights beside the two strokes.
  const made = outcomes.filter(({ status }) => status === "fulfilled");
  await highlight();
  const saved = await viewer.save();
  expect((await saved.listFields())[0]).toMatchObject({ value: "12050" });
  const types = (await saved.listAnnotations()).map(({ type }) => type);
  expect(types.toSorted()).toEqual([...made, 1, 1].map(() => "highlight").concat("ink", "ink"));
});

test("a press beside the fields of a form doesn't lock them when a script has changed it", async () => {
  const { page, frame, deposit, run } = await view(await alteredLease(addForm));
  await run(({ instance }) => instance.setFields({ surname: "Berg" }));
  // A press on the text beside the fields after the script's change is the case in question: the
  // next press, on the field, must still reach it.
  await deposit.click();
  const surname = frame.locator('[name="surname"]');
  const { x, y } = (await surname.boundingBox())!;
  await page.mouse.click(x + 20, y + 5);
  await page.keyboard.type("12");
  // Checks only that the letters arrived, wherever in "Berg" the press has put the caret.
  expect(await surname.inputValue()).toContain("12");
});

test("undoing changes no figure out of sight, and none after a tick in a box", async () => {
  const bytes = await alteredLease((pdf) => {
    addForm(pdf);
    pdf.getForm().createTextField("last").addToPage(pdf.getPage(2));
  });
  const { page, frame } = await view(bytes);
  const surname = frame.locator('[name="surname"]');
  await surname.click();
  await page.keyboard.type("120");
  // After a tick in the checkbox and after a choice of a radio button, Control+z must not reach
  // past them to the typed number. It would change a figure that the person isn't looking at.
  for (const box of ['[name="agree"]', '[name="plan"]']) {
    await frame.locator(box).first().click();
    await page.keyboard.press("Control+z");
    expect(await surname.inputValue()).toBe("120");
  }
  await frame.locator('[data-page-number="3"]').scrollIntoViewIfNeeded();
  await frame.locator('[name="last"]').click();
  // A negative position confirms that the field is above the window's edge, so that the undo below
  // really concerns something out of sight.
  expect((await surname.boundingBox())!.y).toBeLessThan(0);
  await page.keyboard.press("Control+z");
  expect(await surname.inputValue()).not.toBe("120");
  // The undo does change the figure this time, and scrolls to it as well, so that the person sees
  // what has happened.
  expect((await surname.boundingBox())!.y).toBeGreaterThan(0);
});

test("the person can type at once, however much scripts do with the document", async () => {
  const viewer = await view(await leasePdf());
  const tool = await viewer.button("Add text").elementHandle();
  await viewer.run(async ({ instance }) => {
    // The first one loads what scripts need.
    await instance.findText("ninety days");
    const searches = Array.from({ length: 50 }, () => instance.findText("ninety days"));
    // The promise is left on the embedding page's global object and not returned, since the call
    // would otherwise wait for all fifty searches. The next step has to run while they are still
    // going on.
    Object.assign(globalThis, { searches: Promise.all(searches).then(() => "searches") });
  });
  const first = await tool!.evaluate((button) => {
    (button as HTMLElement).click();
    const page = button.ownerDocument;
    const typing = new Promise((resolve) => {
      // Looks once in each animation frame whether a page has taken the tool, and so also measures
      // whether the browser gets to draw between the searches.
      const look = () =>
        page.querySelector(".freetextEditing") ? resolve("typing") : requestAnimationFrame(look);
      look();
    });
    // The button is in the frame, so `parent` is the embedding page that holds the promise.
    // Whichever finishes first names itself: if the searches kept the viewer busy, "searches"
    // would win.
    return Promise.race([typing, (parent as unknown as { searches: Promise<string> }).searches]);
  });
  expect(first).toBe("typing");
});

/** From now on, pdf.js's worker gets no request until the returned handle is called. */
function holdWorker({ frame }: Awaited<ReturnType<typeof view>>) {
  return frame.locator("body").evaluateHandle(async () => {
    const worker = await (globalThis as unknown as { pdfWorker: Promise<Worker> }).pdfWorker;
    const held: unknown[][] = [];
    // An own property hides the method that the worker inherits. Each message is kept with its
    // full list of arguments, so that a list of buffers to transfer goes along later.
    worker.postMessage = (...message: unknown[]) => void held.push(message);
    return () => {
      // Deleting the own property uncovers the inherited method again. The held messages then go
      // out in their old order, before any later one.
      Reflect.deleteProperty(worker, "postMessage");
      for (const message of held) Reflect.apply(worker.postMessage, worker, message);
    };
  });
}

test("what is typed at once with a picked tool is kept, however busy pdf.js is", async () => {
  const viewer = await view(await leasePdf());
  const goOn = await holdWorker(viewer);
  // Clicks the button without `pickTool`, which would wait for the layer to take the tool. The
  // point is to click and type at once, while the worker answers nothing.
  await viewer.button("Add text").click();
  await viewer.pdfPage(1).click({ position: { x: 300, y: 500 } });
  await viewer.page.keyboard.type("Paid in May");
  await goOn.evaluate((run) => run());
  expect(await (await viewer.save()).listAnnotations()).toMatchObject([{ text: "Paid in May" }]);
});

test("the tools appear once the page takes what they make", async () => {
  // Opens the page without `view`, because the script has to be installed before the viewer loads.
  // `view` would also wait for an editor layer, which can't be counted on while drawing is held.
  const page = await browser.newPage(await leasePdf());
  onTestFinished(() => page.close());
  // pdf.js draws in animation frames.
  await page.addInitScript(() => {
    // Keeps the browser's own function and collects callbacks in place of it. Pages therefore stay
    // in their loading state until the event "goOn" hands the callbacks to the real function.
    const { requestAnimationFrame } = window;
    const held: FrameRequestCallback[] = [];
    window.requestAnimationFrame = (callback) => held.push(callback);
    addEventListener("goOn", () => {
      window.requestAnimationFrame = requestAnimationFrame;
      for (const callback of held) requestAnimationFrame(callback);
    });
  });
  await loadViewer(page);
  const viewer = driveViewer(page);
  await viewer.pdfPage(1).and(viewer.frame.locator(".loadingIcon")).waitFor();
  // The first page is in place but still loading, so a tool would have nothing to work on yet. The
  // check doesn't wait, and the line before makes sure that it isn't too early.
  expect(await viewer.button("Add text").isVisible()).toBe(false);
  // Sent within the viewer's frame, whose window has its own held callbacks.
  await viewer.frame.locator("body").evaluate(() => dispatchEvent(new Event("goOn")));
  await viewer.button("Add text").click();
  await viewer.pdfPage(1).click({ position: { x: 300, y: 500 } });
  await page.keyboard.type("Paid in May");
  const saved = await unopened(await viewer.export()).listAnnotations();
  expect(saved).toMatchObject([{ text: "Paid in May" }]);
});

test("a picked tool works at once while a page with annotations is being drawn", async () => {
  const prepared = unopened(await leasePdf());
  // The file needs an annotation already, so that drawing the page again also has to bring back
  // what came with the file.
  const [match] = await prepared.findText("deposit is paid", 0);
  await prepared.addAnnotations([{ type: "highlight", ...match! }]);
  const viewer = await view(prepared.export());
  const drawing = viewer.frame.locator('.page.loadingIcon[data-page-number="1"]');
  // pdf.js draws in animation frames.
  const goOn = await viewer.frame.locator("body").evaluateHandle(() => {
    const { requestAnimationFrame } = window;
    const held: FrameRequestCallback[] = [];
    window.requestAnimationFrame = (callback) => held.push(callback);
    return () => {
      window.requestAnimationFrame = requestAnimationFrame;
      for (const callback of held) requestAnimationFrame(callback);
    };
  });
  // The new size makes the page draw itself again. As the frames are held, it stays in that state
  // while the tool is picked and the first word is typed.
  await viewer.button("Zoom out").click();
  await drawing.waitFor();
  await viewer.pickTool("Add text", "freetextEditing");
  await viewer.pdfPage(1).click({ position: { x: 300, y: 500 } });
  await viewer.page.keyboard.type("Paid ");
  await goOn.evaluate((run) => run());
  // The drawing ends between "Paid " and "in May". The open text, its space at the end and the
  // caret must survive that, or the second half would go elsewhere.
  await drawing.waitFor({ state: "detached" });
  await viewer.page.keyboard.type("in May");
  const saved = await (await viewer.save()).listAnnotations();
  expect(saved).toMatchObject([{ type: "highlight" }, { text: "Paid in May" }]);
});

test("a change that is being drawn follows the zoom, and is gone before the next key does anything", async () => {
  const viewer = await view(await leasePdf());
  // Not awaited, because the test has to catch the moment in which the changed document is being
  // drawn. The promise is awaited further down.
  const changing = viewer.run(async ({ instance }) => {
    const [match] = await instance.findText("ninety days", 0);
    await instance.addAnnotations([{ type: "highlight", ...match! }]);
  });
  const [zoomed, isGone] = await viewer.frame.locator(".Ormskel-Scroll").evaluate(
    (scroller) =>
      new Promise<[number, boolean]>((resolve) => {
        // The changed page is prepared in a hidden container while the old one is still shown. As
        // long as this finds something, the change isn't complete.
        const hidden = () => scroller.querySelector(".Ormskel-Hidden .page");
        let width = 0;
        // Runs twice to the point. At the first sight of the hidden page it turns the wheel with
        // Control held, and notes the page's new width. The next time that it still finds a hidden
        // page, it presses a key and reports.
        const observer = new MutationObserver(() => {
          if (!hidden()) return;
          if (width > 0) {
            observer.disconnect();
            scroller.dispatchEvent(new KeyboardEvent("keydown", { key: "Shift" }));
            // `dispatchEvent` returns after the handlers have run. The hidden page is thus looked
            // for immediately after the key was handled, and must be gone by then, not a moment
            // later.
            return resolve([width, !hidden()]);
          }
          scroller.dispatchEvent(new WheelEvent("wheel", { ctrlKey: true, deltaY: -15 }));
          width = scroller.querySelector(".page")!.clientWidth;
        });
        observer.observe(scroller, { childList: true, subtree: true });
      }),
  );
  expect(isGone).toBe(true);
  await changing;
  // The change is completed after all, and the page has kept the width from the zoom and not the
  // one with which the change began.
  expect(await viewer.pdfPage(1).evaluate((page) => page.clientWidth)).toBe(zoomed);
});

test("typing goes on after a look elsewhere, also when a script has changed the document", async () => {
  const bytes = await alteredLease((pdf) => {
    addForm(pdf);
    // The destination is the first page, fitted to the window. A link gives the test something
    // other than a field to have the focus while a script changes the document.
    const Dest = [pdf.getPage(0).ref, "Fit"];
    addAnnotation(pdf, { Subtype: "Link", Rect: [300, 540, 360, 560], Dest });
  });
  const viewer = await view(bytes);
  const { page, frame } = viewer;
  const highlight = () =>
    viewer.run(async ({ instance }) => {
      const [match] = await instance.findText("ninety days", 0);
      await instance.addAnnotations([{ type: "highlight", ...match! }]);
    });
  // A browser without a window never loses the focus.
  const lookElsewhere = async (meanwhile?: () => Promise<void>) => {
    const body = frame.locator("body");
    // Makes the document say that it has no focus, by an own property that hides the inherited
    // method. Deleting it and sending a focus event then stands for the return to the window.
    await body.evaluate(() => Object.assign(document, { hasFocus: () => false }));
    await meanwhile?.();
    await body.evaluate(() => {
      Reflect.deleteProperty(document, "hasFocus");
      dispatchEvent(new Event("focus"));
    });
  };
  await frame.locator(".linkAnnotation a").click();
  await highlight();
  await frame.locator('[name="surname"]').click();
  // "12" and "50" make "1250", and one step to the left puts the caret before the 0. After the
  // look elsewhere and the script's change, the 7 goes in there: "12570". With the caret at the
  // end it would have been "12507".
  await page.keyboard.type("12");
  await lookElsewhere();
  await page.keyboard.type("50");
  await page.keyboard.press("ArrowLeft");
  await lookElsewhere(highlight);
  await page.keyboard.type("7");
  const top = async () => (await frame.locator(".freeTextEditor").boundingBox())!.y;
  await viewer.pickTool("Add text", "freetextEditing");
  await viewer.pdfPage(1).click({ position: { x: 300, y: 500 } });
  const begunAt = await top();
  // At this point the text has no letter yet. The script's change must neither drop it as empty
  // nor move it, with a tolerance of half a pixel.
  await lookElsewhere(highlight);
  expect(await top()).toBeCloseTo(begunAt, 0);
  await page.keyboard.type("The rent");
  await page.keyboard.press("Enter");
  await page.keyboard.type("is ");
  const typedAt = await top();
  // The line ends in a space here. If the change trimmed the open text, "is" and "900" would be
  // joined.
  await lookElsewhere(highlight);
  await page.keyboard.type("900");
  expect(await top()).toBeCloseTo(typedAt, 0);
  await page.keyboard.type(" €");
  await lookElsewhere(highlight);
  await page.keyboard.type(" now");
  // The number, the text and the script's highlights together are one version, as nothing was
  // saved in between.
  const saved = await viewer.save();
  expect((await saved.listFields())[0]).toMatchObject({ value: "12570" });
  expect((await saved.listAnnotations()).flatMap(({ text }) => text ?? [])).toEqual([
    "The rent\nis 900 € now",
  ]);
});

/** Copies the text, as from a web page, and pastes it where the caret stands. */
async function paste({ page }: { page: Page }, text: string): Promise<void> {
  // Runs in the embedding page, so the text comes from outside the viewer. The clipboard gets it
  // plain and as a list in bold, and what is pasted must not depend on that markup.
  await page.evaluate((text) => {
    const onCopy = (event: ClipboardEvent) => {
      event.preventDefault();
      event.clipboardData!.setData("text/plain", text);
      event.clipboardData!.setData("text/html", `<ul><li><b>${text}</b></li></ul>`);
    };
    addEventListener("copy", onCopy, { once: true });
    // The browser copies only if something is selected. What that is doesn't matter, because the
    // listener replaces it, and `preventDefault` makes the browser keep the replacement.
    getSelection()!.selectAllChildren(document.body);
    document.execCommand("copy");
  }, text);
  await page.keyboard.press("Control+v");
}

describe.each([
  ["with", withIdeographFont],
  ["without", () => undefined],
])("%s a font for its letters", (_, fonts) => {
  let browser: ViewerBrowser;
  // Started anew for each of the two cases, because the fonts are given when the browser starts.
  beforeAll(async () => {
    browser = await startViewerBrowser(fonts());
  });
  afterAll(() => browser.close());

  test.each([0, 90, 180, 270])(
    "a long line goes on in new ones, in the window and in the file, on a page turned by %i degrees",
    async (turnedBy) => {
      const viewer = await view(await leasePdf(1, turnedBy), browser);
      const text = viewer.frame.locator(".freeTextEditor .internal");
      const words = "The tenant pays the rent in advance, on the first working day of each month.";
      await viewer.pickTool("Add text", "freetextEditing");
      const { width } = (await viewer.pdfPage(1).boundingBox())!;
      // At seven tenths of the width, only about 178 of 595 points are left for a line, so the
      // sentence has to wrap several times.
      await viewer.pdfPage(1).click({ position: { x: width * 0.7, y: 300 } });
      await viewer.page.keyboard.type(`${words} `);
      // Ninety ideographs without a space follow the sentence. They must break between letters,
      // where the words before break at spaces.
      await paste(viewer, `${words} ${"日本語".repeat(30)} `);
      await viewer.page.keyboard.type("Paid.");
      const saved = async () => (await (await viewer.save()).listAnnotations())[0]!;
      const typed = await saved();
      // Where the lines break depends on fonts, so the texts are compared without any white space.
      // That still proves that no letter was lost, doubled or moved.
      const letters = `${words}${words}${"日本語".repeat(30)}Paid.`.replaceAll(" ", "");
      // A quarter turn swaps the sides: 90 and 270 leave a remainder of 90 and give a width of
      // 842, while 0 and 180 give 595.
      const pageWidth = turnedBy % 180 === 0 ? 595 : 842;
      const expectOnPage = ({ text, rects: [box] }: typeof typed, fontSize: number) => {
        expect(text!.replace(/\s/g, "")).toBe(letters);
        expect(box!.left / pageWidth).toBeCloseTo(0.7, 1);
        // The box must end before the page's right edge. One that went on beyond it would be cut
        // off in other readers.
        expect(box!.left + box!.width).toBeLessThan(pageWidth);
        // With less room, the letters in the file would be smaller.
        expect(box!.height / text!.split("\n").length).toBeGreaterThan(1.35 * fontSize);
      };
      const shownText = async () => (await text.innerText()).replaceAll("\xa0", " ");
      expectOnPage(typed, 10);
      await viewer.page.keyboard.press("Escape");
      // The lines in the window are the lines in the file. Non-breaking spaces are turned into
      // plain ones first, since the editor may show either.
      expect(await shownText()).toBe(typed.text);

      // Larger letters need more lines in the same room, so the wrapping is done again. The file
      // must have the new lines, and after the undo the old ones.
      await viewer.frame.getByTitle("Text size").selectOption("12");
      const enlarged = await saved();
      expectOnPage(enlarged, 12);
      expect(await shownText()).toBe(enlarged.text);
      await viewer.button("Undo").click();
      expect((await saved()).text).toBe(typed.text);
    },
  );
});

test("a text is saved with the lines that it shows, however they were made", async () => {
  const viewer = await view(await leasePdf());
  const { keyboard } = viewer.page;
  await viewer.pickTool("Add text", "freetextEditing");
  await viewer.pdfPage(1).click({ position: { x: 300, y: 300 } });
  for (const line of ["12 Main Street", "Linz", "Austria"]) {
    await keyboard.type(line);
    await keyboard.press("Enter");
  }
  const expectText = async (text: string) =>
    expect((await (await viewer.save()).listAnnotations())[0]).toMatchObject({ text });
  await keyboard.press("Control+Home");
  // Seven steps to the right, one for each character of "12 Main". Enter then splits the line
  // before the space, which stays at the start of the second part.
  for (const _ of "12 Main") await keyboard.press("ArrowRight");
  await keyboard.press("Enter");
  // Enter was also pressed after "Austria", but the empty last line isn't saved.
  await expectText("12 Main\n Street\nLinz\nAustria");
  await keyboard.press("Backspace");
  await expectText("12 Main Street\nLinz\nAustria");
  // Tabs and soft hyphens, as they come from tables and web pages, would not be drawn in the file.
  await paste(viewer, "\t\u202f<o\u00adld>\r\n\r\nUpper\r\n");
  // Shows where the caret stands after the paste. The tab and the narrow space became two plain
  // spaces, the soft hyphen went, and the line break at the end was dropped, so "!" follows
  // "Upper" directly and " Street" comes after it.
  await keyboard.type("!");
  await expectText("12 Main  <old>\n\nUpper! Street\nLinz\nAustria");
  // The end is the empty line left by the last Enter, so "Europe" gets a line of its own. Tab then
  // puts in a space and doesn't leave the text.
  await keyboard.press("Control+End");
  await paste(viewer, "Europe");
  await keyboard.press("Tab");
  await keyboard.type("EU.");
  await expectText("12 Main  <old>\n\nUpper! Street\nLinz\nAustria\nEurope EU.");

  const { x, y, width, height } = (await viewer.frame.locator(".freeTextEditor").boundingBox())!;
  // The drop is sent over the browser's debugging protocol, as it brings data that come from
  // outside the page and not from an element in it.
  const devTools = await viewer.page.context().newCDPSession(viewer.page);
  const items = [
    { mimeType: "text/html", data: "<ul><li>Asia</li><li>Africa</li></ul>" },
    { mimeType: "text/plain", data: "Asia\nAfrica" },
  ];
  for (const type of ["dragEnter", "dragOver", "drop"] as const) {
    const data = { items, dragOperationsMask: 1 };
    // 8 pixels from the right edge and 12 from the bottom, which is in the last line behind its
    // letters. The dropped words therefore follow "EU." and arrive as plain lines without the
    // list.
    const end = { x: x + width - 8, y: y + height - 12 };
    await devTools.send("Input.dispatchDragEvent", { type, ...end, data });
  }
  await expectText("12 Main  <old>\n\nUpper! Street\nLinz\nAustria\nEurope EU.Asia\nAfrica");
});

/** What other readers show for an annotation, and what that is drawn with. */
function shownElsewhere(annotation: PDFDict) {
  // AP holds an annotation's appearances and N the normal one. The typed lookups throw if an entry
  // is missing or of another kind, so an annotation without a drawing fails the test here.
  const appearance = annotation
    .lookup(PDFName.of("AP"), PDFDict)
    .lookup(PDFName.of("N"), PDFStream) as PDFRawStream;
  const resources = appearance.dict.lookup(PDFName.of("Resources"), PDFDict);
  return { appearance, resources };
}

/** How many shades the picture of its first line has that other readers show. Without letters it has one. */
function shadesShown(annotation: PDFDict): number {
  const { resources } = shownElsewhere(annotation);
  const pictures = resources.lookup(PDFName.of("XObject"), PDFDict);
  // The lines are stored as pictures among the resources, and the first key is taken for the first
  // line. The shapes of the letters are in the picture's soft mask, not in its colours.
  const [firstLine] = pictures.keys();
  const letters = pictures.lookup(firstLine!, PDFStream).dict.lookup(PDFName.of("SMask"));
  // Counts the different byte values in the mask. A blank one repeats a single value and gives 1,
  // while letters with smooth edges give many. Hence the tests ask for more than 2.
  return new Set(decodePDFRawStream(letters as PDFRawStream).decode()).size;
}

/** The font in which other readers show the text of a field, if they have it. */
function fontShowing(text: string, annotation: PDFDict): PDFDict | undefined {
  const { appearance, resources } = shownElsewhere(annotation);
  const drawn = Buffer.from(decodePDFRawStream(appearance).decode()).toString();
  // Expects the text as letters in the drawing and not as a picture. A text that is drawn in
  // several pieces isn't found by this.
  expect(drawn).toContain(`(${text}) Tj`);
  // Reads the font's resource name from the drawing: "/F1 10 Tf" gives "F1". If the resources lack
  // that name the result is undefined, which means that readers couldn't show the letters.
  const [, font = ""] = /\/(\w+) \S+ Tf/.exec(drawn) ?? [];
  return resources.lookupMaybe(PDFName.of("Font"), PDFDict)?.lookupMaybe(PDFName.of(font), PDFDict);
}

test("other readers get a picture of texts whose letters they may lack, which can be edited again", async () => {
  const typed = "Молодец! 2 → 1 ✓";
  const bytes = await alteredLease((pdf) => {
    addForm(pdf);
    const remarks = pdf.getForm().createTextField("remarks");
    remarks.enableMultiline();
    remarks.addToPage(pdf.getPage(0), { x: 72, y: 350, width: 150, height: 60 });
    const born = pdf.getForm().createOptionList("born in");
    born.addOptions(["Минск", "Wien"]);
    // Fields of pages that are shown turned are turned back.
    born.addToPage(pdf.getPage(0), { x: 200, y: 150, width: 150, height: 60, rotate: degrees(90) });
  });
  // The three fields cover a choice from a list, one line, and several lines. Each gets letters or
  // signs that go beyond the Latin alphabet.
  const first = await view(bytes);
  await first.frame.getByRole("listbox", { name: "born in" }).selectOption("Минск");
  await first.frame.getByRole("textbox", { name: "surname" }).fill("Петров ✓");
  await first.frame.getByRole("textbox", { name: "remarks" }).fill("Читает ✓\n2 → 1 (Διαβάζει)");
  await first.pickTool("Add text", "freetextEditing");
  await first.pdfPage(1).click({ position: { x: 300, y: 300 } });
  await paste(first, typed);
  const saved = (await first.save()).export();
  const document = await PDFDocument.load(saved);
  const annotations = document.getPage(0).node.Annots()!;
  // The new text was added last, so it is the last annotation of the page, after the widgets of
  // the form.
  expect(shadesShown(annotations.lookup(annotations.size() - 1, PDFDict))).toBeGreaterThan(2);
  const form = document.getForm();
  for (const name of ["surname", "remarks", "born in"]) {
    const [box] = form.getField(name).acroField.getWidgets();
    expect(shadesShown(box!.dict), name).toBeGreaterThan(2);
  }
  // With this entry, a reader would draw the fields itself and not use the pictures.
  expect(form.acroForm.dict.has(PDFName.of("NeedAppearances"))).toBe(false);

  // Opens the saved file in a second viewer, which knows nothing of the first. The text can be
  // edited there only because the file keeps the letters beside the picture.
  const second = await view(saved);
  await second.pickTool("Add text", "freetextEditing");
  await second.frame.locator(".freeTextEditor").dblclick();
  await second.page.keyboard.press("Control+End");
  await second.page.keyboard.type("!");
  await second.frame.getByRole("textbox", { name: "surname" }).fill("Berg");
  const edited = await second.save();
  expect(await edited.listAnnotations()).toMatchObject([{ text: `${typed}!` }]);
  // The picture has given way to letters, which need their font.
  const field = (await PDFDocument.load(edited.export())).getForm().getTextField("surname");
  expect(fontShowing("Berg", field.acroField.getWidgets()[0]!.dict)).toBeDefined();
});

test("the letters of a turned field stand apart where each has a box", async () => {
  const bytes = await alteredLease((pdf) => {
    const code = pdf.getForm().createTextField("code");
    // Eight letters in a field 160 wide have boxes of 20 each. The field is turned by 90 degrees,
    // so its length runs along the page's height, and the spacing has to follow the length.
    code.setMaxLength(8);
    code.enableCombing();
    code.addToPage(pdf.getPage(0), { x: 200, y: 150, width: 160, height: 20, rotate: degrees(90) });
  });
  const viewer = await view(bytes);
  const code = viewer.frame.getByRole("textbox", { name: "code" });
  const spacing = await code.evaluate((field) => getComputedStyle(field).letterSpacing);
  // Without spacing the browser reports the word "normal", which parses to NaN and fails this
  // comparison as well.
  expect(Number.parseFloat(spacing)).toBeGreaterThan(0);
});

test("a form that leaves the drawing to the reader gets all its fields drawn once somebody fills it in", async () => {
  const pdf = await PDFDocument.load(await alteredLease(addForm));
  const empty = pdf.getForm();
  const group = empty.createOptionList("group");
  group.addOptions(["red", "плава"]);
  group.addToPage(pdf.getPage(0), { x: 72, y: 350, width: 150, height: 60 });
  empty.getDropdown("city").select("Linz");
  for (const name of ["surname", "city", "group"]) {
    // Without AP these fields have no drawing at all. The viewer has to make one for them,
    // including "city" and "group", which nobody touches in this test.
    empty.getField(name).acroField.getWidgets()[0]!.dict.delete(PDFName.of("AP"));
  }
  const { dict } = empty.acroForm;
  dict.set(PDFName.of("NeedAppearances"), PDFBool.True);
  // Some of these forms lack the font that they name.
  dict.delete(PDFName.of("DR"));
  // As word processors have it, the form is no object of its own.
  pdf.catalog.set(PDFName.of("AcroForm"), dict);
  // pdf-lib would otherwise draw the fields when it saves and so undo the preparation.
  const bytes = await pdf.save({ updateFieldAppearances: false });
  const viewer = await view(bytes);
  await viewer.frame.getByRole("textbox", { name: "surname" }).fill("Горан ✓");
  const saved = (await viewer.save()).export();
  const form = (await PDFDocument.load(saved)).getForm();
  // With this entry, readers would draw the fields anew, and lack these letters.
  expect(form.acroForm.dict.has(PDFName.of("NeedAppearances"))).toBe(false);
  // Reads the box of any field. "surname" and "group" need pictures for their letters, while
  // "Linz" can be drawn in a font, which must be in the resources although the form's own were
  // taken away.
  const boxOf = (name: string) => form.getField(name).acroField.getWidgets()[0]!.dict;
  for (const name of ["surname", "group"]) {
    expect(shadesShown(boxOf(name)), name).toBeGreaterThan(2);
  }
  expect(fontShowing("Linz", boxOf("city"))).toBeDefined();
  expect(form.getDropdown("city").getSelected()).toEqual(["Linz"]);
  // Filling in one field has redrawn others, but the values of those have to stay as they were.
  expect(form.getRadioGroup("plan").getSelected()).toBe("yearly");
});

test("other readers show each line of a field to its end", async () => {
  const bytes = await alteredLease((pdf) => {
    const sums = pdf.getForm().createTextField("sums");
    sums.enableMultiline();
    // Not quite as wide as four sums.
    sums.addToPage(pdf.getPage(0), { x: 72, y: 350, width: 129, height: 90 });
    sums.setFontSize(10);
  });
  // Nine sums from "W1200" to "W1208". They are filled in as one line, with only spaces between
  // them, so the breaks in the result are made by the viewer.
  const sums = Array.from({ length: 9 }, (_, index) => `W${1200 + index}`);
  const viewer = await view(bytes);
  await viewer.frame.getByRole("textbox", { name: "sums" }).fill(sums.join(" "));
  const saved = await PDFDocument.load((await viewer.save()).export());
  const [box] = saved.getForm().getTextField("sums").acroField.getWidgets();
  const drawn = Buffer.from(decodePDFRawStream(shownElsewhere(box!.dict).appearance).decode());
  // Picks the text out of each drawing command and leaves out spaces at its end. Three sums stand
  // in each line: a fourth would be partly outside the field and cut off, although it nearly fits.
  expect(drawn.toString().match(/(?<=\().*?(?=\s*\) Tj)/g)).toEqual([
    "W1200 W1201 W1202",
    "W1203 W1204 W1205",
    "W1206 W1207 W1208",
  ]);
});

test("other readers show all lines of a field whose letters shrink to fit", async () => {
  const pdf = await PDFDocument.load(await leasePdf());
  const remarks = pdf.getForm().createTextField("remarks");
  remarks.enableMultiline();
  remarks.addToPage(pdf.getPage(0), { x: 72, y: 350, width: 300, height: 100 });
  // A font size of 0 leaves the size to whoever draws the field, which must then fit the text to
  // the box. The entry is set on the field and on its widget, so that neither brings a fixed size.
  for (const dict of [remarks.acroField.dict, remarks.acroField.getWidgets()[0]!.dict]) {
    dict.set(PDFName.of("DA"), PDFString.of("/Helvetica 0 Tf 0 g"));
  }
  const viewer = await view(await pdf.save({ updateFieldAppearances: false }));
  await viewer.frame.getByRole("textbox", { name: "remarks" }).fill("a remark ".repeat(66));
  const saved = await PDFDocument.load((await viewer.save()).export());
  const [box] = saved.getForm().getTextField("remarks").acroField.getWidgets();
  const drawn = Buffer.from(decodePDFRawStream(shownElsewhere(box!.dict).appearance).decode());
  // The number before "Td" is the vertical step from one line to the next, negative for a step
  // down.
  const steps = [...drawn.toString().matchAll(/(\S+) Td/g)].map(([, down]) => Number(down));
  expect(steps.length).toBeGreaterThan(6);
  // Starts at the field's height of 100 and adds up the steps, which gives the height of the last
  // line. Ten steps of -9 would end at 10 and pass, but ten of -11 at -10, below the field's lower
  // edge.
  expect(steps.reduce((y, step) => y + step, 100)).toBeGreaterThan(0);
});

test("a save adds no more pictures of lines that an earlier one has added", async () => {
  const bytes = await alteredLease((pdf) => {
    const letter = pdf.getForm().createTextField("letter");
    letter.enableMultiline();
    letter.addToPage(pdf.getPage(0), { x: 72, y: 50, width: 450, height: 400 });
    letter.setFontSize(10);
  });
  const viewer = await view(bytes);
  const field = viewer.frame.getByRole("textbox", { name: "letter" });
  const lines = Array.from({ length: 20 }, (_, index) => `${index} → Я пишу вам письмо`);
  await viewer.pickTool("Add text", "freetextEditing");
  // Writes the twenty lines in two ways, into a field and into a new text on the page. After each
  // way the caret is in what was written, so that the keys below go there.
  for (const write of [
    (text: string) => field.fill(text),
    async (text: string) => {
      await viewer.pdfPage(1).click({ position: { x: 300, y: 100 } });
      await paste(viewer, text);
    },
  ]) {
    const before = (await viewer.export()).length;
    // The first export has to bring pictures of all twenty lines. The sign added afterwards
    // changes only the last line, so the second export should need little more.
    await write(lines.join("\n"));
    const first = (await viewer.export()).length;
    await viewer.page.keyboard.press("Control+End");
    await viewer.page.keyboard.type("!");
    const second = (await viewer.export()).length;
    // If the first export adds 60,000 bytes, the second may add fewer than 20,000. Writing all
    // pictures again would take about as much as before and fail.
    expect(second - first).toBeLessThan((first - before) / 3);
  }
});

test("a text that is hidden right after its last letter is saved as it was seen", async () => {
  const viewer = await view(await leasePdf());
  await viewer.pickTool("Add text", "freetextEditing");
  await viewer.pdfPage(1).click({ position: { x: 300, y: 300 } });
  // The letter is put in and the viewer's container hidden within one call, so no frame is drawn
  // between them. `document` is that of the embedding page here, since the container is around the
  // frame.
  await viewer.run(({ instance }) => {
    instance.contentDocument.execCommand("insertText", false, "→");
    document.querySelector<HTMLElement>("#viewer")!.style.display = "none";
  });
  const saved = await viewer.save();
  expect(await saved.listAnnotations()).toMatchObject([{ text: "→" }]);
  const shown = await PDFDocument.load(saved.export());
  // A hidden frame has no layout to measure, and the picture must still show the letter. A blank
  // one would give a count of 1.
  expect(shadesShown(shown.getPage(0).node.Annots()!.lookup(0, PDFDict))).toBeGreaterThan(2);
});

test("a page keeps the caret while others are read", async () => {
  const viewer = await view(await leasePdf(30));
  const { keyboard, mouse } = viewer.page;
  await viewer.pickTool("Add text", "freetextEditing");
  await viewer.pdfPage(1).click({ position: { x: 300, y: 300 } });
  await keyboard.type("The rent ");
  // Goes through the pages 2 to 21, far enough for the viewer to want to give up the first page's
  // drawing, which holds the open text.
  for (const pageNumber of Array.from({ length: 20 }, (_, index) => index + 2)) {
    // Scrolls until the top of the page is at most 300 pixels below the window's top. The text of
    // each page must have been drawn before the next one is sought, so that the pages are really
    // built and not just passed.
    while ((await viewer.pdfPage(pageNumber).boundingBox())!.y > 300) await mouse.wheel(0, 400);
    await viewer.pdfPage(pageNumber).locator(".textLayer span").first().waitFor();
  }
  // Typed without a click, so the caret must still be in the text on the first page, behind "The
  // rent ".
  await keyboard.type("is 900");
  expect(await (await viewer.save()).listAnnotations()).toMatchObject([
    { text: "The rent is 900" },
  ]);
});

test("whoever leaves a text from a page that isn't drawn yet can pick the next tool", async () => {
  const viewer = await view(await leasePdf(9));
  await viewer.pickTool("Add text", "freetextEditing");
  await viewer.pdfPage(1).click({ position: { x: 300, y: 300 } });
  await viewer.page.keyboard.type("Paid");
  await viewer.frame.locator("body").evaluate(() => {
    // pdf.js draws in animation frames.
    window.requestAnimationFrame = () => 0;
  });
  // Pages count from 0, so 8 is the ninth and last one. As callbacks for animation frames are no
  // longer run, that page stays undrawn.
  await viewer.run(({ instance }) =>
    instance.setViewState((state) => state.set("currentPageIndex", 8)),
  );
  await viewer.button("Done").click();
  // Waits for the first page's layer to take the pen. That happens only if putting away the text
  // tool was completed from a page without a drawing.
  await viewer.pickTool("Draw", "inkEditing");
});

test("zooming and hiding the pages loses no letter of a field or text", async () => {
  const viewer = await view(await alteredLease(addForm));
  const { keyboard } = viewer.page;
  await viewer.frame.locator('[name="surname"]').click();
  await keyboard.type("Oka");
  // Zooms in the middle of the name. "Oka" and "for" must join to "Okafor", which needs both the
  // letters and the caret to outlast the new drawing.
  await keyboard.press("Control++");
  await keyboard.type("for");
  await viewer.pickTool("Add text", "freetextEditing");
  await viewer.pdfPage(1).click({ position: { x: 300, y: 300 } });
  // The text is still empty when the page changes its size, and must not be dropped for that.
  await keyboard.press("Control+-");
  await keyboard.type("Paid ");
  const before = await viewer.save();
  await keyboard.press("Control++");
  await keyboard.type("in May");
  const after = await viewer.save();
  expect((await after.listFields())[0]).toMatchObject({ value: "Okafor" });
  const [[early], [late]] = [await before.listAnnotations(), await after.listAnnotations()];
  // The first save came after "Paid " and leaves out the space at the end, but the open text keeps
  // it, as "Paid in May" shows.
  expect([early!.text, late!.text]).toEqual(["Paid", "Paid in May"]);
  // The two saves were made at different sizes of the page. The text's place in the file must not
  // depend on that, within half a unit.
  expect(late!.rects[0]!.left).toBeCloseTo(early!.rects[0]!.left, 0);
  expect(late!.rects[0]!.top).toBeCloseTo(early!.rects[0]!.top, 0);

  // No timer of the viewer runs between the last letters and the hiding.
  await viewer.run(({ instance }) => {
    // Twelve times ", as agreed" is 132 letters, with " 2026" 137, which is too long for one line.
    // The lines have to be worked out even though the frame is hidden in the same call.
    const text = ` 2026${", as agreed".repeat(12)}`;
    instance.contentDocument.execCommand("insertText", false, text);
    document.querySelector<HTMLElement>("#viewer")!.style.display = "none";
  });
  const [hidden] = await (await viewer.save()).listAnnotations();
  // Allows a line break only before "as" or "agreed", so the twelve repetitions must be complete
  // and no word may be split. The next check demands at least one break.
  expect(hidden!.text).toMatch(/^Paid in May 2026(, *\n?as *\n?agreed){12}$/);
  expect(hidden!.text).toContain("\n");
  expect(hidden!.rects[0]!.width).toBeGreaterThan(late!.rects[0]!.width);
});

test("a text of the file can be deleted after a script's change to the document", async () => {
  const prepared = unopened(await leasePdf());
  const place = { pageIndex: 0, rect: { left: 200, top: 400 } };
  await prepared.addAnnotations([{ type: "freeText", text: "Draft", ...place }]);
  const viewer = await view(prepared.export());
  await viewer.pickTool("Add text", "freetextEditing");
  // The script's change replaces the document behind the page. The text from the file has to be
  // the same annotation for the viewer afterwards, or Delete would have nothing to act on.
  await viewer.run(async ({ instance }) => {
    const [match] = await instance.findText("ninety days", 0);
    await instance.addAnnotations([{ type: "highlight", ...match! }]);
  });
  await viewer.frame.locator(".freeTextEditor").click();
  await viewer.page.keyboard.press("Delete");
  expect(await (await viewer.save()).listAnnotations()).toMatchObject([{ type: "highlight" }]);
});

test("fields and the search take what is pasted, with a tool in hand and after it", async () => {
  const prepared = unopened(await alteredLease(addForm));
  const place = { pageIndex: 0, rect: { left: 200, top: 400 } };
  await prepared.addAnnotations([{ type: "freeText", text: "Draft", ...place }]);
  const viewer = await view(prepared.export());
  await viewer.pickTool("Add text", "freetextEditing");
  // With the text tool in hand, a paste could also be taken for a new text on the page. The search
  // box has the focus and must get it.
  await viewer.page.keyboard.press("Control+f");
  await paste(viewer, "ninety");
  await viewer.frame.locator(".highlight.selected", { hasText: "ninety" }).waitFor();
  await viewer.page.keyboard.press("Escape");
  await viewer.button("Done").click();
  await viewer.frame.getByRole("textbox", { name: "surname" }).click();
  await paste(viewer, "Berg");
  const fields = await (await viewer.save()).listFields();
  // Looks for one field among several. That the tool was put away before shows that no handler for
  // pasting has stayed behind.
  expect(fields).toContainEqual(expect.objectContaining({ name: "surname", value: "Berg" }));
});

test("a text of the file whose letters are all taken away is gone from the file", async () => {
  const prepared = unopened(await leasePdf());
  const place = { pageIndex: 0, rect: { left: 200, top: 400 } };
  await prepared.addAnnotations([{ type: "freeText", text: "Draft", ...place }]);
  const viewer = await view(prepared.export());
  const { keyboard } = viewer.page;
  await viewer.pickTool("Add text", "freetextEditing");
  await viewer.frame.locator(".freeTextEditor").dblclick();
  // Removes all letters while the text stays open. The save then has to delete the annotation from
  // the file, though nobody has deleted the text itself.
  await keyboard.press("Control+a");
  await keyboard.press("Backspace");
  expect(await (await viewer.save()).listAnnotations()).toEqual([]);
  // The same open text gets letters again after its annotation was deleted, and the file must have
  // it again with the next save.
  await keyboard.type("Final");
  expect(await (await viewer.save()).listAnnotations()).toMatchObject([{ text: "Final" }]);
  await keyboard.press("Control+a");
  await keyboard.press("Backspace");
  // Ends the text while it is empty. It is gone from the file for good, as it would be after a
  // deletion.
  await keyboard.press("Escape");
  expect(await (await viewer.save()).listAnnotations()).toEqual([]);
});

test("a total that the form would work out can be corrected, and the viewer says so", async () => {
  const viewer = await view(
    await alteredLease((pdf) => {
      addForm(pdf);
      addTotal(pdf);
    }),
  );
  await viewer.frame.getByRole("status").getByText("Check its totals").waitFor();
  // The person's figure is kept as it was typed, and the notice above tells them that the viewer
  // doesn't work out totals.
  await viewer.frame.locator('[name="total"]').fill("900");
  await viewer.expectEdit("formFieldValues.update");
  expect((await (await viewer.save()).listFields()).at(-1)).toMatchObject({ value: "900" });
});

// Each row has the reason that the person reads, how the file is made, and whether the form is
// locked too. Files that allow filling in keep their fields open, although they offer no tools.
test.each([
  ["the file is damaged", async () => withDamagedRevision(await alteredLease(addForm)), true],
  ["its author forbids changes", () => encryptedLease({ permissions: {} }), true],
  ["only filling in", () => encryptedLease({ permissions: { fillingForms: true } }), false],
  ["any change would break its certificate", () => certifiedLease(1), true],
  ["certificate of this PDF allows only filling in", () => certifiedLease(2), false],
])("a file says that %s, and offers no tool", async (reason, make, isFormLocked) => {
  const viewer = await view(await make());
  await viewer.frame.getByRole("status").getByText(reason).waitFor();
  // `count` doesn't wait, so the notice must have appeared before. By then the viewer knows what
  // the file allows, and a missing button isn't one that is still to come.
  expect(await viewer.button("Highlight").count()).toBe(0);
  // Also whoever can't see the page can read what is in the form.
  const surname = viewer.frame.getByRole("textbox", { name: "surname" });
  expect(await surname.isDisabled()).toBe(isFormLocked);
  // Scripts are refused with the same reason that the person reads. The id needn't belong to any
  // annotation for that.
  await expect(viewer.run(({ instance }) => instance.removeAnnotations(["1R"]))).rejects.toThrow(
    reason,
  );
  await viewer.expectUnedited();
});

test.each([
  ["pointed at", (tool: Locator) => tool.hover()],
  ["picked", (tool: Locator) => tool.press("Enter")],
])("a file that cannot be written to turns read-only once a tool is %s", async (_, use) => {
  const viewer = await view(await alteredLease(inlineFirstPage));
  // The file opens like any other, and what is wrong shows when a tool is about to be used.
  // Pointing at the button is enough for that, and so is picking the tool with the keyboard.
  await use(viewer.button("Draw"));
  await viewer.frame.getByRole("status").getByText("changes cannot be saved to it").waitFor();
  // The tool isn't left half picked: scripts see that none is in use, and the button itself is
  // gone.
  expect(await viewer.run(({ instance }) => instance.viewState.interactionMode)).toBeNull();
  expect(await viewer.button("Draw").count()).toBe(0);
  await viewer.expectUnedited();
});

test("what was typed before a file turned out to be read-only goes with the tool", async () => {
  const viewer = await view(await alteredLease(inlineFirstPage));
  // Holds back pdf.js's answers, so that the person can type before the viewer learns that the
  // file can't be written to.
  const goOn = await holdWorker(viewer);
  await viewer.button("Add text").click();
  await viewer.pdfPage(1).click({ position: { x: 300, y: 500 } });
  await viewer.page.keyboard.type("Paid in May");
  await goOn.evaluate((run) => run());
  await viewer.frame.getByRole("status").getByText("changes cannot be saved to it").waitFor();
  await viewer.frame.getByText("Paid in May").waitFor({ state: "detached" });
  // The text had been reported as made before it was taken away. Reading the events here also
  // removes them, so the check below finds none and the export equals the opened file.
  expect(await viewer.takeEdits()).toContain("annotations.create");
  await viewer.expectUnedited();
});

test("a read-only view drops its tool, locks the form and refuses scripts, until it is editable", async () => {
  const viewer = await view(await alteredLease(addForm));
  const fill = () => viewer.run(({ instance }) => instance.setFields({ agree: true }));
  await viewer.pickTool("Draw", "inkEditing");
  await viewer.run(({ instance }) => instance.setViewState((state) => state.set("readOnly", true)));
  expect(await viewer.run(({ instance }) => instance.viewState.interactionMode)).toBeNull();
  // The five controls are the surname, the box "agree", the two buttons of "plan" and the list of
  // cities, so the whole form is locked.
  expect(await viewer.frame.locator(".annotationLayer :is(input, select):disabled").count()).toBe(
    5,
  );
  await expect(fill()).rejects.toThrow("read-only");
  await viewer.run(({ instance }) =>
    instance.setViewState((state) => state.set("readOnly", false)),
  );
  // The same call that was refused before now works, so the refusal came from the view's state and
  // left nothing behind.
  await fill();
  // Polls, as the tick may appear in the page a little after the script's call has finished.
  await expect.poll(() => viewer.frame.locator('[name="agree"]').isChecked()).toBe(true);
});
