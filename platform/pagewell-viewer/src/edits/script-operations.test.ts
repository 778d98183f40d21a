/*
 * Runs the operations that a script can call on a PDF, from finding text to annotating pages and
 * filling in forms, and checks them mostly on the saved file. A typical test builds a file with a
 * fixture, changes it through the object that `unopened` returns, and exports it. The result is
 * read back through the same operations, with pdf-lib for the objects in the file, or from the
 * drawing operators that pdf.js reports, which show what is drawn without a reader's help.
 * Requests that are refused must leave the exported bytes as they were.
 */
import {
  decodePDFRawStream,
  PDFArray,
  PDFBool,
  PDFDict,
  PDFDocument,
  PDFHexString,
  PDFName,
  type PDFRawStream,
  PDFString,
  TextAlignment,
} from "@cantoo/pdf-lib";
import { samplePdf } from "@kyr/test-kit/sample-pdf.ts";
import { OPS } from "pdfjs-dist/legacy/build/pdf.mjs";
import { expect, test } from "vitest";
import {
  addAnnotation,
  addForm,
  addStickyNote,
  alteredLease,
  certifiedLease,
  encryptedLease,
  leasePdf,
  open,
  unopened,
  versionsAdded,
  withDamagedRevision,
  withXfa,
  xfaForm,
} from "../testing/fixtures.ts";
import { withDocument } from "./documents.ts";
import { withoutOverlaps } from "./page-geometry.ts";
import type { UnopenedPdf } from "./unopened-pdf.ts";

test("text is found across a hyphenated line break, with a rectangle for each line", async () => {
  const pdf = unopened(await leasePdf());
  expect(await pdf.getPageText(1)).toMatch(/^Section 2\nThe notice period/);
  // The double space and the capital letter don't matter, because the search compares folded
  // texts: this one becomes "ofthecalendarmonth".
  const matches = await pdf.findText("of the  Calendar month");
  expect(matches.map(({ pageIndex }) => pageIndex)).toEqual([0, 1, 2]);
  // The match on the first page begins far to the right on one line and ends on the next, which
  // starts at the left margin of 72. Boxes of different lines aren't joined, hence two rectangles.
  const [endOfFirst, second] = matches[0]!.rects;
  expect(endOfFirst!.left).toBeGreaterThan(280);
  expect([second!.left, Math.round(second!.top)]).toEqual([72, 154]);
});

test("words that reach over the page's edge are found, and can be highlighted", async () => {
  // The first line is cut by the top edge, so its rectangle is clipped to a top of 0. The second
  // lies wholly outside the page; nothing is left of its rectangle, and the match is dropped.
  const lines = [
    { text: "Draft of May", x: 72, y: 3 },
    { text: "Draft beside the page", x: 72, y: -40 },
  ];
  const pdf = unopened(await samplePdf([lines]));
  const matches = await pdf.findText("draft");
  expect(matches).toMatchObject([{ rects: [{ top: 0 }] }]);
  // A match has the page index and rectangles that a highlight request needs, so it can be spread
  // into one.
  await pdf.addAnnotations(matches.map((match) => ({ type: "highlight", ...match })));
  expect(await pdf.listAnnotations()).toMatchObject([{ rects: matches[0]!.rects }]);
});

test.each([0, 90, 180, 270])("annotations lie where they were put at %d degrees", async (turn) => {
  const pdf = unopened(await leasePdf(1, turn));
  const rects = [{ left: 40, top: 60, width: 100, height: 12 }];
  const ids = await pdf.addAnnotations([
    { type: "highlight", pageIndex: 0, rects, comment: "確認", author: "AI", color: "#0000ff" },
    {
      type: "freeText",
      pageIndex: 0,
      rect: { left: 20, top: 30, width: 50 },
      text: "Paid in cash",
    },
  ]);
  // Typed text is found too. At a width of 50 the text wraps before "cash", so the word is on the
  // second line, at 44.7 instead of near the box's top of 30.
  expect(await pdf.findText("cash")).toMatchObject([
    { rects: [{ left: 20, top: 44.7, height: 11 }] },
  ]);
  // The expected numbers are the same for each turn, since scripts give and get positions on the
  // page as it is shown. The wrap comes back as a line break in the text.
  expect(await unopened(pdf.export()).listAnnotations()).toMatchObject([
    { id: ids[0], type: "highlight", rects, comment: "確認", author: "AI", color: "#0000ff" },
    { id: ids[1], type: "freeText", rects: [{ left: 20, top: 30 }], text: "Paid in\ncash" },
  ]);
});

test("all changes between two exports are one version", async () => {
  // The sticky note is part of the original file, so removing it later tests a deletion alongside
  // additions made in the same session.
  const original = await alteredLease(addStickyNote);
  const pdf = unopened(original);
  const [note] = await pdf.listAnnotations();
  const [match] = await pdf.findText("deposit", 0);
  const [id = "", textId = ""] = await pdf.addAnnotations([
    { type: "highlight", ...match!, comment: "one" },
    { type: "freeText", pageIndex: 0, rect: { left: 20, top: 30 }, text: "Draft" },
  ]);
  await pdf.removeAnnotations([note!.id]);
  const first = pdf.export();
  // An addition and a removal were two operations, yet no export came between them, so they count
  // as one version.
  expect(versionsAdded(original, first)).toBe(1);

  await pdf.changeAnnotations([{ id, comment: "two" }]);
  // One call may name an annotation twice. Both changes to the highlight must survive: the removed
  // comment and the new colour.
  await pdf.changeAnnotations([
    { id, comment: "" },
    { id, color: "#00ff00" },
    { id: textId, text: "Итог" },
  ]);
  expect(versionsAdded(first, pdf.export())).toBe(1);
  const [highlight, text, ...others] = await pdf.listAnnotations();
  // The whole object is compared, so a comment that was left over would fail here. The id must
  // also be the one given when the highlight was added.
  expect(highlight).toEqual({ ...match, id, type: "highlight", color: "#00ff00" });
  expect([text!.text, others]).toEqual(["Итог", []]);
});

test.each(["Итог", "in\u00adclusive", "3\t450", "1\u00a0200"])(
  "a text that becomes %j shows no old words",
  async (text) => {
    const pdf = unopened(await leasePdf());
    const rect = { left: 20, top: 30 };
    const [id = ""] = await pdf.addAnnotations([
      { type: "freeText", pageIndex: 0, rect, text: "900" },
    ]);
    await pdf.changeAnnotations([{ id, text }]);
    // The exported file is read with pdf.js directly, because `textContent` holds the lines of the
    // annotation's drawing rather than its stored text.
    const drawn = await withDocument(open, pdf.export(), async (document) =>
      (await (await document.getPage(1)).getAnnotations()).map(({ textContent }) => textContent),
    );
    // There is one annotation with one line, without the old "900". A tab or no-break space is
    // drawn as a plain space, while the soft hyphen isn't white space for this pattern and has to
    // be there.
    expect(drawn).toEqual([[text.replace(/\s/, " ")]]);
  },
);

test("a text stays on its page and in its box, whatever its script", async () => {
  const bytes = await alteredLease((pdf) =>
    addAnnotation(pdf, {
      Subtype: "FreeText",
      Rect: [72, 600, 272, 660],
      DA: PDFString.of("/Helv 12 Tf 0 g"),
      Contents: PDFString.of("The tenant pays the rent in advance. ".repeat(3).trim()),
    }),
  );
  const pdf = unopened(bytes);
  const [box] = await pdf.listAnnotations();
  await pdf.changeAnnotations([{ id: box!.id, color: "#ff0000" }]);
  const rect = { left: 400, top: 300 };
  // These texts offer few or no spaces to break at, so lines have to be broken inside runs of
  // letters as well.
  const texts = ["通知は書面による。".repeat(9), `See ${"long/".repeat(30)}`, "ผู้เช่า".repeat(20)];
  await pdf.addAnnotations(texts.map((text) => ({ type: "freeText", pageIndex: 0, rect, text })));
  const [changed, ...added] = await pdf.listAnnotations();
  // The box was 200 points wide, from 72 to 272. Redrawing it in another colour may widen it only
  // slightly.
  expect(changed!.rects[0]!.width).toBeLessThan(221);
  // Taking out the line breaks must give back each text in full. In the second, the line breaks at
  // the space after "See", so that space is missing from the joined text.
  expect(added.map(({ text }) => text?.replaceAll("\n", ""))).toEqual([
    texts[0],
    texts[1]!.replace(" ", ""),
    texts[2],
  ]);
  // The boxes start at 400, so each must be narrower than 196 points.
  for (const { rects } of added) expect(rects[0]!.width).toBeLessThan(596 - rect.left);
});

/** A text as a page or field draws it, with its letters' size in points, and its place from the lower left corner. */
interface DrawnText {
  text: string;
  size: number;
  /**
   * `start`, `end` and `baseline` are in the coordinates in which the text was drawn. For a field
   * these count from its own corner, not from the page's, because `drawnTexts` doesn't follow
   * transforms.
   */
  start: number;
  end: number;
  baseline: number;
}

/** What the first page and its fields show without the help of their reader. */
function drawnTexts(bytes: Uint8Array): Promise<DrawnText[]> {
  return withDocument(open, bytes, async (document) => {
    const { fnArray, argsArray } = await (await document.getPage(1)).getOperatorList();
    // The operators are read in order, and these three carry the state from one to the next: a
    // text is drawn with the font size and position that were set last.
    let [size, start, baseline] = [0, 0, 0];
    return argsArray.flatMap((args, index) => {
      if (fnArray[index] === OPS.setFont) size = args[1];
      // The last two of the matrix's six numbers are the position.
      if (fnArray[index] === OPS.setTextMatrix) [start, baseline] = args[0].slice(4);
      // A move is relative to the position before it, whereas a text matrix replaces that
      // position.
      if (fnArray[index] === OPS.moveText)
        [start, baseline] = [start + args[0], baseline + args[1]];
      if (fnArray[index] !== OPS.showText) return [];
      const glyphs: { unicode: string; width: number }[] = args[0];
      const text = glyphs.map(({ unicode }) => unicode).join("");
      // Glyph widths are in thousandths of the font size: a glyph of width 500 at size 11 takes
      // 5.5 points.
      const length = glyphs.reduce((sum, { width }) => sum + (width * size) / 1000, 0);
      return [{ text, size, start, end: start + length, baseline }];
    });
  });
}

async function textsDrawn(bytes: Uint8Array): Promise<string[]> {
  return (await drawnTexts(bytes)).map(({ text }) => text);
}

test("other readers can draw all letters of Latin script, in texts and in fields", async () => {
  const pdf = unopened(await alteredLease(addForm));
  await pdf.setFields({ surname: "Żółć – 5\u00a0€" });
  // Parentheses and backslashes have a meaning of their own in PDF strings, so the second line
  // also shows that they are written correctly. The narrow no-break space is expected as a plain
  // one.
  const text = "Zażółć gęślą 1\u202f234 zł\n(Příliš \\ größe)";
  const rect = { left: 72, top: 20 };
  await pdf.addAnnotations([{ type: "freeText", pageIndex: 0, rect, text }]);
  const saved = pdf.export();
  // With this entry, readers would draw the fields anew, and some lack these letters.
  const { acroForm } = (await PDFDocument.load(saved)).getForm();
  expect(acroForm.dict.has(PDFName.of("NeedAppearances"))).toBe(false);
  // The page's own text is in the list as well, so only the presence of these lines is checked.
  // Each must be drawn in one piece to be found.
  expect(await textsDrawn(saved)).toEqual(
    expect.arrayContaining(["Żółć – 5 €", "Zażółć gęślą 1 234 zł", "(Příliš \\ größe)"]),
  );
});

test("other readers get a picture of letters that they may lack, in texts and in fields", async () => {
  const pdf = unopened(await alteredLease(addForm));
  await pdf.setFields({ surname: "Горан ✓" });
  const rect = { left: 72, top: 20 };
  await pdf.addAnnotations([{ type: "freeText", pageIndex: 0, rect, text: "2 → 1\n小明" }]);
  const saved = pdf.export();
  const { acroForm } = (await PDFDocument.load(saved)).getForm();
  expect(acroForm.dict.has(PDFName.of("NeedAppearances"))).toBe(false);
  const pictures = await withDocument(open, saved, async (document) => {
    const { fnArray } = await (await document.getPage(1)).getOperatorList();
    return fnArray.filter((operation) => operation === OPS.paintImageXObject);
  });
  // One field and a text of two lines give three pictures.
  expect(pictures).toHaveLength(3);
  // Although the letters are painted as a picture, the text itself stays in the file and can be
  // read back with its line break.
  expect(await pdf.listAnnotations()).toMatchObject([{ text: "2 → 1\n小明" }]);
});

test("fields of every kind are listed and set, also where only the form may be changed", async () => {
  // With this permission alone, `restrictionOf` still reports a restriction, but one that allows
  // fields.
  const pdf = unopened(await encryptedLease({ permissions: { fillingForms: true } }));
  await pdf.setFields({ surname: "Müller", agree: true, plan: "monthly", city: "Linz" });
  expect(await unopened(pdf.export()).listFields()).toMatchObject([
    { name: "surname", type: "text", value: "Müller", maxLength: 12, pageIndex: 0 },
    { name: "agree", type: "checkbox", value: true },
    {
      name: "plan",
      type: "radio",
      value: "monthly",
      options: ["monthly", "yearly"],
      optionRects: [{ top: 347.5 }, { top: 367.5 }],
    },
    { name: "city", type: "choice", value: "Linz", options: ["Graz", "Linz"] },
  ]);
  // The empty text clears a choice, although it isn't among the options.
  await pdf.setFields({ city: "" });
  expect((await unopened(pdf.export()).listFields()).at(-1)).toMatchObject({ value: "" });
});

test("buttons of one group on several pages aren't taken for neighbours", async () => {
  const bytes = await alteredLease((pdf) => {
    const group = pdf.getForm().createRadioGroup("plan");
    // The buttons are on the first and third pages, and each option is named after its page's
    // index.
    for (const index of [0, 2]) group.addOptionToPage(`${index}`, pdf.getPage(index));
  });
  const [plan] = await unopened(bytes).listFields();
  expect(plan).toMatchObject({ options: ["0", "2"] });
  // Both options are still listed, but without rectangles.
  expect(plan!.optionRects).toBeUndefined();
});

test("a choice is saved as its list has it, because some readers compare the bytes", async () => {
  const pdf = unopened(await alteredLease(addForm));
  await pdf.setFields({ city: "Linz" });
  const saved = await PDFDocument.load(pdf.export());
  const { dict } = saved.getForm().getDropdown("city").acroField;
  const options = dict.lookup(PDFName.of("Opt"), PDFArray);
  // Asking for a `PDFString` makes pdf-lib throw if either value is of another kind, such as a
  // hexadecimal string. Index 1 is the pair for "Linz", and its index 0 is the value to be saved.
  expect(dict.lookup(PDFName.of("V"), PDFString).asBytes()).toEqual(
    options.lookup(1, PDFArray).lookup(0, PDFString).asBytes(),
  );
});

test("a choice is listed and set by the words that it shows, though the file has codes for them", async () => {
  const bytes = await alteredLease((pdf) => {
    addForm(pdf);
    // Each pair has the code that the file stores first and the words that people see second.
    const codes = [
      ["1", "Graz"],
      ["2", "Linz"],
    ].map((option) => option.map((text) => PDFString.of(text)));
    pdf.getForm().getDropdown("city").acroField.dict.set(PDFName.of("Opt"), pdf.context.obj(codes));
  });
  const pdf = unopened(bytes);
  await pdf.setFields({ city: "Linz" });
  expect((await pdf.listFields()).at(-1)).toMatchObject({
    value: "Linz",
    options: ["Graz", "Linz"],
  });
  const saved = await PDFDocument.load(pdf.export());
  // pdf-lib reports the stored value, so the words "Linz" must have been turned back into the code
  // "2".
  expect(saved.getForm().getDropdown("city").getSelected()).toEqual(["2"]);
});

test("a choice takes an option that begins and ends with spaces", async () => {
  const option = " Linz ";
  const pdf = unopened(
    await alteredLease((pdf) => {
      addForm(pdf);
      pdf.getForm().getDropdown("city").addOptions(option);
    }),
  );
  await pdf.setFields({ city: option });
  // The spaces must survive both setting and listing: a trimmed "Linz" would be a different option
  // of the same list.
  expect((await pdf.listFields()).at(-1)).toMatchObject({ value: option });
});

test("a form that leaves the drawing of its fields to its readers is drawn once one has changed", async () => {
  const bytes = await alteredLease((pdf) => {
    addForm(pdf);
    const form = pdf.getForm();
    form.acroForm.dict.set(PDFName.of("NeedAppearances"), PDFBool.True);
    // The form's author has chosen a city, but not drawn it.
    form.getDropdown("city").acroField.dict.set(PDFName.of("V"), PDFString.of("Linz"));
  });
  const pdf = unopened(bytes);
  // The flag is read from the exported file with pdf-lib, so this tells what another reader would
  // find.
  const isLeftToReaders = async () => {
    const { acroForm } = (await PDFDocument.load(pdf.export())).getForm();
    return acroForm.dict.lookup(PDFName.of("NeedAppearances")) === PDFBool.True;
  };
  // `text` is declared further down. That works because test bodies run only after the whole
  // module has been evaluated.
  await pdf.addAnnotations([text]);
  // An annotation changes no field, so the form's request to its readers stays.
  expect(await isLeftToReaders()).toBe(true);
  await pdf.setFields({ surname: "Łukasz", agree: true });
  expect(await isLeftToReaders()).toBe(false);
  // Once the flag is gone, readers rely on the drawings in the file. So "Linz" must be drawn too,
  // although no script has set that field.
  expect(await textsDrawn(pdf.export())).toEqual(expect.arrayContaining(["Łukasz", "Linz"]));
});

test("other readers see a list's letters and colours, and texts whose font isn't in the form", async () => {
  const bytes = await alteredLease((pdf) => {
    addForm(pdf);
    pdf.getForm().acroForm.dict.set(PDFName.of("NeedAppearances"), PDFBool.True);
    const DA = PDFString.of("/Absent 9 Tf 0 g");
    // The options are hexadecimal strings in Unicode, and both fields name the font `Absent`,
    // which the form doesn't define.
    const [field, Opt] = [{ Subtype: "Widget", DA }, ["5 €", "9 zł"].map(PDFHexString.fromText)];
    addAnnotation(pdf, {
      ...field,
      FT: "Ch",
      Opt,
      MK: { BG: [1, 1, 0] },
      Rect: [300, 400, 400, 440],
    });
    addAnnotation(pdf, {
      ...field,
      FT: "Tx",
      V: pdf.context.register(pdf.context.stream("In cash")),
      Rect: [300, 300, 400, 320],
    });
  });
  const pdf = unopened(bytes);
  // Setting an unrelated field is enough to have the others drawn, since this form left its
  // drawing to readers.
  await pdf.setFields({ surname: "Berg" });
  const saved = pdf.export();
  expect(await textsDrawn(saved)).toEqual(expect.arrayContaining(["5 €", "9 zł", "In cash"]));
  const { node } = (await PDFDocument.load(saved)).getPage(0);
  // Both widgets were added last, the list before the text, so they are counted from the end of
  // the page's annotations.
  const [list, text] = [-2, -1].map((index) => {
    const widgets = node.Annots()!;
    const widget = widgets.lookup(widgets.size() + index, PDFDict);
    return widget.lookup(PDFName.of("AP"), PDFDict).lookup(PDFName.of("N")) as PDFRawStream;
  });
  // The background `[1, 1, 0]` has to turn up in the drawing as a fill colour, which is what the
  // operator `rg` sets.
  expect(Buffer.from(decodePDFRawStream(list!).decode()).toString()).toContain("1 1 0 rg");
  const resources = text!.dict.lookup(PDFName.of("Resources"), PDFDict);
  // The drawing refers to its font by name, so its own resources must define that name for a
  // reader to find it.
  expect(resources.lookup(PDFName.of("Font"), PDFDict).has(PDFName.of("Absent"))).toBe(true);
});

test("other readers see the whole of an amount that is a little longer than its field", async () => {
  const width = 60;
  const bytes = await alteredLease((pdf) => {
    for (const alignment of [TextAlignment.Left, TextAlignment.Center, TextAlignment.Right]) {
      // The alignments are the numbers 0, 1 and 2, which gives the names "total 0" to "total 2"
      // that are set below.
      const field = pdf.getForm().createTextField(`total ${alignment}`);
      field.setAlignment(alignment);
      field.addToPage(pdf.getPage(0), { x: 72, y: 400, width, height: 14, borderWidth: 0 });
      field.setFontSize(11);
    }
  });
  const pdf = unopened(bytes);
  const amount = "-112,345.67 €";
  await pdf.setFields({ "total 0": amount, "total 1": amount, "total 2": amount });
  // Comparing with the whole amount also shows that no letter was cut off and that it is drawn in
  // one piece.
  const places = (await drawnTexts(pdf.export())).filter(({ text }) => text === amount);
  expect(places).toHaveLength(3);
  for (const { start, end } of places) {
    // Positions count from the field's left edge, so the text must lie between 0 and its width of
    // 60, whichever way it is aligned.
    expect(start).toBeGreaterThan(0);
    expect(end).toBeLessThan(width);
  }
});

test("other readers see the whole of letters that a form sets taller than their field", async () => {
  const height = 20;
  const bytes = await alteredLease((pdf) => {
    const field = pdf.getForm().createTextField("school number");
    // The maximum length is also the number of cells in the comb: 160 points for 8 digits make 20
    // points each.
    field.setMaxLength(8);
    field.enableCombing();
    field.addToPage(pdf.getPage(0), { x: 72, y: 400, width: 160, height, borderWidth: 0 });
    field.setFontSize(27);
  });
  const pdf = unopened(bytes);
  await pdf.setFields({ "school number": "14327799" });
  // In a comb each digit is drawn by itself, so single digits are what to look for.
  const digits = (await drawnTexts(pdf.export())).filter(({ text }) => /^\d$/.test(text));
  expect(digits).toHaveLength(8);
  for (const { baseline, size } of digits) {
    expect(baseline).toBeGreaterThan(0);
    // The top of a digit is taken as 0.72 of the font size above its baseline. At the form's size
    // of 27 that is 19.44 points, which leaves almost no room in a height of 20.
    expect(baseline + 0.72 * size).toBeLessThan(height);
  }
});

test("a form with a damaged field that can't be drawn goes on leaving its fields to its readers", async () => {
  const bytes = await alteredLease((pdf) => {
    addForm(pdf);
    // A list of two values stands where this dropdown should have one, so its drawing can't be
    // made.
    const values = pdf.context.obj([PDFString.of("Graz"), PDFString.of("Linz")]);
    pdf.getForm().getDropdown("city").acroField.dict.set(PDFName.of("V"), values);
    pdf.getForm().acroForm.dict.set(PDFName.of("NeedAppearances"), PDFBool.True);
  });
  const pdf = unopened(bytes);
  await pdf.setFields({ surname: "Berg" });
  const { acroForm } = (await PDFDocument.load(pdf.export())).getForm();
  // Without a drawing for every field, removing the flag would leave the damaged one blank in
  // readers that draw nothing themselves. The other field is set all the same.
  expect(acroForm.dict.lookup(PDFName.of("NeedAppearances"))).toBe(PDFBool.True);
});

test("words on both sides of a line break or tab stand apart in a field of one line", async () => {
  const pdf = unopened(await alteredLease(addForm));
  // The line end at the close of the second value is dropped rather than turned into a space, so
  // both values give the same text.
  for (const value of ["Weg 1\n1010", "Weg\t1 1010\r\n"]) {
    await pdf.setFields({ surname: value });
    expect((await pdf.listFields())[0]).toMatchObject({ value: "Weg 1 1010" });
    expect(await textsDrawn(pdf.export())).toContain("Weg 1 1010");
  }
});

test("other readers see Hebrew from right to left, though the form's font has its letters", async () => {
  const bytes = await alteredLease((pdf) => {
    addForm(pdf);
    const names = ["afii57664", "afii57665"].map((name) => PDFName.of(name));
    // The font's codes from 224 on stand for the two Hebrew letters, so it could draw them by
    // itself.
    const Encoding = { Type: "Encoding", Differences: [224, ...names] };
    const Hebrew = { Type: "Font", Subtype: "Type1", BaseFont: "Miriam", Encoding };
    const { dict } = pdf.getForm().getTextField("surname").acroField;
    dict.set(PDFName.of("DA"), PDFString.of("/Hebrew 9 Tf 0 g"));
    dict.set(PDFName.of("DR"), pdf.context.obj({ Font: { Hebrew } }));
  });
  const pdf = unopened(bytes);
  await pdf.setFields({ surname: "אב" });
  // Text operators place glyphs one after another from left to right, so these letters must not
  // come out as drawn text.
  expect((await textsDrawn(pdf.export())).join("")).not.toMatch(/[אב]/);
});

/**
 * The smallest valid request, shared by several tests. `as const` keeps the type as the literal
 * "freeText", which the request type needs to tell its kinds apart.
 */
const text = { type: "freeText", pageIndex: 0, rect: { left: 9, top: 9 }, text: "a" } as const;

// Each row has a part of the expected message and a request that must fail. Some rows join a valid
// item with a wrong one, such as a text on page 1 with one on a page 4 that doesn't exist, to show
// that nothing is written unless all of it can be. Messages count pages from 1, requests from 0.
test.each<[string, (pdf: UnopenedPdf) => Promise<unknown>]>([
  ["There is no page 4", (pdf) => pdf.addAnnotations([text, { ...text, pageIndex: 3 }])],
  ["lies outside page 1", (pdf) => pdf.addAnnotations([{ ...text, rect: { left: 700, top: 9 } }])],
  ['written as "#rrggbb"', (pdf) => pdf.addAnnotations([{ ...text, color: "red" }])],
  ['no annotation "1R"', (pdf) => pdf.removeAnnotations(["1R"])],
  ['"age" does not exist', (pdf) => pdf.setFields({ agree: true, age: "4" })],
  ["takes true or false", (pdf) => pdf.setFields({ agree: "yes" })],
  ['takes only "Graz", "Linz"', (pdf) => pdf.setFields({ city: "Wien" })],
  ["at most 12 characters", (pdf) => pdf.setFields({ surname: "a".repeat(13) })],
  ["no font for \u{10fffc}", (pdf) => pdf.setFields({ surname: "a\u{10fffc}" })],
  [
    "comment of the note annotation",
    async (pdf) =>
      pdf.changeAnnotations([{ id: (await pdf.listAnnotations())[0]!.id, comment: "" }]),
  ],
])("refuses with %s and changes nothing", async (message, attempt) => {
  const bytes = await alteredLease((pdf) => [addForm(pdf), addStickyNote(pdf)]);
  const pdf = unopened(bytes);
  await expect(attempt(pdf)).rejects.toThrow(message);
  // The contents are compared after the failed attempt, so not even an empty revision may have
  // been appended.
  expect(pdf.export()).toEqual(bytes);
});

test("an annotation that is written into its page's list can't be changed, and says so", async () => {
  const bytes = await alteredLease((document) => {
    const { context } = document;
    const text = { Type: "Annot", Subtype: "FreeText", Rect: [72, 600, 272, 660] };
    const annotation = context.obj({ ...text, Contents: PDFString.of("Draft") });
    // The annotation is put into the list itself instead of being registered and referred to. It
    // thus has no object number under which a later revision could replace it.
    document.getPage(0).node.set(PDFName.of("Annots"), context.obj([annotation]));
  });
  const pdf = unopened(bytes);
  // It is still listed and has an id, so a script can name it and gets an explanation instead of
  // an unknown id.
  const [{ id } = { id: "" }] = await pdf.listAnnotations();
  await expect(pdf.changeAnnotations([{ id, text: "Final" }])).rejects.toThrow("fixed part");
  expect(pdf.export()).toEqual(bytes);
});

test.each([
  ["is damaged", async () => withDamagedRevision(await leasePdf())],
  ["forbids changes", () => encryptedLease({ permissions: {} })],
  ["only filling in its form", () => encryptedLease({ permissions: { fillingForms: true } })],
  ["would break its certificate", () => certifiedLease(1)],
  ["certificate of this PDF allows only", () => certifiedLease(2)],
  ["protected by a password", () => encryptedLease({ userPassword: "view" })],
  ["form is of an old kind", xfaForm],
  ["cannot be saved", async () => withXfa(await alteredLease(addForm))],
])("a file that says %s takes no annotation", async (message, make) => {
  // The file is made only when its row runs, and the refusal comes with the first operation that
  // would change it.
  await expect(unopened(await make()).addAnnotations([text])).rejects.toThrow(message);
});

test.each([3, undefined] as const)(
  "a signed file can be commented on at level %s",
  async (level) => {
    // Level 3 has no entry in `BY_CERTIFICATE`, so the certificate itself holds nothing back.
    const signed = await certifiedLease(level);
    const pdf = unopened(signed);
    await pdf.addAnnotations([text]);
    expect(versionsAdded(signed, pdf.export())).toBe(1);
  },
);

test("overlapping rectangles are cut into pieces that cover each point once", () => {
  const pieces = withoutOverlaps([
    [0, 0, 10, 10],
    [5, 5, 15, 15],
    [6, 6, 8, 8],
  ]);
  // The first two squares cover 100 each and share 25, which makes 175; the third lies within the
  // shared part and adds nothing. Pieces that overlapped would count some area twice and give
  // more.
  const area = pieces.reduce((sum, [x1, y1, x2, y2]) => sum + (x2 - x1) * (y2 - y1), 0);
  expect(area).toBe(175);
});
