/*
 * Lets a person replace the server address and sign in at the new one. The settings are read over
 * IPC into the text field, and a submit checks the typed address here before it goes back over IPC
 * to be saved. The sign-in itself belongs to the parent, which passes it in as a callback.
 */
import { SERVICE_ADDRESSES } from "@kyr/agent-protocol/service-addresses.ts";
import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import { TextInput } from "@kyr/core/fields/text-input.tsx";
import { TavriEndpointSettingsSchema } from "@kyr/desktop-protocol/records.ts";
import { type SubmitEvent, useState } from "react";
import { ErrorAlert } from "../components/error-alert.tsx";
import { useIpc } from "../ipc-context.tsx";
import { useSetting } from "../lib/use-setting.ts";

/** The form that points the app at another cloud server and then signs in there. */
export function LoginBackend({ onSignin }: { onSignin(): void }) {
  const ipc = useIpc();
  const [url, setUrl] = useState("");
  const { value, pending, error, setError, change } = useSetting(() => ipc.getDeveloperSettings(), {
    // Fills the field with the saved address. The line below the form shows the active address
    // instead, so the two can differ.
    onRead: ({ saved }) => setUrl(saved.tavriApiBaseUrl),
  });
  // No value means the settings have not been read yet. Locking the form until then keeps a person
  // from typing an address that the first read would replace.
  const isDisabled = pending || !value;
  function submit(event: SubmitEvent) {
    // Without this the browser would submit the form itself and reload the page.
    event.preventDefault();
    // The one typed address serves both as the API server and as the sign-in server.
    const settings = { tavriApiBaseUrl: url, authServerUrl: url };
    // The transport refuses the same addresses, but buries this sentence in a list of field names.
    const refusal = TavriEndpointSettingsSchema.safeParse(settings).error?.issues[0];
    // Both fields hold the same text, so the first issue is enough to show. Returning here leaves
    // the saved settings as they were.
    if (refusal) return setError(refusal.message);
    change(
      () => ipc.setDeveloperSettings(settings),
      () => onSignin(),
    );
  }
  return (
    <section
      aria-label="Development server"
      className="flex flex-col gap-3 rounded-lg border bg-card p-4 text-left"
    >
      <div className="flex flex-col gap-0.5">
        <h2 className="font-medium">Development server</h2>
        <p className="text-[13px] text-muted-foreground leading-5">
          Enter a Tavri server URL to sign in and use its AI Gateway.
        </p>
      </div>
      <form noValidate className="flex flex-col gap-3" onSubmit={submit}>
        <TextInput
          type="url"
          label="Tavri server URL"
          value={url}
          isDisabled={isDisabled}
          onChange={setUrl}
        />
        <div className="flex gap-2">
          <ActionButton
            type="submit"
            label={pending ? "Connecting…" : "Sign in"}
            isDisabled={isDisabled || !url.trim()}
          />
          <ActionButton
            variant="secondary"
            label="Use production"
            isDisabled={isDisabled}
            onPress={() => setUrl(SERVICE_ADDRESSES.cloudApi)}
          />
        </div>
      </form>
      {value && (
        <p className="wrap-anywhere text-muted-foreground text-xs">
          Active server: {value.active.tavriApiBaseUrl}
        </p>
      )}
      <ErrorAlert message={error} />
    </section>
  );
}
