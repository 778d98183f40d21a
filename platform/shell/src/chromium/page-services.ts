import { randomUUID } from "node:crypto";
import { readFileSync } from "node:fs";
import { keyChord } from "@kyr/node-kit/key-chord.ts";
import { createMessageAllowance } from "@kyr/node-kit/message-allowance.ts";
import type { Protocol } from "devtools-protocol/types/protocol.js";
import { type Download, startBridgeContext } from "../page-scripts/bridge-context.ts";
import { confineEmbeddedFrame } from "../page-scripts/embedded-frame.ts";
import { fetchTransfer } from "../page-scripts/fetch-transfer.ts";
import { startFloodGuard } from "../page-scripts/flood-guard.ts";
import { startFocusGuard } from "../page-scripts/focus-guard.ts";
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
import { answerFileChoosers } from "./file-choosers.ts";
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
  /** The chords of the application menu. */
  accelerators(): string[];
  emulatedMedia(): Protocol.Emulation.SetEmulatedMediaRequest;
  /** Asks where to save a download, from this folder on. */
  saveDownload(download: Download, folder: string | undefined): void;
  /** Asks the person for a file that a page may read. */
  chooseFile(): Promise<string | undefined>;
  pageCrashed(): void;
}

/** A script of the shell, for the page's own context or for the bridge context. */
interface PageScript {
  source: string;
  isBridge: boolean;
}

/** What a target shows, and who decides on the requests of its frames. */
interface TargetUse {
  /** The window's own document, the main frame of a page, or a frame that a page embeds. */
  kind: "window" | "page" | "embedded";
  settings: PageSettings;
  frames: FrameRequests;
}

/** How many messages the frames of one origin may send to another document. */
const MESSAGES_PER_SECOND = 2000;

const REOPENED_EVENT = "kyr-document-reopened";

/** Sets up a target that waits for the debugger, and every document that it will show. */
export function prepareTarget(
  session: DevToolsSession,
  { kind, settings, frames }: TargetUse,
  services: PageServices,
): void {
  session.post("Page.enable");
  session.post("Emulation.setEmulatedMedia", services.emulatedMedia());
  const guard = callText(startFrameGuard, {
    accelerators: services.accelerators(),
    keyChord,
    isMac: process.platform === "darwin",
    devTools: settings.devTools,
    reopenedEvent: REOPENED_EVENT,
  });
  const scripts = kind === "page" ? bridgeScriptsOf(settings, services) : [];
  const { runsForeignScripts = false } = settings;
  const isForeign = kind === "embedded" || runsForeignScripts;
  // A page's frame belongs to the window's document until it has loaded, and gets the focus guard only then.
  const focusGuard =
    kind === "window"
      ? ""
      : `${callText(startFocusGuard, { reopenedEvent: REOPENED_EVENT, runsForeignScripts })};`;
  scripts.push({ source: `${focusGuard}\n${guard}`, isBridge: true });
  if (kind !== "embedded") {
    const source = callText(startFloodGuard, {
      messagesPerSecond: MESSAGES_PER_SECOND,
      createMessageAllowance,
    });
    scripts.push({ source, isBridge: true });
  }
  if (isForeign) {
    const source = callText(confineEmbeddedFrame, {
      reopenedEvent: REOPENED_EVENT,
      finishesCopies: kind !== "embedded",
    });
    scripts.push({ source, isBridge: false });
    session.post("Emulation.setDocumentCookieDisabled", { disabled: true });
    answerFileChoosers(session, services.chooseFile);
  }
  for (const { source, isBridge } of scripts) {
    const worldName = isBridge ? BRIDGE_WORLD : undefined;
    session.post("Page.addScriptToEvaluateOnNewDocument", { source, worldName });
  }
  addPostBinding(session, kind);
  services.requests.apply(session, frames);
}

/** Gives the shell's scripts `kyrPost`, their way to the main process. */
function addPostBinding(session: DevToolsSession, kind: TargetUse["kind"]): void {
  const executionContextName = kind === "window" ? undefined : BRIDGE_WORLD;
  const add = () => session.post("Runtime.addBinding", { name: "kyrPost", executionContextName });
  if (kind === "embedded") {
    // With the Runtime domain on, every console message of an untrusted frame would load the pipe
    // that all pages share. Without it, a binding reaches only the contexts that exist already.
    session.on("Page.frameAttached", add);
    session.on("Page.frameNavigated", add);
  } else {
    session.post("Runtime.enable");
    add();
  }
}

function bridgeScriptsOf(
  { bridgeScript, savesDownloads = false, runsForeignScripts = false }: PageSettings,
  services: PageServices,
): PageScript[] {
  const secret = `kyr-${randomUUID()}`;
  const page = callText(startPageWorld, {
    secret,
    schemes: services.schemes(),
    toBrowser: browserAddress,
    worldLink: createWorldLink,
  });
  const bridge = callText(startBridgeContext, {
    secret,
    transferPath: TRANSFER_PATH,
    uploadPrefix: services.transfers.bridgePrefix,
    savesDownloads,
    runsForeignScripts,
    createEncoder,
    createDecoder,
    createValuePacking,
    fetchTransfer,
    messageOrder: createMessageOrder,
    worldLink: createWorldLink,
  });
  const script = bridgeScript === undefined ? "" : readFileSync(bridgeScript, "utf8");
  return [
    { source: page, isBridge: false },
    { source: `${bridge};\nif (globalThis.kyrBridgeContext) {\n${script}\n}`, isBridge: true },
  ];
}
