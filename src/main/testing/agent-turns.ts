import { execFileSync } from "node:child_process";
import type { ChatPart } from "@kyr/agent-protocol/domain.ts";
import { textOfChatMessage } from "@kyr/agent-protocol/projection.ts";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import { untilPasses } from "@kyr/test-kit/until-passes.ts";
import { expect } from "vitest";
import type { RunningApp } from "./running-app.ts";

declare const kyrIpc: DesktopClient;

type AppWithJob = Pick<RunningApp, "page" | "process"> & { agentId: string };

let turns = 0;

/** Has the scripted model follow these lines, and returns the parts of its answer. */
export async function runTurn({ page, agentId }: AppWithJob, ...lines: string[]) {
  const end = `End of turn ${++turns}.`;
  const prompt = [...lines, `say ${end}`].join("\n");
  await page.evaluate(([id, text]) => kyrIpc.sendPrompt(id, text), [agentId, prompt] as const);
  return untilPasses(async (): Promise<ChatPart[]> => {
    const chat = await page.evaluate((id) => kyrIpc.getChat(id), agentId);
    const answer = chat.slice(chat.findLastIndex(({ role }) => role === "user") + 1);
    expect(answer.map(textOfChatMessage).join("")).toContain(end);
    return answer.flatMap(({ parts }) => parts);
  });
}

/** Has the agent call one tool. Returns whether that worked, and the tool's result as JSON. */
export async function callTool(app: AppWithJob, tool: string, args: object) {
  const parts = await runTurn(app, `call ${tool} ${JSON.stringify(args)}`);
  const call = parts.find((part) => part.kind === "tool-call");
  return { ok: call?.status === "ok", result: JSON.stringify(call?.result) };
}

/** Kills the job's harness, and waits until the app has noticed. */
export async function killHarness({ page, process: app }: AppWithJob): Promise<void> {
  const child = execFileSync("pgrep", ["-P", String(app.pid), "-f", "--", "--mode worker"]);
  process.kill(Number.parseInt(String(child), 10), "SIGKILL");
  await untilPasses(async () => {
    expect(await page.evaluate(() => kyrIpc.listAgents())).toMatchObject([{ state: "error" }]);
  });
}
