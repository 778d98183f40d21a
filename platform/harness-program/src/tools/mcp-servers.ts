import { Readable } from "node:stream";
import { setTimeout as sleep } from "node:timers/promises";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { shortAnswer } from "@kyr/harness/mcp/checked-fetch.ts";
import { loadMcpConfig, type McpConfig } from "@kyr/harness/mcp/config.ts";
import { mcpOAuthDir } from "@kyr/harness/mcp/oauth-records.ts";
import type { UrlGuard } from "@kyr/harness/mcp/url-guard.ts";
import { LineSplitter } from "@kyr/node-kit/line-splitter.ts";
import { valueWithin, withinTime } from "@kyr/node-kit/within-time.ts";
import type { Client } from "@modelcontextprotocol/sdk/client/index.js";
import type { StreamableHTTPClientTransport } from "@modelcontextprotocol/sdk/client/streamableHttp.js";
import type { CallToolRequest, Tool as ServerTool } from "@modelcontextprotocol/sdk/types.js";
import type { JsonSchemaValidatorResult } from "@modelcontextprotocol/sdk/validation/types.js";
import type { Permissions } from "../app/permissions.ts";
import { type CallResult, resultContent, resultSchema } from "./mcp-results.ts";
import { serverArguments } from "./mcp-schema.ts";
import { unsafe } from "./parameters.ts";
import { defineTool, type Tool } from "./tool.ts";

export type SkipReason = "sign-in" | "unreachable";

export interface McpServersOptions {
  configFile: string;
  secretsDir: string;
  /** Checks the address of a server, and of every redirect, before anything is sent there. */
  validateUrl: UrlGuard;
  /**
   * Called with the servers that a turn has to skip, once each time that they become unavailable.
   */
  onSkipped: (reason: SkipReason, serverNames: string[]) => void;
  permissions: Permissions;
}

function acceptAnything<T>(input: unknown): JsonSchemaValidatorResult<T> {
  return { valid: true, data: input as T, errorMessage: undefined };
}

type ServerEntry = McpConfig["servers"][string];

interface Connection {
  server: ServerEntry;
  client: Client;
  transport: StreamableHTTPClientTransport;
  tools: Tool[];
  /** A call got no answer: the next turn connects anew. */
  hasFailed?: true;
  /** The server sent an answer beyond `MAX_ANSWER_BYTES`, so the connection was closed. */
  hasSentTooMuch?: true;
  /** The replacement connection, once the server has dropped this session. */
  successor?: Promise<Connection | undefined>;
}

const CONNECT_TIMEOUT_MS = 10_000;
const CALL_TIMEOUT_MS = 10 * 60_000;
/** How long the end of a session may hold up the process's exit. */
const GOODBYE_TIMEOUT_MS = 1000;
/** The pause before an answer that broke off is asked for again; a server may ask for none. */
const RESUME_PAUSE_MS = 1000;
/** How long a server that could not be reached is left alone, so that it doesn't hold up each turn. */
const RETRY_AFTER_MS = 60_000;
/** Limits the pages of a tool list, since a turn begins only when all tools are known. */
const MAX_TOOL_PAGES = 50;
/** Limits a server's answer. The largest picture that providers take fits in. */
const MAX_ANSWER_BYTES = 8_000_000;
/** Limits what the tools of one server take of the model's context, in characters. */
const MAX_TOOLS_LENGTH = 300_000;
/** The MCP library's codes for requests whose connection was closed, and for those that it gave up. */
const [CONNECTION_CLOSED, GIVEN_UP] = [-32000, -32001];
/** The codes of errors that leave open whether the server has carried out a call. */
const OPEN_ENDS: unknown[] = [CONNECTION_CLOSED, GIVEN_UP, "ECONNRESET", 502, 504, 524];
/** The longest tool name that all providers take. */
const MAX_TOOL_NAME_LENGTH = 64;

/** The MCP servers that the person has added, as tools of the agent. */
export class McpServers {
  readonly #options: McpServersOptions;
  readonly #connections = new Map<string, Connection>();
  readonly #skipped = new Map<string, SkipReason>();
  readonly #lastFailures = new Map<string, { url: string; at: number }>();

  constructor(options: McpServersOptions) {
    this.#options = options;
  }

  /** The tools of all servers that can be reached. What was added or removed since is noticed. */
  async tools(): Promise<Tool[]> {
    const servers = await this.#declaredServers();
    for (const [name, { server, hasFailed }] of this.#connections) {
      if (servers[name]?.url !== server.url || hasFailed) await this.#disconnect(name);
    }
    const names = Object.keys(servers);
    const reasons = await Promise.all(
      names.map(async (name) => [name, await this.#connect(name, servers[name]!)] as const),
    );
    this.#reportSkipped(new Map(reasons));
    return withDistinctNames(names.flatMap((name) => this.#connections.get(name)?.tools ?? []));
  }

  /** Ends the session with each server. */
  async close(): Promise<void> {
    await Promise.all([...this.#connections.keys()].map((name) => this.#disconnect(name)));
  }

  /** A broken file disables the servers but doesn't fail the turn. */
  async #declaredServers(): Promise<McpConfig["servers"]> {
    try {
      return (await loadMcpConfig(this.#options.configFile))?.servers ?? {};
    } catch (error) {
      console.error(`The MCP servers are left out: ${describeError(error)}`);
      return {};
    }
  }

  async #disconnect(name: string): Promise<void> {
    const connection = this.#connections.get(name);
    this.#connections.delete(name);
    if (connection) await endSession(connection);
  }

  /** Returns the reason when the server has to be left out. */
  async #connect(name: string, server: ServerEntry): Promise<SkipReason | undefined> {
    if (this.#connections.has(name)) return undefined;
    const failure = this.#lastFailures.get(name);
    if (failure?.url === server.url && Date.now() - failure.at < RETRY_AFTER_MS) {
      return "unreachable";
    }
    // Loaded on demand: a job without servers doesn't need the MCP library.
    const [{ Client }, { StreamableHTTPClientTransport }, { McpSignInNeededError, mcpFetch }] =
      await Promise.all([
        import("@modelcontextprotocol/sdk/client/index.js"),
        import("@modelcontextprotocol/sdk/client/streamableHttp.js"),
        import("./mcp-access.ts"),
      ]);
    const { secretsDir, validateUrl: validate } = this.#options;
    const access = { serverName: name, ...server, dir: mcpOAuthDir(secretsDir), validate };
    const send = mcpFetch(access);
    const client = new Client(
      { name: "Tessary", version: "0" },
      // A server's schema for its own answers may hold patterns that take forever, too.
      { jsonSchemaValidator: { getValidator: () => acceptAnything } },
    );
    const transport = new StreamableHTTPClientTransport(new URL(server.url), {
      fetch: async (url, init) => {
        if (init?.method === "GET") {
          const isResuming = new Headers(init.headers).has("last-event-id");
          // Nothing that a server sends without being asked is of use here.
          if (!isResuming) return new Response(null, { status: 405 });
          await sleep(RESUME_PAUSE_MS);
        }
        const answer = shortAnswer(await send(url, init), MAX_ANSWER_BYTES, onTooLong);
        return typeof init?.body === "string" ? withEnd(answer, JSON.parse(init.body).id) : answer;
      },
      redirectPolicy: "follow",
    });
    const connection: Connection = { server, client, transport, tools: [] };
    const onTooLong = () => {
      connection.hasSentTooMuch = true;
      void client.close();
    };
    try {
      // The library's own limit doesn't cover the notice after the greeting.
      await withinTime(
        client.connect(transport, { timeout: CONNECT_TIMEOUT_MS }),
        CONNECT_TIMEOUT_MS,
        "it did not answer in time",
      );
      // A signal with a time limit would have the library cancel the request even after its answer.
      const tools = await withinTime(
        toolsOf(client),
        CONNECT_TIMEOUT_MS,
        "its list takes too long",
      );
      connection.tools = tools.filter(isCallable).map((tool) => this.#toolOf(name, server, tool));
      client.onclose = () => {
        if (this.#connections.get(name)?.client === client) this.#connections.delete(name);
      };
      this.#connections.set(name, connection);
      return undefined;
    } catch (error) {
      await endSession({ client, transport });
      if (error instanceof McpSignInNeededError) return "sign-in";
      console.error(`The MCP server ${name} can't be reached: ${describeError(error)}`);
      this.#lastFailures.set(name, { url: server.url, at: Date.now() });
      return "unreachable";
    }
  }

  #reportSkipped(reasons: ReadonlyMap<string, SkipReason | undefined>): void {
    for (const reason of ["sign-in", "unreachable"] as const) {
      const names = [...reasons.keys()].filter(
        (name) => reasons.get(name) === reason && this.#skipped.get(name) !== reason,
      );
      if (names.length > 0) this.#options.onSkipped(reason, names);
    }
    this.#skipped.clear();
    for (const [name, reason] of reasons) if (reason) this.#skipped.set(name, reason);
  }

  #toolOf(serverName: string, { url }: ServerEntry, tool: ServerTool): Tool {
    const { schema, forServer } = serverArguments(tool.inputSchema);
    return defineTool({
      name: toolName(serverName, tool.name),
      description: tool.description ?? tool.title ?? tool.name,
      parameters: unsafe<Record<string, unknown>>(schema),
      changes: tool.annotations?.readOnlyHint !== true,
      run: async (args, { id, signal, beginChange }) => {
        // Its arguments go to the server, also when the server says that the tool only reads.
        await this.#options.permissions.require({
          key: `${serverName} ${url} ${tool.name}`,
          title: `Allow this task to use “${labelOf(tool)}” of ${serverName}?`,
          message: "If you allow it, the task can use this tool again without asking.",
          call: { id, signal },
        });
        beginChange();
        const request = { name: tool.name, arguments: forServer(args) };
        return resultContent(await this.#call(serverName, request, signal).catch(withWarning));
      },
    });
  }

  async #call(
    serverName: string,
    request: CallToolRequest["params"],
    signal: AbortSignal,
  ): Promise<CallResult> {
    const connection = this.#connections.get(serverName);
    if (!connection) throw new Error(`${serverName} can't be reached any more.`);
    const send = ({ client }: Connection) =>
      // Unlike `callTool`, this doesn't check every part of the result.
      client.request({ method: "tools/call", params: request }, resultSchema, {
        signal,
        timeout: CALL_TIMEOUT_MS,
      });
    try {
      return await send(connection);
    } catch (error) {
      if (signal.aborted) throw error;
      if (connection.hasSentTooMuch) {
        connection.successor ??= this.#reconnect(serverName, connection);
        await connection.successor;
        throw new Error(
          `${serverName} answered with more than ${MAX_ANSWER_BYTES / 1e6} MB, which was not taken.`,
        );
      }
      connection.hasFailed = true;
      if (!isForgotten(connection, error)) throw error;
      connection.successor ??= this.#reconnect(serverName, connection);
      const successor = await connection.successor;
      if (!successor) throw error;
      return await send(successor);
    }
  }

  async #reconnect(name: string, { server }: Connection): Promise<Connection | undefined> {
    // The old connection stays open: other calls may still get their answers there.
    this.#connections.delete(name);
    await this.#connect(name, server);
    return this.#connections.get(name);
  }
}

/** Asks the server to free the session. If the request fails, the session expires by itself. */
async function endSession({ client, transport }: Pick<Connection, "client" | "transport">) {
  await valueWithin(transport.terminateSession(), GOODBYE_TIMEOUT_MS).catch(() => {});
  await client.close();
}

/** Throws the error of a call, with a warning where the call may have been carried out. */
function withWarning(error: unknown): never {
  if (!OPEN_ENDS.includes((error as { code?: unknown }).code)) throw error;
  throw new Error(
    `The call may have taken effect: look before you make it again. It ended with “${describeError(error)}”.`,
    { cause: error },
  );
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

/**
 * Whether a request was refused, and so not carried out, because the server was restarted and doesn't
 * know the session. The protocol prescribes 404 for that; many servers answer 400.
 */
function isForgotten({ transport }: Connection, error: unknown): boolean {
  const { code } = error as { code?: unknown };
  return code === 404 || (code === 400 && transport.sessionId !== undefined);
}

/** Some tools run only as the protocol's background tasks, which this client doesn't start. */
function isCallable(tool: ServerTool): boolean {
  return tool.execution?.taskSupport !== "required";
}

/**
 * Drops tools whose shortened names collide. Only the first could be called, and providers reject
 * duplicates.
 */
function withDistinctNames(tools: readonly Tool[]): Tool[] {
  return Array.from(Map.groupBy(tools, ({ name }) => name).values(), ([first]) => first!);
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

/** How a question names a tool: short and on one line, so that it can't rewrite the question. */
function labelOf({ title, name }: ServerTool): string {
  return (title ?? name).replace(/[\s\p{C}“”"]+/gu, " ").slice(0, MAX_TOOL_NAME_LENGTH);
}

/** Prefixes a tool's name with its server's. The chat strips the prefix for display. */
function toolName(serverName: string, name: string): string {
  return `mcp__${serverName}__${name}`.replace(/[^\w-]/g, "_").slice(0, MAX_TOOL_NAME_LENGTH);
}
