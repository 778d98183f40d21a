/*
 * Checks listings and free names on real temporary folders, with only the answers about a path's
 * state replaced. Those answers come by timer, so the first test can step a fake clock until the
 * listing settles.
 */
import { mkdirSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { freeName, listFolder } from "./folder-listing.ts";

/** Answers after 10 ms, by a clock that the test moves: a busy machine may answer later than anybody waits. */
vi.mock("@kyr/node-kit/folder-state.ts", () => ({
  async folderState(path: string) {
    await new Promise((resolve) => setTimeout(resolve, 10));
    return statSync(path).isDirectory() ? "folder" : "other";
  },
}));

test("in a folder of thousands of links, those to files are listed as files", async () => {
  const folder = temporaryFolder();
  writeFileSync(join(folder, "file"), "");
  mkdirSync(join(folder, "folder"));
  // With 64 looks at once, 5001 links take 79 rounds of 10 ms, about 790 ms. That exceeds the 300
  // ms patience, so the listing must go on waiting while answers arrive.
  for (let n = 0; n < 5000; n++) symlinkSync("file", join(folder, `link ${n}`));
  symlinkSync("folder", join(folder, "other folder"));
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => {
    vi.useRealTimers();
  });
  let isListed = false;
  const listing = listFolder(folder).finally(() => {
    isListed = true;
  });
  // Each look sets its next timer only after the last answer, so the clock moves in small steps.
  while (!isListed) await vi.advanceTimersByTimeAsync(10);
  const { entries } = await listing;
  expect(entries).toHaveLength(5003);
  expect(entries.filter(({ isFolder }) => isFolder).map(({ name }) => name)).toEqual([
    "folder",
    "other folder",
  ]);
});

test("a copy gets a name that no file beside it has", async () => {
  const folder = temporaryFolder();
  const names = [];
  for (let n = 0; n < 3; n++) {
    names.push(await freeName(folder, "Lease.v2.docx", 1000));
    writeFileSync(join(folder, names.at(-1)!), "");
  }
  expect(names).toEqual(["Lease.v2.docx", "Lease.v2 (copy).docx", "Lease.v2 (copy 2).docx"]);
  // The failed listing has no entries, so the name counts as free.
  expect(await freeName(join(folder, "gone"), "a.pdf", 1000)).toBe("a.pdf");
});
