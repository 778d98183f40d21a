import type { Environment } from "@kyr/node-kit/environment.ts";
import type { ClientProduct } from "@kyr/tavri-client/request.ts";

/** Keys of the cloud service that a process is started with, in place of a sign-in. */

const TAVRI_KEY_ENV_VARS: Readonly<Record<ClientProduct, string>> = {
  processor: "VELTRANE_TAVRI_PROCESSOR_API_KEY",
  extraction: "VELTRANE_TAVRI_EXTRACTION_API_KEY",
};

export function staticKey(env: Environment, product: ClientProduct): string | undefined {
  return env[TAVRI_KEY_ENV_VARS[product]] || undefined;
}

/** Whether there is a key for any product. */
export function hasStaticTavriKey(env: Environment = process.env): boolean {
  return staticKey(env, "processor") !== undefined || staticKey(env, "extraction") !== undefined;
}
