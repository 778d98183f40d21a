/*
 * Runs JobWorker against real child processes that play a scripted list of steps, and checks the
 * faults, exit codes and crash reports that result. `start` hands the steps over in AGENT_STEPS
 * and gathers the worker's events; steps write frames to pipe 1, free text to pipe 2 and
 * diagnostics to pipe 3. Events arrive asynchronously, so tests wait for readiness, the exit or
 * the crash report before they compare. The hook after each test disposes the workers, so that a
 * script that stays does not outlive its test.
 */
import { join } from "node:path";
import { REFUSED_EXIT_CODE } from "@kyr/agent-protocol/wire.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Step } from "../testing/scripted-agent.ts";
import type { HarnessCrashReport } from "./crash-notes.ts";
import { JobWorker, type JobWorkerOptions } from "./job-worker.ts";
import { linkWhenReady } from "./worker-launch.ts";

const frame = (value: object): Step => ({ pipe: 1, text: `${JSON.stringify(value)}\n` });
/**
 * The protocol number and the job id must match what the worker expects, with `start` using "job"
 * as well; otherwise the hello is refused.
 */
const hello = frame({ type: "hello", protocol: 2, jobId: "job", conversationId: 1 });
const emptyView = { conversation: { id: 1 }, entries: [], docs: {} };
const view = frame({ type: "view", conversationId: 1, value: emptyView, history: [] });
const agent = frame({ type: "agent", model: null, thinkingLevel: null });
const fault = (message: string) => frame({ type: "fault", message });
const stay: Step = { stay: true };

const workers: JobWorker[] = [];

beforeEach(() => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  vi.spyOn(process.stderr, "write").mockReturnValue(true);
});

afterEach(async () => {
  // `splice(0)` empties the shared list, so no worker is disposed again after the next test. The
  // mocks are restored last, to keep output during the shutdown silent.
  await Promise.all(workers.splice(0).map((worker) => worker.dispose()));
  vi.restoreAllMocks();
});

/**
 * The options are spread last and so can replace any default. Handlers are added in the same tick
 * as the process is started, before any of its events can be delivered.
 */
function start(steps: Step[], options: Partial<JobWorkerOptions> = {}) {
  const faults: string[] = [];
  const crashed = Promise.withResolvers<HarnessCrashReport>();
  const worker = new JobWorker({
    jobId: "job",
    workspaceRoot: temporaryFolder(),
    bin: join(import.meta.dirname, "../testing/scripted-agent.ts"),
    disposeKillTimeoutMs: 50,
    env: { AGENT_STEPS: JSON.stringify(steps) },
    onCrash: crashed.resolve,
    ...options,
  });
  workers.push(worker);
  worker.onFault((message) => faults.push(message));
  const exited = new Promise<number | null>((resolve) => worker.onExit(resolve));
  return { worker, faults, exited, crashed: crashed.promise };
}

test("a worker is ready once it has greeted, shown a conversation and named its model", async () => {
  // The hello comes last on purpose: readiness depends on a set of missing frame types, not on
  // their order.
  const { worker, faults } = start([view, agent, hello, stay]);
  await worker.ready();
  expect(worker.snapshot()).toMatchObject({ activeConversationId: 1, agent: { model: null } });
  expect(faults).toEqual([]);
});

test("frames are read whole, however the stream is cut", async () => {
  const bytes = [...Buffer.from(`${JSON.stringify({ type: "fault", message: "é" })}\r\n\n`)];
  // "é" is the two bytes C3 A9 in UTF-8, and the cut falls between them. Decoding each chunk by
  // itself would garble the letter.
  const cut = bytes.indexOf(0xc3) + 1;
  const { faults, exited } = start([
    { pipe: 1, bytes: bytes.slice(0, cut) },
    { wait: 30 },
    { pipe: 1, bytes: bytes.slice(cut) },
    { pipe: 1, text: '{"type":"fault","message":"last"}' },
  ]);
  expect(await exited).toBe(0);
  // The carriage return and the empty line cause no fault, and the last frame counts although no
  // newline ends it.
  expect(faults).toEqual(["é", "last"]);
});

test("a line that is no frame is reported and skipped", async () => {
  const rejected: string[] = [];
  const { worker, faults, exited } = start(
    [
      { pipe: 1, text: `${"x".repeat(301)}\n{"type":"ping"}\n{"type":"ping"}\n` },
      frame({ type: "response", id: "7", ok: false, error: "no" }),
      hello,
      view,
      agent,
    ],
    { onFrameError: (line) => rejected.push(line) },
  );
  await worker.ready();
  await exited;
  // One fault stands for both pings, as only the first unknown frame is reported. The 301
  // characters are one over the limit, so the fault shows 300 and an ellipsis.
  expect(faults).toEqual([
    expect.stringMatching(/^could not read a worker frame \(.*\): x{300}…$/),
    'the worker sent a frame this desktop does not know, and will ignore it: {"type":"ping"}',
    "the worker answered request 7, which nothing is waiting on: no",
  ]);
  // The callback gets the whole line, unlike the fault.
  expect(rejected).toEqual(["x".repeat(301)]);
});

test.each([
  [{ protocol: 1, jobId: "job" }, "the worker speaks protocol 1; this desktop speaks 2"],
  [{ protocol: 2, jobId: "other" }, "the worker is running job other, not job"],
])("a hello of %j is refused", async (greeting, reason) => {
  const strange = frame({ type: "hello", conversationId: 1, ...greeting });
  // A refused hello leaves the process running, but it stays in the set of missing frames, so the
  // view and the agent that follow can't make the worker ready.
  const { worker, faults } = start([strange, view, agent, stay]);
  await expect(worker.ready()).rejects.toThrow(`the worker's hello was refused: ${reason}`);
  expect(faults).toEqual([`could not apply a hello frame: ${reason}`]);
});

test("changes to a conversation that was never shown end the process", async () => {
  const ops = frame({ type: "ops", conversationId: 3, ops: [] });
  // The script would stay, so its exit shows that the worker ended it. The view after the bad
  // frame is ignored, and an end during disposal adds no second fault.
  const { faults, exited } = start([hello, ops, view, stay]);
  await exited;
  expect(faults).toEqual([
    "could not apply a ops frame: ops for conversation 3, which the worker never sent a view of",
  ]);
});

test("a request fails when no answer comes, and when the process ends before it", async () => {
  const slow = start([hello, stay], { requestTimeoutMs: 50 });
  await expect(slow.worker.abort()).rejects.toThrow(
    "The harness did not acknowledge abort within 0.05 seconds.",
  );
  const { worker, exited } = start([{ exit: 3 }]);
  // The prompt is sent before the exit is noticed, so it is pending and fails with the others. The
  // abort further down is refused before anything is sent.
  await expect(worker.prompt("Hi")).rejects.toThrow(
    "the harness exited (code 3) before answering the request",
  );
  expect(await exited).toBe(3);
  await expect(worker.ready()).rejects.toThrow(
    "the harness exited (code 3) before the task was ready",
  );
  await expect(worker.abort()).rejects.toThrow(
    "cannot send a request to a worker that has already exited",
  );
});

test("a crash is reported with the last fault and the text on standard error", async () => {
  const noise = "ERROR: failed to copy trust settings of system certificate\n";
  const { faults, exited } = start([
    fault("out of disk"),
    { pipe: 2, text: `${noise}at line 3\n` },
    { exit: 1 },
  ]);
  await exited;
  // The exit message joins the last fault, "out of disk", with what is left of standard error once
  // the known noise line is filtered out.
  expect(faults).toEqual(["out of disk", "harness exited with code 1: out of disk\nat line 3"]);
});

test("a harness that may not run the job says so, and has not crashed", async () => {
  const steps: Step[] = [{ pipe: 2, text: "It is open elsewhere.\n" }, { exit: REFUSED_EXIT_CODE }];
  const { faults, exited } = start(steps);
  expect(await exited).toBe(REFUSED_EXIT_CODE);
  // For this exit code the text stands alone, without "harness exited with code".
  expect(faults).toEqual(["It is open elsewhere."]);
});

test("a process that writes nothing but noise is ended", async () => {
  const noise: Step[] = [{ pipe: 1, text: "noise\n".repeat(3000) }];
  const { faults, exited } = start([hello, view, agent, ...noise, stay]);
  expect(await exited).toBeNull();
  // Each of the first 1000 lines gives a fault, and the 1000th also gives the one that ends the
  // process. The other 2000 are dropped, as disposal has begun.
  expect(faults).toHaveLength(1001);
  expect(faults.at(-1)).toBe("the worker wrote 1000 lines that are no frames");
});

test("the death of a process in the middle of a line is reported", async () => {
  const steps: Step[] = [hello, { pipe: 1, text: '{"type":"vi' }, { signal: "SIGKILL" }];
  const { faults, exited, crashed } = start(steps);
  expect(await exited).toBeNull();
  expect(faults.at(-1)).toBe("harness exited with signal SIGKILL");
  // `toEqual` ignores keys whose value is undefined, so optional details of the report need no
  // mention here.
  expect(await crashed).toEqual({ code: null, signal: "SIGKILL", frames: [] });
});

test("a crash report carries all that came through the diagnostic pipe", async () => {
  const [first, second] = ["a".repeat(32), "b".repeat(32)];
  const diagnostic = (value: object): Step => ({
    pipe: 3,
    text: `\n@tessary-harness-diagnostic ${JSON.stringify(value)}`,
  });
  const skipped: unknown[] = [];
  const { crashed } = start(
    [
      diagnostic({ kind: "trace-start", traceId: first }),
      diagnostic({ kind: "trace-end", traceId: first }),
      diagnostic({ kind: "mcp-skipped", reason: "sign-in", serverNames: ["mail"] }),
      diagnostic({ kind: "trace-start", traceId: second }),
      diagnostic({ kind: "crash", errorType: "RangeError", httpStatus: 500, frames: [] }),
      { exit: 2 },
    ],
    { onMcpSkipped: (...args) => skipped.push(args) },
  );
  // The first trace has ended by the time of the crash, so the report names the second, still
  // active one. It is built only once the pipes have closed, when the last diagnostic has been
  // read too.
  expect(await crashed).toEqual({
    code: 2,
    signal: null,
    errorType: "RangeError",
    httpStatus: 500,
    frames: [],
    langfuseTraceId: second,
    langfuseTraceState: "active",
  });
  expect(skipped).toEqual([["sign-in", ["mail"]]]);
});

test("a process that can't be started is reported with the system's error code", async () => {
  const { worker, faults, exited, crashed } = start([], { workspaceRoot: "/no/such/folder" });
  expect(await exited).toBeNull();
  // There is just one fault, because an end with neither code nor signal gets no exit message of
  // its own. The hint about the folder is added because the system's error seems to blame the
  // executable.
  expect(faults).toEqual([
    expect.stringMatching(
      /^could not start the harness: .*ENOENT \(there is no folder \/no\/such\/folder\)$/,
    ),
  ]);
  await expect(worker.ready()).rejects.toThrow("the harness exited (code null)");
  expect(await crashed).toMatchObject({ code: null, signal: null, spawnErrorCode: "ENOENT" });
});

test("a disposed process that won't end is killed, and its end is no crash", async () => {
  const { worker, faults, exited } = start([hello, view, agent, stay], {
    onCrash: () => expect.unreachable(),
  });
  await worker.ready();
  await worker.dispose();
  // A null code means that a signal ended it: after 50 ms without an exit, `dispose` sends
  // SIGKILL.
  expect(await exited).toBeNull();
  expect(faults).toEqual([]);
});

test("a process that never gets ready is given up", async () => {
  // Without a view and an agent frame, `ready` stays pending until the 50 ms are over.
  const { worker, exited } = start([hello, stay]);
  await expect(linkWhenReady(worker, 50)).rejects.toThrow(
    "The harness was not ready within 0.05 seconds.",
  );
  expect(await exited).toBeNull();
});

test("a provider needs a model", () => {
  // The constructor throws before it starts a process, so there is nothing to dispose.
  expect(() => start([], { provider: "ollama" })).toThrow("it cannot be given without one");
});
