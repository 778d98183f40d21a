import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { canonicalise } from "@kyr/agent-protocol/live-document-paths.ts";
import { FsBroker } from "@kyr/agent-runtime/files/fs-broker.ts";
import type { DesktopEvent } from "@kyr/desktop-protocol/events.ts";
import type { TavriLiveDocumentRequest } from "@kyr/desktop-protocol/ipc.ts";
import type { LiveDocumentAnnouncement } from "@kyr/desktop-protocol/records.ts";
import type { UnsavedChangesAnswer } from "@kyr/desktop-protocol/results.ts";
import { LiveHost } from "@kyr/harness-program/app/live-host.ts";
import { JoiningQueue } from "@kyr/node-kit/keyed-queue.ts";
import { resolveHarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";
import type { ShellPage } from "@kyr/shell/page.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { onTestFinished, vi } from "vitest";
import { createDocumentOpener } from "../api/document-reader.ts";
import { createWiringContext } from "../api/wiring-context.ts";
import { createDocumentMethods } from "../api/wiring-documents.ts";
import { createDiskRevisions } from "../live-documents/disk-revisions.ts";
import { attentionOnScreen, dirtyOnScreen } from "../live-documents/held-documents.ts";
import { KeptEdits } from "../live-documents/kept-edits.ts";
import { createLeaving } from "../live-documents/leaving.ts";
import {
  type LiveDocumentHostOptions,
  startLiveDocumentHost,
} from "../live-documents/live-document-host.ts";
import {
  keepAllEdits,
  type SaveOptions,
  saveOnScreen,
} from "../live-documents/live-document-save.ts";
import {
  createPageDocumentSource,
  type DocumentSource,
} from "../live-documents/page-document-source.ts";
import { createOutsideDocuments } from "../workspaces/external-links.ts";
import { createJobRegister } from "../workspaces/job-register.ts";

/** The thread that writes the copies of unsaved edits, which runs from its source here. */
export const COPY_THREAD = join(import.meta.dirname, "../live-documents/copy-thread.ts");

/** The id of the job whose workspace `startTestHost` makes. */
export const JOB = "job";

/** A PDF of one revision, or `earlier` with one more. It has only what the revision scanner reads. */
export function pdfRevision(content: string, earlier = "%PDF-1.7\n"): string {
  const body = `${earlier}% ${content}\n`;
  return `${body}xref\ntrailer\nstartxref\n${body.length}\n%%EOF\n`;
}

/** A page with an editor in it, behind a real page source. */
class TestEditor {
  text = "";
  changes = 0;
  savedAt = 0;
  /** Runs when the answer to a request is ready. It may delay it, or throw in its place. */
  beforeAnswer: (op: string) => unknown = () => {};
  readonly source;

  constructor(id: string) {
    this.source = createPageDocumentSource({
      id,
      onScreen: true,
      page: () => ({ id: 1, isDestroyed: () => false }) as ShellPage,
      transport: { connectPage() {}, requestDocument: (_, request) => this.#answer(request) },
    });
  }

  type(text: string): void {
    this.text = text;
    this.changes += 1;
  }

  async #answer(request: TavriLiveDocumentRequest): Promise<unknown> {
    const since = request.op === "dirty" ? (request.since ?? -1) : -1;
    const dirty = this.changes > Math.max(this.savedAt, since);
    const bytes = Buffer.from(this.text);
    const readBytes = { bytes, version: this.changes, isEmpty: this.text === "" };
    await this.beforeAnswer(request.op);
    if (request.op === "markSaved") this.savedAt = request.version;
    return { dirty, readBytes, attention: { tool: "typing" } }[request.op as string] ?? null;
  }
}

/** A workspace with these files, the host on a real socket, a harness's client and the desktop methods. */
export async function startTestHost(
  files: Record<string, string> = {},
  overrides: Partial<LiveDocumentHostOptions> = {},
) {
  const root = temporaryFolder();
  for (const [name, content] of Object.entries(files)) writeFileSync(join(root, name), content);
  const [ui, viewer] = [new TestEditor("ui"), new TestEditor("viewer")];
  const sources: DocumentSource[] = [ui.source, viewer.source];
  const events: DesktopEvent[] = [];
  const harnessPaths = resolveHarnessPaths({ VELTRANE_HARNESS_HOME: temporaryFolder() });
  const services = {
    harnessPaths,
    jobRegister: createJobRegister(harnessPaths.state.docbundlesDir),
    fsBroker: new FsBroker({ isLinkedRoot: () => false, scratchFor: () => undefined }),
    outsideDocuments: createOutsideDocuments(() => []),
    diskRevisions: createDiskRevisions(canonicalise),
    windowDocumentSource: ui.source,
    windowSources: [...sources],
    keptEdits: overrides.keptEdits ?? new KeptEdits(temporaryFolder(), COPY_THREAD),
    askAboutUnsavedChanges: vi.fn(
      async (_path: string, _problem?: string): Promise<UnsavedChangesAnswer> => "cancel",
    ),
    saveOnScreen: (options?: SaveOptions) => saveOnScreen(hostOptions, options),
    dirtyOnScreen: () => dirtyOnScreen(hostOptions),
    attentionOnScreen: () => attentionOnScreen(hostOptions),
    settleForPage: (mayAsk: boolean, givenUp?: string) =>
      leaving.settle({ mayAsk, givenUp, returnsConflicts: true }),
    keepEdits: () => keepAllEdits(hostOptions),
    agentManager: { postNotice: vi.fn(async () => {}), promptFromApplication: vi.fn() },
    broadcast: (event: DesktopEvent) => void events.push(event),
  };
  const context = createWiringContext(services);
  context.workspaceRootByAgent.set(JOB, root);
  const onSaved = vi.fn(async () => {});
  const onOverwritten = vi.fn();
  const hostOptions: LiveDocumentHostOptions = {
    socketPath: join(temporaryFolder(), "host.sock"),
    sources: () => sources,
    workspaceRootFor: async (agentId) => context.requireWorkspaceRoot(agentId),
    diskRevisions: services.diskRevisions,
    keptEdits: services.keptEdits,
    saves: new JoiningQueue(),
    resolveWritePath: (folder, subpath) => services.fsBroker.resolveForWrite(folder, subpath),
    resolveCaller: (token) => (token === "token" ? { agentId: JOB, workspaceRoot: root } : null),
    bundleService: async (agentId) => context.bundleServiceForAgent(agentId),
    onSaved,
    onOverwritten,
    ...overrides,
  };
  const { askAboutUnsavedChanges } = services;
  const homeFolder = temporaryFolder();
  const leaving = createLeaving({ ...hostOptions, askAboutUnsavedChanges, homeFolder });
  const host = await startLiveDocumentHost(hostOptions);
  onTestFinished(() => host.close());
  const client = new LiveHost(host.socketPath, "token");

  /** Shows a file in an editor as a page does, and returns its handle. */
  async function open(
    editor: TestEditor,
    docPath: string,
    announced: Partial<LiveDocumentAnnouncement> = {},
  ): Promise<string> {
    const opened = await createDocumentOpener(services, context)(root, docPath);
    Object.assign(editor, { text: Buffer.from(opened.bytes).toString(), changes: 0, savedAt: 0 });
    opened.recordBase(editor.source.id);
    const capabilities: LiveDocumentAnnouncement["capabilities"] = ["current-bytes"];
    editor.source.announce({ agentId: JOB, docPath, kind: "pdf", capabilities, ...announced });
    const canonical = await canonicalise(join(root, docPath));
    return `${editor.source.id}:${editor.source.current()?.generation}:${canonical}`;
  }

  return {
    root,
    ui,
    viewer,
    sources,
    host,
    leaving,
    homeFolder,
    hostOptions,
    client,
    open,
    onSaved,
    onOverwritten,
    events,
    services,
    context,
    api: createDocumentMethods(services, context),
    path: (name: string) => join(root, name),
    /** Calls a socket method with whatever a peer might send. */
    call: (method: string, params?: unknown) => client.call(method as never, params as never),
  };
}
