import { VeltraneError } from "./errors.ts";

/** The result of every output but HTML, Markdown and JSON. */
export interface BufferOutput {
  buffer: Uint8Array;
  mimeType: string;
  filename: string;
}

/** The result of the outputs "html" and "markdown". */
export interface ContentOutput {
  content: string;
  mimeType: string;
  filename: string;
}

/** The result of the output "json-content". */
export interface JsonContentOutput {
  data: unknown;
}

export type WorkflowOutput = BufferOutput | ContentOutput | JsonContentOutput;

export interface WorkflowStepError {
  /** 1 to 3 for a run, 0 for a dry run. */
  step: number;
  error: VeltraneError;
}

/** How a run ended. A failed run is recorded here, not thrown. */
export interface WorkflowResult<Output = WorkflowOutput> {
  success: boolean;
  errors: WorkflowStepError[];
  output?: Output;
}

export interface WorkflowDryRunResult {
  success: boolean;
  errors: WorkflowStepError[];
  /** The service's reply. */
  analysis?: unknown;
}

/** Returns the output of a run, or throws its error. */
export function processTypedWorkflowResult<Output>(result: WorkflowResult<Output>): Output {
  if (!result.success) {
    throw (
      result.errors[0]?.error ??
      new VeltraneError(
        "Workflow operation failed without specific error details",
        "WORKFLOW_ERROR",
      )
    );
  }
  if (result.output) return result.output;
  throw new VeltraneError(
    "Workflow completed successfully but no output was returned",
    "MISSING_OUTPUT",
  );
}
