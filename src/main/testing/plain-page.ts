import { fileURLToPath } from "node:url";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import type { CanvasHostRequest, TavriLiveDocumentRequest } from "@kyr/desktop-protocol/ipc.ts";
import { startLocalServer } from "@kyr/test-kit/local-server.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import type { Frame } from "playwright-core";
import { startApp } from "./running-app.ts";

/*
 * The built app with a plain page in place of its interface. The page saves and reloads only when a
 * test says so, which lets the test choose the order of events.
 */

declare const kyrIpc: DesktopClient;
declare const kyrDocumentBridge: {
  onRequest(handler: (request: TavriLiveDocumentRequest) => unknown): void;
};
declare const kyrCanvasBridge: {
  onRequest(handler: (request: CanvasHostRequest) => unknown): void;
};

/** What the page has as its global `plain`. */
export type PlainPage = ReturnType<typeof createPlainPage>;

/** Runs in the page as source text. */
function createPlainPage() {
  const editor = { text: "", saved: "", exports: [] as string[] };
  const canvasMessages: { type: string }[] = [];
  const events: { type: string }[] = [];
  kyrIpc.on((event) => events.push(event));

  kyrDocumentBridge.onRequest((request) => {
    if (request.op === "dirty") return editor.text !== editor.saved;
    if (request.op === "attention") return { cursor: { line: 4, column: 2 } };
    if (request.op === "markSaved") editor.saved = editor.exports[request.version]!;
    if (request.op !== "readBytes") return null;
    const version = editor.exports.push(editor.text) - 1;
    return { bytes: new TextEncoder().encode(editor.text), version };
  });

  kyrCanvasBridge.onRequest((request) => {
    if (request.op !== "render") throw new Error("The plain page only shows pages.");
    showPage(request.agentId, request.url);
    return { visible: true };
  });

  function showPage(agentId: string, url: string): void {
    const frame = document.createElement("iframe");
    frame.sandbox.add("allow-scripts", "allow-same-origin", "allow-forms");
    frame.style.cssText = "width: 700px; height: 95vh";
    frame.src = url;
    document.body.replaceChildren(frame);
    window.onmessage = async ({ data }) => {
      if (data.type === "canvas:viewer-announced") {
        const viewer = { docPath: data.docPath, kind: data.kind };
        await kyrIpc.announceCanvasViewer(agentId, data.pageId, viewer).catch(console.warn);
      }
      canvasMessages.push(data);
    };
  }

  async function open(agentId: string, docPath: string): Promise<void> {
    const { bytes, hasUnsavedEdits } = await kyrIpc.openDocumentBytes(agentId, docPath);
    editor.text = editor.saved = new TextDecoder().decode(bytes);
    const capabilities = ["current-bytes" as const];
    await kyrIpc.setLiveDocument({ agentId, docPath, kind: "inkwright", capabilities });
    if (hasUnsavedEdits) {
      // A test begins with what is on disk, as if the person had discarded the rest.
      await kyrIpc.settleEdits(true, docPath);
      return open(agentId, docPath);
    }
    await kyrIpc.setCanvasContext(agentId, {
      kind: "document",
      agentId,
      docPath,
      viewerKind: "markdown",
      tabs: [],
      activeTabId: "",
      visibility: { state: "visible" },
    });
  }

  return { editor, canvasMessages, events, open, showPage };
}

export type PlainApp = Awaited<ReturnType<typeof startPlainApp>>;

/** Starts the app with one job in this folder, whose model does what its prompts say. */
export async function startPlainApp(workspaceRoot: string, env: Record<string, string> = {}) {
  const server = await startLocalServer((_, response) => {
    response.writeHead(200, { "content-type": "text/html" });
    response.end(`<!doctype html><body><script>var plain = (${createPlainPage})();</script>`);
  });
  const program = import.meta.resolve("@kyr/harness-program/testing/scripted-program.ts");
  const app = await startApp({
    KYR_RENDERER_URL: `${server.origin}/index.html`,
    VELTRANE_HARNESS_BIN: fileURLToPath(program),
    XDG_CONFIG_HOME: temporaryFolder(),
    // Takes the place of a sign-in.
    VELTRANE_TAVRI_PROCESSOR_API_KEY: "test",
    ...env,
  });
  await app.page.evaluate(() => kyrIpc.setApiKey("sk-ant-test"));
  return {
    ...app,
    agentId: await createJob(app.page, workspaceRoot),
    socketPath: `${app.userData}/live-doc-${app.process.pid}.sock`,
    async close() {
      await app.close();
      await server.close();
    },
  };
}

/** Loads the page anew, with one job in another folder in place of all others. */
export async function startOver(app: PlainApp, workspaceRoot: string): Promise<PlainApp> {
  await app.page.evaluate(async () => {
    for (const { id } of await kyrIpc.listAgents()) await kyrIpc.deleteJob(id);
  });
  const reloaded = app.page.waitForNavigation();
  await app.page.evaluate(() => location.reload());
  await reloaded;
  return { ...app, agentId: await createJob(app.page, workspaceRoot) };
}

async function createJob(page: Frame, workspaceRoot: string): Promise<string> {
  const job = { title: "Test", workspaceRoot };
  return (await page.evaluate((job) => kyrIpc.createAgent(job), job)).id;
}
