/*
 * Runs agent requests and the person's own actions against a canvas window from the test helpers,
 * and checks the replies, the tabs and what the desktop is told. The tests share the module-level
 * stores, so the order of steps within a test matters: each reply depends on what the steps before
 * it left on screen. In the tab lists, brackets mark the active tab.
 */
import { job } from "@kyr/agent-ui/testing/records.ts";
import { guardPageUntilPressed } from "@kyr/node-kit/press-guard.ts";
import { expect, test, vi } from "vitest";
import { agents } from "../shared/jobs.ts";
import { selectedAgentId } from "../shared/selection.ts";
import { canvasWindow, JOB, renderRequest, tabIdAt, tabsOf } from "../testing/canvas-window.ts";
import { sameCanvasContext } from "./canvas-context.ts";
import { collapseCanvas, openFile } from "./canvas-operations.ts";
import { announcedContext, paneSize } from "./context-announcer.ts";

// The spy replaces the real guard so that its calls can be counted. The counts below need it to
// start each test at zero.
vi.mock("@kyr/node-kit/press-guard.ts", () => ({ guardPageUntilPressed: vi.fn() }));

const opening = (docPath: string) => ({ op: "openDocument", docPath, readOnly: false }) as const;

test("the agent learns which document its page or document took off the screen", async () => {
  const { request } = canvasWindow(["a.pdf"]);
  collapseCanvas();
  expect(await request(opening("a.pdf"))).toEqual({ visible: true });
  expect(await request(opening("b.md"))).toEqual({ visible: true, unmountedDocument: "a.pdf" });
  // A collapsed canvas stays mounted, so the page that comes next still reports `b.md` as
  // displaced.
  collapseCanvas();
  expect(await request(renderRequest("Plan"))).toEqual({
    visible: true,
    unmountedDocument: "b.md",
  });
  // So far a document gave way to a document, then to a page; neither calls for the guard.
  expect(guardPageUntilPressed).not.toHaveBeenCalled();
  // A page was on top, so no document is reported. The kind on screen goes from page to document,
  // which does trigger the guard.
  expect(await request(opening("a.pdf"))).toEqual({ visible: true });
  expect(guardPageUntilPressed).toHaveBeenCalledOnce();
  // With another job selected, the page still gets its tab, but it is not visible and displaces
  // nothing on screen.
  selectedAgentId.set("other");
  expect(await request(renderRequest("Chart"))).toEqual({ visible: false });
  expect(tabsOf()).toBe("a.pdf b.md Plan [Chart]");
});

test("the agent closes tabs until there are none", async () => {
  const { request } = canvasWindow(["a.pdf", "b.md"]);
  const [first, second] = [tabIdAt(0), tabIdAt(1)];
  await expect(request({ op: "closeTab", tabId: "x" })).rejects.toThrow(
    `its tabs are ${first}, ${second}`,
  );
  expect(await request({ op: "closeTab", tabId: first })).toEqual({
    closed: true,
    tabs: [{ id: second, shows: { kind: "document", docPath: "b.md" } }],
    activeTabId: second,
  });
  expect(guardPageUntilPressed).not.toHaveBeenCalled();
  // Without a `tabId` the active tab is closed. It was the last, so the canvas goes too, the reply
  // has no `activeTabId`, and the guard is called because nothing is left on screen.
  expect(await request({ op: "closeTab" })).toEqual({ closed: true, tabs: [] });
  expect(guardPageUntilPressed).toHaveBeenCalledOnce();
  await expect(request({ op: "closeTab" })).rejects.toThrow(
    "this task's canvas has no tabs to close",
  );
});

test("the agent learns of a document that the person opens, unless it was on top", () => {
  const { desktop } = canvasWindow([]);
  openFile("a.pdf", "pdf");
  openFile("a.pdf", "pdf");
  expect(desktop.notifyCanvasOpened.mock.calls).toEqual([[JOB, "a.pdf"]]);
});

test("each job's context is announced when it changes, and withdrawn with the job", () => {
  const { desktop } = canvasWindow([]);
  // `splice(0)` empties the recorded calls, so each check sees only the announcements since the
  // previous one.
  const announced = () =>
    desktop.setCanvasContext.mock.calls
      .splice(0)
      .map(([id, context]) =>
        [id, context?.kind, ...Object.values(context?.visibility ?? {})].join(" "),
      );
  agents.set([job(JOB), job("other")]);
  expect(announced()).toEqual(["job empty collapsed", "other empty background"]);
  // The new title is not part of a context, so this adds no line to the next list.
  agents.set([job(JOB, { title: "Renamed" }), job("other")]);
  openFile("a.md", "inkwright");
  paneSize.set({ width: 600, height: 400 });
  paneSize.set({ width: 601, height: 400 });
  expect(announced()).toEqual([
    "job document visible",
    "job document visible 600 400",
    "job document visible 601 400",
  ]);
  expect(announcedContext(JOB)).toMatchObject({ docPath: "a.md", viewerKind: "markdown" });
  agents.set([]);
  selectedAgentId.set(undefined);
  // A withdrawn context is undefined and joins as an empty string, hence the space after `other`.
  expect(announced()).toEqual(["other ", "job document unselected"]);
});

// Keys differ in order at both levels here, so comparing the JSON texts would call these contexts
// different.
test("the order of a context's keys does not matter", () => {
  const visibility = { state: "visible", width: 1, height: 2 } as const;
  expect(
    sameCanvasContext(
      { kind: "empty", agentId: JOB, tabs: [], visibility },
      {
        visibility: { height: 2, width: 1, state: "visible" },
        tabs: [],
        agentId: JOB,
        kind: "empty",
      },
    ),
  ).toBe(true);
});
