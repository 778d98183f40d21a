/*
 * Checks how reads of the same and of changed documents share workers, using fake workers that end
 * only on command. The reader gets a replacement runner, so no process starts, and the tests
 * compare the list of running workers with the number of runs begun. A turn of the event loop must
 * pass after each read or ending before the list is checked, because workers start and settle
 * through promises.
 */
import { setImmediate as nextTurn } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import type { WorkerRequest } from "./current-citation-protocol.ts";
import { createCurrentCitationTextReader } from "./current-citation-text.ts";

/** A reader whose workers end when the test says so, each with its document's content as text. */
function readerWithWorkers() {
  const running: (WorkerRequest & { end: (failure?: Error) => void })[] = [];
  const runWorker = vi.fn(async (request: WorkerRequest) => {
    const ended = Promise.withResolvers<void>();
    const worker = {
      ...request,
      end(failure?: Error) {
        // The worker leaves the list before its promise settles, so a successor is never counted
        // beside it.
        running.splice(running.indexOf(worker), 1);
        if (failure) ended.reject(failure);
        else ended.resolve();
      },
    };
    running.push(worker);
    await ended.promise;
    // The bytes are a Buffer here, so String decodes them as text.
    return [String(request.bytes)];
  });
  // Empty paths suffice, as the default runner that would use them is not created when one is
  // given.
  const paths = { runtimeDir: null, workerPath: "", execPath: "", scratchFolder: "" };
  const read = createCurrentCitationTextReader({ ...paths, runWorker });
  return {
    running,
    runWorker,
    read: (path: string, content: string) => read(Buffer.from(content), path),
  };
}

test("four changed documents beside a busy folder keep two workers alive, and each is read once", async () => {
  const { read, running, runWorker } = readerWithWorkers();
  const names = ["a.pdf", "b.pdf", "c.docx", "d.pdf"];
  const answers: Promise<string[] | undefined>[] = [];
  for (let event = 0; event < 20; event++) {
    answers.push(...names.map((name) => read(name, `text of ${name}`)));
    await nextTurn();
    // The 20 rounds make 80 reads, yet two workers run at a time and four runs serve them all.
    expect(running).toHaveLength(2);
  }
  while (running.length > 0) {
    expect(running.length).toBeLessThanOrEqual(2);
    running[0]!.end();
    await nextTurn();
  }
  const texts = await Promise.all(answers);
  expect(texts.slice(-4)).toEqual(names.map((name) => [`text of ${name}`]));
  await read("a.pdf", "text of a.pdf");
  expect(runWorker).toHaveBeenCalledTimes(4);
});

test("of a document that is saved again and again, only the newest content waits", async () => {
  const { read, running, runWorker } = readerWithWorkers();
  // These two reads occupy both workers, so every save of the third document has to wait.
  const others = ["a.pdf", "b.pdf"].map((name) => read(name, name));
  const answers = Array.from({ length: 10 }, (_, save) => read("c.docx", `save ${save}`));
  await nextTurn();
  for (let ended = 0; ended < 3; ended++) {
    running[0]!.end();
    await nextTurn();
  }
  // All ten callers get the newest content, even those who asked with an older save.
  expect(new Set((await Promise.all(answers)).flat())).toEqual(new Set(["save 9"]));
  await Promise.all(others);
  expect(runWorker).toHaveBeenCalledTimes(3);
});

test("a failure is returned again for a minute", async () => {
  const { read, running, runWorker } = readerWithWorkers();
  // Only setTimeout is faked, so nextTurn, which relies on setImmediate, still works.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  // The expectation is attached before the worker fails, so the rejection is never unhandled.
  const failed = expect(read("a.pdf", "x")).rejects.toThrow("no module");
  await nextTurn();
  running[0]!.end(new Error("no module"));
  await failed;
  // Nobody ends a worker here, so a new run would hang; the rejection must come from the
  // remembered failure.
  await expect(read("a.pdf", "x")).rejects.toThrow("no module");
  vi.advanceTimersByTime(60_000);
  vi.useRealTimers();
  const again = read("a.pdf", "x");
  await nextTurn();
  running[0]!.end();
  expect(await again).toEqual(["x"]);
  expect(runWorker).toHaveBeenCalledTimes(2);
});
