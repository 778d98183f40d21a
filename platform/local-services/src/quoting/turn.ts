import type { Conversation } from "../gateway/conversation.ts";

/** What a person wrote, without what the app put around it. */
export interface Request {
  text: string;
  /** The documents that the message is about: those selected for it, else the one on screen. */
  documents: string[];
}

export interface ToolUse {
  name: string;
  arguments: string;
  result: string;
}

/** A conversation as the quoting model sees it when it is asked for its next step. */
export interface Turn {
  request: Request;
  /** The person's earlier messages, the latest first. */
  earlier: Request[];
  /** What the model has done about the request so far. */
  uses: ToolUse[];
  /** The model's earlier answers, one after the other. */
  said: string;
  tools: readonly string[];
}

export function turnOf({ messages, tools }: Conversation): Turn {
  const last = messages.findLastIndex(({ kind }) => kind === "person");
  const before = messages.slice(0, Math.max(0, last));
  const uses = new Map<string, ToolUse>();
  for (const message of messages.slice(last + 1)) {
    if (message.kind === "call") uses.set(message.id, { ...message, result: "" });
    if (message.kind === "result") {
      const use = uses.get(message.callId);
      if (use) use.result = message.text;
    }
  }
  const asked = messages[last];
  return {
    request: requestOf(asked?.kind === "person" ? asked.text : ""),
    earlier: before
      .flatMap((message) => (message.kind === "person" ? requestOf(message.text) : []))
      .reverse(),
    uses: [...uses.values()],
    said: before.flatMap((message) => (message.kind === "model" ? message.text : [])).join("\n"),
    tools,
  };
}

const VIEWER_CONTEXT = /^\s*<viewer-context>\n([\s\S]*?)\n<\/viewer-context>\s*/;
const ON_SCREEN = / is open with "([^"]+)"/;
const SELECTED = /^\s*<selected-documents>\n([\s\S]*?)\n<\/selected-documents>\s*/;

function requestOf(message: string): Request {
  const [viewerBlock = "", viewer = ""] = VIEWER_CONTEXT.exec(message) ?? [];
  const rest = message.slice(viewerBlock.length);
  const [selectionBlock = "", selection = ""] = SELECTED.exec(rest) ?? [];
  const selected = selection.split("\n").flatMap((line) => /^- (.+)$/.exec(line)?.[1] ?? []);
  const onScreen = ON_SCREEN.exec(viewer)?.[1];
  return {
    text: rest.slice(selectionBlock.length).trim(),
    documents: selected.length > 0 ? selected : onScreen ? [onScreen] : [],
  };
}
