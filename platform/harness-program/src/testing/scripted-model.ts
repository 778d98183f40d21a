import {
  type AssistantMessage,
  contentText,
  createModels,
  fauxAssistantMessage,
  fauxProvider,
  fauxText,
  fauxThinking,
  fauxToolCall,
  type Message,
} from "@earendil-works/pi-ai";
import { GO_ON } from "../model/model-context.ts";
import type { ModelSource } from "../model/models.ts";

/**
 * A model that does what the prompt says, a line a step, so that a test drives the whole program with
 * prompts alone:
 *
 * - `think <text>`, `say <text>`: a piece of the reply;
 * - `call <tool> <JSON>`: a tool call; the next lines are the reply to its result;
 * - `cite <word>`: the first passage of the last result that holds the word, quoted with its citation;
 * - `fail <message>`: the reply fails; `stumble <message>`: only the first time.
 *
 * Any other line is repeated.
 */
export function scriptedModels({
  contextWindow = 128_000,
  replyTo = followScript,
  ...options
}: {
  /** Gives each reply. Without it, the model does what the prompt says. */
  replyTo?: typeof followScript;
  tokensPerSecond?: number;
  contextWindow?: number;
} = {}): ModelSource {
  const faux = fauxProvider({
    provider: "scripted",
    models: [{ id: "scripted-1", reasoning: true, contextWindow }, { id: "scripted-2" }],
    ...options,
  });
  const models = createModels();
  models.setProvider(faux.provider);
  return {
    async resolve({ provider = "scripted", modelId = "scripted-1" }) {
      const model = provider === "scripted" && faux.getModel(modelId);
      if (!model) throw new Error(`there is no model ${provider}/${modelId}`);
      return {
        choice: { provider, modelId },
        model,
        stream(...request) {
          faux.appendResponses([replyTo]);
          return models.streamSimple(...request);
        },
      };
    },
  };
}

/** What the model ends with when its script says nothing: a word that can't be seen. */
export const UNSEEN = "\u200b";

const stumbled = new Set<string>();

/** As much of a message as the script reads. */
export type ScriptMessage = Pick<Message, "role" | "content">;

/** The next reply that the script in the last prompt asks for. */
export function followScript({
  messages,
}: {
  messages: readonly ScriptMessage[];
}): AssistantMessage {
  const lines = remainingLines(messages);
  const blocks = [];
  for (const line of lines) {
    const [, verb = "", rest = ""] = /^(\w+) ?(.*)$/s.exec(line) ?? [];
    if (verb === "stumble" && stumbled.has(line)) continue;
    if (verb === "fail" || verb === "stumble") {
      stumbled.add(line);
      return fauxAssistantMessage(blocks, { stopReason: "error", errorMessage: rest });
    }
    if (verb === "call") {
      const [, tool = "", args = ""] = /^(\S+) ?(.*)$/.exec(rest) ?? [];
      blocks.push(fauxToolCall(tool, JSON.parse(args || "{}")));
      return fauxAssistantMessage(blocks, { stopReason: "toolUse" });
    }
    if (verb === "think") blocks.push(fauxThinking(rest));
    else if (verb === "say") blocks.push(fauxText(rest));
    else if (verb === "cite") blocks.push(fauxText(citationOf(messages, rest)));
    else blocks.push(fauxText(line));
  }
  return fauxAssistantMessage(blocks.length > 0 ? blocks : UNSEEN);
}

/**
 * The lines of the last prompt that no reply has followed yet: each reply ends with one call. A search
 * that was answered before all documents had been read is made again.
 */
function remainingLines(messages: readonly ScriptMessage[]): string[] {
  const last = messages.findLastIndex(
    (message) => message.role === "user" && textOf(message) !== GO_ON,
  );
  const turn = messages.slice(last);
  const early = turn.filter(
    (message) => message.role === "toolResult" && textOf(message).includes("still being read"),
  );
  const calls = turn.filter((message) => message.role === "assistant").length - early.length;
  const lines = textOf(messages[last]).split("\n");
  for (let call = 0; call < calls; call++) {
    lines.splice(0, lines.findIndex((line) => line.startsWith("call ")) + 1);
  }
  return lines;
}

function citationOf(messages: readonly ScriptMessage[], word: string): string {
  const result = textOf(messages.findLast((message) => message.role === "toolResult"));
  const passage = result.split("\n").find((line) => line.includes("\t") && line.includes(word));
  const [target, text] = passage?.split("\t") ?? [];
  return target ? `“${text}” [1](${target})` : `Nothing says “${word}”.`;
}

function textOf(message: ScriptMessage | undefined): string {
  return message ? contentText(message.content, "") : "";
}
