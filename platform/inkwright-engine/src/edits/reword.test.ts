import { expect, test } from "vitest";
import type { InkwrightDocument } from "../document/document.ts";
import type { Draft } from "../draft/types.ts";
import type { Leaf } from "../model/pieces.ts";
import {
  decideAll,
  edit,
  markupOf,
  openFixture,
  paragraphAt,
  textsOf,
} from "../testing/documents.ts";
import {
  ann,
  comment,
  commented,
  field,
  noteReference,
  paragraph,
  run,
} from "../testing/docx-fixture.ts";
import { element } from "../xml/tree.ts";
import { indexBetweenRanges } from "./slots.ts";

const SENTENCE = [
  "See ",
  field("REF a \\r", "2.1"),
  ", or (",
  `<w:hyperlink w:anchor="a">${run("www.a.example")}</w:hyperlink>`,
  "), ask ",
  `<w:bookmarkStart w:id="1" w:name="b"/>${run("us")}<w:bookmarkEnd w:id="1"/>`,
  " or ",
  commented("Ann", 1),
  "; pay ",
  run("45", '<w:b/><w:color w:val="FF0000"/>'),
  noteReference(2),
  ".",
];
const SHOWN = "See ⟨2.1⟩, or ([www.a.example]), ask {us} or «Ann»; pay *45*¹.";

function openSentence(): Promise<InkwrightDocument> {
  return openFixture(paragraph(SENTENCE), { comments: comment("Who?", ann(1)) });
}

/** The text with signs for what stands in it: ⟨field⟩, [link], {bookmark}, «comment», *look* and a note's ¹. */
async function shown(document: InkwrightDocument): Promise<string> {
  return (await markupOf(document))
    .replace(/<r><rPr><b\/>.*?<t>(.*?)<\/t><\/r>/g, "*$1*")
    .replace(/<instrText>.*?<\/instrText>/g, "")
    .replace(/<fldChar fldCharType="(begin|end)"\/>/g, (_, edge) => (edge === "end" ? "⟩" : "⟨"))
    .replace(/<(\/?)hyperlink[^>]*>/g, (_, end) => (end ? "]" : "["))
    .replace(/<bookmark(Start|End)[^>]*>/g, (_, edge) => (edge === "End" ? "}" : "{"))
    .replace(/<commentRange(Start|End)[^>]*>/g, (_, edge) => (edge === "End" ? "»" : "«"))
    .replace(/<footnoteReference[^>]*>/g, "¹")
    .replace(/<[^>]*>/g, "");
}

test.each([
  ["See 2.1, or", "See 2.1 above or", "See ⟨2.1⟩ above or ("],
  ["See 2.1, or", "see (2.1) or", "see (⟨2.1⟩) or ("],
  ["2.1, or (www.a.example)", "2.1; “www.a.example”", "⟨2.1⟩; “[www.a.example]”"],
  ["(www.a.example), ask us", "www.a.example or ask us all", "[www.a.example] or ask {us} all or"],
  ["ask us or Ann;", "then ask us, Bob or Ann (here);", "then ask {us}, Bob or «Ann» (here);"],
  ["pay 45", "pay some 45 net", "pay some *45* net¹."],
  ["(www.a.example), ask us", "(www.b.example); ask them", "(www.b.example); ask {them}"],
  ["or Ann; pay", "or Bob, pay", "or «Bob», pay"],
  ["See 2.1", "See 12.1", "See 12.1, or"],
  ["See 2.1, or", "See 2.1.3, or", "See 2.1.3, or"],
])("from %j to %j", async (find, replacement, expected) => {
  const replace = (draft: Draft) => draft.replaceText(find, replacement);
  const untracked = await openSentence();
  await edit(untracked, replace);
  expect(await shown(untracked)).toContain(expected);
  for (const decision of ["accept", "reject"] as const) {
    const document = await openSentence();
    await edit(document, replace, "Ada");
    await decideAll(document, decision);
    expect(await shown(document)).toContain(decision === "accept" ? expected : SHOWN);
  }
});

test("a whole text that is set anew keeps its notes, and all that stands in it", async () => {
  const document = await openSentence();
  await edit(document, (draft) => {
    const view = paragraphAt(draft, 0).asTextView();
    view.setText(view.getPlainText().replace("See", "Read").replace("pay", "owe"));
  });
  expect(await shown(document)).toBe(SHOWN.replace("See", "Read").replace("pay", "owe"));
});

test("a long list of references keeps them all when the words behind each of them change", async () => {
  const items = Array.from({ length: 300 }, (_, at) => [
    field(`REF r${at} \\r`, `${at}.1`),
    ", as ",
  ]);
  const document = await openFixture(paragraph(items.flat()));
  await edit(document, (draft) => {
    const view = paragraphAt(draft, 0).asTextView();
    const changed = view.getPlainText().replaceAll(", as", " or");
    expect(view.setText(changed)).toEqual({ begin: 0, end: changed.length });
  });
  expect(await shown(document)).toBe(items.map((_, at) => `⟨${at}.1⟩ or `).join(""));
});

test("what holds a whole text takes in what is written at its ends", async () => {
  const heading = `<w:bookmarkStart w:id="1" w:name="b"/>${run("Rent")}<w:bookmarkEnd w:id="1"/>`;
  const document = await openFixture(paragraph(heading));
  await edit(document, (draft) => draft.replaceText("Rent", "The Rent (net)"));
  expect(await shown(document)).toBe("{The Rent (net)}");
  expect(await textsOf(document)).toEqual(["The Rent (net)"]);
});

test("there is a place between any number of bookmarks that end and begin", () => {
  const leaf = (name: string, text = ""): Leaf => {
    const marker = element(name, { "w:id": "1" });
    return { element: marker, run: null, wrappers: [], type: null, text };
  };
  const word = leaf("w:t", "a");
  const [starts, ends] = ["w:bookmarkStart", "w:bookmarkEnd"].map((name) =>
    Array<Leaf>(150_000).fill(leaf(name)),
  ) as [Leaf[], Leaf[]];
  const leaves = [word, ...starts, word, ...ends, word];
  expect(indexBetweenRanges(leaves, 1)).toBe(1);
  expect(indexBetweenRanges(leaves, 2)).toBe(300_002);
});
