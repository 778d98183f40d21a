import { job } from "@kyr/agent-ui/testing/records.ts";
import { expect, test } from "vitest";
import { openFile, selectTab } from "../canvas/canvas-operations.ts";
import { agents } from "../shared/jobs.ts";
import { selectedAgentId } from "../shared/selection.ts";
import { canvasWindow, JOB, renderRequest, tabIdAt, tabsOf } from "../testing/canvas-window.ts";
import { requestDelete } from "./job-deletion.ts";
import { openSettings, selectAgent, startNewJob } from "./navigation.ts";

type CanvasRequest = Parameters<ReturnType<typeof canvasWindow>["request"]>[0];

/** An agent's page on top of a.md, with a document inside that the person has edited. */
async function editingInPage() {
  const { desktop, request } = canvasWindow(["a.md"], { askToKeepJob: () => false });
  agents.set([job(JOB), job("other")]);
  await request(renderRequest("Plan"));
  desktop.settleEdits.mockClear().mockImplementation(async (mayAsk) => ({
    status: mayAsk ? "kept" : "needs-consent",
  }));
  const place = () => `${selectedAgentId.get()}: ${tabsOf()}`;
  return { desktop, request, place };
}

test.each<[string, () => unknown, string]>([
  ["a new task", startNewJob, "undefined: a.md [Plan]"],
  ["another task", () => selectAgent("other"), "other: a.md [Plan]"],
  ["the settings", () => openSettings(), "undefined: a.md [Plan]"],
  ["deleting the task", () => requestDelete(JOB), "undefined: a.md [Plan]"],
  ["a document", () => openFile("b.md", "inkwright"), "job: a.md Plan [b.md]"],
  ["another tab", () => selectTab(tabIdAt(0)), "job: [a.md] Plan"],
])("%s comes only when the edits in an agent's page may go", async (_, leave, left) => {
  const { desktop, place } = await editingInPage();
  leave();
  await expect.poll(() => desktop.settleEdits.mock.settledResults).toHaveLength(1);
  expect(place()).toBe("job: a.md [Plan]");
  desktop.settleEdits.mockResolvedValue({ status: "settled" });
  leave();
  await expect.poll(place).toBe(left);
  expect(desktop.settleEdits.mock.calls).toEqual([[true], [true]]);
});

test.each<[CanvasRequest, string]>([
  [renderRequest("Chart"), "the person is being asked whether to save the open document's edits"],
  [{ op: "openDocument", docPath: "b.md", readOnly: false }, "so nothing was opened"],
])("the agent's %j does not displace the edits in its page", async (asked, refusal) => {
  const { request, place } = await editingInPage();
  await expect(request(asked)).rejects.toThrow(refusal);
  expect(place()).toBe("job: a.md [Plan]");
});
