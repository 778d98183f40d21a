import { type ClientOptions, validateOptions } from "./client-options.ts";
import { sendRequest } from "./http.ts";
import type { RequestConfig } from "./request.ts";

/** The cloud document service. A client keeps no state, so that its operations may overlap. */
export class VeltraneClient {
  readonly #options: ClientOptions;

  /** Throws with a `ValidationError` when the options lack what a client needs. */
  constructor(options: ClientOptions) {
    validateOptions(options);
    this.#options = options;
  }

  /** @deprecated Use `getUsage`, which reports more. */
  async getAccountInfo(): Promise<unknown> {
    console.warn(
      "VeltraneClient.getAccountInfo() is deprecated; use VeltraneClient.getUsage(product) instead.",
    );
    return this.#requestJson({ method: "GET", endpoint: "/account/info" });
  }

  /** What the account has used of a product, in the service's own words. */
  async getUsage(product: string): Promise<unknown> {
    const endpoint = `/account/${encodeURIComponent(product)}/usage`;
    return this.#requestJson({ method: "GET", endpoint });
  }

  /** Makes an API token; the service defines the parameters and the reply. */
  async createToken(params: Readonly<Record<string, unknown>>): Promise<unknown> {
    return this.#requestJson({ method: "POST", endpoint: "/tokens", data: params });
  }

  async deleteToken(id: string): Promise<void> {
    await this.#requestJson({ method: "DELETE", endpoint: "/tokens", data: { id } });
  }

  async #requestJson(config: RequestConfig): Promise<unknown> {
    const { data } = await sendRequest(config, this.#options, "json");
    return data;
  }
}
