import { symlinkSync } from "node:fs";
import { join } from "node:path";
import { FsBroker } from "@kyr/agent-runtime/files/fs-broker.ts";
import type { DesktopApi } from "@kyr/desktop-protocol/methods.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test, vi } from "vitest";
import { JOB, pdfRevision, startTestHost } from "../testing/live-documents.ts";
import type { ViewerPool } from "../window/viewer-pool.ts";
import type { ViewerOpenRequest } from "../window/viewer-request.ts";
import { withAnsweringFolders } from "./answering-folders.ts";
import { createWiringContext } from "./wiring-context.ts";
import { createViewerMethods, type ViewerMethodServices } from "./wiring-viewers.ts";

test("a document whose viewer crashes is shown again with its review, but not twice within a minute", async () => {
  const { services, context } = await startTestHost({ "a.pdf": pdfRevision("first") });
  const opened: ViewerOpenRequest[] = [];
  const giveUp = vi.fn();
  const viewerPool = {
    slot: () => ({ watchForRelease: () => () => false, shows: () => false, giveUp }),
    open: async (_slot: number, request: ViewerOpenRequest) => void opened.push(request),
  } as unknown as ViewerPool;
  const mainWindow = () => ({ page: { hasCrashed: () => false } });
  const api = createViewerMethods(
    { ...services, viewerPool, mainWindow } as unknown as ViewerMethodServices,
    context,
  );
  const clock = vi.spyOn(performance, "now");
  async function crashAfter(seconds: number) {
    const { length } = opened;
    clock.mockReturnValue(performance.now() + 1000 * seconds);
    opened.at(-1)!.onCrash!(7, false);
    await vi.waitUntil(() => opened.length > length || giveUp.mock.lastCall);
    return opened.at(-1)!.resumePageIndex;
  }

  clock.mockReturnValue(1e6);
  await api.mountViewerDocument(0, JOB, "a.pdf", "key");
  opened[0]!.onReviewed!(true);
  expect(await crashAfter(1)).toBe(7);
  opened[1]!.onReviewed!(false);
  expect(await crashAfter(61)).toBe(7);
  expect(opened.map(({ isReviewed }) => isReviewed)).toEqual([false, true, false]);
  expect([opened.length, giveUp.mock.calls.length]).toEqual([3, 0]);
  await crashAfter(59);
  expect([opened.length, giveUp.mock.calls]).toEqual([
    3,
    [["The viewer of a.pdf keeps crashing."]],
  ]);
});

test("the review of a document goes on in other tasks that have a link to it", async () => {
  const { services, root } = await startTestHost({ "a.pdf": pdfRevision("first") });
  const fsBroker = new FsBroker({ isLinkedRoot: (each) => each !== root, scratchFor: () => "" });
  const context = createWiringContext({ ...services, fsBroker });
  const opened: ViewerOpenRequest[] = [];
  const viewerPool = {
    slot: () => ({ watchForRelease: () => () => false, shows: () => false }),
    open: async (_slot: number, request: ViewerOpenRequest) => void opened.push(request),
  };
  const api = createViewerMethods(
    { ...services, fsBroker, viewerPool } as unknown as ViewerMethodServices,
    context,
  );
  for (const [index, agentId] of ["first", "second", JOB].entries()) {
    if (agentId !== JOB) {
      const links = temporaryFolder();
      symlinkSync(join(root, "a.pdf"), join(links, "a.pdf"));
      context.workspaceRootByAgent.set(agentId, links);
    }
    await api.mountViewerDocument(0, agentId, "a.pdf", "key");
    opened[index]!.onReviewed!(true);
  }
  expect(opened.map(({ isReviewed }) => isReviewed)).toEqual([false, true, true]);
});

test("a document that is released while its folder is still asked isn't shown", async () => {
  const { services, context } = await startTestHost({ "a.pdf": pdfRevision("first") });
  let releases = 0;
  const open = vi.fn();
  const watchForRelease = () => {
    const before = releases;
    return () => releases !== before;
  };
  const viewerPool = { slot: () => ({ watchForRelease, shows: () => false }), open };
  const methods = createViewerMethods(
    { ...services, viewerPool } as unknown as ViewerMethodServices,
    context,
  );
  const api = withAnsweringFolders(methods as DesktopApi, context.workspaceRootByAgent);
  const mounted = api.mountViewerDocument(0, JOB, "a.pdf", "key");
  releases++;
  await mounted;
  expect(open).not.toHaveBeenCalled();
});

test("a document that has changed on disk is read only once nobody is at work in it", async () => {
  const { services, context } = await startTestHost({ "a.pdf": pdfRevision("first") });
  const read = vi.spyOn(services.fsBroker, "readFileBytes");
  const pause = Promise.withResolvers<void>();
  const slot = { watchForRelease: () => () => false, shows: () => true };
  const viewerPool = { slot: () => ({ ...slot, untilPause: () => pause.promise }), open: vi.fn() };
  const api = createViewerMethods(
    { ...services, viewerPool } as unknown as ViewerMethodServices,
    context,
  );
  const shown = api.mountViewerDocument(0, JOB, "a.pdf", "key");
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(read).not.toHaveBeenCalled();
  pause.resolve();
  await shown;
  expect(viewerPool.open).toHaveBeenCalledOnce();
});

test("edits left behind are opened until viewers have failed at them, however often they were released", async () => {
  const { services, context, open, ui, api } = await startTestHost({ "a.pdf": pdfRevision("old") });
  await open(ui, "a.pdf");
  ui.type(pdfRevision("mine"));
  await api.keepEdits();
  ui.source.announce(null);
  const opened: boolean[] = [];
  const viewerPool = {
    slot: () => ({
      watchForRelease() {
        const before = opened.length;
        // The person leaves the first four while they load.
        return () => opened.length > before && opened.length <= 4;
      },
      shows: () => false,
    }),
    open: async (_: number, { hasUnsavedEdits }: ViewerOpenRequest) =>
      void opened.push(hasUnsavedEdits === true),
  };
  const methods = createViewerMethods(
    { ...services, viewerPool } as unknown as ViewerMethodServices,
    context,
  );
  for (let count = 0; count < 7; count++) await methods.mountViewerDocument(0, JOB, "a.pdf", "key");
  expect(opened).toEqual([true, true, true, true, true, true, false]);
});
