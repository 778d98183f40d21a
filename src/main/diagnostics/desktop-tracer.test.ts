/*
 * Runs the desktop tracer and the traced API against a test relay and checks the spans that arrive
 * there. `tracing` connects a stub API, the tracer and a sharing switch; a test calls the API or
 * broadcasts events, then reads the result through `traces`. Recording goes on in the background
 * after a call returns, so the tests wait for spans instead of expecting them at once.
 */
import type { DesktopApi } from "@kyr/desktop-protocol/methods.ts";
import { startTestRelay } from "@kyr/harness/observability/testing/received-spans.ts";
import { traceAttributionEnv } from "@kyr/harness/observability/trace-attribution.ts";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { freePort } from "@kyr/test-kit/free-port.ts";
import { expect, test, vi } from "vitest";
import { createDesktopTracer } from "./desktop-tracer.ts";
import { traceBroadcast, tracedDesktopApi } from "./traced-api.ts";

const attributionEnv = () =>
  traceAttributionEnv({
    status: { identity: { email: "ada@firm.example", subject: "user-1", organizationId: "org-1" } },
    appInfo: { version: "1.2.3", packaged: true, platform: "linux" },
  });

/**
 * Takes just the methods that a test calls; the cast below hides that the others are undefined.
 */
async function tracing(methods: Partial<Record<keyof DesktopApi, () => Promise<unknown>>>) {
  const { baseUrl, spans } = await startTestRelay();
  // An object rather than a plain boolean, so that a test can flip the switch after the tracer has
  // been created; the tracer asks again at each event.
  const sharing = { isOn: true };
  const collectionEnabled = () => sharing.isOn;
  const tracer = createDesktopTracer({ config: { baseUrl }, attributionEnv, collectionEnabled });
  /** Name, session, input and output of each trace, once that many have arrived. */
  async function traces(count: number) {
    await eventually(() => expect(spans).toHaveLength(count));
    // Closing sends what is left before the spans are read, so a trace too many would appear in
    // the list and fail the comparison. The tracer is shut down afterwards, so call this last in a
    // test.
    await tracer.close();
    const keys = ["session.id", "langfuse.trace.input", "langfuse.trace.output"];
    // Missing attributes become "-", and the lines are sorted so that the comparison doesn't
    // depend on the order of arrival.
    return spans
      .map(({ name, attributes }) => [name, ...keys.map((key) => attributes[key] ?? "-")].join(" "))
      .sort();
  }
  return { api: tracedDesktopApi(methods as DesktopApi, tracer), tracer, sharing, spans, traces };
}

test("a failed call is labelled with the account and the error's name, never its message", async () => {
  // The message is a path, so the final check can search all the span data for "Merger". The name
  // consists of letters only, which `outcomeOf` requires before it records a name.
  const error = new TypeError("/home/ada/Merger.pdf");
  const { api, spans, traces } = await tracing({ closeAgent: () => Promise.reject(error) });
  await expect(api.closeAgent("job-1")).rejects.toBe(error);
  await traces(1);
  // Five fields under two prefixes give ten attributes, for example
  // `langfuse.trace.metadata.source` and `langfuse.observation.metadata.source`, both "desktop".
  const metadata = Object.entries({
    ...{ appVersion: "1.2.3", buildEnv: "production", platform: "linux" },
    ...{ tavriOrganizationId: "org-1", source: "desktop" },
  }).flatMap(([key, value]) =>
    ["trace", "observation"].map((of) => [`langfuse.${of}.metadata.${key}`, value]),
  );
  expect(spans[0]!.attributes).toMatchObject({
    "langfuse.trace.name": "desktop.closeAgent",
    "langfuse.environment": "production",
    "session.id": "job-1",
    "user.id": "user-1",
    "langfuse.release": "1.2.3",
    "langfuse.trace.tags": ["platform:linux", "org:org-1"],
    "langfuse.observation.type": "span",
    "langfuse.observation.input": "{}",
    "langfuse.observation.level": "ERROR",
    "langfuse.observation.status_message": "TypeError",
    ...Object.fromEntries(metadata),
  });
  expect(JSON.stringify(spans)).not.toContain("Merger");
});

test("calls and events are traced under their job, without paths, while chats are shared", async () => {
  const done = async () => {};
  const { api, tracer, sharing, traces } = await tracing({
    createAgent: async () => ({ id: "new" }),
    saveOpenDocument: async () => ({ status: "conflict", docPath: "Merger.pdf" }),
    ...{ checkDocuments: done, setSelectedAgent: done, requestAppAction: done, deleteJob: done },
  });
  // The switch is off for this call, so "private" must not appear among the traces.
  sharing.isOn = false;
  await api.deleteJob("private");
  sharing.isOn = true;
  // No job is selected yet, so this trace has no session. Its input is the number of documents,
  // not their names.
  await api.checkDocuments(["Merger.pdf"]);
  await api.setSelectedAgent("shown");
  await api.createAgent({ title: "Merger" });
  await api.saveOpenDocument();
  // Only the request with `applied: true` is expected as a trace; this one leaves none.
  await api.requestAppAction({ kind: "chat-presentation", presentation: "hidden" });
  await api.requestAppAction({ kind: "chat-presentation", presentation: "docked", applied: true });
  // Without a `change` the event leaves no trace. With one, the version and origin are recorded,
  // and the path is left out.
  const changed = { type: "fs-changed", agentId: "job", root: "/Merger" } as const;
  traceBroadcast(tracer, changed);
  traceBroadcast(tracer, {
    ...changed,
    change: { docPath: "Merger.pdf", version: 2, origin: "ui.save" },
  });
  // The text equals the account's email address, so the trace must show "[account email]" in its
  // place.
  const target = { pageIndex: 0, rects: [], blockText: "ada@firm.example" };
  const action = { kind: "open-citation", target, docPath: "Merger.pdf" } as const;
  traceBroadcast(tracer, { type: "app-action-requested", action });
  // Six traces remain from the calls and broadcasts above. `createAgent` is filed under the id it
  // returned, "new", although "shown" is selected; `documentChanged` uses the event's own
  // `agentId`.
  expect(await traces(6)).toEqual([
    'desktop.chatPresentation shown {"presentation":"docked"} -',
    'desktop.checkDocuments - {"count":1} -',
    'desktop.citationOpened shown {"target":{"pageIndex":0,"rects":[],"blockText":"[account email]"}} -',
    'desktop.createAgent new {"model":null} {"agentId":"new"}',
    'desktop.documentChanged job {"version":2,"origin":"ui.save"} -',
    'desktop.saveOpenDocument shown {"overwrite":false} {"saved":false,"status":"conflict","version":null}',
  ]);
});

test("a relay that is down costs a line on standard error, and none at all leaves the API alone", async () => {
  const stderr = vi.spyOn(console, "error").mockImplementation(() => {});
  const api = { chooseDocument: async () => null } as DesktopApi;
  const deps = { attributionEnv, collectionEnabled: () => true };
  // Without a config the tracer is disabled, and the very same API object comes back, unwrapped.
  expect(tracedDesktopApi(api, createDesktopTracer({ ...deps, config: undefined }))).toBe(api);
  // Nothing is expected to listen on a free port, so the export is refused while the call itself
  // still returns its null.
  const config = { baseUrl: `http://127.0.0.1:${await freePort()}` };
  const traced = tracedDesktopApi(api, createDesktopTracer({ ...deps, config }));
  expect(await traced.chooseDocument()).toBeNull();
  await eventually(() =>
    expect(stderr).toHaveBeenCalledWith(
      expect.stringMatching(/^langfuse: export failed: .*ECONNREFUSED/),
    ),
  );
});
