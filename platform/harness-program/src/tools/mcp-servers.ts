import type { AgentTool } from "@earendil-works/pi-agent-core";
import type { ImageContent, TextContent } from "@earendil-works/pi-ai";
import { unsafe } from "@earendil-works/pi-schema";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { loadMcpConfig, type McpConfig } from "@kyr/harness/mcp/config.ts";
import { mcpOAuthDir } from "@kyr/harness/mcp/oauth-records.ts";
import type { UrlGuard } from "@kyr/harness/mcp/url-guard.ts";
import { valueWithin } from "@kyr/node-kit/within-time.ts";
import type { Client } from "@modelcontextprotocol/sdk/client/index.js";
import type { StreamableHTTPClientTransport } from "@modelcontextprotocol/sdk/client/streamableHttp.js";
import type { CallToolRequest, CallToolResult, Tool } from "@modelcontextprotocol/sdk/types.js";
import type { Questions } from "../app/questions.ts";
import { defineTool } from "./tool.ts";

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
  /** Asked before a tool that may change something is first used; left out when all is allowed. */
  questions?: Questions;
}

type ServerEntry = McpConfig["servers"][string];

interface Connection {
  server: ServerEntry;
  client: Client;
  transport: StreamableHTTPClientTransport;
  tools: AgentTool[];
  /** A call got no answer: the next turn connects anew. */
  hasFailed?: true;
  /** The replacement connection, once the server has dropped this session. */
  successor?: Promise<Connection | undefined>;
}

const CONNECT_TIMEOUT_MS = 10_000;
const CALL_TIMEOUT_MS = 10 * 60_000;
/** How long the end of a session may hold up the process's exit. */
const GOODBYE_TIMEOUT_MS = 1000;
/** How long a server that could not be reached is left alone, so that it doesn't hold up each turn. */
const RETRY_AFTER_MS = 60_000;
/** Limits the pages of a tool list, since a turn begins only when all tools are known. */
const MAX_TOOL_PAGES = 50;
/** The longest tool name that all providers take. */
const MAX_TOOL_NAME_LENGTH = 64;

/** The MCP servers that the person has added, as tools of the agent. */
export class McpServers {
  readonly #options: McpServersOptions;
  readonly #connections = new Map<string, Connection>();
  readonly #skipped = new Map<string, SkipReason>();
  readonly #lastFailures = new Map<string, { url: string; at: number }>();
  readonly #allowed = new Set<string>();

  constructor(options: McpServersOptions) {
    this.#options = options;
  }

  /** The tools of all servers that can be reached. What was added or removed since is noticed. */
  async tools(): Promise<AgentTool[]> {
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
    const client = new Client({ name: "Tessary", version: "0" });
    const transport = new StreamableHTTPClientTransport(new URL(server.url), {
      fetch: mcpFetch(access),
      redirectPolicy: "follow",
    });
    try {
      await client.connect(transport, { timeout: CONNECT_TIMEOUT_MS });
      const tools = (await listTools(client))
        .filter(isCallable)
        .map((tool) => this.#agentTool(name, tool));
      client.onclose = () => {
        if (this.#connections.get(name)?.client === client) this.#connections.delete(name);
      };
      this.#connections.set(name, { server, client, transport, tools });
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

  #agentTool(serverName: string, tool: Tool): AgentTool {
    return defineTool({
      name: toolName(serverName, tool.name),
      description: tool.description ?? tool.title ?? tool.name,
      parameters: unsafe<Record<string, unknown>>(tool.inputSchema),
      changes: tool.annotations?.readOnlyHint !== true,
      run: async (args, { id, signal }) => {
        await this.#requirePermission(serverName, tool, id, signal);
        const result = await this.#call(serverName, { name: tool.name, arguments: args }, signal);
        const content = result.content.map(toolContent);
        if (result.isError) throw new Error(content.map(textOf).join("\n"));
        return content;
      },
    });
  }

  async #call(
    serverName: string,
    request: CallToolRequest["params"],
    signal: AbortSignal,
  ): Promise<CallToolResult> {
    const connection = this.#connections.get(serverName);
    if (!connection) throw new Error(`${serverName} can't be reached any more.`);
    const send = ({ client }: Connection) =>
      client.callTool(request, undefined, { signal, timeout: CALL_TIMEOUT_MS });
    try {
      return (await send(connection)) as CallToolResult;
    } catch (error) {
      if (signal.aborted) throw error;
      connection.hasFailed = true;
      if (!isForgotten(connection, error) && !connection.successor) throw error;
      connection.successor ??= this.#reconnect(serverName, connection);
      const successor = await connection.successor;
      if (!successor) throw error;
      return (await send(successor)) as CallToolResult;
    }
  }

  async #reconnect(name: string, { server }: Connection): Promise<Connection | undefined> {
    await this.#disconnect(name);
    await this.#connect(name, server);
    return this.#connections.get(name);
  }

  /** A confined agent asks once for each tool that may change something elsewhere. */
  async #requirePermission(
    serverName: string,
    tool: Tool,
    toolCallId: string,
    signal: AbortSignal,
  ): Promise<void> {
    const { questions } = this.#options;
    const key = `${serverName} ${tool.name}`;
    if (!questions || tool.annotations?.readOnlyHint || this.#allowed.has(key)) return;
    const title = `Allow this task to use “${tool.title ?? tool.name}” of ${serverName}?`;
    const message = "If you allow it, the task can use this tool again without asking.";
    const answer = await questions.ask({ method: "confirm", title, message, toolCallId }, signal);
    if (!("confirmed" in answer) || !answer.confirmed) {
      throw new Error("The person did not allow this.");
    }
    this.#allowed.add(key);
  }
}

/** Asks the server to free the session. If the request fails, the session expires by itself. */
async function endSession({ client, transport }: Pick<Connection, "client" | "transport">) {
  await valueWithin(transport.terminateSession(), GOODBYE_TIMEOUT_MS).catch(() => {});
  await client.close();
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
function isCallable(tool: Tool): boolean {
  return tool.execution?.taskSupport !== "required";
}

/**
 * Drops tools whose shortened names collide. Only the first could be called, and providers reject
 * duplicates.
 */
function withDistinctNames(tools: readonly AgentTool[]): AgentTool[] {
  return Array.from(Map.groupBy(tools, ({ name }) => name).values(), ([first]) => first!);
}

async function listTools(client: Client): Promise<Tool[]> {
  const tools: Tool[] = [];
  let cursor: string | undefined;
  for (let pages = 0; pages < MAX_TOOL_PAGES; pages++) {
    const page = await client.listTools({ cursor }, { timeout: CONNECT_TIMEOUT_MS });
    tools.push(...page.tools);
    cursor = page.nextCursor;
    if (!cursor) return tools;
  }
  throw new Error("its list of tools has no end");
}

/** Prefixes a tool's name with its server's. The chat strips the prefix for display. */
function toolName(serverName: string, name: string): string {
  return `mcp__${serverName}__${name}`.replace(/[^\w-]/g, "_").slice(0, MAX_TOOL_NAME_LENGTH);
}

function toolContent(part: CallToolResult["content"][number]): TextContent | ImageContent {
  if (part.type === "image") return { type: "image", data: part.data, mimeType: part.mimeType };
  if (part.type === "text") return { type: "text", text: part.text };
  if (part.type === "resource" && "text" in part.resource) {
    return { type: "text", text: part.resource.text };
  }
  return { type: "text", text: part.type === "resource_link" ? part.uri : `[${part.type}]` };
}

function textOf(part: TextContent | ImageContent): string {
  return part.type === "text" ? part.text : "[image]";
}
