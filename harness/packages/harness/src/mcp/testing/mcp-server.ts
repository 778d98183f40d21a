import type { UrlGuard } from "../url-guard.ts";
import { AuthorizationServer } from "./authorization-server.ts";
import { startRoutes, type TestReply, type TestRequest } from "./test-routes.ts";

export interface TestTool {
  name: string;
  title?: string;
  description?: string;
  inputSchema: { type: "object"; properties?: object };
  outputSchema?: { type: "object"; properties?: object };
  annotations?: { readOnlyHint?: boolean };
  /** Returns the result, throws to produce an error result, or returns undefined to leave the call waiting. */
  call: (args: Record<string, unknown>) => string | object[] | { content: object[] } | undefined;
}

/** The address by which the app knows a test server, and where the server really listens. */
export interface TestServerPlace {
  url: string;
  origin: string;
}

/**
 * Starts an MCP server that lives as long as the test, with a sign-in at the same address. Tests may
 * change `settings` at any time.
 */
export async function startMcpServer({
  host = "mcp.example",
  needsSignIn = false,
  tools = [],
  hasEndlessTools = false,
  streamsAnswers = false,
  isSilentAfterGreeting = false,
}: {
  /** The app takes public addresses alone, so the server has one; see `admitServers`. */
  host?: string;
  needsSignIn?: boolean;
  tools?: TestTool[];
  /** Behind each page of the tools there is another. */
  hasEndlessTools?: boolean;
  /** Each answer comes as an event stream. */
  streamsAnswers?: boolean;
  /** The notice that follows the greeting is never acknowledged. */
  isSilentAfterGreeting?: boolean;
} = {}) {
  const settings = { needsSignIn };
  const signIn = new AuthorizationServer(`https://${host}`);
  const url = `https://${host}/mcp`;
  const { origin, requests } = await startRoutes({
    ...signIn.routes,
    "GET /.well-known/oauth-protected-resource/mcp": () => ({
      json: { resource: url, authorization_servers: [`https://${host}`] },
    }),
    "POST /mcp": (request) => {
      const isRefused = settings.needsSignIn && !signIn.accepts(request.headers.authorization);
      if (isRefused) return { status: 401 };
      if (isSilentAfterGreeting && !request.body.includes('"initialize"')) return undefined;
      const reply = answerMessage(request, tools, hasEndlessTools);
      return streamsAnswers && reply?.json ? streamed(reply.json) : reply;
    },
    // The server offers no event stream.
    "GET /mcp": () => ({ status: 405 }),
  });
  return { url, origin, requests, settings, signIn };
}

/** The guard for tests: it leads requests to where these servers listen, and admits no others. */
export function admitServers(...places: readonly TestServerPlace[]): UrlGuard {
  return async (address) => {
    const { origin, pathname, search } = new URL(address);
    const place = places.find(({ url }) => new URL(url).origin === origin);
    if (place) return new URL(pathname + search, place.origin);
    throw new Error(`${address} is no test server`);
  };
}

function answerMessage(
  { body }: TestRequest,
  tools: readonly TestTool[],
  hasEndlessTools: boolean,
): TestReply | undefined {
  const { id, method, params } = JSON.parse(body);
  if (id === undefined) return { status: 202 };
  const result = resultOf(method, params, tools);
  if (method === "tools/list" && hasEndlessTools) Object.assign(result!, { nextCursor: "more" });
  if (result) return { json: { jsonrpc: "2.0", id, result } };
  if (method === "tools/call") return undefined;
  return { json: { jsonrpc: "2.0", id, error: { code: -32601, message: "Method not found" } } };
}

function streamed(message: unknown): TestReply {
  const headers = { "content-type": "text/event-stream" };
  return { headers, text: `data: ${JSON.stringify(message)}\n\n` };
}

function resultOf(
  method: string,
  params: { protocolVersion: string; name: string; arguments?: Record<string, unknown> },
  tools: readonly TestTool[],
): object | undefined {
  switch (method) {
    case "initialize":
      return {
        protocolVersion: params.protocolVersion,
        capabilities: { tools: {} },
        serverInfo: { name: "test", version: "1" },
      };
    case "tools/list":
      return { tools: tools.map(({ call: _call, ...tool }) => tool) };
    case "tools/call":
      return callTool(tools.find(({ name }) => name === params.name)!, params.arguments ?? {});
    default:
      return undefined;
  }
}

function callTool(tool: TestTool, args: Record<string, unknown>): object | undefined {
  try {
    const result = tool.call(args);
    if (typeof result === "string") return { content: [{ type: "text", text: result }] };
    return Array.isArray(result) ? { content: result } : result;
  } catch (error) {
    return { content: [{ type: "text", text: String(error) }], isError: true };
  }
}
