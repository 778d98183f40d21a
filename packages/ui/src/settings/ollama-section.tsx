import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import { TextInput } from "@kyr/core/fields/text-input.tsx";
import { DEFAULT_OLLAMA_ENDPOINT } from "@kyr/desktop-protocol/records.ts";
import type { OllamaStatus } from "@kyr/desktop-protocol/results.ts";
import { useState } from "react";
import { useIpc } from "../ipc-context.tsx";
import { useSetting } from "../lib/use-setting.ts";
import { FieldForm } from "./field-form.tsx";
import { ProviderBox } from "./provider-box.tsx";
import { HINT } from "./section-heading.tsx";

/** The connection to an Ollama server. */
export function OllamaSection() {
  const ipc = useIpc();
  const [endpoint, setEndpoint] = useState(DEFAULT_OLLAMA_ENDPOINT);
  const showEndpoint = (status: OllamaStatus) => setEndpoint(status.endpoint);
  const { value, pending, error, change } = useSetting(() => ipc.getOllamaStatus(), {
    onRead: showEndpoint,
    describeReadFailure: String,
  });
  const connectLabel = value?.configured ? "Save and refresh models" : "Connect Ollama";
  return (
    <ProviderBox
      title="Ollama"
      description="Use models served by Ollama. No API key is needed. Connect to discover models that support tools."
      error={error}
    >
      <FieldForm onSubmit={() => change(() => ipc.connectOllama(endpoint), showEndpoint)}>
        <TextInput
          id="ollama-endpoint"
          type="url"
          label="Ollama endpoint"
          value={endpoint}
          isDisabled={pending}
          onChange={setEndpoint}
        />
        <div className="flex flex-wrap gap-2">
          <ActionButton
            type="submit"
            label={pending ? "Connecting…" : connectLabel}
            isDisabled={pending || !endpoint.trim()}
          />
          {value?.configured && (
            <ActionButton
              variant="secondary"
              label="Disconnect Ollama"
              isDisabled={pending}
              onPress={() => change(() => ipc.disconnectOllama(), showEndpoint)}
            />
          )}
        </div>
      </FieldForm>
      {value?.configured && (
        <p role="status" className={HINT}>
          {value.modelCount} tool-capable models available in the model picker. Endpoint changes
          apply to new tasks.
        </p>
      )}
    </ProviderBox>
  );
}
