import { type AssistantMessage, contentText } from "@earendil-works/pi-ai";
import {
  stripViewerContext,
  unframeDeskSelection,
  unframeNotice,
} from "@kyr/agent-protocol/notice-frame.ts";
import { answerAsProvider, type ModelRequest } from "@kyr/harness-program/testing/model-server.ts";
import { followScript } from "@kyr/harness-program/testing/scripted-model.ts";
import { type LocalServer, startLocalServer } from "@kyr/test-kit/local-server.ts";

/** The name under which the server lists its one model. */
export const SCRIPTED_MODEL = "scripted";

/**
 * A model server of this machine, whose model does what the prompt says, as `scriptedModels` does. It
 * refuses what the real one can't take.
 */
export interface ScriptedModelServer extends LocalServer {
  /** Answers this prompt by the given script, in place of reading the prompt as one. */
  answer(prompt: string, ...script: string[]): void;
  /** Makes a reply pause just before this word. Returns the function that lets it go on. */
  holdBefore(word: string): () => void;
  /** Resolves when the model is next asked, with the request as JSON. */
  nextRequest(): Promise<string>;
}

/** Starts the server, which the app connects to as it does to Ollama. Whoever starts it closes it. */
export async function startScriptedModelServer(): Promise<ScriptedModelServer> {
  const holds = new Map<string, Promise<void>>();
  const scripts = new Map<string, string>();
  let asked = Promise.withResolvers<string>();
  const catalogue: Record<string, object> = {
    "/api/tags": { models: [{ name: SCRIPTED_MODEL }] },
    "/api/show": { capabilities: ["tools"] },
  };
  const answers = {
    beforeWord: (word: string) => holds.get(word),
    replyTo(request: ModelRequest) {
      asked.resolve(request.body);
      asked = Promise.withResolvers();
      return replyTo(request, scripts);
    },
  };
  const server = await startLocalServer(async (request, response) => {
    if (await answerAsProvider(request, response, answers)) return;
    response.end(JSON.stringify(catalogue[request.url ?? ""]));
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

function replyTo(
  { messages }: ModelRequest,
  scripts: ReadonlyMap<string, string>,
): AssistantMessage {
  const script = messages.flatMap(({ role, content: given }) => {
    const content = typeof given === "string" ? given : contentText(given, "");
    const words =
      role === "user" ? unframeDeskSelection(stripViewerContext(content)).text : content;
    return unframeNotice(words) ? [] : { role, content: scripts.get(words) ?? words };
  });
  return followScript({ messages: script });
}
