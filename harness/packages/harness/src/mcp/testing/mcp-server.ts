import { AuthorizationServer } from "./authorization-server.ts";
import { startRoutes, type TestReply, type TestRequest } from "./test-routes.ts";

export interface TestTool {
  name: string;
  description?: string;
  inputSchema: { type: "object"; properties?: object };
  annotations?: { readOnlyHint?: boolean };
  /** Gives the text of the result, or throws for a result that tells of a failure. */
  call: (args: Record<string, unknown>) => string;
}

/**
 * Starts an MCP server that lives as long as the test, with a sign-in at the same address. Tests may
 * change `settings` at any time.
 */
export async function startMcpServer({
  needsSignIn = false,
  tools = [],
}: {
  needsSignIn?: boolean;
  tools?: TestTool[];
} = {}) {
  const settings = { needsSignIn };
  const signIn = new AuthorizationServer();
  const { origin, requests } = await startRoutes((at) => ({
    ...signIn.routes(at),
    "GET /.well-known/oauth-protected-resource/mcp": () => ({
      json: { resource: `${at}/mcp`, authorization_servers: [at] },
    }),
    "POST /mcp": (request) => {
      const isRefused = settings.needsSignIn && !signIn.accepts(request.headers.authorization);
      return isRefused ? { status: 401 } : answerMessage(request, tools);
    },
    // It sends nothing of its own accord.
    "GET /mcp": () => ({ status: 405 }),
  }));
  return { url: `${origin}/mcp`, requests, settings, signIn };
}

/** Admits test servers, where the app admits public addresses alone. */
export async function admitTestServers(url: string): Promise<URL> {
  const parsed = new URL(url);
  if (parsed.hostname === "127.0.0.1") return parsed;
  throw new Error(`${url} is no test server`);
}

function answerMessage({ body }: TestRequest, tools: readonly TestTool[]): TestReply {
  const { id, method, params } = JSON.parse(body);
  if (id === undefined) return { status: 202 };
  const result = resultOf(method, params, tools);
  if (result) return { json: { jsonrpc: "2.0", id, result } };
  return { json: { jsonrpc: "2.0", id, error: { code: -32601, message: "Method not found" } } };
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

function callTool(tool: TestTool, args: Record<string, unknown>): object {
  try {
    return { content: [{ type: "text", text: tool.call(args) }] };
  } catch (error) {
    return { content: [{ type: "text", text: String(error) }], isError: true };
  }
}
