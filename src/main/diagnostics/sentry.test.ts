/*
 * Runs the real reporting client against a local server that records each request body, so most
 * tests judge what actually leaves the process. The reporting helper starts both and returns the
 * fake shell, the recorded bodies and controls for failing and for the switch. Tests await a flush
 * before they look at the bodies, since sending is asynchronous. The last two tests check
 * integration selection and release naming without a server.
 */
import { EventEmitter } from "node:events";
import { text } from "node:stream/consumers";
import { startTestServer } from "@kyr/test-kit/local-server.ts";
import { getClient } from "@sentry/node";
import { expect, test, vi } from "vitest";
import { captureFatalError, initSentry, setSentryCollectionEnabled } from "./sentry.ts";
import { selectSentryIntegrations, sentryReleaseName } from "./sentry-client.ts";

async function reporting({ isPackaged = true, isOn = true }) {
  const received: string[] = [];
  const { port } = await startTestServer(async (request, response) => {
    received.push(await text(request));
    response.end();
  });
  const shell = new EventEmitter();
  const on = (event: string, listener: (detail: never) => void) => {
    shell.on(event, listener as () => void);
    return () => {};
  };
  const app = { name: "Tessary", version: "1.2.3", appFolder: "/app", isPackaged, on };
  initSentry(() => isOn, app, `http://${"0".repeat(32)}@127.0.0.1:${port}/1`);
  return {
    shell,
    received,
    fail: (message: string) => captureFatalError(new Error(message), "startup", 30_000),
    switchTo(value: boolean) {
      // Both sides of the switch have to change: the variable that the client's callback reads,
      // and the option set on the started client.
      isOn = value;
      setSentryCollectionEnabled(value);
    },
  };
}

test("the switch can't be set before the start", async () => {
  // The client is module state that another test may have set, so a fresh copy of the module is
  // needed to see it unset.
  vi.resetModules();
  const fresh = await import("./sentry.ts");
  expect(() => fresh.setSentryCollectionEnabled(true)).toThrow("called before initSentry");
});

test("a working copy sends nothing, whatever the switch says", async () => {
  const { received, fail, switchTo } = await reporting({ isPackaged: false });
  switchTo(true);
  await fail("never");
  expect(received).toEqual([]);
});

test("reports follow the switch, also one that is already on its way", async () => {
  const { received, fail, switchTo } = await reporting({ isOn: false });
  await fail("before");
  switchTo(true);
  await fail("allowed");
  // Not awaited on purpose. The capture is queued on the client's promise ahead of the option
  // change that switchTo queues, while isOn turns false at once. The event is thus captured with
  // the option still on, and must be stopped later on its way.
  const late = fail("late");
  switchTo(false);
  await late;
  expect(received).toEqual([expect.stringMatching(/"value":"allowed"/)]);
});

test("only abnormal ends of the shell's processes are reported", async () => {
  const { shell, received, fail } = await reporting({ isOn: true });
  // Waits for the client to load, because an EventEmitter does not keep events for later
  // listeners. This report is the first body, hence the slice(1) below.
  await fail("started");
  shell.emit("process-gone", { kind: "browser", reason: "killed" });
  shell.emit("process-gone", { kind: "page", reason: "oom" });
  await getClient()?.flush(30_000);
  expect(received.slice(1)).toEqual([
    expect.stringContaining("'renderer' process exited with 'oom'"),
  ]);
});

test("attachments, and failures of the client itself, never leave", async () => {
  const { received, fail } = await reporting({});
  await fail("started");
  const client = getClient()!;
  client.captureEvent({ message: "plain" }, { attachments: [{ filename: "a", data: "Merger" }] });
  client.addEventProcessor((event) => {
    // The client may report an error thrown in a processor as an event of its own. Exactly one
    // further body is expected, that of "plain", so neither the trap nor this error may arrive.
    if (event.message === "trap") throw new Error("/home/ada/Merger.pdf");
    return event;
  });
  client.captureEvent({ message: "trap" });
  await client.flush(30_000);
  expect(received.slice(1)).toEqual([expect.not.stringContaining("Merger")]);
});

test("the process integration takes its namesake's place, and must have one", () => {
  const own = { name: "ChildProcess", setup() {} };
  const defaults = ["Console", "ChildProcess", "Context"].map((name) => ({ name }));
  // Besides the replacement, the default "Console" integration is expected to be gone, while
  // "Context" stays.
  expect(selectSentryIntegrations(defaults, own)).toEqual([own, { name: "Context" }]);
  expect(() => selectSentryIntegrations([], own)).toThrow('no default "ChildProcess" integration');
});

test("a release's name has only characters that the service allows", () => {
  // A space and a dot in the name become hyphens, whereas the version keeps its dots. The result
  // fits the release pattern of the whitelist.
  expect(sentryReleaseName("My App 2.x_y", "1.2.3")).toBe("My-App-2-x_y@1.2.3");
});
