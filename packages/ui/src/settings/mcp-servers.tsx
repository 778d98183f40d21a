import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import { TextInput } from "@kyr/core/fields/text-input.tsx";
import { ErrorAlert } from "../components/error-alert.tsx";
import { FieldForm } from "./field-form.tsx";
import { LoadingLine } from "./loading-line.tsx";
import { BOX, SectionHeading } from "./section-heading.tsx";
import { type ServerEntry, ServerRow } from "./server-row.tsx";
import { useMcpServers } from "./use-mcp-servers.ts";

type PaneState = ReturnType<typeof useMcpServers>;

/** The pane in which the person lists, adds and removes the agent's remote MCP servers. */
export function McpServers() {
  const pane = useMcpServers();
  const { listing } = pane;
  return (
    <>
      <SectionHeading title="MCP servers" />
      {listing.kind === "loading" && <LoadingLine name="Loading servers">Loading…</LoadingLine>}
      {listing.kind === "error" && (
        <ErrorAlert title="Couldn't load your servers" message={listing.message} />
      )}
      {listing.kind === "loaded" && (
        <>
          <ServerList servers={listing.value.servers} pane={pane} />
          <AddServer pane={pane} />
        </>
      )}
      <p role="status" className="wrap-anywhere -mt-3 text-[13px] text-support-error-strong">
        {pane.error}
      </p>
    </>
  );
}

function ServerList({ servers, pane }: { servers: readonly ServerEntry[]; pane: PaneState }) {
  if (servers.length === 0) {
    return (
      <p className="rounded-lg border border-dashed py-8 text-center text-muted-foreground">
        No servers.
      </p>
    );
  }
  return (
    <ul aria-label="Your servers" className={BOX}>
      {servers.map((entry) => (
        <ServerRow
          key={entry.name}
          entry={entry}
          disabled={pane.pending}
          onSignIn={pane.signIn}
          onRemove={pane.remove}
        />
      ))}
    </ul>
  );
}

function AddServer({ pane }: { pane: PaneState }) {
  const { url, pending, signingIn } = pane;
  return (
    <div className="flex flex-col gap-3">
      <FieldForm name="Add a server" onSubmit={pane.connect}>
        <TextInput
          label="Server URL"
          placeholder="https://example.com/mcp"
          inputClassName="font-mono"
          spellCheck="false"
          value={url}
          isDisabled={pending}
          onChange={pane.setUrl}
        />
        <ActionButton type="submit" label="Connect" isDisabled={pending || !url.trim()} />
      </FieldForm>
      {signingIn && (
        <div className="flex min-h-8 items-center gap-2 text-muted-foreground">
          <span className="truncate">Connecting to {signingIn.name}…</span>
          {signingIn.canCancel && (
            <ActionButton
              variant="ghost"
              label="Cancel"
              onPress={() => pane.cancel(signingIn.name)}
            />
          )}
        </div>
      )}
    </div>
  );
}
