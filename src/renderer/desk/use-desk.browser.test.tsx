/*
 * Drives the desk's stores through a fake desktop whose listings stay pending until a test answers
 * them, so that stale, failed and late answers can be put in any order. Most checks read the
 * stores directly, and DeskContent is rendered where pictures, clicks or render counts matter.
 * Each test begins with startWithJob, which starts the desk before it selects a job, and that
 * selection asks the first question. The canvas and the docked state are plain stores here, which
 * startDesk receives as its surroundings.
 */
import { frameDeskSelection } from "@kyr/agent-protocol/notice-frame.ts";
import { deskFile, listingOf } from "@kyr/agent-ui/testing/desk-records.ts";
import { job, message } from "@kyr/agent-ui/testing/records.ts";
import { renderScreen } from "@kyr/agent-ui/testing/render-screen.tsx";
import type { JobCanvas } from "@kyr/agent-ui/viewer/shared/canvas.ts";
import type { DeskListing } from "@kyr/desktop-protocol/results.ts";
import { Profiler } from "react";
import { expect, onTestFinished, test, vi } from "vitest";
import { page } from "vitest/browser";
import { toasts } from "../shared/app-toasts.ts";
import { agents } from "../shared/jobs.ts";
import { fsGeneration, selectedAgentId, transcript } from "../shared/selection.ts";
import { createStore } from "../shared/store.ts";
import { freshWindow } from "../testing/fresh-window.ts";
import { deskNewPaths, deskWorkingFiles, deskWorkingKind } from "./desk-activity.ts";
import { DeskContent } from "./desk-content.tsx";
import {
  changeDeskDirectory,
  changeDeskFilter,
  DESK_RELIST_DELAY_MS,
  deskHasFiles,
  deskListing,
  deskPlace,
} from "./desk-listing.ts";
import { deskSelection, scopePrompt } from "./desk-selection.ts";
import {
  deskFor,
  deskOnlyFolded,
  deskOnlyVisible,
  deskReveals,
  foldDesk,
  showDeskAt,
  startDesk,
} from "./use-desk.ts";

const canvas = createStore<JobCanvas | undefined>(undefined);
const chatDocked = createStore(true);

/** Selects the job "a", whose listings the test answers one by one. */
function startWithJob() {
  // One entry for each question, in the order asked, so that an index picks the question to
  // answer. With four questions, -1 is the fourth and 1 is the second.
  const requests: PromiseWithResolvers<DeskListing>[] = [];
  const desktop = freshWindow({
    deskListing: () => {
      requests.push(Promise.withResolvers());
      return requests.at(-1)!.promise;
    },
  });
  agents.set([job("a"), job("b"), job("empty", { emptyWorkspace: true })]);
  // The stop function runs when the test ends. Otherwise this desk's watchers would go on reacting
  // to the stores that the next test changes.
  onTestFinished(startDesk({ canvas, chatDocked }));
  selectedAgentId.set("a");
  async function answer(outcome: DeskListing | Error, index = -1) {
    if (outcome instanceof Error) requests.at(index)!.reject(outcome);
    else requests.at(index)!.resolve(outcome);
    // Waits for the promise that the desk itself was given. allSettled also takes a rejection, so
    // an answer that is an Error doesn't fail the test here.
    await Promise.allSettled([desktop.deskListing.mock.results.at(index)!.value]);
  }
  return { desktop, asked: desktop.deskListing, answer };
}

test("only the answer to the latest question is shown, or reported", async () => {
  const { asked, answer } = startWithJob();
  const first = { ...listingOf("a.pdf", "old/"), workingFiles: [deskFile("w.pdf")] };
  await answer(first);
  // Three filters ask three more questions, at indexes 1 to 3. Until the last is answered, the
  // groups are empty while the rest of the first listing, such as its working files, stays.
  for (const filter of ["l", "le", "lea"]) changeDeskFilter(filter);
  expect(deskListing.get()).toEqual({ ...first, groups: [] });
  await answer(listingOf("lease.pdf"));
  // The answers to "le" and "l" arrive after that to "lea". Neither the late listing nor the late
  // error may have an effect, so the listing stays and no toast appears.
  await answer(listingOf("letter.pdf"), 2);
  await answer(new Error("stale"), 1);
  expect([deskListing.get(), toasts.get()]).toEqual([listingOf("lease.pdf"), []]);

  changeDeskDirectory("old");
  expect(deskListing.get()?.summary).toBeUndefined();
  await answer(listingOf());
  // The folder "old" has just been listed as empty, but the desk as a whole still counts as having
  // files.
  expect(deskHasFiles.get()).toBe(true);
  // Going to a directory also drops the filter "lea", as the empty filter in the last question
  // shows.
  expect([asked.mock.calls[0], asked.mock.lastCall]).toEqual([
    ["/work/a"],
    ["/work/a", { directory: "old", filter: "" }],
  ]);
  changeDeskDirectory("gone");
  await answer(new Error("No such folder."));
  expect(toasts.get()).toHaveLength(1);
});

test("another job starts at its root, and a job without a folder has no desk", async () => {
  const { asked, answer } = startWithJob();
  await answer(listingOf("old/"));
  changeDeskDirectory("old");
  asked.mockClear();
  selectedAgentId.set("empty");
  // The calls were cleared before the switch, so the empty list proves that nothing is asked for a
  // job with an empty workspace.
  expect([deskHasFiles.get(), deskListing.get(), asked.mock.calls]).toEqual([false, null, []]);
  selectedAgentId.set("a");
  expect(deskPlace.get().directory).toBe("");
});

test("a burst of file changes makes one listing, whose new loose files are marked", async () => {
  const { asked, answer } = startWithJob();
  await answer(listingOf("a.pdf"));
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // Ten changes, each followed by a tenth of the delay, add up to exactly one delay. A delay that
  // each change restarted would not have run out yet, as the last change is only a tenth of it
  // old.
  for (let change = 1; change <= 10; change++) {
    fsGeneration.set(change);
    vi.advanceTimersByTime(DESK_RELIST_DELAY_MS / 10);
  }
  // The first listing and one for the whole burst.
  expect(asked).toHaveBeenCalledTimes(2);
  await answer(listingOf("a.pdf", "new.pdf", "stack/"));
  // The folder "stack/" is new as well, but only loose files are marked.
  expect([...deskNewPaths.get()]).toEqual(["new.pdf"]);
  // The answer to another filter is not compared with the listing before it, so what it holds
  // doesn't count as new.
  changeDeskFilter("new");
  await answer(listingOf("new.pdf"));
  expect(deskNewPaths.get().size).toBe(0);
});

test("a card shows the new first page of a changed file, and the old one until then", async () => {
  const { desktop, answer } = startWithJob();
  desktop.documentThumbnail.mockResolvedValue("data:,old");
  await answer(listingOf("a.pdf", "b.pdf"));
  await renderScreen(<DeskContent onOpenFile={() => {}} onCitationOpen={() => {}} />);
  const pictures = () => Array.from(document.images, ({ src }) => src).join(" ");
  await expect.poll(pictures).toBe("data:,old data:,old");
  const drawing = Promise.withResolvers<string>();
  // Both cards get this same pending promise, so the old pictures must stay until it resolves.
  desktop.documentThumbnail.mockReturnValue(drawing.promise);
  fsGeneration.set(1);
  await expect.poll(() => desktop.deskListing.mock.calls.length).toBe(2);
  await answer(listingOf("a.pdf", "b.pdf"));
  // Two cards drew once for the first listing and once more after the change. Checking the
  // pictures before the new requests are made would prove nothing.
  await expect.poll(() => desktop.documentThumbnail.mock.calls.length).toBe(4);
  expect(pictures()).toBe("data:,old data:,old");
  drawing.resolve("data:,new");
  await expect.poll(pictures).toBe("data:,new data:,new");
});

test("named documents are asked for; one that is gone stays only if it is cited", async () => {
  const { asked, answer } = startWithJob();
  const args = { paths: ["old/1.pdf", "guess.pdf"] };
  const read = { kind: "tool-call", toolCallId: "1", toolName: "read", args } as const;
  transcript.append(
    "a",
    message("m", "assistant", { ...read, status: "running" }, "[1](gone.pdf)"),
  );
  // The paths of the tool call come first, then the cited one. The question names them all, since
  // the desk can't know yet which of them exist.
  const documents = ["old/1.pdf", "guess.pdf", "gone.pdf"];
  expect(asked.mock.lastCall?.[1]).toEqual({ directory: "", filter: "", documents });
  const workingFiles = documents.map((path, index) => ({
    ...deskFile(path),
    ...(index > 0 && { missing: true as const }),
  }));
  await answer({ ...listingOf("a.pdf"), workingFiles });
  // Both "guess.pdf" and "gone.pdf" are reported missing. The first was only named by the tool
  // call and is dropped, while the citation keeps the second.
  expect(deskWorkingFiles.get().map(({ path }) => path)).toEqual(["old/1.pdf", "gone.pdf"]);
  expect(deskWorkingKind.get()).toBe("answering");
  transcript.update("a", "m", [{ ...read, status: "ok" }]);
  expect(deskWorkingKind.get()).toBe("answered");
  transcript.update("a", "m", [{ ...read, status: "ok" }, { kind: "stopped" }]);
  expect(deskWorkingKind.get()).toBe("answering");
});

test("the desk fills the pane until there is a canvas, and leaves it when a tab is chosen", async () => {
  const { answer } = startWithJob();
  await answer(listingOf("old/"));
  foldDesk(true);
  expect([deskOnlyVisible.get(), deskOnlyFolded.get()]).toEqual([false, true]);
  showDeskAt("a", "old");
  // The count holds for the latest answer only. No listing has come in since this reveal, so it is
  // 1.
  expect(deskReveals.get()).toBe(1);
  expect([deskOnlyVisible.get(), deskPlace.get().directory]).toEqual([true, "old"]);

  // startDesk reads only the number of tabs and the active tab's id, here as "2 1", so empty tabs
  // will do.
  const record = { tabs: [{}, {}], activeTabId: "1" } as unknown as JobCanvas;
  canvas.set(record);
  expect([deskOnlyVisible.get(), deskFor.get()]).toEqual([false, undefined]);
  showDeskAt("a", "");
  // A new record with the same tabs gives "2 1" again, and the desk stays over the canvas.
  // Choosing the other tab gives "2 2", which takes it away.
  canvas.set({ ...record });
  expect(deskFor.get()).toBe("a");
  canvas.set({ ...record, activeTabId: "2" });
  expect(deskFor.get()).toBeUndefined();
});

test("a selection scopes one prompt, of this job and its docked chat only", async () => {
  const { answer } = startWithJob();
  await answer(listingOf("a.pdf", "old/"));
  await renderScreen(<DeskContent onOpenFile={() => {}} onCitationOpen={() => {}} />);
  const select = (name: string) => page.getByRole("checkbox", { name: `Select ${name}` }).click();
  await select("folder old");
  await select("a.pdf");
  // The first call uses the selection up, so the second returns the bare prompt. Files come before
  // folders in the frame, although the folder was selected first.
  expect([scopePrompt("Why?"), scopePrompt("Why?")]).toEqual([
    frameDeskSelection("Why?", ["a.pdf", "old/"]),
    "Why?",
  ]);
  // This selects the file anew, because the prompt has cleared the selection. Had it not, the
  // click would take the file out.
  await select("a.pdf");
  chatDocked.set(false);
  await expect.element(page.getByRole("button", { name: "Open a.pdf" })).toBeVisible();
  expect(deskSelection.get().size).toBe(0);
  chatDocked.set(true);
  await select("a.pdf");
  selectedAgentId.set("b");
  expect(deskSelection.get().size).toBe(0);
});

test("streamed words don't render the desk, until one completes a citation", async () => {
  const { answer } = startWithJob();
  transcript.append("a", message("m", "assistant", "The"));
  await answer(listingOf("a.pdf", "b.pdf"));
  const onRender = vi.fn();
  await renderScreen(
    <Profiler id="desk" onRender={onRender}>
      {/* The pointer, left where the last test clicked, would hover a card. */}
      <div className="pointer-events-none">
        <DeskContent onOpenFile={() => {}} onCitationOpen={() => {}} />
      </div>
    </Profiler>,
  );
  const stream = async (text: string) => {
    transcript.update("a", "m", [{ kind: "text", text, streaming: true }]);
    // Gives React a frame in which to render, so that a render caused by the text would be counted
    // before the next check.
    await new Promise(requestAnimationFrame);
  };
  onRender.mockClear();
  await stream("The rent is due");
  // The link is still open here, so it is no citation yet.
  await stream("The rent is due [1](a.pdf#pa");
  expect(onRender).not.toHaveBeenCalled();
  await stream("The rent is due [1](a.pdf#page=1)");
  await expect.element(page.getByRole("button", { name: "Cited 1" })).toBeVisible();
});

test("a filter moves no file away from those that the job works on", async () => {
  const { answer } = startWithJob();
  transcript.append("a", message("m", "assistant", "[1](notes.md)"));
  // Only documents with pages are listed as working files.
  await answer({ ...listingOf("a.pdf", "notes.md"), workingFiles: [] });
  // "notes.md" is not among the answer's working files, so it has to be found in the listing's
  // groups by its citation.
  const working = () => deskWorkingFiles.get().map(({ path }) => path);
  expect(working()).toEqual(["notes.md"]);
  // This empties the groups at once, and the answer below has no "notes.md" either. The file must
  // therefore be remembered from the earlier listing.
  changeDeskFilter("a");
  expect(working()).toEqual(["notes.md"]);
  await answer({ ...listingOf("a.pdf"), workingFiles: [] });
  expect(working()).toEqual(["notes.md"]);
});
