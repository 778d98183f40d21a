import type { AssistantMessage } from "@earendil-works/pi-ai";
import type { CreditRefusalReport } from "@kyr/agent-protocol/live-document.ts";

/** Matches the model library's message for an HTTP error. Some providers give only the status. */
const HTTP_ERROR = /^(?:.* API error \()?(\d{3})\)?: (.*)$/s;

/** Extracts the provider's human-readable message from an error. */
export function readableError(errorMessage: string): string {
  const [, , body = ""] = HTTP_ERROR.exec(errorMessage) ?? [];
  // The model library appends the cause of a lost connection to a whole sentence.
  return wordsOf(body).message ?? errorMessage.replace(".: ", ": ");
}

/** Whether the cloud refused a reply for lack of credits, and why. */
export function creditRefusalOf(reply: AssistantMessage): CreditRefusalReport | undefined {
  const [, status, body = ""] = HTTP_ERROR.exec(reply.errorMessage ?? "") ?? [];
  if (reply.provider !== "veltrane-gateway" || status !== "402") return undefined;
  const { code } = wordsOf(body);
  return { product: "ai_gateway", ...(code && code.length <= 100 && { code }) };
}

/** Providers put code and message at the top of the body, or into its "error". */
function wordsOf(body: string): { code?: string; message?: string } {
  try {
    const parsed = JSON.parse(body);
    const { code, message } = parsed.error ?? parsed;
    return {
      ...(typeof code === "string" && code && { code }),
      ...(typeof message === "string" && message && { message }),
    };
  } catch {
    return {};
  }
}
