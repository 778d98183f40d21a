import { readFileSync } from "node:fs";
import type { Protocol } from "devtools-protocol/types/protocol.js";
import { type Download, startBridgeContext } from "../page-scripts/bridge-context.ts";
import { startFrameGuard } from "../page-scripts/frame-guard.ts";
import { createMessageOrder } from "../page-scripts/message-order.ts";
import { startPageWorld } from "../page-scripts/page-world.ts";
import { callText } from "../page-scripts/script-text.ts";
import { createDecoder, createEncoder } from "../page-scripts/value-coding.ts";
import { createValuePacking } from "../page-scripts/value-packing.ts";
import { createWorldLink } from "../page-scripts/world-link.ts";
import type { PageSettings } from "../window.ts";
import { type AddressMap, browserAddress, TRANSFER_PATH } from "./addresses.ts";
import type { DevToolsSession } from "./devtools.ts";
import { BRIDGE_WORLD } from "./frame-registry.ts";
import type { MessageRouter } from "./page-messages.ts";
import type { FrameRequests, RequestRules } from "./request-rules.ts";
import type { BrowserSession } from "./shell-session.ts";
import type { Transfers } from "./transfers.ts";

/** What all pages share. */
export interface PageServices {
  readonly addresses: AddressMap;
  readonly transfers: Transfers;
  readonly requests: RequestRules;
  readonly messages: MessageRouter;
  readonly session: BrowserSession;
  schemes(): string[];
  /** The key combinations of the application menu. */
  accelerators(): string[];
  emulatedMedia(): Protocol.Emulation.SetEmulatedMediaRequest;
  saveDownload(download: Download): void;
  pageCrashed(): void;
}

/** A script of the shell, for the page's own context or for the bridge context. */
interface PageScript {
  source: string;
  isBridge: boolean;
}

/** What a target shows, and who answers for the requests of its frames. */
export interface TargetUse {
  settings: PageSettings;
  /** Only a page's own document has a bridge: not the window's around it, nor the frames in it. */
  hasBridge: boolean;
  frames: FrameRequests;
}

/** Prepares the conversation with a target that is held back, and each document that it will show. */
export function prepareTarget(
  session: DevToolsSession,
  { settings, hasBridge, frames }: TargetUse,
  services: PageServices,
): void {
  session.post("Page.enable");
  session.post("Runtime.enable");
  session.post("Emulation.setEmulatedMedia", services.emulatedMedia());
  const guard = callText(startFrameGuard, {
    accelerators: services.accelerators(),
    devTools: settings.devTools,
  });
  const bridge = hasBridge ? bridgeScriptsOf(settings, services) : [];
  for (const { source, isBridge } of [...bridge, { source: guard, isBridge: true }]) {
    const worldName = isBridge ? BRIDGE_WORLD : undefined;
    session.post("Page.addScriptToEvaluateOnNewDocument", { source, worldName });
  }
  services.requests.apply(session, frames);
}

function bridgeScriptsOf(
  { bridgeScript, savesDownloads = false }: PageSettings,
  services: PageServices,
): PageScript[] {
  const secret = `kyr-${crypto.randomUUID()}`;
  const page = callText(startPageWorld, {
    secret,
    schemes: services.schemes(),
    toBrowser: browserAddress,
    worldLink: createWorldLink,
  });
  const bridge = callText(startBridgeContext, {
    secret,
    platform: process.platform,
    transferPath: TRANSFER_PATH,
    uploadPrefix: services.transfers.bridgePrefix,
    savesDownloads,
    createEncoder,
    createDecoder,
    createValuePacking,
    messageOrder: createMessageOrder,
    worldLink: createWorldLink,
  });
  const script = bridgeScript === undefined ? "" : readFileSync(bridgeScript, "utf8");
  return [
    { source: page, isBridge: false },
    { source: `${bridge};\nif (globalThis.kyrBridgeContext) {\n${script}\n}`, isBridge: true },
  ];
}
