/*
 * Follows citations from the chat to the document, page or folder they name, with a scripted
 * desktop that answers for the disk and the viewers. Many tests are about timing: they hold one
 * answer back with a promise, let the person do something else, then release it and check that the
 * late answer doesn't undo that. Others cover the marks and known lines that go with a citation,
 * the notices about places that can't be shown, and the document that opens by itself after an
 * answer. State lives in shared stores, so each test sets up a fresh window.
 */
import { job, message } from "@kyr/agent-ui/testing/records.ts";
import type { DesktopScript } from "@kyr/agent-ui/testing/scripted-desktop.ts";
import type { CitationResolution } from "@kyr/desktop-protocol/grounding.ts";
import type { AgentDescriptor, ChatPart } from "@kyr/desktop-protocol/records.ts";
import type { FileExistence } from "@kyr/desktop-protocol/results.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import {
  closeActiveTab,
  collapseCanvas,
  openFile,
  selectTab,
  toggleDesk,
} from "../canvas/canvas-operations.ts";
import { panelError, selectedCanvas, topDocument } from "../canvas/canvas-store.ts";
import { onScreen } from "../canvas/on-screen.ts";
import { deskNow } from "../desk/desk-activity.ts";
import { deskPlace } from "../desk/desk-listing.ts";
import { deskFor } from "../desk/use-desk.ts";
import { toasts } from "../shared/app-toasts.ts";
import { agents } from "../shared/jobs.ts";
import { selectedAgentId, transcript } from "../shared/selection.ts";
import { freshWindow } from "../testing/fresh-window.ts";
import { startAnswerAutoOpen } from "./answer-auto-open.ts";
import {
  focusedCitation,
  handleCitationClick,
  selectCitationOnScreen,
  showCitingReply,
} from "./citation-navigation.ts";
import { citationsOnScreen, unverifiedCitation } from "./citation-records.ts";

const FILE: FileExistence = { exists: true, kind: "file" };
const PAGE = { pageIndex: 2, rects: [] };
const RECT = { left: 1, top: 2, width: 3, height: 4 };
/**
 * Both citations name the same document, so this counts as an answer that cites only one. With the
 * default script the block rent is found and lost is not.
 */
const ANSWER =
  "Rent is due [1](a.pdf#page=1&block=rent). It may rise [2](a.pdf#page=1&block=lost).";

/**
 * Selects job a, with job b beside it. The script is spread last, so a test can replace a default
 * answer, for example to hold it back.
 */
function inJob(script: DesktopScript = {}) {
  const desktop = freshWindow({
    fsExists: () => FILE,
    showViewerCitation: () => true,
    settleEdits: () => ({ status: "settled" }),
    resolveCitationBlock: (_job, _path, block) =>
      block === "rent"
        ? { ok: true, pageIndex: 4, rects: [RECT] }
        : { ok: false, miss: "unknown-id" },
    ...script,
  });
  agents.set([job("a"), job("b")]);
  selectedAgentId.set("a");
  return desktop;
}

test("a citation opens its document with all of its marks, and the strip steps through them", async () => {
  const desktop = inJob();
  transcript.append("a", message("m", "assistant", ANSWER));
  // The link's page=1 is pageIndex 0 here. The block is found on pageIndex 4, and that page wins
  // over the cited one.
  await handleCitationClick({ pageIndex: 0, rects: [], block: "rent" }, "a.pdf");
  const citations = [
    { pageIndex: 4, rects: [RECT] },
    { pageIndex: 0, block: "lost" },
  ];
  expect(onScreen.get()?.citation).toMatchObject({
    pageIndex: 4,
    marks: { citations, activeIndex: 0 },
  });
  expect(unverifiedCitation.get()).toBeUndefined();

  selectCitationOnScreen(1);
  await expect.poll(() => desktop.showViewerCitation.mock.lastCall?.[0].marks?.activeIndex).toBe(1);
  // Stepping stays within the open document: the viewer is told the new index, and nothing is
  // opened a second time.
  expect(desktop.notifyCanvasOpened).toHaveBeenCalledOnce();
  expect(citationsOnScreen.get()?.activeIndex).toBe(1);
  expect(unverifiedCitation.get()).toBe("a.pdf");

  // Asked twice for the same citation, because a repeated request must differ from the first:
  // requestId rises to 2 while the target stays the same.
  showCitingReply();
  showCitingReply();
  expect(focusedCitation.get()).toMatchObject({ target: { block: "lost" }, requestId: 2 });
  selectedAgentId.set("b");
  expect(unverifiedCitation.get()).toBeUndefined();
  selectedAgentId.set("a");
  expect(focusedCitation.get()).toBeUndefined();
});

test("cited lines come with what the agent last knew of them", async () => {
  const call = (toolName: string, args: object, result = "Done."): ChatPart => ({
    kind: "tool-call",
    toolCallId: toolName,
    toolName,
    args,
    status: "ok",
    result,
  });
  const answer: ChatPart = { kind: "text", text: "Yes [1](a.md#page=1&lines=3-3)." };
  const shown = "a.md, lines 2 to 3 of 3. a.md#page=1&lines=2-3\n2\tOne.\n3\tTwo.";
  const read = call("read", { path: "a.md" }, shown);
  const edit = (oldText: string, newText: string, path = "a.md") =>
    call("edit", { path, oldText, newText });
  const lines = { start: 3, end: 3 };
  const shownFor = async (...parts: ChatPart[]) => {
    inJob();
    transcript.append("a", { ...message("m", "assistant", ""), parts: [...parts, answer] });
    await handleCitationClick({ pageIndex: 0, rects: [], lines }, "a.md");
    return onScreen.get()?.citation?.shown;
  };
  const known = { first: 2, text: "One.\nTwo." };
  expect(await shownFor(read)).toEqual(known);
  expect(await shownFor(read, edit("One", "Three", "b.md"))).toEqual(known);
  // The first edit turns "One." into "1.", which the second then finds. Its new text must go in
  // literally: as a replacement pattern, $& would stand for the match and give "1., 1." instead.
  const changed = await shownFor(read, edit("One", "1"), edit("1.", "$&, 1."));
  expect(changed).toEqual({ first: 2, text: "$&, 1.\nTwo." });
  const written = call("write", { path: "a.md", content: "A.\nB.\nC.\n" });
  expect(await shownFor(read, written)).toEqual({ first: 1, text: "A.\nB.\nC.\n" });
  // What has changed before them may have moved them.
  expect(await shownFor(read, edit("Zero.", "0.\n0."))).toBeUndefined();
  // The effect of this command can't be replayed on the known lines, so nothing is claimed about
  // them.
  expect(await shownFor(read, call("bash", { command: "sort -o a.md a.md" }))).toBeUndefined();
});

test("a citation of the document on a folded canvas unfolds it", async () => {
  const desktop = inJob();
  openFile("a.pdf", "pdf");
  collapseCanvas();
  await handleCitationClick(PAGE, "a.pdf");
  expect(selectedCanvas.get()?.collapsed).toBe(false);
  expect(desktop.showViewerCitation).toHaveBeenCalledWith(PAGE);
});

test("a cited place isn't shown in the document of another job that the person has chosen meanwhile", async () => {
  const settled = Promise.withResolvers<{ status: "settled" }>();
  const desktop = inJob({ settleEdits: () => settled.promise });
  // Both jobs get their first document while the save is still held back. These openings are
  // awaited, so they must not depend on it.
  selectedAgentId.set("b");
  await openFile("b.pdf", "pdf");
  selectedAgentId.set("a");
  await openFile("a.pdf", "pdf");
  const followed = handleCitationClick(PAGE, "c.pdf");
  await expect.poll(() => desktop.settleEdits.mock.calls).toHaveLength(1);
  selectedAgentId.set("b");
  settled.resolve({ status: "settled" });
  await followed;
  expect(topDocument.get()?.docPath).toBe("b.pdf");
  expect(onScreen.get()?.citation).toBeUndefined();
});

test("a document on screen stays there if the person chooses its tab while a citation waits for its save", async () => {
  const settled = Promise.withResolvers<{ status: "settled" }>();
  const desktop = inJob({ settleEdits: () => settled.promise });
  await openFile("a.pdf", "pdf");
  const followed = handleCitationClick(PAGE, "c.pdf");
  await expect.poll(() => desktop.settleEdits.mock.calls).toHaveLength(1);
  // This tab is already the active one. Choosing it changes nothing on screen but still counts as
  // a newer choice, which drops the waiting citation.
  await selectTab(selectedCanvas.get()!.activeTabId);
  settled.resolve({ status: "settled" });
  await followed;
  expect(topDocument.get()?.docPath).toBe("a.pdf");
});

test("the desk stays when a document that was opened before it has waited for a save", async () => {
  const settled = Promise.withResolvers<{ status: "settled" }>();
  inJob({ settleEdits: () => settled.promise });
  await openFile("a.pdf", "pdf");
  const opened = openFile("b.pdf", "pdf");
  // The desk is the later wish, so b.pdf must not take over when its wait ends.
  await toggleDesk();
  settled.resolve({ status: "settled" });
  await opened;
  expect([deskFor.get(), topDocument.get()?.docPath]).toEqual(["a", "a.pdf"]);
});

test("a document that the person closes right after a click on its citation stays closed", async () => {
  const shown = Promise.withResolvers<boolean>();
  const desktop = inJob({ showViewerCitation: () => shown.promise });
  openFile("a.pdf", "pdf");
  const click = handleCitationClick(PAGE, "a.pdf");
  await expect.poll(() => desktop.showViewerCitation.mock.calls).toHaveLength(1);
  closeActiveTab();
  await expect.poll(() => selectedCanvas.get()).toBeUndefined();
  // The viewer's answer comes for a document that is closed by now, and must not lead to opening
  // it again.
  shown.resolve(false);
  await click;
  expect(selectedCanvas.get()).toBeUndefined();
});

test.each<[string, () => unknown]>([
  ["closes its document", closeActiveTab],
  ["turns to another tab", () => selectTab(selectedCanvas.get()!.tabs[0]!.id)],
  ["clicks a citation of another document", () => handleCitationClick(PAGE, "b.pdf")],
])(
  "a citation that is still being shown leaves no error behind when the person %s",
  async (_, leave) => {
    const shown = Promise.withResolvers<boolean>();
    const desktop = inJob({ showViewerCitation: () => shown.promise });
    // The order matters: b.pdf is the first tab and a.docx lies on top, so each of the three ways
    // of leaving ends on b.pdf.
    openFile("b.pdf", "pdf");
    openFile("a.docx", "inkwright");
    await expect.poll(() => topDocument.get()?.docPath).toBe("a.docx");
    const click = handleCitationClick(PAGE, "a.docx");
    await expect.poll(() => desktop.showViewerCitation.mock.calls).toHaveLength(1);
    leave();
    await expect.poll(() => topDocument.get()?.docPath).toBe("b.pdf");
    // Rejected once b.pdf is on top, so that the failure belongs to a document the person has
    // already left.
    shown.reject(new Error("The document is gone."));
    await click;
    expect([topDocument.get()?.docPath, panelError.get()]).toEqual(["b.pdf", undefined]);
  },
);

test("a cited document opens by the name that the disk has for it", async () => {
  const desktop = inJob({ fsExists: () => ({ ...FILE, path: "disk.pdf" }) });
  await handleCitationClick(PAGE, "cited.pdf");
  expect(desktop.notifyCanvasOpened.mock.lastCall?.[1]).toBe("disk.pdf");
});

test.each<[string, () => unknown, string[]]>([
  ["a newer click", () => handleCitationClick(PAGE, "new.pdf"), ["new.pdf"]],
  ["another tab", () => selectTab(selectedCanvas.get()!.tabs[0]!.id), []],
  ["another job", () => selectedAgentId.set("b"), []],
])("%s drops a click whose answer comes late", async (_, supersede, opened) => {
  const slow = Promise.withResolvers<FileExistence>();
  const desktop = inJob({ fsExists: (_job, path) => (path === "slow.pdf" ? slow.promise : FILE) });
  openFile("a.pdf", "pdf");
  openFile("b.pdf", "pdf");
  await expect.poll(() => topDocument.get()?.docPath).toBe("b.pdf");
  desktop.notifyCanvasOpened.mockClear();
  const click = handleCitationClick(PAGE, "slow.pdf");
  await supersede();
  slow.resolve(FILE);
  await click;
  expect(desktop.notifyCanvasOpened.mock.calls.map(([, path]) => path)).toEqual(opened);
});

// PAGE has no rects, so a PDF can turn to the page but has nothing to mark there, and the notice
// says so. An opening that nobody asked for gives no notice.
test.each([
  ["a.pdf", false, ["The document opens on that page with nothing highlighted."]],
  ["a.docx", false, ["The document opens at its start: this editor cannot turn to a page."]],
  ["a.pdf", true, []],
  ["a.md", false, []],
])("a page of %s, unprompted %s, is explained by %j", async (path, unprompted, bodies) => {
  inJob();
  await handleCitationClick(PAGE, path, { unprompted });
  expect(toasts.get().map(({ body }) => body)).toEqual(bodies);
});

// The notice for a stale block depends on what the document's viewer can still do: a PDF turns to
// the cited page, a .docx doesn't reach the passage. A block that is found needs no notice, even
// without rects.
test.each([
  ["a.pdf", { ok: false, miss: "stale" }, [expect.stringContaining("opens on the cited page")]],
  ["a.docx", { ok: false, miss: "stale" }, [expect.stringContaining("not taken to the passage")]],
  ["a.docx", { ok: true, ...PAGE, blockText: "Parking: bay 14" }, []],
  ["a.pdf", { ok: true, ...PAGE, textOnPage: "Parking: bay 14" }, []],
  // The chat says this itself.
  ["a.docx", { ok: false, miss: "unknown-id" }, []],
] as const)(
  "a block of %s that is looked up with %j is explained by %j",
  async (path, found, bodies) => {
    inJob({ resolveCitationBlock: () => found as CitationResolution });
    await handleCitationClick({ ...PAGE, block: "parking" }, path);
    expect(toasts.get().map(({ body }) => body)).toEqual(bodies);
  },
);

// The desk names a folder without the closing slash, so reports/2024/ becomes reports/2024. A
// folder that it can't show is named in a notice.
test.each([
  ["reports/2024/", "reports/2024", []],
  ["/work/a/", "", []],
  [".git", "", ["The desk cannot show .git"]],
])("the folder %s shows the desk at %j", async (path, directory, titles) => {
  inJob({ fsExists: () => ({ exists: true, kind: "dir" }) });
  await handleCitationClick(PAGE, path);
  expect(deskPlace.get().directory).toBe(directory);
  expect(toasts.get().map(({ title }) => title)).toEqual(titles);
  expect(selectedCanvas.get()).toBeUndefined();
});

test("a block that can't be looked up opens nothing, and the panel says why", async () => {
  // A lookup that fails differs from one that misses: after a miss the document can still open,
  // while a rejection ends the click before anything is opened.
  inJob({ resolveCitationBlock: () => Promise.reject(new Error("No bundle.")) });
  await handleCitationClick({ ...PAGE, block: "rent" }, "a.pdf");
  expect([panelError.get(), selectedCanvas.get()]).toEqual(["No bundle.", undefined]);
});

// The second column is the job's state while the answer streams. With idle the job is not seen at
// work, so its answer is not awaited.
test.each<[string, AgentDescriptor["state"], (string | ChatPart)[], string | undefined]>([
  ["opens its only document", "working", [ANSWER], "a.pdf"],
  ["opens nothing if it cites two", "working", [`${ANSWER} See [3](b.pdf#page=1).`], undefined],
  ["opens nothing if it was stopped", "working", [ANSWER, { kind: "stopped" }], undefined],
  ["opens nothing if it was not seen being written", "idle", [ANSWER], undefined],
])("a finished answer %s", async (_, state, parts, opened) => {
  const desktop = inJob();
  // Starts the watching at once and hands the returned stop function to the test's cleanup, so
  // that its subscriptions end with the test.
  onTestFinished(startAnswerAutoOpen());
  agents.set([job("a", { state })]);
  transcript.append(
    "a",
    message("m", "assistant", { kind: "text", text: ANSWER, streaming: true }),
  );
  // The job goes idle while the text is still marked as streaming, so the answer isn't taken as
  // finished. The update below, with the final parts, completes it.
  agents.set([job("a")]);
  expect(desktop.fsExists).not.toHaveBeenCalled();
  transcript.update("a", "m", message("m", "assistant", ...parts).parts);
  // Read without waiting, because the check runs within the update and gets as far as fsExists
  // before its first pause. Where nothing opens there is no call, and undefined matches.
  expect(desktop.fsExists.mock.lastCall?.[1]).toBe(opened);
  await expect.poll(() => topDocument.get()?.docPath).toBe(opened);
});

test("a document that the person closes while its answer is written stays closed", async () => {
  const desktop = inJob();
  onTestFinished(startAnswerAutoOpen());
  agents.set([job("a", { state: "working" })]);
  transcript.append("a", message("m", "assistant", ANSWER));
  // Puts a.pdf on the canvas while the job is working, which enters it among the documents shown
  // since the answer began. For that reason the end of the answer doesn't bring it back.
  await handleCitationClick(PAGE, "a.pdf");
  closeActiveTab();
  await expect.poll(selectedCanvas.get).toBeUndefined();
  agents.set([job("a")]);
  // There is no change to poll for when nothing should happen, so one turn of the timer lets
  // pending promises settle first.
  await new Promise((resolve) => setTimeout(resolve));
  expect(selectedCanvas.get()).toBeUndefined();
  expect(desktop.notifyCanvasOpened).toHaveBeenCalledOnce();
});

test.each(["idle", "busy"])(
  "the citations of a very fast answer are read after it, in a page that is %s, and then its document opens",
  async (state) => {
    if (state === "busy") {
      const busy = { didTimeout: true, timeRemaining: () => 0 };
      // Plays a page without idle time: a callback runs only if its caller has set a timeout, and
      // then at that timeout with no time remaining. Work queued without one would not run at all.
      vi.stubGlobal(
        "requestIdleCallback",
        (run: IdleRequestCallback, { timeout = Infinity }: IdleRequestOptions = {}) =>
          timeout < Infinity && setTimeout(run, timeout, busy),
      );
      onTestFinished(() => void vi.unstubAllGlobals());
    }
    const desktop = inJob();
    onTestFinished(startAnswerAutoOpen());
    agents.set([job("a", { state: "working" })]);
    const start = { kind: "text", text: "The", streaming: true } as const;
    transcript.append("a", message("m", "assistant", start));
    const text = Array.from(
      { length: 200 },
      (_, n) => `Rent ${n} is due monthly [1](a.pdf#page=1).`,
    );
    transcript.update("a", "m", message("m", "assistant", text.join("\n\n")).parts);
    agents.set([job("a")]);
    // Reading the citations has been put off, so none is counted yet and the finished answer goes
    // on waiting. When the reading has caught up, the check runs again and opens the document.
    expect(deskNow.get().cited.size).toBe(0);
    expect(desktop.fsExists).not.toHaveBeenCalled();

    await expect.poll(() => topDocument.get()?.docPath).toBe("a.pdf");
    expect(deskNow.get().cited.get("a.pdf")).toBe(200);
    expect(onScreen.get()?.citation).toMatchObject({ pageIndex: 0 });
  },
);
