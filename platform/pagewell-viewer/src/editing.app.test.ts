import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import {
  addForm,
  addStickyNote,
  alteredLease,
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

let browser: ViewerBrowser;
beforeAll(async () => {
  browser = await startViewerBrowser();
});
afterAll(() => browser.close());

/** Opens the bytes in a viewer. `save` expects one more version and returns what the file holds. */
async function view(bytes: Uint8Array) {
  const page = await browser.newPage(bytes);
  const errors: Error[] = [];
  page.on("pageerror", (error) => errors.push(error));
  onTestFinished(async () => {
    await page.close();
    expect(errors).toEqual([]);
  });
  await loadViewer(page);
  const viewer = driveViewer(page);
  const firstPage = viewer.pdfPage(1);
  await firstPage.locator(".annotationEditorLayer").waitFor({ state: "attached" });
  let saved = bytes;
  return {
    ...viewer,
    deposit: firstPage.getByText("The deposit is paid back"),
    async pickTool(name: string, layerClass: string) {
      await viewer.button(name).click();
      await firstPage.locator(`.annotationEditorLayer.${layerClass}`).waitFor();
    },
    expectEdit: (name: string) => expect.poll(viewer.takeEdits).toContain(name),
    async save() {
      const exported = await viewer.export();
      expect(versionsAdded(saved, exported)).toBe(1);
      saved = exported;
      return unopened(exported);
    },
    async expectUnedited() {
      expect(versionsAdded(saved, await viewer.export())).toBe(0);
      expect(await viewer.takeEdits()).toEqual([]);
    },
  };
}

test("a highlight is made, recoloured, commented on and undone, one version for each save", async () => {
  const viewer = await view(await leasePdf());
  const { page, frame } = viewer;
  await dragAcross(page, viewer.deposit);
  await frame.locator(".textLayer .highlightButton").click();
  await viewer.expectEdit("annotations.create");
  const first = await viewer.save();
  const [made] = await first.listAnnotations();
  const [words] = await first.findText("The deposit is paid back in full.", 0);
  expect(made).toMatchObject({ type: "highlight", pageIndex: 0, color: "#ffff98" });
  expect(Math.abs(made!.rects[0]!.top - words!.rects[0]!.top)).toBeLessThan(4);

  await viewer.button("Blue").last().click();
  await viewer.expectEdit("annotations.update");
  await viewer.button("Add comment").click();
  await frame.getByRole("textbox", { name: "Comment" }).pressSequentially("Whenx");
  const interruption = viewer.run(({ instance }) => instance.removeAnnotations(["1R"]));
  await expect(interruption).rejects.toThrow("The person is writing a comment.");
  await page.keyboard.press("Backspace");
  await viewer.button("Save").click();
  await viewer.expectEdit("annotations.update");
  expect(await (await viewer.save()).listAnnotations()).toMatchObject([
    { id: made!.id, color: "#80ebff", comment: "When" },
  ]);
  expect(await viewer.run(({ instance }) => instance.getSelectedAnnotations()?.toArray())).toEqual([
    { pageIndex: 0, text: { value: "When" } },
  ]);

  await viewer.button("Done").click();
  await frame.locator(".annotationLayer .annotationCommentButton").click();
  await viewer.button("Edit").click();
  await frame.getByRole("textbox", { name: "Comment" }).fill("How soon?");
  await viewer.button("Save").click();
  await viewer.expectEdit("annotations.update");
  expect(await (await viewer.save()).listAnnotations()).toMatchObject([{ comment: "How soon?" }]);

  await page.keyboard.press("Control+z");
  await viewer.expectEdit("annotations.update");
  await viewer.button("Undo").click();
  await viewer.button("Undo").click();
  await viewer.expectEdit("annotations.delete");
  expect(await (await viewer.save()).listAnnotations()).toEqual([]);
});

test("a save in the middle of typing has the text so far and leaves the caret alone", async () => {
  const viewer = await view(await leasePdf());
  const { keyboard } = viewer.page;
  await viewer.pickTool("Add text", "freetextEditing");
  await viewer.pdfPage(1).click({ position: { x: 300, y: 500 } });
  // pdf.js moves a new text in the DOM and gives it the caret back, in two timers.
  await viewer.frame
    .locator(".freeTextEditor")
    .evaluate(() => new Promise((resolve) => setTimeout(() => setTimeout(resolve))));
  await keyboard.type("Paid May");
  for (const _ of "May") await keyboard.press("ArrowLeft");
  await viewer.expectEdit("annotations.update");
  expect(await (await viewer.save()).listAnnotations()).toMatchObject([{ text: "Paid May" }]);
  await viewer.expectUnedited();

  await keyboard.type("in ");
  expect(await (await viewer.save()).listAnnotations()).toMatchObject([{ text: "Paid in May" }]);
  await keyboard.press("Escape");
  await viewer.takeEdits();
  await viewer.button("Zoom in").click();
  await viewer.expectUnedited();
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
  await viewer.takeEdits();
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
  for (const [x, y] of [
    [300, 450],
    [340, 470],
  ] as const) {
    await mouse.move(x, y);
    await mouse.down();
    await mouse.move(x + 100, y + 80, { steps: 8 });
    await mouse.up();
    await viewer.expectEdit("annotations.create");
  }
  expect(await (await viewer.save()).listAnnotations()).toMatchObject([
    { type: "ink" },
    { type: "ink" },
  ]);
  await viewer.button("Zoom out").click();
  await viewer.button("Done").click();
  await viewer.expectUnedited();
});

test("the saved deletion of an annotation that came with the file can be undone", async () => {
  const prepared = unopened(await leasePdf());
  const [match] = await prepared.findText("deposit is paid", 0);
  await prepared.addAnnotations([{ type: "highlight", ...match!, comment: "Why?", author: "Ben" }]);
  const original = await prepared.listAnnotations();
  const viewer = await view(prepared.export());
  await viewer.frame.locator(".annotationCommentButton").hover();
  await viewer.frame.getByRole("dialog").getByText("Ben").waitFor();
  await viewer.pickTool("Highlight", "highlightEditing");
  await viewer.frame.locator(".highlightEditor .internal").click();
  await viewer.expectUnedited();

  await viewer.page.keyboard.press("Delete");
  await viewer.expectEdit("annotations.delete");
  expect(await (await viewer.save()).listAnnotations()).toEqual([]);
  await viewer.button("Undo").click();
  await viewer.expectEdit("annotations.create");
  expect(await (await viewer.save()).listAnnotations()).toEqual(original);
});

test("a comment's popup holds its date beside any author", async () => {
  const prepared = unopened(await leasePdf());
  const [match] = await prepared.findText("deposit is paid", 0);
  const author = "AI - anna@example.com";
  await prepared.addAnnotations([{ type: "highlight", ...match!, comment: "Why?", author }]);
  const viewer = await view(prepared.export());
  await viewer.frame.locator(".annotationCommentButton").hover();
  const popup = viewer.frame.getByRole("dialog");
  await popup.getByText(author).waitFor();
  expect(await popup.evaluate((each) => each.scrollWidth - each.clientWidth)).toBe(0);
});

test("a sticky note shows its text and can be deleted", async () => {
  const viewer = await view(await alteredLease(addStickyNote));
  await viewer.frame.locator(".textAnnotation").click();
  await viewer.frame.getByRole("dialog").getByText("Ask the landlord").waitFor();
  expect(await viewer.button("Edit").count()).toBe(0);
  await viewer.button("Delete").click();
  await viewer.expectEdit("annotations.delete");
  expect(await (await viewer.save()).listAnnotations()).toEqual([]);
});

test("showing a form is no edit, and values that were saved can be put back", async () => {
  const viewer = await view(await alteredLease(addForm));
  const field = (name: string) => viewer.frame.locator(`[name="${name}"]`);
  const savedValues = async () =>
    (await (await viewer.save()).listFields()).map(({ value }) => value);
  await field("surname").click();
  await viewer.expectUnedited();
  await field("surname").fill("Okafor");
  await field("agree").check();
  await field("plan").first().check();
  await field("city").selectOption("Linz");
  await viewer.expectEdit("formFieldValues.update");
  expect(await savedValues()).toEqual(["Okafor", true, "monthly", "Linz"]);
  await field("surname").fill("");
  await field("agree").uncheck();
  await field("plan").last().check();
  expect(await savedValues()).toEqual(["", false, "yearly", "Linz"]);
});

test("a script's change joins the person's unsaved one, in one version and at the same place", async () => {
  const viewer = await view(await leasePdf());
  await viewer.pickTool("Highlight", "highlightEditing");
  await dragAcross(viewer.page, viewer.pdfPage(2).getByText("The deposit is paid back"));
  await viewer.expectEdit("annotations.create");
  const scrollTop = () =>
    viewer.frame.locator(".Ormskel-Scroll").evaluate((each) => each.scrollTop);
  const before = await scrollTop();
  await viewer.run(async ({ instance }) => {
    const [match] = await instance.findText("ninety days", 1);
    await instance.addAnnotations([{ type: "highlight", ...match! }]);
  });
  expect(await viewer.takeEdits()).toEqual(["annotations.create"]);
  await expect.poll(() => viewer.pdfPage(2).locator(".highlightEditor").count()).toBe(2);
  expect(await scrollTop()).toBe(before);
  expect(await (await viewer.save()).listAnnotations(1)).toHaveLength(2);

  await dragAcross(viewer.page, viewer.pdfPage(2).getByText("Section 2"));
  await viewer.expectEdit("annotations.create");
  expect(await (await viewer.save()).listAnnotations(1)).toHaveLength(3);
});

test("typing in a form goes on while a script changes the document", async () => {
  const viewer = await view(await alteredLease(addForm));
  const { page, frame } = viewer;
  await frame.locator('[name="surname"]').click();
  const changing = viewer.run(async ({ instance }) => {
    const [match] = await instance.findText("ninety days", 0);
    await instance.addAnnotations([{ type: "highlight", ...match! }]);
  });
  await page.keyboard.type("Okafor", { delay: 40 });
  await changing;
  await page.keyboard.type("-Berg");
  await expect.poll(() => frame.locator('[name="surname"]').inputValue()).toBe("Okafor-Berg");
  await viewer.expectEdit("formFieldValues.update");
  const [surname] = await (await viewer.save()).listFields();
  expect(surname).toMatchObject({ value: "Okafor-Berg" });
});

test.each([
  ["the file is damaged", async () => withDamagedRevision(await alteredLease(addForm)), true],
  ["its author forbids changes", () => encryptedLease({ permissions: {} }), true],
  ["only filling in", () => encryptedLease({ permissions: { fillingForms: true } }), false],
])("a file says that %s, and offers no tool", async (reason, make, isFormLocked) => {
  const viewer = await view(await make());
  await viewer.frame.getByRole("status").getByText(reason).waitFor();
  expect(await viewer.button("Highlight").count()).toBe(0);
  const widget = viewer.frame.locator(".textWidgetAnnotation");
  expect(await widget.evaluate((each: HTMLElement) => each.inert)).toBe(isFormLocked);
  await expect(viewer.run(({ instance }) => instance.removeAnnotations(["1R"]))).rejects.toThrow(
    reason,
  );
  await viewer.expectUnedited();
});

test("a file that cannot be written to turns read-only before the first edit", async () => {
  const viewer = await view(await alteredLease(inlineFirstPage));
  await viewer.button("Draw").click();
  await viewer.frame.getByRole("status").getByText("changes cannot be saved to it").waitFor();
  expect(await viewer.run(({ instance }) => instance.viewState.interactionMode)).toBeNull();
  expect(await viewer.button("Draw").count()).toBe(0);
  await viewer.expectUnedited();
});

test("a read-only view drops its tool, locks the form and refuses scripts, until it is editable", async () => {
  const viewer = await view(await alteredLease(addForm));
  const fill = () => viewer.run(({ instance }) => instance.setFields({ agree: true }));
  await viewer.pickTool("Draw", "inkEditing");
  await viewer.run(({ instance }) => instance.setViewState((state) => state.set("readOnly", true)));
  expect(await viewer.run(({ instance }) => instance.viewState.interactionMode)).toBeNull();
  expect(await viewer.frame.locator("[inert]").count()).toBe(5);
  await expect(fill()).rejects.toThrow("read-only");
  await viewer.run(({ instance }) =>
    instance.setViewState((state) => state.set("readOnly", false)),
  );
  await fill();
  await expect.poll(() => viewer.frame.locator('[name="agree"]').isChecked()).toBe(true);
});
