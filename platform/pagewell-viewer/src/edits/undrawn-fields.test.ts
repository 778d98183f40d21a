/*
 * Builds small PDFs in memory, fills them in through `setFields`, and loads the exported bytes
 * again to see what a reader other than pdf.js would show. Most tests add one widget to a form
 * that sets `NeedAppearances`, then enter a value in a different field, so that whatever happens
 * to the widget comes from the pass over undrawn fields. Helpers find that widget as the last
 * annotation of the first page, so it has to be added last. The final tests bound the pictures
 * made for texts: their total size, their names and how many are compressed at once.
 */
import { execFileSync } from "node:child_process";
import {
  PDFBool,
  PDFDict,
  PDFDocument,
  PDFName,
  PDFNumber,
  PDFRawStream,
  PDFRef,
  PDFString,
} from "@cantoo/pdf-lib";
import { expect, onTestFinished, test, vi } from "vitest";
import { addAnnotation, addForm, alteredLease, open, unopened } from "../testing/fixtures.ts";
import { withDocument } from "./documents.ts";

type Entries = Record<string, unknown>;

/** A form that leaves its fields to its readers, with a field of these entries, which may have a drawing. */
function formWith(entries: Entries, drawing?: (pdf: PDFDocument) => unknown): Promise<Uint8Array> {
  return alteredLease((pdf) => {
    addForm(pdf);
    // Without this flag `undrawnFields` returns an empty map and leaves the widget alone.
    pdf.getForm().acroForm.dict.set(PDFName.of("NeedAppearances"), PDFBool.True);
    const AP = drawing && { AP: { N: drawing(pdf) } };
    const T = PDFString.of("other");
    // The order of the spreads matters: `entries` can replace the defaults, such as the name
    // "other", and without a drawing `AP` is undefined and adds no key at all.
    addAnnotation(pdf, { Subtype: "Widget", Rect: [300, 300, 400, 320], T, ...entries, ...AP });
  });
}

/**
 * The resources name only F1, so passing "F2" gives a drawing whose font can't be found. The words
 * go unescaped into a PDF string, so a caller must escape parentheses, as the negative amount
 * does.
 */
function text(words: string, font = "F1") {
  return ({ context }: PDFDocument) => {
    const Font = { F1: { Type: "Font", Subtype: "Type1", BaseFont: "Helvetica" } };
    const looks = { Subtype: "Form", BBox: [0, 0, 100, 20], Resources: { Font } };
    const content = `BT /${font} 9 Tf 2 5 Td (${words}) Tj ET`;
    return context.register(context.stream(content, looks as never));
  };
}

/** The drawing of the last field. */
async function drawingIn(bytes: Uint8Array) {
  const pdf = await PDFDocument.load(bytes);
  const { acroForm } = pdf.getForm();
  const widgets = pdf.getPage(0).node.Annots()!;
  const AP = widgets.lookup(widgets.size() - 1, PDFDict).lookupMaybe(PDFName.of("AP"), PDFDict);
  // `get` leaves a reference unresolved, so comparing two results tells whether the field still
  // points to the same drawing object, not whether two drawings look alike.
  return {
    drawing: AP?.get(PDFName.of("N")),
    isLeftToReaders: acroForm.dict.has(PDFName.of("NeedAppearances")),
  };
}

async function fillIn(bytes: Uint8Array): Promise<Uint8Array> {
  // Only "surname" is entered. The field under test keeps its value and is redrawn only if its
  // drawing doesn't match that value.
  const pdf = unopened(bytes);
  await pdf.setFields({ surname: "Dvořák" });
  return pdf.export();
}

// Each pair must count as equal in `isSameAmount` or letter by letter. For "302.8" the drawing has
// two decimals, so the value becomes "302.80" and both sides give the digits 30280. In "1.250" the
// three last digits may be a group, so 1250 is also tried without decimals. For "20 %" the value
// is first multiplied by 100.
test.each<[string, string, string]>([
  ["an amount", "302.8", "302,80"],
  ["a share", "0.2", "20 %"],
  ["an amount in thousands", "1250", "1.250"],
  ["an amount behind a currency's dot", "50", "kr. 50"],
  ["an insurance number in groups", "7561234567897", "756.1234.5678.97"],
  ["a negative amount", "-1250", "\\(1.250,00\\)"],
  ["a name", "Anna Berg", "Anna Berg"],
  ["nothing", "", ""],
])("%s looks to others as the form's author has drawn it", async (_, V, drawn) => {
  const bytes = await formWith({ FT: "Tx", V: PDFString.of(V) }, text(drawn));
  const before = await drawingIn(bytes);
  expect(await drawingIn(await fillIn(bytes))).toEqual({ ...before, isLeftToReaders: false });
});

// These drawings must not pass as the value. "12.50" has two decimals, so 1250 is compared as
// 125000 with 1250 and differs. A list is redrawn whatever its text, since the text can't show
// which options are chosen, and a button counts as drawn only if it has a drawing.
test.each<[string, Entries, ReturnType<typeof text>?]>([
  ["whose drawing has an earlier value", { FT: "Tx", V: PDFString.of("1000") }, text("100")],
  ["whose drawing has a hundredth", { FT: "Tx", V: PDFString.of("1250") }, text("12.50")],
  ["that is a list without its options", { FT: "Ch", Opt: [PDFString.of("Graz")] }, text("")],
  ["whose drawing lacks its font", { FT: "Tx", V: PDFString.of("Anna") }, text("Anna", "F2")],
  ["that is a box without a drawing", { FT: "Btn", MK: { BC: [0] } }],
  [
    "that is a button without a drawing",
    { FT: "Btn", Ff: 65536, MK: { CA: PDFString.of("Send") } },
  ],
])("a field %s is drawn for others", async (_, entries, drawing) => {
  const bytes = await formWith(entries, drawing);
  const before = await drawingIn(bytes);
  const after = await drawingIn(await fillIn(bytes));
  expect(after.isLeftToReaders).toBe(false);
  // A drawing that was merely removed would also differ from the earlier one, so its presence is
  // checked separately.
  expect(after.drawing).toBeDefined();
  expect(after.drawing).not.toEqual(before.drawing);
});

test("a box stays ticked for others when only its value says so", async () => {
  // pdf-lib turns a plain string into a PDF name, which is what a box's value must be, while
  // `PDFString.of` makes a text. The widget has no `AS`, the entry by which readers pick one of
  // the two drawings.
  const bytes = await formWith({ FT: "Btn", V: "Yes" }, (pdf) => ({
    Yes: text("x")(pdf),
    Off: text("")(pdf),
  }));
  const pdf = await PDFDocument.load(await fillIn(bytes));
  const widgets = pdf.getPage(0).node.Annots()!;
  const { dict } = pdf.getForm().acroForm;
  expect(dict.has(PDFName.of("NeedAppearances"))).toBe(false);
  // pdf-lib keeps one object per name, so `toBe` can compare names by identity.
  expect(widgets.lookup(widgets.size() - 1, PDFDict).get(PDFName.of("AS"))).toBe(PDFName.of("Yes"));
});

test("others read what was entered, also if the field had that value and a drawing of another", async () => {
  // `NeedAppearances` isn't set here, so the redrawing must come from entering the values,
  // although both fields already have them.
  const bytes = await alteredLease((pdf) => {
    const AP = { N: text("No")(pdf) };
    const entries = { FT: "Tx", T: PDFString.of("paid"), V: PDFString.of("Yes"), AP };
    addAnnotation(pdf, { Subtype: "Widget", Rect: [300, 300, 400, 320], ...entries });
    const group = { FT: "Btn", Ff: 32768, T: PDFString.of("way"), V: "cash" };
    const Parent = pdf.context.register(pdf.context.obj(group));
    for (const state of ["cash", "card"]) {
      const states = { [state]: text("x")(pdf), Off: text("")(pdf) };
      // Both buttons contradict the group's value "cash": the one for cash is off and the one for
      // card is on.
      const AS = state === "cash" ? "Off" : state;
      const Rect = [300, state === "cash" ? 200 : 240, 320, 220];
      addAnnotation(pdf, { Subtype: "Widget", Rect, Parent, AS, AP: { N: states } });
    }
  });
  const pdf = unopened(bytes);
  await pdf.setFields({ paid: "Yes", way: "cash" });
  // The destructuring relies on the page listing the text field first and then the two buttons, in
  // the order in which they were added.
  const [paid, ...ways] = await withDocument(open, pdf.export(), async (document) =>
    (await document.getPage(1)).getAnnotations(),
  );
  expect(paid.textContent).toEqual(["Yes"]);
  const { context } = await PDFDocument.load(pdf.export());
  const states = ways.map(({ id }) =>
    context.lookup(PDFRef.of(Number.parseInt(id, 10)), PDFDict).get(PDFName.of("AS")),
  );
  expect(states).toEqual([PDFName.of("cash"), PDFName.of("Off")]);
});

test("a text of which nobody could read a word in its field is refused", async () => {
  const pdf = unopened(await formWith({ FT: "Tx" }));
  // 2000 times five characters are 10000, and trimming the last space leaves the 9999 of the
  // message.
  const entered = pdf.setFields({ other: "Berg ".repeat(2000).trim() });
  await expect(entered).rejects.toThrow("is too small for 9999 characters");
});

test("a formatted text doesn't stay beside the value that replaces it", async () => {
  const RV = PDFString.of("<body><p>100</p></body>");
  const bytes = await formWith({ FT: "Tx", V: PDFString.of("100"), RV }, text("100"));
  const pdf = unopened(bytes);
  await pdf.setFields({ other: "900" });
  const widgets = (await PDFDocument.load(pdf.export())).getPage(0).node.Annots()!;
  // A reader that prefers the rich text would go on showing 100 after the value has become 900.
  expect(widgets.lookup(widgets.size() - 1, PDFDict).has(PDFName.of("RV"))).toBe(false);
});

test("an empty field doesn't get its default, which only a reset of the form enters", async () => {
  const bytes = await formWith({ FT: "Tx", DV: PDFString.of("Your name") });
  expect((await unopened(await fillIn(bytes)).listFields()).at(-1)).toMatchObject({ value: "" });
});

function picturesIn(pdf: PDFDocument): PDFRawStream[] {
  // Goes through all indirect objects of the file, so pictures count even if no page refers to
  // them.
  return pdf.context.enumerateIndirectObjects().flatMap(([, object]) => {
    const isPicture =
      object instanceof PDFRawStream &&
      object.dict.get(PDFName.of("Subtype")) === PDFName.of("Image");
    return isPicture ? object : [];
  });
}

test("a small form with many large fields can't fill the memory with pictures", async () => {
  const bytes = await alteredLease((pdf) => {
    addForm(pdf);
    pdf.getForm().acroForm.dict.set(PDFName.of("NeedAppearances"), PDFBool.True);
    // At one pixel per unit a single field would take about 81 million pixels, and the twenty
    // together about 1.6 billion. The heights differ, so no two fields have the same box.
    for (let index = 0; index < 20; index++) {
      const V = PDFString.of("\xfe\xff\x04\x16");
      addAnnotation(pdf, { Subtype: "Widget", FT: "Tx", Rect: [0, 0, 9000, 9000 - index], V });
    }
  });
  const pictures = picturesIn(await PDFDocument.load(await fillIn(bytes)));
  // Without pictures the sum below would be 0 and pass, so their number is checked first.
  expect(pictures.length).toBeGreaterThan(20);
  const sizeOf = ({ dict }: PDFRawStream) =>
    ["Width", "Height"].reduce(
      (size, side) => size * dict.lookup(PDFName.of(side), PDFNumber).asNumber(),
      1,
    );
  // The limit of 16,777,216 pixels holds for all pictures together, not for each.
  expect(pictures.reduce((sum, picture) => sum + sizeOf(picture), 0)).toBeLessThan(2 ** 24);
});

/** Fills in the form in another process, and returns the names of its lines' pictures. */
function namesInNewProcess(): string {
  // The fixtures are imported by their resolved address, because a script given by `-e` has no
  // file of its own to resolve a relative path from. Latin-1 maps each byte to one character, so
  // the names can be found among binary data. If there are none, `match` returns null, the script
  // fails and `execFileSync` throws.
  const script = `
    import { addForm, alteredLease, unopened } from ${JSON.stringify(import.meta.resolve("../testing/fixtures.ts"))};
    const pdf = unopened(await alteredLease(addForm));
    await pdf.setFields({ surname: "Нет" });
    console.log(Buffer.from(pdf.export()).toString("latin1").match(/Line[0-9a-f]{16}/g).join());`;
  return execFileSync(process.execPath, ["--input-type=module", "-e", script], {
    encoding: "utf8",
  });
}

test("nobody can foresee the name of a line's picture, and bring another picture under it", () => {
  // Both processes enter the same text in the same form, so names made from the content alone
  // would be equal. One process wouldn't do, as a random part chosen once at its start would be
  // shared.
  expect(namesInNewProcess()).not.toBe(namesInNewProcess());
});

test("a form with thousands of texts can't fill the memory while their pictures are compressed", async () => {
  let [begun, most] = [0, 0];
  class CountedStream extends CompressionStream {
    /**
     * `flush` runs when all compressed bytes have passed through, so a stream counts from its
     * construction until its output has been taken, not just until its input ends.
     */
    readonly #done = new TransformStream({ flush: () => void begun-- });
    override readonly readable = super.readable.pipeThrough(this.#done);
    constructor(format: CompressionFormat) {
      super(format);
      most = Math.max(most, ++begun);
    }
  }
  // The stub has to be in place before `fillIn` compresses anything, and it is removed even if the
  // test fails, so that later tests get the real class.
  vi.stubGlobal("CompressionStream", CountedStream);
  onTestFinished(() => void vi.unstubAllGlobals());
  const bytes = await alteredLease((pdf) => {
    addForm(pdf);
    pdf.getForm().acroForm.dict.set(PDFName.of("NeedAppearances"), PDFBool.True);
    for (let index = 0; index < 30; index++) {
      const V = PDFString.of("\xfe\xff\x04\x16");
      addAnnotation(pdf, { Subtype: "Widget", FT: "Tx", Rect: [0, 0, 90, 20 + index], V });
    }
  });
  await fillIn(bytes);
  // A peak of 0 would mean that the counting class was never used, and the upper limit would then
  // prove nothing. Thirty texts compressed all at once would reach at least 30, while at most 3
  // are allowed.
  expect(most).toBeGreaterThan(0);
  expect(most).toBeLessThan(4);
});
