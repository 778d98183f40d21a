import { Desk } from "@kyr/agent-ui/files/desk.tsx";
import { Inbox } from "@kyr/agent-ui/inbox/inbox.tsx";
import { job, message } from "@kyr/agent-ui/testing/records.ts";
import { ViewerPanel } from "@kyr/agent-ui/viewer/viewer-panel.tsx";
import { expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { openFile } from "./canvas/canvas-operations.ts";
import { selectAgent } from "./jobs/navigation.ts";
import { openWindow } from "./testing/open-window.tsx";

vi.mock("@kyr/agent-ui/files/desk.tsx", { spy: true });
vi.mock("@kyr/agent-ui/inbox/inbox.tsx", { spy: true });
vi.mock("@kyr/agent-ui/viewer/viewer-panel.tsx", { spy: true });

const SUMMARY = { documentCount: 1, folderCount: 0, countsTruncated: false };

const renders = () => [Inbox, Desk, ViewerPanel].map((pane) => vi.mocked(pane).mock.calls.length);

test("a streamed word renders no other pane, unless it completes a citation", async () => {
  const files = [{ name: "a.pdf", path: "a.pdf", absolutePath: "/work/a/a.pdf" }];
  const desktop = await openWindow([job("a", { state: "working" })], {
    getChat: () => [message("m", "assistant", "The")],
    deskListing: () => ({ groups: [{ name: "a", files }], truncated: false, summary: SUMMARY }),
  });
  const stream = async (text: string, shown: string) => {
    const parts = [{ kind: "text" as const, text, streaming: true }];
    desktop.emit({ type: "chat-updated", agentId: "a", messageId: "m", parts });
    await expect.element(page.getByTestId("chat-pane")).toMatchTextContent(shown);
  };
  selectAgent("a");
  openFile("a.pdf", "pdf");
  await page.getByRole("button", { name: "Desk", exact: true }).click();
  await expect.poll(() => Math.min(...renders())).toBeGreaterThan(0);

  const before = renders();
  await stream("The rent is", "The rent is");
  await stream("The rent is due monthly [1](a.pdf#page", "monthly");
  expect(renders()).toEqual(before);

  await stream("The rent is due monthly [1](a.pdf#page=1&block=rent). And", "And");
  expect(renders().map((count, pane) => count > before[pane]!)).toEqual([false, true, true]);
});

test("a document that the agent is writing renders and lists the desk only when a file is named", async () => {
  const listing = { groups: [], truncated: false, summary: SUMMARY };
  const deskListing = vi.fn((..._request: unknown[]) => listing);
  const desktop = await openWindow([job("a", { state: "working" })], {
    getChat: () => [message("m", "assistant", "I write it.")],
    deskListing,
  });
  const write = async (args: object, status: "running" | "ok" = "running") => {
    const part = { kind: "tool-call" as const, toolCallId: "w", toolName: "write", args, status };
    desktop.emit({ type: "chat-updated", agentId: "a", messageId: "m", parts: [part] });
    // Rendering takes place in a later task.
    await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  };
  selectAgent("a");
  await expect.poll(() => deskListing.mock.calls.length).toBeGreaterThan(0);

  const text = `${"The tenant pays. ".repeat(20)}See lease.pdf. `;
  await write({ path: "draft.md", content: text });
  const named = () => JSON.stringify(deskListing.mock.calls.at(-1));
  await expect.poll(named).toContain("draft.md");
  const before = [renders(), deskListing.mock.calls.length];
  for (let length = 1; length <= 20; length++) {
    await write({ path: "draft.md", content: `${text}Clause ${length}.md `.repeat(length) });
  }
  expect([renders(), deskListing.mock.calls.length]).toEqual(before);

  await write({ path: "draft.md", content: `${text}And more.pdf` }, "ok");
  await expect.poll(named).toContain("more.pdf");
});
