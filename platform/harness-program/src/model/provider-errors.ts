import type { AssistantMessage } from "@earendil-works/pi-ai";
import type { CreditRefusalReport } from "@kyr/agent-protocol/live-document.ts";

/**
 * Matches the model library's message for an HTTP error. Some providers give only the status, with or
 * without a colon.
 */
const HTTP_ERROR = /^(?:[^({]* API error \()?(\d{3})\)?:? (.*)$/s;

/** What some terse errors mean. */
const WORDS = new Map([
  [
    "Unauthorized",
    "The sign-in is no longer valid. Sign in to the provider again in the settings.",
  ],
  [
    "Unhandled stop reason: model_context_window_exceeded",
    "The conversation has filled the model's context.",
  ],
]);

/** Extracts the provider's human-readable message from an error. */
export function readableError(errorMessage: string): string {
  // An error in the middle of a reply has no status.
  const [, , body = errorMessage] = HTTP_ERROR.exec(errorMessage) ?? [];
  // The model library appends the cause of a lost connection to a whole sentence.
  return (
    wordsOf(body).message ??
    WORDS.get(errorMessage) ??
    titleOf(body) ??
    errorMessage.replace(".: ", ": ")
  );
}

/** Whether the cloud refused a reply for lack of credits, and why. */
export function creditRefusalOf(reply: AssistantMessage): CreditRefusalReport | undefined {
  const [, status, body = ""] = HTTP_ERROR.exec(reply.errorMessage ?? "") ?? [];
  if (reply.provider !== "veltrane-gateway" || status !== "402") return undefined;
  const { code } = wordsOf(body);
  return { product: "ai_gateway", ...(code && code.length <= 100 && { code }) };
}

/** The title of an error page, which a server on the way to the provider has sent. */
function titleOf(body: string): string | undefined {
  return /<title>([^<]*)/i.exec(body)?.[1]?.trim() || undefined;
}

/** Providers put code and message at the top of the body, or into its "error". */
function wordsOf(body: string): { code?: string; message?: string } {
  try {
    const parsed = JSON.parse(body);
    if (typeof parsed.error === "string") return { message: parsed.error };
    const { code, detail, message = WORDS.get(detail) ?? detail } = parsed.error ?? parsed;
    return {
      ...(typeof code === "string" && code && { code }),
      ...(typeof message === "string" && message && { message }),
    };
  } catch {
    return {};
  }
}
