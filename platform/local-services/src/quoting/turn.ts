import type { Conversation, Message } from "../gateway/conversation.ts";

/** What a person wrote, without what the app put around it. */
export interface Request {
  text: string;
  /** The documents that were selected for the message; a folder's path ends in a slash. */
  selected: string[];
  /** The document that was open beside the chat. */
  onScreen?: string;
}

export interface ToolUse {
  name: string;
  arguments: string;
  /** The latest result, when the same call was repeated. */
  result: string;
  count: number;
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
  const isRequest = (message: Message) => message.kind === "person" && !FRAMED.test(message.text);
  const last = messages.findLastIndex(isRequest);
  const before = messages.slice(0, Math.max(0, last));
  const uses = new Map<string, ToolUse>();
  const useByCall = new Map<string, ToolUse>();
  for (const message of messages.slice(last + 1)) {
    if (message.kind === "call") {
      const { id, name, arguments: args } = message;
      const key = `${name} ${args}`;
      const use = uses.get(key) ?? { name, arguments: args, result: "", count: 0 };
      use.count++;
      uses.set(key, use);
      useByCall.set(id, use);
    }
    if (message.kind === "result") {
      const use = useByCall.get(message.callId);
      if (use) use.result = message.text;
    }
  }
  return {
    request: requestOf(textOf(messages[last])),
    earlier: before.filter(isRequest).map(textOf).map(requestOf).reverse(),
    uses: [...uses.values()],
    said: before.flatMap((message) => (message.kind === "model" ? message.text : [])).join("\n"),
    tools,
  };
}

function textOf(message: Message | undefined): string {
  return message && "text" in message ? message.text : "";
}

/** A message that holds nothing but a notice of the app or the notes on an older conversation. */
const FRAMED = /^\s*<([a-z][\w-]*)>\n[\s\S]*\n<\/\1>\s*$/i;

const VIEWER_CONTEXT = /^\s*<viewer-context>\n([\s\S]*?)\n<\/viewer-context>\s*/;
const ON_SCREEN = / is open with "([^"]+)"/;
const SELECTED = /^\s*<selected-documents>\n([\s\S]*?)\n<\/selected-documents>\s*/;

/** Takes what the app put in front of the person's words off the message. */
export function requestOf(message: string): Request {
  const [viewerBlock = "", viewer = ""] = VIEWER_CONTEXT.exec(message) ?? [];
  const rest = message.slice(viewerBlock.length);
  const [selectionBlock = "", selection = ""] = SELECTED.exec(rest) ?? [];
  const onScreen = ON_SCREEN.exec(viewer)?.[1];
  return {
    text: rest.slice(selectionBlock.length).trim(),
    selected: selection.split("\n").flatMap((line) => /^- (.+)$/.exec(line)?.[1] ?? []),
    ...(onScreen && { onScreen }),
  };
}
