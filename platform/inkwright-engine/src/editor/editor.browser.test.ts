/*
 * Drives a mounted editor in a real browser by its toolbar, keys, clipboard events and cards, and
 * checks the outcome in the document, in its exported file or in the shadow root. Most tests mount
 * bytes from the fixture helpers, place the selection, act, and read back texts, markup or tracked
 * changes. `select` takes a paragraph's index and an offset, and counts the paragraphs inside
 * table cells as well. Effects that need a frame, a decoded picture or a stored file are polled
 * for, while the others are expected at once, so the order of the steps is part of what is tested.
 */
import axe from "axe-core";
import { unzipSync } from "fflate";
import { expect, onTestFinished, test, vi } from "vitest";
import { cdp, type Locator, page } from "vitest/browser";
import { storeOf } from "../document/document.ts";
import { deleteComment, resolveThread } from "../edits/comments.ts";
import { imageInfoOf } from "../model/image-info.ts";
import { createDocumentLocation, createInkwrightSystem } from "../page.ts";
import {
  changesOf,
  decideAll,
  edit,
  markupOf,
  open as openBytes,
  openFixture,
  paragraphAt,
  read,
  reopened,
  textsOf,
} from "../testing/documents.ts";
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
  PIXEL_PNG,
  paragraph,
  partsOf,
  picture,
  run,
  table,
  zipOf,
} from "../testing/docx-fixture.ts";
import { click, clickAt, press } from "../testing/input.ts";
import { longDocument } from "../testing/long-document.ts";
import { choose, mountEditor } from "../testing/mounted-editor.ts";
import { turnedPhoto } from "../testing/turned-photo.ts";

/**
 * The index of a body element is appended to this. A table is one element here, though `select`
 * counts the paragraphs in its cells: in `PLAIN`, the last paragraph is `/2` as a pointer and 3
 * for `select`.
 */
const BODY = "/container/document/body/elements";
/**
 * Without `exact`, a name would also match longer labels that contain it, and the locator could
 * then stand for several buttons.
 */
const button = (name: string) => page.getByRole("button", { name, exact: true });
/**
 * For `select`, the paragraphs are 0 for "one two", 1 and 2 for the cells "a" and "b", and 3 for
 * "end".
 */
const PLAIN = docxOf([paragraph("one two"), table([["a", "b"]]), paragraph("end")]);
/**
 * The deletion and the insertion that touch each other share one card, "Replaced thirty with
 * sixty", but are two changes in the file. With the other author's insertion, the document starts
 * with three changes and one thread. `textsOf` includes deleted text, so the first paragraph reads
 * "in thirtysixty days" while the change is pending.
 */
const REVIEWED = docxOf(
  [
    paragraph(["in ", deleted("thirty", ann(2)), inserted("sixty", ann(3)), " days"]),
    paragraph([inserted("extra", { id: 4, author: "Bob" })]),
    paragraph([commented("price", 1)]),
  ],
  { comments: comment("Too high?", ann(1)) },
);

// Each row names a control, the entries to choose in its menus, and the markup that must result.
// The values are in the units of the file format: 18 pt becomes 36 half-points, 12 pt of space
// becomes 240 twentieths of a point, and a landscape Letter page is 15840 by 12240 twentieths.
test.each<[string[], string]>([
  [["Bold"], "<b/>"],
  [["Font", "Georgia"], '<rFonts ascii="Georgia"'],
  [["Font Size", "18"], '<sz val="36"/>'],
  [["Text Colour", "Red"], '<color val="FF0000"/>'],
  [["Highlight", "dark blue"], '<highlight val="darkBlue"/>'],
  [["Style", "Heading 2"], '<pStyle val="Heading2"/>'],
  [["Justify"], '<jc val="both"/>'],
  [["Spacing", "Space After", "12 pt"], '<spacing after="240"/>'],
  [["Numbered List"], "<numPr>"],
  [["Increase Indent"], '<ind left="720"/>'],
  [["Insert", "Page Break"], '<br type="page"/>'],
  [["Insert", "Section Break (Next Page)"], "<sectPr/>"],
  [["Page Setup", "Orientation", "Landscape"], '<pgSz w="15840" h="12240" orient="landscape"/>'],
])(
  "the toolbar's %j works, and is tracked in review mode",
  async ([control, ...entries], markup) => {
    const { document, select } = await mountEditor(PLAIN, "review");
    // Covers "one", so that character formatting has text to act on. Formatting of paragraphs and
    // pages applies to what surrounds the selection.
    select([0, 0], [0, 3]);
    await choose(control!, ...entries);
    expect(await markupOf(document)).toContain(markup);
    await decideAll(document, "reject");
    // For the section break the search is widened to the bare name, so that no section properties
    // of any form may be left in the text. In the other rows the replacement finds nothing and the
    // same markup is looked for again.
    expect(await markupOf(document)).not.toContain(markup.replace("<sectPr/>", "sectPr"));
    expect(await textsOf(document)).toEqual(["one two", "a", "b", "end"]);
  },
);

// At a caret there is no text to carry the formatting, so the editor has to remember it until
// something is typed. "xy" takes it over; the shortcut then switches it off again, and "z" starts
// a run without properties.
test("bold at a caret applies to what is typed next, and the toolbar shows it", async () => {
  const { document, select } = await mountEditor(PLAIN);
  select([0, 7]);
  await choose("Bold");
  await expect.element(button("Bold")).toHaveAttribute("aria-pressed", "true");
  await press("xy{Control+b}z");
  expect(await markupOf(document)).toContain(
    "<r><rPr><b/><bCs/></rPr><t>xy</t></r><r><t>z</t></r>",
  );
});

// From the cell "a", the new column makes the row "a", "", "b", and the caret moves into it. The
// new row above gets three cells and the caret goes to its first, where "c" is typed, and Tab
// leads to the second for "d".
test("tables are inserted and reshaped; columns and links are not offered in review mode", async () => {
  const { document, select, editor } = await mountEditor(PLAIN);
  select([1, 0]);
  await choose("Table", "Insert Column Right");
  await choose("Table", "Insert Row Above");
  await press("c{Tab}d");
  expect(await textsOf(document)).toEqual(["one two", "c", "d", "", "a", "", "b", "end"]);
  // The caret is still in the cell of "d", so it is the middle column that goes, and then the
  // whole table. The document is back to two paragraphs, with "one two" first.
  await choose("Table", "Delete Column");
  await choose("Table", "Delete Table");
  select([0, 3]);
  await choose("Table", "Insert Table");
  // The size is asked for first: 1 and 2 go into its two fields and Enter confirms them. The table
  // stands between the halves of the split paragraph, with the caret in its first cell, where "x"
  // lands.
  await press("1{Tab}2{Enter}x");
  expect(await textsOf(document)).toEqual(["one", "x", "", " two", "end"]);
  editor.setEditorMode("review");
  await choose("Table");
  // Waiting for an entry that is offered proves that the menu is open. Without it, the check for
  // the missing entry would also pass on a menu that had not appeared yet.
  await expect.element(page.getByRole("menuitem", { name: "Delete Row" })).toBeEnabled();
  await expect
    .element(page.getByRole("menuitem", { name: "Delete Column" }))
    .not.toBeInTheDocument();
});

// The table is inserted in the document before the browser has drawn it, so the browser's own
// selection can't be in the new cell yet. The typed text has to follow the editor's selection
// instead, or it would land in "one" or " two".
test("a key that comes before a new block has been painted lands in that block", async () => {
  const { document, select, root } = await mountEditor(PLAIN);
  select([0, 3]);
  await choose("Table", "Insert Table");
  await press("1{Tab}1");
  root.querySelector<HTMLElement>(".primary")!.click();
  // Awaiting settled promises lets the pending work run in microtasks but gives the browser no
  // chance to paint. Waiting for a frame here would remove the very situation that is tested.
  for (let turn = 0; turn < 10; turn++) await Promise.resolve();
  // Dispatched by hand, because a real key press would take a round trip to the browser, in which
  // a frame could be painted.
  root.querySelector(".sheets")!.dispatchEvent(
    new InputEvent("beforeinput", {
      inputType: "insertText",
      data: "x",
      bubbles: true,
      cancelable: true,
    }),
  );
  expect((await textsOf(document)).slice(0, 3)).toEqual(["one", "x", " two"]);
});

// Heading 2 is not an action of its own but a choice within the style menu. Enter applies it and
// gives the keyboard back to the text, so "x" is typed at the caret in front of "one". The second
// search goes one character past an existing name and must find nothing.
test("the command palette also finds what an action would offer", async () => {
  const { document, select } = await mountEditor(PLAIN);
  select([0, 0]);
  await press("{Control+/}heading 2{Enter}x");
  expect(await markupOf(document)).toMatch(
    /^<p><pPr><pStyle val="Heading2"\/><\/pPr><r><t>xone two</,
  );
  await press("{Control+/}heading 20");
  await expect.element(page.getByRole("status")).toHaveTextContent("No action matches.");
});

test("a link is inserted and removed, and a pasted picture is stored", async () => {
  const { document, select, root } = await mountEditor(PLAIN);
  select([0, 0], [0, 3]);
  await press("{Control+k}example.org/a b{Enter}");
  await expect
    .poll(() => markupOf(document))
    .toMatch(/<hyperlink [^>]*><r><rPr><rStyle val="Hyperlink"\/><\/rPr><t>one</);
  await expect.element(page.getByRole("link", { name: "one" })).toBeVisible();
  expect(
    partsOf(await document.export({ format: "docx" }))["word/_rels/document.xml.rels"],
  ).toContain('"https://example.org/a%20b" TargetMode="External"');
  await press("{Control+/}remove li{Enter}");
  // The first letter is left out on purpose: the search then finds the element `hyperlink` as well
  // as the character style `Hyperlink`, and neither may remain.
  expect(await markupOf(document)).not.toContain("yperlink");
  select([0, 3]);
  // With a caret there are no words to link, so the address itself is written at offset 3. It is
  // shown with the letters that were typed, not percent-encoded.
  await press("{Control+k}example.org/zażółć{Enter}");
  expect((await textsOf(document))[0]).toBe("oneexample.org/zażółć two");
  const clipboardData = new DataTransfer();
  clipboardData.items.add(new File([PIXEL_PNG], "a.png", { type: "image/png" }));
  root
    .querySelector(".sheets")!
    .dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true }));
  // A width of 1 shows that the stored picture was loaded and decoded; an image element alone
  // would not prove it.
  await expect.poll(() => root.querySelector<HTMLImageElement>("img[src]")?.naturalWidth).toBe(1);
});

// A picture counts as one character, so the selection runs from the start of "Logo:" to just
// behind the second picture. Cutting it leaves "above" and an empty paragraph.
test("text and pictures that are cut come back in their places, as wide as they were", async () => {
  const { document, select, root } = await mountEditor(
    docxOf([paragraph("above"), paragraph(["Logo: ", picture(6), " and"]), paragraph([picture()])]),
  );
  // Both events share one object, because synthetic clipboard events don't touch the system
  // clipboard. What the cut writes into it is what the paste reads.
  const clipboardData = new DataTransfer();
  const send = (type: string) =>
    root
      .querySelector(".sheets")!
      .dispatchEvent(new ClipboardEvent(type, { clipboardData, bubbles: true, cancelable: true }));
  // Reduces the markup to paragraphs, text and the width of each picture. Pictures must be
  // replaced first, as the second step drops every tag whose name doesn't begin with "p".
  const contents = async () =>
    (await markupOf(document))
      .replace(/<drawing>.*?cx="(\d+)".*?<\/drawing>/g, "[picture of $1]")
      .replace(/<(?!p|\/p).*?>/g, "");
  select([1, 0], [2, 1]);
  send("cut");
  await expect.poll(() => root.querySelector("img[src]")).toBeNull();
  // Pasted at offset 2, "above" is parted into "ab" and "ove": the first pasted paragraph joins
  // the one half, the last joins the other. The widths are in EMU, 12,700 to the point, so 6 and
  // 72 points give 76,200 and 914,400.
  select([0, 2]);
  send("paste");
  const widths = [6, 72].map((points) => points * 12_700);
  await expect
    .poll(contents)
    .toBe(`<p>abLogo: [picture of ${widths[0]}] and</p><p>[picture of ${widths[1]}]ove</p><p/>`);
  // A single undo takes back the whole paste, pictures and split included, and leaves the cut in
  // force.
  await press("{Control+z}");
  await expect.poll(contents).toBe("<p>above</p><p/>");
});

// The selection ends at the start of the next paragraph, so the item is cut together with its
// paragraph mark, which holds its numbering. In the newer version of the same file, both its list
// and its comment can be taken up again under their old ids.
test("what was cut comes back as it was in a newer version of the file, also if its list is gone", async () => {
  const parts = { comments: comment("Too high?", ann(1)), numbering: NUMBERING };
  const { document, editor, select, root } = await mountEditor(
    docxOf([paragraph("above"), listItem(commented("price", 1)), paragraph("end")], parts),
  );
  const clipboardData = new DataTransfer();
  const send = (type: string) =>
    root
      .querySelector(".sheets")!
      .dispatchEvent(new ClipboardEvent(type, { clipboardData, bubbles: true, cancelable: true }));
  select([1, 0], [2, 0]);
  send("cut");
  const newer = await reopened(document);
  editor.setCurrentDocument(newer, { keepsPlace: true });
  select([0, 0]);
  send("paste");
  await expect
    .poll(() => markupOf(newer))
    .toContain('<numId val="1"/></numPr></pPr><commentRangeStart id="1"/><r><t>price<');
  // The other document also has a list with id 1, but it counts in Roman numerals. Reusing that id
  // would change how the clause is numbered, so the paste has to bring its own list, which gets
  // the next free id, 3. The comment doesn't come along there.
  const renamed = { ...parts, numbering: NUMBERING.replaceAll('"decimal"', '"upperRoman"') };
  const other = await openFixture([paragraph("above"), paragraph("end")], renamed);
  editor.setCurrentDocument(other, { keepsPlace: true });
  select([0, 0]);
  send("paste");
  await expect.poll(() => markupOf(other)).toContain('<numId val="3"/></numPr></pPr><r><t>price<');
});

// Both pictures show the same file, blown up to eight million bytes by zeros behind the real
// image. Such a size doesn't fit the clipboard twice, so the editor has to keep in the page what
// it could not write there.
test("pictures that are too many for the clipboard can be pasted here, and are missed elsewhere", async () => {
  const parts = unzipSync(docxOf(paragraph(["ab", picture(), picture()])));
  const large = new Uint8Array(8_000_000);
  large.set(PIXEL_PNG);
  const { select, root } = await mountEditor(zipOf({ ...parts, "word/media/pixel.png": large }));
  const send = (type: string, clipboardData = new DataTransfer()) => {
    const event = new ClipboardEvent(type, { clipboardData, bubbles: true, cancelable: true });
    root.querySelector(".sheets")!.dispatchEvent(event);
    return clipboardData;
  };
  const count = () => root.querySelectorAll("img[src]").length;
  // The offset lies behind the end of the paragraph, which has four characters: "ab" and two
  // pictures. The whole of it is copied.
  select([0, 0], [0, 9]);
  const copied = send("copy");
  select([0, 1]);
  send("paste", copied);
  // Two pictures were there and both copies came back, so nothing needs to be reported.
  await expect.poll(count).toBe(4);
  expect(page.getByRole("alert").query()).toBeNull();
  select([0, 0], [0, 1]);
  // As on another page, nothing is known any more of what had no room.
  send("copy");
  select([0, 1]);
  send("paste", copied);
  await expect.poll(() => page.getByRole("alert").query()?.textContent).toContain("missing");
  // One of the two pictures had room on the clipboard, so the count goes from four to five, and
  // the notice speaks of the other.
  expect(count()).toBe(5);
  // Removed by hand, so that the next expectation can't be met by the notice that is already
  // there.
  page.getByRole("alert").element().remove();
  const only = new DataTransfer();
  // A picture that is known by a reference alone, which this page can't resolve. Here too the user
  // must be told, even though there is no other content.
  only.setData("text/html", '<p><img data-picture="of another page"></p>');
  send("paste", only);
  await expect.poll(() => page.getByRole("alert").query()?.textContent).toContain("missing");
});

// The chart is a picture whose drawing has been swapped for a chart reference, and it has no text
// of its own. The citation is a field, of which the shown words "(Berg, 2024)" can still be
// pasted.
test.each([
  ["a chart", picture().replace(/<pic:pic>.*<\/pic:pic>/, "<c:chart/>"), "", "chart"],
  ["a citation", field('ADDIN CITE {"id":1}', "(Berg, 2024)"), "(Berg, 2024)", "citations"],
])(
  "who copies %s into another document is told that it can't be one there",
  async (_, object, shown, named) => {
    const clipboardData = new DataTransfer();
    const send = (root: ShadowRoot, type: string) =>
      root
        .querySelector(".sheets")!
        .dispatchEvent(
          new ClipboardEvent(type, { clipboardData, bubbles: true, cancelable: true }),
        );
    const source = await mountEditor(docxOf([paragraph(["Sales: ", object]), paragraph("grow")]));
    const other = await mountEditor(PLAIN);
    const told = () => other.root.querySelector('[role="alert"]')?.textContent;
    // The first turn copies the plain paragraph "grow" and must raise no notice, which is checked
    // as the second turn begins. The second copies both paragraphs. It pastes behind the "grow"
    // already there, so the first paragraph then reads "growSales: " with the words of the object,
    // if it has them.
    for (const [from, text] of [
      [1, "growone two"],
      [0, `growSales: ${shown}`],
    ] as const) {
      expect(told()).toBeUndefined();
      source.select([from, 0], [1, 4]);
      send(source.root, "copy");
      send(other.root, "paste");
      await expect.poll(() => textsOf(other.document)).toContain(text);
    }
    await expect.poll(told).toContain(named);
  },
);

// A picture that can't be decoded must not make the whole paste fail.
test("a damaged photo doesn't keep the words beside it from being pasted", async () => {
  const photo = await (await turnedPhoto()).bytes();
  // Looks for the two bytes 0xFF 0xDA, which begin the pixel data of a JPEG. Cut off right before
  // them, the file keeps a valid header but holds no picture.
  const startOfPixels = photo.findIndex((byte, at) => byte === 0xff && photo[at + 1] === 0xda);
  const source = `data:image/jpeg;base64,${photo.subarray(0, startOfPixels).toBase64()}`;
  const { select, root, paragraphs } = await mountEditor(docxOf(paragraph("")));
  const clipboardData = new DataTransfer();
  clipboardData.setData("text/html", `<p>Our logo <img src="${source}"></p>`);
  select([0, 0]);
  root
    .querySelector(".sheets")!
    .dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  await expect.poll(() => paragraphs()[0]!.textContent).toContain("Our logo");
});

// The size in the document is that of the upright photo, 20 by 40 pixels, at 9,525 EMU for a pixel
// of 1/96 inch.
test("a photo that was taken with the camera turned is stored upright", async () => {
  const { document, select, root } = await mountEditor(PLAIN);
  const clipboardData = new DataTransfer();
  clipboardData.items.add(await turnedPhoto());
  select([0, 0]);
  root
    .querySelector(".sheets")!
    .dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true }));
  await expect
    .poll(() => markupOf(document))
    .toContain(`extent cx="${20 * 9525}" cy="${40 * 9525}"/>`);
  const parts = unzipSync(await document.export({ format: "docx" }));
  const stored = parts[Object.keys(parts).find((name) => name.endsWith(".jpeg"))!]!;
  // Decoded as Latin-1, each byte becomes one character, so the marker can be searched for as
  // text. It must be gone: a program that honours the orientation it holds would turn the upright
  // pixels once more.
  expect(new TextDecoder("latin1").decode(stored)).not.toContain("Exif");
  const bitmap = await createImageBitmap(new Blob([stored as Uint8Array<ArrayBuffer>]));
  const context = new OffscreenCanvas(20, 40).getContext("2d")!;
  context.drawImage(bitmap, 0, 0);
  // The thresholds leave room for the losses of JPEG compression, which doesn't keep a pure red
  // exactly. Red has to be near the top, at y = 3, and not at y = 17.
  const isRed = (x: number, y: number) => {
    const [red, green] = context.getImageData(x, y, 1, 1).data;
    return red! > 200 && green! < 60;
  };
  expect([bitmap.width, bitmap.height, isRed(10, 3), isRed(10, 17)]).toEqual([20, 40, true, false]);
});

// Filled with white, the picture has no transparent pixel and can be stored as JPEG. Filled with
// "transparent", the canvas stays clear, and PNG is needed to keep that.
test.each([
  ["without transparency", "white", "jpeg"],
  ["with transparency", "transparent", "png"],
])(
  "a WebP picture %s is stored so that older word processors show it",
  async (_, ground, format) => {
    const canvas = new OffscreenCanvas(20, 10);
    const context = canvas.getContext("2d")!;
    context.fillStyle = ground;
    context.fillRect(0, 0, 20, 10);
    const picture = await canvas.convertToBlob({ type: "image/webp" });
    const { document, select, root } = await mountEditor(PLAIN);
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File([picture], "bunting.webp", { type: picture.type }));
    select([0, 0]);
    root
      .querySelector(".sheets")!
      .dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true }));
    await expect.poll(() => markupOf(document)).toContain(`extent cx="${20 * 9525}"`);
    const parts = unzipSync(await document.export({ format: "docx" }));
    const stored = Object.keys(parts).find((name) => name.startsWith("word/media/picture."))!;
    // The extension is read from the stored bytes as well as from the part's name, so a file that
    // was merely renamed would not pass.
    expect([stored, imageInfoOf(parts[stored]!)?.extension]).toEqual([
      `word/media/picture.${format}`,
      format,
    ]);
  },
);

// The price limit is in a run with the `vanish` property. It must be missing from the plain text,
// from the HTML and from what a host gets from `getSelectionContent`, since the person who copies
// can't see that it is in the selection.
test("hidden text is not copied", async () => {
  const hidden = run(" (up to 1200 is fine)", "<w:vanish/>");
  const { select, root, editor } = await mountEditor(
    docxOf([paragraph(["We offer 900 euros", hidden, "."]), paragraph("Regards")]),
  );
  select([0, 0], [1, 7]);
  const clipboardData = new DataTransfer();
  root
    .querySelector(".sheets")!
    .dispatchEvent(new ClipboardEvent("copy", { clipboardData, bubbles: true, cancelable: true }));
  const texts = ["text/plain", "text/html"].map((type) => clipboardData.getData(type));
  expect(texts[0]).toBe("We offer 900 euros.\nRegards");
  expect(texts[1]).not.toContain("1200");
  expect(editor.getSelectionContent({ format: "text" })).toBe(texts[0]);
});

// The fraction is built from a numerator 1 and a denominator 2 and is written as "1/2" within its
// sentence. The three ways to get at the selection have to agree on that line.
test("a formula is copied as a line of text, for programs that can't show it", async () => {
  const number = (value: number) => `<m:r><m:t>${value}</m:t></m:r>`;
  const half = `<m:f><m:num>${number(1)}</m:num><m:den>${number(2)}</m:den></m:f>`;
  const { select, root, editor } = await mountEditor(
    docxOf(paragraph(["Add ", `<m:oMath>${half}</m:oMath>`, " to it."])),
  );
  select([0, 0], [0, 14]);
  const clipboardData = new DataTransfer();
  root
    .querySelector(".sheets")!
    .dispatchEvent(new ClipboardEvent("copy", { clipboardData, bubbles: true, cancelable: true }));
  expect(clipboardData.getData("text/plain")).toBe("Add 1/2 to it.");
  expect(clipboardData.getData("text/html")).toContain("Add 1/2 to it.");
  expect(editor.getSelectionContent({ format: "text" })).toBe("Add 1/2 to it.");
});

// For `select`, the paragraphs are 0 for "Due:", 1 to 4 for the cells row by row, and 5 for "end".
// In the expected blocks, an array is a row of a table and a string is a paragraph.
test.each<[string, [number, number], [number, number], (string[] | string)[]]>([
  [
    "rows with the text around them",
    [0, 0],
    [5, 3],
    ["Due:", ["Flour", "88.00"], ["Rent", "(37.50)"], "end"],
  ],
  [
    "rows from the second cell on",
    [2, 0],
    [4, 7],
    [
      ["", "88.00"],
      ["Rent", "(37.50)"],
    ],
  ],
  ["cells of one row", [3, 0], [4, 7], [["Rent", "(37.50)"]]],
  ["words of one cell", [2, 0], [2, 2], ["88"]],
])("other programs get %s of a table as they stand", async (_, from, to, blocks) => {
  const rows = [
    ["Flour", "88.00"],
    ["Rent", "(37.50)"],
  ];
  const { select, root } = await mountEditor(
    docxOf([paragraph("Due:"), table(rows), paragraph("end")]),
  );
  select(from, to);
  const clipboardData = new DataTransfer();
  root
    .querySelector(".sheets")!
    .dispatchEvent(new ClipboardEvent("copy", { clipboardData, bubbles: true, cancelable: true }));
  const { body } = new DOMParser().parseFromString(clipboardData.getData("text/html"), "text/html");
  // Each table is flattened into its rows, so that the HTML can be compared with the same list as
  // the plain text.
  const copied = [...body.children].flatMap((block): (string[] | string)[] =>
    block instanceof HTMLTableElement
      ? [...block.rows].map(({ cells }) => [...cells].map(({ textContent }) => textContent))
      : [block.textContent],
  );
  expect(copied).toEqual(blocks);
  // In plain text, a tab parts the cells of a row and a line break parts the rows, which
  // spreadsheets read as a table.
  const lines = blocks.map((block) => (typeof block === "string" ? block : block.join("\t")));
  expect(clipboardData.getData("text/plain")).toBe(lines.join("\n"));
});

/** What is on the clipboard after a copy. */
function copiedFrom(root: ShadowRoot): DataTransfer {
  // The editor's listener fills this object while the event is dispatched, so it can be read as
  // soon as `dispatchEvent` returns.
  const clipboardData = new DataTransfer();
  root
    .querySelector(".sheets")!
    .dispatchEvent(new ClipboardEvent("copy", { clipboardData, bubbles: true, cancelable: true }));
  return clipboardData;
}

// The numbers are not part of the text in the file but follow from the lists, so a copy has to
// write them out. The second level counts within "Rent" and gives 2.1 and 2.2, after which the
// first level goes on with 3.
test("other programs get headings, numbers, points and links, and words without them", async () => {
  const address = (text: string, target: string) => field(` HYPERLINK "${target}" `, text);
  const body = [
    listItem("Terms").replace("<w:pPr>", '<w:pPr><w:pStyle w:val="Heading1"/>'),
    listItem("Rent"),
    listItem("It is due monthly.", 1, 1),
    listItem(["See ", address("our list", "https://a.example/list"), " and above."], 1, 1),
    listItem(address("www.b.example", "https://www.b.example/")),
    listItem(["Not ", address("this", "javascript:alert(1)")], 2),
    listItem("Keys", 2, 1),
  ];
  const styles =
    '<w:style w:type="paragraph" w:styleId="Heading1"><w:name w:val="heading 1"/></w:style>';
  const { select, root } = await mountEditor(docxOf(body, { numbering: NUMBERING, styles }));
  select([0, 0], [6, 4]);
  const all = copiedFrom(root);
  expect(all.getData("text/plain")).toBe(
    [
      "1. Terms",
      "2. Rent",
      "2.1. It is due monthly.",
      "2.2. See our list <https://a.example/list> and above.",
      "3. www.b.example",
      "- Not this",
      "  - Keys",
    ].join("\n"),
  );
  // The styles are stripped before the comparison, which is about structure: a heading, paragraphs
  // with their numbers as text, links, and a nested list for the points.
  expect(all.getData("text/html").replace(/ style="[^"]*"/g, "")).toBe(
    '<h1>1. Terms</h1><p>2. Rent</p><p>2.1. It is due monthly.</p><p>2.2. See <a href="https://a.example/list">our list</a> and above.</p><p>3. <a href="https://www.b.example/">www.b.example</a></p><ul><li>Not this<ul><li>Keys</li></ul></li></ul>',
  );
  // Characters 4 to 12 are "our list", a part of the clause. Such a copy has the link but not the
  // number 2.2, which belongs to the whole paragraph.
  select([3, 4], [3, 12]);
  const words = copiedFrom(root);
  expect(words.getData("text/plain")).toBe("our list");
  expect(words.getData("text/html")).toContain('><a href="https://a.example/list">our list</a><');
  expect(words.getData("text/html")).not.toContain("2.2");
});

// The second paragraph is already an item of the list and shows its own number. If the "1. " of
// the copied line were pasted as text, the clause would be numbered twice.
test("pasted without formatting into a document, a clause has only its words", async () => {
  const { document, select, root } = await mountEditor(
    docxOf([listItem("Rent"), listItem("")], { numbering: NUMBERING }),
  );
  select([0, 0], [0, 4]);
  // A new object takes over the plain text alone, as a paste without formatting does. With the
  // other formats there, the editor could use those instead.
  const plain = new DataTransfer();
  plain.setData("text/plain", copiedFrom(root).getData("text/plain"));
  expect(plain.getData("text/plain")).toBe("1. Rent");
  select([1, 0]);
  root
    .querySelector(".sheets")!
    .dispatchEvent(
      new ClipboardEvent("paste", { clipboardData: plain, bubbles: true, cancelable: true }),
    );
  await expect.poll(() => textsOf(document)).toEqual(["Rent", "Rent"]);
});

// The middle row is marked as deleted as a whole and its texts are struck out as well. It must
// leave no empty row behind in either format.
test("other programs get the lines of a table, and no row that is struck out", async () => {
  const border = '<w:tcBorders><w:top w:val="single" w:sz="8" w:color="FF0000"/></w:tcBorders>';
  const lined = `<w:tcPr>${border}</w:tcPr>${paragraph("Flour")}`;
  const gone = `<w:del ${attributed(ann(1))}/>`;
  const struck = (text: string) => paragraph(deleted(text, ann(2)));
  const rows = [
    [lined, "88.00"],
    [struck("Rent"), struck("37.50")],
    ["Salt", "2.00"],
  ];
  const { select, root } = await mountEditor(docxOf([table(rows, { 1: gone }), paragraph("end")]));
  // The six cells are 0 to 5, so paragraph 6 is "end", and the selection covers the table and the
  // text below it.
  select([0, 0], [6, 3]);
  const copied = copiedFrom(root);
  expect(copied.getData("text/plain")).toBe("Flour\t88.00\nSalt\t2.00\nend");
  const { body } = new DOMParser().parseFromString(copied.getData("text/html"), "text/html");
  const cells = [...body.querySelectorAll("td")];
  expect(cells.map(({ textContent }) => textContent)).toEqual(["Flour", "88.00", "Salt", "2.00"]);
  // Border sizes are in eighths of a point, so 8 gives a line of 1pt. The line was set on the
  // first cell and must not spread to the others.
  expect(cells.map(({ style }) => style.borderTop)).toEqual([
    "1pt solid rgb(255, 0, 0)",
    "",
    "",
    "",
  ]);
});

// The clipboard data is in the editor's own format, a whole document as Base64 within JSON. It has
// 100,001 empty paragraphs, which the message names with a separator. The text that was there must
// stay as it is.
test("a clipboard with more paragraphs than any document is refused", async () => {
  const { document, select, root } = await mountEditor(docxOf(paragraph("Rent")));
  const clipboardData = new DataTransfer();
  const forged = docxOf("<w:p/>".repeat(100_001)).toBase64();
  clipboardData.setData("application/x-inkwright-document", JSON.stringify({ document: forged }));
  select([0, 0]);
  root
    .querySelector(".sheets")!
    .dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  await expect.poll(() => root.textContent).toContain("That is too much to paste: 100,001");
  expect(await textsOf(document)).toEqual(["Rent"]);
});

// "sixty" was inserted by one author and deleted again by another, so what would otherwise be a
// replacement is now, for the reader, just the deletion of "thirty".
test("a card says what is left of a change from which another author has deleted", async () => {
  const sixty = inserted([deleted("sixty", { id: 4, author: "Bob" })], ann(3));
  const { root } = await mountEditor(
    docxOf(paragraph(["in ", deleted("thirty", ann(2)), sixty, " days"])),
  );
  await expect.poll(() => root.querySelector(".summary")?.textContent).toBe("Deleted thirty");
});

// Both fields show "Rent", but point to different bookmarks. Described by its text alone, the
// change would read as replacing a word with itself.
test("a card says that a reference leads elsewhere if it reads the same", async () => {
  const [old, now] = ["_Ref1", "_Ref2"].map((name) => field(`REF ${name} \\h`, "Rent"));
  const { root } = await mountEditor(
    docxOf(paragraph(["See ", deleted([old!], ann(2)), inserted([now!], ann(3))])),
  );
  await expect.poll(() => root.querySelector(".summary")?.textContent).toBe("Redirected Rent");
});

// Two passages were moved to places that don't adjoin. For `select`, 0 and 1 are the old places of
// "a" and "b", and 3 and 5 the new ones.
test("moved text has one card with all of it, at the place where the caret is", async () => {
  const moved = (side: string, text: string) =>
    paragraph([`<w:move${side} ${attributed(ann(1))}>${run(text)}</w:move${side}>`]);
  const { document, root, select } = await mountEditor(
    docxOf([
      moved("From", "a"),
      moved("From", "b"),
      paragraph("-"),
      moved("To", "a"),
      paragraph("-"),
      moved("To", "b"),
    ]),
  );
  // How far the card's top is from the top of a paragraph. `nth-child` counts from 1 and `select`
  // from 0, hence the added one.
  const distanceTo = (index: number) => {
    const [card, text] = [".card", `.text > p:nth-child(${index + 1})`].map((selector) =>
      root.querySelector(selector)!.getBoundingClientRect(),
    );
    return Math.abs(card!.top - text!.top);
  };
  // One place is at the origin of the move and one at its destination. The same card has to come
  // to both, whichever side the caret is on.
  for (const place of [1, 3]) {
    select([place, 0]);
    await expect.poll(() => distanceTo(place)).toBeLessThan(10);
  }
  expect(root.querySelector(".summary")?.textContent).toBe("Moved a b");
  await click(button("Reject"));
  // Rejecting from the one card undoes the whole move: both texts stay in their old places, and
  // their new paragraphs are left empty.
  expect(await textsOf(document)).toEqual(["a", "b", "-", "", "-", ""]);
});

// Neither object has words of its own. The reference is named in brackets and the picture stands
// as a symbol; otherwise the card would seem to speak of a deletion of nothing.
test("a card calls a deleted footnote by its name", async () => {
  const { root } = await mountEditor(
    docxOf(paragraph(["due", deleted([noteReference(2), picture()], ann(1))]), {
      footnotes: note(2, "Monthly."),
    }),
  );
  await expect.poll(() => root.querySelector(".summary")?.textContent).toBe("Deleted [footnote]▣");
});

// The change comes last and its card is the active one, so it is drawn towards its own text. Six
// long threads above it need more height than there is, and would be pushed out over the top of
// the desk, where no scrolling reaches.
test("the first thread can be read though those beside a change take more room than there is above it", async () => {
  const words = "Is this what was agreed with the tenant in spring? ".repeat(12);
  const ids = [1, 2, 3, 4, 5, 6];
  const threads = ids.map((id) => paragraph([commented("x", id)]));
  const { root, select } = await mountEditor(
    docxOf([...threads, paragraph(inserted("change", ann(9)))], {
      comments: ids.map((id) => comment(words, ann(id))).join(""),
    }),
  );
  select([6, 3]);
  const topOf = (card: string) => root.querySelector(card)!.getBoundingClientRect().top;
  await expect.poll(() => root.querySelector(".card.active .summary")).not.toBe(null);
  // Both ends have to hold together: the first card begins within the desk, and the summary of the
  // active one still ends within the window.
  expect(topOf(".card")).toBeGreaterThanOrEqual(topOf(".desk"));
  const { bottom } = root.querySelector(".card.active .summary")!.getBoundingClientRect();
  expect(bottom).toBeLessThanOrEqual(innerHeight);
});

// The threads are read from a reopened copy of the document, so what counts is what would be
// saved, not what the cards show.
test("cards accept, reject, reply, edit, resolve and delete", async () => {
  const { document } = await mountEditor(REVIEWED, "review");
  const threads = async () =>
    read(await reopened(document), (draft) => draft.commentThreads().all());
  await click(
    page.getByRole("article", { name: /^Change by Ann:/ }).getByRole("button", { name: "Accept" }),
  );
  await click(
    page.getByRole("article", { name: /^Change by Bob:/ }).getByRole("button", { name: "Reject" }),
  );
  // Accepting the first change removes "thirty" and keeps "sixty". Rejecting the second takes the
  // inserted word away, but its paragraph stays, empty.
  expect(await textsOf(document)).toEqual(["in sixty days", "", "price"]);
  expect(await changesOf(document)).toEqual([]);
  await click(page.getByRole("textbox", { name: "Reply" }));
  await press("No{Enter}");
  await expect.element(page.getByText("No", { exact: true })).toBeVisible();
  // The comment and its reply each have an Edit button, and the last belongs to the reply. "Yes"
  // replaces "No" without anything being deleted first, as the thread read below shows.
  await click(button("Edit").last());
  await press("Yes{Enter}");
  await click(button("Resolve"));
  expect(await threads()).toMatchObject([
    { resolved: true, replies: [{ author: "Pat", text: "Yes" }] },
  ]);
  await click(button("Reopen"));
  // The first Delete button is that of the comment that opens the thread, so the reply goes with
  // it. The anchors in the text must disappear too, which the search for "comment" in the markup
  // covers.
  await click(button("Delete").first());
  expect(await threads()).toEqual([]);
  expect(await markupOf(document)).not.toContain("comment");
});

// The direction has to follow from the words, as the interface itself is in English. It is checked
// twice, in the field while the reply is still being written and in the comment that is shown
// afterwards.
test("a comment in Arabic is typed and shown from right to left", async () => {
  await mountEditor(REVIEWED, "review");
  const reply = page.getByRole("textbox", { name: "Reply" });
  const directionOf = (each: Locator) => getComputedStyle(each.element()).direction;
  await click(reply);
  await reply.fill("أحسنت!");
  expect(directionOf(reply)).toBe("rtl");
  await press("{Enter}");
  await expect.poll(() => directionOf(page.getByText("أحسنت!", { exact: true }))).toBe("rtl");
});

// `aria-details` holds the id of the card, which is looked up in the shadow root, since ids are
// not visible beyond it. The descriptions of the pins give each paragraph with its changes
// applied: "in sixty days", without the deleted word.
test("a commented passage is marked as one, and leads to its card, told with its paragraph as it now reads", async () => {
  const { root } = await mountEditor(REVIEWED);
  const passage = () => root.querySelector('[role="mark"]');
  await expect.poll(() => passage()?.textContent).toBe("price");
  const card = () => root.getElementById(passage()!.getAttribute("aria-details")!);
  await expect.poll(() => card()?.ariaLabel).toBe("Comment by Ann: Too high?");
  const pins = () => [...root.querySelectorAll("article .pin")];
  expect(pins().map((pin) => pin.ariaDescription)).toEqual(["in sixty days", "extra", "price"]);
});

// Several buttons have the same label, so a screen reader needs the description to tell them
// apart. The descriptions are given as elements, and the first one's text is compared for each
// button, in document order.
test("each button of a card is told with the change or the comment that it acts on", async () => {
  const { root } = await mountEditor(REVIEWED);
  await expect.element(button("Resolve")).toBeVisible();
  const buttons = [...root.querySelectorAll("article :is(header, footer) button")];
  const told = ({ ariaLabel, ariaDescribedByElements: about }: Element) =>
    `${ariaLabel}: ${about?.[0]?.textContent}`;
  expect(buttons.map(told)).toEqual([
    "Accept: Replaced thirty with sixty",
    "Reject: Replaced thirty with sixty",
    "Accept: Inserted extra",
    "Reject: Inserted extra",
    "Resolve: Too high?",
    "Edit: Too high?",
    "Delete: Too high?",
  ]);
});

// Each author has a colour, and eight of them stand for a good range. Every passage is inserted
// and commented at once, so that the author's colour lies on the background of the comment. Change
// ids start at 100 to stay apart from those of the comments.
test("every author's words can be read where a comment or a change is marked", async () => {
  const authors = ["Ann", "Bob", "Cem", "Dora", "Eve", "Finn", "Gus", "Hana"];
  const written = authors.map((author, id) =>
    paragraph(commented(inserted(`By ${author}`, { id: 100 + id, author }), id)),
  );
  const comments = authors.map((_, id) => comment("Why?", ann(id))).join("");
  const { root, paragraphs, select } = await mountEditor(docxOf(written, { comments }));
  // The caret goes into each passage in turn, because the active one has a background of its own.
  // The contrast is measured after the class for it is there, and a failure lists the elements
  // concerned.
  for (const at of authors.keys()) {
    select([at, 1]);
    await expect
      .poll(() => paragraphs()[at]!.querySelector(".active, .active-change"))
      .toBeTruthy();
    const { violations } = await axe.run(root.host, { runOnly: ["color-contrast"] });
    expect(violations.flatMap(({ nodes }) => nodes.map(({ html }) => html))).toEqual([]);
  }
});

// The changes are made through the document's own interface, so the caret stays in "one two" while
// others take place further down.
test("whoever undoes what is far from the caret is told what has changed there", async () => {
  const { document, select } = await mountEditor(PLAIN);
  select([0, 3]);
  await edit(document, (draft) => draft.replaceText("end", "the end"));
  await edit(document, (draft) => {
    draft.body().content().addParagraph(1).asTextView().setText("Pets are allowed.");
  });
  const told = page.getByText(/ elsewhere: /);
  // The undo goes back in the reverse order, first the added paragraph and then the replaced word,
  // and the redo goes forward again. The message says what happened to the text just now, so
  // undoing an insertion reads "Removed".
  for (const [keys, words] of [
    ["{Control+z}", "Removed elsewhere: Pets are allowed."],
    ["{Control+z}", "Changed elsewhere: end"],
    ["{Control+y}", "Changed elsewhere: the end"],
    ["{Control+y}", "Added elsewhere: Pets are allowed."],
  ] as const) {
    await press(keys);
    await expect.element(told).toHaveTextContent(words);
    await expect.element(told).toHaveAttribute("aria-live");
  }
  // This undo takes back the "!" that was typed at the caret. The person sees that for themselves,
  // and the earlier message must not stay.
  await press("!{Control+z}");
  await expect.element(told).not.toBeInTheDocument();
});

// Once somebody has typed, Tab belongs to the text and would write a tab character. After a
// search, a shown place or a sent comment, the selection is there to be looked at, so the key
// moves the focus again.
test("Tab leads on from what a search, a citation or a new comment is about, and types nothing there", async () => {
  const { editor, document, root, select } = await mountEditor(PLAIN);
  const leadsOn = async () => {
    await press("{Shift+Tab}");
    expect(root.activeElement?.closest('[role="toolbar"]')).toBeTruthy();
  };
  select([0, 3]);
  await press("x{Control+f}");
  await page.getByRole("textbox", { name: "Find in document" }).fill("two");
  await press("{Escape}");
  await leadsOn();
  // The characters 0 to 3 of the third body element are the word "end".
  const place = { pointer: `${BODY}/2`, range: { begin: 0, end: 3 } };
  await editor.navigateTo(await createDocumentLocation(await document.saveDocument(), place));
  editor.focus();
  await leadsOn();
  select([0, 0], [0, 4]);
  await press("{Control+/}Add Comment{Enter}Why?{Enter}");
  await expect.element(page.getByRole("article", { name: /Why/ })).toBeInTheDocument();
  await leadsOn();
  // The "x" typed at the start is the sole change to the paragraph. A tab character here would
  // mean that one of the keys had reached the text.
  expect((await textsOf(document))[0]).toBe("onex two");
});

// The test goes through two states. Until somebody works in the text, Tab passes through it, from
// the toolbar to the document and out. After a click, the same key writes a tab character.
test("Tab leads through the text, and works in it once somebody does", async () => {
  const { document, root, paragraphs } = await mountEditor(PLAIN);
  const tool = () => root.activeElement?.closest('[role="toolbar"]');
  root.querySelector<HTMLElement>('[role="toolbar"] [tabindex="0"]')!.focus();
  await press("{Tab}");
  expect(root.activeElement?.ariaLabel).toBe("Document");
  await press("{Shift+Tab}");
  expect(tool()).toBeTruthy();
  await press("{Tab}");
  await press("{Tab}");
  // The shadow root has no active element once the focus is outside the editor.
  expect(root.activeElement).toBeNull();
  await press("{Shift+Tab}");
  expect(root.activeElement?.ariaLabel).toBe("Document");
  expect((await textsOf(document))[0]).toBe("one two");
  const { left, top } = paragraphs()[0]!.getBoundingClientRect();
  // One pixel from the left edge, which puts the caret in front of the first letter. The tab
  // character and later the "x" therefore come before "one two".
  await clickAt(left + 1, top + 8);
  await press("{Tab}");
  expect((await textsOf(document))[0]).toBe("\tone two");
  // Whoever comes back later passes through again.
  await press("{Escape}{Tab}{Tab}{Tab}");
  expect(root.activeElement).toBeNull();
  await clickAt(left + 1, top + 8);
  // This time something is typed before Escape, and the way out has to be free all the same.
  await press("x{Escape}{Tab}{Tab}{Tab}");
  expect(root.activeElement).toBeNull();
  expect((await textsOf(document))[0]).toBe("x\tone two");
});

// Finding the next element to focus could make the browser lay out paragraphs that are off screen,
// one after the other. The count of layouts tells whether that happens: for 600 paragraphs it must
// stay below 200.
test("the Tab key leads into a long document, through it and out without laying out all of it", async () => {
  const layouts = async () => {
    const { metrics } = await cdp().send("Performance.getMetrics");
    return metrics.find(({ name }) => name === "LayoutCount")!.value;
  };
  await cdp().send("Performance.enable");
  // The editor's own page never sees a key that is pressed in another frame.
  const before = window.document.createElement("iframe");
  // The frame comes before the editor in the page, so Tab from its button leads into the editor,
  // and Shift+Tab leads back to the frame.
  window.document.body.prepend(before);
  const button = before.contentDocument!.createElement("button");
  before.contentDocument!.body.append(button);
  onTestFinished(() => before.remove());
  const { root, paragraphs } = await mountEditor(longDocument(600));
  await expect.poll(() => paragraphs().length).toBe(600);
  // The role of what has the focus within the editor, or else the element of the page that has it.
  // For a focus inside the frame that is the frame element itself.
  const focused = () => root.activeElement?.role ?? window.document.activeElement;
  const start = await layouts();
  button.focus();
  await press("{Tab}{Tab}");
  expect(focused()).toBe("textbox");
  await press("{Tab}");
  expect(focused()).not.toBe("textbox");
  root.querySelector<HTMLElement>(".sheets")!.focus();
  const desk = root.querySelector(".desk")!;
  // Scrolled away from the top first, since moving the focus out must not bring the text back to
  // where the caret is.
  desk.scrollTop = 3000;
  await press("{Escape}{Shift+Tab}");
  expect(focused()).toBe(before);
  expect((await layouts()) - start).toBeLessThan(200);
  // What is on screen stays there.
  expect(desk.scrollTop).toBe(3000);
  // Paragraphs off screen can be skipped by the browser. This asks for one that is really
  // rendered, as a desk that kept its position but showed nothing would also pass the line above.
  expect(paragraphs().some((shown) => shown.checkVisibility({ contentVisibilityAuto: true }))).toBe(
    true,
  );
});

// At a width of 700 the changes are shown as pins, which open into cards. The "x" is typed first,
// so that the editor is in the state in which keys belong to the text.
test("by keys, changes are decided on one after the other", async () => {
  const { document, root, select } = await mountEditor(
    docxOf(["a", "b"].map((text, id) => paragraph(["- ", inserted(text, ann(id))]))),
    "edit",
    700,
  );
  const focusName = () => root.activeElement?.ariaLabel;
  await expect.poll(() => root.querySelectorAll(".pin")).toHaveLength(2);
  select([0, 0]);
  await press("x");
  (root.querySelector(".card .pin") as HTMLElement).focus();
  // Enter opens the card and Tab leads to its first button. Deciding removes that button, and the
  // focus must not be lost with it: the next Tab has to reach the pin of the second change.
  await press("{Enter}");
  await expect.poll(() => root.querySelector(".card.active")).toBeTruthy();
  await press("{Tab}");
  expect(focusName()).toBe("Accept");
  await press("{Enter}");
  await expect.poll(() => root.querySelectorAll(".pin")).toHaveLength(1);
  await press("{Tab}");
  expect(focusName()).toBe("Show Change by Ann: Inserted b");
  // The "x" is the only thing that came into the text, so neither Enter split a paragraph nor did
  // Tab write anything.
  expect(await textsOf(document)).toEqual(["x- a", "- b"]);
});

// The three changes stand 201 paragraphs apart. Cards far from the visible part are not kept in
// the page, so going from one to the next by keyboard needs more than the browser's own order of
// focus.
test("in a long document, Tab leads to a change far below, and at the end the last one has its card", async () => {
  const filling = Array.from({ length: 200 }, (_, index) => paragraph(`Clause ${index}`));
  const change = (text: string, id: number) => paragraph(["- ", inserted(text, ann(id))]);
  const { root } = await mountEditor(
    docxOf([change("a", 1), ...filling, change("b", 2), ...filling, change("c", 3), ...filling]),
  );
  const focused = () => root.activeElement?.closest("article");
  const accept = (text: string) =>
    page
      .getByRole("article", { name: `Change by Ann: Inserted ${text}` })
      .getByRole("button", { name: "Accept" });
  await expect.element(accept("b")).toBeInTheDocument();
  accept("a").element().focus();
  // The first Tab goes from Accept to Reject in the same card, and the second to the card of the
  // next change. The text scrolls there with the focus.
  await press("{Tab}{Tab}");
  await expect.poll(() => focused()?.ariaLabel).toBe("Change by Ann: Inserted b");
  const desk = root.querySelector(".desk")!;
  await expect.poll(() => desk.scrollTop).toBeGreaterThan(1000);
  await expect.element(accept("c")).toBeInTheDocument();
  desk.scrollTop = desk.scrollHeight;
  // The focus is taken out of the card for "b" before the cards at the end are counted, so that it
  // can't be what holds that card there.
  (root.activeElement as HTMLElement).blur();
  await expect
    .poll(() => [...root.querySelectorAll("article")].map((card) => card.ariaLabel))
    .toEqual(["Change by Ann: Inserted c"]);
  // The name of the region still counts the three changes, though one card is there.
  await expect
    .element(page.getByRole("complementary", { name: "Comments and changes: 3" }))
    .toBeInTheDocument();
});

// After the click the focus is in or near a card, not in the text. The shortcut has to work from
// there, without a click into the document first. One row undoes a decision on text, the other the
// state of a thread.
test.each([
  [/^Change by Ann:/, "Accept"],
  [/^Comment by Ann:/, "Resolve"],
])("the keyboard undoes at once what was pressed in a card: %s, %s", async (card, name) => {
  const { document } = await mountEditor(REVIEWED, "review");
  const state = async () => [
    await changesOf(document),
    await read(document, (draft) => draft.commentThreads().all()[0]!.resolved),
  ];
  const original = await state();
  await click(page.getByRole("article", { name: card }).getByRole("button", { name }));
  // Waiting for the state to differ makes sure that there is something to undo. Otherwise the last
  // comparison could succeed before the click had any effect.
  await expect.poll(state).not.toEqual(original);
  await press("{Control+z}");
  await expect.poll(state).toEqual(original);
});

// When the first card is gone, the next can move up to the same spot, where the second click of
// the double click then falls on its button. That click must decide nothing and raise no notice.
test("a double click in a card decides only its own change", async () => {
  const { document } = await mountEditor(
    docxOf(paragraph([inserted("a", ann(1)), " and ", inserted("b", ann(2))])),
    "review",
  );
  await expect.poll(() => button("Reject").elements()).toHaveLength(2);
  // Measured before the click, because both clicks have to go to the same point and the button
  // that was there disappears with the first.
  const { x, y, width, height } = button("Reject").first().element().getBoundingClientRect();
  await clickAt(x + width / 2, y + height / 2, 2);
  await expect.poll(() => button("Reject").elements()).toHaveLength(1);
  expect(await changesOf(document)).toEqual(["insertion Ann: b"]);
  expect(page.getByRole("alert").query()?.textContent ?? "").toBe("");
});

// The header has a change of its own, which no selection in the body can touch. With the first two
// paragraphs selected, two changes are offered, and the other two stay. With the whole body
// selected, the offer includes the header.
test("several changes are accepted at once, with all text selected also those outside it", async () => {
  const { document, select } = await mountEditor(
    docxOf(
      ["a", "b", "c"].map((text) => paragraph(["- ", inserted(text, ann(1))])),
      { header: paragraph(inserted("h", ann(2))) },
    ),
  );
  const acceptSelected = async (name: string) => {
    await press("{Control+/}");
    await click(page.getByRole("menuitem", { name, exact: true }));
  };
  select([0, 0], [1, 3]);
  await acceptSelected("Accept 2 Changes");
  expect(await changesOf(document)).toEqual(["insertion Ann: c", "insertion Ann: h"]);
  select([0, 0], [2, 3]);
  await acceptSelected("Accept All Changes");
  expect(await changesOf(document)).toEqual([]);
  // What is typed next replaces nothing.
  await press("1");
  await expect.poll(() => textsOf(document)).toEqual(["1- a", "- b", "- c"]);
});

// Rows 1 to 3 are marked as inserted, counted from 0, and have the same author and similar
// details, so they could be taken for one change. The selection covers "Mia" in the third row, and
// the neighbours on both sides must stay.
test("of several new rows, only the selected one is rejected", async () => {
  const rows = ["Max", "Mia", "Paul"].map((name) => [paragraph(inserted(name, ann(1)))]);
  const added = `<w:ins ${attributed(ann(1))}/>`;
  const { document, select } = await mountEditor(
    docxOf([table([["Anna"], ...rows], { 1: added, 2: added, 3: added }), paragraph("end")]),
  );
  select([2, 0], [2, 3]);
  await press("{Control+/}");
  await click(page.getByRole("menuitem", { name: "Reject Change" }));
  expect(await textsOf(document)).toEqual(["Anna", "Max", "Paul", "end"]);
});

// For `select`, the cells are 0 to 7, and 4 and 5 are the two of the row for "Mia". Rejecting from
// either takes the whole row, its mark and both texts. Paragraph 8 is the one below the table.
test.each([
  ["the first cell of a row", [4, 1], ["Anna", "1", "Max", "2", "Paul", "4", "See below", "end"]],
  ["the last cell of a row", [5, 1], ["Anna", "1", "Max", "2", "Paul", "4", "See below", "end"]],
  ["a paragraph below", [8, 1], ["Anna", "1", "Max", "2", "Mia", "3", "Paul", "4", "end"]],
] as const)("new rows that were filled in later go whole, from %s", async (_, place, left) => {
  let minutes = 10;
  // Each call gives a new id and a date one minute later, so no two insertions look as if they
  // were made at the same moment. The marks of the rows are made first and their texts afterwards,
  // as when rows are added and then filled in.
  const later = () => ({ ...ann(minutes), date: `2024-05-01T10:${minutes++}:00Z` });
  const mark = () => `<w:ins ${attributed(later())}/>`;
  const marks = { 1: mark(), 2: mark(), 3: mark() };
  const typed = (text: string) => paragraph(inserted(text, later()));
  const rows = [
    ["Max", "2"],
    ["Mia", "3"],
    ["Paul", "4"],
  ].map((cells) => cells.map(typed));
  // Two runs with different times and an inserted paragraph mark. The paragraph disappears
  // altogether only if the three are rejected together.
  const below = paragraph(
    ["See", " below"].map((text) => inserted(text, later())),
    `<w:rPr>${mark()}</w:rPr>`,
  );
  const { document, select } = await mountEditor(
    docxOf([table([["Anna", "1"], ...rows], marks), below, paragraph("end")]),
  );
  select([...place]);
  await press("{Control+/}");
  await click(page.getByRole("menuitem", { name: "Reject Change" }));
  expect(await textsOf(document)).toEqual(left);
});

// Reversing the order also gives each author another change id. The colour must therefore depend
// on neither, and the three authors must not share one.
test("the authors of a document have the same colours in whatever order they come", async () => {
  const authors = ["Ann", "AI - Document Assistant", "Pat"];
  const colorsWith = async (order: readonly string[]) => {
    const body = order.map((author, id) => paragraph([inserted(author, { id, author })]));
    const { root } = await mountEditor(docxOf(body));
    const all = [...root.querySelectorAll<HTMLElement>("p ins")];
    return new Map(all.map((each) => [each.textContent, each.style.getPropertyValue("--author")]));
  };
  const colors = await colorsWith(authors);
  expect(new Set(colors.values()).size).toBe(3);
  // Both maps lead from a text to its colour, so the comparison is about the pairs.
  expect(await colorsWith(authors.toReversed())).toEqual(new Map([...colors].reverse()));
});

// The preference is emulated through the browser's debugging protocol and lasts beyond the test,
// so it is reset at the end.
test("the editor follows the system's dark colours, and the paper stays white", async () => {
  const prefer = (value: string) =>
    cdp().send("Emulation.setEmulatedMedia", {
      features: [{ name: "prefers-color-scheme", value }],
    });
  onTestFinished(async () => {
    await prefer("");
  });
  const pageBreak = '<w:r><w:br w:type="page"/></w:r>';
  const { root } = await mountEditor(
    docxOf([paragraph([inserted("a", ann(1)), pageBreak]), paragraph("b", "<w:pageBreakBefore/>")]),
  );
  // The brightest channel decides: a colour counts as light if one of its numbers is above 128.
  // That is enough to tell the themes apart without fixing the exact colours.
  const lightnessOf = (color: string) =>
    Math.max(...color.match(/\d+/g)!.map(Number)) > 128 ? "light" : "dark";
  const styleOf = (selector: string, pseudo?: string) =>
    getComputedStyle(root.querySelector(selector)!, pseudo);
  // The gap between two pages is drawn in two ways: as a pseudo-element at a page break within the
  // text, and as a border image above a paragraph that starts a page. For the latter, the first
  // colour is taken out of the gradient.
  const gapColors = () => [
    styleOf(".page-break", "::before").backgroundColor,
    /rgb\(\d+, \d+, \d+\)/.exec(styleOf(".starts-page").borderImageSource)![0],
  ];
  const seen = () =>
    [".sheet", ".toolbar", ".editor", ".card > .content"]
      .map((selector) => styleOf(selector).backgroundColor)
      .concat(gapColors())
      .map(lightnessOf);
  await prefer("dark");
  // The sheet comes first and stays light, while the toolbar, the editor, the card and both gaps
  // turn dark. In the light theme the six are all light.
  await expect.poll(seen).toEqual(["light", "dark", "dark", "dark", "dark", "dark"]);
  await prefer("light");
  await expect.poll(seen).toEqual(Array(6).fill("light"));
});

// At a width of 600 there is no room for cards beside the text. The caret is set within "extra",
// at offset 2, without a selection. A comment needs a range to be anchored to, so it takes the
// whole word.
test("in a narrow editor cards are pins, and a new comment is about the word at the caret", async () => {
  const { document, select } = await mountEditor(REVIEWED, "edit", 600);
  await click(button("Show Change by Bob: Inserted extra"));
  await click(button("Accept"));
  select([1, 2]);
  await choose("Insert", "Add Comment");
  await press("Why?{Enter}");
  const anchored = () =>
    read(document, (draft) =>
      draft
        .commentThreads()
        .all()
        .map(({ comment, anchor }) => [comment.text, anchor.ranges[0]?.text]),
    );
  await expect.poll(anchored).toEqual([
    ["Too high?", "price"],
    ["Why?", "extra"],
  ]);
});

// The authors alternate, which keeps the sixty insertions from being joined into one change. Their
// pins belong to a single paragraph and reach far down, so the card of the comment below them
// could open beneath the lower edge of the desk.
test("a comment below many pins opens in view", async () => {
  const changes = Array.from({ length: 60 }, (_, n) =>
    inserted(`${n} `, { id: n + 10, author: n % 2 === 0 ? "Ann" : "Bob" }),
  );
  const body = [paragraph(changes), paragraph([commented("price", 1)])];
  const comments = comment("Too high?", ann(1));
  const { root } = await mountEditor(docxOf(body, { comments }), "edit", 600);
  await click(page.getByText("price"));
  const reply = page.getByRole("textbox", { name: "Reply" });
  await expect.element(reply).toBeVisible();
  const bottomOf = (element: Element) => element.getBoundingClientRect().bottom;
  const desk = root.querySelector(".desk")!;
  await expect.poll(() => bottomOf(reply.element()) < bottomOf(desk)).toBe(true);
});

// At 200% the sheet is wider than the editor, which is 600 wide, and has to be scrolled sideways.
// The pins must stay within the visible 600 instead of moving out with the edge of the paper.
test("comments are in view however large the document is shown", async () => {
  const { root } = await mountEditor(REVIEWED, "edit", 600);
  await choose("Zoom", "200%");
  const pin = () => button("Show Comment by Ann: Too high?").element().getBoundingClientRect();
  const desk = root.querySelector(".desk")!;
  await expect.poll(() => desk.scrollWidth).toBeGreaterThan(1000);
  await expect.poll(() => pin().right).toBeLessThan(600);
  await click(button("Show Comment by Ann: Too high?"));
  await expect.element(page.getByText("Too high?")).toBeVisible();
});

// The form goes away in two ways that mean different things. A click on a tool merely closes it,
// and its words are kept for the next time; Escape gives them up.
test("a comment that a click elsewhere closed is gone on with, and a cancelled one is not", async () => {
  const { select } = await mountEditor(PLAIN);
  const field = page.getByRole("textbox", { name: "Comment" });
  select([0, 1]);
  await choose("Insert", "Add Comment");
  await press("Why?");
  await choose("Bold");
  await expect.element(field).not.toBeInTheDocument();
  await choose("Insert", "Add Comment");
  await expect.element(field).toHaveValue("Why?");
  // Typed without a click into the field, so the form has to open with the caret behind the words
  // that were kept.
  await press(" Ask Ann.");
  await expect.element(field).toHaveValue("Why? Ask Ann.");
  await press("{Escape}");
  await choose("Insert", "Add Comment");
  await expect.element(field).toHaveValue("");
});

// The words "two" are at 4 to 7 at first. Typing " number" in front of them adds seven characters,
// which moves them to 11 to 14, and the draft has to be found there.
test("a closed comment is still there after its passage has moved, and in a newer version", async () => {
  const { document, select, editor } = await mountEditor(PLAIN);
  const field = page.getByRole("textbox", { name: "Comment" });
  select([0, 4], [0, 7]);
  await choose("Insert", "Add Comment");
  await press("Why?");
  await choose("Bold");
  select([0, 3]);
  await press(" number");
  select([0, 11], [0, 14]);
  await choose("Insert", "Add Comment");
  await expect.element(field).toHaveValue("Why?");
  await choose("Bold");
  // The newer version is a separate document made from the same content. The draft can't depend on
  // the identity of the old one, as the passage has to be recognised in the new one.
  editor.setCurrentDocument(await reopened(document), { keepsPlace: true });
  select([0, 11], [0, 14]);
  await choose("Insert", "Add Comment");
  await expect.element(field).toHaveValue("Why?");
});

// The draft belongs to the words "one". A new comment at "end" must start empty and not show it,
// and cancelling that one must not discard the other.
test("a comment whose form a click elsewhere has closed is sent to its passage in the end", async () => {
  const { document, select, editor } = await mountEditor(PLAIN);
  const field = page.getByRole("textbox", { name: "Comment" });
  select([0, 0], [0, 3]);
  await choose("Insert", "Add Comment");
  await press("Why?");
  await click(page.getByText("end"));
  await press("x ");
  select([3, 0]);
  await choose("Insert", "Add Comment");
  await expect.element(field).toHaveValue("");
  await press("{Escape}");
  // Sends what is left unsent, without the form being opened again. The comment lands on the
  // passage for which it was begun, not at the caret.
  await editor.finishComments();
  const threads = await read(document, (draft) => draft.commentThreads().all());
  expect(threads.map(({ comment, anchor }) => [comment.text, anchor.ranges[0]?.text])).toEqual([
    ["Why?", "one"],
  ]);
});

// There are two kinds of draft at once, a reply in a card and a new comment in its form. The host
// can ask for both, and get a file that has them, while the export of the document stays the same
// byte for byte.
test("half-written comments are in a copy of the document, and not in the document", async () => {
  const { document, select, editor } = await mountEditor(REVIEWED);
  const before = await document.export({ format: "docx" });
  const wordsOf = async (bytes: Uint8Array) =>
    read(await openBytes(bytes), (draft) =>
      draft
        .commentThreads()
        .all()
        .map(({ comment, replies }) => [comment, ...replies].map(({ text }) => text)),
    );
  await click(page.getByRole("textbox", { name: "Reply" }));
  await press("Yes");
  select([1, 1]);
  await choose("Insert", "Add Comment");
  await press("Why?");
  // Sorted because the order of the drafts is not what is tested.
  expect(editor.unsentComments().sort()).toEqual(["Why?", "Yes"]);
  const copy = await editor.exportWithComments();
  expect((await wordsOf(copy)).sort()).toEqual([["Too high?", "Yes"], ["Why?"]]);
  expect(await document.export({ format: "docx" })).toEqual(before);
  // Closes the form of the new comment. Its words must still be reported as unsent, as they are
  // kept for later.
  await choose("Bold");
  expect(editor.unsentComments().sort()).toEqual(["Why?", "Yes"]);
  await editor.finishComments();
  expect(editor.unsentComments()).toEqual([]);
  await choose("Insert", "Add Comment");
  // Escape is a decision against the words, so nothing is left that a host would have to ask
  // about.
  await press("No{Escape}");
  expect(editor.unsentComments()).toEqual([]);
});

// In View Mode the document can't be changed by the person, and the reply has no field to be sent
// from. What was begun while writing was allowed is still delivered.
test("a reply that was begun before View Mode was chosen is sent in the end", async () => {
  const { document, editor } = await mountEditor(REVIEWED);
  await click(page.getByRole("textbox", { name: "Reply" }));
  await press("Yes");
  await choose("Mode", "View Mode");
  await editor.finishComments();
  const [thread] = await read(document, (draft) => draft.commentThreads().all());
  expect(thread!.replies).toMatchObject([{ text: "Yes" }]);
});

// In the new version, id 1 belongs to another comment and the one being answered has id 2.
// Matching by id would send the reply to "First".
test("a reply that is being written stays with its comment in a version with other ids", async () => {
  const { editor, paragraphs } = await mountEditor(REVIEWED);
  await click(page.getByRole("textbox", { name: "Reply" }));
  await press("Yes, ");
  const renumbered = [paragraph([commented("new", 1)]), paragraph([commented("price", 2)])];
  const comments = comment("First", ann(1)) + comment("Too high?", ann(2));
  const newer = await openFixture(renumbered, { comments });
  editor.setCurrentDocument(newer, { keepsPlace: true });
  // Typing goes on right after the document was exchanged and again once the new cards are shown.
  // The reply "Yes, call me" proves that no part was lost, and the last check that none went into
  // the text.
  await press("call ");
  await expect.element(page.getByText("First")).toBeVisible();
  await press("me{Enter}");
  const threads = () => read(newer, (draft) => draft.commentThreads().all());
  await expect
    .poll(threads)
    .toMatchObject([{ replies: [] }, { replies: [{ text: "Yes, call me" }] }]);
  expect(paragraphs().map(({ textContent }) => textContent)).toEqual(["new", "price"]);
});

// The three insertions have the same author and the same text, so their order and their
// surroundings are all that tells them apart.
test("in a newer version, the focus stays with the same one of several equal changes", async () => {
  const body = ["a ", "b ", "c "].map((text, id) => paragraph([text, inserted("x", ann(id))]));
  const { editor } = await mountEditor(docxOf(body), "review");
  const accept = page.getByRole("article").getByRole("button", { name: "Accept" });
  await expect.poll(() => accept.elements()).toHaveLength(3);
  (accept.elements()[2] as HTMLElement).focus();
  const newer = await openFixture([...body, paragraph("new")]);
  editor.setCurrentDocument(newer, { keepsPlace: true });
  await expect.element(page.getByText("new")).toBeVisible();
  await press("{Enter}");
  // The insertions behind "a" and "b" are still marked, and the "x" behind "c" is in a plain run:
  // it was the third that Enter accepted.
  await expect.poll(() => markupOf(newer)).toMatch(/a .*<ins.*b .*<ins.*c <\/t><\/r><r>/);
});

// Both comments read the same and differ in id and date. When the first is deleted, the field that
// is open for it must not pass to the second. The reply becomes a comment of its own instead, and
// the surviving thread keeps no replies.
test("a reply to a comment that is deleted doesn't go to another one with the same words", async () => {
  const comments = [1, 2].map((id) => comment("OK?", { ...ann(id), date: `2024-05-0${id}` }));
  const { document } = await mountEditor(
    docxOf(paragraph([commented("a", 1), commented("b", 2)]), { comments: comments.join("") }),
  );
  await click(page.getByRole("textbox", { name: "Reply" }).first());
  await press("No");
  const store = storeOf(document);
  // Committed straight to the store, as a change that comes from elsewhere while the reply is
  // being written.
  store.commit(deleteComment(store.state, "1"));
  await press("{Enter}");
  const threads = () => read(document, (draft) => draft.commentThreads().all());
  await expect.poll(threads).toMatchObject([{ replies: [] }, { comment: { text: "No" } }]);
});

// A card can be drawn anew or vanish while it has the focus. The key pressed next would then go to
// the text, where Enter splits a paragraph and letters replace the selection.
test("keys that are meant for a card never reach the text", async () => {
  const { document, root } = await mountEditor(REVIEWED, "review");
  const accept = page
    .getByRole("article", { name: /^Change by Bob:/ })
    .getByRole("button")
    .first();
  (accept.element() as HTMLElement).focus();
  // Changes the very insertion that the card is about, so the card gets other words while its
  // button has the focus. Enter still has to accept it, which leaves two of the three changes.
  await edit(document, (draft) => draft.replaceText("extra", "extra words"), "Bob");
  await expect.element(page.getByText("extra words").last()).toBeVisible();
  await press("{Enter}");
  await expect.poll(() => changesOf(document)).toHaveLength(2);

  await click(page.getByRole("textbox", { name: "Reply" }));
  await press("Yes");
  const store = storeOf(document);
  // The comment is gone, but the field has words in it and stays, so the person can go on typing
  // there.
  store.commit(deleteComment(store.state, "1"));
  await press(" but");
  await expect.element(page.getByRole("textbox", { name: "Reply" })).toHaveValue("Yes but");
  // With its last word, the field loses its reason to stay. The "x" that follows has no field to
  // go to and must be dropped, as the unchanged texts show.
  await press("{Control+a}{Delete}");
  await expect.element(page.getByRole("textbox", { name: "Reply" })).not.toBeInTheDocument();
  await press("x");
  expect(await textsOf(document)).toEqual(["in thirtysixty days", "extra words", "price"]);
  // Undoing brings back the deleted comment, and with it a card with a field for replies.
  await press("{Control+z}");
  await expect.poll(() => root.querySelector(".card textarea")).not.toBeNull();
});

// The half-written reply goes through two versions from others: in the first, its thread is
// resolved, and in the second, it no longer exists. Both times the field is closed by a click into
// the text and opened again by its pin.
test("a half-written reply outlives its comment, which another has resolved and deleted", async () => {
  const body = [paragraph([commented("price", 1)]), paragraph("end")];
  const comments = comment("Too high?", ann(1));
  const { editor, root } = await mountEditor(docxOf(body, { comments }), "edit", 600);
  const field = page.getByRole("textbox", { name: "Reply" });
  const pin = button("Show Comment by Ann: Too high?");
  await click(pin);
  await click(field);
  await press("Yes");
  const resolved = await openFixture(body, { comments });
  const store = storeOf(resolved);
  store.commit(resolveThread(store.state, "1", true));
  editor.setCurrentDocument(resolved, { keepsPlace: true });
  await click(page.getByText("end"));
  await click(pin);
  await expect.element(field).toHaveValue("Yes");
  const without = await openFixture([paragraph("price"), paragraph("end")]);
  editor.setCurrentDocument(without, { keepsPlace: true });
  await click(page.getByText("end"));
  // The field must be gone before the pin is clicked, otherwise the value could be read from the
  // field that was open before.
  await expect.poll(() => field.query()).toBeNull();
  await click(pin);
  await expect.element(field).toHaveValue("Yes");
  // With the comment deleted, the unsent words are all that keeps this card there. Giving them up
  // removes it.
  await click(button("Delete"));
  await expect.poll(() => root.querySelector(".card")).toBeNull();
});

// Two drafts belong to the same comment: a reply, and a new wording for the comment itself. In the
// version without the comment, neither has a thread to go to.
test("what is written to a comment that others have deleted becomes a comment in its place", async () => {
  const body = [paragraph("one"), paragraph([commented("price", 1)])];
  const comments = comment("Too high?", ann(1));
  const { editor } = await mountEditor(docxOf(body, { comments }));
  const field = page.getByRole("textbox", { name: "Reply" });
  await click(field);
  await click(button("Edit"));
  // Starts with the old words selected, so the typed text replaces them instead of being added to
  // them.
  await press("Much too high?");
  await click(field);
  await press("Yes");
  // A paragraph has come in front, so "price" is now the third and no longer the second. Both
  // drafts have to find it by its text, and each becomes a comment on it.
  const without = await openFixture([paragraph("new"), paragraph("one"), paragraph("price")]);
  editor.setCurrentDocument(without, { keepsPlace: true });
  await editor.finishComments();
  const threads = () => read(without, (draft) => draft.commentThreads().all());
  const anchor = { ranges: [{ text: "price" }] };
  const written = ["Yes", "Much too high?"].map((text) => ({ comment: { text }, anchor }));
  await expect.poll(threads).toMatchObject(written);
});

// The new version has lost the paragraph "price", and the comment with the same id is now attached
// to "three". The card therefore belongs to another place, while its field has the focus.
test("a reply can be written to its end when others have deleted the text that it is about", async () => {
  const comments = comment("Too high?", ann(1));
  const rest = [paragraph("one"), paragraph("two")];
  const body = [paragraph([commented("price", 1)]), ...rest, paragraph("three")];
  const { editor } = await mountEditor(docxOf(body, { comments }), "edit", 600);
  await click(button("Show Comment by Ann: Too high?"));
  await click(page.getByRole("textbox", { name: "Reply" }));
  await press("Yes, ");
  const newer = await openFixture([...rest, paragraph([commented("three", 1)])], { comments });
  editor.setCurrentDocument(newer, { keepsPlace: true });
  // The cards are laid out with the next frame.
  await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  // Typed after the cards have been laid out again. The first half of the reply came before the
  // exchange, and both have to arrive in one piece.
  await press("it is{Enter}");
  const threads = () => read(newer, (draft) => draft.commentThreads().all());
  await expect.poll(threads).toMatchObject([{ replies: [{ text: "Yes, it is" }] }]);
});

// Resolving ends the conversation and folds the thread, so words that are still in its field would
// easily be forgotten. They are sent along, without Enter.
test("a reply that is typed when its comment is resolved is sent", async () => {
  const { document } = await mountEditor(REVIEWED);
  await click(page.getByRole("textbox", { name: "Reply" }));
  await press("Yes");
  await click(button("Resolve"));
  const threads = () => read(document, (draft) => draft.commentThreads().all());
  await expect.poll(threads).toMatchObject([{ resolved: true, replies: [{ text: "Yes" }] }]);
});

// Sending turns the field into a second section of the card, and the layout beside the text
// changes. The forty paragraphs above and below give the desk room to scroll either way, so a jump
// would be noticed.
test("what is answered stays in view when the reply is sent", async () => {
  const filler = Array.from({ length: 40 }, () => paragraph("text", '<w:spacing w:after="600"/>'));
  const { root, paragraphs } = await mountEditor(
    docxOf([...filler, paragraph([commented("price", 1)]), ...filler], {
      comments: comment("High?", ann(1)),
    }),
  );
  const commentedText = paragraphs()[40]!;
  commentedText.scrollIntoView();
  await click(page.getByRole("textbox", { name: "Reply" }));
  // Measured after the click into the field, which may scroll by itself. From here on the passage
  // must not move by a single pixel.
  const { top } = commentedText.getBoundingClientRect();
  await press("No{Enter}");
  await expect.poll(() => root.querySelectorAll(".card section")).toHaveLength(2);
  expect(commentedText.getBoundingClientRect().top).toBe(top);
});

// The card leaves the page when its passage is far from the visible part, and its field goes with
// it. The words have to be kept outside the element and put back when the card returns.
test("a reply that is not sent yet survives work far away", async () => {
  const filler = Array.from({ length: 70 }, () => paragraph("text", '<w:spacing w:after="600"/>'));
  const { select, paragraphs } = await mountEditor(
    docxOf([paragraph([commented("price", 1)]), ...filler], { comments: comment("High?", ann(1)) }),
  );
  const field = page.getByRole("textbox", { name: "Reply" });
  await click(field);
  await press("No");
  select([70, 0]);
  await choose("Bold");
  paragraphs()[70]!.scrollIntoView();
  // A second command after the scrolling makes the editor update once more while the card is out
  // of reach.
  await choose("Italic");
  select([0, 1]);
  await click(field);
  await expect.element(field).toHaveValue("No");
});

// The download menu takes the place of the usual toolbar. The click on the generated link is
// replaced by nothing, so the browser saves no file, while the name can be read from the link and
// the bytes from the blob.
test.each([
  ["PDF", "test.pdf"],
  ["Markdown", "test.md"],
  ["RTF", "test.rtf"],
  ["ODT", "test.odt"],
])("a download as %s is a file of that format", async (format, name) => {
  const { editor } = await mountEditor(PLAIN);
  const files = vi.spyOn(URL, "createObjectURL");
  const saves = vi.spyOn(HTMLAnchorElement.prototype, "click").mockImplementation(() => {});
  onTestFinished(() => void vi.restoreAllMocks());
  editor.setToolbarConfig({ items: [{ type: "built-in", id: "d", builtInType: "download-menu" }] });
  await choose("Download", `Download ${format}`);
  await expect.poll(() => saves.mock.contexts).toMatchObject([{ download: name }]);
  const file = files.mock.lastCall![0] as Blob;
  // A PDF can't be imported again, so its first and last markers are checked. The other formats
  // are read back, by the file name that the download had, and must give the same four paragraphs.
  if (format === "PDF") return expect(await file.text()).toMatch(/^%PDF-.*%%EOF\s*$/s);
  const system = await createInkwrightSystem();
  const texts = await textsOf(await system.import(await file.bytes(), { fileName: name }));
  expect(texts).toEqual(["one two", "a", "b", "end"]);
});

// The text is selected and can be copied in this mode, but typing, deleting and formatting must do
// nothing. The export is compared with the bytes that were opened, so the file isn't even written
// anew.
test("the view mode that a host sets is locked and changes nothing", async () => {
  const { document, select, editor } = await mountEditor(REVIEWED, "view");
  select([0, 0], [0, 2]);
  await press("x{Backspace}{Control+b}");
  await expect.element(button("Mode: Viewing")).toBeDisabled();
  await expect.element(button("Accept")).not.toBeInTheDocument();
  expect(editor.getSelectionContent({ format: "text" })).toBe("in");
  expect(await document.export({ format: "docx" })).toEqual(REVIEWED);
  editor.setEditorMode("edit");
  // The same mode, chosen by the person this time, is not locked: they can go on to Review Mode
  // themselves. There the typed "x" becomes a tracked insertion.
  await choose("Mode", "View Mode");
  await choose("Mode", "Review Mode");
  await press("x");
  expect(await changesOf(document)).toContain("insertion Pat: x");
});

// Of the items, two end up as buttons. Bold has a condition that holds on mobile devices alone,
// the shape menu is not shown, and the separator is no button. The labels come from the host's
// actions.
test("a host's toolbar and actions replace the editor's own", async () => {
  const { editor, root } = await mountEditor(PLAIN);
  const handler = vi.fn();
  editor.setActions([
    { id: "host.more", label: "More tools", shortcuts: ["Mod+M"], handler },
    { id: "shape.set-type", label: "Shape" },
    { id: "view.open-command-palette", label: "Commands" },
  ]);
  const builtIn = (builtInType: string) =>
    ({ type: "built-in", id: builtInType, builtInType }) as const;
  editor.setToolbarConfig({
    items: [
      builtIn("command-palette"),
      builtIn("shape-menu"),
      { ...builtIn("bold"), visible: ({ mobile }) => mobile },
      { type: "separator", id: "s" },
      { type: "action", id: "a", actionId: "host.more" },
    ],
  });
  expect([...root.querySelectorAll(".toolbar button")].map(({ ariaLabel }) => ariaLabel)).toEqual([
    "Commands",
    "More tools",
  ]);
  await choose("More tools");
  await press("{Control+m}");
  // Once by the button and once by the shortcut, where `Mod` stands for Control on this system.
  expect(handler).toHaveBeenCalledTimes(2);
  // The host's toolbar has no control for the mode. In review mode one appears all the same, so
  // that the person can see that changes are tracked and can leave the mode. Back in Edit Mode it
  // goes away.
  editor.setEditorMode("review");
  await choose("Mode: Reviewing", "Edit Mode");
  await expect.poll(() => root.querySelector(".toolbar .mode")).toBe(null);
  await choose("Commands");
  // The palette lists the one action that has a handler, with its shortcut, and none of the
  // editor's own.
  expect(
    page
      .getByRole("menuitem")
      .elements()
      .map(({ textContent }) => textContent),
  ).toEqual(["More toolsCtrl+M"]);
});

// The document has tracked changes that are still open, which RTF is refused for and DOCX can
// hold. One link was clicked in the end, that of the DOCX, so the refused download didn't offer a
// file either.
test("a download is named after the file, and one that is refused says why", async () => {
  const { editor } = await mountEditor(REVIEWED);
  const saves = vi.spyOn(HTMLAnchorElement.prototype, "click").mockImplementation(() => {});
  onTestFinished(() => saves.mockRestore());
  editor.setToolbarConfig({ items: [{ type: "built-in", id: "d", builtInType: "download-menu" }] });
  await choose("Download", "Download RTF");
  await expect
    .poll(() => page.getByRole("alert").query()?.textContent)
    .toContain("tracked changes are pending");
  await choose("Download", "Download DOCX");
  await expect.poll(() => saves.mock.contexts).toMatchObject([{ download: "test.docx" }]);
});

// The notice counts its time in steps of an interval, and only while the page has the focus. A
// file dialog of the system takes the focus away and can hide the notice as long as it is open.
test("a notice about a copy outlasts the dialogs that lie above it", async () => {
  // Just the interval is faked. Frames and timeouts stay real, because the editor and the polling
  // need them.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const hasFocus = vi.spyOn(document, "hasFocus").mockReturnValue(false);
  onTestFinished(() => {
    vi.useRealTimers();
    hasFocus.mockRestore();
  });
  const { editor } = await mountEditor(REVIEWED);
  editor.setToolbarConfig({ items: [{ type: "built-in", id: "d", builtInType: "download-menu" }] });
  await choose("Download", "Download RTF");
  await expect.element(page.getByRole("alert")).toBeVisible();
  // A minute without focus, which must not count. With the focus back, the notice lasts seven
  // seconds and is gone after the eighth.
  vi.advanceTimersByTime(60_000);
  hasFocus.mockReturnValue(true);
  vi.advanceTimersByTime(7000);
  expect(page.getByRole("alert").query()).not.toBeNull();
  vi.advanceTimersByTime(1000);
  expect(page.getByRole("alert").query()).toBeNull();
});

// Somebody who expects a dialog for the file name starts to type the name at once. If the copy is
// refused, those keys would otherwise land in the document, at the caret at its start.
test("the text gets no name that is typed for a copy that can't be made, but what follows after a pause", async () => {
  const { document, editor, root, select } = await mountEditor(REVIEWED);
  const texts = await textsOf(document);
  editor.setToolbarConfig({ items: [{ type: "built-in", id: "d", builtInType: "download-menu" }] });
  select([0, 0]);
  await choose("Download", "Download RTF");
  await press("My copy");
  await expect.element(page.getByRole("alert")).toBeVisible();
  expect(await textsOf(document)).toEqual(texts);
  // The keyboard goes back to the text after the pause. What is typed from then on is meant for
  // the document and must not be swallowed.
  await expect.poll(() => root.activeElement?.className).toContain("sheets");
  await press("So ");
  expect(await textsOf(document)).toEqual([`So ${texts[0]}`, ...texts.slice(1)]);
});

// The editor is made so low that it ends 20 pixels below the card. The notice then has to overlap
// the card, and the order in which they are stacked becomes visible.
test("a notice lies above an open card", async () => {
  const { editor, root } = await mountEditor(REVIEWED, "edit", 600);
  editor.setToolbarConfig({ items: [{ type: "built-in", id: "d", builtInType: "download-menu" }] });
  await click(button("Show Change by Bob: Inserted extra"));
  const card = root.querySelector(".card.active > .content")!.getBoundingClientRect();
  (root.host.parentElement as HTMLElement).style.height = `${card.bottom + 20}px`;
  await choose("Download", "Download RTF");
  await expect.element(page.getByRole("alert")).toBeVisible();
  const notice = root.querySelector(".notice")!;
  const { right, top, height } = notice.getBoundingClientRect();
  // Makes sure that the notice reaches over the card at the point that is tested. Without an
  // overlap, the next check would say nothing about which of them is on top.
  expect(right).toBeGreaterThan(card.left + 10);
  expect(root.elementFromPoint(card.left + 10, top + height / 2)).toBe(notice);
});

// Escape is pressed in the middle of the writing, before a comma, a space, Enter and Backspace. On
// a button, Enter or a space would press it. In the text, Enter starts the second paragraph, and
// "five" loses its last letter before the "x", which gives "fivx".
test("who types after Escape goes on in the text, and presses nothing in the toolbar", async () => {
  const { document, select } = await mountEditor(docxOf([paragraph("one")]));
  select([0, 3]);
  await press(" two{Escape}, three{Escape} four{Escape}{Enter}five{Escape}{Backspace}x");
  expect(await textsOf(document)).toEqual(["one two, three four", "fivx"]);
});

// The End key moves the browser's caret, and the editor learns of it afterwards. With Escape in
// between, it could still hold the older selection of everything, and the "!" would replace both
// paragraphs.
test("Escape right after a key that moves the caret leaves it there", async () => {
  const { document, select } = await mountEditor(docxOf([paragraph("one"), paragraph("two")]));
  select([0, 0]);
  await press("{Control+a}{End}{Escape}!");
  expect(await textsOf(document)).toEqual(["one", "two!"]);
});

// Capitals make no difference, so "Cat", "cat" and "CAT" are found. The deleted "cat" is left out;
// with it, there would be four. Two presses of Enter lead from the first match to the third, which
// stays selected after the search is closed.
test("find counts the matches and selects each in turn", async () => {
  const { editor, select } = await mountEditor(
    docxOf([paragraph("Cat and cat"), paragraph([deleted("cat", ann(1)), "CAT"])]),
  );
  select([0, 0]);
  await press("{Control+f}cat{Enter}{Enter}");
  await expect.element(page.getByText("3 of 3")).toBeVisible();
  await press("{Escape}");
  expect(editor.getSelectionContent({ format: "text" })).toBe("CAT");
});

// The first two letters of "owls" also begin "owner", so the search finds something on the way and
// moves there. Once the whole word has no match, the caret has to return to offset 16, the end of
// the sentence.
test("whoever searches for a word that isn't there goes on writing where they were", async () => {
  const { document, select } = await mountEditor(docxOf([paragraph("The owner signs.")]));
  select([0, 16]);
  await press("{Control+f}owls");
  await expect.element(page.getByText("0 found")).toBeVisible();
  await press("{Escape}!");
  expect(await textsOf(document)).toEqual(["The owner signs.!"]);
});

// What the keyboard gives and what the file has may differ: no-break spaces, curly quotes, a
// footnote reference between two words, or an accent stored as a character of its own. The last
// two rows belong together: "forê" finds just the accented word, and "fore" just the one without
// the accent.
test.each([
  ["10 000 € a", "10\u00a0000 €\u00a0a year"],
  ['tenant\'s "own"', "the tenant’s “own” risk"],
  ["applies to all", [run("applies"), noteReference(2), run(" to all")]],
  ["forê", "fore, for, fore\u0302t"],
  ["fore", "fore, for, fore\u0302t"],
])("find takes what is typed, %s, for what a document has in its place", async (typed, text) => {
  const { select } = await mountEditor(
    docxOf([paragraph(text)], { footnotes: note(2, "Except for one.") }),
  );
  select([0, 0]);
  await press(`{Control+f}${typed}`);
  await expect.element(page.getByText("1 of 1")).toBeVisible();
});

// While a word is being composed, Enter and Escape are for the input method, to take or drop its
// suggestion. Taken as keys of the search, Enter would go on to the second match and Escape would
// close the field.
test("keys that an input method uses while a search is typed do nothing else", async () => {
  const { select } = await mountEditor(docxOf([paragraph("猫と猫")]));
  select([0, 0]);
  await press("{Control+f}");
  await cdp().send("Input.imeSetComposition", { text: "猫", selectionStart: 1, selectionEnd: 1 });
  await expect.element(page.getByText("1 of 2")).toBeVisible();
  await press("{Enter}{Escape}");
  await expect.element(page.getByText("1 of 2")).toBeVisible();
});

// In a document this long, most paragraphs have not been laid out, and their heights are
// estimates. The place has to end up in the visible part all the same, which is checked as within
// 350 pixels of 400.
test("a far location comes into view, and its highlight follows the text", async () => {
  const { editor, document, root } = await mountEditor(longDocument(600));
  const location = await createDocumentLocation(await document.saveDocument(), {
    pointer: `${BODY}/500`,
    range: { begin: 0, end: 10 },
  });
  const added = await editor.addVisualHighlight(location, { color: "#FFD600", opacity: 0.14 });
  expect(await editor.navigateTo(location)).toEqual({ ok: true });
  const highlight = () => root.querySelector(".highlight");
  await expect
    .poll(() => Math.abs(highlight()!.getBoundingClientRect().top - 400))
    .toBeLessThan(350);
  root.querySelector<HTMLElement>(".sheets")!.focus();
  // The caret is inside the shadow root, where the ordinary ranges of the selection don't lead.
  // `getComposedRanges` shows it for the roots that are passed in.
  const caret = () => getSelection()!.getComposedRanges({ shadowRoots: [root] })[0];
  await expect.poll(() => caret()?.startContainer.textContent).toContain("Clause 500");
  // Text is added in front of the highlighted words, and then the first paragraph is removed,
  // which shifts the index from 500 to 499. The highlight has to stay with its words and not with
  // its pointer.
  await edit(document, (draft) => {
    paragraphAt(draft, 500)
      .asTextView()
      .addInlineText("New ", { placement: "before", range: { begin: 0, end: 0 } });
    draft.body().content().removeElement(0);
  });
  expect(highlight()?.textContent).toContain("Clause 500");
  if (added.ok) added.highlight.remove();
  expect(highlight()).toBeNull();
  // Body elements count from 0, so index 600 lies behind the end. The failure comes as a result
  // and not as an exception.
  expect(await editor.navigateTo({ pointer: `${BODY}/600` })).toEqual({
    ok: false,
    reason: "location-not-found",
  });
});

// The listener is added after the first document has loaded, so the single call is for the second
// one.
test("another document is announced, and a destroyed or failed editor leaves nothing behind", async () => {
  const { editor, paragraphs, root } = await mountEditor(PLAIN);
  const loaded = vi.fn();
  editor.on("document.load", loaded);
  editor.setCurrentDocument(await openFixture(paragraph("other")));
  await expect.poll(() => loaded).toHaveBeenCalledOnce();
  expect(paragraphs().map(({ textContent }) => textContent)).toEqual(["other"]);
  const host = root.host.parentElement!;
  editor.destroy();
  await expect(
    (await createInkwrightSystem()).createEditor(host, {
      document: { ...editor.currentDocument() },
    }),
  ).rejects.toThrow("not a document");
  expect(host.children).toHaveLength(0);
});

// The first editor was shown paragraph 300 and nobody typed or clicked there. Its `caretPlace`
// still has to name that place, as it is handed to a second editor with the same content, which
// must scroll there.
test("whoever was shown a place, and has only read there, comes back to that place", async () => {
  const { editor, document } = await mountEditor(longDocument(600));
  const saved = await document.saveDocument();
  await editor.navigateTo(await createDocumentLocation(saved, { pointer: `${BODY}/300` }));
  const later = await mountEditor(longDocument(600));
  later.editor.returnTo(editor.caretPlace()!);
  const top = () => later.paragraphs()[300]!.getBoundingClientRect().top;
  await expect.poll(() => Math.abs(top() - 400)).toBeLessThan(350);
});

// After showing a place, the editor keeps correcting the scroll position for some frames, as
// estimated heights become real ones. Those corrections must end before the person acts, or they
// would pull the text away from under a click.
test("a click stays where it is pressed after another place was shown", async () => {
  const { editor, document, root, select, paragraphs } = await mountEditor(longDocument(600));
  const location = await createDocumentLocation(await document.saveDocument(), {
    pointer: `${BODY}/300`,
  });
  select([0, 0]);
  root.querySelector<HTMLElement>('[role="toolbar"] [tabindex="0"]')!.focus();
  await editor.navigateTo(location);
  // The first frames correct the place that is shown.
  for (let frame = 0; frame < 5; frame++) await new Promise(requestAnimationFrame);
  const clicked = paragraphs()[100]!;
  // From paragraph 300 to paragraph 100, well away from the place that was shown. The clicked
  // paragraph may move by less than 20 pixels, which rules out a jump back.
  clicked.scrollIntoView({ block: "center" });
  const { left, top } = clicked.getBoundingClientRect();
  await clickAt(left + 1, top + 8);
  expect(Math.abs(clicked.getBoundingClientRect().top - top)).toBeLessThan(20);
});

// The place is the word "Rent", and what is written goes in front of it. The second piece follows
// the first, so the two read in the order in which they were typed.
test("what somebody had typed for a place before they left stands there, and the next at the end of it", async () => {
  const { editor, document } = await mountEditor(
    docxOf(["Deposit", "Rent", "Damage"].map((text) => paragraph(text))),
  );
  const location = { pointer: `${BODY}/1`, range: { begin: 0, end: 4 } };
  await editor.navigateTo(await createDocumentLocation(await document.saveDocument(), location));
  editor.write("Monthly ");
  editor.write("and fair ");
  expect(await textsOf(document)).toEqual(["Deposit", "Monthly and fair Rent", "Damage"]);
  // A thousand lines with a line break at the end. The first continues the paragraph already
  // begun, each further one gets its own, and the final break pushes "Rent" into a paragraph by
  // itself.
  const pasted = Array.from({ length: 1000 }, (_, line) => `Line ${line}`);
  editor.write(`${pasted.join("\n")}\n`);
  expect((await textsOf(document)).slice(1, -1)).toEqual([
    "Monthly and fair Line 0",
    ...pasted.slice(1),
    "Rent",
  ]);
});

// An end of 0 gives a caret, and 4 selects the first four characters. In both cases the old
// selection is at the top of the document, and the focus is in the toolbar when the place is
// shown.
test.each([
  ["the caret", 0],
  ["selected words", 4],
])(
  "whoever comes to a place that was shown by keyboard begins there, wherever %s had been, and still sees it",
  async (_, end) => {
    const { editor, document, root, select, paragraphs } = await mountEditor(longDocument(600));
    const location = await createDocumentLocation(await document.saveDocument(), {
      pointer: `${BODY}/300`,
      range: { begin: 15, end: 20 },
    });
    select([0, 0], [0, end]);
    root.querySelector<HTMLElement>('[role="toolbar"] [tabindex="0"]')!.focus();
    await editor.navigateTo(location);
    // Shortens the paragraph to five characters after it was shown, so the range 15 to 20 no
    // longer exists. The place falls back to what is left, and "x" is typed in front of "Short".
    await edit(document, (draft) => paragraphAt(draft, 300).asTextView().setText("Short"));
    // Tab brings the focus into the text. That must neither scroll back to the old selection at
    // the top nor let the next key replace it.
    await press("{Tab}");
    const top = () => paragraphs()[300]!.getBoundingClientRect().top;
    await expect.poll(() => Math.abs(top() - 400)).toBeLessThan(350);
    await press("x");
    expect((await textsOf(document))[300]).toBe("xShort");
  },
);
