/*
 * Collects parts, actions and an output into one set of build instructions, then posts them to the
 * service. Each adding method changes the shared instructions at once and replaces a local file
 * with a generated name, while the file itself waits in a map; a remote file becomes its URL.
 * `execute` reads the waiting files and sends them with the instructions, then shapes the reply by
 * the output's type. `dryRun` sends the instructions alone. Once a run has ended, successfully or
 * not, the builder refuses further calls.
 */
import {
  type ActionWithFileInput,
  type BuildAction,
  type BuildOutput,
  BuildOutputs,
  type FileHandle,
  getMimeTypeForOutput,
  type ImageFormat,
  type ImageOutputOptions,
  type JsonOutputOptions,
  type OfficeFormat,
  type PdfAOutputOptions,
  type PdfOutputOptions,
} from "./build-records.ts";
import type { ClientOptions } from "./client-options.ts";
import { ValidationError, VeltraneError } from "./errors.ts";
import {
  type FileInput,
  getRemoteUrl,
  isRemoteFileInput,
  type NormalizedFile,
  processFileInput,
  validateFileInput,
} from "./file-input.ts";
import { sendRequest } from "./http.ts";
import { type Members, whenPresent } from "./members.ts";
import type { ResponseType } from "./request.ts";
import type { WorkflowDryRunResult, WorkflowOutput, WorkflowResult } from "./workflow-results.ts";

/** What the service builds: the parts in their order, the actions on the whole, and one output. */
export interface BuildInstructions {
  parts: Members[];
  /**
   * Absent until `applyActions` is first called.
   */
  actions?: BuildAction[];
  /**
   * Absent until an output is chosen or `#validate` fills in the default.
   */
  output?: BuildOutput;
}

/** An action as a caller gives it. */
export type WorkflowAction = BuildAction | ActionWithFileInput;

type Actions = readonly WorkflowAction[];

export interface ExecuteOptions {
  /** Called at the start of each of the three steps. */
  onProgress?: (step: number, total: number) => void;
}

/**
 * Must equal the number of `nextStep` calls in `execute`, as it is the total that `onProgress`
 * gets.
 */
const STEP_COUNT = 3;

/** Posts instructions, and the files that they name, to the service. */
class BaseBuilder {
  readonly #clientOptions: ClientOptions;

  constructor(clientOptions: ClientOptions) {
    this.#clientOptions = clientOptions;
  }

  /**
   * Shares its name with the imported function. The call inside has no `this`, so it reaches the
   * import and doesn't recurse.
   */
  protected async sendRequest(
    endpoint: string,
    data: { instructions: BuildInstructions; files?: ReadonlyMap<string, NormalizedFile> },
    responseType: ResponseType,
  ): Promise<unknown> {
    // `as const` keeps the method as the literal "POST", which the request's type demands, instead
    // of any string.
    const config = { method: "POST", endpoint, data } as const;
    return (await sendRequest(config, this.#clientOptions, responseType)).data;
  }
}

/** Assembles the instructions of one build, and runs them once. */
export class WorkflowBuilder extends BaseBuilder {
  readonly #buildInstructions: BuildInstructions = { parts: [] };
  /** The local files by the names under which they are uploaded. */
  readonly #assets = new Map<string, FileInput>();
  #isExecuted = false;

  addFilePart(file: FileInput, options?: Members, actions?: Actions): this {
    this.#ensureNotExecuted();
    return this.#addPart({ file: this.#registerAssets(file), ...options }, actions);
  }

  /** `assets` are the files that the page refers to; they must be local. */
  addHtmlPart(
    html: FileInput,
    assets?: readonly FileInput[],
    options?: Members,
    actions?: Actions,
  ): this {
    this.#ensureNotExecuted();
    // The page is registered before its assets, and those before the files of its actions. In a
    // new workflow the page is "asset_0" and its first asset "asset_1".
    const handle = this.#registerAssets(html);
    const names = assets?.map((asset) => {
      if (!isRemoteFileInput(asset)) return this.#registerAssets(asset);
      throw new ValidationError("HTML assets must be local files, not URLs", { asset });
    });
    return this.#addPart({ html: handle, ...whenPresent({ assets: names }), ...options }, actions);
  }

  addNewPage(options?: Members, actions?: Actions): this {
    this.#ensureNotExecuted();
    return this.#addPart({ page: "new", ...options }, actions);
  }

  /** Adds a document that is stored with the service. */
  addDocumentPart(documentId: string, options: Members = {}, actions?: Actions): this {
    this.#ensureNotExecuted();
    // The layer belongs inside the document's object, the other options beside it: a layer "notes"
    // and a password "p" for "d1" give a document with id and layer, and the password on the part
    // itself.
    const { layer, ...rest } = options;
    return this.#addPart({ document: whenPresent({ id: documentId, layer }), ...rest }, actions);
  }

  /** Adds actions on the whole result. */
  applyActions(actions: Actions): this {
    this.#ensureNotExecuted();
    this.#buildInstructions.actions ??= [];
    // All actions are processed before the first is pushed, so when one is refused, none of them
    // is added.
    this.#buildInstructions.actions.push(...actions.map((action) => this.#processAction(action)));
    return this;
  }

  applyAction(action: WorkflowAction): this {
    return this.applyActions([action]);
  }

  /** Replaces the output that was chosen before. */
  output(output: BuildOutput): this {
    this.#ensureNotExecuted();
    this.#buildInstructions.output = output;
    return this;
  }

  outputPdf(options?: PdfOutputOptions): this {
    return this.output(BuildOutputs.pdf(options));
  }

  outputPdfA(options?: PdfAOutputOptions): this {
    return this.output(BuildOutputs.pdfa(options));
  }

  outputPdfUa(options?: PdfOutputOptions): this {
    return this.output(BuildOutputs.pdfua(options));
  }

  outputImage(format: ImageFormat, options?: ImageOutputOptions): this {
    // Zero is falsy, so a dpi, height or width of 0 doesn't satisfy this.
    if (!options?.dpi && !options?.height && !options?.width) {
      throw new ValidationError(
        "Image output requires at least one of the following options: dpi, height, width",
      );
    }
    return this.output(BuildOutputs.image(format, options));
  }

  outputOffice(format: OfficeFormat): this {
    return this.output(BuildOutputs.office(format));
  }

  outputHtml(layout: string): this {
    return this.output(BuildOutputs.html(layout));
  }

  outputMarkdown(): this {
    return this.output(BuildOutputs.markdown());
  }

  outputJson(options?: JsonOutputOptions): this {
    return this.output(BuildOutputs.jsonContent(options));
  }

  /** Runs the workflow. It only throws when it has run before; other failures stand in the result. */
  async execute({ onProgress }: ExecuteOptions = {}): Promise<WorkflowResult> {
    // Stands outside the `try`, so a repeated run rejects the promise instead of giving a failed
    // result.
    this.#ensureNotExecuted();
    let step = 0;
    const nextStep = () => {
      // Counted before the callback runs, so an error thrown by `onProgress` is recorded under the
      // step it was told of.
      step++;
      onProgress?.(step, STEP_COUNT);
    };
    try {
      nextStep();
      const output = this.#validate();
      nextStep();
      if (!output.type) throw new Error("Output configuration is required");
      // Files are read only now, still in step 2. An unreadable file and a failed request
      // therefore both carry step 2, as step 3 begins after the reply has come.
      const data = { instructions: this.#buildInstructions, files: await this.#prepareFiles() };
      const reply = await this.sendRequest("/build", data, responseTypeOf(output));
      nextStep();
      return { success: true, errors: [], output: resultOf(output, reply) };
    } catch (failure) {
      const error = VeltraneError.wrap(failure, `Workflow failed at step ${step}`);
      return { success: false, errors: [{ step, error }] };
    } finally {
      // Runs after success and failure alike: a failed workflow can't be tried again, and the
      // builder lets go of its inputs.
      this.#assets.clear();
      this.#isExecuted = true;
    }
  }

  /** Has the service check the instructions, without their files. The workflow can still be run. */
  async dryRun(): Promise<WorkflowDryRunResult> {
    this.#ensureNotExecuted();
    try {
      // This may store the default PDF output in the shared instructions. A later `output` call
      // still replaces it.
      this.#validate();
      const instructions = this.#buildInstructions;
      // Without `files` the body is plain JSON, though the instructions keep names such as
      // "asset_0".
      const analysis = await this.sendRequest("/analyze_build", { instructions }, "json");
      return { success: true, errors: [], analysis };
    } catch (failure) {
      const error = VeltraneError.wrap(failure, "Dry run failed");
      return { success: false, errors: [{ step: 0, error }] };
    }
  }

  #addPart(part: Members, actions: Actions = []): this {
    // Comes before the push, so a refused action leaves no half-made part behind. An empty list
    // adds no `actions` member.
    const processed = actions.map((action) => this.#processAction(action));
    this.#buildInstructions.parts.push({
      ...part,
      ...(processed.length > 0 && { actions: processed }),
    });
    return this;
  }

  /** The same input gets a new name each time, and is uploaded under each. */
  #registerAssets(input: FileInput): FileHandle {
    // Only the input itself is judged here; whether a path leads to a file shows when `execute`
    // reads it.
    if (!validateFileInput(input)) {
      throw new ValidationError("Invalid file input provided to workflow", { asset: input });
    }
    const url = getRemoteUrl(input);
    if (url !== undefined) return { url };
    // The map's size is the next free number: after "asset_0" and "asset_1" it is 2, giving
    // "asset_2". This stays unique because entries are never removed singly.
    const name = `asset_${this.#assets.size}`;
    this.#assets.set(name, input);
    return name;
  }

  #processAction(action: WorkflowAction): BuildAction {
    // An action without a file is passed on as the caller's own object, not a copy.
    if (!isActionWithFileInput(action)) return action;
    return action.createAction(this.#registerAssets(action.fileInput));
  }

  /** Returns the output, which is a PDF when none was chosen. */
  #validate(): BuildOutput {
    if (this.#buildInstructions.parts.length === 0) {
      throw new ValidationError("Workflow has no parts to execute");
    }
    // Stored, not just returned, because the instructions are sent as they stand and must name the
    // output too.
    this.#buildInstructions.output ??= BuildOutputs.pdf();
    return this.#buildInstructions.output;
  }

  #ensureNotExecuted(): void {
    if (!this.#isExecuted) return;
    throw new ValidationError(
      "This workflow has already been executed. Create a new workflow builder for additional operations.",
    );
  }

  async #prepareFiles(): Promise<Map<string, NormalizedFile>> {
    // Files are processed concurrently, but `Promise.all` keeps their order, so the form's fields
    // follow the order of registration. One failure fails them all.
    const files = [...this.#assets].map(
      async ([name, input]) => [name, await processFileInput(input)] as const,
    );
    return new Map(await Promise.all(files));
  }
}

function isActionWithFileInput(action: WorkflowAction): action is ActionWithFileInput {
  return "__needsFileRegistration" in action;
}

/**
 * Decides both how the reply is read and how `resultOf` wraps it. Any type not named here is taken
 * as bytes.
 */
function responseTypeOf({ type }: BuildOutput): ResponseType {
  if (type === "json-content") return "json";
  return type === "html" || type === "markdown" ? "text" : "bytes";
}

/**
 * The casts rely on the reply having been requested with the same `responseTypeOf`. A JSON result
 * carries no MIME type or file name.
 */
function resultOf(output: BuildOutput, reply: unknown): WorkflowOutput {
  switch (responseTypeOf(output)) {
    case "json":
      return { data: reply };
    case "text":
      return { content: reply as string, ...getMimeTypeForOutput(output) };
    case "bytes":
      return { buffer: reply as Uint8Array, ...getMimeTypeForOutput(output) };
  }
}
