import { once } from "node:events";
import type { Worker } from "node:worker_threads";
import { expect, onTestFinished, test, vi } from "vitest";
import { ThreadPool } from "./limited-threads.ts";

/** Answers with the name of each document. One leaves a promise behind, and each may end the thread later. */
const CARELESS = `
  import { parentPort } from "node:worker_threads";
  import { serveRequests } from "${import.meta.resolve("./thread-server.ts")}";
  let rejected;
  const rejectLate = (done) => setTimeout(() => {
    Promise.reject(new Error("late"));
    setImmediate(done);
  });
  parentPort.on("message", (name) => {
    if (name === "failure") throw new Error("late");
  });
  serveRequests(async (name) => {
    await rejected;
    if (name === "promise") rejected = new Promise(rejectLate);
    return name;
  });
`;

const carelessThreads = () =>
  new ThreadPool<string, string>(new URL(`data:text/javascript,${encodeURIComponent(CARELESS)}`));

test("a promise that rejects after its document was read harms no other document", async () => {
  const threads = carelessThreads();
  await threads.run("promise");
  expect(await threads.run("next")).toBe("next");
  await threads.close();
});

test("a thread that fails after its document was read gets no other document", async () => {
  const threads = carelessThreads();
  const started = once(process, "worker") as Promise<[Worker]>;
  await threads.run("first");
  const [thread] = await started;
  const ended = new Promise((resolve) => thread.once("exit", resolve));
  thread.postMessage("failure");
  await ended;
  expect(await threads.run("next")).toBe("next");
  await threads.close();
});

test("work goes on after the machine has slept", async () => {
  const slow = `
    import { serveRequests } from "${import.meta.resolve("./thread-server.ts")}";
    serveRequests((ms) => new Promise((resolve) => setTimeout(resolve, ms, "done")));
  `;
  const threads = new ThreadPool<number, string>(
    new URL(`data:text/javascript,${encodeURIComponent(slow)}`),
  );
  const work = threads.run(1500);
  const wakeUp = performance.now() + 24 * 60 * 60_000;
  const clock = vi.spyOn(performance, "now").mockReturnValue(wakeUp);
  onTestFinished(() => clock.mockRestore());
  expect(await work).toBe("done");
  await threads.close();
});
