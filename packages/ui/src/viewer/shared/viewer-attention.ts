import {
  type AttentionText,
  budgetAttentionText,
  type ViewerAttention,
} from "@kyr/desktop-protocol/viewer-attention.ts";
import type { PagewellInstance } from "./pagewell-sdk.ts";

/** What the person is doing, by the PDF viewer's interaction mode. */
const PDF_TOOLS: ReadonlyMap<string, string> = new Map([
  ["TEXT_HIGHLIGHTER", "highlighting text"],
  ["REDACT_TEXT_HIGHLIGHTER", "marking text for redaction"],
  ["REDACT_SHAPE_RECTANGLE", "marking an area for redaction"],
  ["SIGNATURE", "placing a signature"],
  ["INK_SIGNATURE", "placing a signature"],
  ["INK", "drawing"],
  ["NOTE", "adding a note"],
  ["COMMENT_MARKER", "adding a comment"],
  ["TEXT", "adding a text annotation"],
  ["CALLOUT", "adding a callout"],
  ["CONTENT_EDITOR", "editing the page content"],
  ["DOCUMENT_EDITOR", "reorganising the pages"],
  ["DOCUMENT_CROP", "cropping the page"],
  ["FORM_CREATOR", "creating form fields"],
  ["MEASUREMENT", "measuring"],
]);

/** What the person is doing, by the Word editor's mode. Plain editing is not worth mentioning. */
const INKWRIGHT_MODES: ReadonlyMap<string, string> = new Map([
  ["review", "editing with tracked changes on"],
  ["view", "reading it without editing"],
]);

/** Samples the selection, the selected annotation and the tool of a PDF viewer. May reject. */
export async function samplePdfAttention(
  instance: Pick<PagewellInstance, "getTextSelection" | "getSelectedAnnotations"> & {
    readonly viewState: { readonly interactionMode: string | null };
  },
): Promise<ViewerAttention> {
  const attention: ViewerAttention = {};
  const selection = instance.getTextSelection();
  const text = await selection?.getText();
  if (selection && text) {
    const { startPageIndex, endPageIndex } = selection;
    attention.selection = { ...budgetAttentionText(text), startPageIndex, endPageIndex };
  }
  const annotation = firstAnnotation(instance.getSelectedAnnotations());
  if (annotation) attention.annotation = annotation;
  const tool = PDF_TOOLS.get(instance.viewState.interactionMode ?? "");
  if (tool) attention.tool = tool;
  return attention;
}

/** Describes the first annotation of the SDK's collection, if it has the expected shape. */
function firstAnnotation(collection: unknown): ViewerAttention["annotation"] {
  const toArray = member(collection, "toArray");
  if (typeof toArray !== "function") return undefined;
  const annotation = member(toArray.call(collection), "0");
  const pageIndex = member(annotation, "pageIndex");
  const name = member(member(annotation, "constructor"), "readableName");
  if (typeof pageIndex !== "number" || typeof name !== "string") return undefined;
  const contents = annotationText(annotation);
  return { kind: name.toLowerCase(), pageIndex, ...(contents && { contents }) };
}

function annotationText(annotation: unknown): AttentionText | undefined {
  const value = member(member(annotation, "text"), "value");
  return typeof value === "string" && value !== "" ? budgetAttentionText(value) : undefined;
}

function member(value: unknown, name: string): unknown {
  return (value as Record<string, unknown> | null | undefined)?.[name];
}

/** Samples the selection and the mode of the Word editor. May throw. */
export function sampleInkwrightAttention(
  editor: { getSelectionContent(options: { format: "text" }): string | null | undefined },
  mode: "edit" | "review" | "view",
): ViewerAttention {
  const tool = INKWRIGHT_MODES.get(mode);
  return {
    ...selectionOf(editor.getSelectionContent({ format: "text" })),
    ...(tool && { tool }),
  };
}

/** Samples the selection and the cursor of the source editor, unless the rendered view shows. */
export function sampleSourceAttention(
  editor: { selectedText(): string; cursor(): { line: number; column: number } },
  rendered: boolean,
): ViewerAttention {
  if (rendered) return { tool: "reading the rendered view rather than the source" };
  return { ...selectionOf(editor.selectedText()), cursor: editor.cursor() };
}

function selectionOf(text: string | null | undefined): Pick<ViewerAttention, "selection"> {
  return text ? { selection: budgetAttentionText(text) } : {};
}
