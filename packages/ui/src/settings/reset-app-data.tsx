/*
 * Shows the reset button with a status line under it, and runs the reset through `useRequest`,
 * which supplies the pending state and the error. A cancelled confirmation is a normal reply and
 * not a failure, so it has a state of its own, and the status line shows either that or the error.
 */
import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import { useState } from "react";
import { useIpc } from "../ipc-context.tsx";
import { useRequest } from "../lib/use-request.ts";
import { TOAST_CLEARANCE_ATTRIBUTE } from "../toasts/toast-clearance.ts";
import { Row } from "./section-heading.tsx";

/** The box that resets the app. The main process asks for the confirmation. */
export function ResetAppData() {
  const ipc = useIpc();
  const [cancelled, setCancelled] = useState(false);
  const { pending: resetting, error, run } = useRequest();
  async function reset() {
    // Needed before each attempt, because the status line prefers `cancelled` to `error`. If the
    // last attempt was cancelled and this one fails, a stale `true` would hide the failure.
    setCancelled(false);
    const { status } = await ipc.resetApplicationData();
    setCancelled(status === "cancelled");
  }
  return (
    <div
      {...{ [TOAST_CLEARANCE_ATTRIBUTE]: "" }}
      className="rounded-lg border bg-card text-card-foreground"
    >
      <Row
        label="Reset app data"
        description="Deletes your sign-in, your settings, your skills, and every task on this machine, then restarts the app at the sign-in screen. The folders you work in are not touched."
      >
        <ActionButton
          variant="error"
          label={resetting ? "Resetting…" : "Reset…"}
          isDisabled={resetting}
          onPress={() => run(reset)}
        />
      </Row>
      <p
        role="status"
        className={`wrap-anywhere border-t px-4 py-3 text-[13px] empty:hidden ${cancelled ? "text-muted-foreground" : "text-support-error-strong"}`}
      >
        {cancelled ? "Reset cancelled — nothing was deleted." : error}
      </p>
    </div>
  );
}
