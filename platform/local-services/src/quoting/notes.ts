import { requestOf } from "./turn.ts";

const CONVERSATION = /<conversation>\n([\s\S]*)\n<\/conversation>/;
const MOST_LINES = 100;

/**
 * The agent asks its model to sum up a conversation that has grown too long. What counts in one with
 * this model is what the person asked and which passages were quoted. Nothing for other messages.
 */
export function notesOn(message: string): string | undefined {
  const [, transcript] = CONVERSATION.exec(message) ?? [];
  if (transcript === undefined) return undefined;
  const notes = transcript.split(/\n\n(?=\[|“|- )|\n(?=- )/).flatMap((part) => {
    if (part.startsWith("- ")) return part;
    if (part.startsWith("[person] ")) {
      return `- The person asked: ${requestOf(part.slice("[person] ".length)).text}`;
    }
    return /^“.*” \[\d+\]\(/.test(part) ? `- Quoted: ${part.split("\n", 1)}` : [];
  });
  return notes.slice(-MOST_LINES).join("\n") || "- Nothing that matters later on was said.";
}
