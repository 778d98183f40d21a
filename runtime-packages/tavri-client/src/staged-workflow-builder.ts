import type { ClientOptions } from "./client-options.ts";
import { type ExecuteOptions, WorkflowBuilder } from "./workflow-builder.ts";
import {
  type BufferOutput,
  type ContentOutput,
  type JsonContentOutput,
  processTypedWorkflowResult,
  type WorkflowDryRunResult,
  type WorkflowOutput,
  type WorkflowResult,
} from "./workflow-results.ts";

/** The chaining interface of a workflow. Choosing an output also sets the type of the result. */
export class StagedWorkflowBuilder<Output extends WorkflowOutput = BufferOutput> {
  readonly #builder: WorkflowBuilder;

  constructor(clientOptions: ClientOptions) {
    this.#builder = new WorkflowBuilder(clientOptions);
  }

  readonly addFilePart = this.#forward<Output>()("addFilePart");
  readonly addHtmlPart = this.#forward<Output>()("addHtmlPart");
  readonly addNewPage = this.#forward<Output>()("addNewPage");
  readonly addDocumentPart = this.#forward<Output>()("addDocumentPart");
  readonly applyActions = this.#forward<Output>()("applyActions");
  readonly applyAction = this.#forward<Output>()("applyAction");
  readonly outputPdf = this.#forward<BufferOutput>()("outputPdf");
  readonly outputPdfA = this.#forward<BufferOutput>()("outputPdfA");
  readonly outputPdfUA = this.#forward<BufferOutput>()("outputPdfUa");
  readonly outputImage = this.#forward<BufferOutput>()("outputImage");
  readonly outputOffice = this.#forward<BufferOutput>()("outputOffice");
  readonly outputHtml = this.#forward<ContentOutput>()("outputHtml");
  readonly outputMarkdown = this.#forward<ContentOutput>()("outputMarkdown");
  readonly outputJson = this.#forward<JsonContentOutput>()("outputJson");

  execute(options?: ExecuteOptions): Promise<WorkflowResult<Output>> {
    return this.#builder.execute(options) as Promise<WorkflowResult<Output>>;
  }

  dryRun(): Promise<WorkflowDryRunResult> {
    return this.#builder.dryRun();
  }

  /** Makes a method that calls the builder's and returns this object, typed for the result `Next`. */
  #forward<Next extends WorkflowOutput>() {
    return <Name extends keyof WorkflowBuilder>(name: Name) =>
      (...args: Parameters<WorkflowBuilder[Name]>): StagedWorkflowBuilder<Next> => {
        Reflect.apply(this.#builder[name], this.#builder, args);
        return this as unknown as StagedWorkflowBuilder<Next>;
      };
  }
}

/** A new workflow, for callers that have options but no client. */
export function workflow(clientOptions: ClientOptions): StagedWorkflowBuilder {
  return new StagedWorkflowBuilder(clientOptions);
}

/** Runs a workflow, and returns its output or throws its error. */
export async function run<Output extends WorkflowOutput>(
  builder: StagedWorkflowBuilder<Output>,
): Promise<Output> {
  return processTypedWorkflowResult(await builder.execute());
}
