/*
 * Shows one MCP server as a list item with its address, its sign-in state and its buttons. The row
 * changes nothing itself: it reports a sign-in or a confirmed removal to its parent, which also
 * decides when the buttons are disabled. Only the question before a removal is state of the row.
 */
import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import type { McpServerListing } from "@kyr/desktop-protocol/results.ts";
import { useState } from "react";
import { HINT } from "./section-heading.tsx";

/** One MCP server, as the main process lists it. */
export type ServerEntry = McpServerListing["servers"][number];

interface ServerRowProps {
  entry: ServerEntry;
  /** A change is running. */
  disabled: boolean;
  onSignIn(entry: ServerEntry): void;
  onRemove(name: string): void;
}

/** A server with its sign-in state. Removing it takes a second press. */
export function ServerRow(props: ServerRowProps) {
  const { name, url, signedIn, public: isPublic } = props.entry;
  // Matters only for a server that isn't public. A public one reads "No sign-in needed" whatever
  // `signedIn` says.
  const signInState = signedIn ? "Signed in" : "Not signed in";
  return (
    <li className="flex flex-wrap items-center justify-between gap-x-4 gap-y-2 px-4 py-3.5">
      <div className="flex min-w-0 flex-1 basis-40 flex-col gap-0.5">
        <div className="truncate font-medium">{name}</div>
        <div title={url} className="truncate font-mono text-muted-foreground text-xs leading-5">
          {url}
        </div>
        <div className={isPublic || signedIn ? HINT : "text-[13px] text-support-error-strong"}>
          {isPublic ? "No sign-in needed" : signInState}
        </div>
      </div>
      <ServerActions {...props} />
    </li>
  );
}

function ServerActions({ entry, disabled, onSignIn, onRemove }: ServerRowProps) {
  const { name } = entry;
  // "answered" shows the same buttons as "unasked" but puts the focus on Remove. With only two
  // states, every row would ask for the focus when the list first appears.
  const [removal, setRemoval] = useState<"unasked" | "confirming" | "answered">("unasked");
  if (removal === "confirming") {
    return (
      <div key="confirming" className="flex min-w-0 items-center gap-2">
        <span className="truncate text-[13px]">Remove {name}?</span>
        <ActionButton
          variant="error"
          label="Yes, remove"
          aria-label={`Yes, remove ${name}`}
          className="shrink-0"
          isDisabled={disabled}
          onPress={() => {
            // Closes the question before the parent acts, so a row that stays because its removal
            // failed shows its normal buttons again.
            setRemoval("answered");
            onRemove(name);
          }}
        />
        <ActionButton
          autoFocus
          variant="ghost"
          label="Keep"
          aria-label={`Keep ${name}`}
          onPress={() => setRemoval("answered")}
        />
      </div>
    );
  }
  // The two groups have different keys, so React mounts new buttons when they swap. `autoFocus`
  // works on mount, and the keyboard focus would be lost without it.
  return (
    <div key="actions" className="flex items-center gap-1">
      {!entry.public && (
        <ActionButton
          variant="ghost"
          label={entry.signedIn ? "Sign in again" : "Sign in"}
          aria-label={`Sign in to ${name}`}
          isDisabled={disabled}
          onPress={() => onSignIn(entry)}
        />
      )}
      <ActionButton
        autoFocus={removal === "answered"}
        variant="ghost"
        label="Remove"
        aria-label={`Remove ${name}`}
        isDisabled={disabled}
        onPress={() => setRemoval("confirming")}
      />
    </div>
  );
}
