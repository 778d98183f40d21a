/*
 * Measures how long it takes to list 1,000 conversations of each assistant, against a plain loop
 * that reads and parses 64 KB at both ends of the same files. The files are written once per
 * source, before the comparison, so writing them is not part of either time.
 */
import { closeSync, fstatSync, openSync, readSync } from "node:fs";
import { compare } from "@kyr/test-kit/bench.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { SessionStore } from "../session/session-store.ts";
import { claudeCode, codex, otherAssistants } from "../testing/other-assistants.ts";
import { listExternalSessions } from "./external-sessions.ts";

const COUNT = 1000;
const END_BYTES = 64 * 1024;

const { environment, writeClaudeCode, writeCodex } = otherAssistants();
const workdir = temporaryFolder();
const store = new SessionStore(temporaryFolder());
const answer = "The rent is due on the first day of each month. ".repeat(40);
/**
 * An answer has 48 × 40 = 1,920 characters, so 70 turns come to at least 134,400. That is more
 * than two ends of 65,536 bytes, so the ends don't overlap and the second position is never
 * negative.
 */
const turns = (...lines: object[]) => Array.from({ length: 70 }, () => lines).flat();

const WRITERS = {
  "claude-code": (id: string) =>
    writeClaudeCode(
      id,
      claudeCode.chain(workdir, turns(claudeCode.person("When?"), claudeCode.reply(answer))),
    ),
  codex: (id: string) =>
    writeCodex(id, [codex.meta(id, workdir), ...turns(codex.prompt("When?"), codex.reply(answer))]),
};

function parseEnds(file: string): unknown[] {
  const descriptor = openSync(file, "r");
  const bytes = Buffer.allocUnsafe(END_BYTES);
  const records = [0, fstatSync(descriptor).size - END_BYTES].flatMap((position) => {
    readSync(descriptor, bytes, { position });
    // Drops the first and last piece, since a read that starts or stops inside a line leaves part
    // of it there.
    const lines = bytes.toString().split("\n").slice(1, -1);
    return lines.map((line) => JSON.parse(line));
  });
  closeSync(descriptor);
  return records;
}

for (const source of ["claude-code", "codex"] as const) {
  const files = Array.from({ length: COUNT }, (_, id) => WRITERS[source](`${id}`));
  await compare({
    name: `listing 1,000 conversations of ${source} against parsing 64 KB at both ends of each`,
    limit: 2,
    async subject() {
      const { sessions } = await listExternalSessions(source, store, environment);
      // A listing that skipped files would look fast, so a wrong count fails the run.
      if (sessions.length !== COUNT)
        throw new Error(`${sessions.length} conversations were listed`);
    },
    baseline: () => files.forEach(parseEnds),
  });
}
