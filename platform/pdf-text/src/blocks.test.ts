/*
 * Checks how the text on a page is put together into blocks. Most tests draw a small PDF, read it
 * back through `readPages` and compare the texts of the blocks in their order. Some give made-up
 * pieces to `blocksOf`, or blocks to `isGarbled`, and need no PDF; others look at `lacksText`.
 * Sample lines count y down from the top of the page, while pdf-lib counts it up from the bottom,
 * which is why fields and annotations are placed with a y that is subtracted.
 */
import { degrees, PDFDocument, PDFName, PDFString } from "@cantoo/pdf-lib";
import { paragraph, type SampleLine, samplePdf, withScan } from "@kyr/test-kit/sample-pdf.ts";
import { expect, test } from "vitest";
import { blocksOf } from "./blocks.ts";
import { readPages } from "./document-text.ts";
import { withPdf } from "./open-pdf.ts";
import { isGarbled } from "./unread-pages.ts";

/**
 * The pages are flattened into one list. Tests that must tell them apart call `readPages`
 * themselves.
 */
async function textsOf(pdf: Uint8Array | Promise<Uint8Array>): Promise<string[]> {
  const pages = await withPdf(await pdf, readPages);
  return pages.flatMap(({ blocks }) => blocks.map(({ text }) => text));
}

const at = (x: number, y: number, text: string): SampleLine => ({ x, y, text });

/** Orders in which programs draw the same page. */
const DRAWING_ORDERS: [string, (a: SampleLine, b: SampleLine) => number][] = [
  ["line by line", (a, b) => a.y - b.y || a.x - b.x],
  ["column by column", (a, b) => a.x - b.x || a.y - b.y],
  ["column by column, bottom up", (a, b) => a.x - b.x || b.y - a.y],
  ["backwards", (a, b) => b.y - a.y || b.x - a.x],
];

/**
 * Two cells are empty, one at the end of a row and one in its middle, so a row can't be found by
 * counting cells.
 */
const TABLE = [
  ["Tenant", "Moved in", "Rent", "Remark"],
  ["Anna Berg", "2021-03-01", "900", "pays by standing order each month"],
  ["Carl Dahl", "2022-07-15", "1150", ""],
  ["Eva Falk", "", "870", "has given notice for the end of May"],
  ["Gus Holm", "2019-11-30", "1020", "wants the heating to be looked at"],
];

test.each(DRAWING_ORDERS)("a table that is drawn %s is read by its rows", async (_, order) => {
  // Columns stand 90 apart and rows 14, so the rent of Anna Berg, in row 1 and column 2, is drawn
  // at (252, 114).
  const cells = TABLE.flatMap((row, y) =>
    row.map((text, x) => at(72 + 90 * x, 100 + 14 * y, text)),
  );
  const page = [
    ...paragraph(60, "The tenants are these."),
    ...cells.filter(({ text }) => text).sort(order),
  ];
  // An empty cell leaves no trace in the text: the row of Eva Falk goes from her name straight to
  // "870".
  expect(await textsOf(samplePdf([page]))).toEqual([
    "The tenants are these.",
    ...TABLE.map((row) => row.filter(Boolean).join(" ")),
  ]);
});

/**
 * `LEFT` and `RIGHT` have four lines each. Side by side, each line stands at the height of one in
 * the other column, just as cells of a table do.
 */
const LEFT = [
  "The tenant shall keep the rooms clean and shall",
  "tell the landlord of any damage as soon as it is",
  "noticed, so that it can be mended before it grows",
  "worse and harms the house.",
];
const RIGHT = [
  "The landlord shall heat the house from October",
  "to April, and shall see to it that the stairs are lit",
  "at night and that the yard is cleared of snow and",
  "leaves each morning.",
];
const column = (x: number, y: number, lines: string[]) =>
  lines.map((text, index) => at(x, y + 14 * index, text));

test.each(DRAWING_ORDERS)("two columns of prose that are drawn %s stay two", async (_, order) => {
  const title = "What the two parties owe each other for as long as the lease of the house lasts";
  // The title is sorted with the rest, so it isn't drawn first in every order: "backwards" draws
  // it last.
  const page = [at(72, 70, title), ...column(72, 100, LEFT), ...column(305, 100, RIGHT)];
  expect(await textsOf(samplePdf([page.sort(order)]))).toEqual([
    title,
    LEFT.join(" "),
    RIGHT.join(" "),
  ]);
});

test("a paragraph that ends at the edge stays apart from the next, if there is a little space below it", async () => {
  const [first, second] = [
    [...LEFT.slice(0, 2), "noticed and give notice to the landlord in writing."],
    RIGHT,
  ];
  // The first paragraph has three lines, so the second begins at 100 + 42 + 4 = 146, where a
  // fourth line would stand at 142. The last line of the first is about as long as those above it,
  // so its length doesn't show that the paragraph ends.
  const page = [...column(72, 100, first), ...column(72, 100 + 14 * first.length + 4, second)];
  expect(await textsOf(samplePdf([page]))).toEqual([first.join(" "), second.join(" ")]);
});

test("columns of German prose stay two though most lines begin with a noun, and lists stay side by side", async () => {
  // German nouns have capitals, so a line in the middle of a sentence, such as "Schulhof. Kinder
  // unter…", begins like an entry of a list.
  const news = [
    "Das Sommerfest beginnt am Samstag um 14 Uhr im",
    "Schulhof. Kinder unter zwölf Jahren zahlen keinen",
    "Eintritt. Wer hilft, meldet sich bei Frau Albers im",
    "Büro und bekommt dafür einen Kuchen oder zwei",
    "kalte Getränke.",
  ];
  const trip = [
    "Die Fahrt nach Lübeck kostet für Mitglieder nur 38",
    "Euro. Abfahrt ist um 7.30 Uhr am Bahnhof, und die",
    "Rückkehr ist gegen 20 Uhr. Bis dahin zeigt uns Frau",
    "Petersen die Altstadt, den Hafen und das Museum",
    "am Holstentor.",
  ];
  const columns = [...column(72, 100, news), ...column(335, 100, trip)];
  expect(await textsOf(samplePdf([columns]))).toEqual([news.join(" "), trip.join(" ")]);

  // The opposite case at the same two places: these lines are complete in themselves, so each
  // speaker is read together with the talk at the same height.
  const speakers = ["Dr Helen Marsh, Leeds", "Professor Omar Haddad", "Mei Tanaka, Osaka"];
  const talks = [
    "Welcome to All Our Guests",
    "Urban Heating after 2025",
    "Furniture for Small Flats",
  ];
  const lists = [...column(72, 100, speakers), ...column(335, 100, talks)];
  expect(await textsOf(samplePdf([lists]))).toEqual(
    speakers.map((speaker, index) => `${speaker} ${talks[index]}`),
  );
});

test("columns of justified text stay two where lines have few words", async () => {
  // Two spaces mark where a line is cut into words that are drawn one by one with wide gaps. Lines
  // with single spaces are drawn in one piece.
  const left = [
    "Kinderarbeit  war  in  den  Textilfabriken",
    "selbstverständlich. Das Regulativ von",
    "1839 beschränkte die Arbeitszeit der Kinder",
    "Österreich-Ungarns  nachhaltig,  und  die",
    "Nebenstrecken der Eisenbahn wurden dort",
    "Verkehrsunternehmungen  veränderten  die",
    "Handelsbeziehungen  zwischen  Bayern  und",
    "Baden.",
  ];
  const right = [...left.slice(3, 7), ...left.slice(0, 3), "Fabriken."];
  const page = [left, right].flatMap((lines, side) =>
    lines.flatMap((line, y) => {
      const words = line.split("  ");
      const letters = words.join("").length;
      let x = 57 + 260 * side;
      return words.map((text) => {
        const word = at(x, 100 + 14 * y, text);
        // Spreads the words over a width of about 230, at 5.2 for a letter. "Handelsbeziehungen
        // zwischen  Bayern  und" has 35 letters, which take 182, so its three gaps get 16 each. A
        // line in one piece divides by zero here, but `x` isn't used after its only word.
        x += text.length * 5.2 + (230 - 5.2 * letters) / (words.length - 1);
        return word;
      });
    }),
  );
  const texts = await textsOf(samplePdf([page]));
  const read = (lines: string[]) => lines.join(" ").replaceAll("  ", " ");
  // The blocks are joined before they are compared, so this checks that the left column is read
  // before the right one, not how many blocks there are.
  expect(texts.join(" ")).toBe(`${read(left)} ${read(right)}`);
});

test("cells with running text stay in their rows", async () => {
  // The texts are those of the two columns of prose, but they come twice. The first row ends at
  // 142 and the second begins at 160, so 18 lie between them instead of the 14 between lines. That
  // repetition makes them rows, and the left cell is read to its end before the right one.
  const page = [100, 160].flatMap((y) => [...column(72, y, LEFT), ...column(305, y, RIGHT)]);
  const row = [...LEFT, ...RIGHT].join(" ");
  expect(await textsOf(samplePdf([page]))).toEqual([row, row]);
});

test("a table row stays one block when its cells have several lines", async () => {
  // "four" and "Notice" are 14 apart, no more than the two lines within the cell above. Distance
  // alone therefore can't tell where a row ends.
  const page = [
    ...[at(72, 100, "Term"), at(200, 100, "Three years, or"), at(200, 114, "four")],
    ...[at(72, 128, "Notice"), at(200, 128, "90 days")],
    // Cells that are centred beside a higher one.
    ...[at(72, 157, "Keys"), at(200, 150, "Two for"), at(200, 164, "each door")],
    ...[at(400, 157, "by hand"), at(72, 178, "Pets"), at(200, 178, "None")],
    ...paragraph(300, "The rent rises each year, by no more than", "100."),
  ];
  // "100." stands alone on the last line of the paragraph and looks like an amount, yet it must
  // stay in the sentence.
  expect(await textsOf(samplePdf([page]))).toEqual([
    "Term Three years, or four",
    "Notice 90 days",
    "Keys Two for each door by hand",
    "Pets None",
    "The rent rises each year, by no more than 100.",
  ]);
});

test.each([90, 180, 270])(
  "a page that is turned by %i degrees reads the same",
  async (turnedBy) => {
    // The page has both a paragraph and a row with a wide gap, so that turning is tried on either
    // kind of block.
    const page = [...column(72, 100, LEFT), at(72, 200, "Rent"), at(300, 200, "900")];
    expect(await textsOf(samplePdf([page], { turnedBy }))).toEqual([LEFT.join(" "), "Rent 900"]);
  },
);

test("a stamp across the page and text that is drawn twice spoil no line", async () => {
  // The first line is drawn again 0.3 further right, as programs do to make letters look bold. It
  // must be read once.
  const pdf = await PDFDocument.load(
    await samplePdf([[...column(72, 100, LEFT), at(72.3, 100, LEFT[0]!)]]),
  );
  // The stamp starts 842 - 690 = 152 below the top edge and rises to the right, across the lines
  // that stand at 100 to 142. It must become a block of its own without splitting the paragraph.
  pdf.getPage(0).drawText("DRAFT", { x: 100, y: 690, size: 40, rotate: degrees(45) });
  expect(await textsOf(pdf.save())).toEqual([LEFT.join(" "), "DRAFT"]);
});

test("what is filled into a form is read at its place", async () => {
  const labels = [
    at(72, 100, "Name: ______________________ Date: ______________"),
    ...[at(72, 140, "Street"), at(300, 140, "Town")],
    ...[at(90, 200, "Pets"), at(90, 214, "Smoking"), at(72, 260, "Floor"), at(72, 290, "Code")],
  ];
  const pdf = await PDFDocument.load(await samplePdf([labels]));
  const [form, page] = [pdf.getForm(), pdf.getPage(0)];
  // Turns a y from the top into the lower edge of a field: 100 becomes 740.
  const box = (x: number, y: number, width: number) => ({
    x,
    y: 840 - y,
    width,
    height: 12,
    borderWidth: 0,
  });
  const fill = (text: string, ...place: Parameters<typeof box>) => {
    // The text is also the field's name. pdf-lib refuses a name that is taken, so no text can be
    // filled in twice.
    const field = form.createTextField(text);
    field.setText(text);
    field.addToPage(page, box(...place));
    return field;
  };
  // The date is filled in before the name that stands to its left, so the order of reading must
  // come from the places of the fields and not from their order in the form.
  fill("1 May", 255, 100, 70);
  fill("Anna Berg", 105, 100, 110);
  fill("Mill Lane 4", 72, 156, 150);
  fill("Bath", 300, 156, 150);
  // What a password field holds must not show up in the text, so "Code" is expected alone.
  fill("secret", 120, 290, 100).enablePassword();
  form.createCheckBox("pets").addToPage(page, box(72, 203, 12));
  form.createCheckBox("smoking").addToPage(page, box(72, 217, 12));
  form.getCheckBox("pets").check();
  const floor = form.createDropdown("floor");
  floor.addOptions(["First", "Second"]);
  floor.select("Second");
  floor.addToPage(page, box(120, 260, 100));
  expect(await textsOf(pdf.save())).toEqual([
    "Name: [Anna Berg] Date: [1 May]",
    "Street [Mill Lane 4] Town [Bath]",
    "[x] Pets",
    "[ ] Smoking",
    "Floor [Second]",
    "Code",
  ]);
});

test("text that was typed onto a page is read at its place, unless it is hidden", async () => {
  const pdf = await PDFDocument.load(
    await samplePdf([[at(72, 100, "Name: ______________"), at(72, 200, "Rent")], []]),
  );
  // `Rect` lists left, bottom, right and top, so the box is 200 wide and 14 high. The annotation
  // has no appearance of its own, and its text stands only in `Contents`.
  const type = (page: number, text: string, [x, y]: [number, number], flags = 0) => {
    const note = { Type: "Annot", Subtype: "FreeText", Rect: [x, 832 - y, x + 200, 846 - y] };
    const contents = { Contents: PDFString.of(text), DA: PDFString.of("/Helv 10 Tf"), F: flags };
    const reference = pdf.context.register(pdf.context.obj({ ...note, ...contents }));
    pdf.getPage(page).node.addAnnot(reference);
  };
  type(0, "900 a month", [110, 200]);
  type(0, "Anna Berg", [110, 100]);
  // The flag 2 hides an annotation, so this text is expected nowhere.
  type(0, "for the agent only", [110, 150], 2);
  type(1, "Agreed.\nAnna Berg", [72, 100]);
  const pages = await withPdf(await pdf.save(), readPages);
  expect(pages.map(({ blocks }) => blocks.map(({ text }) => text))).toEqual([
    ["Name: [Anna Berg]", "Rent [900 a month]"],
    ["[Agreed. Anna Berg]"],
  ]);
  // Nothing is drawn on the second page itself, but what was typed onto it counts as its text.
  expect(pages.map(({ lacksText }) => lacksText)).toEqual([false, false]);
});

test("the fields for signatures say who signed them", async () => {
  const lines = [
    at(72, 100, "Landlord"),
    at(72, 140, "Tenant"),
    at(72, 180, "Witness"),
    at(72, 216, "Guest"),
  ];
  const pdf = await PDFDocument.load(await samplePdf([lines]));
  const { context } = pdf;
  pdf.getForm().acroForm.dict.set(PDFName.of("SigFlags"), context.obj(3));
  const addField = (name: string, y: number, value?: object) => {
    const widget = { Type: "Annot", Subtype: "Widget", Rect: [140, 840 - y, 300, 854 - y], F: 4 };
    const field = {
      FT: "Sig",
      T: PDFString.of(name),
      ...(value && { V: context.obj(value as never) }),
    };
    // Field and widget are one object here, so the same reference goes both on the page and into
    // the form.
    const reference = context.register(context.obj({ ...widget, ...field }));
    pdf.getPage(0).node.addAnnot(reference);
    pdf.getForm().acroForm.addField(reference);
  };
  // `Contents` is no real signature. The test is about how a signature is described, not about
  // whether it holds.
  const signature = {
    ...{ Type: "Sig", Filter: "Adobe.PPKLite", SubFilter: "adbe.pkcs7.detached" },
    ...{ ByteRange: [0, 10, 20, 10], Contents: PDFString.of("signed data") },
  };
  const signer = { Name: PDFString.of("Anna Berg"), M: PDFString.of("D:20260301120000+01'00'") };
  addField("landlord", 100, { ...signature, ...signer });
  // Without a name and a time, the text says only that the field is signed. The witness's field
  // has no `V` at all, and so counts as not signed.
  addField("tenant", 140, signature);
  addField("witness", 180);
  // Another tenant's field, whose place on the page is an object of its own.
  const place = context.obj({ Type: "Annot", Subtype: "Widget", Rect: [140, 620, 300, 634], F: 4 });
  // The field and its widget point at each other, through `Kids` and `Parent`, so the field's
  // reference is reserved before the field is made. The widget goes on the page and the field into
  // the form; the signature must be found by way of the parent.
  const [field, widget] = [context.nextRef(), context.register(place)];
  const V = context.obj({ ...signature, ...signer } as never);
  context.assign(field, context.obj({ FT: "Sig", T: PDFString.of("guest"), V, Kids: [widget] }));
  place.set(PDFName.of("Parent"), field);
  pdf.getPage(0).node.addAnnot(widget);
  pdf.getForm().acroForm.addField(field);
  expect(await textsOf(pdf.save())).toEqual([
    "Landlord [signed by Anna Berg on 2026-03-01]",
    "Tenant [signed]",
    "Witness [not signed]",
    "Guest [signed by Anna Berg on 2026-03-01]",
  ]);
});

test("text in a font of drawings is as high as its letters, whatever size the font claims", async () => {
  const pdf = await PDFDocument.load(await samplePdf([[]]));
  const { context } = pdf;
  const letter = context.register(context.stream("25 0 d0 0 0 20 40 re f"));
  const font = context.obj({
    ...{ Type: "Font", Subtype: "Type3", FontMatrix: [1, 0, 0, 1, 0, 0], FontBBox: [0, 0, 1, 1] },
    ...{ FirstChar: 97, LastChar: 97, Widths: [25], CharProcs: { a: letter } },
    Encoding: { Differences: [97, "a"] },
  });
  const page = pdf.getPage(0);
  page.node.setFontDictionary(PDFName.of("F"), context.register(font));
  const drawing = "BT /F 0.24 Tf 72 700 Td (aaaaaaaa) Tj 0 -14 Td (aaaa) Tj ET";
  page.node.addContentStream(context.register(context.stream(drawing)));
  const [content] = await withPdf(await pdf.save(), readPages);
  expect(content!.blocks.map(({ text }) => text)).toEqual(["aaaaaaaa aaaa"]);
  const { x, y, width, height } = content!.blocks[0]!.bounds;
  expect([x, width]).toEqual([72, 48]);
  // The first letters reach up to 700 + 9.6, and the last stand on 686.
  expect(y).toBeLessThan(133);
  expect(y + height).toBeGreaterThanOrEqual(842 - 686);
  // From 842 - 709.6 = 132.4 down to 156 the block is about 24 high. The limit leaves some room,
  // but not for another two lines.
  expect(height).toBeLessThan(40);
});

test("a page whose letters can't be decoded counts as unread, but not what was typed onto it", () => {
  const block = (text: string) => ({ text, bounds: { x: 0, y: 0, width: 1, height: 1 } });
  // Besides spaces, the garbled text has two control characters, one for private use, one
  // replacement character and a single letter.
  const [readable, garbled] = [
    block("The rent is 900 a month."),
    block("\u0003 \u0012\uE012\uFFFD a"),
  ];
  // One character for private use doesn't spoil a page that has a readable sentence. Two garbled
  // blocks outweigh a readable one, and a page without blocks isn't garbled.
  expect(isGarbled([readable, block("\uF0B7")])).toBe(false);
  expect(isGarbled([garbled, garbled, readable])).toBe(true);
  expect(isGarbled([])).toBe(false);
});

test("a scan lacks text even with a stamp on it; a title page and a blank one do not", async () => {
  // The scans go on the pages with index 1 and 2. The latter also has "Page 3" typed on it, which
  // is too little to count as its text; the last page stays blank.
  const typed = await samplePdf([paragraph(100, "Lease"), [], paragraph(800, "Page 3"), []]);
  const pages = await withPdf(await withScan(typed, [1, 2]), readPages);
  expect(pages.map(({ lacksText }) => lacksText)).toEqual([false, true, true, false]);
});

test("a blank page whose edges only bound what could be drawn lacks nothing", async () => {
  const pdf = await PDFDocument.load(await samplePdf([paragraph(100, "Lease"), [], []]));
  // `W* n` turns the rectangle into a clip and paints nothing, while `S` draws its outline. Only
  // the second leaves something on the page that no text accounts for.
  for (const [index, painting] of [
    [1, "W* n"],
    [2, "S"],
  ] as const) {
    const drawing = pdf.context.stream(`q 0 0 595 842 re ${painting} Q`);
    pdf.getPage(index).node.addContentStream(pdf.context.register(drawing));
  }
  const pages = await withPdf(await pdf.save(), readPages);
  expect(pages.map(({ lacksText }) => lacksText)).toEqual([false, false, true]);
});

test("a page with only handwriting on it counts as unread", async () => {
  const pdf = await PDFDocument.load(await samplePdf([paragraph(100, "Lease"), [], []]));
  const { context } = pdf;
  const strokes = context.register(
    context.stream("1 w 10 10 m 90 90 l S", { Subtype: "Form", BBox: [0, 0, 100, 100] }),
  );
  // The strokes stand in the annotation's appearance and not in the page's own content, by which
  // this page would be as blank as the last one.
  const ink = { Type: "Annot", Subtype: "Ink", Rect: [100, 100, 200, 200], AP: { N: strokes } };
  pdf.getPage(1).node.addAnnot(context.register(context.obj(ink)));
  const pages = await withPdf(await pdf.save(), readPages);
  expect(pages.map(({ lacksText }) => lacksText)).toEqual([false, true, false]);
});

// Japanese lines are joined without a space, a double space becomes a single one, and a soft
// hyphen vanishes together with the line break behind it.
test.each([
  [["通知は書面による、", "ものとし", "ます。"], "通知は書面による、ものとします。"],
  [["Notice  of", "ninety days"], "Notice of ninety days"],
  [["Notice of termi\u00AD", "nation"], "Notice of termination"],
])("the lines %j are joined as their script does it", (lines, text) => {
  const bounds = { x: 0, y: 0, width: 1, height: 1 };
  // The bounds are the same for all lines, so only `origin` puts one below the other. Its y counts
  // upwards, hence the minus.
  const blocks = blocksOf(
    lines.map((text, index) => ({
      text,
      origin: [0, -12 * index],
      angle: 0,
      length: 200,
      size: 10,
      bounds,
    })),
  );
  expect(blocks.map((block) => block.text)).toEqual([text]);
});

test("a paragraph stays whole where the hyphens at its lines' ends were drawn by themselves", () => {
  const line = "tions were met under all these condi";
  // The text runs from 0 to 200 and the hyphen starts at 200, so the two touch and belong to one
  // word.
  const drawn = Array.from({ length: 5 }, (_, index) => {
    const look = { angle: 0, size: 10, bounds: { x: 0, y: 0, width: 1, height: 1 } };
    return [
      { ...look, text: line, origin: [0, -12 * index] as [number, number], length: 200 },
      { ...look, text: "-", origin: [200, -12 * index] as [number, number], length: 3 },
    ];
  });
  const blocks = blocksOf(drawn.flat());
  // A plain hyphen is kept, unlike a soft one, and the line break behind it becomes a space, as in
  // "condi- tions".
  expect(blocks.map((block) => block.text)).toEqual([Array(5).fill(`${line}-`).join(" ")]);
});

test("the cells of a row in Hebrew are read from the right", () => {
  const bounds = { x: 0, y: 0, width: 1, height: 1 };
  // The pieces are given from left to right. The one at 200 must be read first, and the number at
  // 0 last.
  const blocks = blocksOf(
    ["900", "דירה", "שכר"].map((text, index) => ({
      text,
      origin: [100 * index, 0],
      angle: 0,
      length: 30,
      size: 10,
      bounds,
    })),
  );
  expect(blocks.map((block) => block.text)).toEqual(["שכר דירה 900"]);
});

test("a number in Hebrew text keeps its distance from the words around it", () => {
  // The number is 3 away from the word on either side, while the "!" begins right where the last
  // word ends, at 22. So there are spaces around "30", but none before the "!".
  const drawn: [text: string, left: number, right: number][] = [
    ["תוך", 72, 97],
    ["30", 57, 69],
    ["ימים", 22, 54],
    ["!", 17, 22],
  ];
  const blocks = blocksOf(
    drawn.map(([text, left, right]) => ({
      text,
      origin: [left, 0],
      angle: 0,
      length: right - left,
      size: 12,
      bounds: { x: left, y: 0, width: right - left, height: 12 },
    })),
  );
  expect(blocks.map((block) => block.text)).toEqual(["תוך 30 ימים!"]);
});
