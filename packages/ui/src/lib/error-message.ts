import { presentIpcError } from "@kyr/desktop-protocol/present-ipc-error.ts";

/** One sentence to show for a failure. */
export function errorMessage(value: unknown): string {
  const { headline, detail = headline } = presentIpcError(value);
  return detail;
}
