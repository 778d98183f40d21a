import { Fragment } from "prosemirror-model";
import { type InkwrightDocument, storeOf } from "../document/document.ts";
import { blocksOf } from "../model/blocks.ts";
import { bodyOf } from "../model/parts.ts";
import { pageSetupOf, sectionAt } from "../model/sections.ts";
import { create, isolatedRoot } from "./chrome/dom.ts";
import { createAuthorColors } from "./projection/author-colors.ts";
import { createProjector } from "./projection/project.ts";
import { drawStatic } from "./projection/schema.ts";
import sheetStyles from "./projection/sheets.css?raw";
import { alignTabs, TWIPS_PER_PIXEL } from "./projection/tabs.ts";

/** A page that has been drawn. Its size is in pixels. */
export interface DrawnPage {
  readonly width: number;
  readonly height: number;
  remove(): void;
}

/** More than any page holds. */
const BLOCKS_ON_A_PAGE = 120;

/** The sheet ends at the page's foot, and nothing follows a page break. */
const PAGE_STYLES = `
:host { all: initial; display: block; overflow: hidden; pointer-events: none; user-select: none; }
.sheets .sheet { height: var(--page-height); grid-template-rows: auto minmax(0, 1fr) auto; }
.text { overflow-y: clip; }
.sheets .text > * { content-visibility: visible; }
.page-break { height: var(--page-height); }
.text > p .page-break::before, .sheets aside, .text > .starts-page:not(:first-child), .text > .starts-page:not(:first-child) ~ * { display: none; }
`;

/** Draws the first page of a document, read-only, scaled to a width in pixels. */
export function drawFirstPage(
  parent: HTMLElement,
  document: InkwrightDocument,
  width: number | undefined,
): DrawnPage {
  const { state } = storeOf(document);
  const sheets = createProjector(createAuthorColors())(state, BLOCKS_ON_A_PAGE).children;
  const page = pageSetupOf(sectionAt(state, blocksOf(bodyOf(state))[0]));
  const zoom = width ? (width * TWIPS_PER_PIXEL) / page.width : 1;
  const size = {
    width: (page.width * zoom) / TWIPS_PER_PIXEL,
    height: (page.height * zoom) / TWIPS_PER_PIXEL,
  };
  // Continuous sections share the page.
  const end = sheets.findIndex(
    ({ attrs }, index) => index > 0 && !attrs.dom.class.includes("continues"),
  );
  const content = sheets
    .slice(0, end < 0 ? undefined : end)
    .reduce((all, sheet) => all.append(sheet.content), Fragment.empty);
  const drawn = drawStatic(
    Fragment.from(sheets[0]!.copy(content)),
    create("div", { class: "sheets", style: `zoom:${zoom}` }),
  );
  const root = isolatedRoot(
    parent,
    `${sheetStyles}${PAGE_STYLES}:host { width: ${size.width}px; height: ${size.height}px; }`,
  );
  root.append(drawn);
  for (const paragraph of drawn.querySelectorAll<HTMLElement>("[data-tabs]")) alignTabs(paragraph);
  return { ...size, remove: () => root.host.remove() };
}
