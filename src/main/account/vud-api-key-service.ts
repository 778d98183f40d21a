/*
 * Keeps one API key in a JSON file and tells listeners where the key in use comes from. Reading
 * goes from the raw file through a schema check to a trimmed key, and the status is derived from
 * that on each call, so nothing is cached between calls. Storing and removing a key both change
 * the file first, then compute the status afresh and publish it to subscribers.
 */
import { chmodSync, existsSync, mkdirSync, rmSync } from "node:fs";
import { dirname } from "node:path";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { VudApiKeyStatus } from "@kyr/desktop-protocol/records.ts";
import { hasVudKey, type VudEnvironment } from "@kyr/harness/llm/vud-client.ts";
import { readSecretJson, writeSecretJson } from "@kyr/node-kit/secret-file.ts";
import { z } from "zod";
import { StatusEmitter } from "./status-emitter.ts";

const recordSchema = z.object({ apiKey: z.string() });

/** The key is blank, so nothing was stored. */
export class EmptyVudApiKeyError extends Error {
  constructor() {
    super("setApiKey: the key is empty");
    this.name = "EmptyVudApiKeyError";
  }
}

/** Keeps the person's key for the citation judge. A key in the environment wins over the stored one. */
export class VudApiKeyService {
  readonly #file: string;
  readonly #environment: VudEnvironment;
  readonly #statuses = new StatusEmitter<VudApiKeyStatus>();

  constructor(options: { credentialFile: string; environment?: VudEnvironment }) {
    this.#file = options.credentialFile;
    this.#environment = options.environment ?? process.env;
  }

  onStatusChanged(listener: (status: VudApiKeyStatus) => void): () => void {
    return this.#statuses.subscribe(listener);
  }

  /** Whether there is a credential file, whatever it holds. */
  hasRecord(): boolean {
    return existsSync(this.#file);
  }

  /** The key in the credential file; undefined when there is none. */
  readStoredKey(): string | undefined {
    const record = this.#readRecord();
    if (record === undefined) return undefined;
    const { success, data } = recordSchema.safeParse(record);
    // A stored key of only spaces counts as no key, just as setApiKey refuses to store one.
    if (success) return data.apiKey.trim() || undefined;
    throw new Error(`the stored Vud key at ${this.#file} did not hold {"apiKey": string}`);
  }

  #readRecord(): unknown {
    try {
      return readSecretJson(this.#file);
    } catch (error) {
      const problem = error instanceof SyntaxError ? "is not valid JSON" : "could not be read";
      // The message built below already names the file, so a path at the front of the reason is
      // cut to avoid showing it twice.
      const reason = describeError(error).replace(`${this.#file}: `, "");
      throw new Error(`the stored Vud key at ${this.#file} ${problem}: ${reason}`, {
        cause: error,
      });
    }
  }

  async getStatus(): Promise<VudApiKeyStatus> {
    // Presence is checked apart from readability: a damaged file gives source "unset" with
    // storedPresent true, so a caller can tell it from a file that isn't there.
    const storedPresent = this.hasRecord();
    if (hasVudKey(this.#environment)) return { source: "environment", storedPresent };
    return { source: this.currentStoredKey() ? "stored" : "unset", storedPresent };
  }

  /**
   * The stored key, unless the environment overrides it. A damaged file is logged and treated as
   * absent.
   */
  currentStoredKey(): string | undefined {
    if (hasVudKey(this.#environment)) return undefined;
    try {
      return this.readStoredKey();
    } catch (error) {
      console.error(`vud-api-key-service: ${describeError(error)}`);
      return undefined;
    }
  }

  writeRecord(key: string): void {
    const folder = dirname(this.#file);
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    // mkdirSync applies its mode only to folders that it creates, so one that already existed is
    // narrowed here.
    chmodSync(folder, 0o700);
    writeSecretJson(this.#file, { apiKey: key }, process.pid);
  }

  async setApiKey(key: string): Promise<VudApiKeyStatus> {
    const trimmed = key.trim();
    if (trimmed === "") throw new EmptyVudApiKeyError();
    this.writeRecord(trimmed);
    return this.#statuses.publish(await this.getStatus());
  }

  async unsetApiKey(): Promise<VudApiKeyStatus> {
    // With force, removing a key that was never stored is no error, and the status is still
    // published.
    rmSync(this.#file, { force: true });
    return this.#statuses.publish(await this.getStatus());
  }
}
