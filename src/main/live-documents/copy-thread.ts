// A thread that writes and removes the copies of unsaved edits, one after the other. Its calls are
// synchronous on purpose: asynchronous ones share a few threads with the whole process, and a folder
// that hangs, which is when copies are needed most, can hold up all of them.
import { existsSync, mkdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { parentPort } from "node:worker_threads";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { CONTENT, type CopyReply, type CopyTask, ORIGIN, WORKSPACE } from "./copy-files.ts";

/** The copy may be of a document that only the person can read, and outlives a power failure. */
const PRIVATE_FILE = { mode: 0o600, flush: true };
const PRIVATE_FOLDER = { mode: 0o700, recursive: true };

function write(place: string, { origin, bytes }: NonNullable<CopyTask["content"]>): void {
  const content = join(place, CONTENT);
  const unfinished = `${content}.tmp`;
  const isFirst = !existsSync(content);
  try {
    if (isFirst) {
      mkdirSync(dirname(place), PRIVATE_FOLDER);
      mkdirSync(place, PRIVATE_FOLDER);
      writeFileSync(join(place, ORIGIN), origin.path, PRIVATE_FILE);
      writeFileSync(join(place, WORKSPACE), origin.root, PRIVATE_FILE);
    }
    writeFileSync(unfinished, bytes, PRIVATE_FILE);
    renameSync(unfinished, content);
  } catch (error) {
    // A full disk gets its space back. An earlier copy of the document stays.
    rmSync(isFirst ? place : unfinished, { recursive: true, force: true });
    throw error;
  }
}

parentPort?.on("message", ({ id, place, content }: CopyTask) => {
  const reply: CopyReply = { id };
  try {
    if (content) write(place, content);
    else rmSync(place, { recursive: true, force: true });
  } catch (error) {
    reply.error = describeError(error);
  }
  parentPort?.postMessage(reply);
});
