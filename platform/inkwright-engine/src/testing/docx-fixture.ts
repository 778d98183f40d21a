// Small DOCX packages for tests, written as markup so that they owe nothing to the engine.
import { strFromU8, strToU8, unzipSync, zipSync } from "fflate";

const OOXML = "http://schemas.openxmlformats.org";
const RELATIONSHIPS = `${OOXML}/officeDocument/2006/relationships`;

const NAMESPACES = Object.entries({
  w: `${OOXML}/wordprocessingml/2006/main`,
  r: RELATIONSHIPS,
  m: `${OOXML}/officeDocument/2006/math`,
  mc: `${OOXML}/markup-compatibility/2006`,
  a: `${OOXML}/drawingml/2006/main`,
  wp: `${OOXML}/drawingml/2006/wordprocessingDrawing`,
  pic: `${OOXML}/drawingml/2006/picture`,
  v: "urn:schemas-microsoft-com:vml",
  w14: "http://schemas.microsoft.com/office/word/2010/wordml",
  w15: "http://schemas.microsoft.com/office/word/2012/wordml",
  w16du: "http://schemas.microsoft.com/office/word/2023/wordml/word16du",
  wps: "http://schemas.microsoft.com/office/word/2010/wordprocessingShape",
})
  .map(([prefix, uri]) => `xmlns:${prefix}="${uri}"`)
  .join(" ");

const ROOTS = {
  styles: "w:styles",
  numbering: "w:numbering",
  comments: "w:comments",
  commentsExtended: "w15:commentsEx",
  footnotes: "w:footnotes",
  endnotes: "w:endnotes",
  header: "w:hdr",
  laterHeader: "w:hdr",
  footer: "w:ftr",
  settings: "w:settings",
};

/** The content of the parts beside the body, without their root elements. A part's name is its relationship id. */
export type FixtureParts = Partial<Record<keyof typeof ROOTS, string>>;

/** Who made a tracked change or a comment. */
export interface Attribution {
  id: number;
  author: string;
  date?: string;
}

/** A picture of one pixel. Every fixture holds it under the relationship id "picture". */
export const PIXEL_PNG = Uint8Array.fromBase64(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==",
);

/** A package whose body has this markup. A list of blocks is joined. */
export function docxOf(body: string | readonly string[], parts: FixtureParts = {}): Uint8Array {
  const kinds = Object.keys(parts) as (keyof FixtureParts)[];
  const link = (id: string, type: string, target: string) =>
    `<Relationship Id="${id}" Type="${type}" Target="${target}"/>`;
  const links = (content: string) =>
    `<Relationships xmlns="${OOXML}/package/2006/relationships">${content}</Relationships>`;
  const typeOf = (kind: string) =>
    kind === "commentsExtended"
      ? `http://schemas.microsoft.com/office/2011/relationships/${kind}`
      : `${RELATIONSHIPS}/${kind === "laterHeader" ? "header" : kind}`;
  const override = (name: string, type: string) =>
    `<Override PartName="/word/${name}.xml" ContentType="application/vnd.openxmlformats-officedocument.wordprocessingml.${type}+xml"/>`;
  const files = {
    "[Content_Types].xml": `<Types xmlns="${OOXML}/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="png" ContentType="image/png"/>${override("document", "document.main")}${kinds.map((kind) => override(kind, kind)).join("")}</Types>`,
    "_rels/.rels": links(link("rId1", typeOf("officeDocument"), "word/document.xml")),
    "word/_rels/document.xml.rels": links(
      link("picture", typeOf("image"), "media/pixel.png") +
        kinds.map((kind) => link(kind, typeOf(kind), `${kind}.xml`)).join(""),
    ),
    "word/document.xml": `<w:document ${NAMESPACES}><w:body>${[body].flat().join("")}</w:body></w:document>`,
    ...Object.fromEntries(
      kinds.map((kind) => [
        `word/${kind}.xml`,
        `<${ROOTS[kind]} ${NAMESPACES}>${parts[kind]}</${ROOTS[kind]}>`,
      ]),
    ),
  };
  return zipOf({ ...files, "word/media/pixel.png": PIXEL_PNG });
}

/** A ZIP archive of these files. */
export function zipOf(files: Record<string, string | Uint8Array>): Uint8Array {
  const entries = Object.entries(files).map(([name, content]) => [
    name,
    typeof content === "string" ? strToU8(content) : content,
  ]);
  return zipSync(Object.fromEntries(entries), { mtime: new Date(2020, 0, 1) });
}

/** The files of a package as text, by name. */
export function partsOf(bytes: Uint8Array): Record<string, string> {
  return Object.fromEntries(
    Object.entries(unzipSync(bytes)).map(([name, content]) => [name, strFromU8(content)]),
  );
}

/** A run of text. `properties` is the content of its `w:rPr`, such as "<w:b/>". */
export function run(text: string, properties = ""): string {
  const escaped = text.replaceAll("&", "&amp;").replaceAll("<", "&lt;");
  return `<w:r>${properties && `<w:rPr>${properties}</w:rPr>`}<w:t xml:space="preserve">${escaped}</w:t></w:r>`;
}

/** A paragraph. Content that is not markup becomes a run; `properties` is the content of its `w:pPr`. */
export function paragraph(content: string | readonly string[] = [], properties = ""): string {
  return `<w:p>${properties && `<w:pPr>${properties}</w:pPr>`}${runsOf(content)}</w:p>`;
}

/** The attributes of a tracked change or a comment. */
export function attributed({ id, author, date = "2024-05-01T10:00:00Z" }: Attribution): string {
  return `w:id="${id}" w:author="${author}" w:date="${date}"`;
}

/** The attribution of a change with this id to the tests' usual author. */
export function ann(id: number): Attribution {
  return { id, author: "Ann" };
}

/** A tracked insertion of text or runs. */
export function inserted(content: string | readonly string[], by: Attribution): string {
  return `<w:ins ${attributed(by)}>${runsOf(content)}</w:ins>`;
}

/** A tracked deletion of text or runs. */
export function deleted(content: string | readonly string[], by: Attribution): string {
  return `<w:del ${attributed(by)}>${runsOf(content).replace(/(<\/?w:)t\b/g, "$1delText")}</w:del>`;
}

/** A table. A cell is text, or the markup of its content; a row's `w:trPr` content is in `rowProperties`. */
export function table(
  rows: readonly (readonly string[])[],
  rowProperties: Record<number, string> = {},
): string {
  const cell = (content: string) =>
    `<w:tc>${content.startsWith("<") ? content : paragraph(content)}</w:tc>`;
  const row = (cells: readonly string[], index: number) =>
    `<w:tr>${rowProperties[index] ? `<w:trPr>${rowProperties[index]}</w:trPr>` : ""}${cells.map(cell).join("")}</w:tr>`;
  return `<w:tbl><w:tblPr/><w:tblGrid>${'<w:gridCol w:w="2000"/>'.repeat(rows[0]?.length ?? 0)}</w:tblGrid>${rows.map(row).join("")}</w:tbl>`;
}

/** A word with a phonetic guide above it. */
export function guided(word: string, guide: string): string {
  return `<w:r><w:ruby><w:rt>${run(guide)}</w:rt><w:rubyBase>${run(word)}</w:rubyBase></w:ruby></w:r>`;
}

/** Text or runs with the markers of the comment with this id around them. */
export function commented(content: string | readonly string[], id: number): string {
  return `<w:commentRangeStart w:id="${id}"/>${runsOf(content)}<w:commentRangeEnd w:id="${id}"/><w:r><w:commentReference w:id="${id}"/></w:r>`;
}

/** A comment, for the part `comments`. */
export function comment(text: string, by: Attribution): string {
  return `<w:comment ${attributed(by)}>${paragraph(text)}</w:comment>`;
}

/** A field with this instruction and result. */
export function field(instruction: string, result: string | readonly string[]): string {
  const character = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`;
  return `${character("begin")}<w:r><w:instrText>${instruction}</w:instrText></w:r>${character("separate")}${runsOf(result)}${character("end")}`;
}

/** A field of an old form. `data` is the content of its `w:ffData`, such as "<w:checkBox/>". */
export function formField(data: string): string {
  return field("FORM", []).replace("/>", `><w:ffData>${data}</w:ffData></w:fldChar>`);
}

/** The reference to a note. */
export function noteReference(id: number, kind: "footnote" | "endnote" = "footnote"): string {
  return `<w:r><w:${kind}Reference w:id="${id}"/></w:r>`;
}

/** A note, for the part `footnotes` or `endnotes`. */
export function note(id: number, text: string, kind: "footnote" | "endnote" = "footnote"): string {
  return `<w:${kind} w:id="${id}">${paragraph([`<w:r><w:${kind}Ref/></w:r>`, text])}</w:${kind}>`;
}

/** A run that shows the fixture's picture at this size in points. */
export function picture(width = 72, height = 36): string {
  return `<w:r><w:drawing><wp:inline><wp:extent cx="${width * 12_700}" cy="${height * 12_700}"/><wp:docPr id="1" name="Picture"/><a:graphic><a:graphicData><pic:pic><pic:blipFill><a:blip r:embed="picture"/></pic:blipFill></pic:pic></a:graphicData></a:graphic></wp:inline></w:drawing></w:r>`;
}

/** A run with a text box, or a group of them, stored twice as word processors do. */
export function textBox(...texts: string[]): string {
  const contents = texts.map((text) => `<w:txbxContent>${paragraph(text)}</w:txbxContent>`);
  const shapes = contents.map((each) => `<wps:wsp><wps:txbx>${each}</wps:txbx></wps:wsp>`).join("");
  const copies = contents
    .map((each) => `<v:shape><v:textbox>${each}</v:textbox></v:shape>`)
    .join("");
  return `<w:r><mc:AlternateContent><mc:Choice Requires="wps"><w:drawing><wp:inline><wp:extent cx="1828800" cy="457200"/><a:graphic><a:graphicData>${shapes}</a:graphicData></a:graphic></wp:inline></w:drawing></mc:Choice><mc:Fallback><w:pict>${copies}</w:pict></mc:Fallback></mc:AlternateContent></w:r>`;
}

/** For the part `numbering`: list 1 is numbered "1.", "1.1." and so on, list 2 has bullets. */
export const NUMBERING = [
  ...["decimal", "bullet"].map((format, index) => {
    const level = (at: number) =>
      `<w:lvl w:ilvl="${at}"><w:start w:val="1"/><w:numFmt w:val="${format}"/><w:lvlText w:val="${index ? "•" : "%1.%2.%3.".slice(0, 3 * at + 3)}"/><w:pPr><w:ind w:left="${720 * (at + 1)}" w:hanging="360"/></w:pPr></w:lvl>`;
    return `<w:abstractNum w:abstractNumId="${index}">${[0, 1, 2].map(level).join("")}</w:abstractNum>`;
  }),
  ...[0, 1].map(
    (index) => `<w:num w:numId="${index + 1}"><w:abstractNumId w:val="${index}"/></w:num>`,
  ),
].join("");

/** A paragraph that is an item of a list of `NUMBERING`. */
export function listItem(content: string | readonly string[], numId = 1, level = 0): string {
  return paragraph(
    content,
    `<w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="${numId}"/></w:numPr>`,
  );
}

function runsOf(content: string | readonly string[]): string {
  return [content]
    .flat()
    .map((each) => (each === "" || /^<\w+:/.test(each) ? each : run(each)))
    .join("");
}
