/*
 * Turns the sections of a printed document into sheets of drawing marks. Each section first gets
 * one page form per page kind, whose text area depends on the measured height of its headers and
 * footers. The text is then poured through a `Flow`, which asks a callback for a form whenever it
 * opens a page. Fields such as page numbers need finished pages, so text that holds fields is
 * filled a second time with the numbers of the first filling. Headers, footers, borders and floats
 * join the sheets last, when each page is known.
 */
import {
  calculatedText,
  type Instruction,
  numberFormatIn,
  repeatedTitle,
  withLettersOf,
} from "../model/field-instructions.ts";
import { formatNumber } from "../model/number-formats.ts";
import { propertyValue, switchOf, twipsOf } from "../model/properties.ts";
import { pageSetupOf, textColumnsOf } from "../model/sections.ts";
import { child, type XmlElement } from "../xml/tree.ts";
import { bordersIn } from "./looks.ts";
import { flattened, type OutlineBlock, type OutlineParagraph } from "./outline.ts";
import { blockHeightOf, type MeasuredBlock, type Measures, measured } from "./pdf-blocks.ts";
import { floatMarks } from "./pdf-floats.ts";
import { Flow } from "./pdf-flow.ts";
import type { AnchoredFloat, Mark, PageArea, Sheet } from "./pdf-sheets.ts";
import type { Margins, PageKind, PrintedDocument, PrintedSection } from "./printed-document.ts";

// All lengths are in points.

const SMALLEST_TEXT_AREA = 72;

/** Where a header or footer stands. Lines that would reach below its end are left out. */
interface Margin {
  blocks: readonly OutlineBlock[];
  top: number;
  end: number;
}

/** What the pages of one kind have in common. */
interface PageForm {
  area: PageArea;
  margins: readonly Margin[];
}

/**
 * Compared by identity: pages of the same section share this object, which is how first pages are
 * found and section pages counted.
 */
interface Section {
  blocks: readonly OutlineBlock[];
  properties: XmlElement | undefined;
  forms: Readonly<Record<PageKind, PageForm>>;
}

interface Page {
  section: Section;
  /**
   * The number as counted or restarted by a section, not the index in the document.
   */
  number: number;
  /** Missing for a page that stays empty, so that the next one is a right or left one. */
  form: PageForm | undefined;
  sheet: Sheet;
}

/** A document on pages. */
interface Filling {
  pages: readonly Page[];
  /** The pages on which paragraphs begin. */
  sheetOf: ReadonlyMap<OutlineParagraph, Sheet>;
  floats: readonly AnchoredFloat[];
  /**
   * Lets a second filling reuse the measured lines of blocks without fields.
   */
  blocks: ReadonlyMap<OutlineBlock, MeasuredBlock>;
}

/** Lays a document out on pages. */
export async function sheetsOf(
  { sections: printed, hasEvenPages }: PrintedDocument,
  common: Pick<Measures, "fontsOf" | "takeTurns">,
): Promise<Sheet[]> {
  // Before the first filling no page has a number, so every field is answered with undefined.
  const asStored: Measures = { ...common, textOf: () => undefined };
  const sections: Section[] = [];
  for (const section of printed) sections.push(await sectionFrom(section, asStored));
  let filling = await filled(sections, hasEvenPages, asStored);
  // Only fields in the text call for a second filling. Those in headers and footers get their text
  // below, page by page.
  if (sections.some(({ blocks }) => blocks.some(hasFields))) {
    const numbers = numbersIn(filling);
    // Only headers and footers repeat the titles of their pages. In the text, a title is that of its place.
    const textOf = (field: Instruction, paragraph: OutlineParagraph) =>
      field.keyword === "styleref" ? undefined : numbers.textOf(field, numbers.pageOf(paragraph));
    // Blocks with fields must be measured again, since a new text can break into other lines. The
    // rest keep theirs, because the column widths are the same in both fillings.
    const known = new Map([...filling.blocks].filter(([block]) => !hasFields(block)));
    filling = await filled(sections, hasEvenPages, { ...common, textOf }, known);
  }
  // Has to be built anew after a second filling, which made new pages and sheets, and the lookups
  // go by object identity.
  const numbers = numbersIn(filling);
  const floats = Map.groupBy(filling.floats, ({ sheet }) => sheet);
  for (const [index, page] of filling.pages.entries()) {
    const { sheet, form } = page;
    const isFirst = filling.pages[index - 1]?.section !== page.section;
    // Paragraphs of headers and footers don't stand in `sheetOf`, so the page is handed over here
    // instead of being looked up.
    const measures = { ...common, textOf: (field: Instruction) => numbers.textOf(field, page) };
    const margins: Mark[] = [];
    for (const margin of form?.margins ?? [])
      margins.push(...(await marginMarks(margin, page, measures)));
    const marksOf = (isBehind: boolean) =>
      (floats.get(sheet) ?? []).flatMap((each) =>
        each.float.place.isBehindText === isBehind ? floatMarks(each, sheet.area, measures) : [],
      );
    const border = borderMarks(page, isFirst);
    // Until here the sheet holds only the marks of the flow. Floats behind the text go before
    // everything else and the others after it, so this order must stay.
    sheet.marks = [...marksOf(true), ...border, ...margins, ...sheet.marks, ...marksOf(false)];
  }
  return filling.pages.map(({ sheet }) => sheet);
}

/** The border of a page, such as that of a certificate. */
function borderMarks({ section, sheet: { area } }: Page, isFirst: boolean): Mark[] {
  const borders = child(section.properties, "w:pgBorders");
  const { "w:display": shown, "w:offsetFrom": base } = borders?.attributes ?? {};
  // On a second page the value compared is "firstPage", so a border meant for the first page only
  // is dropped. A missing or different value keeps the border on every page.
  if (!borders || shown === (isFirst ? "notFirstPage" : "firstPage")) return [];
  const frame = bordersIn([borders]);
  const isAtEdge = base === "page";
  // Space counts inwards from the edge of the page, but outwards from the text. With text from 72
  // to 528 and a space of 4 on both sides, the frame starts at 68 and is 464 wide.
  const space = (side: "top" | "bottom" | "left" | "right") =>
    (isAtEdge ? 1 : -1) * (frame[side]?.space ?? 0);
  const [left, right] = isAtEdge ? [0, area.size[0]] : [area.left, area.left + area.width];
  const [top, bottom] = isAtEdge ? [0, area.size[1]] : [area.top, area.bottom];
  return [
    {
      kind: "frame",
      frame,
      left: left + space("left"),
      top: top + space("top"),
      width: right - space("right") - left - space("left"),
      height: bottom - space("bottom") - top - space("top"),
    },
  ];
}

/** Works out how much room the headers and footers of a section leave for its text. */
async function sectionFrom(
  { blocks, properties, headers, footers }: PrintedSection,
  measures: Measures,
): Promise<Section> {
  const setup = pageSetupOf(properties);
  // The setup is in twentieths of a point: 12240 becomes 612.
  const size = [setup.width / 20, setup.height / 20] as const;
  // If the side margins leave less than 72 points, both are ignored and the text takes the full
  // width of the page.
  const isWide = setup.width - setup.left - setup.right >= 20 * SMALLEST_TEXT_AREA;
  const left = isWide ? setup.left / 20 : 0;
  const width = isWide ? (setup.width - setup.left - setup.right) / 20 : size[0];
  const columns = textColumnsOf(properties, { left, width });
  // The attributes as written are needed for the sign of the margin, which decides whether a
  // header may push the text.
  const stated = child(properties, "w:pgMar")?.attributes;
  /** Where the text begins, from the edge of the page. Headers may reach into it if the margin is negative. */
  const edgeBelow = (side: "top" | "bottom", distance: number, height: number) =>
    height > 0 && (twipsOf(stated?.[`w:${side}`]) ?? 0) >= 0
      ? Math.max(setup[side] / 20, distance + height)
      : setup[side] / 20;
  const formOf = async (kind: PageKind): Promise<PageForm> => {
    // The area starts at 0, so the end of the flow is also the height of the blocks.
    const heightOf = async (margins: Margins) => {
      const area = { size, left, width, top: 0, bottom: size[1], columns };
      return (await flowOf(margins[kind] ?? [], area, measures)).end;
    };
    const [above, below] = [await heightOf(headers), await heightOf(footers)];
    const [header, footer] = [setup.header / 20, setup.footer / 20];
    const top = edgeBelow("top", header, above);
    const bottom = size[1] - edgeBelow("bottom", footer, below);
    // Headers that leave no room for text are cut where it begins without them.
    const edges: [top: number, bottom: number][] = [
      [top, bottom],
      [setup.top / 20, size[1] - setup.bottom / 20],
    ];
    // Takes the first pair that leaves at least 72 points: the edges moved by headers and footers,
    // or else the plain margins.
    const fitting = edges.find(([start, end]) => end - start >= SMALLEST_TEXT_AREA);
    // If even the plain margins leave too little, the text gets the whole height of the page and
    // nothing is cut.
    const [start, end] = fitting ?? [0, size[1]];
    const isCut = fitting === edges[1];
    // A footer is placed by its lower end, so it grows upwards: on a page of 792 with a distance
    // of 36 and a height of 50 it starts at 706. When cut, it starts no higher than the end of the
    // text.
    const footerTop = size[1] - footer - below;
    return {
      area: { size, left, width, top: start, bottom: end, columns },
      margins: [
        { blocks: headers[kind] ?? [], top: header, end: isCut ? start : Infinity },
        {
          blocks: footers[kind] ?? [],
          top: isCut ? Math.max(end, footerTop) : footerTop,
          end: isCut ? size[1] : Infinity,
        },
      ],
    };
  };
  const [first, even, usual] = [
    await formOf("first"),
    await formOf("even"),
    await formOf("default"),
  ];
  return { blocks, properties, forms: { first, even, default: usual } };
}

/** Fills pages with the text of all sections. Blocks that are `known` in lines aren't measured again. */
async function filled(
  sections: readonly Section[],
  hasEvenPages: boolean,
  measures: Measures,
  known?: ReadonlyMap<OutlineBlock, MeasuredBlock>,
): Promise<Filling> {
  // Runs parallel to `flow.sheets`: the callback adds one entry per page, and both are joined by
  // index at the end.
  const opened: Omit<Page, "sheet">[] = [];
  const blocks = new Map<OutlineBlock, MeasuredBlock>();
  // The callback reads this and `next` when a page opens, so both must be set before `startPage`
  // is called.
  let section = sections[0]!;
  /** What the next page is: the first of its section, one of the others, or an empty one before the section. */
  let next: "first" | "other" | "empty" = "first";
  const flow = new Flow(measures, true, () => {
    const isFirst = next === "first";
    // A stated start number counts only on the first page of a section. An empty page before it
    // just counts on from the last one.
    const number = numberAfter(opened.at(-1), isFirst ? section : undefined);
    const isEven = hasEvenPages && number % 2 === 0;
    const hasFirst = isFirst && isOn(section.properties, "w:titlePg");
    // The form of a first page wins over that of an even one.
    const form = section.forms[hasFirst ? "first" : isEven ? "even" : "default"];
    // An empty page is recorded without a form and so gets no headers or footers, yet the flow
    // still needs an area for it.
    opened.push({ section, number, form: next === "empty" ? undefined : form });
    next = "other";
    return { area: form.area, number };
  });
  for (const [index, each] of sections.entries()) {
    section = each;
    const { area } = section.forms.default;
    const last = opened.at(-1);
    const type = propertyValue(section.properties, "w:type");
    if (goesOnPageOf(section, last?.section)) flow.goOnIn(area);
    else {
      // If the last page is 3 and the section wants an odd one, an empty page 4 comes first and
      // the section begins on 5. The first section has no page before it and never needs this.
      if (last && type === (last.number % 2 === 1 ? "oddPage" : "evenPage")) {
        next = "empty";
        flow.startPage();
      }
      next = "first";
      flow.startPage();
    }
    // Blocks are measured before their column is known, so the narrowest one sets the width and
    // the lines fit in each.
    const columnWidth = Math.min(...area.columns.map(({ width }) => width));
    const own = await measured(section.blocks, columnWidth, measures, known);
    const inOrder = [...own.values()];
    // Columns are evened out only if the next section goes on below them on the same page, and not
    // if a column break fixes where one ends.
    const isBalanced =
      area.columns.length > 1 &&
      goesOnPageOf(sections[index + 1], section) &&
      !inOrder.some(hasColumnBreak);
    flow.balance(
      isBalanced
        ? inOrder.reduce((sum, block) => sum + blockHeightOf(block), 0)
        : Number.POSITIVE_INFINITY,
    );
    for (const [index] of inOrder.entries()) {
      flow.add(inOrder, index);
      await measures.takeTurns();
    }
    for (const [block, each] of own) blocks.set(block, each);
  }
  flow.finish();
  const pages = opened.map((page, index) => ({ ...page, sheet: flow.sheets[index]! }));
  return { pages, sheetOf: flow.sheetOf, floats: flow.floats, blocks };
}

/** Whether a section begins on the page on which another ends. */
function goesOnPageOf(section: Section | undefined, last: Section | undefined): boolean {
  // Sizes are joined to text, as in "612,792", because two arrays would be compared by identity.
  const sizeOf = (each: Section | undefined) => each?.forms.default.area.size.join();
  const isContinuous = propertyValue(section?.properties, "w:type") === "continuous";
  return last !== undefined && isContinuous && sizeOf(section) === sizeOf(last);
}

/** The number of the page after another. `begun` is the section that begins with it. */
function numberAfter(page: { number: number } | undefined, begun: Section | undefined): number {
  const start = child(begun?.properties, "w:pgNumType")?.attributes["w:start"];
  const stated = Number.parseInt(start ?? "", 10);
  // Without a readable start number, counting goes on: 5 after 4, and 1 if there is no page yet.
  return Number.isNaN(stated) ? (page?.number ?? 0) + 1 : stated;
}

/** What the fields show that depend on pages. */
function numbersIn({ pages, sheetOf }: Filling) {
  const pageOfSheet = new Map(pages.map((page) => [page.sheet, page]));
  const pageOf = (paragraph: OutlineParagraph) => pageOfSheet.get(sheetOf.get(paragraph)!);
  const pageOfBookmark = new Map<string, Page | undefined>();
  // If a bookmark name occurs twice, the later paragraph wins. Lookups use the target in lower
  // case, so the names must be in lower case too.
  for (const paragraph of sheetOf.keys())
    for (const name of paragraph.bookmarks ?? []) pageOfBookmark.set(name, pageOf(paragraph));
  const sizes = new Map<Section, number>();
  for (const { section } of pages) sizes.set(section, (sizes.get(section) ?? 0) + 1);
  const titlesOf = titleFinder(pages, sheetOf);
  // The format of the field comes first, then that of the section of the page shown, then decimal.
  // For a reference this is the section of the target, not of the field.
  const written = (page: Page | undefined, format: string | undefined) => {
    const usual = child(page?.section.properties, "w:pgNumType")?.attributes["w:fmt"];
    return page && formatNumber(page.number, format ?? usual ?? "decimal");
  };
  return {
    pageOf,
    textOf(field: Instruction, page: Page | undefined): string | undefined {
      const { keyword, target = "", parts } = field;
      // Nested fields are worked out first: on page 3, a page field followed by "+1" becomes "3+1"
      // before it is calculated. One part without a text leaves the whole field without one.
      if (parts) {
        const texts = parts.map((part) =>
          typeof part === "string" ? part : this.textOf(part, page),
        );
        return texts.includes(undefined) ? undefined : calculatedText(texts.join(""));
      }
      const format = numberFormatIn(field);
      switch (keyword) {
        case "page":
          return written(page, format);
        case "pageref":
          return written(pageOfBookmark.get(target.toLowerCase()), format);
        case "numpages":
          // Counts the pages themselves, empty ones included, whatever numbers they show.
          return formatNumber(pages.length, format ?? "decimal");
        case "sectionpages":
          return page && formatNumber(sizes.get(page.section)!, format ?? "decimal");
        case "styleref":
          return page && titleText(field, titlesOf(target).get(page));
        default:
          return undefined;
      }
    },
  };
}

/** The first and the last title on a page, or else the one before it. */
interface PageTitles {
  first: OutlineParagraph | undefined;
  last: OutlineParagraph | undefined;
}

/** Returns a function that gives the titles of each page in the style with this id. */
function titleFinder(pages: readonly Page[], sheetOf: Filling["sheetOf"]) {
  // Titles are gathered once per style, as each header that repeats one asks again.
  const known = new Map<string, ReadonlyMap<Page, PageTitles>>();
  return (style: string): ReadonlyMap<Page, PageTitles> => {
    if (!known.has(style)) {
      const titles = [...sheetOf.keys()].filter(
        (paragraph) => paragraph.style === style && textOf(paragraph) !== "",
      );
      const bySheet = Map.groupBy(titles, (paragraph) => sheetOf.get(paragraph));
      // Starting with the first title lets pages before it show that one. With A on page 2 and B
      // and C on page 4, pages 1 to 3 give A, page 4 gives B as first and C as last, and page 5
      // gives C.
      let [before] = titles;
      const byPage = pages.map((page): [Page, PageTitles] => {
        const own = bySheet.get(page.sheet) ?? [before];
        before = own.at(-1);
        return [page, { first: own[0], last: before }];
      });
      known.set(style, new Map(byPage));
    }
    return known.get(style)!;
  };
}

function titleText(field: Instruction, titles: PageTitles | undefined): string | undefined {
  const title = field.switches.has("l") ? titles?.last : titles?.first;
  const text = title && repeatedTitle(field, textOf(title), title.item?.label);
  return text && withLettersOf(field, text);
}

/**
 * Gives the text without notes and pictures, with each run of white space as one space, so a title
 * made only of these counts as empty.
 */
function textOf({ spans }: OutlineParagraph): string {
  return spans
    .map(({ text, note, picture }) => (note || picture ? "" : text))
    .join("")
    .replace(/\s+/g, " ")
    .trim();
}

async function marginMarks(
  { blocks, top, end }: Margin,
  { form, number }: Page,
  measures: Measures,
): Promise<Mark[]> {
  // Callers must not pass a page without a form. `sheetsOf` takes the margins from the form
  // itself, so it never does.
  const { area } = form!;
  const flow = await flowOf(blocks, { ...area, top }, measures, number);
  // Only lines are held to `end`: with an end of 72, a line at 60 with a height of 14 is left out.
  // Other marks stay.
  return [
    ...flow.floats.flatMap((float) => floatMarks(float, area, measures)),
    ...flow.sheets.flatMap(({ marks }) =>
      marks.filter((mark) => mark.kind !== "line" || mark.top + mark.line.height <= end),
    ),
  ];
}

/** Puts blocks between the sides of a page, from its top on without an end. */
async function flowOf(
  blocks: readonly OutlineBlock[],
  page: PageArea,
  measures: Measures,
  number = 1,
): Promise<Flow> {
  // The page itself serves as the only column, so headers and footers run across the full text
  // width even where the text has several columns.
  const area = { ...page, bottom: Number.POSITIVE_INFINITY, columns: [page] };
  const flow = new Flow(measures, false, () => ({ area, number }));
  flow.startPage();
  const own = [...(await measured(blocks, area.width, measures)).values()];
  for (const [index] of own.entries()) flow.add(own, index);
  flow.finish();
  return flow;
}

/** Whether the author has decided where a column ends. */
function hasColumnBreak(block: MeasuredBlock): boolean {
  // Looks only at paragraphs directly in the section, not at those inside other blocks.
  return block.kind === "paragraph" && block.lines.some(({ ends }) => ends === "column");
}

function hasFields(block: OutlineBlock): boolean {
  // Looks into nested blocks and into notes as well, since a block missed here would keep its old
  // lines in the second filling.
  return flattened([block]).some(({ spans }) =>
    spans.some(({ field, note }) => field || note?.blocks.some(hasFields)),
  );
}

function isOn(properties: XmlElement | undefined, name: string): boolean {
  return switchOf(child(properties, name)) ?? false;
}
