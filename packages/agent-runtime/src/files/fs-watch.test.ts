/*
 * Checks how changes in a folder tree become events for listeners, mostly with real temporary
 * folders and the system's own watcher. The shared helper starts a watch and returns a function
 * that lets older events pass, makes a change and collects what follows. Where failures, counts or
 * exact timing matter, a test passes in its own function for starting watchers, which throws,
 * counts or does nothing. Watchers open and close in the background, so such results are polled
 * for instead of read at once.
 */
import {
  appendFileSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  symlinkSync,
  watch,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { folderState } from "@kyr/node-kit/folder-state.ts";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { silenceFolders } from "@kyr/test-kit/silent-folders.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { describe, expect, onTestFinished, type TestContext, test, vi } from "vitest";
import { WATCH_DEBOUNCE_MS, WATCH_LIMIT_MS } from "./change-burst.ts";
import { DirectoryWatches, directoryIdentity, type WatchDirectory } from "./directory-watches.ts";
import { SharedWatches, type WatchEvent, type WatchOptions } from "./fs-watch.ts";

/**
 * Waits longer than a change takes to be reported. It waits in steps, because after a stall of the
 * process one long timer would fire before the system's events are read.
 */
async function settle(): Promise<void> {
  for (let step = 0; step < 4; step++) await sleep(WATCH_DEBOUNCE_MS);
}

/**
 * Makes a new SharedWatches for each call, so tests that run at the same time can't share a watch
 * by accident.
 */
function watchFolder(folder: string, notify: (event: WatchEvent) => void, options: WatchOptions) {
  return new SharedWatches(options).watch(folder, notify);
}

/**
 * The hook comes from the test's own context because these tests run concurrently, where the
 * imported one can't tell which test is calling.
 */
async function watched(
  { onTestFinished }: TestContext,
  { isWhole = false, watchImpl = watch as WatchDirectory } = {},
) {
  const root = temporaryFolder();
  mkdirSync(join(root, "a/b"), { recursive: true });
  const events: WatchEvent[] = [];
  // Setting nativeRecursiveWatch explicitly lets both ways of watching be tested, whatever
  // platform the tests run on.
  const stop = await watchFolder(root, (event) => events.push(event), {
    watchImpl,
    nativeRecursiveWatch: isWhole,
  });
  onTestFinished(stop);
  /** The events that follow on a change. */
  const after = async (change: () => unknown) => {
    // Events of the setup or of an earlier change may still be on their way. They have to arrive
    // before the list is emptied, or they would count as results of this change.
    await settle();
    // Emptied in place, since the listener keeps pushing to this same array.
    events.length = 0;
    await change();
    await settle();
    // A copy, because the next call empties the array.
    return [...events];
  };
  return { root, at: (path: string) => join(root, path), after, stop };
}

describe.concurrent.each([true, false])("with one watcher for the tree: %s", (isWhole) => {
  test("reports a burst of changes once, and nothing after the stop", async (context) => {
    const { root, at, after, stop } = await watched(context, { isWhole });
    const burst = () => {
      for (let change = 0; change < 10; change++) appendFileSync(at("a/b/notes.md"), "more");
    };
    expect(await after(burst)).toEqual([{ type: "changed", root }]);
    // The changes and the stop happen in one synchronous run, so the report is still pending when
    // the stop drops it. The stop at the end of the test is then a second call, which does
    // nothing.
    const stopInTime = () => {
      burst();
      stop();
    };
    expect(await after(stopInTime)).toEqual([]);
  });

  test("watches a directory that is added later", async (context) => {
    const { root, at, after } = await watched(context, { isWhole });
    // The events of this step don't matter. What counts is that the wait after it gives the new
    // directories time to be watched.
    await after(() => mkdirSync(at("new/deep"), { recursive: true }));
    const seen = [{ type: "changed", root }];
    expect(await after(() => writeFileSync(at("new/deep/x.md"), ""))).toEqual(seen);
  });
});

describe.concurrent("with a watcher for each directory", () => {
  test("watches a directory that has replaced another", async (context) => {
    const { root, at, after } = await watched(context);
    const seen = [{ type: "changed", root }];
    // Both steps fall into one burst, hence a single event. The write that follows then shows that
    // the new directory is watched and not the deleted one.
    const replace = () => {
      rmSync(at("a"), { recursive: true });
      mkdirSync(at("a/b"), { recursive: true });
    };
    expect(await after(replace)).toEqual(seen);
    expect(await after(() => writeFileSync(at("a/b/x.md"), ""))).toEqual(seen);
  });

  test("watches the folder that has taken the place of the watched one", async (context) => {
    const { root, at, after } = await watched(context);
    const seen = [{ type: "changed", root }];
    const replace = async () => {
      rmSync(root, { recursive: true });
      // The pause lets the absence of the root be noticed before a new folder appears in its
      // place.
      await settle();
      mkdirSync(at("a"), { recursive: true });
    };
    // The removal and the return may be reported separately, so just the last event is compared.
    expect((await after(replace)).at(-1)).toEqual(seen[0]);
    expect(await after(() => writeFileSync(at("a/x.md"), ""))).toEqual(seen);
  });

  test("stops watching what was moved out, and follows no links", async (context) => {
    const { at, after } = await watched(context);
    const elsewhere = temporaryFolder();
    mkdirSync(join(elsewhere, "linked"));
    await after(() => {
      renameSync(at("a"), join(elsewhere, "moved"));
      symlinkSync(join(elsewhere, "linked"), at("link"));
    });
    const changeElsewhere = () => {
      // Writes into both the moved directory and the target of the link. A watcher left on the
      // first or opened through the second would report it.
      for (const folder of readdirSync(elsewhere)) writeFileSync(join(elsewhere, folder, "x"), "");
    };
    expect(await after(changeElsewhere)).toEqual([]);
  });

  test("reports once that directories can't be watched, and continues with the others", async (context) => {
    const full = Object.assign(new Error("too many watchers"), { code: "ENOSPC" });
    const watchImpl = vi.fn<WatchDirectory>((directory, options, listener) => {
      // Matches "closed" as well as "also closed", so two directories fail with the same error.
      if (directory.endsWith("closed")) throw full;
      return watch(directory, options, listener);
    });
    const { root, at, after } = await watched(context, { watchImpl });
    const events = await after(async () => {
      mkdirSync(at("closed"));
      mkdirSync(at("also closed"));
      await settle();
      // Making the directory again causes another failed attempt, which must not lead to a second
      // error event.
      rmSync(at("closed"), { recursive: true });
      mkdirSync(at("closed"));
    });
    expect(events.filter(({ type }) => type === "error")).toEqual([
      { type: "error", root, error: full },
    ]);
    expect(await after(() => writeFileSync(at("a/x.md"), ""))).toEqual([{ type: "changed", root }]);
  });
});

test.each([true, false])("fails when the folder itself can't be watched (%s)", async (isWhole) => {
  const watchImpl = () => {
    throw new Error("no watchers left");
  };
  // The error is thrown while the watch starts, inside an async method, so it reaches the caller
  // as a rejection in both modes.
  const start = () =>
    watchFolder(temporaryFolder(), () => {}, { watchImpl, nativeRecursiveWatch: isWhole });
  await expect(start).rejects.toThrow("no watchers left");
});

test("reports a burst of changes when it has ended", async () => {
  const notify = vi.fn();
  // This watcher does nothing by itself. The test reports changes by calling the listener it was
  // given.
  const watchImpl = vi.fn<WatchDirectory>(() => ({ close() {}, on() {} }));
  await watchFolder(temporaryFolder(), notify, { watchImpl, nativeRecursiveWatch: true });
  // Timers are faked after the watch has started, so that its look at the folder still runs in
  // real time.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // The third argument is the listener for changes.
  const change = watchImpl.mock.lastCall![2];
  for (let count = 0; count < 5; count++) {
    change("change", "notes.md");
    // Stops one millisecond before the wait would end, and the next change starts the wait anew.
    // The single millisecond after the loop completes it.
    vi.advanceTimersByTime(WATCH_DEBOUNCE_MS - 1);
  }
  expect(notify).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(notify).toHaveBeenCalledOnce();

  // A log that is written all the time.
  for (let passed = 0; passed < 2 * WATCH_LIMIT_MS; passed += 100) {
    change("change", "app.log");
    vi.advanceTimersByTime(100);
  }
  // One report came from the burst above. The log leaves no pause, so its two reports come from
  // the limit, one for each WATCH_LIMIT_MS of the two that passed.
  expect(notify).toHaveBeenCalledTimes(3);
});

/** The system's watcher, and the number of those that are open. */
function countedWatchers() {
  const count = { opened: 0, open: 0 };
  const watchImpl: WatchDirectory = (directory, options, listener) => {
    const watcher = watch(directory, options, listener);
    // Counts down when the watcher has really closed, not when it is asked to, which is why tests
    // poll this number.
    watcher.on("close", () => count.open--);
    count.opened++;
    count.open++;
    return watcher;
  };
  return { count, watchImpl };
}

test("opens and closes the watchers of a large tree in batches, and reports when all are open", async () => {
  let now = 0;
  // The clock moves one millisecond with each look at it, so how much fits into a span of time
  // doesn't depend on the speed of the machine.
  vi.spyOn(performance, "now").mockImplementation(() => now++);
  onTestFinished(() => void vi.restoreAllMocks());
  const root = temporaryFolder();
  // The remainder spreads 50 matters over 5 clients. With the root that makes 5 + 50 + 1 = 56
  // directories.
  for (let n = 0; n < 50; n++)
    mkdirSync(join(root, `client ${n % 5}/matter ${n}`), { recursive: true });
  const { count, watchImpl } = countedWatchers();
  const notify = vi.fn();
  const stop = await watchFolder(root, notify, { watchImpl, nativeRecursiveWatch: false });
  // The watch is handed over while most of the tree is still unwatched. The event awaited next
  // tells that the rest has followed.
  expect(count.open).toBeLessThan(10);
  await eventually(() => expect(notify).toHaveBeenCalledExactlyOnceWith({ type: "changed", root }));
  // Fifty-six directories, and the one that holds them.
  expect(count).toEqual({ opened: 57, open: 57 });
  stop();
  await eventually(() => expect(count.open).toBe(0));
});

test("a drive that is gone keeps no other directory from being watched", async () => {
  const root = temporaryFolder();
  mkdirSync(join(root, "Server"));
  const identity = await directoryIdentity(root);
  await folderState(root);
  onTestFinished(await silenceFolders([join(root, "Server")], folderState));
  const { count, watchImpl } = countedWatchers();
  // The first call of onChange resolves this, which marks the end of the first pass over the tree.
  const { promise: isExamined, resolve: onChange } = Promise.withResolvers<void>();
  const stopped = new AbortController().signal;
  // An error event for the silent folder would fail the test: it is passed over without a report.
  const watching = { watchImpl, maxDirectories: 9, stopped, onChange, onError: expect.unreachable };
  const watches = new DirectoryWatches(root, identity, watching);
  onTestFinished(() => watches.close());
  await isExamined;
  // The root and the directory that holds it.
  expect(count.opened).toBe(2);
});

test("the first listener is told of what can't be watched from the start", async () => {
  const root = temporaryFolder();
  mkdirSync(join(root, "below"));
  const full = Object.assign(new Error("too many watchers"), { code: "ENOSPC" });
  const watchImpl: WatchDirectory = (directory, ...rest) => {
    if (directory.endsWith("below")) throw full;
    return watch(directory, ...rest);
  };
  const notify = vi.fn();
  const watches = new SharedWatches({ watchImpl, nativeRecursiveWatch: false });
  // The first listener is in the set before the watch starts, so even an error from the start has
  // someone to go to.
  onTestFinished(await watches.watch(root, notify));
  await eventually(() => expect(notify).toHaveBeenCalledWith({ type: "error", root, error: full }));
});

test("a tree takes its share of the system's watches, and takes part again when it has shrunk", async () => {
  const root = temporaryFolder();
  for (let n = 0; n < 9; n++) mkdirSync(join(root, `matter ${n}`));
  const { count, watchImpl } = countedWatchers();
  const notify = vi.fn();
  // The root and its nine directories make ten, twice what is allowed here. Five get a watcher,
  // and the one above the root comes on top.
  const options = { watchImpl, nativeRecursiveWatch: false, maxDirectories: 5 };
  onTestFinished(await watchFolder(root, notify, options));
  // Its own, and one for the directory above.
  await eventually(() => expect(count.open).toBe(6));
  // The system refuses nothing in this test, yet reaching the tree's own limit carries the code of
  // a system that has run out.
  const error = expect.objectContaining({ code: "ENOSPC" });
  await eventually(() => expect(notify).toHaveBeenCalledWith({ type: "error", root, error }));
  for (let n = 0; n < 9; n++) rmSync(join(root, `matter ${n}`), { recursive: true });
  await eventually(() => expect(count.open).toBe(2));
  // The places of the deleted directories are free again, so a new one gets its watcher: 2 + 1 =
  // 3.
  mkdirSync(join(root, "new"));
  await eventually(() => expect(count.open).toBe(3));
});

test("a folder has one watch for all its listeners, and a new one when it was replaced", async () => {
  const root = join(temporaryFolder(), "work");
  mkdirSync(root);
  const { count, watchImpl } = countedWatchers();
  const watches = new SharedWatches({ watchImpl, nativeRecursiveWatch: false });
  const [first, second, third] = [vi.fn(), vi.fn(), vi.fn()];
  // The trailing slash goes when the path is resolved, so both calls find the same key and share
  // one watch.
  const stops = await Promise.all([watches.watch(root, first), watches.watch(`${root}/`, second)]);
  expect(count.opened).toBe(2);
  stops[0]!();
  // A second stop by the same listener must not end the watch that the other one still uses.
  stops[0]!();
  writeFileSync(join(root, "a.md"), "");
  await eventually(() => expect(second).toHaveBeenCalledWith({ type: "changed", root }));
  expect(first).not.toHaveBeenCalled();

  // Moved and not deleted: the old directory still exists, so the system can't take the new one
  // for it.
  renameSync(root, `${root} of last year`);
  mkdirSync(root);
  stops.push(await watches.watch(root, third));
  writeFileSync(join(root, "b.md"), "");
  await eventually(() => expect(third).toHaveBeenCalledWith({ type: "changed", root }));
  for (const stop of stops) stop();
  await eventually(() => expect(count).toMatchObject({ open: 0 }));
});
