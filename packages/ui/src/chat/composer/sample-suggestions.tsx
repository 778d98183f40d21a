/*
 * Offers next steps under a sample conversation, and decides when its first question counts as
 * fully answered. The caller passes the result of such a check in as a flag, which shows the
 * prompt buttons; the file button depends only on its own callback.
 */
import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import type { ChatMessage } from "@kyr/desktop-protocol/records.ts";

const SUGGESTIONS = [
  {
    label: "List the key terms",
    prompt:
      "Summarize the key terms in a table, including parties, obligations and deadlines. Cite the agreement.",
  },
  {
    label: "Draft a tracked change",
    prompt: "Change the notice period in clause 5 to 60 days using tracked changes.",
  },
];

/** Whether the conversation is one question and its complete answer. */
export function endsWithFirstAnswer(messages: readonly ChatMessage[]): boolean {
  const last = messages.at(-1);
  if (last?.role !== "assistant") return false;
  // Blank text doesn't count as an answer, so -1 here means that nothing readable was said yet.
  const lastText = last.parts.findLastIndex(
    (part) => part.kind === "text" && part.text.trim() !== "",
  );
  // A tool call after the last text means the answer goes on: with text at 0 and a finished call
  // at 1, 1 > 0 keeps it unfinished, while a further text at 2 completes it.
  const isUnfinished = last.parts.some(
    (part, index) =>
      part.kind === "error" ||
      part.kind === "stopped" ||
      (part.kind === "text" && part.streaming) ||
      (part.kind === "tool-call" && (part.status === "running" || index > lastText)) ||
      (part.kind === "permission" && !part.resolved),
  );
  // A second user message ends the first-answer phase for good, however complete the later answer
  // is.
  const questions = messages.filter(({ role }) => role === "user");
  return lastText >= 0 && !isUnfinished && questions.length === 1;
}

interface SampleSuggestionsProps {
  readonly showsFirstAnswer: boolean;
  readonly onSuggest: (prompt: string) => void;
  readonly onOpenPersonalFile?: () => void;
}

/** What to try next in the sample job. */
export function SampleSuggestions({
  showsFirstAnswer,
  onSuggest,
  onOpenPersonalFile,
}: SampleSuggestionsProps) {
  // With neither kind of button to show, no empty row is left in the layout.
  if (!showsFirstAnswer && !onOpenPersonalFile) return null;
  return (
    // In a low window they stay in one row, so that the transcript keeps its room.
    <div className="motion-fade-enter flex flex-wrap items-center gap-2 low-window:-m-1 low-window:flex-nowrap low-window:overflow-x-auto low-window:p-1 low-window:*:shrink-0">
      {showsFirstAnswer &&
        SUGGESTIONS.map(({ label, prompt }) => (
          <ActionButton
            key={label}
            className="ui-compact"
            variant="secondary"
            label={label}
            onPress={() => onSuggest(prompt)}
          />
        ))}
      {onOpenPersonalFile && (
        <ActionButton
          className="ui-compact ui-ghost underline underline-offset-2"
          variant="ghost"
          label="Open your own file"
          onPress={() => onOpenPersonalFile()}
        />
      )}
    </div>
  );
}
