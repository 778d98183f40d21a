/*
 * Checks on a real file system that typed words are saved, come back after a restart and go when
 * they should. Each test gives a keeper a folder, types into it and looks at the files that
 * result. Saves run in the background, so `savedIn` and `eventually` wait for them. A second
 * keeper on the same folder, or on a copy, stands for the app after a restart; it has the same
 * process id and so reads the first one's file as its own.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmdirSync,
  rmSync,
  statSync,
} from "node:fs";
import { join } from "node:path";
import {
  editField,
  type FieldChange,
  MESSAGE_FIELD,
  NEW_TASK,
  NO_TEXT,
} from "@kyr/desktop-protocol/typed-words.ts";
import { eventually } from "@kyr/test-kit/eventually.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { putFile } from "@kyr/test-kit/write-files.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { WordKeeper } from "./word-keeper.ts";

const JOB = "job/1";
/**
 * The owner is encoded, so the slash of `job/1` becomes `%2F` and makes no subfolder.
 */
const FILE = `${process.pid}-job%2F1.json`;

function keeperIn(folder: string) {
  const changes: FieldChange[] = [];
  const keeper = new WordKeeper(folder, (change) => changes.push(change));
  /** Writes at the end of a field, as a page does. */
  const type = async (inserted: string, field = MESSAGE_FIELD, owner = JOB) => {
    // A change has to follow the latest revision and writer, or the keeper refuses it, so both are
    // read anew for each call.
    const { text, revision, writer: follows } = (await keeper.read(owner))[field] ?? NO_TEXT;
    const change = { at: text.length, removed: 0, inserted };
    const next = { revision: revision + 1, writer: "page", follows, change };
    return keeper.change({ owner, field, ...next });
  };
  const textOf = async (field = MESSAGE_FIELD, owner = JOB) =>
    (await keeper.read(owner))[field]?.text;
  return { keeper, changes, type, textOf };
}

/**
 * Gives the first content that parses, which may be an older save. Where a later one is awaited,
 * the expectation stands in `eventually` too.
 */
const savedIn = (folder: string) =>
  eventually(() => JSON.parse(readFileSync(join(folder, FILE), "utf8")) as Record<string, string>);

test("words are on the disk a moment after they were typed, for their owner alone", async () => {
  const folder = join(temporaryFolder(), "drafts");
  const { type, keeper } = keeperIn(folder);
  // All four letters have to fall within the first 200 ms wait, because the next line takes the
  // first save it finds.
  for (const letter of "Why?") await type(letter);
  expect(await savedIn(folder)).toEqual({ message: "Why?" });
  expect(statSync(join(folder, FILE)).mode & 0o777).toBe(0o600);
  expect(statSync(folder).mode & 0o777).toBe(0o700);
  expect(await keeperIn(folder).textOf()).toBe("Why?");

  // The field holds `Why?` and not this longer text, so nothing is cleared.
  await keeper.clear(JOB, MESSAGE_FIELD, "Why? And");
  expect(existsSync(join(folder, FILE))).toBe(true);
  // Now the text matches. With no field filled the content is empty, and the file is deleted
  // instead of written.
  await keeper.clear(JOB, MESSAGE_FIELD, "Why?");
  await eventually(() => expect(readdirSync(folder)).toEqual([]));
});

test("a change to an earlier text is refused, and so is the one after it", async () => {
  const { keeper, changes, type, textOf } = keeperIn(temporaryFolder());
  await type("one");
  const place = { owner: JOB, field: MESSAGE_FIELD, writer: "other" };
  const change = { at: 0, removed: 0, inserted: "two" };
  // After `one` the field is at revision 1 by `page`, so the next change has to be revision 2.
  expect(await keeper.change({ ...place, revision: 1, follows: "", change })).toBe(false);
  // The revision fits here, but the change builds on the refused one by `other`, while the field
  // was last written by `page`.
  expect(await keeper.change({ ...place, revision: 2, follows: "other", change })).toBe(false);
  expect([await textOf(), changes.length]).toEqual(["one", 1]);
});

test("a message under way is on the disk, and comes back before what was typed meanwhile", async () => {
  // The time becomes part of the message's name in the file, so a fixed clock makes that name
  // `sent 1`.
  vi.spyOn(Date, "now").mockReturnValue(1);
  const folder = temporaryFolder();
  const { keeper, type, textOf } = keeperIn(folder);
  const sending = Promise.withResolvers<void>();
  const sent = keeper.whileSending(JOB, "Why?", () => sending.promise);
  await type("and");
  expect(await textOf()).toBe("and");
  expect(await savedIn(folder)).toEqual({ message: "and", [`sent ${Date.now()}`]: "Why?" });
  // Each round restarts from a copy, because the first keeper still works on the original folder.
  for (const hasArrived of [true, false]) {
    const copy = temporaryFolder();
    cpSync(folder, copy, { recursive: true });
    const next = keeperIn(copy);
    expect(await next.textOf()).toBe("Why?\n\nand");
    await next.keeper.dropArrived(JOB, (message) => hasArrived && message === "Why?");
    // `Why?` and the blank line after it are cut off only if the message has arrived; what was
    // typed later stays.
    expect(await next.textOf()).toBe(hasArrived ? "and" : "Why?\n\nand");
  }
  const copy = temporaryFolder();
  cpSync(folder, copy, { recursive: true });
  const rewritten = keeperIn(copy);
  await rewritten.keeper.clear(JOB, MESSAGE_FIELD);
  // This begins with the sent message but goes on without a blank line, so it counts as new text
  // and stays, even though `dropArrived` is told that everything has arrived.
  await rewritten.type("Why?ever");
  await rewritten.keeper.dropArrived(JOB, () => true);
  expect(await rewritten.textOf()).toBe("Why?ever");

  sending.reject(new Error("No."));
  await expect(sent).rejects.toThrow("No.");
  expect(await textOf()).toBe("Why?\n\nand");

  await keeper.whileSending(JOB, "Taken", async () => {});
  // The file may still show `Taken` under way or an older state, so the whole comparison is
  // repeated.
  await eventually(async () => expect(await savedIn(folder)).toEqual({ message: "Why?\n\nand" }));
});

test("an edit that was being sent when the app was killed is there once", async () => {
  const folder = temporaryFolder();
  const { keeper, type } = keeperIn(folder);
  const edits = [editField("user:1"), editField("user:2")] as const;
  await type("New words ", edits[0]);
  await type("Others", edits[1]);
  // The promise never settles, so the file keeps the message as under way, as after a kill.
  void keeper.whileSending(JOB, "New words", () => new Promise(() => {}));
  await savedIn(folder);
  const { textOf } = keeperIn(folder);
  // The first edit, without its trailing space, equals the sent message. It is therefore dropped
  // from its own field and stands only in the message field.
  expect([await textOf(), await textOf(edits[0])]).toEqual(["New words", undefined]);
  expect(await textOf(edits[1])).toBe("Others");
});

test("a save that fails leaves what was saved, and is made good later", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  const folder = temporaryFolder();
  const { keeper, type } = keeperIn(folder);
  await type("one");
  await savedIn(folder);
  const obstacle = join(folder, `${FILE}.tmp`);
  // A folder in the place of the temporary file makes the write fail before the rename that would
  // replace the saved words.
  mkdirSync(obstacle);
  await type(" two");
  await eventually(() => expect(console.error).toHaveBeenCalled());
  expect(await savedIn(folder)).toEqual({ message: "one" });
  rmdirSync(obstacle);
  // After a failure the background save waits 5 seconds; `flush` saves at once.
  keeper.flush();
  expect(await savedIn(folder)).toEqual({ message: "one two" });
});

test("the words of a deleted job go, and a reset saves none", async () => {
  const folder = temporaryFolder();
  const { keeper, type } = keeperIn(folder);
  await type("one");
  await savedIn(folder);
  await keeper.forget(JOB);
  await type("two");
  await type("request", MESSAGE_FIELD, NEW_TASK);
  // Longer than the 200 ms save delay, so a save that was already waiting wakes during the reset
  // and has to find that its owner is gone.
  const reset = async () => new Promise((resolve) => setTimeout(resolve, 300));
  await keeper.withoutSaving(reset);
  keeper.flush();
  expect(readdirSync(folder)).toEqual([]);
});

test("after a reset that failed, words are saved again", async () => {
  const folder = temporaryFolder();
  const { keeper, type } = keeperIn(folder);
  await type("one");
  await savedIn(folder);
  const reset = async () => {
    rmSync(join(folder, FILE));
    throw new Error("No.");
  };
  await expect(keeper.withoutSaving(reset)).rejects.toThrow("No.");
  await type(" two");
  await eventually(async () => expect(await savedIn(folder)).toEqual({ message: "one two" }));
});

test("a damaged file is set aside", async () => {
  const folder = temporaryFolder();
  putFile(join(folder, FILE), '{"message":');
  const { textOf, type } = keeperIn(folder);
  // A field that was never set has no entry, so `textOf` gives undefined.
  expect((await textOf()) ?? "").toBe("");
  await type("New");
  await eventually(() => expect(readdirSync(folder).sort()).toEqual([FILE, `${FILE}.damaged`]));
});

test("apps that run side by side lose no words of each other, and the last one has them all", async () => {
  const folder = temporaryFolder();
  // Waits for input and so stays alive, which makes its process id that of a running app.
  const other = spawn(process.execPath, ["-e", "process.stdin.resume()"]);
  onTestFinished(() => void other.kill());
  const otherFile = join(folder, `${other.pid}-job%2F1.json`);
  putFile(otherFile, JSON.stringify({ message: "Theirs", "sent 5": "Under way" }));
  const { keeper, type, textOf } = keeperIn(folder);
  await type("Mine");
  await savedIn(folder);
  await keeper.clear(JOB, MESSAGE_FIELD);
  await type("Next");
  // `Theirs` is left alone as long as its process runs.
  expect(await textOf()).toBe("Next");

  other.kill();
  // Only the files of ended processes are taken over, so the exit has to be complete before the
  // next read.
  await once(other, "exit");
  expect(await textOf()).toBe("Under way\n\nTheirs\n\nNext");
  await keeper.dropArrived(JOB, () => true);
  await eventually(async () =>
    expect(await savedIn(folder)).toEqual({ message: "Theirs\n\nNext" }),
  );
  // The other app's file goes only after a save that contains its words.
  await eventually(() => expect(readdirSync(folder)).toEqual([FILE]));
});

test("an app that ends in order leaves its words to whoever comes next", async () => {
  const folder = temporaryFolder();
  const first = keeperIn(folder);
  await first.type("One");
  first.keeper.close();
  expect(readdirSync(folder)).toEqual(["job%2F1.json"]);
  const second = keeperIn(folder);
  await second.type(", two");
  // Nothing has been taken over for good until it is saved again.
  second.keeper.close();
  const third = keeperIn(folder);
  // The words come from the file without a process id; reading them also starts the save that puts
  // them under this process's name.
  expect(await third.textOf()).toBe("One, two");
  await eventually(() => expect(readdirSync(folder)).toEqual([FILE]));
});
