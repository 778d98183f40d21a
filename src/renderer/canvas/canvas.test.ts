/*
 * Checks the pure canvas operations on small hand-made canvases, without stores or a viewer.
 * Results are compared as tab lists with the active tab in brackets, as mount keys, or by identity
 * where an operation must return its argument. Each operation returns a new canvas and leaves its
 * input alone, so the tests chain them freely.
 */
import type { JobCanvas } from "@kyr/agent-ui/viewer/shared/canvas.ts";
import { mountKey } from "@kyr/agent-ui/viewer/shared/canvas.ts";
import type { ChatPart } from "@kyr/desktop-protocol/records.ts";
import { expect, test } from "vitest";
import { tabsOf } from "../testing/canvas-window.ts";
import {
  activeTab,
  type Canvases,
  mapCanvas,
  newTabId,
  noticeActivity,
  removeCanvasTab,
  setCanvas,
  showDocument,
  topDocumentOf,
  withChat,
  withMount,
  withReload,
  withVersion,
} from "./canvas.ts";

/** A canvas whose tabs have their documents' names as ids. */
function canvasOf(names: string, activeTabId: string, fields: Partial<JobCanvas> = {}): JobCanvas {
  // Spreads the string into letters: `"ab"` gives tabs `a` and `b`, each with the same letter as
  // its path. The known mount at version 3 shows whether an operation kept or dropped the report.
  const tabs = [...names].map((id) => ({
    id,
    entry: {
      kind: "document",
      docPath: id,
      docKind: "pdf",
      mount: { known: true, version: 3 },
    } as const,
  }));
  return { tabs, activeTabId, collapsed: false, chat: "docked", unread: false, ...fields };
}

const only = (canvas: JobCanvas): Canvases => new Map([["job", canvas]]);

test("tab ids are eight base-36 digits", () => {
  // The set drops duplicates, so finding 100 matches proves that the ids are well formed and also
  // distinct.
  const ids = new Set(Array.from({ length: 100 }, newTabId));
  expect([...ids].filter((id) => /^[0-9a-z]{8}$/.test(id))).toHaveLength(100);
});

// Closing `b` (index 1) activates index 0, `a`. Closing `a` has no left neighbour, so the index is
// held at 0 and `b` moves up. In the last row the closed tab is not active, so `c` stays on top.
test.each([
  ["a", "a", "[b] c"],
  ["b", "b", "[a] c"],
  ["c", "c", "a [b]"],
  ["c", "a", "b [c]"],
])("with %s on top, closing %s leaves %s", (active, closed, left) => {
  expect(tabsOf(removeCanvasTab(canvasOf("abc", active), closed)!)).toBe(left);
});

test("a canvas goes with its last tab, and knows no other tabs", () => {
  expect(mapCanvas(only(canvasOf("a", "a")), "job", (c) => removeCanvasTab(c, "a")).size).toBe(0);
  expect(() => removeCanvasTab(canvasOf("ab", "a"), "x")).toThrow(
    'no tab "x" on this canvas; its tabs are a, b',
  );
  expect(() => activeTab(canvasOf("a", "x"))).toThrow('activeTabId "x" does not name');
});

test("what changes nothing returns the same map", () => {
  // `toBe` compares identity: an equal copy would fail, as callers could no longer tell that
  // nothing changed.
  const all = only(canvasOf("ab", "b"));
  expect(setCanvas(all, "other", null)).toBe(all);
  expect(mapCanvas(all, "other", () => null)).toBe(all);
  expect(mapCanvas(all, "job", (canvas) => withChat(canvas, "docked"))).toBe(all);
  // The report is for `a` while `b` is on top, so it is ignored.
  expect(
    mapCanvas(all, "job", (canvas) => withMount(canvas, { docPath: "a" }, { known: false })),
  ).toBe(all);
  expect(showDocument(all, "job", { docPath: "b" })).toBe(all);
});

test("a document comes up on the tab that shows its current file, or on a new one", () => {
  const show = (canvas: JobCanvas, docPath: string) =>
    showDocument(only(canvas), "job", { docPath }).get("job")!;
  expect(tabsOf(show(canvasOf("ab", "b"), "a"))).toBe("[a] b");
  expect(tabsOf(show(canvasOf("ab", "a"), "c"))).toBe("a b [c]");
  // The tab shows version 1, not the current file, so the same path gets a second tab.
  expect(tabsOf(show(withVersion(canvasOf("a", "a"), 1), "a"))).toBe("a [a]");
  expect(show(canvasOf("a", "a", { collapsed: true }), "a").collapsed).toBe(false);
});

// The reload count survives a change of version: after one reload, version 1 is `#1`, and the next
// reload makes it `#2`.
test("each version and each reload makes a new mount", () => {
  let canvas = canvasOf("a", "a");
  const changes = [2, "reload", 1, "reload", undefined] as const;
  const keys = changes.map((change) => {
    canvas = change === "reload" ? withReload(canvas) : withVersion(canvas, change);
    return mountKey(topDocumentOf(canvas)!, "job");
  });
  expect(keys).toEqual(["job a@v2", "job a@v2#1", "job a@v1#1", "job a@v1#2", "job a#2"]);
  // Returning to the current file drops the mount report that the canvas started with.
  expect(topDocumentOf(canvas)!.mount).toEqual({ known: false });
});

const question = (resolved: boolean) => [{ kind: "permission", resolved } as ChatPart];

// Only an unanswered question brings a hidden chat forward; an answered one just marks it unread.
// A chat already showing is left as it is.
test.each([
  ["hidden", question(false), { chat: "overlay", unread: false }],
  ["hidden", question(true), { chat: "hidden", unread: true }],
  ["overlay", question(false), { chat: "overlay", unread: false }],
  ["docked", [], { chat: "docked", unread: false }],
] as const)("activity in a chat that is %s: %j", (chat, parts, expected) => {
  expect(noticeActivity(canvasOf("a", "a", { chat }), parts)).toMatchObject(expected);
});

test("undocking the chat expands the canvas, and showing it marks it read", () => {
  expect(withChat(canvasOf("a", "a", { collapsed: true }), "hidden").collapsed).toBe(false);
  expect(withChat(canvasOf("a", "a", { chat: "hidden", unread: true }), "docked").unread).toBe(
    false,
  );
});
