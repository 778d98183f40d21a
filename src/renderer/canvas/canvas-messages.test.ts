/*
 * Plays the messages of a canvas page through handleCanvasMessage, then checks the replies, the
 * error store and the calls that reach the scripted desktop. showPage puts the page on top first,
 * because links act only while their page is there. Its post runs each message through
 * parseCanvasMessage before the handler gets it. Two tables check apart from this which links
 * resolve to a path and which are refused.
 */
import { parseCanvasMessage } from "@kyr/desktop-protocol/canvas-messages.ts";
import { pageField } from "@kyr/desktop-protocol/typed-words.ts";
import { guardPageUntilPressed } from "@kyr/node-kit/press-guard.ts";
import { expect, test, vi } from "vitest";
import { canvasWindow, JOB, renderRequest, tabsOf } from "../testing/canvas-window.ts";
import { resolveCanvasOpenDocument } from "./canvas-links.ts";
import { handleCanvasMessage } from "./canvas-messages.ts";
import { openFile } from "./canvas-operations.ts";
import { panelError, topDocument } from "./canvas-store.ts";
import { announcedContext } from "./context-announcer.ts";

vi.mock("@kyr/node-kit/press-guard.ts", () => ({ guardPageUntilPressed: vi.fn() }));

async function showPage() {
  const { desktop, request } = canvasWindow([], {
    fsExists: () => ({ exists: true, kind: "file", readOnly: true }),
  });
  await request(renderRequest("Plan"));
  const page = { pageId: "Plan", title: "Plan", version: 1, sourceFile: "plan.html" };
  /** Posts a message as often as asked. It claims to come from another page. */
  const post = (type: string, fields: (index: number) => object, times = 1) => {
    // Nothing is awaited here, so a whole burst is handled before the first answer of the desktop
    // can arrive.
    for (let index = 0; index < times; index++) {
      const data = { type: `canvas:${type}`, pageId: "another", ...fields(index) };
      handleCanvasMessage(parseCanvasMessage(data)!, page);
    }
  };
  return { desktop, page, post };
}

test.each([
  ["notes/a.md#page=2", "notes/a.md"],
  ["document://a%20b.pdf#page=2", "a b.pdf"],
])("the link %s opens %s", (href, path) => {
  expect(resolveCanvasOpenDocument(href).document.documentId).toBe(path);
});

// Paths are decoded before they are tested, so %2Fetc%2Fx.pdf counts as the absolute /etc/x.pdf.
// An empty list has no first item to open.
test.each([
  [
    "document:///tmp/a.pdf",
    'Cannot open "/tmp/a.pdf": canvas links must be workspace-relative paths.',
  ],
  ["%2Fetc%2Fx.pdf", 'Cannot open "/etc/x.pdf"'],
  ["file%3A///etc/x.pdf", 'Cannot open "file:///etc/x.pdf"'],
  ["/tmp/a.pdf", "not a document:// link"],
  ["document://[]", "Canvas link carried no document (document://[])."],
  ['document://[{"document":{"documentId":""},"page":1}]', "names an empty document path"],
])("the link %s is refused", (href, reason) => {
  expect(() => resolveCanvasOpenDocument(href)).toThrow(reason);
});

test("what is filled in on a page is kept until the agent has it", async () => {
  const { desktop, page } = await showPage();
  const send = (type: string, fields: object = {}) =>
    handleCanvasMessage(
      parseCanvasMessage({ type: `canvas:${type}`, pageId: "p", ...fields })!,
      page,
    );
  const [dish, remark] = ['["order","dish"] 0', '["","remark"] 0'];
  const kept = { text: JSON.stringify({ [dish]: "Soup" }), revision: 1, writer: "" };
  desktop.readWords.mockResolvedValue({ [pageField("Plan")]: kept });
  desktop.changeWords.mockResolvedValue(true);
  expect(await send("ready")).toEqual({ type: "canvas:fill", fields: { [dish]: "Soup" } });

  const both = { [dish]: "Soup", [remark]: "No salt" };
  send("fields", { fields: both });
  desktop.submitFromCanvas.mockRejectedValueOnce(new Error("No."));
  const order = { mode: "run", trigger: "order", payload: {}, form: "order" };
  // The page may have emptied more than it sent.
  expect(await send("submit", order)).toEqual({ type: "canvas:fill", fields: both });
  desktop.submitFromCanvas.mockResolvedValue(undefined);
  // This submission is still under way when the next fields arrive. Its reply may name only what
  // was sent: the dish, which belongs to the submitted form, and not the remark.
  const taken = send("submit", order);
  send("fields", { fields: { [dish]: "Soup", [remark]: "No salt!" } });
  expect(await taken).toEqual({ type: "canvas:taken", fields: { [dish]: "Soup" } });
  // A page may send a note at each change, long before the person is done.
  const note = { mode: "note", trigger: "draft", payload: { remark: "No salt!" } };
  expect(await send("submit", note)).toEqual({ type: "canvas:taken", fields: {} });
  const fields = { [remark]: "No salt!" };
  // The dish went with the order. The remark comes back in its later wording, as neither
  // submission took it.
  expect(await send("ready")).toEqual({ type: "canvas:fill", fields });
});

test("a page has twenty runs and a hundred notes", async () => {
  const { desktop, post } = await showPage();
  // The count stands at 20 when the 21st run comes, so that one is refused before it reaches the
  // desktop.
  post("submit", () => ({ mode: "run", trigger: "go", payload: {} }), 21);
  expect(panelError.get()).toMatch(/^This page has made 20 "run" submissions and is now refused\./);
  // Notes have a count of their own, and an accepted one clears the error that the refused run
  // left.
  post("submit", (index) => ({ mode: "note", trigger: "tick", payload: index }), 100);
  expect(panelError.get()).toBeUndefined();
  post("submit", () => ({ mode: "note", trigger: "tick", payload: null }));
  // 20 runs and 100 notes got through. The 101st note did not, so the last payload is still the
  // index 99.
  expect(desktop.submitFromCanvas).toHaveBeenCalledTimes(120);
  expect(desktop.submitFromCanvas).toHaveBeenLastCalledWith(JOB, {
    pageId: "Plan",
    pageTitle: "Plan",
    sourceFile: "plan.html",
    mode: "note",
    trigger: "tick",
    payload: 99,
  });
});

test("a burst of links opens one document, and the page's error goes with the page", async () => {
  const { desktop, post } = await showPage();
  // Only 200 of the 5000 links are looked up. The first to open takes the page off the top, and
  // the others then find it gone and stop.
  post("open-document", (index) => ({ href: `${index}.pdf#page=2` }), 5000);
  post("error", () => ({ message: "x is not defined" }));
  expect(panelError.get()).toBe("x is not defined");
  await expect.poll(() => tabsOf()).toBe("Plan [0.pdf]");
  // The next clicks may still be meant for the page, which can follow its links by itself.
  expect(guardPageUntilPressed).toHaveBeenCalledOnce();
  expect([topDocument.get()?.readOnly, panelError.get()]).toEqual([true, undefined]);
  expect(desktop.fsExists).toHaveBeenCalledTimes(200);
});

test("a page's viewers are known until it withdraws them or leaves the screen", async () => {
  const { desktop, post } = await showPage();
  const viewers = ["a.pdf", "b.pdf", "c.pdf", "a.pdf"].map((docPath) => ({ docPath, kind: "pdf" }));
  // Announcing a.pdf again replaces its entry and moves it to the end: b, c, a. Without c, that
  // leaves b and a.
  post("viewer-announced", (index) => viewers[index]!, 4);
  // Only the first withdrawal finds c.pdf in the list. The other two change nothing and don't
  // reach the desktop.
  post("viewer-withdrawn", () => ({ docPath: "c.pdf" }), 3);
  expect(announcedContext(JOB)).toMatchObject({ viewers: [viewers[1], viewers[0]] });
  expect(desktop.announceCanvasViewer).toHaveBeenLastCalledWith(JOB, "Plan", viewers[0]);
  // Once a document is on top, the page's remaining viewers are withdrawn in one call, with null
  // in place of a path.
  openFile("a.md", "inkwright");
  await expect
    .poll(() => desktop.withdrawCanvasViewer.mock.calls)
    .toEqual([
      [JOB, "Plan", "c.pdf"],
      [JOB, "Plan", null],
    ]);
});
