/*
 * Checks what a job's chat sends to the desktop and what it shows while that is under way. Some
 * tests call the callbacks of `jobActions` directly, on a scripted desktop and a host of mocks,
 * and compare the prompts, the reported errors and the restored selections. The others render
 * `JobChat` in a browser page and change its props by rerendering, as a change of the job's record
 * would. The callbacks return before their work is done, so most results are polled for. Where the
 * time between sending and the answer matters, a test holds the promise of `sendPrompt` open.
 */
import { frameDeskSelection } from "@kyr/agent-protocol/notice-frame.ts";
import { job, message } from "@kyr/agent-ui/testing/records.ts";
import { renderScreen } from "@kyr/agent-ui/testing/render-screen.tsx";
import { type DesktopScript, scriptedDesktop } from "@kyr/agent-ui/testing/scripted-desktop.ts";
import type { AgentDescriptor, ChatMessage } from "@kyr/desktop-protocol/records.ts";
import { expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { freshWindow } from "../testing/fresh-window.ts";
import { JobChat } from "./job-chat.tsx";
import { jobActions } from "./job-chat-actions.ts";

const OLD_FILES = ["a.pdf", "b.pdf"];
const refuse = () => Promise.reject(new Error("No."));

/**
 * An empty selection must leave the text as it is: `resend` compares the scoped text with the
 * plain one to learn whether files are selected now.
 */
function hostWith(selection: string[] = []) {
  return {
    openCitation: vi.fn(),
    openMcpServers: vi.fn(),
    openModelProviders: vi.fn(),
    reportError: vi.fn(),
    scopePrompt: (text: string) => frameDeskSelection(text, selection),
    restoreScope: vi.fn(),
  };
}

function actionsWith(script: DesktopScript, selection?: string[], isOnlySaved = false) {
  const desktop = scriptedDesktop({
    // The taken back message carries its files in its frame, so a retry can send the text
    // unchanged, while an edit has to unframe it for the selection. The script comes after this
    // default and can replace it.
    rewindToMessage: () => ({ text: frameDeskSelection("old", OLD_FILES) }),
    ...script,
  });
  const host = hostWith(selection);
  return { desktop, host, ...jobActions(desktop, { agentId: "a", isOnlySaved }, host) };
}

test.each<[string, string | undefined, string[], string]>([
  [
    "a retry sends the old words and files",
    undefined,
    ["c.pdf"],
    frameDeskSelection("old", OLD_FILES),
  ],
  ["an edit keeps the old files", "new", [], frameDeskSelection("new", OLD_FILES)],
  ["an edit takes the files selected now", "new", ["c.pdf"], frameDeskSelection("new", ["c.pdf"])],
])("%s", async (_, text, selection, prompt) => {
  const { desktop, onRetryMessage, onEditMessage } = actionsWith({}, selection);
  if (text) onEditMessage("m", text);
  else onRetryMessage("m");
  await expect.poll(() => desktop.sendPrompt.mock.calls).toEqual([["a", prompt]]);
});

test("a task that is only saved is opened before it gets a message", async () => {
  // Opening fails the first time and works from then on.
  const opening = vi
    .fn(() => job("a"))
    .mockImplementationOnce(() => {
      throw new Error("There is no folder.");
    });
  const { desktop, host, onSend, onEditMessage } = actionsWith({ resumeAgent: opening }, [], true);
  // The first message fails twice over: the job can't be opened and the send is refused. The
  // reason for the failed opening must be reported, as it explains the refusal.
  desktop.sendPrompt.mockRejectedValueOnce(new Error("no agent registered"));
  onSend("one");
  const refusal = new Error("There is no folder.");
  await expect.poll(() => host.reportError.mock.calls).toEqual([["sendPrompt", refusal]]);
  onSend("two");
  // Checked without waiting: the prompt has to go out in the same turn as the click, not after the
  // job has opened.
  expect(desktop.sendPrompt.mock.lastCall).toEqual(["a", "two"]);
  onEditMessage("m", "three");
  await expect.poll(() => desktop.sendPrompt.mock.calls.length).toBe(3);
  // Two messages and one edit, each of which opens the job for itself.
  expect(opening).toHaveBeenCalledTimes(3);
});

test.each<[string, DesktopScript, (chat: ReturnType<typeof actionsWith>) => void, string, string]>([
  ["a prompt", { sendPrompt: refuse }, (chat) => chat.onSend("new"), "sendPrompt", "new"],
  ["a retry", { sendPrompt: refuse }, (chat) => chat.onRetryMessage("m"), "rewindToMessage", "old"],
  [
    "an edit",
    { sendPrompt: refuse },
    (chat) => chat.onEditMessage("m", "new"),
    "rewindToMessage",
    "new",
  ],
])(
  "%s that fails is reported, and its files are selected again",
  async (_, script, act, action, words) => {
    const chat = actionsWith(script, ["c.pdf"]);
    act(chat);
    await expect.poll(() => chat.host.restoreScope.mock.calls.length).toBe(1);
    expect(chat.host.reportError).toHaveBeenCalledExactlyOnceWith(action, new Error("No."));
    // A retry gives back the files of the message that was taken back, an edit those selected when
    // it was made.
    const files = words === "old" ? OLD_FILES : ["c.pdf"];
    const prompt = frameDeskSelection(words, files);
    expect(chat.host.restoreScope.mock.calls).toEqual([["a", prompt]]);
  },
);

// The rewind fails before there is a prompt to resend, so `resend` falls back to the text that it
// scoped at the start. The host cleared the selection then, and it would be lost otherwise.
test("an edit of a message that can't be taken back selects its files again", async () => {
  const chat = actionsWith({ rewindToMessage: refuse }, ["c.pdf"]);
  chat.onEditMessage("m", "new");
  const prompt = frameDeskSelection("new", ["c.pdf"]);
  await expect.poll(() => chat.host.restoreScope.mock.calls).toEqual([["a", prompt]]);
});

test("a chat is busy from the moment that a message is sent, and offers to stop the turn once it runs", async () => {
  const taken = Promise.withResolvers<undefined>();
  const desktop = freshWindow({ sendPrompt: () => taken.promise });
  const chat = (agent: AgentDescriptor, ...messages: ChatMessage[]) => (
    <JobChat agentId="a" agent={agent} messages={messages} fsGeneration={0} host={host} />
  );
  // One host serves both renders, since its identity must not change. `chat` reads it when called,
  // so it may be declared after it.
  const host = hostWith();
  const { rerender } = await renderScreen(chat(job("a")), desktop);
  const field = page.getByRole("textbox", { name: "Message" });
  await field.fill("one");
  await userEvent.keyboard("{Enter}");
  await field.fill("two");
  await userEvent.keyboard("{Enter}");
  await expect.element(page.getByRole("alert")).toMatchTextContent("Not sent");
  await expect.element(page.getByRole("button", { name: "Send" })).toBeDisabled();
  const shown = () => page.getByText("one", { exact: true }).elements().length;
  expect(shown()).toBe(1);

  // The record arrives while the send is still pending. The text was on screen before it, so a
  // count of one shows that it isn't doubled.
  const arrived = { ...message("m", "user", { kind: "text", text: "one" }), createdAt: Date.now() };
  await rerender(chat(job("a", { state: "working" }), arrived));
  expect(shown()).toBe(1);
  taken.resolve(undefined);
  await page.getByRole("button", { name: "Stop the running agent" }).click();
  expect(desktop.abortAgent.mock.calls).toEqual([["a"]]);
  await rerender(chat(job("a")));
  // Nothing is typed again: the refused "two" must still be in the field, and its first attempt
  // must not have reached the desktop.
  await page.getByRole("button", { name: "Send" }).click();
  expect(desktop.sendPrompt.mock.calls).toEqual([
    ["a", "one"],
    ["a", "two"],
  ]);
});

test.each<[string, AgentDescriptor, string | undefined]>([
  ["its cause", job("a", { state: "error", error: "Killed." }), "Killed."],
  ["that there is no cause", job("a", { state: "error" }), "No cause was reported."],
  ["nothing that its last message says", job("a", { state: "error", error: "Said." }), undefined],
  ["nothing of another job", job("b", { state: "error", error: "Killed." }), undefined],
])("the banner of a failed job says %s", async (_, agent, text) => {
  const messages = [message("m", "assistant", { kind: "error", message: "Said." })];
  await renderScreen(
    <JobChat agentId="a" agent={agent} messages={messages} fsGeneration={0} host={hostWith()} />,
  );
  const banner = page.getByTestId("chat-failure").query()?.textContent;
  // Without an expected text this compares with undefined, which is what the query gives when
  // there is no banner.
  expect(banner).toEqual(text && expect.stringContaining(text));
});

test("a message that follows a failed one brings no banner of that failure", async () => {
  const taken = Promise.withResolvers<undefined>();
  const failed = job("a", { state: "error", error: "Said." });
  const said = message("m", "assistant", { kind: "error", message: "Said." });
  // The job stays failed in both renders, so the new message alone has to make the banner go.
  const chat = (...messages: ChatMessage[]) => (
    <JobChat agentId="a" agent={failed} messages={messages} fsGeneration={0} host={host} />
  );
  const host = hostWith();
  const { rerender } = await renderScreen(
    chat(said),
    freshWindow({ sendPrompt: () => taken.promise }),
  );
  await page.getByRole("textbox", { name: "Message" }).fill("one");
  await userEvent.keyboard("{Enter}");
  await rerender(chat(said, message("n", "user", { kind: "text", text: "one" })));
  await expect.element(page.getByTestId("chat-failure")).not.toBeInTheDocument();
  taken.resolve(undefined);
});

test("a citation of a file that appears later can be clicked", async () => {
  const desktop = freshWindow({ fsExists: () => ({ exists: false }) });
  const messages = [message("m", "assistant", "I write [summary](summary.md) now.")];
  const chat = (generation: number) => (
    <JobChat
      agentId="a"
      agent={job("a")}
      messages={messages}
      fsGeneration={generation}
      host={hostWith()}
    />
  );
  const { rerender } = await renderScreen(chat(0), desktop);
  await expect.element(page.getByLabelText(/summary.md is not in this workspace/)).toBeVisible();
  // The new answer has to be in place before the rerender, whose higher `fsGeneration` makes the
  // chat ask again.
  desktop.fsExists.mockResolvedValue({ exists: true, kind: "file" });
  await rerender(chat(1));
  await expect.element(page.getByRole("button", { name: /summary/ })).toBeEnabled();
});
