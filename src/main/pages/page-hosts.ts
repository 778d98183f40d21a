import { SERVICE_ADDRESSES } from "@kyr/agent-protocol/service-addresses.ts";

/** The outside hosts that pages may reach, each with its port when that is not its scheme's own. */
export const PAGE_HOSTS = {
  get api() {
    return hostOf(SERVICE_ADDRESSES.cloudApi);
  },
  pagewellCdn: hostOf(SERVICE_ADDRESSES.pagewellCdn),
  inkwrightCdn: hostOf(SERVICE_ADDRESSES.inkwrightCdn),
  sdkTelemetry: hostOf(SERVICE_ADDRESSES.sdkTelemetry),
} as const;

function hostOf(address: string): string {
  return new URL(address).host;
}
