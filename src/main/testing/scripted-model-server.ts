import type { ServerResponse } from "node:http";
import { json } from "node:stream/consumers";
import type { AssistantMessage } from "@earendil-works/pi-ai";
import {
  stripViewerContext,
  unframeDeskSelection,
  unframeNotice,
} from "@kyr/agent-protocol/notice-frame.ts";
import { followScript } from "@kyr/harness-program/testing/scripted-model.ts";
import { type LocalServer, startLocalServer } from "@kyr/test-kit/local-server.ts";

/** The name under which the server lists its one model. */
export const SCRIPTED_MODEL = "scripted";

/** A model server of this machine, whose model does what the prompt says, as `scriptedModels` does. */
export interface ScriptedModelServer extends LocalServer {
  /** Answers this prompt by the given script, in place of reading the prompt as one. */
  answer(prompt: string, ...script: string[]): void;
  /** Makes a reply pause just before this word. Returns the function that lets it go on. */
  holdBefore(word: string): () => void;
  /** Resolves when the model is next asked, with the request as JSON. */
  nextRequest(): Promise<string>;
}

interface ChatRequest {
  messages: { role: string; content: string | { text?: string }[] | null }[];
}

const ROLES: Record<string, "user" | "assistant" | "toolResult" | undefined> = {
  user: "user",
  assistant: "assistant",
  tool: "toolResult",
};

/** Starts the server, which the app connects to as it does to Ollama. Whoever starts it closes it. */
export async function startScriptedModelServer(): Promise<ScriptedModelServer> {
  const holds = new Map<string, Promise<void>>();
  const scripts = new Map<string, string>();
  let asked = Promise.withResolvers<string>();
  const catalogue: Record<string, object> = {
    "/api/tags": { models: [{ name: SCRIPTED_MODEL }] },
    "/api/show": { capabilities: ["tools"] },
  };
  const server = await startLocalServer(async (request, response) => {
    if (request.url !== "/v1/chat/completions") {
      return void response.end(JSON.stringify(catalogue[request.url ?? ""]));
    }
    const asking = (await json(request)) as ChatRequest;
    asked.resolve(JSON.stringify(asking));
    asked = Promise.withResolvers();
    await stream(replyTo(asking, scripts), response, holds);
  });
  return {
    ...server,
    answer: (prompt, ...script) => void scripts.set(prompt, script.join("\n")),
    nextRequest: () => asked.promise,
    holdBefore(word) {
      const { promise, resolve } = Promise.withResolvers<void>();
      holds.set(word, promise);
      return resolve;
    },
  };
}

function replyTo(request: ChatRequest, scripts: ReadonlyMap<string, string>): AssistantMessage {
  const messages = request.messages.flatMap(({ role: wireRole, content }) => {
    const role = ROLES[wireRole];
    const text = Array.isArray(content)
      ? content.map((part) => part.text).join("")
      : (content ?? "");
    const words = role === "user" ? unframeDeskSelection(stripViewerContext(text)).text : text;
    return role && !unframeNotice(words) ? { role, content: scripts.get(words) ?? words } : [];
  });
  return followScript({ messages });
}

/** Sends a reply and the arguments of its call word by word, with a blank line between its pieces of text. */
async function stream(
  { content, stopReason, errorMessage }: AssistantMessage,
  response: ServerResponse,
  holds: ReadonlyMap<string, Promise<void>>,
): Promise<void> {
  if (stopReason === "error") {
    return void response.writeHead(400).end(JSON.stringify({ error: { message: errorMessage } }));
  }
  const send = (delta: object, finish_reason: string | null = null) =>
    response.write(
      `data: ${JSON.stringify({ id: "1", choices: [{ index: 0, delta, finish_reason }] })}\n\n`,
    );

  for (const block of content) if (block.type === "thinking") send({ reasoning: block.thinking });
  const text = content.flatMap((block) => (block.type === "text" ? block.text : [])).join("\n\n");
  for (const word of text.match(/\S+\s*/g) ?? []) {
    await holds.get(word.trim());
    send({ content: word });
  }
  const call = content.find((block) => block.type === "toolCall");
  if (call) {
    const invocation = { name: call.name, arguments: "" };
    send({ tool_calls: [{ index: 0, id: call.id, type: "function", function: invocation }] });
    for (const word of JSON.stringify(call.arguments).match(/\S+\s*/g) ?? []) {
      await holds.get(word.trim());
      send({ tool_calls: [{ index: 0, function: { arguments: word } }] });
    }
  }
  send({}, call ? "tool_calls" : "stop");
  response.end("data: [DONE]\n\n");
}
