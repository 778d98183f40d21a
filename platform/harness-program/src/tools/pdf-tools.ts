/*
 * Gives the agent its tools for inspecting, annotating and filling in PDFs. Reading goes through
 * `pdfs.read`; the tools that change something share `change`, which finds the file, hands the
 * work a `call` function for the document's operations and adds a sentence about the saved
 * version. The tools count pages from 1 and the operations from 0, so page numbers are converted
 * on the way in and again when results are listed. Work that throws ends the call with advice that
 * the agent can act on.
 */
import { classifyDocument } from "@kyr/agent-protocol/documents.ts";
import type { Stoppable } from "@kyr/node-kit/until-aborted.ts";
import type { FieldRecord } from "@kyr/pagewell-viewer/edits/fields.ts";
import type { NewAnnotation } from "@kyr/pagewell-viewer/edits/requests.ts";
import type { ScriptOperations } from "@kyr/pagewell-viewer/edits/script-operations.ts";
import type { PdfAccess, PdfWork } from "../app/pdf-access.ts";
import type { FoundFile } from "../documents/folder-walk.ts";
import type { JobFiles } from "../documents/job-files.ts";
import type { PdfCall } from "../documents/pdf-editor-thread.ts";
import { arr, bool, int, num, obj, opt, type Static, str, union } from "./parameters.ts";
import { defineTool, fittingLines, type Tool } from "./tool.ts";

type Call = PdfCall<ScriptOperations>;

const path = str({ minLength: 1 });
const page = int({ minimum: 1, description: "Counted from 1." });
const color = opt(str({ description: "#rrggbb" }));

const Highlight = obj({
  page,
  quote: str({ minLength: 1, description: "The words to mark, as they stand on the page." }),
  occurrence: opt(int({ minimum: 1, description: "Which one, if the page has several." })),
  comment: opt(str()),
  color,
});

const FreeText = obj({
  page,
  text: str({ minLength: 1 }),
  left: num({ description: "In points from the left edge of the page." }),
  top: num({ description: "In points from the top edge of the page." }),
  width: opt(num({ description: "Where lines wrap; by default at the edge of the page." })),
  fontSize: opt(num()),
  color,
});

const Change = obj({
  id: str(),
  comment: opt(str({ description: "Empty to remove the comment." })),
  text: opt(str()),
  color,
});

/** Annotating PDFs and filling in their forms, open or not. `author` signs new annotations. */
export function pdfTools(files: JobFiles, pdfs: PdfAccess, author: string | undefined): Tool[] {
  /** The work returns a sentence on what it did. */
  async function change(name: string, stoppable: Stoppable, work: PdfWork<string>) {
    // A name that isn't a PDF's throws here, before any work on the document starts.
    const file = requirePdf(await files.toWrite(name));
    const { result, version } = await pdfs.change(file, stoppable, work);
    // The version is named only when there is one: "lease.pdf is saved." or "lease.pdf is saved as
    // version 3."
    return `${result} ${file.name} is saved${version ? ` as version ${version}` : ""}.`;
  }

  const inspect = defineTool({
    name: "inspect_pdf",
    description:
      "Lists the annotations and form fields of a PDF, or of one page. With find, lists where that text stands instead. Places are in points from the top left of the page.",
    parameters: obj({ path, page: opt(page), find: opt(str({ minLength: 1 })) }),
    async run({ path, page, find }, { signal }) {
      // Page 1 becomes index 0, which is falsy, so a missing page has to be told apart by
      // `undefined`.
      const pageIndex = page === undefined ? undefined : page - 1;
      return pdfs.read(requirePdf(await files.toRead(path)), signal, async (call) => {
        // A search replaces the lists; annotations and fields aren't fetched then.
        if (find) return listing("Matches", await call("findText", find, pageIndex));
        const annotations = await call("listAnnotations", pageIndex);
        const fields = await call("listFields");
        // `listFields` takes no page, so the fields are narrowed here. Testing `!page` is enough,
        // as the schema allows no page 0.
        const fieldsHere = fields.filter((field) => !page || field.pageIndex === pageIndex);
        const lists = [listing("Annotations", annotations), listing("Form fields", fieldsHere)];
        // The reminder covers just the fields listed above it: asked for page 2, it is silent
        // about a calculated field on page 1.
        return [...lists, ...uncalculated(fieldsHere)].join("\n");
      });
    },
  });

  const annotate = defineTool({
    name: "annotate_pdf",
    description:
      "Adds highlights, each with an optional comment, and free texts to a PDF, and saves it as one new version. It cannot change the words of a page. Comments and texts are plain, without Markdown.",
    changes: true,
    parameters: obj({ path, highlights: opt(arr(Highlight)), texts: opt(arr(FreeText)) }),
    run: ({ path, highlights = [], texts = [] }, stoppable) =>
      change(path, stoppable, async (call) => {
        // Everything is placed before anything is added. If the third quote can't be found,
        // `placeHighlight` throws and the first two aren't added either. Highlights go in before
        // texts, which is also the order in which the ids are reported.
        const list: NewAnnotation[] = [];
        for (const highlight of highlights) list.push(await placeHighlight(call, highlight));
        list.push(...texts.map(placeText));
        // Both lists are optional and may be empty, so the schema can't catch a call that asks for
        // nothing.
        if (list.length === 0) throw new Error("Give highlights, texts or both.");
        // A single call adds the whole list, and each annotation gets the same author, or
        // `undefined` when none was given.
        const ids = await call(
          "addAnnotations",
          list.map((annotation) => ({ ...annotation, author })),
        );
        return `Added with the ids ${ids.join(", ")}.`;
      }),
  });

  const revise = defineTool({
    name: "revise_pdf_annotations",
    description:
      "Either changes or removes annotations of a PDF, by their ids from inspect_pdf, and saves it as one new version.",
    changes: true,
    parameters: obj({ path, changes: opt(arr(Change)), remove: opt(arr(str())) }),
    run: ({ path, changes = [], remove = [] }, stoppable) =>
      change(path, stoppable, async (call) => {
        // The two sides are equal when both lists have items or both are empty, and either case is
        // refused. Past this check exactly one list has items, so the length of `remove` decides
        // the rest.
        if (changes.length > 0 === remove.length > 0) {
          throw new Error("Give either changes or remove, one of them in each call.");
        }
        if (remove.length > 0) await call("removeAnnotations", remove);
        else await call("changeAnnotations", changes);
        return remove.length > 0 ? "Removed." : "Changed.";
      }),
  });

  const fill = defineTool({
    name: "fill_pdf_form",
    description:
      "Sets form fields of a PDF, by their names from inspect_pdf, and saves it as one new version. A checkbox takes true or false, a radio group or choice one of its options.",
    changes: true,
    parameters: obj({
      path,
      fields: arr(obj({ name: str(), value: union([str(), bool(), arr(str())]) }), { minItems: 1 }),
    }),
    run: ({ path, fields }, stoppable) =>
      change(path, stoppable, async (call) => {
        // A name given twice keeps its last value: `city` as "Graz" and then "Linz" sets "Linz".
        await call("setFields", Object.fromEntries(fields.map(({ name, value }) => [name, value])));
        // Fields set by this call are dropped from the reminder, since the agent has just given
        // their values. With `total` calculated, filling `surname` still names `total`, while
        // filling `total` doesn't.
        const others = (await call("listFields")).filter(
          (field) => !fields.some(({ name }) => name === field.name),
        );
        return ["Filled in.", ...uncalculated(others)].join(" ");
      }),
  });

  return [inspect, annotate, revise, fill];
}

/**
 * Goes by the file's name; the content isn't looked at here.
 */
function requirePdf(file: FoundFile): FoundFile {
  if (classifyDocument(file.name) === "pdf") return file;
  throw new Error(`${file.name} is no PDF.`);
}

/** A sentence about the fields that the form would work out, if there are any. */
function uncalculated(fields: readonly FieldRecord[]): string[] {
  // An empty array lets callers spread the result without adding a blank line or a trailing space.
  const names = fields.filter(({ calculated }) => calculated).map(({ name }) => `"${name}"`);
  if (names.length === 0) return [];
  return [
    `No script of the form runs here, so its own sums keep their old values. Work them out and fill them in: ${names.join(", ")}.`,
  ];
}

/** One line of JSON for each item, with its page counted from 1 as everywhere in the tools. */
function listing(heading: string, items: readonly { pageIndex: number }[]): string {
  // The page is taken out and put first, so `{ pageIndex: 1, comment: "x" }` becomes
  // `{"page":2,"comment":"x"}`. The heading gives the full number of items even when fewer lines
  // fit: with 300 items and 120 lines, the last line says "180 more".
  const lines = fittingLines(
    items.map(({ pageIndex, ...item }) => JSON.stringify({ page: pageIndex + 1, ...item })),
    18_000,
  );
  const left = items.length - lines.length;
  const rest = left > 0 ? [`${left} more; ask for one page at a time.`] : [];
  return [`${heading}: ${items.length}`, ...lines, ...rest].join("\n");
}

async function placeHighlight(
  call: Call,
  { page, quote, occurrence, comment, color }: Static<typeof Highlight>,
): Promise<NewAnnotation> {
  const matches = await call("findText", quote, page - 1);
  // A single match needs no `occurrence`. With three matches, occurrence 2 takes index 1, while a
  // missing occurrence or a 5 gives `undefined` and so the error below. Guessing the first of
  // several could mark the wrong words.
  const match = occurrence || matches.length === 1 ? matches[(occurrence ?? 1) - 1] : undefined;
  if (match) return { type: "highlight", ...match, comment, color };
  const advice =
    matches.length === 0
      ? "Copy the words exactly, or quote fewer of them."
      : "Quote more words, or name one of these occurrences.";
  throw new Error(
    `"${quote}" stands on page ${page} ${matches.length} times, so nothing was changed. ${advice}`,
  );
}

/**
 * Width, size and color stay `undefined` when they aren't given, and nothing is filled in for them
 * here.
 */
function placeText({ page, left, top, width, ...rest }: Static<typeof FreeText>): NewAnnotation {
  const { text, fontSize, color } = rest;
  return {
    type: "freeText",
    pageIndex: page - 1,
    rect: { left, top, width },
    text,
    fontSize,
    color,
  };
}
