import { Readable } from "node:stream";
import { setTimeout as sleep } from "node:timers/promises";
import { shortAnswer } from "@kyr/harness/mcp/checked-fetch.ts";
import { LineSplitter } from "@kyr/node-kit/line-splitter.ts";
import { valueWithin, withinTime } from "@kyr/node-kit/within-time.ts";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StreamableHTTPClientTransport } from "@modelcontextprotocol/sdk/client/streamableHttp.js";
import type { CallToolRequest, Tool as ServerTool } from "@modelcontextprotocol/sdk/types.js";
import type { JsonSchemaValidatorResult } from "@modelcontextprotocol/sdk/validation/types.js";
import { type McpAccess, mcpFetch } from "./mcp-access.ts";
import {
  type CallResult,
  CONNECTION_CLOSED,
  MAX_ANSWER_BYTES,
  resultSchema,
} from "./mcp-results.ts";

const CONNECT_TIMEOUT_MS = 10_000;
const CALL_TIMEOUT_MS = 10 * 60_000;
/** How long the end of a session may hold up the process's exit. */
const GOODBYE_TIMEOUT_MS = 1000;
/** The pause before an answer that broke off is asked for again; a server may ask for none. */
const RESUME_PAUSE_MS = 1000;
/** Limits the pages of a tool list, since a turn begins only when all tools are known. */
const MAX_TOOL_PAGES = 50;
/** Limits what the tools of one server take of the model's context, in characters. */
const MAX_TOOLS_LENGTH = 300_000;

/** A session with one MCP server. */
export class McpSession {
  /** The tools that the agent can call. */
  tools: ServerTool[] = [];
  /** The server sent an answer beyond `MAX_ANSWER_BYTES`, so the session was ended. */
  hasSentTooMuch = false;
  readonly #client: Client;
  readonly #transport: StreamableHTTPClientTransport;

  private constructor(access: McpAccess) {
    this.#client = new Client(
      { name: "Tessary", version: "0" },
      // A server's schema for its own answers may hold patterns that take forever, too.
      { jsonSchemaValidator: { getValidator: () => acceptAnything } },
    );
    const send = mcpFetch(access);
    this.#transport = new StreamableHTTPClientTransport(new URL(access.url), {
      fetch: async (url, init) => {
        if (init?.method === "GET") {
          const isResuming = new Headers(init.headers).has("last-event-id");
          // Nothing that a server sends without being asked is of use here.
          if (!isResuming) return new Response(null, { status: 405 });
          await sleep(RESUME_PAUSE_MS);
        }
        const answer = shortAnswer(await send(url, init), MAX_ANSWER_BYTES, () => {
          this.hasSentTooMuch = true;
          void this.#client.close();
        });
        return typeof init?.body === "string" ? withEnd(answer, JSON.parse(init.body).id) : answer;
      },
      redirectPolicy: "follow",
    });
  }

  static async open(access: McpAccess): Promise<McpSession> {
    const session = new McpSession(access);
    try {
      await session.#begin();
      return session;
    } catch (error) {
      await session.end();
      throw error;
    }
  }

  async #begin(): Promise<void> {
    // The library's own limit doesn't cover the notice after the greeting.
    await withinTime(
      this.#client.connect(this.#transport, { timeout: CONNECT_TIMEOUT_MS }),
      CONNECT_TIMEOUT_MS,
      "it did not answer in time",
    );
    // A signal with a time limit would have the library cancel the request even after its answer.
    const tools = await withinTime(
      toolsOf(this.#client),
      CONNECT_TIMEOUT_MS,
      "its list takes too long",
    );
    this.tools = tools.filter(isCallable);
  }

  onClosed(listener: () => void): void {
    this.#client.onclose = listener;
  }

  call(params: CallToolRequest["params"], signal: AbortSignal): Promise<CallResult> {
    // Unlike `callTool`, this doesn't check every part of the result.
    return this.#client.request({ method: "tools/call", params }, resultSchema, {
      signal,
      timeout: CALL_TIMEOUT_MS,
    });
  }

  /**
   * Whether a call failed because the server was restarted and doesn't know the session, and so was not carried
   * out. The protocol prescribes 404 for that; many servers answer 400.
   */
  isForgotten(error: unknown): boolean {
    const { code } = error as { code?: unknown };
    return code === 404 || (code === 400 && this.#transport.sessionId !== undefined);
  }

  /** Asks the server to free the session. If the request fails, the session expires by itself. */
  async end(): Promise<void> {
    await valueWithin(this.#transport.terminateSession(), GOODBYE_TIMEOUT_MS).catch(() => {});
    await this.#client.close();
  }
}

function acceptAnything<T>(input: unknown): JsonSchemaValidatorResult<T> {
  return { valid: true, data: input as T, errorMessage: undefined };
}

/**
 * Puts an error at the end of a streamed answer. After a result, the MCP library ignores it. Without one, the
 * library would wait until the call's time limit.
 */
function withEnd(answer: Response, id: unknown): Response {
  const isStream = answer.headers.get("content-type")?.startsWith("text/event-stream");
  if (!isStream || !answer.body) return answer;
  const error = { code: CONNECTION_CLOSED, message: "The answer broke off" };
  const end = `\n\ndata: ${JSON.stringify({ jsonrpc: "2.0", id, error })}\n\n`;
  const content = Readable.from(endedBy(Buffer.from(end), answer.body), { objectMode: false });
  return new Response(Readable.toWeb(content) as ReadableStream<Uint8Array>, answer);
}

async function* endedBy(end: Uint8Array, stream: AsyncIterable<Uint8Array>) {
  const lines = new LineSplitter();
  let hasId = false;
  // After a whole event with an id, the library asks for the rest by itself.
  let canResume = false;
  try {
    for await (const bytes of stream) {
      for (const line of lines.push(bytes)) {
        hasId ||= /^id:\s*\S/.test(line);
        canResume ||= hasId && line === "";
      }
      yield bytes;
    }
  } catch (error) {
    if (canResume) throw error;
  }
  if (!canResume) yield end;
}

/** Some tools run only as the protocol's background tasks, which this client doesn't start. */
function isCallable(tool: ServerTool): boolean {
  return tool.execution?.taskSupport !== "required";
}

async function toolsOf(client: Client): Promise<ServerTool[]> {
  const tools: ServerTool[] = [];
  let cursor: string | undefined;
  let length = 0;
  for (let pages = 0; pages < MAX_TOOL_PAGES; pages++) {
    const page = await client.listTools({ cursor });
    for (const tool of page.tools) {
      length += JSON.stringify([tool.description, tool.inputSchema]).length;
      if (length > MAX_TOOLS_LENGTH) throw new Error("its tools take too long to describe");
      tools.push(tool);
    }
    cursor = page.nextCursor;
    if (!cursor) return tools;
  }
  throw new Error("its list of tools has no end");
}
