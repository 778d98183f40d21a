import { useIpc } from "../ipc-context.tsx";
import { useSetting } from "../lib/use-setting.ts";
import { CodexSection } from "./codex-section.tsx";
import { KeyForm } from "./key-form.tsx";
import { OllamaSection } from "./ollama-section.tsx";
import { ProviderBox } from "./provider-box.tsx";
import { SectionHeading } from "./section-heading.tsx";
import { VudApiKey } from "./vud-api-key.tsx";

const KEY_SOURCE_DESCRIPTION = {
  stored: "Saved on this machine, readable only by you.",
  unset: "No key is saved. A ChatGPT sign-in below is the other way to run tasks.",
};

/** The pane in which the person connects a model provider of their own. */
export function ApiKeySection() {
  return (
    <>
      <SectionHeading title="Model providers">
        Choose a model provider. Connect Ollama, save an Anthropic key, or sign in with ChatGPT. A
        new task starts with your cloud account's model until you pick another in its model list. A
        Vud key below is separate from all of these — it never runs the agent itself.
      </SectionHeading>
      <AnthropicKey />
      <CodexSection />
      <OllamaSection />
      <VudApiKey />
    </>
  );
}

function AnthropicKey() {
  const ipc = useIpc();
  const status = useSetting(() => ipc.getApiKeyStatus());
  const source = status.value?.source;
  return (
    <ProviderBox
      title="Anthropic API key"
      description={source ? KEY_SOURCE_DESCRIPTION[source] : "Reading…"}
      error={status.error}
    >
      <KeyForm
        id="settings-api-key"
        placeholder="sk-ant-…"
        status={status}
        save={(key) => ipc.setApiKey(key)}
        clear={source === "stored" ? () => ipc.unsetApiKey() : undefined}
      />
    </ProviderBox>
  );
}
