/*
 * Checks how conversations of Claude Code and Codex are listed and imported as saved jobs. The
 * tests write session files into temporary homes, run the real listing or import on them, and
 * compare the result with a short transcript read back from the saved job. Two groups cover what
 * is peculiar to each file format; the last covers what holds for an import as such: duplicates,
 * paths that lead elsewhere, failures and size. Where an import must fail, the tests also look for
 * leftovers in the folder of saved jobs.
 */
import { execFileSync } from "node:child_process";
import { readdirSync, rmSync, statSync, symlinkSync, truncateSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { contentText } from "@earendil-works/pi-ai";
import type { ExternalSessionSource } from "@kyr/desktop-protocol/records.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { SavedSession } from "../session/saved-session.ts";
import { SessionStore } from "../session/session-store.ts";
import { claudeCode, codex, otherAssistants, writeLines } from "../testing/other-assistants.ts";
import {
  type ImportRequest,
  importExternalSession,
  listExternalSessions,
} from "./external-sessions.ts";

const { chain, person, reply, call, result } = claudeCode;

/**
 * Each call makes new folders and a new store, so the tests share no files.
 */
function setUp(source: ExternalSessionSource) {
  const others = otherAssistants();
  const [workdir, saved] = [temporaryFolder(), temporaryFolder()];
  const store = new SessionStore(saved);
  // `more` is spread last and can replace any field, even the source or the working folder.
  const importFile = (file: string, more: Partial<ImportRequest> = {}) =>
    importExternalSession(
      { source, file, workdir, projection: "verbatim", allowDuplicate: false, ...more },
      store,
      others.environment,
    );
  return {
    ...others,
    workdir,
    saved,
    importFile,
    list: () => listExternalSessions(source, store, others.environment),
    /** Imports a file and returns the saved job's transcript, a line for each block. */
    async transcript(file: string, projection: ImportRequest["projection"] = "verbatim") {
      // Duplicates are allowed here so that a test can take several transcripts of one file.
      const { agentId } = await importFile(file, { projection, allowDuplicate: true });
      const session = store.open(agentId);
      session.close();
      // Calls by id. A call prints nothing itself; its line appears with its result, so a call
      // that was saved without a result would be missing from the transcript.
      const calls = new Map<string, unknown>();
      return session.entries.flatMap(({ message }) => {
        if (message.role === "toolResult") {
          const outcome = message.isError ? "failed" : "gave";
          return `${calls.get(message.toolCallId)} ${outcome}: ${contentText(message.content)}`;
        }
        if (message.role !== "assistant") return `person: ${contentText(message.content)}`;
        return message.content.flatMap((block) => {
          if (block.type !== "toolCall") return `assistant: ${contentText([block])}`;
          calls.set(block.id, `${block.name} ${JSON.stringify(block.arguments)}`);
          return [];
        });
      });
    },
  };
}

describe("Claude Code", () => {
  test("parallel calls keep their results, or become one line", async () => {
    const { writeClaudeCode, workdir, transcript } = setUp("claude-code");
    const file = writeClaudeCode(
      "a",
      chain(workdir, [
        person([{ type: "text", text: "Compare" }, { type: "image" }]),
        reply({ type: "thinking", thinking: "Hmm" }, "m1"),
        reply("I'll read both.", "m1"),
        reply(call("x", "Read", { file_path: "a.md" }), "m1"),
        reply(call("y", "mcp:read", { file_path: "b`\n.md" }), "m1"),
        result("y", [{ type: "text", text: "No such file" }], true),
        { ...result("x", "Text A"), parentUuid: "3" },
        reply(call("z", "Bash", { command: "ls" }), "m2"),
        reply("They differ.", "m3"),
      ]),
    );
    // Calls keep the order in which they were made, although the result of "y" came first. The
    // thinking block is gone, the colon in the tool's name has become an underscore, and the call
    // without a result gets one that says so.
    expect(await transcript(file)).toEqual([
      "person: Compare\n\n[image]",
      "assistant: I'll read both.",
      'Read {"file_path":"a.md"} gave: Text A',
      'mcp_read {"file_path":"b`\\n.md"} failed: No such file',
      'Bash {"command":"ls"} failed: The conversation has no result of this call.',
      "assistant: They differ.",
    ]);
    // All that lies between two prompts becomes one message, with the calls named and their
    // results left out. The backtick in the file name turns into an apostrophe and the line break
    // into a space, because either would break the code mark around it.
    expect(await transcript(file, "narrated")).toEqual([
      "person: Compare\n\n[image]",
      "assistant: I'll read both.\n\n(Tools used: `Read a.md`, `mcp:read b' .md`, `Bash ls`.)\n\nThey differ.",
    ]);
  });

  test("the last branch is followed across compactions and broken lines, with only the person's words", async () => {
    const { writeClaudeCode, workdir, transcript } = setUp("claude-code");
    // Prompts and the program's own notices are queued in the same form; only `commandMode` tells
    // them apart.
    const queued = (prompt: string, commandMode: string) => ({
      type: "attachment",
      attachment: { type: "queued_command", prompt, commandMode },
    });
    const lines = chain(workdir, [
      { ...person("<command-name>/clear</command-name>"), parentUuid: "5" },
      { ...person("Caveat"), isMeta: true },
      person("One"),
      reply("Answer one"),
      person("Rewound"),
      { ...person("Two"), parentUuid: "3" },
      { type: "system", subtype: "compact_boundary", parentUuid: null, logicalParentUuid: "5" },
      { ...person("So far…"), isCompactSummary: true },
      queued("Three", "prompt"),
      queued("A job has ended", "task-notification"),
      { ...person("<local-command-stdout>x</local-command-stdout>"), parentUuid: "lost" },
      reply("Answer three"),
      { ...person("To a helper"), isSidechain: true },
    ]);
    // Ends with a null, a record of an unknown type and a line that breaks off. Reading must pass
    // over all three without losing what came before.
    const file = writeClaudeCode("a", [
      ...lines,
      "null",
      { type: "future" },
      '{"type":"user","mes',
    ]);
    expect(await transcript(file)).toEqual([
      "person: One",
      "assistant: Answer one",
      "person: Two",
      "person: Three",
      "assistant: Answer three",
    ]);
  });

  test("very many calls in a row are not one message", async () => {
    const { writeClaudeCode, workdir, saved, importFile } = setUp("claude-code");
    const calls = Array.from({ length: 130 }, (_, at) => reply(call(`c${at}`, "Read", {}), "m1"));
    const file = writeClaudeCode("a", chain(workdir, [person("Read all"), ...calls]));
    const { agentId } = await importFile(file);
    // A second store on the same folder shows what was really saved, not what the first one may
    // hold in memory.
    const session = new SessionStore(saved).open(agentId);
    session.close();
    const counts = session.entries.flatMap(({ message }) =>
      message.role === "assistant" ? message.content.length : [],
    );
    // 130 calls of a single reply are split into messages of at most 20: six full ones and one
    // with the remaining 10.
    expect(counts).toEqual([20, 20, 20, 20, 20, 20, 10]);
  });

  test("words after a command are the person's, like any others", async () => {
    const { writeClaudeCode, workdir, transcript } = setUp("claude-code");
    const command = (args: string) =>
      person(
        `<command-message>review</command-message>\n<command-name>/review</command-name>\n<command-args>${args}</command-args>`,
      );
    // The second command has empty arguments, so nothing of it counts as the person's words and no
    // third line appears.
    const lines = chain(workdir, [command("Never change clause 4"), reply("Yes."), command("")]);
    expect(await transcript(writeClaudeCode("a", lines))).toEqual([
      "person: /review Never change clause 4",
      "assistant: Yes.",
    ]);
  });

  test("what an editor or a shell adds to a message is not the person's", async () => {
    const { writeClaudeCode, workdir, list, transcript } = setUp("claude-code");
    const opened = "<ide_opened_file>The user opened lease.md in the IDE.</ide_opened_file>";
    // The first message is shell output and the second holds only the editor's note, so neither
    // leaves any text. In the third, both leading blocks go, but the `<ide_selection>` within the
    // sentence stays, since only blocks at the start are the editor's.
    const lines = chain(workdir, [
      person("<bash-stdout>lease.md</bash-stdout><bash-stderr></bash-stderr>"),
      person(opened),
      person(`${opened}\n<ide_selection>Clause 4</ide_selection>\nExplain <ide_selection>`),
      reply("Yes."),
    ]);
    const file = writeClaudeCode("a", lines);
    expect((await list()).sessions.map(({ title }) => title)).toEqual(["Explain <ide_selection>"]);
    expect(await transcript(file)).toEqual(["person: Explain <ide_selection>", "assistant: Yes."]);
  });

  test("the list takes titles from the ends of the files, and says what it left out", async () => {
    const { writeClaudeCode: write, workdir, list } = setUp("claude-code");
    // Gives a conversation its day. The list is expected with the latest day first, so these days
    // fix the order of the titles below.
    const on = (day: number, ...lines: object[]) =>
      chain(workdir, lines).map((line) => ({ ...line, timestamp: `2026-03-0${day}T00:00:00Z` }));
    // Pushes the first prompt 200,000 characters away from the title records at the end of the
    // file.
    const filler = reply("x".repeat(200_000));
    // The last custom title wins over an earlier one, and also over the generated title and the
    // summary that follow it.
    const file = write("custom", [
      ...on(1, person("Hi"), filler),
      { customTitle: "Old" },
      ...[{ customTitle: "Mine" }, { aiTitle: "Made" }, { summary: "Summed" }],
    ]);
    // The generated title stands at the start and the summary at the end, so the choice goes by
    // the kind of title and not by its position.
    write("made", [{ aiTitle: "Made" }, ...on(2, person("Hi")), { summary: "Summed" }]);
    // A bare command is no title, so the next prompt provides it, with its line break turned into
    // a space.
    write("prompt", on(3, person("<command-name>/x</command-name>"), person("Two\nlines 😀")));
    // A single line of 400,000 bytes, larger than any of the others. Its title is cut to 99
    // characters and an ellipsis, and no emoji may be split in half.
    write("long", on(4, person("😀".repeat(100_000))));
    write("gone", chain(join(workdir, "gone"), [person("Hi")]));
    // This file has the name of a helper's log, and the next one lies too deep. Their day is the
    // latest, so they would head the list if they were taken for conversations.
    write("agent-1", on(5, person("Hi")));
    write("custom/subagents/deep", on(5, person("Hi")));
    write("unknown", [{ format: 9, turns: [] }]);
    // Opening a pipe that nobody writes to would wait forever, so the listing has to see what kind
    // of file it is first.
    execFileSync("mkfifo", [join(dirname(file), "pipe.jsonl")]);
    // Leads back to the folder above, so a search that followed links would go round in circles.
    symlinkSync("..", join(dirname(file), "../loop"));

    const { sessions, hiddenMissingWorkspace, unreadable } = await list();
    expect(sessions.map(({ title }) => title)).toEqual([
      `${"😀".repeat(99)}…`,
      "Two lines 😀",
      "Made",
      "Mine",
    ]);
    // Months count from 0 in `Date.UTC`, so this is the first of March, the time of the messages;
    // the title records after them have none.
    expect(sessions.at(-1)).toEqual({
      ...{ source: "claude-code", file, sessionId: "custom", title: "Mine", workdir },
      ...{ lastActivityAt: Date.UTC(2026, 2, 1), sizeBytes: statSync(file).size },
      ...{ version: "2.1.0", importedAs: null },
    });
    expect(hiddenMissingWorkspace).toBe(1);
    // Sorted, because the order of unreadable files is not part of what is tested.
    expect(unreadable.map(({ file, reason }) => `${basename(file)}: ${reason}`).sort()).toEqual([
      "pipe.jsonl: It is not a regular file.",
      "unknown.jsonl: It holds no conversation in a known format.",
    ]);
  });
});

describe("Codex", () => {
  // The other form in which a prompt is logged; some files hold both forms for one prompt.
  const completed = (text: string) =>
    codex.line("event_msg", {
      type: "item_completed",
      item: { type: "UserMessage", content: [{ type: "text", text }] },
    });
  const item = (payload: object) => codex.line("response_item", payload);

  test("a prompt counts once, and what was rolled back, injected or repeated not at all", async () => {
    const { writeCodex, workdir, transcript } = setUp("codex");
    // The first "Go" event is kept and the completed item after it is its repeat; the next pair is
    // a new prompt with the same words, so two remain. The user items before them are ignored,
    // because in files with envelopes only events count as prompts. Rolling back two turns removes
    // "Wrong too", the answer and "Wrong".
    const file = writeCodex("a", [
      codex.meta("a", workdir),
      codex.message("user", "Injected rules"),
      codex.message("user", "Go"),
      ...[codex.prompt("Go"), completed("Go"), codex.prompt("Go"), completed("Go")],
      item({ type: "reasoning", summary: [{ text: "Hmm" }] }),
      codex.call("x", "shell", { command: "ls" }),
      item({ type: "custom_tool_call", call_id: "y", name: "apply_patch", input: "*** Begin" }),
      item({ type: "custom_tool_call_output", call_id: "y", output: [{ text: "Done" }] }),
      item({ type: "function_call_output", call_id: "x", output: "a.md" }),
      codex.line("compacted", { replacement_history: [codex.reply("Again").payload] }),
      ...[codex.prompt("Wrong"), codex.reply("Wrong"), codex.prompt("Wrong too")],
      codex.line("event_msg", { type: "thread_rolled_back", num_turns: 2 }),
      ...[completed("Right"), codex.reply("Fine")],
    ]);
    // The patch is not JSON, so its text is kept under `input`. The outputs arrive in the opposite
    // order and are matched by their call ids.
    expect(await transcript(file)).toEqual([
      "person: Go",
      "person: Go",
      'shell {"command":"ls"} gave: a.md',
      'apply_patch {"input":"*** Begin"} gave: Done',
      "person: Right",
      "assistant: Fine",
    ]);
  });

  test("the oldest files have no envelope", async () => {
    const { writeCodex, workdir, transcript, list } = setUp("codex");
    // The session line has no folder, so it is taken from this text. The tag at its start also
    // marks the text as injected, which keeps it out of the title and the transcript.
    const context = `<environment_context>\n  <cwd>${workdir}</cwd>\n</environment_context>`;
    const items = [codex.message("user", context), codex.message("user", "Hi"), codex.reply("Ho")];
    // Only the payloads are written. The first line has an id but no type, which makes it the
    // session's own.
    const file = writeCodex("a", [{ id: "a" }, ...items.map(({ payload }) => payload)]);
    expect((await list()).sessions).toMatchObject([{ title: "Hi", workdir, version: null }]);
    expect(await transcript(file)).toEqual(["person: Hi", "assistant: Ho"]);
  });

  test("a compressed file that is cut short is named as such, and not imported", async () => {
    const { writeCodex, workdir, importFile, list, saved } = setUp("codex");
    const file = writeCodex("a", [codex.meta("a", workdir), codex.prompt("Hi")], ".jsonl.zst");
    // Without its last 5 bytes the compressed data is incomplete, though its beginning is intact.
    truncateSync(file, statSync(file).size - 5);
    const reason = "The compressed file is damaged or cut short.";
    // One damaged file must not fail the whole list; it is reported beside the conversations.
    expect(await list()).toMatchObject({ sessions: [], unreadable: [{ file, reason }] });
    await expect(importFile(file)).rejects.toThrow(reason);
    expect(readdirSync(saved)).toEqual([]);
  });

  test("a file continues the bytes of a compressed one, which must be there whole", async () => {
    const { writeCodex, environment, workdir, transcript, list } = setUp("codex");
    const kept = [codex.meta("a", workdir), codex.prompt("Früh"), codex.reply("Early")];
    const base = writeCodex("1-a", [...kept, codex.prompt("Dropped")], ".jsonl.zst");
    // The offset counts bytes of the uncompressed text, so the kept lines are written out plainly
    // to measure them. The "ü" takes two bytes, so a count of characters would fall short.
    const end_byte_offset = statSync(writeLines(join(workdir, "kept"), kept)).size;
    // The thread id "a" is found by the end of the file name, as in "1-a". "Dropped" lies beyond
    // the offset and must not come back.
    const meta = codex.meta("a", workdir, { history_base: { thread_id: "a", end_byte_offset } });
    const file = writeCodex("2-b", [
      { ...meta, timestamp: "2026-03-02T00:00:00Z" },
      codex.prompt("Late"),
    ]);
    // A helper's conversation, which the list has to leave out.
    writeCodex("c", [codex.meta("c", workdir, { source: { subagent: "review" } })]);
    // The index holds both names for one id, and the later one counts.
    const names = ["Old", "New"].map((thread_name) => ({ id: "a", thread_name }));
    writeLines(join(environment.CODEX_HOME, "session_index.jsonl"), names);

    // Both files carry the session id "a", but only the one that continues the other is listed.
    expect(await list()).toMatchObject({ sessions: [{ file, title: "New" }], unreadable: [] });
    expect(await transcript(file)).toEqual(["person: Früh", "assistant: Early", "person: Late"]);
    // The base now ends after its second line, before the offset. The import must fail rather than
    // give a conversation with a gap.
    writeCodex("1-a", kept.slice(0, 2), ".jsonl.zst");
    await expect(transcript(file)).rejects.toThrow("is cut short");
    truncateSync(base, 20);
    expect((await list()).unreadable).toMatchObject([{ file: base }]);
    // Without the base the continuation can't be imported, although its own file is whole.
    rmSync(base);
    await expect(transcript(file)).rejects.toThrow("is missing");
  });
});

describe("an import", () => {
  test("is known to the list, and made again only on request", async () => {
    const { writeClaudeCode, workdir, importFile, list } = setUp("claude-code");
    const file = writeClaudeCode("a", chain(workdir, [person("Hi")]));
    const first = await importFile(file);
    expect(first).toMatchObject({ title: "Hi", workspaceRoot: workdir });
    expect((await list()).sessions).toMatchObject([{ importedAs: first.agentId }]);
    await expect(importFile(file)).rejects.toThrow("imported already");
    const second = await importFile(file, { allowDuplicate: true });
    // With the first job's file gone, the list must point to the second, so the link has to come
    // from the jobs that still exist.
    rmSync(first.sessionPath);
    expect((await list()).sessions).toMatchObject([{ importedAs: second.agentId }]);
  });

  test("takes only the session files of its source, however a path leads elsewhere", async () => {
    const { writeClaudeCode, workdir, importFile, saved } = setUp("claude-code");
    const lines = chain(workdir, [person("Hi")]);
    const own = writeClaudeCode("a", lines);
    // Its path ends just like that of a real session file, so a check of the ending alone would
    // let it pass.
    const outside = writeLines(join(workdir, "projects/slug/b.jsonl"), lines);
    const link = join(dirname(own), "link.jsonl");
    symlinkSync(outside, link);
    // Thirty steps up go past the root, where further ones have no effect, and then down to the
    // outside file. As plain text the path still begins with the right folder.
    const climbing = `${dirname(own)}${"/..".repeat(30)}${outside}`;
    // The last of these lies in the right folder, but its name is that of a helper's log.
    for (const file of [outside, link, climbing, writeClaudeCode("agent-1", lines)]) {
      await expect(importFile(file)).rejects.toThrow("is not one of the conversations");
    }
    await expect(importFile(own, { source: "codex" })).rejects.toThrow("is not one of");
    // The working folder must be a folder; a file in its place is treated as missing.
    await expect(importFile(own, { workdir: own })).rejects.toThrow("no longer exists");
    expect(readdirSync(saved)).toEqual([]);
  });

  test("leaves nothing behind when the disk fills up, or when nothing was said", async () => {
    const { writeClaudeCode, workdir, importFile, saved } = setUp("claude-code");
    // Fails on the first entry, when the import has already begun to save the job.
    const append = vi.spyOn(SavedSession.prototype, "append").mockImplementation(() => {
      throw new Error("no space left");
    });
    // Restores the method even when the test fails, so that later tests can save again.
    onTestFinished(() => append.mockRestore());
    const file = writeClaudeCode("a", chain(workdir, [person("Hi")]));
    await expect(importFile(file)).rejects.toThrow("no space left");
    // The same file now holds only text that the person didn't type. `append` still throws here,
    // so the different message shows that the import stops before it saves an entry.
    writeClaudeCode("a", chain(workdir, [{ ...person("Caveat"), isMeta: true }]));
    await expect(importFile(file)).rejects.toThrow("Nothing was said");
    expect(readdirSync(saved)).toEqual([]);
  });

  test("that is too large in full can be made as a summary", { timeout: 60_000 }, async () => {
    const { writeClaudeCode, workdir, transcript } = setUp("claude-code");
    // 51 results of a million characters each, about 51 MB in all, which is more than a verbatim
    // import accepts.
    const work = Array.from({ length: 51 }, (_, id) => [
      reply(call(`${id}`, "Read", { path: `${id}.md` })),
      result(`${id}`, "x".repeat(1_000_000)),
    ]);
    const file = writeClaudeCode("a", chain(workdir, [person("Read all"), ...work.flat()]));
    await expect(transcript(file)).rejects.toThrow("Choose “Summary”");
    // The summary names the first five calls, 0 to 4, and counts the other 46. It carries no
    // results, so their size doesn't matter.
    expect((await transcript(file, "narrated"))[1]).toContain("`Read 4.md`, and 46 more.");
  });
});
