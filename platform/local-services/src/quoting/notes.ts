import { requestOf } from "./turn.ts";

const MOST_LINES = 100;

/** Begins what the person said, what the assistant did, or what a tool gave. */
const SPEAKER = /^\[(person|assistant|calls|result)\b[^\]]*\] ?/;
/** Begins each line of the assistant's words. */
const SAID = "> ";
const QUOTE = /^“.*” \[\d+\]\(/;

/**
 * Answers the agent's request to summarize an overlong conversation, keeping the person's questions
 * and the quoted passages. Returns nothing for other messages.
 */
export function notesOn(message: string): string | undefined {
  const conversation = within("conversation", message);
  if (conversation === undefined) return undefined;
  const earlier = within("notes", message.slice(0, message.indexOf("<conversation>"))) ?? "";
  const notes = linesOf(earlier);
  const parts = conversation.split(/\n(?=\[(?:person|assistant|calls|result)\b)/);
  for (const part of parts) {
    const [mark = "", speaker] = SPEAKER.exec(part) ?? [];
    const text = part.slice(mark.length);
    if (speaker === "person") {
      notes.push(`- The person asked: ${requestOf(text).text.replace(/\s+/g, " ")}`);
    }
    if (speaker === "assistant") notes.push(...quotesIn(text));
    // Notes that have become too long come before the conversation.
    if (!speaker) notes.push(...linesOf(text), ...quotesIn(text));
  }
  return notes.slice(-MOST_LINES).join("\n") || "- Nothing that matters later on was said.";
}

function within(tag: string, message: string): string | undefined {
  const [opening, closing] = [`<${tag}>\n`, `\n</${tag}>`];
  const [start, end] = [message.indexOf(opening), message.lastIndexOf(closing)];
  return start < 0 || end < start ? undefined : message.slice(start + opening.length, end);
}

function linesOf(notes: string): string[] {
  return notes.split("\n").filter((line) => line.startsWith("- "));
}

function quotesIn(answer: string): string[] {
  return answer.split("\n").flatMap((line) => {
    const said = line.startsWith(SAID) ? line.slice(SAID.length) : "";
    return QUOTE.test(said) ? `- Quoted: ${said}` : [];
  });
}
