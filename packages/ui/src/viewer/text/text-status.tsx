import { type Ref, useCallback, useEffect, useImperativeHandle, useRef, useState } from "react";
import type { CursorPosition, SourceEditorHandle } from "./source-editor.ts";
import type { TextFileFacts } from "./text-session.ts";

/** From this length on, in UTF-16 code units, words are counted only when typing pauses. */
const LARGE_TEXT_LENGTH = 50_000;

const TYPING_PAUSE_MS = 300;

/** The number of runs of characters other than white space. */
function countWords(text: string): number {
  // Splitting would allocate millions of strings for a large file.
  const word = /\S+/g;
  let count = 0;
  while (word.test(text)) count++;
  return count;
}

/** Updates the status bar alone, so that a keystroke renders nothing else of the view. */
export interface StatusBarHandle {
  moveCursor(cursor: CursorPosition): void;
  textChanged(): void;
}

interface StatusBarProps {
  readonly ref: Ref<StatusBarHandle>;
  readonly editor: SourceEditorHandle;
  readonly facts: TextFileFacts;
  readonly hidden: boolean;
}

/** The cursor's place, the word count and the file's encoding, below the source. */
export function TextStatusBar({ ref, editor, facts, hidden }: StatusBarProps) {
  const [cursor, moveCursor] = useState(editor.cursor);
  const { words, textChanged } = useWordCount(editor.getText);
  useImperativeHandle(ref, () => ({ moveCursor, textChanged }), [textChanged]);

  return (
    <div
      hidden={hidden}
      data-testid="text-status"
      className="flex shrink-0 items-center gap-4 whitespace-nowrap border-t px-3 py-1 font-mono text-[11px] text-muted-foreground"
    >
      <span className="mr-auto">{`Ln ${cursor.line}, Col ${cursor.column}`}</span>
      <span>{`${words} words`}</span>
      <span>{facts.undecodable ? "binary" : "UTF-8"}</span>
      <span>{facts.newlineStyle}</span>
    </div>
  );
}

/**
 * Counts the words again after each change. It sets its state in the change's own event: from an
 * effect, fast typing would exceed React's limit of nested updates.
 */
function useWordCount(getText: () => string) {
  const [counted, setCounted] = useState(() => count(getText()));
  const isLarge = useRef(counted.isLarge);
  const pause = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(pause.current), []);

  const textChanged = useCallback(() => {
    const recount = () => {
      const next = count(getText());
      isLarge.current = next.isLarge;
      setCounted(next);
    };
    clearTimeout(pause.current);
    if (isLarge.current) pause.current = setTimeout(recount, TYPING_PAUSE_MS);
    else recount();
  }, [getText]);
  return { words: counted.words, textChanged };
}

function count(text: string) {
  return { words: countWords(text), isLarge: text.length >= LARGE_TEXT_LENGTH };
}
