import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import { TextInput } from "@kyr/core/fields/text-input.tsx";
import { useState } from "react";
import type { Setting } from "../lib/use-setting.ts";
import { FieldForm } from "./field-form.tsx";

interface KeyFormProps<Status> {
  id: string;
  placeholder: string;
  /** Says where the key comes from; it never holds the key. */
  status: Setting<Status>;
  save(key: string): Promise<Status>;
  /** Given while there is a saved key to clear. */
  clear: (() => Promise<Status>) | undefined;
  /** No key can be typed or saved. */
  isLocked?: boolean;
  savesOnEnter?: boolean;
}

/** A masked field that saves or clears a key. It is emptied when either has succeeded. */
export function KeyForm<Status extends { source: string }>(props: KeyFormProps<Status>) {
  const { status, clear, isLocked = false, savesOnEnter = false } = props;
  const { pending } = status;
  const [key, setKey] = useState("");
  const send = (request: () => Promise<Status>) => status.change(request, () => setKey(""));
  const save = () => send(() => props.save(key));
  return (
    <FieldForm onSubmit={savesOnEnter ? save : undefined}>
      <TextInput
        id={props.id}
        type="password"
        autoComplete="off"
        label={status.value?.source === "unset" ? "Set a key" : "Replace the key"}
        placeholder={props.placeholder}
        value={key}
        isDisabled={pending || isLocked}
        onChange={setKey}
      />
      <ActionButton
        {...(savesOnEnter ? { type: "submit" } : { onPress: save })}
        label={pending ? "Saving…" : "Save"}
        isDisabled={pending || isLocked || !key.trim()}
      />
      {clear && (
        <ActionButton
          variant="secondary"
          label={pending ? "Clearing…" : "Clear"}
          isDisabled={pending}
          onPress={() => send(clear)}
        />
      )}
    </FieldForm>
  );
}
