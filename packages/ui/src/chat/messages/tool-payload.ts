/** A terminal control sequence of the CSI form, such as a change of colour. */
const ANSI_ESCAPE_PATTERN = /\x1b\[[0-?]*[ -/]*[@-~]/g;

interface TextContentBlock {
  readonly type: "text";
  readonly text: string;
}

/** The arguments or the result of a tool call as readable text, whatever their shape. */
export function formatToolPayload(value: unknown): string {
  if (typeof value === "string") return stripAnsi(value);
  if (isTextContent(value)) return formatTextContentBlocks(value);
  if (typeof value !== "object" || value === null || Array.isArray(value)) return json(value);
  return Object.entries(value).map(formatField).join("\n\n");
}

function formatField([key, value]: [string, unknown]): string {
  if (typeof value === "string")
    return `${key}:${value.includes("\n") ? "\n" : " "}${stripAnsi(value)}`;
  if (isTextContent(value)) return `${key}:\n${formatTextContentBlocks(value)}`;
  return `${key}: ${json(value)}`;
}

function json(value: unknown): string {
  return JSON.stringify(value, null, 2) ?? "";
}

function stripAnsi(text: string): string {
  return text.replace(ANSI_ESCAPE_PATTERN, "");
}

function isTextContent(value: unknown): value is TextContentBlock[] {
  return Array.isArray(value) && value.length > 0 && value.every(isTextContentBlock);
}

function isTextContentBlock(value: Partial<TextContentBlock> | null | undefined): boolean {
  return value?.type === "text" && typeof value.text === "string";
}

function formatTextContentBlocks(blocks: readonly TextContentBlock[]): string {
  return blocks.map(({ text }) => stripAnsi(text)).join("\n");
}
