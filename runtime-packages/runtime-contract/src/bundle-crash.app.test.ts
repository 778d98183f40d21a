/*
 * Stress test of crash safety with real processes. Four forked writers work on the same documents
 * and the same store, while the oldest is killed and replaced thirty times. After each kill the
 * locks of dead writers are made to look old, so that the others can go on, and the files on disk
 * are checked for torn writes. At the end a new service in this process has to bring every
 * document and bundle into line.
 */
import { type ChildProcess, fork } from "node:child_process";
import { once } from "node:events";
import { existsSync, globSync, readFileSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { LOCK_DIRNAME, OWNER_FILENAME } from "@kyr/docbundle/bundle-lock.ts";
import { sha256Hex } from "@kyr/docbundle/renditions.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test } from "vitest";
import { createBundleService } from "./bundle-service.ts";

const DOCUMENTS = ["a.pdf", "b.pdf", "c.pdf", "d.pdf"];
const WRITERS = 4;
/** When the oldest writer is killed after the last kill, in milliseconds: at all stages of its work. */
const PAUSES = Array.from({ length: 30 }, (_, kill) => (kill * 17) % 40);

test("processes killed while they write and lock leave every document and manifest whole", async () => {
  const workdir = temporaryFolder();
  const docbundlesRoot = join(temporaryFolder(), "docbundles");
  const writers = new Set<ChildProcess>();
  const failures: string[] = [];
  // Also runs when an expectation fails halfway, so no writer outlives the test.
  onTestFinished(() => writers.forEach((writer) => void writer.kill("SIGKILL")));
  const letDeadLocksAge = lockUndertaker(docbundlesRoot, writers);

  async function startWriter(): Promise<void> {
    const script = join(import.meta.dirname, "testing/bundle-crash-writer.ts");
    const writer = fork(script, [workdir, docbundlesRoot, ...DOCUMENTS], { silent: true });
    // Whatever a writer prints to stderr counts as a failure, and the loop stops at the first one.
    writer.stderr!.on("data", (text) => failures.push(String(text)));
    // A writer joins the set after its first message, so a kill never hits one that hasn't
    // reported yet.
    await once(writer, "message");
    writers.add(writer);
  }

  async function killWriter(writer: ChildProcess): Promise<void> {
    // The listener is set up before the kill, so the exit event can't be missed. For a writer that
    // has already exited with a code there would be no further event to wait for.
    const exited = writer.exitCode === null && once(writer, "exit");
    writer.kill("SIGKILL");
    await exited;
    writers.delete(writer);
  }

  await Promise.all(Array.from({ length: WRITERS }, startWriter));
  // The pauses begin 0, 17, 34, 11, 28; no two of the thirty are equal, because 17 and 40 share no
  // factor.
  for (const pause of PAUSES) {
    if (failures.length > 0) break;
    await sleep(pause);
    // A Set keeps the order of insertion, so its first member is the oldest writer.
    const [oldest] = writers;
    await Promise.all([killWriter(oldest!), startWriter()]);
    letDeadLocksAge();
    expectWholeFiles(workdir, docbundlesRoot);
  }
  await Promise.all([...writers].map(killWriter));
  // With no writer left, even a lock without an owner is aged, which the loop above has to leave
  // alone.
  letDeadLocksAge();
  expect(failures).toEqual([]);

  const service = createBundleService({ workdir, docbundlesRoot, providers: [] });
  for (const name of DOCUMENTS) {
    const { bundle } = (await service.forFile(name))!;
    const document = readFileSync(join(workdir, name));
    expect(bundle.getAuthoritativeState().hash).toBe(sha256Hex(document));
    expect(readFileSync(join(bundle.dir, "content/pdf.pdf")).equals(document)).toBe(true);
    const extract = { key: "last", bytes: document, tool: "t", extractorId: "1", params: {} };
    await bundle.putExtract(extract);
  }
});

function expectWholeFiles(workdir: string, docbundlesRoot: string): void {
  // An early kill can come before a document has been written for the first time.
  for (const name of DOCUMENTS.filter((name) => existsSync(join(workdir, name)))) {
    // A mixture of letters would mean that two writes had run into each other.
    expect(readFileSync(join(workdir, name), "latin1")).toMatch(/^%PDF-(x+|y+|z+)$/);
  }
  for (const path of globSync(join(docbundlesRoot, "by-path/*/manifest.json"))) {
    expect(JSON.parse(readFileSync(path, "utf8"))).toMatchObject({ schemaVersion: 1 });
  }
}

/**
 * Makes the locks of dead processes as old as they would be after half a minute, each once: a lock
 * that somebody takes over in between is a living one.
 */
function lockUndertaker(docbundlesRoot: string, living: ReadonlySet<ChildProcess>) {
  const locks = join(docbundlesRoot, `by-path/{*,.initializers/*}/${LOCK_DIRNAME}{,.breaking}`);
  const buried = new Set<string>();
  return () => {
    // The owner file starts with the pid and a colon, so pids are compared as strings.
    const pids = new Set([...living].map(({ pid }) => `${pid}`));
    for (const lock of globSync(locks)) {
      const owner = ownerOf(lock);
      const mayLive = owner === null || buried.has(owner) || pids.has(owner.split(":")[0]!);
      if (mayLive && living.size > 0) continue;
      if (owner) buried.add(owner);
      utimesSync(lock, 0, 0);
    }
  };
}

/** The holder's token, or null when the lock is gone or its holder died before writing it. */
function ownerOf(lock: string): string | null {
  try {
    return readFileSync(join(lock, OWNER_FILENAME), "utf8");
  } catch {
    return null;
  }
}
