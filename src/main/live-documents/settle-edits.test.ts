/*
 * Settles unsaved edits through a test host that works on real files, with scripted answers in
 * place of a person. The tests start from a file that says "old" and a viewer that holds "mine",
 * then disturb the file, the viewer or the save. They compare the decision with the questions
 * asked and with what the file holds in the end.
 */
import { chmodSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import type { UnsavedChangesAnswer } from "@kyr/desktop-protocol/results.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { startTestHost } from "../testing/live-documents.ts";
import { saveOnScreenOrKeep, saveOrKeepAllEdits, settleAllEdits } from "./settle-edits.ts";
import { createUnsavedCopies } from "./unsaved-copies.ts";

/** An edited document, in front of a person who gives these answers. */
async function editing(...answers: UnsavedChangesAnswer[]) {
  const setup = await startTestHost({ "a.md": "old" });
  await setup.open(setup.ui, "a.md");
  setup.ui.type("mine");
  // Answers are used up in order. A question beyond the last one throws, so a test that passes
  // none also proves that nobody was asked.
  const askAboutUnsavedChanges = vi.fn(async (_path: string, _problem?: string) => {
    const answer = answers.shift();
    if (!answer) throw new Error("The person was asked once too often.");
    return answer;
  });
  // Only `keep` is a spy, so dropping copies still runs the real code, on a folder of its own.
  const unsavedCopies = { ...createUnsavedCopies(temporaryFolder()), keep: vi.fn() };
  const documents = { ...setup.hostOptions, unsavedCopies, askAboutUnsavedChanges };
  const file = setup.path("a.md");
  // An entry is undefined when the person was asked without a failed save or a conflict before it.
  const problems = () => askAboutUnsavedChanges.mock.calls.map(([, problem]) => problem);
  return { ...setup, documents, file, problems, read: () => readFileSync(file, "utf8") };
}

const CHANGED = "a.md has changed on disk. Saving replaces that version.";
const GONE = "a.md can't be saved (it was deleted or moved).";
const PROTECTED = "a.md can't be saved (it is read-only).";
const change = (file: string) => writeFileSync(file, "theirs");
const remove = (file: string) => rmSync(file);
const protect = (file: string) => chmodSync(file, 0o444);

// The columns after the name are the disturbance, the answers, the problems shown, the decision
// and the file's final content. In the last row "save" tries again and meets the same refusal, so
// the problem is listed twice before "discard" leaves "old" in place.
test.for<
  [string, (file: string) => void, UnsavedChangesAnswer[], string[], "leave" | "stay", string]
>([
  ["a file that can be saved", () => {}, [], [], "leave", "mine"],
  ["a changed file, saved", change, ["save"], [CHANGED], "leave", "mine"],
  ["a changed file, given up", change, ["discard"], [CHANGED], "leave", "theirs"],
  ["a changed file, kept on screen", change, ["cancel"], [CHANGED], "stay", "theirs"],
  ["a deleted file, saved", remove, ["save"], [GONE], "leave", "mine"],
  ["a read-only file", protect, ["save", "discard"], [PROTECTED, PROTECTED], "leave", "old"],
])("%s", async ([, prepare, answers, problems, decision, content]) => {
  const app = await editing(...answers);
  prepare(app.file);
  expect(await settleAllEdits(app.documents)).toBe(decision);
  expect(app.problems()).toEqual(problems);
  expect(app.read()).toBe(content);
});

test("edits in an agent's page are written only with the person's consent", async () => {
  const app = await editing("discard");
  // This flag rules out saving unasked: the first call may only keep a copy, and the second asks
  // at once, with no problem to show.
  Object.assign(app.ui.source, { holdsForeignCopy: true });
  await saveOrKeepAllEdits(app.documents);
  expect(app.documents.unsavedCopies.keep).toHaveBeenCalledWith(app.file, Buffer.from("mine"));
  expect(await settleAllEdits(app.documents)).toBe("leave");
  expect([app.problems(), app.read()]).toEqual([[undefined], "old"]);
});

test("a viewer that never counts as saved can be left", async () => {
  const app = await editing("discard");
  // The write succeeds but the viewer stays dirty. After three unasked saves the fourth round
  // asks, so "discard" finds "mine" already on disk.
  app.ui.beforeAnswer = (op) => op === "markSaved" && Promise.reject(new Error("late"));
  expect(await settleAllEdits(app.documents)).toBe("leave");
  expect([app.problems(), app.read()]).toEqual([[undefined], "mine"]);
});

test("a slow save goes on while the person is asked, and is not given up", async () => {
  // Promises and file access stay real; only the timeouts wait for the test to advance them.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const app = await editing("save");
  const disk = Promise.withResolvers<void>();
  app.ui.beforeAnswer = (op) => op === "readBytes" && disk.promise;
  const decision = settleAllEdits(app.documents);
  // The save's timeout starts after some asynchronous steps, so time advances repeatedly, 5
  // seconds a try, until the 10 seconds of patience have run out.
  await vi.waitFor(async () => {
    await vi.advanceTimersByTimeAsync(5_000);
    expect(app.problems()).toEqual(["Saving a.md takes unusually long."]);
  });
  // The answer "save" joins the save that is still running, which can finish only now.
  disk.resolve();
  expect([await decision, app.read()]).toEqual(["leave", "mine"]);
});

test("a save that a full disk refuses names the document, and the edits are kept", async () => {
  const app = await editing();
  const full = Object.assign(new Error("ENOSPC: no space left on device"), { code: "ENOSPC" });
  const documents = { ...app.documents, resolveWritePath: () => Promise.reject(full) };
  await expect(saveOnScreenOrKeep(documents)).rejects.toThrow(
    "a.md can't be saved (the disk is full).",
  );
  // The copy is made without holding up the error, so it may come after the rejection.
  await vi.waitFor(() =>
    expect(documents.unsavedCopies.keep).toHaveBeenCalledWith(app.file, Buffer.from("mine")),
  );
});
