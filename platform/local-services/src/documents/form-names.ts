import {
  decodePDFRawStream,
  PDFArray,
  PDFDict,
  PDFDocument,
  PDFHexString,
  PDFName,
  type PDFObject,
  PDFRawStream,
  PDFString,
} from "@cantoo/pdf-lib";

const FIELDS = PDFName.of("Fields");
const KIDS = PDFName.of("Kids");
const NAME = PDFName.of("T");
const EVENTS = PDFName.of("AA");
const CALCULATION = PDFName.of("C");
const SCRIPT = PDFName.of("JS");

/**
 * Gives the fields of each source names of their own: "name", "name (2)". Fields of one name are one field
 * to every reader, and would all change together. The sums of a copy are those of its own fields, too.
 * `sources` has the source of each page.
 */
export async function withOwnFieldNames(
  bytes: Uint8Array,
  sources: readonly number[],
): Promise<Uint8Array> {
  const pdf = await PDFDocument.load(bytes, { updateMetadata: false });
  const sourceByPart = new Map<PDFDict, number>();
  for (const [index, { node }] of pdf.getPages().entries()) {
    for (const widget of elementsOf(node.Annots())) sourceByPart.set(widget, sources[index]!);
  }
  const names = new OwnNames();
  const calculations = new Map<PDFDict, number>();
  let isChanged = false;
  for (const field of elementsOf(pdf.catalog.getAcroForm()?.dict.lookup(FIELDS))) {
    const parts = [...partsOf(field)];
    const source = parts.flatMap((part) => sourceByPart.get(part) ?? [])[0];
    const name = textOf(field.lookup(NAME));
    if (source === undefined || name === undefined) continue;
    for (const part of parts) {
      const calculation = dictAt(dictAt(part, EVENTS), CALCULATION);
      if (calculation) calculations.set(calculation, source);
    }
    const own = names.nameFor(name, source);
    if (own === name) continue;
    field.set(NAME, PDFHexString.fromText(own));
    isChanged = true;
  }
  if (!isChanged) return bytes;
  for (const [calculation, source] of calculations) {
    // The names of the fields that are added up lie between quotation marks.
    const script = textOf(calculation.lookup(SCRIPT));
    const own = script?.replace(/(?<=["'])[^"'.]+/g, (name) => names.find(name, source) ?? name);
    if (own !== undefined && own !== script) calculation.set(SCRIPT, PDFHexString.fromText(own));
  }
  return pdf.save({ updateFieldAppearances: false });
}

class OwnNames {
  readonly #taken = new Set<string>();
  readonly #bySource = new Map<string, string>();
  readonly #copies = new Map<string, number>();

  /** The name that a source's field was given. */
  find(name: string, source: number): string | undefined {
    return this.#bySource.get(`${source} ${name}`);
  }

  nameFor(name: string, source: number): string {
    const known = this.find(name, source);
    if (known !== undefined) return known;
    let own = name;
    while (this.#taken.has(own)) {
      const copy = (this.#copies.get(name) ?? 1) + 1;
      this.#copies.set(name, copy);
      own = `${name} (${copy})`;
    }
    this.#taken.add(own);
    this.#bySource.set(`${source} ${name}`, own);
    return own;
  }
}

/** The field and everything below it, its widgets included. */
function partsOf(field: PDFDict): Set<PDFDict> {
  const parts = new Set([field]);
  for (const part of parts) for (const kid of elementsOf(part.lookup(KIDS))) parts.add(kid);
  return parts;
}

function elementsOf(list: PDFObject | undefined): PDFDict[] {
  if (!(list instanceof PDFArray)) return [];
  return Array.from({ length: list.size() }, (_, index) => list.lookup(index)).filter(
    (each) => each instanceof PDFDict,
  );
}

function dictAt(dict: PDFDict | undefined, key: PDFName): PDFDict | undefined {
  const value = dict?.lookup(key);
  return value instanceof PDFDict ? value : undefined;
}

/** The text of a string, or of a stream, in which long scripts are kept. */
function textOf(value: PDFObject | undefined): string | undefined {
  if (value instanceof PDFString || value instanceof PDFHexString) return value.decodeText();
  if (!(value instanceof PDFRawStream)) return undefined;
  const bytes = decodePDFRawStream(value).decode();
  return PDFHexString.of(Buffer.from(bytes).toString("hex")).decodeText();
}
