/*
 * Drives the viewer in a browser and checks what a reader or an embedding page gets from it:
 * drawing, navigation, search, selection, copying, links, forms, loading and unloading. All tests
 * share one browser, started once, while each opens its own page on bytes that it makes or alters
 * first. Functions given to `run` work in that page, so they use its globals and their argument
 * instead of this module's variables. Much of the viewer's work ends some time after the input,
 * which is why many expectations poll.
 */
import { PDFDict, PDFDocument, PDFName, PDFNumber, PDFString } from "@cantoo/pdf-lib";
import { endlessPdf, paragraph, samplePdf } from "@kyr/test-kit/sample-pdf.ts";
import type { Locator } from "playwright-core";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import {
  addAnnotation,
  addForm,
  alteredLease,
  encryptedLease,
  leasePdf,
  unopened,
  xfaForm,
} from "./testing/fixtures.ts";
import {
  dragAcross,
  driveViewer,
  loadViewer,
  startViewerBrowser,
  type TestGlobals,
  type ViewerBrowser,
} from "./testing/viewer-browser.ts";

let browser: ViewerBrowser;
beforeAll(async () => {
  browser = await startViewerBrowser();
});
afterAll(() => browser.close());

/**
 * Opens a page without loading the viewer, for tests that must prepare something first or load it
 * themselves; the others go through `view`. The page is closed even when the test fails.
 * `pageIndex` counts from 0, but `pdfPage` from 1, so index 2 is `pdfPage(3)`.
 */
async function pageWith(bytes?: Uint8Array) {
  const page = await browser.newPage(bytes);
  onTestFinished(() => page.close());
  const viewer = driveViewer(page);
  const pageIndex = () => viewer.run(({ instance }) => instance.viewState.currentPageIndex);
  return { ...viewer, pageIndex };
}

async function view(bytes: Uint8Array) {
  const viewer = await pageWith(bytes);
  await loadViewer(viewer.page);
  return viewer;
}

/** Marks the sentence on the deposit on the last page, and goes there. */
async function markDeposit({ instance, VeltraneViewer }: TestGlobals): Promise<void> {
  // The sentence stands on other pages too, so the search is given the last page's index: 2 in a
  // file of three pages.
  const pageIndex = instance.totalPageCount - 1;
  const [match] = await instance.findText("The deposit is paid back in full.", pageIndex);
  const rect = match!.rects[0]!;
  const node = document.createElement("mark");
  // The size is set in the page's own units. The viewer has to scale the node with the page, which
  // the callers check by comparing it with the drawn words.
  node.style.cssText = `display:block;width:${rect.width}px;height:${rect.height}px`;
  const position = new VeltraneViewer.Geometry.Point({ x: rect.left, y: rect.top });
  instance.jumpToRect(pageIndex, new VeltraneViewer.Geometry.Rect(rect));
  await instance.setCustomOverlayItem(
    new VeltraneViewer.CustomOverlayItem({ id: "a", node, pageIndex, position }),
  );
}

/** How far the edges of two elements are apart at most, in pixels. */
async function distance(one: Locator, other: Locator): Promise<number> {
  const [a, b] = [await one.boundingBox(), await other.boundingBox()];
  // An element that is not drawn yet counts as infinitely far away, so a polling caller goes on
  // waiting instead of failing on null.
  if (!a || !b) return Number.POSITIVE_INFINITY;
  // Takes the largest of four differences. Boxes at x 10 and 12 with the same y and height, and
  // widths of 100 and 97, give 2, 0, 3 and 0, so the distance is 3.
  return Math.max(
    ...(["x", "y", "width", "height"] as const).map((key) => Math.abs(a[key] - b[key])),
  );
}

test("a page without a viewer asks for the loader alone", async () => {
  // The list belongs to the shared browser and still holds the requests of earlier tests. It is
  // emptied in place, because the browser goes on using the same array.
  browser.requests.length = 0;
  await pageWith();
  expect(browser.requests).toEqual(["/pagewell-viewer.js"]);
});

// `UserUnit` 2 doubles the size of the page's units, so the tolerance below is multiplied by it: 5
// pixels normally, 10 for that case.
test.each([
  { rotation: 0, unit: 1 },
  { rotation: 90, unit: 1 },
  { rotation: 180, unit: 2 },
  { rotation: 270, unit: 1 },
])("an overlay stays on its words on a cropped page with %o", async ({ rotation, unit }) => {
  const bytes = await alteredLease((pdf) => {
    const last = pdf.getPage(2);
    // The visible area no longer starts at the page's origin but 30 units to the right and 200 up,
    // so an overlay that ignores the crop box misses its words.
    last.setCropBox(30, 200, 400, 600);
    last.node.set(PDFName.of("Rotate"), PDFNumber.of(rotation));
    last.node.set(PDFName.of("UserUnit"), PDFNumber.of(unit));
  });
  const viewer = await view(bytes);
  await viewer.run(markDeposit);
  const mark = viewer.frame.locator("mark");
  const words = viewer.pdfPage(3).getByText("The deposit is paid back");
  await expect.poll(() => distance(mark, words)).toBeLessThan(5 * unit);
  const { y } = (await mark.boundingBox())!;
  // The distance would also be small if mark and words were both out of sight. This makes sure
  // that `jumpToRect` really brought them into the window.
  expect(y > 40 && y < 700).toBe(true);
  await viewer.button("Zoom out").click();
  await expect.poll(() => distance(mark, words)).toBeLessThan(5 * unit);
  await viewer.run(({ instance }) => instance.removeCustomOverlayItem("a"));
  expect(await mark.count()).toBe(0);
});

test("a viewer that is loaded without a size shows the place once it gets one", async () => {
  const viewer = await pageWith(await leasePdf(40));
  // The width has to be gone before the load, so that the viewer never had a size when it is told
  // to jump.
  await viewer.run(() => (document.getElementById("viewer")!.style.width = "0"));
  await loadViewer(viewer.page);
  await viewer.run(markDeposit);
  // The state names the target page at once, although nothing can be scrolled yet; 40 pages make
  // the last index 39.
  expect(await viewer.pageIndex()).toBe(39);
  await viewer.run(() => (document.getElementById("viewer")!.style.width = "400px"));
  const words = viewer.pdfPage(40).getByText("The deposit is paid back");
  await expect.poll(() => distance(viewer.frame.locator("mark"), words)).toBeLessThan(4);
  expect((await viewer.pdfPage(40).boundingBox())!.width).toBeGreaterThan(300);
  const toolbar = viewer.frame.getByRole("toolbar", { name: "PDF viewer" });
  // At a width of 400 pixels the toolbar must still fit, without content that sticks out sideways.
  expect(await toolbar.evaluate((each) => each.scrollWidth - each.clientWidth)).toBe(0);
});

test("screen readers tell which page has no text", async () => {
  const scan = await PDFDocument.load(await leasePdf());
  // Adds a page without any content behind the lease's own, so its number equals the new page
  // count.
  scan.addPage();
  const { pdfPage } = await view(await scan.save());
  const notice = (page: number) =>
    pdfPage(page).getByRole("img", { name: "This page has no text." });
  const added = scan.getPageCount();
  await pdfPage(added).scrollIntoViewIfNeeded();
  await notice(added).waitFor();
  expect(await notice(1).count()).toBe(0);
});

test("the person gets around by wheel, keys, page field, thumbnails and search", async () => {
  const viewer = await view(await leasePdf(30));
  const { page, frame } = viewer;
  const expectPage = (number: number) => expect.poll(viewer.pageIndex).toBe(number - 1);
  const firstPage = frame.getByRole("region", { name: /^Page\W+1\W*$/ });
  // The click puts the mouse over the pages and the focus into the frame, which the wheel and the
  // keys after it need.
  await firstPage.getByText("Section 1").click();
  await page.mouse.wheel(0, 1500);
  await expectPage(2);
  await page.keyboard.press("ArrowRight");
  await expectPage(3);
  await page.keyboard.press("End");
  await expectPage(30);
  await frame.getByRole("textbox", { name: "Page" }).fill("12");
  await page.keyboard.press("Enter");
  await expectPage(12);
  await page.keyboard.press("End");
  await expectPage(30);
  await page.keyboard.press("Home");
  await viewer.button("Next page").click();
  await expectPage(2);
  await page.keyboard.press("End");
  await expectPage(30);
  await viewer.button("Pages and outline").click();
  await viewer.button("Page 11").scrollIntoViewIfNeeded();
  // The canvas inside the button is the target, so the click waits until the thumbnail has one.
  await viewer.button("Page 11").locator("canvas").click();
  await expectPage(11);
  await page.keyboard.press("Control+f");
  // "section 2" matches Section 2 and Sections 20 to 29, which makes 11. The search starts from
  // page 11, so it first shows the second match, on page 20. Enter then leads to the third, on
  // page 21.
  await page.keyboard.type("section 2");
  await expectPage(20);
  await page.keyboard.press("Enter");
  await frame.getByText("3 of 11").waitFor();
  await expectPage(21);
  const match = await frame.locator(".highlight.selected").boundingBox();
  const bar = await frame.getByRole("search").boundingBox();
  expect(match!.y, "room for a tool's options").toBeGreaterThan(bar!.y + 2 * bar!.height + 8);
  // By now the test has been at both ends of the 30 pages and at several between them. The limit
  // shows that canvases of pages left behind are dropped instead of piling up.
  expect(await frame.locator(".page canvas").count()).toBeLessThanOrEqual(12);
});

test("pages and thumbnails are drawn anew after the browser's graphics process has died", async () => {
  const { page, frame, button, pdfPage } = await view(await leasePdf());
  await button("Pages and outline").click();
  const canvases = [button("Page 1"), pdfPage(1), pdfPage(2)].map((it) => it.locator("canvas"));
  // Reads the topmost row of pixels and wants 255 in all four channels, thus opaque white. A
  // canvas that has lost its content reads as transparent, with zeros, and fails.
  const whiteAtTop = (canvas: Locator) =>
    canvas.evaluate((element: HTMLCanvasElement) => {
      const { data } = element.getContext("2d")!.getImageData(0, 0, element.width, 1);
      return data.every((value) => value === 255);
    });
  const areDrawn = async () => (await Promise.all(canvases.map(whiteAtTop))).every(Boolean);
  await expect.poll(areDrawn).toBe(true);
  await frame.locator("body").evaluate((body) => {
    // The event does not bubble, so it is caught on the way down, in the capture phase.
    body.addEventListener("contextlost", () => body.classList.add("lost"), true);
  });
  const session = await page.context().browser()!.newBrowserCDPSession();
  await session.send("Browser.crashGpuProcess");
  // Without this wait the poll could pass on the old pixels, before the crash has reached the
  // canvases.
  await frame.locator(".lost").waitFor();
  await expect.poll(areDrawn).toBe(true);
});

test("pages are as sharp as the screen to which the window is moved", async () => {
  const { page, button, pdfPage } = await view(await leasePdf());
  await button("Zoom in").click();
  // Canvas pixels for each CSS pixel. A canvas 1200 wide that is shown 600 wide gives 2, which is
  // right for a scale factor of 2.
  const sharpness = () =>
    pdfPage(1)
      .locator("canvas")
      .evaluate((canvas: HTMLCanvasElement) => canvas.width / canvas.clientWidth);
  const session = await page.context().newCDPSession(page);
  // The factor goes up and then down again, so pages must be redrawn both finer and coarser. The
  // widths become 820, 840 and 830, a change at each step.
  for (const deviceScaleFactor of [1, 2, 1.5]) {
    // An emulated page notices another screen only when its size changes too.
    const screen = { width: 800 + 20 * deviceScaleFactor, height: 700, mobile: false };
    await session.send("Emulation.setDeviceMetricsOverride", { ...screen, deviceScaleFactor });
    await expect.poll(sharpness).toBeCloseTo(deviceScaleFactor, 1);
  }
});

/** A lease with a form, and on its last page a text that somebody typed there. */
async function filledLease(): Promise<Uint8Array> {
  // The text is added through the script operations, without a viewer, so the file already
  // contains it when the test opens it.
  const pdf = unopened(await alteredLease(addForm));
  const rect = { left: 200, top: 500 };
  const text = "Signed for the tenant\nby Ada Okafor";
  await pdf.addAnnotations([{ type: "freeText", pageIndex: 2, rect, text, fontSize: 14 }]);
  return pdf.export();
}

/** Waits until the first element lies within the second, give or take some pixels. */
async function expectWithin(inner: Locator, outer: Locator): Promise<void> {
  await expect
    .poll(async () => {
      const [a, b] = [await inner.boundingBox(), await outer.boundingBox()];
      if (!a || !b) return false;
      // Allows 4 pixels on each side. If the outer box spans 100 to 300, an inner one from 97 to
      // 303 passes, and one that ends at 305 does not.
      const isBeside = a.x < b.x - 4 || a.x + a.width > b.x + b.width + 4;
      return !isBeside && a.y > b.y - 4 && a.y + a.height < b.y + b.height + 4;
    })
    .toBe(true);
}

test("text that was typed onto the pages is found and marked, also when it is new", async () => {
  const { page, frame, button, pdfPage } = await view(await filledLease());
  // The mark on typed text has a class of its own; matches in the printed text are looked up as
  // `.highlight.selected` in other tests.
  const match = frame.locator(".Ormskel-Match.selected");
  await pdfPage(1).getByText("Section 1").click();
  await page.keyboard.press("Control+f");
  await page.keyboard.type("okafor");
  // At first the name stands only in the text on page 3. The field and the note below raise the
  // count to three, and as both are on page 1, they come before it.
  await frame.getByText("1 of 1").waitFor();
  await expectWithin(match, pdfPage(3).locator(".freeTextAnnotation"));

  const surname = pdfPage(1).getByRole("textbox").first();
  await surname.fill("Okafor");
  await button("Add text").click();
  await pdfPage(1).locator(".freetextEditing").waitFor();
  await pdfPage(1).click({ position: { x: 300, y: 300 } });
  const note = pdfPage(1).locator(".freeTextEditor");
  // pdf.js moves a new text in the DOM and gives it the caret back, in two timers.
  await note.evaluate(() => new Promise((resolve) => setTimeout(() => setTimeout(resolve))));
  await page.keyboard.type("Bo Okafor");
  // The search still holds "okafor", so Enter alone has to search again and include what was typed
  // since.
  await page.keyboard.press("Control+f");
  await page.keyboard.press("Enter");
  await frame.getByText("1 of 3").waitFor();
  await expectWithin(match, surname);
  await page.keyboard.press("Enter");
  await frame.getByText("2 of 3").waitFor();
  await expectWithin(match, note);
  // The mark must not stay where the text no longer is.
  await note.click();
  await page.keyboard.press("ArrowDown");
  await expect.poll(() => match.count()).toBe(0);
});

test("the search says that it is still looking, until it has read every page", async () => {
  // With 400 pages, reading the text takes long enough for the interim message to appear.
  const { page, frame, button } = await view(await leasePdf(400));
  const status = frame.getByRole("search").locator("[role=status]");
  await button("Search").click();
  await status.evaluate((element) => {
    const seen: string[] = [];
    // The list is kept on the element itself, because a later `evaluate` can't reach the variables
    // of this one.
    Object.assign(element, { seen });
    new MutationObserver(() => seen.push(element.textContent)).observe(element, {
      childList: true,
    });
  });
  await page.keyboard.type("section 399");
  await expect.poll(() => status.textContent()).toBe("1 of 1");
  const seen = await status.evaluate((element) => (element as unknown as { seen: string[] }).seen);
  expect(seen).toContain("Searching…");
  // Until all pages are read, an empty result proves nothing, so "No matches" must not flash up
  // before "1 of 1".
  expect(seen).not.toContain("No matches");
  // Setting the same words again replaces the text node and would be recorded twice, as when a
  // screen reader repeats itself. No entry may equal the one before it.
  expect(seen.filter((words, index) => words === seen[index - 1])).toEqual([]);
});

test("the search finds words and numbers that are drawn from the right", async () => {
  // The pieces are placed at x 300, 255 and 210, so each later one stands further left. From left
  // to right the line reads "within 30 days", but the search has to follow the order in which they
  // are drawn.
  const line = ["days", "30", "within"].map((text, index) => ({
    x: 300 - 45 * index,
    y: 99,
    text,
  }));
  const { page, frame, button } = await view(await samplePdf([line]));
  await button("Search").click();
  await page.keyboard.type("days 30 within");
  const marks = frame.locator(".highlight.selected");
  await expect.poll(() => marks.allTextContents()).toEqual(["days", "30", "within"]);
  await frame.getByText("1 of 1").waitFor();
});

// The last column is the text expected in the first mark: the typographic hyphen stays as it is,
// while the soft one shows up as a plain "-".
test.each([
  ["typographic", "2010", "conifer\u2010"],
  ["soft", "00ad", "conifer-"],
])("the search finds a word that a %s hyphen breaks", async (_, hyphen, start) => {
  const pdf = await PDFDocument.load(
    await samplePdf([paragraph(99, "These are conifer-", "ous.")]),
  );
  const { context } = pdf;
  // Code 2d is the "-" of the drawn text. The map gives it another meaning, so the page looks the
  // same but its extracted text holds the special hyphen.
  const meaning = `1 begincodespacerange <00> <ff> endcodespacerange 1 beginbfchar <2d> <${hyphen}> endbfchar`;
  for (const [, font] of context.enumerateIndirectObjects()) {
    if (!(font instanceof PDFDict) || font.get(PDFName.of("Type")) !== PDFName.of("Font")) continue;
    font.set(PDFName.of("ToUnicode"), context.register(context.stream(meaning)));
  }
  const { page, frame, button } = await view(await pdf.save());
  await button("Search").click();
  await page.keyboard.type("coniferous");
  const marks = frame.locator(".highlight.selected");
  // One match yields two marks, as its halves stand on different lines.
  await expect.poll(() => marks.allTextContents()).toEqual([start, "ous"]);
  await frame.getByText("1 of 1").waitFor();
});

test("the search finds a word with a hyphen also where a line breaks it there", async () => {
  // Three places match: "by-laws" within the first line, "by-" with "laws" across the first break,
  // and "by-" with "LAWS" across the second. "bylaw" and "By laws" must not count, since the
  // hyphen was typed.
  const lines = [
    "The by-laws, and no bylaw, say by-",
    "laws. By laws 10-12, or by the by-",
    "LAWS.",
  ];
  const { page, frame, button } = await view(await samplePdf([paragraph(99, ...lines)]));
  await button("Search").click();
  await page.keyboard.type("by-laws");
  await frame.getByText("1 of 3").waitFor();
  await page.keyboard.press("Enter");
  const marks = frame.locator(".highlight.selected");
  await expect.poll(() => marks.allTextContents()).toEqual(["by-", "laws"]);
});

test("the outline leads to its pages", async () => {
  const bytes = await alteredLease((pdf) => {
    const { context, catalog } = pdf;
    // The only entry of the outline, hence both its first and its last. It points to the third
    // page, which has index 2.
    const item = context.register(
      context.obj({ Title: PDFString.of("Last section"), Dest: [pdf.getPage(2).ref, "Fit"] }),
    );
    catalog.set(PDFName.of("Outlines"), context.register(context.obj({ First: item, Last: item })));
  });
  const viewer = await view(bytes);
  await viewer.button("Pages and outline").click();
  await viewer.button("Outline").click();
  await viewer.button("Last section").click();
  await expect.poll(viewer.pageIndex).toBe(2);
});

test("selected text is reported with its page, and selecting all copies every page", async () => {
  const viewer = await view(await leasePdf(30));
  const { page } = viewer;
  await dragAcross(page, viewer.pdfPage(1).getByText("The deposit is paid back"));
  const selection = await viewer.run(async ({ instance }) => {
    const selected = instance.getTextSelection();
    return [selected?.startPageIndex, selected?.endPageIndex, await selected?.getText()];
  });
  expect(selection).toEqual([0, 0, "The deposit is paid back in full."]);
  await page.context().grantPermissions(["clipboard-read"]);
  // Page 30 has not been scrolled to, so its text has to reach the clipboard without the page
  // being visited.
  await page.keyboard.press("Control+a");
  await page.keyboard.press("Control+c");
  await expect.poll(() => viewer.run(() => navigator.clipboard.readText())).toContain("Section 30");
});

test("a selection over many pages is copied with those that were never drawn", async () => {
  const viewer = await view(await leasePdf(30));
  const { page } = viewer;
  await page.context().grantPermissions(["clipboard-read"]);
  await viewer
    .pdfPage(1)
    .getByText(DEPOSIT)
    .click({ position: { x: 0, y: 5 } });
  // Jumps straight to the last page, past those between, whose text must be copied all the same.
  await viewer.run(({ instance }) =>
    instance.contentDocument.querySelector('[data-page-number="30"]')!.scrollIntoView(),
  );
  await viewer
    .pdfPage(30)
    .getByText("Section 30")
    .click({ position: { x: 0, y: 5 }, modifiers: ["Shift"] });
  await page.keyboard.press("Control+c");
  const copied = () => viewer.run(() => navigator.clipboard.readText());
  await expect.poll(copied).toMatch(/^The deposit is paid back in full\.\nSection 2\n/);
  // The selection starts behind the heading of page 1 and ends just before that of page 30. That
  // leaves Sections 2 to 29, which are 28.
  expect((await copied()).match(/Section \d+/g)).toHaveLength(28);
});

test("a paragraph is copied and reported as one line, and a whole form with what was typed into it", async () => {
  const viewer = await view(await alteredLease(addForm));
  const { page } = viewer;
  await page.context().grantPermissions(["clipboard-read"]);
  const copied = () => viewer.run(() => navigator.clipboard.readText());
  const lineAt = (text: string) => viewer.pdfPage(1).getByText(text);
  await lineAt("The notice period").click({ position: { x: 0, y: 5 } });
  const { width } = (await lineAt("endar").boundingBox())!;
  await lineAt("endar").click({ position: { x: width - 1, y: 5 }, modifiers: ["Shift"] });
  await page.keyboard.press("Control+c");
  // The page breaks the last word as "cal-" and "endar". Copying drops that hyphen and the line
  // break, and `getText` must agree with the clipboard.
  const whole = "The notice period is ninety days, counted from the end of the calendar month.";
  await expect.poll(copied).toBe(whole);
  expect(await viewer.run(({ instance }) => instance.getTextSelection()!.getText())).toBe(whole);

  await viewer.pdfPage(1).locator("input[name=surname]").fill("Okafor");
  await lineAt("The deposit").click();
  await page.keyboard.press("Control+a");
  await page.keyboard.press("Control+c");
  // The `s` flag lets the dots run across lines. The typed name has to come between the headings
  // of the first and the last page, at the field's place in the text.
  await expect.poll(copied).toMatch(/^Section 1\n.+Okafor.+Section 3\n/s);
});

test("the cells of a table are copied apart, also where they stand as close as words do", async () => {
  const rows = [
    ["N-600", "390.41", "8 weeks"],
    ["N-900", "540.00", "9 weeks"],
    ["N-1200", "679.74", "10 weeks"],
  ];
  // The second and third columns begin only 33 units apart, at 160 and 193, so the gap alone looks
  // like one between words. A row must still be copied with tabs, as "N-600", "390.41" and "8
  // weeks".
  const cells = rows.flatMap((row, y) =>
    row.map((text, x) => ({ text, x: [72, 160, 193][x]!, y: 100 + 14 * y })),
  );
  const viewer = await view(await samplePdf([cells]));
  const { page } = viewer;
  await page.context().grantPermissions(["clipboard-read"]);
  await viewer.pdfPage(1).getByText("N-900").click();
  await page.keyboard.press("Control+a");
  await page.keyboard.press("Control+c");
  await expect
    .poll(() => viewer.run(() => navigator.clipboard.readText()))
    .toBe(rows.map((row) => row.join("\t")).join("\n"));
});

test.each([
  ["past the end of a line", 1],
  ["backwards past its start", -1],
])("a drag %s takes the last word whole", async (_, direction) => {
  const viewer = await view(await leasePdf());
  const sentence = "The deposit is paid back in full.";
  const line = viewer.pdfPage(1).getByText(sentence);
  const { x, y, width, height } = (await line.boundingBox())!;
  const { mouse } = viewer.page;
  const moveTo = (fromMiddle: number) =>
    mouse.move(x + width / 2 + direction * fromMiddle, y + height / 2);
  await moveTo(1 - width / 2);
  await mouse.down();
  // By then the page has heard of the press, which alone tells no direction.
  await line.evaluate(() => new Promise(requestAnimationFrame));
  await moveTo(width / 2 - 40);
  await moveTo(width / 2 + 60);
  await mouse.up();
  expect(await line.evaluate(() => String(getSelection()))).toBe(sentence);
});

const PARAGRAPH =
  "The notice period is ninety days, counted from the end of the cal-\nendar month.";
/**
 * Tests further up use this constant as well. That works because their functions run only after
 * the whole module has been evaluated.
 */
const DEPOSIT = "The deposit is paid back in full.";

test.each([0, 90])(
  "a drag selects the text between the nearest places of its ends, on a page turned by %i degrees",
  async (turnedBy) => {
    const viewer = await view(await leasePdf(1, turnedBy));
    const { mouse } = viewer.page;
    const page = viewer.pdfPage(1);
    // From the corner where the text of the page begins, along its lines and down them.
    const place = async (text: string, fromStart: number, fromEnd?: number) => {
      const { x, y, width, height } = (await page.getByText(text).boundingBox())!;
      const length = turnedBy ? height : width;
      const along = fromEnd === undefined ? fromStart : length + fromEnd;
      return turnedBy
        ? ([x + width / 2, y + along] as const)
        : ([x + along, y + height / 2] as const);
    };
    const [firstStart, firstEnd] = [
      await place("The notice", -30),
      await place("The notice", 0, 30),
    ];
    const [lastStart, lastEnd] = [await place("endar", -30), await place("endar", 0, 150)];
    const [letter, depositEnd] = [await place(DEPOSIT, 1), await place(DEPOSIT, 0, 90)];
    // The ends lie beside the text, and each must snap to the nearest place in its line. From
    // before the second line to behind the first, only the line break remains. `letter` is one
    // pixel into the sentence, so it counts as the place before its first letter.
    const drags = [
      [firstStart, lastEnd, PARAGRAPH],
      [lastEnd, firstStart, PARAGRAPH],
      [lastStart, firstEnd, "\n"],
      [firstEnd, lastStart, "\n"],
      [letter, firstStart, `${PARAGRAPH}\n`],
      [letter, depositEnd, DEPOSIT],
      [depositEnd, letter, DEPOSIT],
    ] as const;
    for (const [from, to, text] of drags) {
      await mouse.move(...from);
      await mouse.down();
      await mouse.move(...to);
      await mouse.up();
      expect(await page.evaluate(() => String(getSelection()))).toBe(text);
    }
  },
);

test("words are selected by double clicks, text up to a place with the Shift key, and the view scrolls", async () => {
  const viewer = await view(await leasePdf());
  const { mouse, keyboard } = viewer.page;
  const line = viewer.pdfPage(1).getByText(DEPOSIT);
  const selected = () => line.evaluate(() => String(getSelection()));
  const { x, y, width, height } = (await line.boundingBox())!;
  const middle = y + height / 2;
  await mouse.dblclick(x + 40, middle);
  expect(await selected()).toBe("deposit");
  await mouse.click(x + 40, middle, { clickCount: 3 });
  expect(await selected()).toBe(DEPOSIT);
  // Where the browser decides, the keyboard's last use would frame the page.
  expect(await viewer.frame.locator(":focus-visible").count()).toBe(0);
  // A plain click beyond the line clears the selection but leaves its starting point at the line's
  // end. The click with Shift then selects from there back to the start.
  await mouse.click(x + width + 50, middle);
  expect(await selected()).toBe("");
  await keyboard.down("Shift");
  await mouse.click(x - 20, middle);
  await keyboard.up("Shift");
  expect(await selected()).toBe(DEPOSIT);
  await mouse.click(x - 20, middle);
  await mouse.down();
  // The mouse does not move again after this, so the view has to go on scrolling by itself until
  // the selection reaches the next page.
  await mouse.move(x, 699);
  await expect.poll(selected).toContain("Section 2");
  await mouse.up();
});

test("text beside a form's field can be selected", async () => {
  const viewer = await view(await alteredLease(addForm));
  const page = viewer.pdfPage(1);
  // Once the field is drawn, its label is marked as such.
  const label = page.locator(".textLayer [aria-owns]", { hasText: DEPOSIT });
  await label.click({ clickCount: 3 });
  expect(await page.evaluate(() => String(getSelection()))).toBe(DEPOSIT);
});

test("clicks select a word whose ligature is drawn apart, and the whole line", async () => {
  // The first line comes in three pieces. "the over" and "flow" must join into one word, while "of
  // 2014" needs a space before it. The double click on "flow" has to reach back into the piece
  // before, yet stop at "the".
  const bytes = await samplePdf([
    [
      { text: "the over", x: 72, y: 100, size: 20 },
      { text: "flow", x: 138.67, y: 100, size: 20 },
      { text: "of 2014", x: 180, y: 100, size: 20 },
      ...paragraph(200, "Another line"),
    ],
  ]);
  const viewer = await view(bytes);
  const line = viewer.pdfPage(1).getByText("flow");
  const selected = () => line.evaluate(() => String(getSelection()));
  await line.dblclick();
  expect(await selected()).toBe("overflow");
  await line.click({ clickCount: 3 });
  expect(await selected()).toBe("the overflow of 2014");
});

test("the words of a line that was scanned askew, each stretched by itself, are one line", async () => {
  const bytes = await alteredLease((pdf) => {
    const { node } = pdf.getPage(0);
    const helvetica = { Type: "Font", Subtype: "Type1", BaseFont: "Helvetica" };
    const font = pdf.context.register(pdf.context.obj(helvetica));
    node.setFontDictionary(PDFName.of("A"), font);
    // Both words tilt by .01 but start at the same height. A baseline rising from 72 would be .43
    // higher at 115, so the second word is slightly off it. The two `Tz` values squeeze the first
    // to 80 % and stretch the second to 120 %.
    const words =
      "BT /A 12 Tf 80 Tz 1 .01 -.01 1 72 700 Tm (Scanned) Tj 120 Tz 1 .01 -.01 1 115 700 Tm (words) Tj ET";
    node.set(PDFName.of("Contents"), pdf.context.register(pdf.context.stream(words)));
  });
  const line = (await view(bytes)).pdfPage(1).getByText("Scanned");
  await line.click({ clickCount: 3 });
  expect(await line.evaluate(() => String(getSelection()))).toBe("Scanned words");
});

test("a link can be followed by the first click after text was selected", async () => {
  const bytes = await alteredLease((pdf) => {
    const Dest = [pdf.getPage(2).ref, "Fit"];
    addAnnotation(pdf, { Subtype: "Link", Rect: [72, 600, 200, 620], Dest });
  });
  const viewer = await view(bytes);
  const link = (await viewer.frame.locator("[data-internal-link]").boundingBox())!;
  // The page hears of a quick selection only after the mouse is released, as it does here.
  await viewer
    .pdfPage(1)
    .getByText(DEPOSIT)
    .evaluate(async (line) => {
      // The event follows in a later task, so a listener added after the selection still hears it.
      getSelection()!.selectAllChildren(line);
      await new Promise((resolve) => document.addEventListener("selectionchange", resolve));
    });
  // The raw mouse clicks once at a place measured beforehand. A locator's click would wait until
  // the link can receive it, and so hide a first click that goes astray.
  await viewer.page.mouse.click(link.x + 5, link.y + 5);
  await expect.poll(viewer.pageIndex).toBe(2);
});

test("a document's scripts never run and its links never replace the viewer", async () => {
  const bytes = await alteredLease((pdf) => {
    const script = { S: "JavaScript", JS: PDFString.of("app.alert('ran')") };
    pdf.catalog.set(PDFName.of("OpenAction"), pdf.context.obj(script));
    const link = { S: "URI", URI: PDFString.of(`${browser.origin}/elsewhere`) };
    addAnnotation(pdf, { Subtype: "Link", Rect: [72, 700, 200, 720], A: link });
    addAnnotation(pdf, {
      Subtype: "Link",
      Rect: [72, 600, 200, 620],
      Dest: [pdf.getPage(2).ref, "Fit"],
    });
  });
  const viewer = await pageWith(bytes);
  const dialogs: string[] = [];
  // Listens before the load, because the document's script is set to run on opening. That is why
  // this test does not use `view`.
  viewer.page.on("dialog", (dialog) => void dialogs.push(dialog.message()));
  await loadViewer(viewer.page);
  await viewer.frame.getByTitle("/elsewhere").click();
  // Following the internal link afterwards shows that the viewer is still there and that the first
  // click did not navigate the frame away.
  await viewer.frame.locator("[data-internal-link] a").click();
  await expect.poll(viewer.pageIndex).toBe(2);
  expect(browser.requests).not.toContain("/elsewhere");
  expect(dialogs).toEqual([]);
});

// Files are given as functions, so each is made when its own test runs. A truncated file and one
// from `endlessPdf` must fail with the same sentence.
test.each([
  ["protected by a password", () => encryptedLease({ userPassword: "view" })],
  ["damaged and cannot be opened", async () => new TextEncoder().encode("%PDF-1.7 and no more")],
  ["damaged and cannot be opened", () => endlessPdf("page")],
])("a file that is %s fails the load and leaves nothing behind", async (sentence, make) => {
  const { page } = await pageWith(await make());
  await expect(loadViewer(page)).rejects.toThrow(sentence);
  // A failed `load` ends its own lifetime, and that signal removes the frame from the container.
  expect(await page.locator("iframe").count()).toBe(0);
});

test("screen readers read the field that a form's author has locked", async () => {
  const viewer = await view(
    await alteredLease((pdf) => {
      addForm(pdf);
      const surname = pdf.getForm().getTextField("surname");
      surname.setText("Okafor");
      surname.enableReadOnly();
    }),
  );
  // Found by its role and name, so the locked field must remain a real text box with a value; its
  // picture on the canvas would not be enough.
  const surname = viewer.frame.getByRole("textbox", { name: "surname" });
  await surname.waitFor();
  expect(await surname.inputValue()).toBe("Okafor");
});

test("a form that is made of XML is drawn and searched, and can't be filled in", async () => {
  const viewer = await view(await xfaForm());
  const field = viewer.pdfPage(1).locator("input");
  expect(await field.inputValue()).toBe("Okafor");
  expect(await field.isDisabled()).toBe(true);
  await viewer.pdfPage(1).getByText("Application for a permit").waitFor();
  await viewer.frame.getByRole("status").getByText("read-only").waitFor();
  await viewer.button("Search").click();
  await viewer.page.keyboard.type("permit");
  const marks = viewer.frame.locator(".highlight.selected");
  await expect.poll(() => marks.allTextContents()).toEqual(["permit"]);
  // The search bar finds the word in the drawn form, but the script operation can't give its place
  // and has to reject instead of returning an empty list.
  const found = viewer.run(({ instance }) => instance.findText("permit"));
  await expect(found).rejects.toThrow("no text can be located");
});

test("unloading ends a load under way, and the container can be used again", async () => {
  const viewer = await pageWith(await leasePdf());
  const outcome = await viewer.run(async ({ VeltraneViewer }) => {
    const document = await (await fetch(location.hash.slice(1))).arrayBuffer();
    // Not awaited: `load` registers the container before its first pause, so the `unload` that
    // follows finds a load to end. The handler is attached at once, which keeps the rejection from
    // going unhandled.
    const first = VeltraneViewer.load({ container: "#viewer", document }).catch((error) => error);
    VeltraneViewer.unload("#viewer");
    // Starts before the first load has reported its failure. That failure must leave the container
    // alone, since its entry now belongs to the second load.
    const second = await VeltraneViewer.load({ container: "#viewer", document });
    // An `ArrayBuffer` made in the frame would fail this check, because the frame has its own
    // constructors.
    const isOwn = (await second.exportPDF()) instanceof ArrayBuffer;
    return [(await first).message, second.totalPageCount, isOwn];
  });
  expect(outcome).toEqual(["The PDF viewer was unloaded.", 3, true]);
});

test("the page's colour variables reach the frame, in light and in dark", async () => {
  const viewer = await pageWith(await leasePdf());
  await viewer.page.addStyleTag({
    content: ":root{--bar:#f00}@media (prefers-color-scheme:dark){:root{--bar:#00f}}",
  });
  await viewer.run(async ({ VeltraneViewer }) => {
    const document = await (await fetch(location.hash.slice(1))).arrayBuffer();
    // The sheet refers to `--bar` from inside a data URL. The loader has to decode the address to
    // find that name, and copies just such variables into the frame.
    const sheet = `data:text/css,${encodeURIComponent(":root{--Ormskel-Toolbar-background:var(--bar)}")}`;
    await VeltraneViewer.load({ container: "#viewer", document, styleSheets: [sheet] });
  });
  const colour = () =>
    viewer.frame
      .locator(".Ormskel-Toolbar")
      .evaluate((bar) => getComputedStyle(bar).backgroundColor);
  expect(await colour()).toBe("rgb(255, 0, 0)");
  await viewer.page.emulateMedia({ colorScheme: "dark" });
  // Polled, unlike the first colour, because the values are copied again in a timer after the
  // scheme has changed.
  await expect.poll(colour).toBe("rgb(0, 0, 255)");
});
