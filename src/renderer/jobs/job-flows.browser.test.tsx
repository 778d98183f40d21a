/*
 * Follows jobs from the first request to deletion: starting, importing, opening, deleting and
 * undoing, against a fake desktop. Many tests hold a desktop answer back with a promise of their
 * own, change the selection meanwhile and then let the answer come, because a late answer must not
 * take the screen from the person. Others refuse a call to see that words, selections or jobs
 * survive the failure. Results are read from the shared stores, and components are rendered where
 * typing, keys or toasts are part of the flow.
 */
import { frameDeskSelection } from "@kyr/agent-protocol/notice-frame.ts";
import type { WorkspaceChoice } from "@kyr/agent-ui/inbox/start-screen-props.ts";
import { job } from "@kyr/agent-ui/testing/records.ts";
import { renderScreen } from "@kyr/agent-ui/testing/render-screen.tsx";
import type { AgentDescriptor } from "@kyr/desktop-protocol/records.ts";
import type { ExternalSession } from "@kyr/desktop-protocol/results.ts";
import { stopTimers } from "@kyr/test-kit/stop-timers.ts";
import { expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { topDocument } from "../canvas/canvas-store.ts";
import { deskScope } from "../desk/desk-selection.ts";
import { toasts } from "../shared/app-toasts.ts";
import { agents } from "../shared/jobs.ts";
import { composerGeneration, initialDocument, startingJob } from "../shared/screens.ts";
import { selectedAgentId } from "../shared/selection.ts";
import { freshWindow } from "../testing/fresh-window.ts";
import { DeleteUndoToasts } from "./delete-undo-toast.tsx";
import { listedAgents, requestDelete } from "./job-deletion.ts";
import { importExternalSession, openImportedClaudeCodeSession } from "./job-import.ts";
import {
  createJobFromComposer,
  newTaskRequest,
  openPersonalFile,
  startedDocumentPath,
} from "./job-start.ts";
import { openNewDesk, selectAgent } from "./navigation.ts";
import { NewJobPane } from "./new-job-pane.tsx";
import { deskPreviewHost } from "./preview-host.ts";
import { recentFolders } from "./recent-folders.ts";

/**
 * The slash at the end is deliberate: paths and labels have to come out right with it, as
 * "old/a.pdf" and "work".
 */
const FOLDER = { folder: "/work/" };
const refuse = () => Promise.reject(new Error("Refused."));
const listedIds = () => listedAgents.get().map(({ id }) => id);

/**
 * Starts a job with no model chosen and the unsafe option off, for tests in which neither matters.
 */
const start = (workspace: WorkspaceChoice, message = "Why?", previewPath?: string) =>
  createJobFromComposer("Title", workspace, message, undefined, false, previewPath);

// A file in the folder is named by its path below it, and "/work2" is not below "/work/". An added
// document loses its leading dots, so "..a.pdf" becomes "a.pdf". With "a.pdf" and ".A.pdf" both
// added, the names would differ only in case, so none is given.
test.each<[WorkspaceChoice, string, string | undefined]>([
  [FOLDER, "/work/old/a.pdf", "old/a.pdf"],
  [FOLDER, "/work2/a.pdf", undefined],
  [{ documents: ["/x/..a.pdf", "/x/b.pdf"] }, "/x/..a.pdf", "a.pdf"],
  [{ documents: ["/x/a.pdf", "/y/.A.pdf"] }, "/x/a.pdf", undefined],
  [{ sampleAgreement: true }, "/x/a.pdf", undefined],
])("a job on %j names %s as %s", (workspace, file, path) => {
  expect(startedDocumentPath(workspace, file)).toBe(path);
});

// Each row has the workspace chosen, the options that createAgent gets for it, and the label shown
// while the job starts. An empty workspace adds no option at all.
test.each<[WorkspaceChoice, object, string]>([
  [FOLDER, { workspaceRoot: "/work/" }, "work"],
  [{ documents: ["/a.pdf"] }, { documents: ["/a.pdf"] }, "Added files"],
  [{ sampleAgreement: true }, { sampleAgreement: true }, "Task workspace"],
  [{ empty: true }, {}, "Task workspace"],
])("a job on %j is created, selected and prompted", async (workspace, options, label) => {
  const desktop = freshWindow({ createAgent: () => job("new", { status: "idle-resumable" }) });
  const model = { modelId: "m", thinkingLevel: "high" };
  const started = createJobFromComposer("Title", workspace, "Why?", model, true);
  // Checked before the await, since the starting job has to be on the screen while the desktop is
  // still creating it.
  expect(startingJob.get()).toMatchObject({ firstMessage: "Why?", location: { label } });
  await started;
  expect(desktop.createAgent.mock.calls).toEqual([
    [{ title: "Title", model: "m", thinkingLevel: "high", unsafe: true, ...options }],
  ]);
  expect(desktop.sendPrompt.mock.calls).toEqual([["new", "Why?"]]);
  expect([selectedAgentId.get(), startingJob.get()]).toEqual(["new", undefined]);
});

test("the previewed document goes into the job, and its view is spared one release", async () => {
  const desktop = freshWindow({ createAgent: () => job("new") });
  // The host shows the document in slot 0 before the job exists, as the start screen's preview
  // does.
  void deskPreviewHost.mount(0, "/work/a.pdf", "key", () => {});
  await start(FOLDER, "Why?", "/work/a.pdf");
  expect(topDocument.get()?.docPath).toBe("a.pdf");
  // The job's canvas now shows the document, so this release must not reach the desktop. The
  // exemption is used up by it: the same mount and release afterwards do reach the desktop.
  deskPreviewHost.release(0);
  expect(desktop.releaseViewerDocument).not.toHaveBeenCalled();
  void deskPreviewHost.mount(0, "/work/a.pdf", "key", () => {});
  deskPreviewHost.release(0);
  expect(desktop.releaseViewerDocument).toHaveBeenCalledOnce();
});

test("a request is the new job's once it is sent there, even if that fails", async () => {
  freshWindow({ createAgent: () => job("new"), sendPrompt: refuse });
  // The kept words end in a space and the message sent is framed with a file, so the two are not
  // equal as strings. The request is emptied all the same.
  newTaskRequest().set("Why? ");
  await start(FOLDER, frameDeskSelection("Why?", ["a.pdf"]));
  await expect.poll(() => toasts.get().length).toBe(1);
  expect([selectedAgentId.get(), newTaskRequest().read()]).toEqual(["new", ""]);
});

test("a new job doesn't take the screen from the one to which the person has gone", async () => {
  const creation = Promise.withResolvers<AgentDescriptor>();
  const desktop = freshWindow({ createAgent: () => creation.promise });
  const started = start(FOLDER);
  // The person leaves while the job is still being created. Its first message is sent
  // nevertheless, and only the selection stays with "a".
  selectAgent("a");
  creation.resolve(job("new"));
  await started;
  expect(selectedAgentId.get()).toBe("a");
  expect(desktop.sendPrompt.mock.calls).toEqual([["new", "Why?"]]);
});

test("a first message that can't be sent keeps its selection", async () => {
  freshWindow({ createAgent: () => job("new"), sendPrompt: refuse });
  await start(FOLDER, frameDeskSelection("Why?", ["a.pdf", "old/"]));
  // The frame marks a folder by its slash, as "old/", while the scope keeps it under "old".
  await expect
    .poll(() => [...deskScope.get().files, ...deskScope.get().folders.keys()])
    .toEqual(["a.pdf", "old"]);
});

test("a failed start leaves the person's words, on the screen or for the next one", async () => {
  const creation = Promise.withResolvers<AgentDescriptor>();
  const desktop = freshWindow({ createAgent: () => creation.promise });
  openNewDesk("/home/a.pdf");
  await renderScreen(<NewJobPane />);
  await page.getByRole("textbox").fill("Why?");
  await userEvent.keyboard("{Enter}");
  // The start is still pending when the new desk opens, and its words are already back in the box
  // before the failure is known.
  openNewDesk("/home/b.pdf");
  await expect.element(page.getByRole("textbox")).toHaveValue("Why?");
  creation.reject(new Error("Refused."));
  await expect.element(page.getByRole("textbox")).toHaveValue("Why?");
  // The promise is rejected by now, so this second start fails too, this time with its own desk
  // still on the screen.
  await page.getByRole("button", { name: "Start" }).click();
  await expect.poll(() => desktop.createAgent.mock.settledResults).toHaveLength(2);
  await expect.element(page.getByRole("textbox")).toHaveValue("Why?");
});

test("a half-written request outlasts its window, the sign-in screen, another task and a new desk", async () => {
  // What the desktop has kept from an earlier window. Its revision is 1, so the first edit here
  // has to be sent as revision 2.
  const kept = { message: { text: "Which", revision: 1, writer: "" } };
  const desktop = freshWindow({ readWords: () => kept, changeWords: () => true });
  const request = page.getByRole("textbox");
  initialDocument.set("/home/a.pdf");
  const { unmount } = await renderScreen(<NewJobPane />);
  await expect.element(request).toHaveValue("Which");
  await request.fill("Which birds");
  await unmount();
  initialDocument.set("/home/a.pdf");
  await renderScreen(<NewJobPane />);
  // The fake desktop still answers "Which", so the longer text can only come from what this window
  // remembers.
  await expect.element(request).toHaveValue("Which birds");
  // Only the difference is sent: "Which" has five characters, so " birds" goes in at 5 and nothing
  // is removed. The single call also shows that leaving and coming back write nothing again.
  const change = { at: 5, removed: 0, inserted: " birds" };
  const place = { owner: "new-task", field: "message", revision: 2, follows: "" };
  expect(desktop.changeWords.mock.calls).toEqual([
    [{ ...place, writer: expect.any(String), change }],
  ]);

  selectAgent("a");
  openNewDesk("/home/b.pdf");
  await expect.element(request).toHaveValue("Which birds");
});

test("an own file opens a new desk, unless another job was selected meanwhile", async () => {
  const files = ["/dropped.pdf", "/mine.pdf"];
  // Each call takes the next path, so the first choice, made while "a" is selected, gets
  // "/dropped.pdf".
  freshWindow({ chooseDocument: () => files.shift()! });
  selectAgent("a");
  openPersonalFile();
  selectAgent("b");
  openPersonalFile();
  await expect.poll(initialDocument.get).toBe("/mine.pdf");
  // One new desk has been opened, not two: the first file was dropped because "b" was selected
  // before its answer was handled.
  expect([composerGeneration.get(), selectedAgentId.get()]).toEqual([1, undefined]);
});

test("a deletion can be undone; a dismissed one is carried out, and comes back if that fails", async () => {
  const deletion = Promise.withResolvers<void>();
  const desktop = freshWindow({
    askToKeepJob: () => false,
    deleteJob: () => deletion.promise,
  });
  agents.set([job("a"), job("b")]);
  selectAgent("a");
  await renderScreen(<DeleteUndoToasts />);
  // Keeps the toasts' own lifetime from ending on a busy machine.
  stopTimers();
  // Each job is asked for twice, which must give one entry and one toast. For the selected job
  // "a", the check for unsaved edits comes before the entry is added, so requestDelete looks for
  // an entry again after it.
  for (const id of ["a", "a", "b", "b"]) requestDelete(id);
  await expect.poll(listedIds).toEqual([]);
  const toastOf = (id: string) =>
    page.getByTestId("toast").filter({ hasText: `Deleted “Task ${id}”` });

  await toastOf("a").getByRole("button", { name: "Undo" }).click();
  // Undoing lists the job again but doesn't select it. It lost the selection once the desktop had
  // answered that nothing needs keeping.
  expect([listedIds(), selectedAgentId.get()]).toEqual([["a"], undefined]);
  await toastOf("b").getByRole("button", { name: "Dismiss" }).click();
  await expect.element(toastOf("b")).not.toBeInTheDocument();
  // A committed deletion loses its toast but keeps its entry, so the job stays hidden while the
  // desktop deletes it.
  expect([listedIds(), desktop.deleteJob.mock.calls]).toEqual([["a"], [["b"]]]);
  deletion.reject(new Error("Refused."));
  // The failure drops the entry, and "b" returns to its old place, because the list of jobs itself
  // was never changed.
  await expect.poll(listedIds).toEqual(["a", "b"]);
  expect(toasts.get()).toHaveLength(1);
  expect(() => requestDelete("c")).toThrow("requestDelete: no task c in the list");
});

test("Ctrl+Z brings deleted jobs back, the last one first, but not while a text has the keyboard", async () => {
  freshWindow({ askToKeepJob: () => false });
  agents.set([job("a"), job("b")]);
  await renderScreen(
    <>
      <DeleteUndoToasts />
      <textarea />
    </>,
  );
  stopTimers();
  // "b" is asked first, so "a" is the last deletion and has to come back first.
  for (const id of ["b", "a"]) requestDelete(id);
  // A deletion can be undone by key only once the desktop's answer has come and its toast shows.
  // Pressing earlier could find one of them or none.
  await expect.poll(() => page.getByTestId("toast").elements()).toHaveLength(2);
  const text = page.getByRole("textbox").element() as HTMLElement;
  text.focus();
  await userEvent.keyboard("{Control>}z{/Control}");
  expect(listedIds()).toEqual([]);
  // A comment that is written in a Word document is in a shadow root.
  const root = text.parentElement!.appendChild(document.createElement("div"));
  const comment = document.createElement("textarea");
  root.attachShadow({ mode: "open" }).append(comment);
  // For a listener on the document, the event's target is the host element, not this textarea.
  // Only the composed path shows that a text has the keyboard.
  comment.focus();
  await userEvent.keyboard("{Control>}z{/Control}");
  expect(listedIds()).toEqual([]);
  // Without focus in a text, the same keys now undo.
  comment.blur();
  await userEvent.keyboard("{Control>}z{/Control}");
  expect(listedIds()).toEqual(["a"]);
  await userEvent.keyboard("{Control>}z{/Control}");
  // The order is that of the list of jobs, not that in which they came back.
  expect(listedIds()).toEqual(["a", "b"]);
});

test("a job stays as it is when the person keeps its documents", async () => {
  const question = Promise.withResolvers<boolean>();
  const desktop = freshWindow({ askToKeepJob: () => question.promise });
  agents.set([job("a"), job("b")]);
  selectAgent("a");
  await renderScreen(<DeleteUndoToasts />);
  requestDelete("a");
  requestDelete("a");
  // The second request asks no second question. The call is polled for because the check for
  // unsaved edits of the selected job comes first.
  await expect.poll(() => desktop.askToKeepJob.mock.calls).toEqual([["a"]]);
  // While the question is open, the job is hidden but can't be undone yet, so it has no toast.
  expect(page.getByTestId("toast").elements()).toEqual([]);
  question.resolve(true);
  await expect.poll(listedIds).toEqual(["a", "b"]);
  // The job is deselected only after an answer that lets it go, so keeping it leaves it on the
  // screen.
  expect([selectedAgentId.get(), desktop.deleteJob.mock.calls]).toEqual(["a", []]);
});

test("opening an imported job takes its deletion back; an unlisted one is resumed first", async () => {
  const desktop = freshWindow({ resumeAgent: (id) => job(id) });
  agents.set([job("a")]);
  requestDelete("a");
  await openImportedClaudeCodeSession("a");
  expect([listedIds(), selectedAgentId.get()]).toEqual([["a"], "a"]);
  await openImportedClaudeCodeSession("b");
  // The single call is for "b". The job "a" was still in the list of jobs, merely hidden, and
  // needed no resuming.
  expect([desktop.resumeAgent.mock.calls, selectedAgentId.get()]).toEqual([[["b"]], "b"]);
});

test("an imported job doesn't take the screen from the one to which the person has gone", async () => {
  const resumption = Promise.withResolvers<AgentDescriptor>();
  const desktop = freshWindow({
    importExternalSession: () => job("new"),
    resumeAgent: () => resumption.promise,
  });
  const session = { source: "codex", file: "/a.jsonl", workdir: "/work" } as ExternalSession;
  const imported = importExternalSession(session, "verbatim", false);
  // Waits until the import is done and the resumption pending, so that the person leaves between
  // the two.
  await expect.poll(() => desktop.resumeAgent.mock.calls).toEqual([["new"]]);
  selectAgent("a");
  resumption.resolve(job("new"));
  await imported;
  expect(selectedAgentId.get()).toBe("a");
});

test("recent folders are the person's own four latest, once each", () => {
  // The letters' positions serve as times. The folder "a" is used at 0, 2 and 6 and counts once,
  // at 6. Then come e5, d4 and c3, and b1 is the fifth and falls out.
  freshWindow();
  const inFolders = [..."abacdea"].map((name, time) =>
    job(String(time), { workspaceRoot: name, lastActivityAt: time }),
  );
  // Neither linked files nor an empty workspace is a folder of the person's own, so "x" and "y"
  // add nothing.
  agents.set([...inFolders, job("x", { linkedFiles: true }), job("y", { emptyWorkspace: true })]);
  expect(recentFolders.get().map(({ path, lastUsedAt }) => path + lastUsedAt)).toEqual([
    "a6",
    "e5",
    "d4",
    "c3",
  ]);
});
