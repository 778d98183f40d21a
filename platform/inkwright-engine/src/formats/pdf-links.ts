import { type PDFDocument, type PDFPage, PDFString } from "@cantoo/pdf-lib";
import { leadsOutside } from "./outline.ts";
import type { Piece } from "./pdf-line-layout.ts";
import type { Box, Sheet } from "./pdf-sheets.ts";

// All lengths are in points.

/** How far a link reaches above and below the baseline of its text, in ems. */
const REACH = { above: 0.9, below: 0.25 };

interface Link extends Box {
  page: PDFPage;
  target: string;
}

/** The links of a PDF. They can lead to pages that are drawn later. */
export class PdfLinks {
  readonly #pdf: PDFDocument;
  readonly #links: Link[] = [];
  /** The pages on which bookmarks begin, and how high there. */
  readonly #places = new Map<string, { page: PDFPage; y: number }>();

  constructor(pdf: PDFDocument) {
    this.#pdf = pdf;
  }

  /** Finds the links and bookmarks on a page that is drawn. */
  note(page: PDFPage, { marks, area }: Sheet): void {
    const height = area.size[1];
    for (const mark of marks) {
      if (mark.kind !== "line") continue;
      const { line, left, top } = mark;
      for (const name of line.bookmarks ?? [])
        if (!this.#places.has(name)) this.#places.set(name, { page, y: height - top });
      const baseline = height - top - line.ascent;
      for (const piece of line.pieces) if (piece.link) this.#add(page, piece, left, baseline);
    }
  }

  /** Pieces of one link that stand side by side are one area. */
  #add(page: PDFPage, { link, x, width, size, picture }: Piece, left: number, baseline: number) {
    const box = {
      left: left + x,
      right: left + x + width,
      top: baseline + (picture?.room.height ?? REACH.above * size),
      bottom: baseline - (picture ? 0 : REACH.below * size),
    };
    const last = this.#links.at(-1);
    const goesOn =
      last?.page === page &&
      last.target === link &&
      Math.abs(last.right - box.left) < 1 &&
      last.bottom < box.top &&
      box.bottom < last.top;
    if (!goesOn) {
      this.#links.push({ page, target: link!, ...box });
      return;
    }
    last.right = box.right;
    last.top = Math.max(last.top, box.top);
    last.bottom = Math.min(last.bottom, box.bottom);
  }

  /** Adds the links to their pages, but for those that lead nowhere. */
  write(): void {
    const { context } = this.#pdf;
    for (const { page, target, left, right, top, bottom } of this.#links) {
      const leading = this.#leadingTo(target);
      if (!leading) continue;
      const link = {
        Type: "Annot",
        Subtype: "Link",
        Rect: [left, bottom, right, top],
        Border: [0, 0, 0],
        ...leading,
      };
      page.node.addAnnot(context.register(context.obj(link)));
    }
  }

  #leadingTo(target: string) {
    if (leadsOutside(target)) {
      const address = target.replace(/[()]/g, "\\$&");
      return { A: { Type: "Action", S: "URI", URI: PDFString.of(address) } };
    }
    const place = this.#places.get(target.slice(1));
    return place && { Dest: [place.page.ref, "XYZ", null, place.y, null] };
  }
}
