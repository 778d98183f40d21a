/*
 * Checks what the files of saved tasks hold after kills, damage, a full disk and rewinds. The
 * tests change a session, often spoil its file, and open the task again through a `SessionStore`;
 * `textsOf` then shows which messages are still part of the conversation. The store works on real
 * files in a temporary folder, so a session opened later sees only what was written.
 */
import { appendFileSync, readFileSync, statSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Message } from "@earendil-works/pi-ai";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test, vi } from "vitest";
import { fillDisk } from "../testing/full-disk.ts";
import type { SavedSession } from "./saved-session.ts";
import { SessionStore } from "./session-store.ts";

const TASK = { jobId: "job-1", workdir: "/w", title: "Read the lease", createdAt: 1 };

function said(text: string): Message {
  return { role: "user", content: text, timestamp: 1 };
}

function textsOf(session: SavedSession): unknown[] {
  return session.entries.map((entry) => (entry.message as { content: unknown }).content);
}

test("a process killed at any byte loses only the record that it was writing", () => {
  const folder = temporaryFolder();
  const store = new SessionStore(folder);
  const session = store.create(TASK);
  const path = join(folder, "job-1.jsonl");
  // The file size after each record marks where it ends. The two-byte `é` makes one of the cuts
  // below fall inside a character.
  const ends = ["first", "sécond", "third"].map((text) => {
    session.append("pi.user", said(text));
    return statSync(path).size;
  });
  const whole = readFileSync(path);

  // Cuts at every byte from the end of the first record to just before the end of the third. A
  // record that lacks even its last byte is lost, and `next` must not run together with what is
  // left of it.
  for (let size = ends[0]!; size < ends[2]!; size++) {
    writeFileSync(path, whole);
    truncateSync(path, size);
    const reopened = store.open("job-1");
    reopened.append("pi.user", said("next"));
    reopened.close();

    const survivors = size < ends[1]! ? ["first"] : ["first", "sécond"];
    expect(textsOf(store.open("job-1"))).toEqual([...survivors, "next"]);
  }
});

// The first pattern spoils part of the record of `b`, the second its whole line. The rewind has
// taken back `c`, so only `a` may remain: the damage must not make `c` count again.
test.each([/"entry","kind":"pi.user","message":\{"role":"user","content":"b"/, /.*"b".*/])(
  "a damaged message brings no other back that the person took back: %s",
  (damaged) => {
    vi.spyOn(console, "error").mockReturnValue();
    const folder = temporaryFolder();
    const session = new SessionStore(folder).create(TASK);
    const [, , third] = ["a", "b", "c"].map((text) => session.append("pi.user", said(text)));
    session.rewind(third!.id);
    const path = join(folder, "job-1.jsonl");
    writeFileSync(path, readFileSync(path, "utf8").replace(damaged, "\0\0\0"));
    const reopened = new SessionStore(folder).open("job-1");
    expect(textsOf(reopened)).toEqual(["a"]);
  },
);

test("a task whose process ended during a reply can be read on a full disk", () => {
  const store = new SessionStore(temporaryFolder());
  const session = store.create(TASK);
  session.append("pi.user", said("a"));
  // A held message stands for a reply that was still being written. With no room on the disk,
  // opening leaves it out but doesn't lose it; the next opening with room takes it in.
  session.hold("pi.user", said("b"));
  const makeRoom = fillDisk();
  expect(textsOf(store.open("job-1"))).toEqual(["a"]);
  makeRoom();
  expect(textsOf(store.open("job-1"))).toEqual(["a", "b"]);
});

test("a rewound task goes on in a new conversation and can take up the old one", () => {
  const store = new SessionStore(temporaryFolder());
  const session = store.create(TASK);
  const [, second] = ["a", "b", "c"].map((text) => session.append("pi.user", said(text)));
  session.setModel({ provider: "ollama", modelId: "m" });
  // Rewinding takes back the given message and those after it, so `a` stays and `b2` follows it.
  // The model chosen before the rewind still holds.
  session.rewind(second!.id);
  session.append("pi.user", said("b2"));

  const reopened = store.open("job-1");
  expect(reopened).toMatchObject({ conversationId: 2, model: { provider: "ollama" } });
  expect(textsOf(reopened)).toEqual(["a", "b2"]);
  // `second` belongs to conversation 1 now, so its id can't be used for a rewind in conversation
  // 2.
  expect(() => reopened.rewind(second!.id)).toThrow("not a message of the person");

  reopened.attach(1);
  expect(textsOf(store.open("job-1"))).toEqual(["a", "b", "c"]);
  expect(() => reopened.attach(7)).toThrow("no conversation 7");
});

test("a summary holds as long as what it sums up is part of the conversation", () => {
  const session = new SessionStore(temporaryFolder()).create(TASK);
  const [first, , third] = ["a", "b", "c"].map((text) => session.append("pi.user", said(text)));
  // The summary covers what comes before `keptFrom`, here `a` and `b`. The blank one after it
  // doesn't replace it. Taking back `c` leaves both in place, but taking back `a` removes what was
  // summed up.
  session.summarise({ text: "a and b", keptFrom: third!.id, madeAt: 1 });
  session.summarise({ text: " ", keptFrom: third!.id, madeAt: 2 });
  session.rewind(third!.id);
  expect(session.summary?.text).toBe("a and b");
  session.rewind(first!.id);
  expect(session.summary).toBeUndefined();
});

test("lists the saved tasks, notes made by another process included, and deletes only them", () => {
  vi.spyOn(console, "error").mockReturnValue();
  const folder = temporaryFolder();
  const store = new SessionStore(folder);
  expect(new SessionStore(join(folder, "missing")).list()).toEqual([]);
  const running = store.create(TASK);
  // Valid JSON, but not the record of a task: the list has to pass over it instead of failing.
  writeFileSync(join(folder, "broken.jsonl"), "{}\n");

  const [summary, ...others] = store.list();
  expect(others).toEqual([]);
  expect(summary).toMatchObject({ agentId: "job-1", workspaceRoot: "/w", title: TASK.title });

  const noted = store.openAt(summary!.sessionPath);
  noted.append("tessary.notice", said("restored"));
  noted.close();
  // This session was opened before the note was added, and its message must still land after the
  // note without overwriting it.
  running.append("pi.user", said("go on"));
  appendFileSync(summary!.sessionPath, "not JSON\n");
  expect(textsOf(store.open("job-1"))).toEqual(["restored", "go on"]);

  for (const path of [join(folder, "../x.jsonl"), join(folder, "notes.txt"), folder]) {
    expect(() => store.delete(path)).toThrow("is not a saved task");
  }
  store.delete(summary!.sessionPath);
  // Deleting a task that is already gone is no error.
  store.delete(summary!.sessionPath);
  expect(store.list()).toEqual([]);
  expect(() => store.create({ ...TASK, jobId: "../job" })).toThrow("not the id of a task");
});
