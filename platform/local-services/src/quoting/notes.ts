import { requestOf } from "./turn.ts";

const [OPENING, CLOSING] = ["<conversation>\n", "\n</conversation>"];
const MOST_LINES = 100;

/**
 * Answers the agent's request to summarize an overlong conversation, keeping the person's questions
 * and the quoted passages. Returns nothing for other messages.
 */
export function notesOn(message: string): string | undefined {
  const [start, end] = [message.indexOf(OPENING), message.lastIndexOf(CLOSING)];
  if (start < 0 || end < start) return undefined;
  const transcript = message.slice(start + OPENING.length, end);
  const notes = transcript.split(/\n\n(?=\[|“|- )|\n(?=- )/).flatMap((part) => {
    if (part.startsWith("- ")) return part;
    if (part.startsWith("[person] ")) {
      return `- The person asked: ${requestOf(part.slice("[person] ".length)).text}`;
    }
    return /^“.*” \[\d+\]\(/.test(part) ? `- Quoted: ${part.split("\n", 1)}` : [];
  });
  return notes.slice(-MOST_LINES).join("\n") || "- Nothing that matters later on was said.";
}
