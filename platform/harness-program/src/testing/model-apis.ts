/*
 * Checks requests to four model APIs, reads the conversation out of them and turns a reply into
 * wire text. The end of the request's path picks the API, and a check gives the first fault that
 * it finds. In the first two APIs both directions belong together: the stream marks thoughts with
 * the model's name, and the check looks for that mark when they come back. One id counter serves
 * all replies, so the ids depend on what was streamed before.
 */
import { type AssistantMessage, fauxText } from "@earendil-works/pi-ai";
import { pictureFault } from "./picture-rules.ts";
import { schemaFault } from "./schema-rules.ts";
import type { ScriptMessage } from "./scripted-model.ts";

/**
 * The APIs of the model providers, as strict as they are: written from their published rules and from
 * reports of refused requests, and not from what the app sends.
 */
export interface ModelApi {
  /** Why the provider refuses the request; undefined when it takes it. */
  faultOf(request: never): string | undefined;
  /** The conversation in the request. */
  messagesOf(request: never): ScriptMessage[];
  /** The reply as it is streamed: each piece with the word that it adds, if any. */
  piecesOf(reply: AssistantMessage, usage: Usage, model: string): Iterable<Piece>;
  /** What stands around an error's message. */
  errorBody(message: string): object;
}

export interface Usage {
  input: number;
  output: number;
}

/**
 * The data is complete wire text, line ends included. Pieces without a word, such as tool
 * arguments, are still sent.
 */
export interface Piece {
  word?: string;
  data: string;
}

type Json = Record<string, unknown>;

/**
 * The whitespace stays with its word, so the pieces joined give the text again: "a b" becomes "a "
 * and "b". Text of whitespace alone gives no pieces.
 */
const wordsOf = (text: string) => text.match(/\s*\S+\s*/g) ?? [];
/**
 * The event line is written only for data with a type, so the chunks of chat completions, which
 * have none, get just their data line.
 */
const event = (data: Json, word?: string): Piece => ({
  data: `${data.type ? `event: ${data.type}\n` : ""}data: ${JSON.stringify(data)}\n\n`,
  ...(word !== undefined && { word: word.trim() }),
});

/**
 * Shared by the whole module and never reset, since the checks refuse a conversation in which an
 * id of an earlier reply turns up again.
 */
let lastId = 0;
const nextId = () => String(++lastId);

/**
 * Goes strictly in order and stops at the first fault. chatFault relies on this, as its check of
 * one message changes what the next may be.
 */
function firstFault<Item>(items: readonly Item[], faultOf: (item: Item) => string | undefined) {
  for (const item of items) {
    const fault = faultOf(item);
    if (fault) return fault;
  }
  return undefined;
}

/**
 * Gives the first name that already stood earlier: "a", "b", "b", "a" gives "b".
 */
function duplicate(names: readonly string[]): string | undefined {
  return names.find((name, index) => names.indexOf(name) !== index);
}

// Anthropic

interface Block extends Json {
  type: string;
  text?: string;
  id?: string;
  tool_use_id?: string;
  content?: string | Block[];
  signature?: string;
  source?: { media_type: string; data: string };
}

interface MessagesRequest {
  model: string;
  max_tokens?: number;
  messages: { role: string; content: string | Block[] }[];
  system?: Block[];
  tools?: { name: string; input_schema: Json }[];
  thinking?: { type: string; budget_tokens?: number };
}

const blocksOf = (content: string | Block[]): Block[] =>
  typeof content === "string" ? [{ type: "text", text: content }] : content;

/** Neighbouring messages of one role count as one. Others than the two are settings for the replies. */
function turnsOf({ messages }: MessagesRequest) {
  const turns: { role: string; content: Block[] }[] = [];
  for (const { role, content } of messages) {
    // Skipped before the roles are compared, so a system message between two user messages does
    // not split their turn.
    if (role === "system") continue;
    // The turn's array is a copy made when the turn began. Pushing to the request's own array
    // would change the request while it is checked.
    if (turns.at(-1)?.role === role) turns.at(-1)!.content.push(...blocksOf(content));
    else turns.push({ role, content: [...blocksOf(content)] });
  }
  return turns;
}

/**
 * The order matters: the checks of single turns at the end rely on there being no empty messages
 * and on a user turn at both ends.
 */
function messagesFault(request: MessagesRequest): string | undefined {
  const { max_tokens: limit, thinking, tools = [], messages } = request;
  if (!limit) return "max_tokens: Field required";
  const budget = thinking?.budget_tokens;
  // With max_tokens 2000, a budget of 1999 passes and 2000 does not.
  if (budget !== undefined && (budget < 1024 || budget >= limit)) return "thinking.budget_tokens";
  if (JSON.stringify(request).length > 32e6) return "request_too_large: maximum size exceeded";
  // Splitting gives one piece more than there are marks. Quotes inside strings are escaped in
  // JSON, so a text that merely mentions the key is not counted.
  const marks = JSON.stringify(request).split('"cache_control":').length - 1;
  if (marks > 4) return `A maximum of 4 blocks with cache_control may be provided. Found ${marks}.`;
  const toolFault = firstFault(tools, ({ name, input_schema: schema }) => {
    if (!/^[a-zA-Z0-9_-]{1,128}$/.test(name)) return `tools: bad name ${name}`;
    const fault = schema && schemaFault(schema, { names: /^[a-zA-Z0-9_.-]{1,64}$/ });
    return fault && `tools.${name}.input_schema: ${fault}`;
  });
  if (toolFault) return toolFault;
  if (duplicate(tools.map(({ name }) => name))) return "tools: Tool names must be unique.";

  // An empty string and an empty list both count. replyFault reads the last block of a turn
  // without asking whether there is one, so this has to come before it.
  const empty = messages.find(({ role, content }) => role !== "system" && content.length === 0);
  if (empty) return "messages: all messages must have non-empty content";
  const turns = turnsOf(request);
  if (turns[0]?.role !== "user") return 'messages: first message must use the "user" role';
  if (turns.at(-1)?.role !== "user")
    return "messages: the conversation must end with a user message";
  // Collected over the whole conversation, so an id may not return even in a much later turn.
  const ids = turns.flatMap(({ content }) =>
    content.flatMap((block) => (block.type === "tool_use" ? String(block.id) : [])),
  );
  if (duplicate(ids)) return `messages: \`tool_use\` ids must be unique: ${duplicate(ids)}`;
  const badId = ids.find((id) => !/^[a-zA-Z0-9_-]+$/.test(id));
  if (badId !== undefined) return `tool_use.id: String should match pattern: ${badId}`;
  // Tool results hold blocks of their own. They are added here, so the checks of texts and
  // pictures reach into the results as well.
  const blocks = turns.flatMap(({ content }) =>
    content.flatMap((block) => [block, ...(Array.isArray(block.content) ? block.content : [])]),
  );
  if (blocks.some(({ type, text }) => type === "text" && !text?.trim())) {
    return "messages: text content blocks must contain non-whitespace text";
  }
  const pictureProblem = pictureFault(
    blocks.flatMap(({ source }) =>
      source ? [{ type: source.media_type, data: source.data }] : [],
    ),
    { most: 100, formats: ["png", "jpeg", "webp", "gif"] },
  );
  return (
    pictureProblem ??
    firstFault([...turns.entries()], ([index, { role, content }]) => {
      // The last turn is known to be the user's, so the last reply is the one before it: in user,
      // assistant, user that is index 1 of 3.
      if (role === "assistant") return replyFault(content, request, index === turns.length - 2);
      // A result may only answer calls of the turn directly before. The first turn has none before
      // it, so any result there is foreign.
      const before = turns[index - 1]?.content ?? [];
      const calls = before.flatMap(({ type, id }) => (type === "tool_use" ? id! : []));
      const results = content.filter(({ type }) => type === "tool_result");
      const given = results.map(({ tool_use_id: id }) => id!);
      const foreign = given.find((id) => !calls.includes(id));
      if (foreign) return `unexpected \`tool_use_id\` found in \`tool_result\` blocks: ${foreign}`;
      // The reverse of the check above: each call needs its result in the very next user turn, not
      // somewhere later.
      const open = calls.find((id) => !given.includes(id));
      if (open) return `\`tool_use\` ids were found without \`tool_result\` blocks after: ${open}`;
      if (duplicate(given)) return "each tool_use must have a single result";
      // With two results, the first two blocks must be those results. Result, text, result is
      // refused, while result, result, text passes.
      if (content.slice(0, given.length).some(({ type }) => type !== "tool_result")) {
        return "tool_result blocks must come first";
      }
      // Missing content, an empty string and an empty list are all silent.
      const isSilent = results.some(({ is_error, content: parts }) => is_error && !parts?.length);
      if (isSilent) return "tool_result: content cannot be empty if `is_error` is true";
      const picture = results.find(
        ({ is_error, content: parts }) =>
          is_error && Array.isArray(parts) && parts.some(({ type }) => type !== "text"),
      );
      return picture && "all content must be type `text` if `is_error` is true";
    })
  );
}

function replyFault(content: readonly Block[], { model }: MessagesRequest, isLast: boolean) {
  const isThought = ({ type }: Block) => type === "thinking" || type === "redacted_thinking";
  if (isLast && isThought(content.at(-1)!)) return "final block cannot be `thinking`";
  // A signature must begin with the name of the model now asked, as piecesOf writes it. Thoughts
  // of another model are refused this way, and so are thoughts with no signature.
  const foreign = content.find(
    (block) => block.type === "thinking" && !String(block.signature).startsWith(`${model}:`),
  );
  if (foreign) return "Invalid `signature` in `thinking` block";
  const call = content.find(({ type, input }) => type === "tool_use" && !isObject(input));
  return call && "tool_use.input: Input should be a valid dictionary";
}

/**
 * Arrays and null have to be excluded by hand, because typeof calls them objects too.
 */
function isObject(value: unknown): boolean {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

const ANTHROPIC: ModelApi = {
  faultOf: messagesFault,
  errorBody: (message) => ({
    type: "error",
    error: { type: "invalid_request_error", message },
    request_id: "req_1",
  }),
  // A user turn comes apart again: each result and each text becomes its own message, results
  // first. One with two results and a text gives three. An assistant turn stays one message of its
  // joined texts, without its calls and thoughts.
  messagesOf: (request: MessagesRequest) =>
    turnsOf(request).flatMap(({ role, content }): ScriptMessage[] => {
      const text = content.flatMap(({ type, text = "" }) => (type === "text" ? text : []));
      if (role === "assistant")
        return [{ role: "assistant", content: [fauxText(text.join("\n"))] }];
      const results = content.filter(({ type }) => type === "tool_result");
      return [
        ...results.map((result) => ({
          role: "toolResult" as const,
          content: blocksOf(result.content ?? "").map(({ text = "" }) => fauxText(text)),
        })),
        ...text.map((content) => ({ role: "user" as const, content })),
      ];
    }),
  // Each block is opened, filled by deltas and closed before the next begins, under the index that
  // it has in the reply. The output count starts at 0, and the real one comes with the stop reason
  // near the end.
  *piecesOf({ content, stopReason }, { input, output }, model) {
    const usage = { input_tokens: input, output_tokens: 0 };
    yield event({ type: "message_start", message: { id: `msg_${nextId()}`, usage } });
    yield event({ type: "ping" });
    for (const [index, block] of content.entries()) {
      const delta = (delta: object, word?: string) =>
        event({ type: "content_block_delta", index, delta }, word);
      const start = (content_block: object) =>
        event({ type: "content_block_start", index, content_block });
      if (block.type === "thinking") {
        yield start({ type: "thinking", thinking: "", signature: "" });
        for (const word of wordsOf(block.thinking)) {
          yield delta({ type: "thinking_delta", thinking: word }, word);
        }
        // The model's name in front is what replyFault looks for when the thought is sent back.
        yield delta({ type: "signature_delta", signature: `${model}:${nextId()}` });
      } else if (block.type === "text") {
        yield start({ type: "text", text: "" });
        for (const word of wordsOf(block.text))
          yield delta({ type: "text_delta", text: word }, word);
      } else {
        const { name, arguments: args } = block;
        yield start({ type: "tool_use", id: `toolu_${nextId()}`, name, input: {} });
        // Without arguments, there are no pieces of them.
        const json = Object.keys(args).length > 0 ? JSON.stringify(args) : "";
        // Pieces of seven characters cut the JSON anywhere, so a reader must join them before
        // parsing: {"a":10} arrives as {"a":10 and }. The s flag keeps line separators such as
        // U+2028, which JSON leaves unescaped and a plain dot would drop.
        for (const part of json.match(/.{1,7}/gs) ?? []) {
          yield delta({ type: "input_json_delta", partial_json: part });
        }
      }
      yield event({ type: "content_block_stop", index });
      yield event({ type: "ping" });
    }
    // Stop reasons that are not listed here become "end_turn".
    const reasons: Record<string, string> = { toolUse: "tool_use", length: "max_tokens" };
    yield event({
      type: "message_delta",
      delta: { stop_reason: reasons[stopReason] ?? "end_turn" },
      usage: { output_tokens: output },
    });
    yield event({ type: "message_stop" });
  },
};

// OpenAI: responses

interface Item extends Json {
  type?: string;
  role?: string;
  id?: string;
  call_id?: string;
  name?: string;
  arguments?: string;
  encrypted_content?: string;
  content?: string | Part[];
  output?: string | Part[];
  /** The newest models take their tools as an item of the conversation. */
  tools?: FunctionTool[];
}

interface FunctionTool {
  name: string;
  parameters: Json;
}

interface Part {
  text?: string;
  /**
   * Both forms occur, and picturesIn reads either.
   */
  image_url?: string | { url: string };
}

interface ResponsesRequest {
  model: string;
  input: Item[];
  tools?: FunctionTool[];
}

/**
 * Parts are joined with nothing between them, and a part without text, such as a picture, adds
 * nothing.
 */
const textIn = (content: string | null | undefined | Part[]) =>
  Array.isArray(content) ? content.map(({ text = "" }) => text).join("") : (content ?? "");

/**
 * A data URL is taken apart: "data:image/png;base64,AAAA" gives the type "image/png" and the data
 * "AAAA". Any other URL still gives an entry, with both empty, so that pictureFault gets to see
 * it.
 */
const picturesIn = (contents: readonly (string | null | undefined | Part[])[]) =>
  contents.flatMap((content) =>
    (Array.isArray(content) ? content : []).flatMap(({ image_url: image }) => {
      const url = typeof image === "string" ? image : image?.url;
      const [, type = "", data = ""] = /^data:(.*?);base64,(.*)$/s.exec(url ?? "") ?? [];
      return url ? [{ type, data }] : [];
    }),
  );

/**
 * Used for both responses and chat completions. Tool names end at 64 characters here, where
 * messagesFault allows 128.
 */
function functionsFault(tools: readonly FunctionTool[]): string | undefined {
  if (tools.length > 128) return `Invalid 'tools': array too long (${tools.length}).`;
  if (duplicate(tools.map(({ name }) => name))) return "Invalid 'tools': names must be unique.";
  return firstFault(tools, ({ name, parameters }) => {
    if (!/^[a-zA-Z0-9_-]{1,64}$/.test(name)) return `Invalid 'tools[].name': ${name}`;
    const fault = schemaFault(parameters, { needsParts: true });
    return fault && `Invalid schema for function '${name}': ${fault}.`;
  });
}

function responsesFault({ model, input, tools = [] }: ResponsesRequest): string | undefined {
  const calls = input.filter(({ type }) => type === "function_call");
  const outputs = input.filter(({ type }) => type === "function_call_output");
  const callIds = calls.map(({ call_id: id }) => id!);
  const itemIds = input.flatMap(({ id }) => id ?? []);
  // Item ids and call ids are searched separately, so one value may stand once in each.
  const twice = duplicate(itemIds) ?? duplicate(callIds);
  if (twice) return `Duplicate item found with id ${twice}.`;
  // An id of 64 characters passes and one of 65 does not. The empty id is also found, which is why
  // the result is compared with undefined.
  const long = [...itemIds, ...callIds].find((id) => id.length > 64 || id === "");
  if (long !== undefined) return `Invalid 'input[].id': '${long}'.`;
  // An output anywhere in the input satisfies this. That it comes after its call is checked below,
  // item by item.
  const open = callIds.find((id) => !outputs.some(({ call_id }) => call_id === id));
  if (open) return `No tool output found for function call ${open}.`;
  return (
    functionsFault([...tools, ...input.flatMap((item) => item.tools ?? [])]) ??
    pictureFault(picturesIn(input.flatMap(({ content, output }) => [content, output])), {
      most: 500,
      formats: ["png", "jpeg", "webp", "gif"],
    }) ??
    firstFault([...input.entries()], ([index, item]) => {
      const { type, id } = item;
      if (type === "function_call_output") {
        // Only the items before this one are searched, so an output that precedes its call is
        // refused.
        const isKnown = input
          .slice(0, index)
          .some((other) => other.type === "function_call" && other.call_id === item.call_id);
        if (!isKnown) return `No tool call found for function call output ${item.call_id}.`;
      }
      if (type === "function_call") {
        // The arguments come as JSON text and must hold an object: "[]" parses, but is refused.
        if (!isObject(JSON.parse(item.arguments ?? ""))) return "arguments must be a JSON object";
        if (!/^[a-zA-Z0-9_-]{1,64}$/.test(item.name ?? "")) return `bad name '${item.name}'`;
      }
      // The server knows by the ids which thoughts led to which item.
      const thoughts = /^(?:fc|msg)_(rs_\d+)$/.exec(id ?? "")?.[1];
      // An item "fc_rs_7" or "msg_rs_7" must directly follow the item "rs_7". An id such as "fc_7"
      // names no thoughts and can stand alone.
      if (thoughts && input[index - 1]?.id !== thoughts) {
        return `Item '${id}' was provided without its required 'reasoning' item: '${thoughts}'.`;
      }
      if (type !== "reasoning") return undefined;
      if (!item.encrypted_content?.startsWith(`${model}:`)) {
        return "The encrypted content could not be verified.";
      }
      // The other half of the pair: thoughts at the end of the input, or before an item without
      // such an id, are refused.
      const isFollowed = /^(?:fc|msg)_/.test(input[index + 1]?.id ?? "");
      return isFollowed
        ? undefined
        : `Item '${id}' of type 'reasoning' was provided without its required following item.`;
    })
  );
}

const RESPONSES: ModelApi = {
  faultOf: responsesFault,
  errorBody: (message) => ({ error: { message, type: "invalid_request_error", code: null } }),
  messagesOf: ({ input }: ResponsesRequest) =>
    input.flatMap((item): ScriptMessage[] => {
      if (item.type === "function_call_output") {
        return [{ role: "toolResult", content: [fauxText(textIn(item.output))] }];
      }
      // A call keeps its place as an assistant message without content.
      if (item.type === "function_call") return [{ role: "assistant", content: [] }];
      if (item.role === "user") return [{ role: "user", content: textIn(item.content) }];
      return item.role === "assistant"
        ? [{ role: "assistant", content: [fauxText(textIn(item.content))] }]
        : [];
    }),
  *piecesOf({ content, stopReason }, { input, output }, model) {
    yield event({ type: "response.created", response: { id: `resp_${nextId()}` } });
    // The id of the thoughts just streamed, handed on to the next block only.
    let thoughts: string | undefined;
    for (const [output_index, block] of content.entries()) {
      const added = (item: object) =>
        event({ type: "response.output_item.added", output_index, item });
      const done = (item: object) =>
        event({ type: "response.output_item.done", output_index, item });
      // Starting from a fresh counter, thinking, text, text after "resp_1" get "rs_3", "msg_rs_3"
      // and "msg_4". The 2 is drawn for the thinking block and not used.
      const suffix = thoughts ?? nextId();
      thoughts = undefined;
      if (block.type === "thinking") {
        thoughts = `rs_${nextId()}`;
        const item = { type: "reasoning", id: thoughts, summary: [] };
        yield added(item);
        // The text of the thoughts is never streamed. What the client gets to send back is this
        // content, which responsesFault checks for the model's name.
        yield done({ ...item, encrypted_content: `${model}:${thoughts}` });
      } else if (block.type === "text") {
        const item = { type: "message", id: `msg_${suffix}`, role: "assistant", content: [] };
        yield added(item);
        const place = { output_index, content_index: 0, item_id: item.id };
        const part = { type: "output_text", text: "", annotations: [] };
        yield event({ type: "response.content_part.added", ...place, part });
        for (const delta of wordsOf(block.text)) {
          yield event({ type: "response.output_text.delta", ...place, delta }, delta);
        }
        yield done({ ...item, status: "completed", content: [{ ...part, text: block.text }] });
      } else {
        const { name, arguments: args } = block;
        // The first id names the item, and the second is the one that a tool's output must refer
        // to.
        const ids = { id: `fc_${suffix}`, call_id: `call_${nextId()}` };
        const item = { type: "function_call", ...ids, name, arguments: "" };
        yield added(item);
        const json = JSON.stringify(args);
        for (const delta of json.match(/.{1,7}/gs) ?? []) {
          const place = { output_index, item_id: ids.id };
          yield event({ type: "response.function_call_arguments.delta", ...place, delta });
        }
        yield done({ ...item, arguments: json, status: "completed" });
      }
    }
    // Only a reply cut off by its length is incomplete. One that ends in tool calls counts as
    // completed.
    const isCut = stopReason === "length";
    const usage = { input_tokens: input, output_tokens: output, total_tokens: input + output };
    yield event({
      type: isCut ? "response.incomplete" : "response.completed",
      response: {
        status: isCut ? "incomplete" : "completed",
        ...(isCut && { incomplete_details: { reason: "max_output_tokens" } }),
        usage,
      },
    });
  },
};

// Chat completions

/** Where a reply has only one text, its parts are paragraphs of it. */
function withTextsJoined(content: AssistantMessage["content"]): AssistantMessage["content"] {
  // A text directly before another gets a blank line at its end: "A" and "B" are streamed as
  // "A\n\n" and "B". A text before a tool call stays as it is.
  return content.map((block, index) =>
    block.type === "text" && content[index + 1]?.type === "text"
      ? fauxText(`${block.text}\n\n`)
      : block,
  );
}

/**
 * Also the base of Ollama's messages, where the arguments of a call must be an object and not
 * text.
 */
interface ChatMessage {
  role: string;
  content?: string | Part[] | null;
  tool_calls?: { id: string; function: { name: string; arguments: string } }[];
  tool_call_id?: string;
}

interface ChatRequest {
  messages: ChatMessage[];
  tools?: { function: FunctionTool }[];
}

function chatFault({ messages, tools = [] }: ChatRequest): string | undefined {
  // The calls still waiting for their result, carried from message to message. The last step below
  // reads what is left after all of them.
  let open: string[] = [];
  return (
    functionsFault(tools.map((tool) => tool.function)) ??
    pictureFault(picturesIn(messages.map(({ content }) => content)), {
      most: 500,
      formats: ["png", "jpeg", "webp", "gif"],
    }) ??
    firstFault([...messages.entries()], ([index, message]) => {
      const { role, content, tool_calls: calls = [], tool_call_id: id } = message;
      if (role === "tool") {
        if (!open.includes(id!)) return "messages with role 'tool' must follow their 'tool_calls'";
        // An answered call is taken out, so a second result for it is refused like one for an
        // unknown call.
        open = open.filter((other) => other !== id);
        return undefined;
      }
      // Until all calls are answered, only tool messages may follow.
      if (open.length > 0) return `tool_call_ids without response messages: ${open.join()}`;
      if (role !== "assistant") return undefined;
      if (calls.length > 128) return `Invalid 'messages[${index}].tool_calls': array too long.`;
      // A reply without calls needs text; one with calls may have null as its content.
      if (calls.length === 0 && !textIn(content)) return "expected a string, got null";
      open = calls.map((call) => call.id);
      if (duplicate(open)) return `duplicate tool call id ${duplicate(open)}`;
      const bad = calls.find((call) => call.id.length > 40 || !call.id);
      return bad && `Invalid 'tool_calls[].id': '${bad.id}': maximum length 40.`;
    }) ??
    (open.length > 0 ? `tool_call_ids without response messages: ${open.join()}` : undefined)
  );
}

/**
 * Roles not listed here, such as "system", are left out of the conversation.
 */
const ROLES: Record<string, ScriptMessage["role"] | undefined> = {
  user: "user",
  assistant: "assistant",
  tool: "toolResult",
};

function chatMessagesOf({ messages }: { messages: ChatMessage[] }): ScriptMessage[] {
  return messages.flatMap(({ role: given, content }) => {
    const role = ROLES[given];
    return role ? [{ role, content: textIn(content) }] : [];
  });
}

const COMPLETIONS: ModelApi = {
  faultOf: chatFault,
  errorBody: RESPONSES.errorBody,
  messagesOf: chatMessagesOf,
  *piecesOf({ content, stopReason }, { input, output }) {
    // All chunks of one reply carry the same id.
    const id = `chatcmpl-${nextId()}`;
    const chunk = (delta: object, finish_reason: string | null = null, word?: string) =>
      event({ id, choices: [{ index: 0, delta, finish_reason }] }, word);
    // Counts tool calls and not blocks, so after a text the first call still has index 0.
    let calls = 0;
    for (const block of withTextsJoined(content)) {
      if (block.type === "thinking") yield chunk({ reasoning: block.thinking });
      else if (block.type === "text") {
        for (const word of wordsOf(block.text)) yield chunk({ content: word }, null, word);
      } else {
        const index = calls++;
        const start = { name: block.name, arguments: "" };
        const call = { index, id: `call_${nextId()}`, type: "function", function: start };
        yield chunk({ tool_calls: [call] });
        // Empty arguments are streamed as "{}" here, while the Anthropic stream sends no piece for
        // them.
        for (const part of JSON.stringify(block.arguments).match(/.{1,7}/gs) ?? []) {
          yield chunk({ tool_calls: [{ index, function: { arguments: part } }] });
        }
      }
    }
    const reasons: Record<string, string> = { toolUse: "tool_calls", length: "length" };
    yield chunk({}, reasons[stopReason] ?? "stop");
    const usage = { prompt_tokens: input, completion_tokens: output, total_tokens: input + output };
    // The usage follows the finish reason in a chunk of its own, whose list of choices is empty,
    // so a reader cannot count on a first choice.
    yield event({ id, choices: [], usage });
    yield { data: "data: [DONE]\n\n" };
  },
};

// Ollama

interface OllamaRequest {
  messages: (ChatMessage & { images?: string[] })[];
  options?: { num_ctx?: number };
}

const OLLAMA: ModelApi = {
  faultOf({ messages, options }: OllamaRequest) {
    // It would cut off the beginning, and say nothing.
    if (!options?.num_ctx) return "the beginning would be cut off without num_ctx";
    const calls = messages.flatMap(({ tool_calls = [] }) => tool_calls);
    const call = calls.find(({ function: { arguments: args } }) => !isObject(args));
    if (call) return "json: cannot unmarshal string into Go struct field .arguments";
    // The pictures are bare data without a media type, so pictureFault is given an empty one.
    const images = messages.flatMap(({ images = [] }) => images);
    return pictureFault(
      images.map((data) => ({ type: "", data })),
      { most: 1000, formats: ["png", "jpeg", "webp"] },
    );
  },
  errorBody: (message) => ({
    error: message.startsWith("prompt is too long")
      ? "the input length exceeds the context length"
      : message,
  }),
  messagesOf: chatMessagesOf,
  *piecesOf({ content, stopReason }, { input, output }) {
    // One JSON object to a line, without the framing of events. The piece is spread last, so that
    // the final line can turn done to true.
    const line = (piece: object, word?: string) => ({
      data: `${JSON.stringify({ model: "m", done: false, ...piece })}\n`,
      ...(word !== undefined && { word: word.trim() }),
    });
    for (const block of withTextsJoined(content)) {
      if (block.type === "thinking") {
        yield line({ message: { role: "assistant", content: "", thinking: block.thinking } });
      } else if (block.type === "text") {
        for (const word of wordsOf(block.text)) {
          yield line({ message: { role: "assistant", content: word } }, word);
        }
      } else {
        // Without ids, and all with the same index.
        const call = { index: 0, name: block.name, arguments: block.arguments };
        yield line({
          message: { role: "assistant", content: "", tool_calls: [{ function: call }] },
        });
      }
    }
    // Tool calls have no reason of their own here: such a reply ends with "stop", like a plain
    // text.
    yield line({
      message: { role: "assistant", content: "" },
      done: true,
      done_reason: stopReason === "length" ? "length" : "stop",
      prompt_eval_count: input,
      eval_count: output,
    });
  },
};

/** The APIs by the ends of their paths. */
const APIS: readonly (readonly [path: string, api: ModelApi])[] = [
  ["/v1/messages", ANTHROPIC],
  ["/responses", RESPONSES],
  ["/chat/completions", COMPLETIONS],
  ["/api/chat", OLLAMA],
];

export function modelApiAt(url = ""): ModelApi | undefined {
  // The query is cut off first, or "/v1/messages?beta=true" would not match. Any prefix may
  // precede the listed end, but "/v1/messages/batches" finds nothing.
  const [path = ""] = url.split("?");
  return APIS.find(([end]) => path.endsWith(end))?.[1];
}
