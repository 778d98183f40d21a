/*
 * Runs the page's transport against a made-up endpoint in place of the main process. `connect`
 * records what the transport sends and keeps its listeners, and `receive` hands them a message as
 * if the main process had sent it. The tests cover calls and their replies, events, and requests
 * that a handler answers, including what happens to values that don't fit their schema.
 */
import { IpcError } from "@kyr/desktop-protocol/ipc-errors.ts";
import { expect, test, vi } from "vitest";
import { createShellClientTransport } from "./client-transport.ts";

/** A transport whose main process answers calls with `reply`. */
function connect(reply?: unknown) {
  const listeners: [channel: string, listener: (value: unknown) => void][] = [];
  const endpoint = {
    invoke: vi.fn(async (..._call: unknown[]) => reply),
    send: vi.fn(async () => true),
    addListener: (...entry: (typeof listeners)[number]) => void listeners.push(entry),
    removeListener: (_: string, removed: unknown) => {
      // Finds the entry by the function itself, so the transport has to remove the very function
      // that it added.
      const index = listeners.findIndex(([, listener]) => listener === removed);
      if (index >= 0) listeners.splice(index, 1);
    },
  };
  const receive = async (channel: string, value: unknown) => {
    for (const [name, listener] of listeners) if (name === channel) listener(value);
    // Lets pending promises run first, so that a handler's reply has been sent when the test goes
    // on.
    await new Promise(setImmediate);
  };
  return { transport: createShellClientTransport(endpoint), endpoint, receive };
}

test("a call sends its arguments one by one and gives the value", async () => {
  const { transport, endpoint } = connect({ ok: true, value: 7 });
  // The trailing `undefined` is passed on as an argument of its own and not dropped.
  expect(await transport.invoke("sendPrompt", ["a", undefined])).toBe(7);
  expect(endpoint.invoke).toHaveBeenCalledWith("kyr:invoke", "sendPrompt", "a", undefined);
  // A successful result may lack a value; the call then gives undefined.
  expect(await connect({ ok: true }).transport.invoke("signOut", [])).toBeUndefined();
});

test("a failed call rejects with the main process's error", async () => {
  const error = { code: "not-found", message: "No.", path: "/a", method: "fsExists" } as const;
  const call = connect({ ok: false, error }).transport.invoke("fsExists", []);
  await expect(call).rejects.toBeInstanceOf(IpcError);
  await expect(call).rejects.toMatchObject(error);
});

// No reply, a bare value, and a failure whose code the schema doesn't accept.
test.each([undefined, "done", { ok: false, error: { code: "lost", message: "No." } }])(
  "the answer %j is not taken for a result",
  async (reply) => {
    await expect(connect(reply).transport.invoke("getChat", ["a"])).rejects.toThrow(
      /^invoke\(getChat\): main returned something that is not an IpcResult — ./,
    );
  },
);

test("events are checked, and reach every listener that still listens", async () => {
  const { transport, receive } = connect();
  const [first, second] = [vi.fn(), vi.fn()];
  const stop = transport.onEvent(first);
  transport.onEvent(second);
  // Lacks its `agentId`, so it reaches neither listener.
  await receive("kyr:event", { type: "agent-removed" });
  // The extra `more` is removed by the check, and the handlers get the event without it.
  await receive("kyr:event", { type: "agent-removed", agentId: "a", more: 1 });
  stop();
  await receive("kyr:event", { type: "save-requested" });
  expect(first.mock.calls).toEqual([[{ type: "agent-removed", agentId: "a" }]]);
  // The second listener hears the complete removal and the save request; the first had stopped
  // before the latter.
  expect(second).toHaveBeenCalledTimes(2);
});

test("the newest handler serves the requests, and only its own removal stops it", async () => {
  const { transport, endpoint, receive } = connect();
  const [first, second] = [vi.fn(async () => 1), vi.fn(async () => 2)];
  const removeFirst = transport.serveDocumentRequests(first);
  const removeSecond = transport.serveDocumentRequests(second);
  // The second handler has already taken the first one's place, so this late removal must not stop
  // it.
  removeFirst();
  await receive("kyr:document-request", { id: "d1", op: "dirty" });
  removeSecond();
  // Nobody serves requests any more, so `d2` gets no reply and `d1` remains the only one.
  await receive("kyr:document-request", { id: "d2", op: "dirty" });
  expect(first).not.toHaveBeenCalled();
  expect(endpoint.send.mock.calls).toEqual([
    ["kyr:document-reply", { id: "d1", ok: true, result: 2 }],
  ]);
});

// An error gives its message, a number its digits and a plain object its JSON.
test.each([
  [new Error("No."), "No."],
  [42, "42"],
  [{ reason: "No." }, '{"reason":"No."}'],
])("a handler that fails with %s answers %j", async (thrown, error) => {
  const { transport, endpoint, receive } = connect();
  // Throws at once instead of returning a rejected promise; that has to be answered as well.
  transport.serveCanvasRequests(() => {
    throw thrown;
  });
  await receive("kyr:canvas-request", { id: "canvas1", agentId: "a", op: "closeTab" });
  expect(endpoint.send).toHaveBeenCalledWith("kyr:canvas-reply", {
    id: "canvas1",
    ok: false,
    error,
  });
});

test("a reply that is lost on its way is followed by an error", async () => {
  const { transport, endpoint, receive } = connect();
  // False means that the reply was not sent. Only the first attempt fails, so the error that
  // follows gets through.
  endpoint.send.mockResolvedValueOnce(false);
  transport.serveDocumentRequests(async () => ({ bytes: new Uint8Array(99_999), version: 1 }));
  await receive("kyr:document-request", { id: "d1", op: "readBytes" });
  expect(endpoint.send).toHaveBeenLastCalledWith("kyr:document-reply", {
    id: "d1",
    ok: false,
    error: "The page's answer could not be sent.",
  });
});

test("a malformed request is refused when its id can name it, else dropped", async () => {
  const { transport, endpoint, receive } = connect();
  const handler = vi.fn();
  transport.serveDocumentRequests(handler);
  // All four requests fail the check, but only `d1` is a string that isn't empty, so there is one
  // refusal and three are dropped.
  for (const id of ["d1", "", 7, undefined]) {
    await receive("kyr:document-request", { id, op: "markSaved", version: -1 });
  }
  expect(handler).not.toHaveBeenCalled();
  expect(endpoint.send).toHaveBeenCalledTimes(1);
  expect(endpoint.send).toHaveBeenCalledWith("kyr:document-reply", {
    id: "d1",
    ok: false,
    error: expect.stringMatching(/^documentRequest: payload did not match its schema — ./),
  });
});
