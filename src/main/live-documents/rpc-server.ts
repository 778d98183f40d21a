import { once } from "node:events";
import { chmodSync } from "node:fs";
import { lstat, rm } from "node:fs/promises";
import { createServer, type Server, type Socket } from "node:net";
import { promisify } from "node:util";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { unlessMissing } from "@kyr/node-kit/files.ts";
import { jsonLine } from "@kyr/node-kit/json-line.ts";
import { onLine } from "@kyr/node-kit/line-splitter.ts";
import type { RpcParams } from "./rpc-params.ts";

/** The size of a socket address by platform, in bytes, including its terminating NUL. */
const SUN_PATH_CAP_BYTES: Partial<Record<NodeJS.Platform, number>> = {
  darwin: 104,
  linux: 108,
};

/** Throws when the platform would cut the socket's path short. */
export function assertSocketPathFitsPlatformCap(socketPath: string, platform: NodeJS.Platform) {
  const cap = SUN_PATH_CAP_BYTES[platform];
  const bytes = Buffer.byteLength(socketPath);
  if (cap === undefined || bytes < cap) return;
  throw new Error(
    `live-document socket path is ${bytes} bytes, at or over the ${cap}-byte sun_path cap on ${platform} (which counts the NUL terminator, so ${cap - 1} is the most this path may use): "${socketPath}"`,
  );
}

interface RpcRequest {
  id: string;
  method: string;
  params: RpcParams;
}

/** Parses one request line. Parameters that are not an object count as empty. */
function parseRpcRequest(line: string): RpcRequest {
  const request: unknown = JSON.parse(line);
  if (!isRecord(request)) {
    throw new Error(`the live-document socket sent a line that is not a JSON object: ${line}`);
  }
  const [id, method] = ["id", "method"].map((field) => {
    const value = request[field];
    if (typeof value === "string") return value;
    throw new Error(`the live-document socket sent a request with no string "${field}": ${line}`);
  }) as [string, string];
  return { id, method, params: isRecord(request.params) ? request.params : {} };
}

function isRecord(value: unknown): value is RpcParams {
  return typeof value === "object" && value !== null;
}

/** Where a server listens and what it does with requests. */
export interface RpcServerOptions {
  socketPath: string;
  /** Returns a request's result or throws its error. Requests run concurrently. */
  dispatch(method: string, params: RpcParams): unknown;
  /** Called when the socket fails after the start. The server closes itself. */
  onRuntimeError?: ((error: Error) => void) | undefined;
}

/** Serves JSON lines on a socket that only this user can open. Resolves once it listens. */
export async function startRpcServer(options: RpcServerOptions) {
  const { socketPath, dispatch } = options;
  const connections = new Set<Socket>();
  const server = createServer((connection) => {
    connections.add(connection);
    connection.on("close", () => connections.delete(connection));
    connection.on("error", () => connection.destroy());
    onLine(connection, (line) => void answer(connection, line, dispatch));
  });
  await listen(server, socketPath);

  let closing: Promise<void> | undefined;
  async function shutDown(): Promise<void> {
    for (const connection of connections) connection.destroy();
    connections.clear();
    await promisify(server.close).call(server);
    await removeSocket(socketPath);
  }
  const close = () => (closing ??= shutDown());

  server.on("error", (error) => {
    if (closing) {
      console.error("[live-document-host] socket error while shutting down", error);
      return;
    }
    console.error(
      "[live-document-host] socket error after start; closing the host, scripts will route headless",
      error,
    );
    close().catch((failure) =>
      console.error("[live-document-host] failed to close cleanly after a runtime error", failure),
    );
    options.onRuntimeError?.(error);
  });
  return { close };
}

async function listen(server: Server, socketPath: string): Promise<void> {
  try {
    await removeSocket(socketPath);
    await once(server.listen(socketPath), "listening");
    // Methods that take a handle need no token, so the file's mode is their only protection.
    chmodSync(socketPath, 0o600);
  } catch (cause) {
    server.close();
    const reason = (cause as NodeJS.ErrnoException).code ?? describeError(cause);
    throw new Error(`failed to bind the live-document socket at "${socketPath}": ${reason}`, {
      cause,
    });
  }
}

/** Leaves any other kind of file alone: the path can come from the environment. */
async function removeSocket(path: string): Promise<void> {
  if ((await unlessMissing(lstat(path)))?.isSocket()) await rm(path, { force: true });
}

async function answer(
  connection: Socket,
  line: string,
  dispatch: RpcServerOptions["dispatch"],
): Promise<void> {
  if (line.trim() === "") return;
  let request: RpcRequest;
  try {
    request = parseRpcRequest(line);
  } catch {
    // The parser's message quotes the line, which may hold a token or a document.
    console.error(`[live-document-host] ignored a line that is no request (${line.length} chars)`);
    return;
  }
  const { id, method, params } = request;
  let reply: string;
  try {
    reply = jsonLine({ id, result: await dispatch(method, params) });
  } catch (error) {
    reply = jsonLine({ id, error: describeError(error) });
  }
  if (connection.writable) connection.write(reply);
}
