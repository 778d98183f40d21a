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

const renders = () => [Inbox, Desk, ViewerPanel].map((pane) => vi.mocked(pane).mock.calls.length);

test("a streamed word renders no other pane, unless it completes a citation", async () => {
  const files = [{ name: "a.pdf", path: "a.pdf", absolutePath: "/work/a/a.pdf" }];
  const summary = { documentCount: 1, folderCount: 0, countsTruncated: false };
  const desktop = await openWindow([job("a", { state: "working" })], {
    getChat: () => [message("m", "assistant", "The")],
    deskListing: () => ({ groups: [{ name: "a", files }], truncated: false, summary }),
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
