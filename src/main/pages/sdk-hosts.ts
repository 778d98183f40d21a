import { join } from "node:path";
import {
  SERVICE_ADDRESS_SETTINGS,
  SERVICE_ADDRESSES,
  type ServiceAddresses,
} from "@kyr/agent-protocol/service-addresses.ts";
import { findMachineFont, type MachineFontStyle } from "@kyr/node-kit/machine-fonts.ts";
import type { HandlerResponse, ShellSession } from "@kyr/shell/session.ts";
import { IMMUTABLE, NOT_FOUND, readServedFile } from "./served-files.ts";

/** The subfolder of the build that stands in for each SDK's host. */
const SDK_FOLDERS = [
  ["pagewellCdn", "pagewell"],
  ["inkwrightCdn", "inkwright"],
] as const;

/** Files in a folder that is named by a hash never change. */
const HASHED_PATH = /^\/[\da-f]{16}\//;

/** Answers the Word engine's request for a font of this machine. */
async function fontFor(request: URLSearchParams): Promise<HandlerResponse> {
  const kind = request.get("font");
  const style: MachineFontStyle = {
    font: kind === "serif" || kind === "monospace" ? kind : "sans",
    bold: request.has("bold"),
    italic: request.has("italic"),
  };
  const skipped = Number(request.get("skipped"));
  const bytes = await findMachineFont(request.get("characters") ?? "", style, skipped);
  return bytes ? { status: 200, headers: { "Content-Type": "font/sfnt" }, body: bytes } : NOT_FOUND;
}

/** Answers the hosts of the two document SDKs from the build, unless a setting names a real host. */
export function installSdkHosts(
  session: Pick<ShellSession, "handleOrigin">,
  sdkFolder: string,
  addresses: ServiceAddresses = SERVICE_ADDRESSES,
): void {
  for (const [service, name] of SDK_FOLDERS) {
    if (addresses[service] !== SERVICE_ADDRESS_SETTINGS[service].fallback) continue;
    session.handleOrigin(addresses[service], async ({ url }) => {
      const { pathname, searchParams } = new URL(url);
      if (name === "inkwright" && pathname.endsWith("/font")) return fontFor(searchParams);
      const file = await readServedFile(join(sdkFolder, name), pathname);
      if (!file) return NOT_FOUND;
      const caching = HASHED_PATH.test(pathname) && IMMUTABLE;
      return { status: 200, headers: { ...file.headers, ...caching }, body: file.bytes };
    });
  }
}
