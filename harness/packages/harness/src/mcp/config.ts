import { describeError } from "@kyr/agent-protocol/errors.ts";
import { isJsonObject } from "@kyr/agent-protocol/wire.ts";
import { readIfPresent } from "@kyr/node-kit/files.ts";
import { assertUrlStaticallyAllowed } from "./url-guard.ts";

/**
 * The file that declares the remote MCP servers of the agent. The app writes it; the app and every
 * harness process read it.
 */

export interface DeclaredMcpServer {
  url: string;
  /** The server needs no sign-in. */
  public?: true;
}

export interface McpConfig {
  /** By name, in the order of the file. The record inherits no names. */
  servers: Record<string, DeclaredMcpServer>;
}

/**
 * Underscores are not allowed, because they separate the server's name from the tool's in the
 * agent's tool names.
 */
export const SERVER_NAME_PATTERN = /^[a-z0-9][a-z0-9-]*$/;

export function isMcpServerName(text: string): boolean {
  return SERVER_NAME_PATTERN.test(text);
}

/** Reads the declared servers; undefined when there is no file. */
export async function loadMcpConfig(path: string): Promise<McpConfig | undefined> {
  const bytes = await readIfPresent(path);
  return bytes ? parseMcpConfig(bytes.toString(), path) : undefined;
}

/** Throws at the first fault. `source` says in its message where the text is from. */
export function parseMcpConfig(text: string, source = "mcp.json"): McpConfig {
  const config = parseJson(text, source);
  if (!isJsonObject(config)) throw new Error(`${source}: top level must be a JSON object`);
  const unknown = unknownKeys(config, ["servers"]);
  if (unknown) {
    throw new Error(`${source}: unknown top-level key(s): ${unknown} (only "servers" is allowed)`);
  }
  if (!isJsonObject(config.servers)) {
    throw new Error(`${source}: "servers" must be an object mapping server name → server config`);
  }
  const servers: McpConfig["servers"] = Object.create(null);
  for (const [name, entry] of Object.entries(config.servers)) {
    if (!isMcpServerName(name)) {
      throw new Error(
        `${source}: server name ${JSON.stringify(name)} must match ${SERVER_NAME_PATTERN} (lowercase letters, digits and dashes; no underscores, which are the tool-name separator)`,
      );
    }
    const at = `${source}: server "${name}"`;
    if (!isJsonObject(entry)) throw new Error(`${at} must be an object`);
    const server = parseServer(at, entry);
    if (server !== "retired") servers[name] = server;
  }
  return { servers };
}

/** Reads one entry. `at` begins the message of a fault. */
export function parseServer(
  at: string,
  entry: Readonly<Record<string, unknown>>,
): DeclaredMcpServer | "retired" {
  if ("transport" in entry) {
    if (!isEarlierSignedInEntry(entry)) return "retired";
  } else {
    const unknown = unknownKeys(entry, SERVER_KEYS);
    if (unknown) {
      throw new Error(
        `${at}: unknown key(s): ${unknown} (an entry is a "url", and "public" when it needs no sign-in)`,
      );
    }
  }
  const { url, public: isPublic } = entry;
  if (typeof url !== "string") throw new Error(`${at} "url" must be a string`);
  try {
    assertUrlStaticallyAllowed(url);
  } catch (cause) {
    throw new Error(`${at}: ${describeError(cause)}`, { cause });
  }
  if (isPublic === undefined) return { url };
  if (isPublic === true) return { url, public: true };
  throw new Error(`${at} "public" must be true when present (got ${JSON.stringify(isPublic)})`);
}

const SERVER_KEYS = ["url", "public"];
const EARLIER_SIGNED_IN_KEYS = ["transport", "url", "auth", "headers", "envHeaders"];

/**
 * Whether an entry in the earlier format, which named the transport and the kind of sign-in, uses
 * ones that are still supported.
 */
function isEarlierSignedInEntry(entry: Readonly<Record<string, unknown>>): boolean {
  const isEmpty = (value: unknown) =>
    value === undefined || (isJsonObject(value) && Object.keys(value).length === 0);
  return (
    entry.transport === "http" &&
    entry.auth === "oauth" &&
    !unknownKeys(entry, EARLIER_SIGNED_IN_KEYS) &&
    isEmpty(entry.headers) &&
    isEmpty(entry.envHeaders)
  );
}

function unknownKeys(record: object, known: readonly string[]): string {
  return Object.keys(record)
    .filter((key) => !known.includes(key))
    .join(", ");
}

function parseJson(text: string, source: string): unknown {
  try {
    return JSON.parse(text);
  } catch (cause) {
    throw new Error(`${source}: not valid JSON — ${describeError(cause)}`, { cause });
  }
}
