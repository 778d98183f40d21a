/*
 * Runs the migration on real temporary folders and compares their entries before and after it. The
 * test process's own id serves as that of a running app, so the real `ps` answers for it. Only the
 * rename is ever mocked, to make it fail.
 */
import fs, { globSync, mkdirSync, readFileSync, symlinkSync, utimesSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { dirname, join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { putFile } from "@kyr/test-kit/write-files.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import {
  elapsedSeconds,
  LEGACY_USER_DATA_NAMES,
  migrateFromLegacyNames,
} from "./user-data-migration.ts";

/**
 * `ps` finds this process alive, and it started before the socket is written, so the folder counts
 * as in use.
 */
const OWN_SOCKET = `Lorrel/live-doc-${process.pid}.sock`;
const LOG = "Tessary/startup-error.log";

/** An application-data folder in which each file holds its own path. */
function appDataWith(files: string[]) {
  const appData = temporaryFolder();
  for (const file of files) {
    // After a move, the contents still tell which folder a file came from.
    putFile(join(appData, file), `${file}\n`);
  }
  const to = join(appData, "Tessary");
  return {
    appData,
    migrate: () => migrateFromLegacyNames({ appData, names: LEGACY_USER_DATA_NAMES, to }),
    entries: () => globSync(["*", "*/*"], { cwd: appData }).sort(),
    log: () => readFileSync(join(appData, LOG), "utf8"),
  };
}

// In each row `Lorrel` is the folder reported: as the first name when nothing has data, otherwise
// as the first one with data. The log in the last row does not count as the new folder's own data,
// or the status would be "kept-both".
test.each([
  ["nothing-to-move", ["Lorrel/.DS_Store"]],
  ["kept-both", ["Lorrel/a", "@kyr/desktop/b", "Tessary/privacy.json"]],
  ["legacy-in-use", ["Lorrel/a", OWN_SOCKET, LOG]],
])("%s changes nothing", (status, files) => {
  const { appData, migrate, entries } = appDataWith(files);
  const before = entries();
  expect(migrate()).toMatchObject({ status, from: join(appData, "Lorrel") });
  expect(entries()).toEqual(before);
});

test("what a refused start left behind does not strand the old data, and its log is kept", () => {
  const { migrate, entries, log } = appDataWith([
    ...["Lorrel/a", "Lorrel/startup-error.log", "Lorrel/live-doc-4194303.sock", OWN_SOCKET],
    ...[LOG, "Tessary/.hidden", "Tessary/pages/x", "Tessary/pages-2/x", "Tessary/open-url-7.sock"],
  ]);
  // This first run is refused, because the own socket is still held.
  const appData = dirname(migrate().from);
  // The socket is now older than the process that has its id.
  utimesSync(join(appData, OWN_SOCKET), 1, 1);
  expect(migrate()).toMatchObject({ status: "moved", warnings: [] });
  expect(entries().filter((name) => !name.endsWith(".sock"))).toEqual([
    "Tessary",
    "Tessary/a",
    LOG,
  ]);
  // The moved log comes first, and the new folder's log is appended to it.
  expect(log()).toBe(`Lorrel/startup-error.log\n${LOG}\n`);
});

test.each([
  [[], ["Tessary", "Tessary/a"]],
  [["@kyr/other"], ["@kyr", "@kyr/other", "Tessary", "Tessary/a"]],
])("the parent of the second name goes only when it is empty", (others, expected) => {
  const { migrate, entries } = appDataWith(["@kyr/desktop/a", ...others]);
  expect(migrate().status).toBe("moved");
  expect(entries()).toEqual(expected);
});

// The link is resolved before the empty folder is removed, so the rename replaces `elsewhere` and
// not the link.
test("a new folder that is a link stays one, and what it leads to gets the data", () => {
  const { appData, migrate, entries } = appDataWith(["Lorrel/a"]);
  mkdirSync(join(appData, "elsewhere"));
  symlinkSync("elsewhere", join(appData, "Tessary"));
  expect(migrate()).toMatchObject({ status: "moved", warnings: [] });
  expect(entries()).toEqual(["Tessary", "elsewhere", "elsewhere/a"]);
});

test("a log that can't be carried over is a warning", () => {
  // The old log is a folder here, so appending to it fails, but only after the rename has
  // succeeded.
  const { migrate } = appDataWith(["Lorrel/startup-error.log/x", LOG]);
  expect(migrate().warnings).toEqual([
    expect.stringMatching(/^could not carry startup-error\.log across: EISDIR/),
  ]);
});

test("a failed rename leaves the old data and the log where they were", () => {
  const { migrate, entries, log } = appDataWith(["Lorrel/a", LOG]);
  const rename = vi.spyOn(fs, "renameSync").mockImplementation(() => {
    throw new Error("EXDEV");
  });
  // The migration imports `renameSync` by name, and that binding sees the mock only after this
  // call. The same holds for the restored function below.
  syncBuiltinESMExports();
  onTestFinished(() => {
    rename.mockRestore();
    syncBuiltinESMExports();
  });
  expect(migrate).toThrow(/^could not move .*Lorrel to start fresh\. Cause: EXDEV$/);
  // `Tessary` had been emptied and removed before the rename failed, so it was made again and its
  // log written back.
  expect(entries()).toEqual(["Lorrel", "Lorrel/a", "Tessary", LOG]);
  expect(log()).toBe(`${LOG}\n`);
});

test("elapsed times are read with and without days and hours", () => {
  // `map` passes the index as the pid, which is used only in the error message. The first is 76
  // hours and 306 seconds: 273,600 + 306.
  expect(["3-04:05:06", "04:05:06", "05:06"].map(elapsedSeconds)).toEqual([273_906, 14_706, 306]);
  expect(() => elapsedSeconds("3-05:06", 7)).toThrow('pid 7 that cannot be read: "3-05:06"');
});
