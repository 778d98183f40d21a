/** One-line texts for the agent's tool calls and thinking. */

const TOOL_VERBS = new Map([
  ["read", "Read"],
  ["write", "Write"],
  ["edit", "Edit"],
  ["ls", "List"],
  ["find", "Find"],
  ["grep", "Search"],
  ["bash", "Run"],
  ["search_documents", "Search"],
]);

/** The arguments that say most about a call, best first. */
const SALIENT_KEYS =
  "command question query prompt pattern path file_path filePath file name title url id".split(" ");

const MAX_DETAIL_LENGTH = 96;

/** A tool call as a verb and what it acts on; the detail may be empty. */
export function summarizeToolCall(
  toolName: string,
  args: unknown,
): { verb: string; detail: string } {
  const value = salientValue(args);
  const script = toolName === "bash" ? scriptName(value) : undefined;
  return { verb: toolVerb(toolName), detail: oneLine(script ?? value) };
}

/** A text can be a whole document, so no more of it is read than fits into the line. */
const OPENING = new RegExp(String.raw`^\s*(?:\S\s*){0,${MAX_DETAIL_LENGTH + 1}}`);

function oneLine(text: string): string {
  const [opening] = OPENING.exec(text)!;
  const line = opening.replace(/\s+/g, " ").trim();
  return line.length > MAX_DETAIL_LENGTH ? `${line.slice(0, MAX_DETAIL_LENGTH - 1)}…` : line;
}

function toolVerb(toolName: string): string {
  return TOOL_VERBS.get(toolName) ?? humanizeToolName(toolName);
}

function humanizeToolName(toolName: string): string {
  const phrase = toolName
    .replace(/^mcp__.*?__/s, "")
    .replace(/([a-z0-9])([A-Z])/g, "$1 $2")
    .replace(/[-_.\s]+/g, " ")
    .trim();
  return capitalized(phrase.toLowerCase()) || "Tool";
}

function capitalized(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1);
}

function salientValue(args: unknown): string {
  if (typeof args === "string") return args;
  if (typeof args !== "object" || args === null || Array.isArray(args)) return "";
  for (const key of SALIENT_KEYS) {
    const value: unknown = Reflect.get(args, key);
    if (typeof value === "string" && value.trim() !== "") return value;
  }
  const [only, ...others] = Object.values(args);
  const isText = typeof only === "string" || typeof only === "number";
  return isText && others.length === 0 ? String(only) : "";
}

/** The file name of the script, for a command that runs one script and does nothing else. */
function scriptName(command: string): string | undefined {
  const plain = command
    .trim()
    .replace(/(?<!\\)\\\n/g, " ")
    .replace(/\d?>(?:&\d+|\s*\/dev\/null)(?=\s|$)/g, "");
  if (/[|&;<>`\n]|\$\(|(?:^|\s)#/.test(plain)) return undefined;
  const match = /^\s*node\s+(?:"([^"]*)"|'([^']*)'|(\S+))/.exec(plain);
  const path = match?.[1] ?? match?.[2] ?? match?.[3] ?? "";
  return /\.[cm]?js$/.test(path) ? path.split("/").at(-1) : undefined;
}

const BOLD_LINE = /^\*\*.+\*\*[ \t]*$/gm;
const LINE_WITH_WORDS = /^.*?[\p{L}\p{N}].*/mu;

/**
 * The headline of a thinking text: its last line in bold, else its first line; "" without words. It is
 * asked for anew with every word of a text that may never end.
 */
export function summaryLine(thinking: string): string {
  const header = thinking.match(BOLD_LINE)?.findLast((line) => LINE_WITH_WORDS.test(line));
  const line = header ?? LINE_WITH_WORDS.exec(thinking)?.[0] ?? "";
  return oneLine(line.replaceAll("*", "").replace(/^\s*(?:#+|>+|[-+])\s+/, ""));
}

/** What to say for one call and for several; "#" stands for their number. */
type Phrases = readonly [once: string, several: string];

const TALLY_SEARCHED: Phrases = ["searched once", "searched # times"];
const TALLY_OTHER: Phrases = ["used 1 tool", "used # tools"];
const TALLY_PHRASES = new Map<string, Phrases>([
  ["read", ["read 1 file", "read # files"]],
  ["write", ["wrote 1 file", "wrote # files"]],
  ["edit", ["made 1 edit", "made # edits"]],
  ["ls", ["listed 1 folder", "listed # folders"]],
  ["find", TALLY_SEARCHED],
  ["grep", TALLY_SEARCHED],
  ["search_documents", TALLY_SEARCHED],
  ["bash", ["ran 1 command", "ran # commands"]],
]);

/** Counts tool calls in one sentence, such as "Read 2 files, made 1 edit". */
export function tallyToolCalls(toolNames: readonly string[]): string {
  const groups = Map.groupBy(toolNames, (name) => TALLY_PHRASES.get(name) ?? TALLY_OTHER);
  const phrases = [...groups].map(([[once, several], { length }]) =>
    length === 1 ? once : several.replace("#", String(length)),
  );
  return capitalized(phrases.join(", "));
}
