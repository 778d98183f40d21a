import {
  PDFArray,
  PDFDict,
  PDFDocument,
  PDFHexString,
  PDFName,
  type PDFObject,
  PDFString,
} from "@cantoo/pdf-lib";

const FIELDS = PDFName.of("Fields");
const KIDS = PDFName.of("Kids");
const NAME = PDFName.of("T");

/**
 * Gives the fields of each source names of their own: "name", "name (2)". Fields of one name are one field
 * to every reader, and would all change together. `sources` has the source of each page.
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
  let isChanged = false;
  for (const field of elementsOf(pdf.catalog.getAcroForm()?.dict.lookup(FIELDS))) {
    const source = [...partsOf(field)].flatMap((part) => sourceByPart.get(part) ?? [])[0];
    const name = field.lookup(NAME);
    if (source === undefined || !(name instanceof PDFString || name instanceof PDFHexString)) {
      continue;
    }
    const text = name.decodeText();
    const own = names.nameFor(text, source);
    if (own === text) continue;
    field.set(NAME, PDFHexString.fromText(own));
    isChanged = true;
  }
  return isChanged ? pdf.save({ updateFieldAppearances: false }) : bytes;
}

class OwnNames {
  readonly #taken = new Set<string>();
  readonly #bySource = new Map<string, string>();
  readonly #copies = new Map<string, number>();

  nameFor(name: string, source: number): string {
    const key = `${source} ${name}`;
    let own = this.#bySource.get(key) ?? name;
    if (this.#bySource.has(key)) return own;
    while (this.#taken.has(own)) {
      const copy = (this.#copies.get(name) ?? 1) + 1;
      this.#copies.set(name, copy);
      own = `${name} (${copy})`;
    }
    this.#taken.add(own);
    this.#bySource.set(key, own);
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
