/*
 * Checks what `folderState` says of folders, files, links and places that don't answer. The
 * answers depend on a helper process, which some tests stop with a signal and later let continue,
 * so that silence can be produced at will. The last test instead loads the module anew and has
 * `loseDrive` run in the helper, where calls on one folder then hang while those on others still
 * work.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { signalFolderHelper } from "@kyr/test-kit/silent-folders.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { assertAnswers, folderState } from "./folder-state.ts";

test("a folder that doesn't answer is named within the time, and used again once it answers", async () => {
  const folder = temporaryFolder();
  mkdirSync(join(folder, "a"));
  writeFileSync(join(folder, "file"), "");
  const states = ["a", "file", "none"].map((name) => folderState(join(folder, name)));
  expect(await Promise.all(states)).toEqual(["folder", "other", "other"]);
  signalFolderHelper("SIGSTOP");
  expect(await folderState(folder, 100)).toBe("silent");
  // The clock stands still a minute ahead while the helper remains stopped, so the folder must
  // count as silent even that long after the first question.
  const clock = vi.spyOn(performance, "now").mockReturnValue(performance.now() + 60_000);
  await expect(assertAnswers(folder)).rejects.toThrow(`${folder} doesn't answer.`);
  clock.mockRestore();
  signalFolderHelper("SIGCONT");
  // The helper needs a moment to catch up after the signal, so the question is repeated until the
  // answer is right.
  await vi.waitFor(async () => expect(await folderState(folder)).toBe("folder"));
});

test("a folder that answers while this process is busy isn't silent", async () => {
  const folder = temporaryFolder();
  await folderState(folder);
  const state = folderState(folder, 100);
  await nextTurn();
  // This loop blocks the event loop for 300 ms, three times the limit. A timer of 100 ms is
  // overdue by then, although the answer may have been waiting all along.
  for (const end = performance.now() + 300; performance.now() < end; );
  expect(await state).toBe("folder");
});

test("many paths at once get more time than one", async () => {
  const folder = temporaryFolder();
  await folderState(folder);
  signalFolderHelper("SIGSTOP");
  // Only these clocks are faked, so messages from the helper still arrive in real time.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
  onTestFinished(() => {
    vi.useRealTimers();
  });
  const states = Array.from({ length: 1000 }, (_, index) =>
    folderState(join(folder, `${index}`), 100),
  );
  // Ten times the limit of a single path passes while the helper is stopped, and still none of the
  // 1000 may be called silent.
  await vi.advanceTimersByTimeAsync(1000);
  signalFolderHelper("SIGCONT");
  expect(new Set(await Promise.all(states))).toEqual(new Set(["other"]));
});

test("links are followed as the system does", async () => {
  const folder = temporaryFolder();
  mkdirSync(join(folder, "a/b"), { recursive: true });
  writeFileSync(join(folder, "file"), "");
  // The ".." of a target applies to where the link before it leads. "absolute" leads to "a/b", so
  // "absolute/../../file" is "file" in the temporary folder, while shortening the text first would
  // lead out of that folder.
  const links = {
    up: ["a/b/..", "folder"],
    absolute: [join(folder, "up/b"), "folder"],
    "through another": ["absolute/../../file", "other"],
    "below a file": ["file/a", "other"],
    gone: ["none", "other"],
    itself: ["itself", "other"],
    "into itself": ["into itself/a/into itself", "other"],
  } as const;
  for (const [name, [target]] of Object.entries(links)) symlinkSync(target, join(folder, name));
  const states = Object.keys(links).map((name) => folderState(join(folder, name)));
  expect(await Promise.all(states)).toEqual(Object.values(links).map(([, state]) => state));
  expect(await folderState(join(folder, "absolute/../up/b"))).toBe("folder");
});

/** Runs first in the helper. Each call on something in "gone" waits for the writer of a pipe. */
function loseDrive(pipe: string): void {
  // The function is sent to the helper as text, so this file's imports don't exist there and it
  // has to fetch its own modules.
  const files = process.getBuiltinModule("node:fs");
  const { basename, dirname, join } = process.getBuiltinModule("node:path");
  const { open } = files.promises;
  for (const name of ["stat", "lstat", "statfs", "opendir"] as const) {
    const call = files.promises[name] as (path: string) => Promise<unknown>;
    const lostCall = async (path: string) => {
      const isFollowed = name !== "lstat";
      // `lstat` examines a link itself, so only the folder around it is resolved. It therefore
      // answers for "0.pdf", while `stat` follows the link into "gone" and hangs.
      const place = isFollowed
        ? files.realpathSync(path)
        : join(files.realpathSync(dirname(path)), basename(path));
      // The pending `open` keeps a thread of Node's pool busy, of which there are four by default,
      // so a few such calls can hold up all other work on files.
      if (place.includes("/gone")) await open(pipe, "r");
      return call(path);
    };
    Object.assign(files.promises, { [name]: lostCall });
  }
}

test("hundreds of links to a drive that is gone keep no other folder from answering", async () => {
  const folder = temporaryFolder();
  const pipe = join(folder, "pipe");
  execFileSync("mkfifo", [pipe]);
  mkdirSync(join(folder, "gone"));
  const links = Array.from({ length: 200 }, (_, index) => join(folder, `${index}.pdf`));
  for (const [index, link] of links.entries()) {
    writeFileSync(join(folder, `gone/${index}`), "");
    symlinkSync(`gone/${index}`, link);
  }
  const script = encodeURIComponent(`(${loseDrive})(${JSON.stringify(pipe)})`);
  // Node reads this variable as a process starts, so it can't affect a helper that is already
  // running. Hence the module is also loaded anew below.
  vi.stubEnv("NODE_OPTIONS", `--import=data:text/javascript,${script}`);
  vi.resetModules();
  onTestFinished(() => {
    vi.unstubAllEnvs();
  });
  const anew = await import("./folder-state.ts");
  const states = await Promise.all(links.map((link) => anew.folderState(link, 100)));
  expect(new Set(states)).toEqual(new Set(["silent"]));
  // The folder around the links isn't on the lost drive, so it must answer even after 200 calls
  // that got no answer.
  expect(await anew.folderState(folder)).toBe("folder");
});
