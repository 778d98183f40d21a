import type { TavriRefusal } from "@kyr/desktop-protocol/products.ts";
import type { CredentialProvider } from "@kyr/tavri-client/client-options.ts";
import { expireCachedAccessToken } from "./credentials.ts";
import { getToken } from "./get-token.ts";
import type { OAuthFlowConfig } from "./oauth-config.ts";

/** Gives the cloud client the tokens of the sign-in, and refreshes them when the server asks for it. */
export class OAuthCredentialProvider implements CredentialProvider {
  readonly #config: OAuthFlowConfig;
  readonly #onRefused: ((refusal: TavriRefusal) => unknown) | undefined;

  constructor(config: OAuthFlowConfig, onRefused?: (refusal: TavriRefusal) => unknown) {
    this.#config = config;
    this.#onRefused = onRefused;
  }

  /** The same for every product. */
  token(): Promise<string> {
    return getToken(this.#config);
  }

  invalidate(): Promise<void> {
    return expireCachedAccessToken(this.#config);
  }

  canRefresh(): boolean {
    return true;
  }

  /** Reports that the service refused a request for lack of balance. */
  async refused(refusal: TavriRefusal): Promise<void> {
    await this.#onRefused?.(refusal);
  }
}
