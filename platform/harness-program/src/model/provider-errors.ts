import type { AssistantMessage, ProviderResponse } from "@earendil-works/pi-ai";
import { ADVANCED_SETTINGS_PATH } from "@kyr/agent-protocol/errors.ts";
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
    `The sign-in is no longer valid. Sign in again in Model providers, under ${ADVANCED_SETTINGS_PATH}.`,
  ],
  [
    "Unhandled stop reason: model_context_window_exceeded",
    "The conversation has filled the model's context.",
  ],
  [
    "invalid x-api-key",
    `Anthropic doesn't accept the API key. Save the right one in Model providers, under ${ADVANCED_SETTINGS_PATH}.`,
  ],
]);
/** All that one provider says of a model which doesn't exist, or which the key can't use. */
const NO_MODEL = /^model: (\S+)$/;

/** How the model library and the runtime report trouble with the connection, before any other words. */
const CONNECTION_TROUBLES: [pattern: RegExp, meaning: string][] = [
  [
    /^terminated(?::|$)|^(?:[\w ]+ )?stream (?:ended|closed) (?:without|before)|^websocket (?:closed|error)|other side closed|socket hang up|\b(?:ECONNRESET|EPIPE)\b/i,
    "The connection to the model's server broke off. Retry usually helps.",
  ],
  [
    /^request timed out|\bheaders timed out\b|\bETIMEDOUT\b|\b(?:connect|headers|body) timeout error\b/i,
    "The model's server took too long to answer. Retry usually helps.",
  ],
];
/** What a provider says that can't answer anybody now, when it says no more than this. */
const PROVIDER_TROUBLE = /^(?:overloaded|internal server error|service unavailable)\.?$/i;
const UNREACHABLE = /^(?:connection error|fetch failed)\.?(?:: (.*))?$/is;

/** Extracts the provider's human-readable message from an error. */
export function readableError(errorMessage: string): string {
  const [, status, body = errorMessage] = HTTP_ERROR.exec(errorMessage) ?? [];
  const given = wordsOf(body).message;
  const [, missingModel] = NO_MODEL.exec(given ?? "") ?? [];
  if (missingModel) return `Your API key can't use “${missingModel}”. Choose another model.`;
  const message = WORDS.get(given ?? errorMessage) ?? given ?? titleOf(body);
  // A server on the way to the provider answers with a page, or with hardly a word.
  const isTerse = status?.startsWith("5") && given === undefined;
  if (isTerse || PROVIDER_TROUBLE.test(message ?? "")) {
    const words = message ?? (body.startsWith("<") ? status : errorMessage);
    return `The model's provider has trouble at the moment (${words}). If that goes on, retry later or choose another model.`;
  }
  // An error without a status comes in the middle of a reply, or from the connection itself.
  const trouble = status ? undefined : connectionTroubleOf(errorMessage);
  // The model library appends the cause of a failure to a whole sentence.
  return message ?? trouble ?? errorMessage.replace(".: ", ": ");
}

function connectionTroubleOf(errorMessage: string): string | undefined {
  const known = CONNECTION_TROUBLES.find(([pattern]) => pattern.test(errorMessage));
  if (known) return known[1];
  const [unreachable, cause] = UNREACHABLE.exec(errorMessage) ?? [];
  if (!unreachable) return undefined;
  const detail = cause ? ` (${cause})` : "";
  return `The model's server can't be reached${detail}. Check that it runs and that you are online, then retry.`;
}

/**
 * Throws when a web page comes in place of a reply. Read as one, it would look like a reply that broke off,
 * and be asked for again.
 */
export function refuseWebPage({ status, headers }: ProviderResponse): void {
  if (status >= 300 || !headers["content-type"]?.startsWith("text/html")) return;
  throw new Error(
    "A web page came in place of the model's answer, perhaps from a proxy, or because this network wants you to sign in. Open any page in your browser to see, then retry.",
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
    const { code, detail, message = detail } = parsed.error ?? parsed;
    return {
      ...(typeof code === "string" && code && { code }),
      ...(typeof message === "string" && message && { message }),
    };
  } catch {
    return {};
  }
}
