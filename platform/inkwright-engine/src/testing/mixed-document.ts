/*
 * Assembles one fixed package in which runs, lists, fields, notes, a table, a picture and a text
 * box stand close together. The body comes first and the parts that it refers to second, and ids
 * written by hand tie the two. Strings that begin with a `w:` tag pass into a paragraph as they
 * are, while plain ones become runs.
 */
import {
  comment,
  commented,
  docxOf,
  field,
  listItem,
  NUMBERING,
  note,
  noteReference,
  paragraph,
  picture,
  run,
  table,
  textBox,
} from "./docx-fixture.ts";

/**
 * The id and name are fixed, so this suits one place in a document. The hyperlink further down
 * finds it by the name "term".
 */
const bookmarked = (content: string) =>
  `<w:bookmarkStart w:id="90" w:name="term"/>${content}<w:bookmarkEnd w:id="90"/>`;
/**
 * Wraps runs inside a paragraph as well as whole paragraphs between blocks; the document has one
 * of each.
 */
const control = (content: string) =>
  `<w:sdt><w:sdtPr><w:tag w:val="party"/></w:sdtPr><w:sdtContent>${content}</w:sdtContent></w:sdt>`;

/** A small document with one of most things that an edit can stumble over, and no tracked change. */
export function mixedDocument(): Uint8Array {
  // Footnote 2 and comment 1 must keep the same ids in body and part, and `r:id="header"` works
  // because `docxOf` uses a part's name as its relationship id.
  return docxOf(
    [
      paragraph("Supply Agreement", '<w:pStyle w:val="H1"/>'),
      paragraph([
        "The ",
        run("Supp", "<w:b/>"),
        run("lier", "<w:b/><w:i/>"),
        " shall deliver",
        noteReference(2),
        " on time.",
      ]),
      listItem([
        "Within ",
        bookmarked(run("thirty days")),
        " of ",
        field("REF order", "the order"),
        ".",
      ]),
      listItem(
        [
          "See ",
          `<w:hyperlink w:anchor="term">${run("the term")}</w:hyperlink>`,
          " and ",
          control(run("Acme Ltd")),
          ".",
        ],
        1,
        1,
      ),
      paragraph(),
      paragraph(
        ["Prices are ", commented("fixed", 1), "<w:r><w:tab/></w:r>", picture(), " for a year."],
        '<w:jc w:val="center"/><w:sectPr><w:pgSz w:w="11906" w:h="16838"/></w:sectPr>',
      ),
      table([
        ["Item", "Price"],
        ["Bolts", paragraph("Ten") + paragraph("per box")],
      ]),
      control(paragraph("Signed at noon") + paragraph("by both parties")),
      paragraph([
        `<w:fldSimple w:instr="PAGE">${run("12")}</w:fldSimple>`,
        " pages",
        textBox("Draft"),
        " in all",
      ]),
      '<w:sectPr><w:headerReference w:type="default" r:id="header"/></w:sectPr>',
    ],
    {
      styles:
        '<w:style w:type="paragraph" w:styleId="H1"><w:name w:val="heading 1"/><w:rPr><w:b/><w:sz w:val="32"/></w:rPr></w:style>',
      numbering: NUMBERING,
      footnotes: note(2, "Unless agreed otherwise."),
      comments: comment("Really?", { id: 1, author: "Ann" }),
      header: paragraph("Confidential"),
    },
  );
}
