import {
  decodePDFRawStream,
  PDFArray,
  type PDFContext,
  PDFDict,
  PDFDocument,
  PDFName,
  type PDFObject,
  PDFRawStream,
  PDFRef,
} from "@cantoo/pdf-lib";

/** A picture or a form, as the resources of a page list it. */
interface Drawing {
  list: PDFDict;
  name: PDFName;
}

const DRAWINGS = PDFName.of("XObject");
const NAME = /\/[\w#.+-]+/g;

/** A drawing with other characters in its name stays, since content can spell it in several ways. */
const PLAIN_NAME = /^\/[\w.+-]+$/;

/**
 * The PDF without the pictures and forms that no content names. Pages often share one list of them,
 * through which the drawings of a page that was left out, and their text, would stay in the file.
 */
export async function withoutUnusedDrawings(bytes: Uint8Array): Promise<Uint8Array> {
  const pdf = await PDFDocument.load(bytes, { updateMetadata: false });
  const { context } = pdf;
  const walk = new Walk(context);
  walk.follow([context.trailerInfo.Root, context.trailerInfo.Info]);
  for (let used = walk.takeUsed(); used.length > 0; used = walk.takeUsed()) {
    walk.follow(used.map(({ list, name }) => list.get(name)));
  }
  if (walk.unused.size === 0) return bytes;

  for (const { list, name } of walk.unused) list.delete(name);
  for (const [ref] of context.enumerateIndirectObjects()) {
    if (!walk.reached.has(ref)) context.delete(ref);
  }
  return pdf.save({ updateFieldAppearances: false });
}

/** Walks the objects of a file, and enters a drawing only once some content has named it. */
class Walk {
  readonly reached = new Set<PDFObject>();
  readonly unused = new Set<Drawing>();
  readonly #context: PDFContext;
  readonly #names = new Set<string>();
  /** Content that can't be read may name any drawing. */
  #hasUnreadableContent = false;

  constructor(context: PDFContext) {
    this.#context = context;
  }

  follow(queue: (PDFObject | undefined)[]): void {
    for (const object of queue) {
      if (!object || this.reached.has(object)) continue;
      this.reached.add(object);
      for (const child of this.#enter(object)) queue.push(child);
    }
  }

  /** The drawings that have been named since the last call. */
  takeUsed(): Drawing[] {
    const used = [...this.unused].filter(({ name }) => {
      const text = name.asString();
      return this.#hasUnreadableContent || this.#names.has(text) || !PLAIN_NAME.test(text);
    });
    for (const drawing of used) this.unused.delete(drawing);
    return used;
  }

  /** Notes an object's names and drawings, and returns the other objects that it leads to. */
  #enter(object: PDFObject): (PDFObject | undefined)[] {
    if (object instanceof PDFRef) return [this.#context.lookup(object)];
    if (object instanceof PDFArray) return object.asArray();
    if (object instanceof PDFRawStream) {
      this.#noteNames(object);
      return [object.dict];
    }
    if (!(object instanceof PDFDict)) return [];
    const list = object.lookup(DRAWINGS);
    if (list instanceof PDFDict && !this.reached.has(list)) {
      this.reached.add(list);
      for (const name of list.keys()) this.unused.add({ list, name });
    }
    return object.values();
  }

  #noteNames(stream: PDFRawStream): void {
    if (stream.dict.lookup(PDFName.of("Subtype")) === PDFName.of("Image")) return;
    const content = contentOf(stream);
    if (content === undefined) this.#hasUnreadableContent = true;
    for (const [name] of content?.matchAll(NAME) ?? []) {
      this.#names.add(
        name.replace(/#([\da-f]{2})/gi, (_, hex) => Buffer.from(hex, "hex").toString()),
      );
    }
  }
}

/** Undefined for a filter that pdf-lib can't undo, or whose parameters it would ignore. */
function contentOf(stream: PDFRawStream): string | undefined {
  if (stream.dict.has(PDFName.of("DecodeParms"))) return undefined;
  try {
    return Buffer.from(decodePDFRawStream(stream).decode()).toString("latin1");
  } catch {
    return undefined;
  }
}
