import { readFile, realpath } from "node:fs/promises";
import { basename } from "node:path";
import { canonicalBundleDir } from "@kyr/agent-protocol/bundle-paths.ts";
import { extensionOf, isZipPackage } from "@kyr/agent-protocol/documents.ts";
import { DocBundle } from "@kyr/docbundle/doc-bundle.ts";
import { ValidationError } from "@kyr/docbundle/errors.ts";
import { detectedFormat, type RenditionProvider } from "@kyr/docbundle/renditions.ts";
import { isDiskFull } from "@kyr/node-kit/files.ts";
import { readingLimitMs } from "@kyr/node-kit/limited-threads.ts";
import { type BundleService, createBundleService } from "@kyr/runtime-contract/bundle-service.ts";
import { blockTarget, shortIds } from "./citation-target.ts";
import type { DocumentReaders } from "./document-reader.ts";
import { withEarlierBlocks } from "./earlier-blocks.ts";
import type { Passage } from "./read-document.ts";
import { rowText } from "./table-rows.ts";
import { onOneLine, type WordIndex, type WordText } from "./word-index.ts";

/** A paragraph or cell of a Word document, on one line. */
export interface WordBlock extends Passage {
  id: string;
  /** How much of the id names it at least. Shorter beginnings name a cell that had the id before. */
  citedFrom: number;
  /** What a search looks through: the text with its clause numbers and tracked changes, then its comments. */
  text: string;
  /** What a reader is shown, and the list, table row or note that it stands in. */
  markdown: string;
  within: string;
}

/** The paragraphs and cells among a Word document's passages. */
export function wordBlocksOf(passages: readonly Passage[]): WordBlock[] {
  return passages.flatMap((passage) => passage.cells ?? [passage]) as WordBlock[];
}

/** The most characters that are shown of headers and footers. */
const MAX_MARGIN_TEXT = 2000;

/**
 * Reads the documents of the authoring engine. A DOCX file's index is stored in its bundle, where the
 * app looks up what an answer cites; the other formats have no bundle and are indexed each time.
 */
export class WordReader {
  /** Makes the index of a DOCX file. */
  readonly provider: RenditionProvider;
  readonly #readers: DocumentReaders;
  readonly #bundles: BundleService;
  readonly #docbundlesRoot: string;

  constructor(
    readers: DocumentReaders,
    version: string,
    places: { workdir: string; docbundlesRoot: string },
  ) {
    this.provider = {
      id: "local",
      version,
      supports: (from, to) => from === "docx" && to === "irlite",
      convert: async (bytes) => {
        const midnight = new Date().setHours(24, 0, 0, 0);
        const index = await this.#index(bytes, "document.docx");
        const { showsDate } = indexIn(index);
        const converter = "local:word-blocks";
        return { bytes: index, converter, ...(showsDate && { expires: midnight }) };
      },
      carryOver: withEarlierBlocks,
    };
    this.#readers = readers;
    this.#docbundlesRoot = places.docbundlesRoot;
    this.#bundles = createBundleService({ ...places, providers: [this.provider] });
  }

  /** Throws an error whose message completes the sentence that says why the file can't be read. */
  async read(path: string): Promise<{ passages: Passage[]; remark?: string }> {
    const stored = await this.#readStored(path).catch((error) => {
      // On a full disk the index is made each time and not stored.
      if (!isDiskFull(error)) throw error;
    });
    const index = stored ? stored.bytes : await this.#index(await readFile(path), basename(path));
    const { elements, marginTexts } = indexIn(index);
    const remark = marginTexts.length > 0 && { remark: remarkOnMargins(marginTexts) };
    return { passages: passagesOf(elements), ...remark };
  }

  async #readStored(path: string) {
    const read = () => this.#bundles.readAs(path, ["irlite"], { mayRender: true });
    return (await read()) ?? ((await this.#bundleByName(path)) ? read() : null);
  }

  /**
   * Bundles a DOCX file that the store failed to detect: it looks for a "word/" entry near the
   * start, which a thumbnail or custom XML can displace. Returns false when the file is not a DOCX
   * package.
   */
  async #bundleByName(path: string): Promise<boolean> {
    const real = await realpath(path);
    const bytes = extensionOf(real) === "docx" && (await readFile(real));
    if (!bytes || !isZipPackage(bytes) || detectedFormat(bytes)) return false;
    const dir = canonicalBundleDir(this.#docbundlesRoot, real);
    const format = "docx";
    await DocBundle.create(dir, bytes, { format }).catch(async (error: unknown) => {
      // The bundle exists already: another job made it, or the file was none of Word's before.
      if (!(error instanceof ValidationError)) throw error;
      const bundle = await DocBundle.open(dir);
      await bundle.reconcile(bundle.getAuthoritativeState().id, { bytes, format });
    });
    return true;
  }

  /** A refusal is not stored with the document, as a later engine may be able to read it. */
  #index(bytes: Uint8Array, fileName: string): Promise<Uint8Array> {
    const limitMs = readingLimitMs(bytes);
    return this.#readers.run({ kind: "word", bytes, fileName }, { limitMs });
  }
}

function indexIn(bytes: Uint8Array): WordIndex {
  return JSON.parse(new TextDecoder().decode(bytes));
}

function remarkOnMargins(texts: readonly string[]): string {
  const lines = texts.map(onOneLine).join("\n");
  const shown = lines.length > MAX_MARGIN_TEXT ? `${lines.slice(0, MAX_MARGIN_TEXT)}…` : lines;
  return `(headers and footers, which can't be cited; replace-text changes them)\n${shown}`;
}

/** The paragraphs, and the rows of tables with their cells. */
function passagesOf(elements: WordIndex["elements"]): Passage[] {
  const texts = elements.flatMap((element) => ("cells" in element ? element.cells : element));
  const tables = elements.filter((element) => "cells" in element);
  const ids = shortIds([...texts, ...tables].map(({ id }) => id));
  const rows: { columns: string | undefined; cells: WordBlock[]; spans: number[] }[] = [];
  for (const [index, text] of texts.entries()) {
    const isNextCell = text.row !== undefined && texts[index - 1]?.within === text.within;
    const length = Math.max(ids[index]!.length, text.citedFrom ?? 0);
    const block = blockOf(text, text.id.slice(0, length));
    if (!isNextCell) rows.push({ columns: text.columns, cells: [], spans: [] });
    rows.at(-1)!.cells.push(block);
    rows.at(-1)!.spans.push(text.span ?? 1);
  }
  return rows.map(({ columns, cells, spans }) => {
    const [first] = cells as [WordBlock];
    return cells.length > 1
      ? {
          ...first,
          columns,
          cells,
          text: rowText(
            cells.map(({ text }) => text),
            spans,
          ),
        }
      : first;
  });
}

function blockOf(
  { id, citedFrom = 0, text, shown, numberedText, comments, markdown, within, opening }: WordText,
  shortId: string,
): WordBlock {
  return {
    id,
    citedFrom,
    text: [numberedText ?? shown ?? text, ...comments].join(" ").replace(/\s+/g, " "),
    opening,
    isHeading: /^#+ /.test(markdown),
    pageIndex: 0,
    target: (name) => blockTarget(name, 0, shortId),
    markdown: onOneLine(markdown),
    within,
  };
}
