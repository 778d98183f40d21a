import { describeError } from "@kyr/agent-protocol/errors.ts";
import { loadMcpConfig, type McpConfig } from "@kyr/harness/mcp/config.ts";
import { mcpOAuthDir } from "@kyr/harness/mcp/oauth-records.ts";
import type { UrlGuard } from "@kyr/harness/mcp/url-guard.ts";
import type { CallToolRequest, Tool as ServerTool } from "@modelcontextprotocol/sdk/types.js";
import type { Permissions } from "../app/permissions.ts";
import { type CallResult, MAX_ANSWER_BYTES, resultContent, withWarning } from "./mcp-results.ts";
import { serverArguments } from "./mcp-schema.ts";
import type { McpSession } from "./mcp-session.ts";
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

type ServerEntry = McpConfig["servers"][string];

interface Connection {
  server: ServerEntry;
  session: McpSession;
  tools: Tool[];
  /** A call got no answer: the next turn connects anew. */
  hasFailed?: true;
  /** The replacement connection, once the server has dropped this session. */
  successor?: Promise<Connection | undefined>;
}

/** How long a server that could not be reached is left alone, so that it doesn't hold up each turn. */
const RETRY_AFTER_MS = 60_000;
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
    await connection?.session.end();
  }

  /** Returns the reason when the server has to be left out. */
  async #connect(name: string, server: ServerEntry): Promise<SkipReason | undefined> {
    if (this.#connections.has(name)) return undefined;
    const failure = this.#lastFailures.get(name);
    if (failure?.url === server.url && Date.now() - failure.at < RETRY_AFTER_MS) {
      return "unreachable";
    }
    // Loaded on demand: a job without servers doesn't need the MCP library.
    const [{ McpSession }, { McpSignInNeededError }] = await Promise.all([
      import("./mcp-session.ts"),
      import("./mcp-access.ts"),
    ]);
    const { secretsDir, validateUrl: validate } = this.#options;
    try {
      const dir = mcpOAuthDir(secretsDir);
      const session = await McpSession.open({ serverName: name, ...server, dir, validate });
      const tools = session.tools.map((tool) => this.#toolOf(name, server, tool));
      session.onClosed(() => {
        if (this.#connections.get(name)?.session === session) this.#connections.delete(name);
      });
      this.#connections.set(name, { server, session, tools });
      return undefined;
    } catch (error) {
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
    try {
      return await connection.session.call(request, signal);
    } catch (error) {
      if (signal.aborted) throw error;
      if (connection.session.hasSentTooMuch) {
        connection.successor ??= this.#reconnect(serverName, connection);
        await connection.successor;
        throw new Error(
          `${serverName} answered with more than ${MAX_ANSWER_BYTES / 1e6} MB, which was not taken.`,
        );
      }
      connection.hasFailed = true;
      if (!connection.session.isForgotten(error)) throw error;
      connection.successor ??= this.#reconnect(serverName, connection);
      const successor = await connection.successor;
      if (!successor) throw error;
      return await successor.session.call(request, signal);
    }
  }

  async #reconnect(name: string, { server }: Connection): Promise<Connection | undefined> {
    // The old connection stays open: other calls may still get their answers there.
    this.#connections.delete(name);
    await this.#connect(name, server);
    return this.#connections.get(name);
  }
}

/**
 * Drops tools whose shortened names collide. Only the first could be called, and providers reject
 * duplicates.
 */
function withDistinctNames(tools: readonly Tool[]): Tool[] {
  return Array.from(Map.groupBy(tools, ({ name }) => name).values(), ([first]) => first!);
}

/** How a question names a tool: short and on one line, so that it can't rewrite the question. */
function labelOf({ title, name }: ServerTool): string {
  return (title ?? name).replace(/[\s\p{C}“”"]+/gu, " ").slice(0, MAX_TOOL_NAME_LENGTH);
}

/** Prefixes a tool's name with its server's. The chat strips the prefix for display. */
function toolName(serverName: string, name: string): string {
  return `mcp__${serverName}__${name}`.replace(/[^\w-]/g, "_").slice(0, MAX_TOOL_NAME_LENGTH);
}
