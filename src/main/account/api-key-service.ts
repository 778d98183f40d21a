/*
 * Stores and clears one Anthropic key in a credentials file and tells subscribers what became of
 * it. The service holds no copy of the key or its status: `getStatus` asks the file on each call.
 * Both changes therefore write first, then read back and publish what the file now says.
 */
import type { TavriApiKeyStatus } from "@kyr/desktop-protocol/records.ts";
import { clearAnthropicApiKey, storeAnthropicApiKey } from "@kyr/harness/llm/provider-logins.ts";
import { anthropicCredentialStored } from "@kyr/harness/llm/provider-status.ts";
import { StatusEmitter } from "./status-emitter.ts";

/** The key is blank, so nothing was stored. */
export class EmptyApiKeyError extends Error {
  constructor() {
    super("setApiKey: the key is empty");
    this.name = "EmptyApiKeyError";
  }
}

/** Keeps the person's Anthropic API key in the file of model credentials. */
export class ApiKeyService {
  readonly #authFile: string;
  readonly #statuses = new StatusEmitter<TavriApiKeyStatus>();

  constructor(options: { authFile: string }) {
    this.#authFile = options.authFile;
  }

  onStatusChanged(listener: (status: TavriApiKeyStatus) => void): () => void {
    return this.#statuses.subscribe(listener);
  }

  async getStatus(): Promise<TavriApiKeyStatus> {
    return { source: anthropicCredentialStored(this.#authFile) ? "stored" : "unset" };
  }

  async assertAvailable(): Promise<void> {
    if ((await this.getStatus()).source === "stored") return;
    throw new Error("No Anthropic API key is available — enter one before starting a task.");
  }

  async setApiKey(key: string): Promise<TavriApiKeyStatus> {
    // Checked before the write, so a blank key leaves an already stored one in place and publishes
    // nothing. Other keys are handed on with their surrounding spaces.
    if (key.trim() === "") throw new EmptyApiKeyError();
    await storeAnthropicApiKey({ authFile: this.#authFile, apiKey: key });
    return this.#statuses.publish(await this.getStatus());
  }

  async unsetApiKey(): Promise<TavriApiKeyStatus> {
    await clearAnthropicApiKey({ authFile: this.#authFile });
    return this.#statuses.publish(await this.getStatus());
  }
}
