/*
 * Tests the transport between the main process and its pages with fake pages and fake message
 * channels, so no window is needed. What the transport sends lands in a page's send mock; what a
 * page would say is fed in through the captured invoke handler and channel listeners. Each test
 * starts with a new transport and a page with id 3, which is also the one that canvas requests go
 * to. The clock is faked because canvas requests have time limits.
 */
import type { ShellPage } from "@kyr/shell/page.ts";
import type { CallHandler, PageMessages } from "@kyr/shell/page-messages.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  createShellServerTransport,
  peerIdOf,
  type ShellServerTransport,
} from "./shell-server-transport.ts";

/** A fake page with what the transport uses, whose events the test emits. */
function createPage(id: number, { runsForeignScripts = false } = {}) {
  const listeners: [event: string, listener: () => void][] = [];
  const told = new Set<string>();
  // Records the event before the listeners run, so a listener that asks isDestroyed or hasCrashed
  // already gets the new state.
  const emit = (event: string) => {
    told.add(event);
    for (const [name, listener] of listeners) if (name === event) listener();
  };
  const page = {
    id,
    runsForeignScripts,
    isDestroyed: () => told.has("destroyed"),
    hasCrashed: () => told.has("crashed"),
    send: vi.fn(async () => true),
    on: (event: string, listener: () => void) => {
      listeners.push([event, listener]);
      // Unsubscribing does nothing here: the listener stays in the list and hears later events
      // too.
      return () => {};
    },
  };
  // The cast covers the members of ShellPage that the fake lacks, and the added type keeps the
  // mock methods of send usable in the tests.
  return Object.assign(page as unknown as ShellPage & Pick<typeof page, "send">, { emit });
}

let invoke: CallHandler;
let listeners: Map<string, (sender: ShellPage, value: unknown) => void>;
let transport: ShellServerTransport;
let page: ReturnType<typeof createPage>;

beforeEach(() => {
  vi.useFakeTimers();
  listeners = new Map();
  const messages: PageMessages = {
    handle: (_, handler) => {
      invoke = handler;
    },
    on: (channel, listener) => {
      listeners.set(channel, listener);
      return () => {};
    },
  };
  page = createPage(3);
  transport = createShellServerTransport({ messages, canvasSender: () => page });
});
afterEach(() => vi.useRealTimers());

const reply = (channel: string, sender: ShellPage, value: unknown) =>
  listeners.get(channel)!(sender, value);

// There is no bindPeer here: the call alone makes the page a receiver of events, though it is
// answered with an error. That error is a resolved value, not a rejection.
test("a call before the server stands fails, but the page gets events from then on", async () => {
  expect(await invoke(page, "getChat", "a")).toEqual({
    ok: false,
    error: {
      code: "unknown",
      message: "invoke: no server handler installed — createDesktopServer was never called",
      method: "getChat",
    },
  });
  transport.publish({ type: "save-requested" });
  expect(page.send).toHaveBeenCalledWith("kyr:event", { type: "save-requested" });
});

test("a closed page gets no more events", () => {
  transport.bindPeer(page);
  page.emit("destroyed");
  transport.publish({ type: "save-requested" });
  expect(page.send).not.toHaveBeenCalled();
});

// connectPage, unlike bindPeer, opens the way for requests only; the single send counted at the
// end is the request itself.
test("a page that is only asked for its document gets no events", async () => {
  transport.connectPage(page);
  const dirty = transport.requestDocument(peerIdOf(page), { id: "d1", op: "dirty" });
  reply("kyr:document-reply", page, { id: "d1", ok: true, result: false });
  expect(await dirty).toBe(false);
  transport.publish({ type: "save-requested" });
  expect(page.send).toHaveBeenCalledTimes(1);
});

test("a request that its page can't take fails", async () => {
  transport.connectPage(page);
  page.send.mockResolvedValue(false);
  const dirty = transport.requestDocument(peerIdOf(page), { id: "d1", op: "dirty" });
  await expect(dirty).rejects.toThrow("the page could not take the request");
});

// The first three replies must leave the request open: one comes from another page, one has no ok
// field, and one names an id that nobody waits for. If the first one counted, the result would be
// "forged".
test("only the page that was asked can answer for its document", async () => {
  const other = createPage(4);
  transport.bindPeer(page);
  transport.bindPeer(other);
  const dirty = transport.requestDocument(peerIdOf(page), { id: "d1", op: "dirty" });
  reply("kyr:document-reply", other, { id: "d1", ok: true, result: "forged" });
  reply("kyr:document-reply", page, { id: "d1" });
  reply("kyr:document-reply", page, { id: "d2", ok: true });
  reply("kyr:document-reply", page, { id: "d1", ok: true, result: true });
  expect(await dirty).toBe(true);

  // A reply to d2 has already come while nobody waited for it; it must not be kept and answer this
  // request.
  const failing = transport.requestDocument(peerIdOf(page), { id: "d2", op: "dirty" });
  reply("kyr:document-reply", page, { id: "d2", ok: false, error: "No document." });
  await expect(failing).rejects.toThrow("No document.");
});

// A navigated page still exists but no longer holds the document, so its requests end like those
// of a closed one. Two are open at once to show that the first is not the only one to fail.
test.each(["destroyed", "crashed", "navigated"])(
  "requests end when their page is %s",
  async (event) => {
    transport.bindPeer(page);
    const requests = ["d1", "d2"].map((id) =>
      transport.requestDocument(peerIdOf(page), { id, op: "readBytes" }),
    );
    page.emit(event);
    for (const request of requests) {
      await expect(request).rejects.toThrow(
        "the page holding this document went away before the operation finished",
      );
    }
  },
);

test("a request that can't be sent or correlated fails at once", async () => {
  const dirty = { id: "d1", op: "dirty" } as const;
  await expect(transport.requestDocument({ key: "9" }, dirty)).rejects.toThrow(
    "requestDocument: peer 9 is not connected",
  );
  transport.bindPeer(page);
  // An empty id is refused like a missing one, even though this page is connected.
  await expect(transport.requestDocument(peerIdOf(page), { ...dirty, id: "" })).rejects.toThrow(
    "requestDocument: the request carries no string id, so its reply could never be correlated",
  );
});

// Closing without a tabId gets 600 seconds, sixty times the limit of the other two requests.
test.each([
  [{ op: "render", pageId: "p", title: "", url: "" }, 10_000],
  [{ op: "closeTab" }, 600_000],
  [{ op: "closeTab", tabId: 7 }, 10_000],
])("canvas work %j is given up after %d ms", async (fields, limit) => {
  const request = { id: "canvas1", agentId: "a", ...fields } as never;
  // Attached before the clock moves, so the rejection already has a handler when it happens.
  const outcome = expect(transport.requestCanvas(request)).rejects.toThrow(
    `the canvas page did not answer within ${limit}ms`,
  );
  // The right id from the wrong page must not end the wait.
  reply("kyr:canvas-reply", createPage(4), { id: "canvas1", ok: true });
  // One millisecond before the limit the timer must still be pending; the next step fires it.
  await vi.advanceTimersByTimeAsync(limit - 1);
  expect(vi.getTimerCount()).toBe(1);
  await vi.advanceTimersByTimeAsync(1);
  await outcome;
});

test.each([
  ["navigated", "the app's page was loaded anew before the canvas operation finished"],
  ["crashed", "the app's page crashed before the canvas operation finished"],
  ["destroyed", "the desktop window closed before the canvas operation finished"],
])("canvas work ends when its page is %s", async (event, message) => {
  const request = { id: "canvas1", agentId: "a", op: "closeTab" } as const;
  const closing = expect(transport.requestCanvas(request)).rejects.toThrow(message);
  page.emit(event);
  await closing;
  // The time limit has to be cancelled together with the request, or its timer would stay behind.
  expect(vi.getTimerCount()).toBe(0);
});

// canvasSender still returns this page, so the transport has to look at the page's state before it
// sends.
test.each(["destroyed", "crashed"])("a page that is %s is asked nothing", async (event) => {
  transport.bindPeer(page);
  page.emit(event);
  const dirty = transport.requestDocument(peerIdOf(page), { id: "d1", op: "dirty" });
  await expect(dirty).rejects.toThrow("requestDocument: peer 3 is not connected");
  const request = { id: "canvas1", agentId: "a", op: "closeTab" } as const;
  await expect(transport.requestCanvas(request)).rejects.toThrow(
    "the desktop window is gone, so the canvas is not reachable",
  );
});

// The first event, whose page holds only a pageIndex, must not reach the listener. The second
// arrives with the page's id 3 as the string key "3".
test("viewer events are checked and name their page", () => {
  const listener = vi.fn();
  transport.onViewerEvent(listener);
  reply("kyr:viewer-event", page, { type: "page-changed", page: { pageIndex: 1 } });
  reply("kyr:viewer-event", page, { type: "document-edited" });
  expect(listener.mock.calls).toEqual([[{ key: "3" }, { type: "document-edited" }]]);
});

// The server handler is installed and the page is bound, so neither a missing server nor a missing
// connection explains the refusals.
test("a page that runs foreign scripts may neither call methods nor get events", async () => {
  const viewer = createPage(4, { runsForeignScripts: true });
  const serve = vi.fn();
  transport.onInvoke(serve);
  transport.bindPeer(viewer);
  expect(await invoke(viewer, "createAgent", {})).toMatchObject({ ok: false });
  expect(serve).not.toHaveBeenCalled();
  transport.publish({ type: "agents-changed" } as never);
  expect(viewer.send).not.toHaveBeenCalled();
});
