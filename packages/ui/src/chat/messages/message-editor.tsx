/*
 * Shows a text field in place of a sent message and turns its keys and buttons into calls to its
 * owner. The field keeps no text of its own: each change goes out through onChange, and the text
 * on show comes back through the subscription to the draft. While the draft is empty and nothing
 * has been typed, the sent text is shown instead.
 */
import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import { type KeyboardEvent, useEffect, useRef, useState, useSyncExternalStore } from "react";
import type { Draft } from "../../lib/draft.ts";
import { focusAtEnd } from "../../lib/text-area.ts";

interface MessageEditorProps {
  readonly sentText: string;
  /** The new words; empty until the person has typed some. */
  readonly draft: Draft;
  readonly saveDisabled: boolean;
  readonly onChange: (words: string) => void;
  readonly onCancel: () => void;
  /** Receives the trimmed text, which is never empty. */
  readonly onSave: (text: string) => void;
}

/** Edits a sent message in place. Enter saves and Escape cancels. */
export function MessageEditor(props: MessageEditorProps) {
  const { sentText, draft, onChange, onCancel, onSave } = props;
  const words = useSyncExternalStore(draft.subscribe, draft.read);
  // An empty draft can mean untouched or emptied by the person, and this flag tells them apart.
  // With "hi" sent, an untouched field shows "hi", but once all of it is deleted the field stays
  // empty. Without the flag the last deletion would bring "hi" back.
  const [isChanged, setChanged] = useState(words !== "");
  const text = isChanged || words !== "" ? words : sentText;
  const trimmed = text.trim();
  const canSave = trimmed !== "" && !props.saveDisabled;
  const fieldRef = useRef<HTMLTextAreaElement>(null);
  // Keeps the answer of the first render. An editor that appears because its draft already holds
  // words leaves the focus where it is.
  const isNew = useRef(words === "");
  useEffect(() => {
    if (isNew.current) focusAtEnd(fieldRef.current);
  }, []);

  function onKeyDown(event: KeyboardEvent) {
    // Enter and Escape also confirm or drop a composition of an input method, and must not save or
    // cancel the edit then.
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Escape") {
      event.preventDefault();
      onCancel();
    } else if (event.key === "Enter" && !event.shiftKey) {
      // Prevented even when saving is not possible, or Enter would add a line break. Shift+Enter
      // still adds one.
      event.preventDefault();
      if (canSave) onSave(trimmed);
    }
  }

  return (
    <div className="flex w-[85%] flex-col gap-2 rounded-xl rounded-br-xs bg-brand-tint p-2">
      <textarea
        ref={fieldRef}
        rows={1}
        aria-label="Edit message"
        value={text}
        onChange={({ target }) => {
          setChanged(true);
          onChange(target.value);
        }}
        onKeyDown={onKeyDown}
        className="field-sizing-content max-h-60 w-full resize-none rounded-md bg-brand-sunk px-2.5 py-2 text-sm leading-normal outline-none ring-ring focus-visible:ring-1"
      />
      <div className="flex justify-end gap-2">
        <ActionButton
          className="ui-compact ui-ghost"
          variant="ghost"
          label="Cancel"
          onPress={onCancel}
        />
        <ActionButton
          className="ui-compact"
          label="Save"
          isDisabled={!canSave}
          onPress={() => onSave(trimmed)}
        />
      </div>
    </div>
  );
}
