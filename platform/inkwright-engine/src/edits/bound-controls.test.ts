import { expect, test } from "vitest";
import { storeOf } from "../document/document.ts";
import type { Draft } from "../draft/types.ts";
import { deleteBeside } from "../editor/commands/deleting.ts";
import { pasteLines } from "../editor/commands/pasting.ts";
import { Session } from "../editor/commands/session.ts";
import { allParagraphsOf } from "../model/stories.ts";
import { edit, open, paragraphAt, reopened, textsOf } from "../testing/documents.ts";
import { docxOf, paragraph, partsOf, run, zipOf } from "../testing/docx-fixture.ts";

const ID = "{7C1B6F5E-2A41-4E0B-9B1D-5A0C4E2F1D33}";
const VALUES = `<deed xmlns="urn:deed"><seller>Jonas Berger</seller><seller>Petra Novak</seller></deed>`;

function bound(text: string, { path = "/n:deed[1]/n:seller[1]", flags = "", look = "" } = {}) {
  const binding = `<w:dataBinding w:prefixMappings="xmlns:n='urn:deed'" w:xpath="${path}" w:storeItemID="${ID}"/>`;
  return `<w:sdt><w:sdtPr>${flags}${binding}<w:text/></w:sdtPr><w:sdtContent>${text.startsWith("<") ? text : run(text, look)}</w:sdtContent></w:sdt>`;
}

/** A deed that names its seller in several places, and in its header. */
function deed(values = VALUES): Uint8Array {
  const body = [
    paragraph(["1. ", bound("Jonas Berger"), ", seller"]),
    paragraph([
      bound("Jonas Berger", { look: "<w:b/>" }),
      " sells to ",
      bound("Petra Novak", { path: "/n:deed/n:seller[2]" }),
    ]),
    bound(paragraph("Jonas Berger")),
    paragraph([bound("Name", { flags: "<w:showingPlcHdr/>" }), " signs"]),
  ];
  const { "word/media/pixel.png": _, ...files } = partsOf(
    docxOf(body, {
      header: paragraph(["Deed of ", bound("Jonas Berger").replace(/\bn(?=[:=])/g, "d")]),
    }),
  );
  const links = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
  const link = (type: string, target: string) =>
    `<Relationship Id="${type}" Type="${links}/${type}" Target="${target}"/></Relationships>`;
  const list = files["word/_rels/document.xml.rels"]!;
  return zipOf({
    ...files,
    "word/_rels/document.xml.rels": list.replace(
      "</Relationships>",
      link("customXml", "../customXml/item1.xml"),
    ),
    "customXml/item1.xml": values,
    "customXml/itemProps1.xml": `<ds:datastoreItem xmlns:ds="http://schemas.openxmlformats.org/officeDocument/2006/customXml" ds:itemID="${ID.toLowerCase()}"/>`,
    "customXml/_rels/item1.xml.rels": `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${link("customXmlProps", "itemProps1.xml")}`,
  });
}

const RENAMED = [
  "1. Ida Weber, seller",
  "Ida Weber sells to Petra Novak",
  "Ida Weber",
  "Ida Weber signs",
];

test("a name that is typed into one control shows in all that are bound to it", async () => {
  const document = await open(deed());
  const session = new Session(storeOf(document));
  const { key } = allParagraphsOf(session.snapshot.state)[0]!;
  session.select({ anchor: { key, offset: 3 }, head: { key, offset: 15 } });
  session.run(pasteLines(["Ida", ""]));
  expect((await textsOf(document))[3]).toBe("Ida\n signs");
  session.run(deleteBeside("backward", "character"));
  for (const letter of " Weber") session.type(letter);
  expect(await textsOf(document)).toEqual(RENAMED);
  const parts = partsOf(await document.export({ format: "docx" }));
  expect(parts["customXml/item1.xml"]).toContain("<seller>Ida Weber</seller><seller>Petra Novak<");
  expect(parts["word/header.xml"]).toContain("Ida Weber");
  expect(parts["word/document.xml"]!.match(/w:dataBinding/g)).toHaveLength(5);
  expect(parts["word/document.xml"]).toMatch(/<w:b\/><\/w:rPr><w:t[^>]*>Ida Weber/);
  while (session.canTravel("undo")) session.travel("undo");
  const undone = partsOf(await document.export({ format: "docx" }));
  expect(undone["customXml/item1.xml"]).toContain(VALUES);
  expect((await textsOf(document))[1]).toBe("Jonas Berger sells to Petra Novak");
});

test.each<[string, number, number, string, string, string]>([
  ["a correction at its end", 15, 15, "m", "1. Jonas Bergerm, seller", "Jonas Bergerm"],
  ["another start", 3, 8, "Ida", "1. Ida Berger, seller", "Ida Berger"],
  ["words behind it", 15, 15, ", born 1970", "1. Jonas Berger, born 1970, seller", "Jonas Berger"],
  ["words in front of it", 3, 3, "Mr ", "1. Mr Jonas Berger, seller", "Jonas Berger"],
  ["its end and words behind it", 9, 23, "Wray", "1. Jonas Wray", "Jonas Berger"],
])("of what is typed at a name, the others take over what belongs to it: %s", async (...row) => {
  const [, begin, end, typed, line, name] = row;
  const document = await open(deed());
  const session = new Session(storeOf(document));
  const { key } = allParagraphsOf(session.snapshot.state)[0]!;
  session.select({ anchor: { key, offset: begin }, head: { key, offset: end } });
  if (begin < end) session.run(deleteBeside("forward", "character"));
  for (const letter of typed) session.type(letter);
  const texts = await textsOf(document);
  expect(texts.slice(0, 3)).toEqual([line, `${name} sells to Petra Novak`, name]);
});

test("once a correction of a name is undone, words typed behind the name stay there", async () => {
  const document = await open(deed());
  const session = new Session(storeOf(document));
  const { key } = allParagraphsOf(session.snapshot.state)[0]!;
  session.select({ anchor: { key, offset: 15 }, head: { key, offset: 15 } });
  session.type("m");
  session.travel("undo");
  for (const letter of ", born 1970") session.type(letter);
  const texts = await textsOf(document);
  expect(texts.slice(0, 3)).toEqual([
    "1. Jonas Berger, born 1970, seller",
    "Jonas Berger sells to Petra Novak",
    "Jonas Berger",
  ]);
});

test("a name that an agent writes into a file shows in all controls that can follow", async () => {
  const rename = async (author?: string, values?: string) => {
    const document = await open(deed(values));
    const write = (draft: Draft) =>
      paragraphAt(draft, 0).asTextView().setText("Ida Weber", { begin: 3, end: 15 });
    await edit(document, write, author);
    return textsOf(await reopened(document));
  };
  const [, ...others] = await textsOf(await open(deed()));
  expect(await rename()).toEqual(RENAMED);
  expect(await rename("Ann")).toEqual(["1. Jonas BergerIda Weber, seller", ...others]);
  expect(await rename(undefined, "<deed>")).toEqual([RENAMED[0], ...others]);
});

test("a text that is too long to be repeated stays in its own control", async () => {
  const document = await open(deed());
  const [, ...others] = await textsOf(document);
  const session = new Session(storeOf(document));
  const { key } = allParagraphsOf(session.snapshot.state)[0]!;
  session.select({ anchor: { key, offset: 3 }, head: { key, offset: 15 } });
  const text = "A clause. ".repeat(30_000);
  session.type(text);
  expect(await textsOf(await reopened(document))).toEqual([`1. ${text}, seller`, ...others]);
});

test("a control that is bound by a path of any length can be written in", async () => {
  const document = await open(docxOf(paragraph(bound("Jonas", { path: "a".repeat(1_000_000) }))));
  const session = new Session(storeOf(document));
  const { key } = allParagraphsOf(session.snapshot.state)[0]!;
  session.select({ anchor: { key, offset: 5 }, head: { key, offset: 5 } });
  session.type("s");
  expect(await textsOf(document)).toEqual(["Jonass"]);
});
