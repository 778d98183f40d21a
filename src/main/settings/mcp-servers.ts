import { readdir } from "node:fs/promises";
import { basename } from "node:path";
import type { McpServerListing } from "@kyr/desktop-protocol/results.ts";
import { isMcpServerName } from "@kyr/harness/mcp/config.ts";
import {
  mcpOAuthDir,
  signOutOfMcpServer,
  usableMcpOAuthRecord,
} from "@kyr/harness/mcp/oauth-records.ts";
import { probeMcpServer } from "@kyr/harness/mcp/probe.ts";
import { signInToMcpServer } from "@kyr/harness/mcp/sign-in.ts";
import type { UrlGuard } from "@kyr/harness/mcp/url-guard.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";
import { unlessMissing } from "@kyr/node-kit/files.ts";
import { resolveHarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";
import { type DeclaredServers, McpServerList, type ServerList } from "./mcp-server-list.ts";

/** The remote MCP servers that the person gives the agent, and the sign-ins to them. */
export interface McpServersService {
  list(): Promise<McpServerListing>;
  /** Replaces the whole list. Servers that go, or move to another address, lose their sign-in. */
  setUserServers(servers: ServerList): Promise<void>;
  /** Adds a server once it has answered and, where it asks for one, the person has signed in. */
  connect(name: string, url: string): Promise<void>;
  signIn(name: string): Promise<void>;
  /** Also gives up a connect or sign-in that is under way. The server stays on the list. */
  signOut(name: string): Promise<void>;
  /** Probes these public servers, and marks those that now require a sign-in. */
  markNeedingSignIn(names: readonly string[]): Promise<void>;
}

export interface McpServersOptions {
  /** Shows a page in the person's browser. */
  openBrowser: (url: string) => unknown;
  /** Checks where requests go, in place of the rule that admits public addresses alone. */
  validateUrl?: UrlGuard;
  /** Says where the harness home is. */
  env?: Environment;
}

/** Longest wait for a server's first answer, in milliseconds. */
const PROBE_TIMEOUT_MS = 15_000;

export function createMcpServersService({
  openBrowser,
  validateUrl,
  env = process.env,
}: McpServersOptions): McpServersService {
  const { mcpConfigFile, secretsDir } = resolveHarnessPaths(env).config;
  const serverList = new McpServerList(mcpConfigFile);
  const dir = mcpOAuthDir(secretsDir);
  const attempts = new Attempts();
  /** A token for the `connect` call that currently owns each name. */
  const connecting = new Map<string, object>();

  function runSignIn(serverName: string, serverUrl: string): Promise<void> {
    return attempts.run(serverName, serverUrl, (signal) =>
      signInToMcpServer({
        dir,
        serverName,
        serverUrl,
        openBrowser,
        signal,
        ...(validateUrl && { validateUrl }),
      }),
    );
  }

  return {
    async list() {
      const servers = Object.entries(await serverList.read()).map(([name, server]) => {
        const record = usableMcpOAuthRecord(dir, name);
        return {
          name,
          url: server.url,
          public: server.public === true,
          signedIn: record?.tokens !== undefined && record.serverUrl === server.url,
        };
      });
      return { servers };
    },

    setUserServers: (servers) =>
      serverList.change(async () => {
        serverList.check(servers);
        const before = await serverList.read();
        const after = await serverList.write(servers);
        attempts.abortWhere((name, url) => {
          // A server that is not listed yet is being connected: only another address ends that.
          const isDropped = !after[name] && before[name] !== undefined;
          return isDropped || (after[name] !== undefined && after[name].url !== url);
        });
        for (const name of await storedSignIns(dir)) {
          if (connecting.has(name)) continue;
          const record = usableMcpOAuthRecord(dir, name);
          const isKept = after[name] && (!record || record.serverUrl === after[name].url);
          if (!isKept) await signOutOfMcpServer(dir, name);
        }
      }),

    async connect(name, url) {
      serverList.check({ ...(await serverList.read()), [name]: { url } });
      const mark = {};
      connecting.set(name, mark);
      try {
        const answer = await attempts.run(name, url, (signal) =>
          probeNew(name, url, validateUrl, signal),
        );
        if (answer === "sign-in") await runSignIn(name, url);
        const server = { url, public: answer === "public" };
        await serverList.change(async () =>
          serverList.write({ ...(await serverList.read()), [name]: server }),
        );
      } finally {
        if (connecting.get(name) === mark) connecting.delete(name);
      }
    },

    async signIn(name) {
      const server = (await serverList.read())[name];
      if (!server) throw new Error(`"${name}" is not a declared MCP server.`);
      await runSignIn(name, server.url);
      await requireSignIn(serverList, [{ name, url: server.url }]);
    },

    signOut(name) {
      attempts.abort(name);
      return signOutOfMcpServer(dir, name);
    },

    async markNeedingSignIn(names) {
      const found = await findNeedingSignIn(await serverList.read(), names, validateUrl);
      await requireSignIn(serverList, found);
    },
  };
}

/**
 * Makes the function that handles the servers which a harness had to skip. It brings the list up to
 * date before it announces them.
 */
export function reportSkippedMcpServers(
  service: Pick<McpServersService, "markNeedingSignIn">,
  announce: (reason: SkipReason, serverNames: string[]) => void,
): (reason: SkipReason, serverNames: readonly string[]) => Promise<void> {
  return async (reason, serverNames) => {
    if (reason === "sign-in") {
      await service.markNeedingSignIn(serverNames).catch((error) => {
        console.error("[mcp] could not mark servers as needing a sign-in", error);
      });
    }
    announce(reason, [...serverNames]);
  };
}

type SkipReason = "sign-in" | "unreachable";

interface Attempt {
  serverUrl: string;
  controller: AbortController;
}

/** The probe or sign-in under way for each server. A new one ends the one before. */
class Attempts {
  readonly #running = new Map<string, Attempt>();

  async run<T>(
    name: string,
    serverUrl: string,
    work: (signal: AbortSignal) => Promise<T>,
  ): Promise<T> {
    this.abort(name);
    const attempt = { serverUrl, controller: new AbortController() };
    this.#running.set(name, attempt);
    try {
      return await work(attempt.controller.signal);
    } finally {
      if (this.#running.get(name) === attempt) this.#running.delete(name);
    }
  }

  abort(name: string): void {
    this.#running.get(name)?.controller.abort();
  }

  abortWhere(isOutdated: (name: string, serverUrl: string) => boolean): void {
    for (const [name, { serverUrl }] of this.#running) {
      if (isOutdated(name, serverUrl)) this.abort(name);
    }
  }
}

/** Probes a server that may be new to the list. */
async function probeNew(
  name: string,
  url: string,
  validateUrl: UrlGuard | undefined,
  signal: AbortSignal,
) {
  const timeout = AbortSignal.timeout(PROBE_TIMEOUT_MS);
  try {
    const answer = await probeMcpServer(url, validateUrl, AbortSignal.any([signal, timeout]));
    if (!signal.aborted) return answer;
  } catch (cause) {
    if (!signal.aborted) {
      if (!timeout.aborted) throw cause;
      const reason = `${new URL(url).host} did not answer within ${PROBE_TIMEOUT_MS / 1000} s`;
      throw new Error(`Could not connect to "${name}": ${reason}`, { cause });
    }
  }
  throw new Error(`Could not connect to "${name}": the connect was cancelled`);
}

/** Probes the public servers among `names`, and returns those that now ask for a sign-in. */
async function findNeedingSignIn(
  servers: DeclaredServers,
  names: readonly string[],
  validateUrl: UrlGuard | undefined,
): Promise<{ name: string; url: string }[]> {
  const found = [];
  for (const name of names) {
    const server = servers[name];
    if (!server?.public) continue;
    const timeout = AbortSignal.timeout(PROBE_TIMEOUT_MS);
    const answer = await probeMcpServer(server.url, validateUrl, timeout).catch(() => "none");
    if (answer === "sign-in") found.push({ name, url: server.url });
  }
  return found;
}

/** Lists public servers as asking for a sign-in, unless they have changed since. */
function requireSignIn(
  serverList: McpServerList,
  found: readonly { name: string; url: string }[],
): Promise<void> {
  return serverList.change(async () => {
    const servers = await serverList.read();
    const present = found.filter(({ name, url }) => isPublicAt(servers, name, url));
    if (present.length === 0) return;
    await serverList.write({
      ...servers,
      ...Object.fromEntries(present.map(({ name, url }) => [name, { url }])),
    });
  });
}

function isPublicAt(servers: DeclaredServers, name: string, url: string): boolean {
  return servers[name]?.public === true && servers[name].url === url;
}

/** The names of the servers that have a stored sign-in. */
async function storedSignIns(dir: string): Promise<string[]> {
  const files = (await unlessMissing(readdir(dir))) ?? [];
  return files
    .filter((file) => file.endsWith(".json"))
    .map((file) => basename(file, ".json"))
    .filter(isMcpServerName);
}
