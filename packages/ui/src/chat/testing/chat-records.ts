import type { CitationResolution, SupportVerdict } from "@kyr/desktop-protocol/grounding.ts";
import type { ChatPart } from "@kyr/desktop-protocol/records.ts";
import type { ModelOption } from "@kyr/desktop-protocol/results.ts";

type ToolCall = Extract<ChatPart, { kind: "tool-call" }>;

/** A tool call that has ended well. */
export function toolCall(toolName: string, fields: Partial<ToolCall> = {}): ToolCall {
  return { kind: "tool-call", toolCallId: toolName, toolName, status: "ok", ...fields };
}

/** A thinking part. */
export function thinking(text: string): Extract<ChatPart, { kind: "thinking" }> {
  return { kind: "thinking", text };
}

/** A text part that is still growing. */
export function streaming(text: string): ChatPart {
  return { kind: "text", text, streaming: true };
}

/** A cited block that was found, with the judge's verdict if there is one. */
export function found(
  support?: SupportVerdict,
  text = "Either party may give thirty days' notice.",
): Extract<CitationResolution, { ok: true }> {
  return { ok: true, pageIndex: 2, rects: [], passage: { text }, ...(support && { support }) };
}

/** A model with three levels of effort, at the given dollars per million output tokens. */
export function modelOption(
  id: string,
  provider: ModelOption["provider"],
  output: number,
  fields: Partial<ModelOption> = {},
): ModelOption {
  return {
    id,
    provider,
    name: id,
    shortName: id,
    contextWindow: 100_000,
    cost: { input: 0.25, output, cacheRead: 0, cacheWrite: 0 },
    rateSource: "test",
    thinkingLevels: ["low", "medium", "high"],
    isProviderDefault: false,
    ...fields,
  };
}
