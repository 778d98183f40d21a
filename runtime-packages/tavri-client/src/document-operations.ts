/*
 * Carries out operations that take one document and return its new form. Conversion and redaction
 * by text, pattern or preset build a workflow with a single part and run it. Signing and redaction
 * by criteria post straight to their own endpoints through a shared helper, which labels the
 * returned bytes as a PDF. Inputs are turned into uploads before the request is sent.
 */
import {
  type BuildAction,
  BuildActions,
  BuildOutputs,
  getMimeTypeForOutput,
  type ImageFormat,
  type OfficeFormat,
} from "./build-records.ts";
import type { ClientOptions } from "./client-options.ts";
import { ValidationError } from "./errors.ts";
import { type FileInput, getRemoteUrl, processFileInput } from "./file-input.ts";
import { sendRequest } from "./http.ts";
import { type Members, whenPresent } from "./members.ts";
import { type PageRange, redactionSearchRange, redactionStartPage } from "./page-ranges.ts";
import { run, workflow } from "./staged-workflow-builder.ts";
import type { BufferOutput, ContentOutput } from "./workflow-results.ts";

/** "stage" only creates the redactions; "apply" also removes what they cover. */
export type RedactionState = "stage" | "apply";

export type TargetFormat =
  "pdf" | "pdfa" | "pdfua" | OfficeFormat | "html" | "markdown" | ImageFormat;

export interface SignOptions {
  image?: FileInput;
  graphicImage?: FileInput;
}

/** The arguments of a redaction by text, pattern or preset, after the document. */
export type RedactionArguments = [
  sought: string,
  redaction_state?: RedactionState,
  pages?: PageRange,
  strategyOptions?: Members,
  options?: Members,
];

/** The arguments of a redaction that a model finds by criteria, after the document. */
export type AiRedactionArguments = [
  criteria: string,
  redaction_state?: RedactionState,
  pages?: PageRange,
  options?: Members,
];

/**
 * Used for image targets only; the other formats are requested without a resolution.
 */
const CONVERSION_DPI = 500;

export async function convert(
  client: ClientOptions,
  file: FileInput,
  target: TargetFormat,
): Promise<BufferOutput | ContentOutput> {
  const builder = workflow(client).addFilePart(file);
  switch (target) {
    case "pdf":
      return run(builder.outputPdf());
    case "pdfa":
      return run(builder.outputPdfA());
    case "pdfua":
      return run(builder.outputPdfUA());
    case "docx":
    case "xlsx":
    case "pptx":
      return run(builder.outputOffice(target));
    case "html":
      return run(builder.outputHtml("page"));
    case "markdown":
      return run(builder.outputMarkdown());
    case "png":
    case "jpeg":
    case "jpg":
    case "webp":
      return run(builder.outputImage(target, { dpi: CONVERSION_DPI }));
    // Reached when a caller gets round the type, for example with "gif". The workflow has not been
    // run yet, so nothing is sent.
    default:
      throw new ValidationError(`Unsupported target format: ${target}`);
  }
}

/** Takes local inputs only: a URL counts as a path here. */
export async function sign(
  client: ClientOptions,
  pdf: FileInput,
  data?: Members,
  { image, graphicImage }: SignOptions = {},
): Promise<BufferOutput> {
  // An absent image adds no member at all, since spreading undefined yields nothing.
  return postForPdf(client, "/sign", {
    file: await processFileInput(pdf),
    data,
    ...(image && { image: await processFileInput(image) }),
    ...(graphicImage && { graphicImage: await processFileInput(graphicImage) }),
  });
}

/**
 * The tuple has the strategy options before the general options, but createAction takes them the
 * other way round. Both are Members, so the compiler would not notice a swap.
 */
export async function createRedactions(
  client: ClientOptions,
  pdf: FileInput,
  createAction: (sought: string, options?: Members, strategyOptions?: Members) => BuildAction,
  [sought, state, pages, strategyOptions, options]: RedactionArguments,
): Promise<BufferOutput> {
  // The caller's strategy options come last and win over the range: a limit given there replaces
  // the one computed from the pages.
  const actions = [
    createAction(sought, options, { ...redactionSearchRange(pages), ...strategyOptions }),
  ];
  // Must follow the creating action, because it applies the redactions made by then. With no state
  // given, they are only staged.
  if (state === "apply") actions.push(BuildActions.applyRedactions());
  return run(workflow(client).addFilePart(pdf, {}, actions));
}

export async function createRedactionsAI(
  client: ClientOptions,
  pdf: FileInput,
  [criteria, redaction_state = "stage", pages, options]: AiRedactionArguments,
): Promise<BufferOutput> {
  // Without pages no range is sent. With { end: -5 } the range is 0 to -5, and a missing end
  // becomes -1.
  const range = pages && { pages: { start: redactionStartPage(pages), end: pages.end ?? -1 } };
  const payload = (file: string | { url: string }) =>
    whenPresent({ documents: [{ file, ...range }], criteria, redaction_state, options });
  const url = getRemoteUrl(pdf);
  // A remote document is only named in the payload, so nothing is read or uploaded here.
  if (url !== undefined) return postForPdf(client, "/ai/redact", { data: payload({ url }) });
  const file = await processFileInput(pdf);
  // The name in the payload must equal fileKey, because it is how the document entry refers to the
  // upload.
  return postForPdf(client, "/ai/redact", { data: payload("file"), file, fileKey: "file" });
}

async function postForPdf(
  client: ClientOptions,
  endpoint: string,
  data: Members,
): Promise<BufferOutput> {
  const reply = await sendRequest({ method: "POST", endpoint, data }, client, "bytes");
  return { ...getMimeTypeForOutput(BuildOutputs.pdf()), buffer: reply.data as Uint8Array };
}
