import { join } from "node:path";
import { zstdCompressSync } from "node:zlib";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { putFile } from "@kyr/test-kit/write-files.ts";

/** A record, or a text that is written as it stands. */
export type Line = object | string;

/** Empty home folders for the other assistants, and the means to put conversations there. */
export function otherAssistants() {
  const environment = { CLAUDE_CONFIG_DIR: temporaryFolder(), CODEX_HOME: temporaryFolder() };
  return {
    environment,
    writeClaudeCode: (id: string, lines: Line[]) =>
      writeLines(join(environment.CLAUDE_CONFIG_DIR, "projects/-a-slug", `${id}.jsonl`), lines),
    writeCodex: (id: string, lines: Line[], extension = ".jsonl") =>
      writeLines(
        join(environment.CODEX_HOME, `sessions/2026/03/01/rollout-${id}${extension}`),
        lines,
      ),
  };
}

/** Writes JSON lines, compressed when the name ends in ".zst". Returns the path. */
export function writeLines(path: string, lines: Line[]): string {
  const texts = lines.map((line) => (typeof line === "string" ? line : JSON.stringify(line)));
  const text = `${texts.join("\n")}\n`;
  putFile(path, path.endsWith(".zst") ? zstdCompressSync(text) : text);
  return path;
}

const timestamp = "2026-03-01T10:00:00.000Z";

/** Lines as Claude Code writes them. */
export const claudeCode = {
  /** Gives the lines the ids "0", "1" and so on, each the child of the last unless it says otherwise. */
  chain: (cwd: string, lines: object[]): object[] =>
    lines.map((line, index) => ({
      uuid: `${index}`,
      parentUuid: index > 0 ? `${index - 1}` : null,
      cwd,
      timestamp,
      version: "2.1.0",
      ...line,
    })),
  person: (content: unknown) => ({ type: "user", message: { role: "user", content } }),
  reply: (block: string | object, id?: string) => ({
    type: "assistant",
    message: { id, content: [typeof block === "string" ? { type: "text", text: block } : block] },
  }),
  call: (id: string, name: string, input: object) => ({ type: "tool_use", id, name, input }),
  result: (id: string, content: unknown, isError = false) =>
    claudeCode.person([{ type: "tool_result", tool_use_id: id, content, is_error: isError }]),
};

/** Lines as Codex writes them. */
export const codex = {
  line: (type: string, payload: object) => ({ timestamp, type, payload }),
  meta: (id: string, cwd: string, more = {}) =>
    codex.line("session_meta", { id, cwd, cli_version: "0.90.0", source: "cli", ...more }),
  prompt: (message: string) => codex.line("event_msg", { type: "user_message", message }),
  message: (role: string, text: string) =>
    codex.line("response_item", { type: "message", role, content: [{ type: "text", text }] }),
  reply: (text: string) => codex.message("assistant", text),
  call: (id: string, name: string, input: object) =>
    codex.line("response_item", {
      type: "function_call",
      call_id: id,
      name,
      arguments: JSON.stringify(input),
    }),
};
