import { mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import type { McpServer } from "@kyr/desktop-protocol/records.ts";
import { loadMcpConfig, type McpConfig, parseMcpConfig } from "@kyr/harness/mcp/config.ts";
import { atomicWrite } from "@kyr/node-kit/atomic-write.ts";
import { KeyedQueue } from "@kyr/node-kit/keyed-queue.ts";

/** The servers by name, in an object with no inherited keys. */
export type DeclaredServers = McpConfig["servers"];
export type ServerList = Readonly<Record<string, McpServer>>;

/** The file that declares the MCP servers. */
export class McpServerList {
  readonly #file: string;
  readonly #changes = new KeyedQueue();

  constructor(file: string) {
    this.#file = file;
  }

  /** Reads the list afresh. */
  async read(): Promise<DeclaredServers> {
    return (await loadMcpConfig(this.#file))?.servers ?? Object.create(null);
  }

  /** The list as the file would hold it. Throws when it could not be read back from there. */
  check(servers: ServerList): McpConfig {
    const entries = Object.entries(servers).map(([name, { url, public: isPublic }]) => [
      name,
      { url, ...(isPublic && { public: true }) },
    ]);
    const text = JSON.stringify({ servers: Object.fromEntries(entries) });
    return parseMcpConfig(text, "Could not save the servers");
  }

  /** Replaces the list, and returns it as it was written. Call it inside `change`. */
  async write(servers: ServerList): Promise<DeclaredServers> {
    const config = this.check(servers);
    await mkdir(dirname(this.#file), { recursive: true });
    await atomicWrite(this.#file, `${JSON.stringify(config, null, 2)}\n`);
    return config.servers;
  }

  /** Runs a change when the ones before it have ended, well or not. */
  change<T>(run: () => Promise<T>): Promise<T> {
    return this.#changes.run(this.#file, run);
  }
}
