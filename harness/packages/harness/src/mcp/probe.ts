import { z } from "zod";
import { InvalidResponseError, shortAnswer } from "./checked-fetch.ts";
import { followRedirectsGuarded } from "./guarded-redirects.ts";
import { assertRemoteMcpUrlAllowed, type UrlGuard } from "./url-guard.ts";

const PROBE_PROTOCOL_VERSION = "2025-06-18";

const INITIALIZE = JSON.stringify({
  jsonrpc: "2.0",
  id: 1,
  method: "initialize",
  params: {
    protocolVersion: PROBE_PROTOCOL_VERSION,
    capabilities: {},
    clientInfo: { name: "Tessary", version: "0" },
  },
});

const InitializeResultSchema = z.object({
  jsonrpc: z.literal("2.0"),
  id: z.literal(1),
  result: z.object({ protocolVersion: z.string() }),
});

/** Finds out whether an MCP server asks for a sign-in. Throws when there is no such server. */
export async function probeMcpServer(
  serverUrl: string,
  validate: UrlGuard = assertRemoteMcpUrlAllowed,
  signal?: AbortSignal,
): Promise<"sign-in" | "public"> {
  const request = {
    method: "POST",
    headers: {
      "content-type": "application/json",
      accept: "application/json, text/event-stream",
    },
    body: INITIALIZE,
    signal: signal ?? null,
  };
  const response = await followRedirectsGuarded(serverUrl, request, { validate }).catch((error) => {
    throw error instanceof InvalidResponseError ? refusal(serverUrl, error.status, error) : error;
  });
  const type = response.headers.get("content-type")?.toLowerCase() ?? "";
  if (response.ok && type.startsWith("application/json")) {
    if (isInitializeResult(await shortAnswer(response).text())) return "public";
  } else {
    await response.body?.cancel();
    if (response.status === 401 || response.status === 403) return "sign-in";
    if (response.ok && type.startsWith("text/event-stream")) return "public";
  }
  throw refusal(serverUrl, response.status);
}

function refusal(serverUrl: string, status: number, cause?: Error): Error {
  return new Error(
    `${new URL(serverUrl).host} answered HTTP ${status} to an MCP request, so it is not an MCP server Tessary can connect to.`,
    cause && { cause },
  );
}

function isInitializeResult(text: string): boolean {
  try {
    return InitializeResultSchema.safeParse(JSON.parse(text)).success;
  } catch {
    return false;
  }
}
