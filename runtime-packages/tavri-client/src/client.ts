import { BuildActions, type JsonOutputOptions, type PdfOutputOptions } from "./build-records.ts";
import { type ClientOptions, validateOptions } from "./client-options.ts";
import * as documents from "./document-operations.ts";
import { ValidationError } from "./errors.ts";
import type { ExtractFieldsOptions, ParseMode, ParseOptions } from "./extract-cache.ts";
import { type ExtractionReply, extractFields, outputMismatch, parse } from "./extraction.ts";
import type { FileInput } from "./file-input.ts";
import { sendRequest } from "./http.ts";
import type { Members } from "./members.ts";
import * as pageOperations from "./page-operations.ts";
import { normalizePageParams, type PageRange } from "./page-ranges.ts";
import type { RequestConfig } from "./request.ts";
import { run, type StagedWorkflowBuilder, workflow } from "./staged-workflow-builder.ts";
import type { WorkflowAction } from "./workflow-builder.ts";
import {
  type BufferOutput,
  type JsonContentOutput,
  processTypedWorkflowResult,
} from "./workflow-results.ts";

/** The cloud document service. A client keeps no state, so that its operations may overlap. */
export class VeltraneClient {
  readonly #options: ClientOptions;

  /** Throws with a `ValidationError` when the options lack what a client needs. */
  constructor(options: ClientOptions) {
    validateOptions(options);
    this.#options = options;
  }

  /** @deprecated Use `getUsage`, which reports more. */
  async getAccountInfo(): Promise<unknown> {
    console.warn(
      "VeltraneClient.getAccountInfo() is deprecated; use VeltraneClient.getUsage(product) instead.",
    );
    return this.#requestJson({ method: "GET", endpoint: "/account/info" });
  }

  /** What the account has used of a product, in the service's own words. */
  async getUsage(product: string): Promise<unknown> {
    const endpoint = `/account/${encodeURIComponent(product)}/usage`;
    return this.#requestJson({ method: "GET", endpoint });
  }

  /** Makes an API token; the service defines the parameters and the reply. */
  async createToken(params: Members): Promise<unknown> {
    return this.#requestJson({ method: "POST", endpoint: "/tokens", data: params });
  }

  async deleteToken(id: string): Promise<void> {
    await this.#requestJson({ method: "DELETE", endpoint: "/tokens", data: { id } });
  }

  /** A new workflow. `overrideTimeout` takes the place of the client's `timeout` for its requests. */
  workflow(overrideTimeout?: number): StagedWorkflowBuilder {
    const timeout = overrideTimeout ?? this.#options.timeout;
    return workflow({ ...this.#options, timeout });
  }

  /** Returns the output of a workflow's run, or throws its error. */
  readonly processTypedWorkflowResult = processTypedWorkflowResult;

  // Whole documents. Each returns a PDF unless its type says otherwise.

  sign(pdf: FileInput, data?: Members, options?: documents.SignOptions) {
    return documents.sign(this.#options, pdf, data, options);
  }

  watermarkText(file: FileInput, text: string, options: Members = {}) {
    return this.#apply(file, BuildActions.watermarkText(text, options));
  }

  watermarkImage(file: FileInput, image: FileInput, options: Members = {}) {
    return this.#apply(file, BuildActions.watermarkImage(image, options));
  }

  convert(file: FileInput, targetFormat: documents.TargetFormat) {
    return documents.convert(this.#options, file, targetFormat);
  }

  ocr(file: FileInput, language: string | readonly string[]) {
    return this.#apply(file, BuildActions.ocr(language));
  }

  extractText(file: FileInput, pages?: PageRange) {
    return this.#extractJson(file, pages, { plainText: true, tables: false });
  }

  extractTable(file: FileInput, pages?: PageRange) {
    return this.#extractJson(file, pages, { plainText: false, tables: true });
  }

  extractKeyValuePairs(file: FileInput, pages?: PageRange) {
    return this.#extractJson(file, pages, { plainText: false, tables: false, keyValuePairs: true });
  }

  /** One of the two passwords may be empty. */
  async passwordProtect(
    file: FileInput,
    userPassword: string,
    ownerPassword: string,
    permissions?: readonly string[],
  ) {
    if (!userPassword && !ownerPassword) {
      throw new ValidationError(
        "A user password or an owner password is required to protect a document",
      );
    }
    return this.#rewrite(file, { userPassword, ownerPassword, userPermissions: permissions });
  }

  setMetadata(pdf: FileInput, metadata: Members) {
    return this.#rewrite(pdf, { metadata });
  }

  setPageLabels(pdf: FileInput, labels: readonly Members[]) {
    return this.#rewrite(pdf, { labels });
  }

  applyInstantJson(pdf: FileInput, instantJsonFile: FileInput) {
    return this.#apply(pdf, BuildActions.applyInstantJson(instantJsonFile));
  }

  applyXfdf(pdf: FileInput, xfdfFile: FileInput, options?: Members) {
    return this.#apply(pdf, BuildActions.applyXfdf(xfdfFile, options));
  }

  createRedactionsAI(pdf: FileInput, ...request: documents.AiRedactionArguments) {
    return documents.createRedactionsAI(this.#options, pdf, request);
  }

  createRedactionsPreset(pdf: FileInput, ...request: documents.RedactionArguments) {
    return documents.createRedactions(
      this.#options,
      pdf,
      BuildActions.createRedactionsPreset,
      request,
    );
  }

  createRedactionsRegex(pdf: FileInput, ...request: documents.RedactionArguments) {
    return documents.createRedactions(
      this.#options,
      pdf,
      BuildActions.createRedactionsRegex,
      request,
    );
  }

  createRedactionsText(pdf: FileInput, ...request: documents.RedactionArguments) {
    return documents.createRedactions(
      this.#options,
      pdf,
      BuildActions.createRedactionsText,
      request,
    );
  }

  applyRedactions(pdf: FileInput) {
    return this.#apply(pdf, BuildActions.applyRedactions());
  }

  flatten(pdf: FileInput, annotationIds?: readonly (string | number)[]) {
    return this.#apply(pdf, BuildActions.flatten(annotationIds));
  }

  /** The caller's options replace the default ones as a whole. */
  optimize(pdf: FileInput, options: Members = { imageOptimizationQuality: 2 }) {
    return this.#rewrite(pdf, { optimize: options });
  }

  // Pages, by their indices from 0; a negative one counts from the end.

  rotate(pdf: FileInput, angle: number, pages?: PageRange) {
    return pageOperations.rotate(this.#options, pdf, angle, pages);
  }

  /** One attempt of `rotate`. With `pageCount`, the range is checked before anything is sent. */
  rotateRange(pdf: FileInput, angle: number, pages: PageRange, pageCount?: number) {
    return pageOperations.rotateRange(this.#options, pdf, angle, pages, pageCount);
  }

  /** Adds blank pages before the page at `index`, which may not be negative, or at the end. */
  addPage(pdf: FileInput, count = 1, index?: number) {
    return pageOperations.addPage(this.#options, pdf, count, index);
  }

  /** One attempt of `addPage`. Here a negative `index` counts from the end. */
  insertBlankPages(pdf: FileInput, count: number, index: number) {
    return pageOperations.insertBlankPages(this.#options, pdf, count, index);
  }

  appendBlankPages(pdf: FileInput, count: number) {
    return pageOperations.appendBlankPages(this.#options, pdf, count);
  }

  merge(files: readonly FileInput[]) {
    return pageOperations.merge(this.#options, files);
  }

  /** Returns one PDF for each range, in their order. */
  split(pdf: FileInput, pageRanges: readonly PageRange[]) {
    return pageOperations.split(this.#options, pdf, pageRanges);
  }

  /** Returns a PDF of just these pages, in this order; an index may be repeated. */
  duplicatePages(pdf: FileInput, pageIndices: readonly number[]) {
    return pageOperations.duplicatePages(this.#options, pdf, pageIndices);
  }

  deletePages(pdf: FileInput, pageIndices: readonly number[]) {
    return pageOperations.deletePages(this.#options, pdf, pageIndices);
  }

  keepPages(pdf: FileInput, ranges: readonly PageRange[]) {
    return pageOperations.keepPages(this.#options, pdf, ranges);
  }

  // Data extraction

  parse(input: FileInput, requested?: ParseOptions): Promise<ExtractionReply> {
    return parse(this.#options, input, requested);
  }

  async parseToMarkdown(input: FileInput, mode: ParseMode = "agentic"): Promise<string> {
    const reply = await this.parse(input, { mode, output: { format: "markdown" } });
    const markdown = reply?.output?.markdown;
    if (typeof markdown === "string") return markdown;
    throw outputMismatch("parseToMarkdown", "markdown", reply);
  }

  async parseElements(
    input: FileInput,
    mode: ParseMode = "agentic",
    includeWords = false,
  ): Promise<unknown[]> {
    const reply = await this.parse(input, { mode, output: { format: "spatial", includeWords } });
    const elements = reply?.output?.elements;
    if (Array.isArray(elements)) return elements;
    throw outputMismatch("parseElements", "spatial", reply);
  }

  extractFields(input: FileInput, requested: ExtractFieldsOptions): Promise<ExtractionReply> {
    return extractFields(this.#options, input, requested);
  }

  async #apply(file: FileInput, action: WorkflowAction): Promise<BufferOutput> {
    return run(this.workflow().addFilePart(file, {}, [action]));
  }

  async #rewrite(file: FileInput, output: PdfOutputOptions): Promise<BufferOutput> {
    return run(this.workflow().addFilePart(file).outputPdf(output));
  }

  async #extractJson(
    file: FileInput,
    pages: PageRange | undefined,
    output: JsonOutputOptions,
  ): Promise<JsonContentOutput> {
    const options = pages && { pages: normalizePageParams(pages) };
    return run(this.workflow().addFilePart(file, options).outputJson(output));
  }

  async #requestJson(config: RequestConfig): Promise<unknown> {
    const { data } = await sendRequest(config, this.#options, "json");
    return data;
  }
}
