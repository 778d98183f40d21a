import { renderScreen } from "@kyr/agent-ui/testing/render-screen.tsx";
import type { DesktopScript, ScriptedDesktop } from "@kyr/agent-ui/testing/scripted-desktop.ts";
import type { AgentDescriptor } from "@kyr/desktop-protocol/records.ts";
import { vi } from "vitest";
import { page } from "vitest/browser";
import { App } from "../app.tsx";
import { freshWindow, WITHOUT_VIEWERS } from "./fresh-window.ts";

/** Renders the whole main window for a person who may use it, over a scripted main process. */
export async function openWindow(jobs: AgentDescriptor[], script: DesktopScript = {}) {
  const bridge = { onRequest: () => () => {} };
  vi.stubGlobal("kyrCanvasBridge", bridge);
  vi.stubGlobal("kyrDocumentBridge", bridge);
  localStorage.clear();
  await page.viewport(1440, 900);
  const desktop = freshWindow({
    listAgents: () => jobs,
    getAuthStatus: () => ({ signedIn: false, required: false }),
    fsExists: () => ({ exists: true, kind: "file" }),
    settleEdits: () => ({ status: "settled" }),
    ...WITHOUT_VIEWERS,
    ...script,
  });
  await renderScreen(<App />, desktop);
  return desktop;
}

/** Opens a PDF of the job that is called "a", as from outside the app. */
export function openPdf(desktop: ScriptedDesktop, docPath = "a.pdf") {
  desktop.emit({
    type: "external-document-open-requested",
    agentId: "a",
    docPath,
    readOnly: false,
  });
}
