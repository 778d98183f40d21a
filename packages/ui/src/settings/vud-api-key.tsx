/*
 * Shows where the Vud key comes from and lets the person save or clear one. A single status drives
 * the hint, the lock on the form and whether clearing is offered. Until it has been read, the form
 * is locked and has no clear action. A key from the environment locks the form too, yet a stored
 * key beneath it can still be cleared.
 */
import type { VudApiKeyStatus } from "@kyr/desktop-protocol/records.ts";
import { useIpc } from "../ipc-context.tsx";
import { useSetting } from "../lib/use-setting.ts";
import { KeyForm } from "./key-form.tsx";
import { ProviderBox } from "./provider-box.tsx";
import { HINT } from "./section-heading.tsx";

const KEY_SOURCE_DESCRIPTION = {
  environment:
    "Set in this machine's environment (ZADUVODO_API_KEY). That value is used, and takes priority over anything saved here.",
  stored: "Saved on this machine, readable only by you.",
  unset: "No key is saved. Document search uses keyword ranking and a model call until one is set.",
};

/** The key of the judge with which document search ranks passages. */
export function VudApiKey() {
  const ipc = useIpc();
  const status = useSetting(() => ipc.getVudApiKeyStatus());
  const { value } = status;
  return (
    <ProviderBox
      title="ZaduVodo AI (Vud)"
      description="Vud answers fixed-answer questions — yes/no, a choice, a score — with a calibrated probability instead of generated text. With a key set, document search asks Vud which passages answer a question, in place of keyword ranking and a model call."
      error={status.error}
    >
      <p className={HINT}>{value ? description(value) : "Reading…"}</p>
      <KeyForm
        id="settings-vud-api-key"
        placeholder="vud-…"
        status={status}
        save={(key) => ipc.setVudApiKey(key)}
        clear={value?.storedPresent ? () => ipc.unsetVudApiKey() : undefined}
        isLocked={!value || value.source === "environment"}
        savesOnEnter
      />
    </ProviderBox>
  );
}

/**
 * The source alone is not enough, because a stored key can exist without being the one in use.
 */
function description({ source, storedPresent }: VudApiKeyStatus): string {
  const text = KEY_SOURCE_DESCRIPTION[source];
  if (!storedPresent || source === "stored") return text;
  // "unset" with a stored key replaces the text, since "No key is saved" would be untrue.
  // "environment" keeps its text and adds a sentence about the unused key.
  return source === "unset"
    ? "A saved key exists but could not be read. Clear it and set a new one."
    : `${text} A key is also saved here and can be cleared, but is unused while the environment provides one.`;
}
