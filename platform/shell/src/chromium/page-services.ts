import { readFileSync } from "node:fs";
import type { Protocol } from "devtools-protocol/types/protocol.js";
import { startBridgeContext } from "../page-scripts/bridge-context.ts";
import { startFrameGuard } from "../page-scripts/frame-guard.ts";
import { createMessageOrder } from "../page-scripts/message-order.ts";
import { startPageWorld } from "../page-scripts/page-world.ts";
import { callText } from "../page-scripts/script-text.ts";
import { createValueCoding } from "../page-scripts/value-coding.ts";
import { createWorldLink } from "../page-scripts/world-link.ts";
import type { PageSettings } from "../window.ts";
import { type AddressMap, TRANSFER_PATH } from "./addresses.ts";
import type { MessageRouter } from "./page-messages.ts";
import type { RequestRules } from "./request-rules.ts";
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
  pageCrashed(): void;
}

/** A script of the shell, for the page's own context or for the bridge context. */
export interface PageScript {
  source: string;
  isBridge: boolean;
}

/** The scripts that run in each new document of a frame, in this order. */
export function scriptsOf(
  settings: PageSettings,
  isMainFrame: boolean,
  services: PageServices,
): PageScript[] {
  const guard = callText(startFrameGuard, {
    accelerators: services.accelerators(),
    devTools: settings.devTools,
  });
  const scripts = [{ source: guard, isBridge: true }];
  return isMainFrame ? [...bridgeScriptsOf(settings, services), ...scripts] : scripts;
}

function bridgeScriptsOf({ bridgeScript }: PageSettings, services: PageServices): PageScript[] {
  const secret = `kyr-${crypto.randomUUID()}`;
  const page = callText(startPageWorld, {
    secret,
    schemes: services.schemes(),
    worldLink: createWorldLink,
  });
  const bridge = callText(startBridgeContext, {
    secret,
    platform: process.platform,
    transferPath: TRANSFER_PATH,
    valueCoding: createValueCoding,
    messageOrder: createMessageOrder,
    worldLink: createWorldLink,
  });
  const script = bridgeScript === undefined ? "" : readFileSync(bridgeScript, "utf8");
  return [
    { source: page, isBridge: false },
    { source: `${bridge};\nif (globalThis.kyrBridgeContext) {\n${script}\n}`, isBridge: true },
  ];
}
