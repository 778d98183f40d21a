import { Fragment } from "prosemirror-model";
import { type InkwrightDocument, storeOf } from "../document/document.ts";
import { blocksOf } from "../model/blocks.ts";
import { bodyOf } from "../model/parts.ts";
import { pageSetupOf, sectionAt } from "../model/sections.ts";
import { create, isolatedRoot } from "./chrome/dom.ts";
import { createProjector } from "./projection/project.ts";
import { drawStatic } from "./projection/schema.ts";
import sheetStyles from "./projection/sheets.css?raw";
import { alignTabs, TWIPS_PER_PIXEL } from "./projection/tabs.ts";

/** An upper bound on the number of blocks that fit on one page. */
const BLOCKS_ON_A_PAGE = 120;

/** Small text is easier to read when it is drawn larger and scaled down by the caller. */
const OVERSAMPLING = 2;

/**
 * Extra styles that clip the sheet at the bottom of the page and hide everything after a page
 * break.
 */
const STYLES = `${sheetStyles}
.sheets .sheet { height: var(--page-height); grid-template-rows: auto minmax(0, 1fr) auto; }
.text { overflow-y: clip; }
.sheets .text > * { content-visibility: visible; }
.page-break { height: var(--page-height); }
.text > p .page-break::before, .sheets aside, .text > .starts-page:not(:first-child), .text > .starts-page:not(:first-child) ~ * { display: none; }
`;

/** Draws a document's first page for a thumbnail whose longer side has this many pixels. */
export async function pictureOfFirstPage(
  document: InkwrightDocument,
  longerSide: number,
): Promise<HTMLCanvasElement> {
  const { state } = storeOf(document);
  const page = pageSetupOf(sectionAt(state, blocksOf(bodyOf(state))[0]));
  const [width, height] = [page.width / TWIPS_PER_PIXEL, page.height / TWIPS_PER_PIXEL];
  // Markup reaches a canvas only inside an SVG picture, which can load and run nothing.
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><foreignObject width="100%" height="100%">${await markupOfFirstSheet(document)}</foreignObject></svg>`;
  const picture = new Image();
  await new Promise((resolve, reject) => {
    picture.onload = resolve;
    picture.onerror = () => reject(new Error("The first page can't be drawn."));
    picture.src = `data:image/svg+xml,${encodeURIComponent(svg.toWellFormed())}`;
  });
  const scale = (OVERSAMPLING * longerSide) / Math.max(width, height);
  const canvas = create("canvas");
  canvas.width = Math.max(1, Math.round(width * scale));
  canvas.height = Math.max(1, Math.round(height * scale));
  canvas.getContext("2d")!.drawImage(picture, 0, 0, canvas.width, canvas.height);
  return canvas;
}

/** The first sheet with its styles, as XHTML. */
async function markupOfFirstSheet(document: InkwrightDocument): Promise<string> {
  const project = createProjector();
  const sheets = project(storeOf(document).state, BLOCKS_ON_A_PAGE).children;
  // Continuous sections share the page.
  const end = sheets.findIndex(
    ({ attrs }, index) => index > 0 && !attrs.dom.class.includes("continues"),
  );
  const content = sheets
    .slice(0, end < 0 ? undefined : end)
    .reduce((all, sheet) => all.append(sheet.content), Fragment.empty);
  const drawn = drawStatic(
    Fragment.from(sheets[0]!.copy(content)),
    create("div", { class: "sheets" }),
  );
  // Tabs can only be measured on the page.
  const root = isolatedRoot(window.document.body, STYLES);
  try {
    root.append(drawn);
    for (const paragraph of drawn.querySelectorAll<HTMLElement>("[data-tabs]"))
      alignTabs(paragraph);
    const { bottom } = drawn.firstElementChild!.getBoundingClientRect();
    for (const picture of drawn.querySelectorAll("img")) {
      const isOnPage = picture.checkVisibility() && picture.getBoundingClientRect().top < bottom;
      if (isOnPage) await embed(picture);
      else picture.removeAttribute("src");
    }
  } finally {
    root.host.remove();
  }
  return new XMLSerializer().serializeToString(
    create("div", {}, create("style", {}, STYLES), drawn),
  );
}

/** Puts a picture's bytes into its address, because an SVG picture can't load anything. */
async function embed(picture: HTMLImageElement): Promise<void> {
  const file = await (await fetch(picture.src)).blob();
  picture.src = `data:${file.type};base64,${(await file.bytes()).toBase64()}`;
}
