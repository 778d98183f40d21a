import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import { useIpc } from "../ipc-context.tsx";
import { useSetting } from "../lib/use-setting.ts";
import { useDesktopEvent } from "../use-desktop-event.ts";
import { ProviderBox } from "./provider-box.tsx";

const SIGNED_IN = {
  description: "Signed in with ChatGPT.",
  label: "Sign out",
  variant: "secondary",
  method: "signOutCodex",
} as const;

const SIGNED_OUT = {
  description: "Not signed in. Sign in to run tasks on a ChatGPT Plus or Pro subscription.",
  label: "Sign in with ChatGPT",
  variant: "primary",
  method: "startCodexLogin",
} as const;

/** The ChatGPT sign-in, which the person finishes in their browser. */
export function CodexSection() {
  const ipc = useIpc();
  const status = useSetting(() => ipc.getModelAuthStatus());
  useDesktopEvent("model-auth-changed", (event) => status.setValue(event.status));
  const codex = status.value?.providers.find(({ provider }) => provider === "openai-codex");
  const { description, label, variant, method } = codex?.configured ? SIGNED_IN : SIGNED_OUT;
  const isSigningIn = status.pending && method === "startCodexLogin";

  function press() {
    if (!isSigningIn) return status.change(() => ipc[method]());
    // The person may have closed the page in the browser. The first call gets the new one's outcome.
    ipc.startCodexLogin().catch(() => {});
  }

  return (
    <ProviderBox
      title="OpenAI Codex"
      description={status.value ? description : "Reading…"}
      error={status.error}
      action={
        <ActionButton
          variant={variant}
          label={isSigningIn ? "Restart sign-in" : status.pending ? "Working…" : label}
          isDisabled={status.pending && !isSigningIn}
          // The second click of a double click lands on the next action.
          onClick={({ detail }) => (detail > 1 ? undefined : press())}
        />
      }
    />
  );
}
