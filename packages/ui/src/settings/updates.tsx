/*
 * Shows the two sides of updating the app: a banner for a version that is already downloaded, and
 * a button that asks for a check. The banner reads the stored status once and then follows the
 * download event. The button keeps its result in its own state, so a found version reaches the
 * banner only through that event.
 */
import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import type { UpdateCheckResult } from "@kyr/desktop-protocol/results.ts";
import { useState } from "react";
import { useIpc } from "../ipc-context.tsx";
import { useRequest } from "../lib/use-request.ts";
import { useSetting } from "../lib/use-setting.ts";
import { useDesktopEvent } from "../use-desktop-event.ts";
import { HINT } from "./section-heading.tsx";

/**
 * Gives a rejected call the same shape as a check that reports failure, so both end in one
 * message.
 */
const FAILED_CHECK: UpdateCheckResult = { status: "failed", version: null };

/** Announces an update that has been downloaded; renders nothing while there is none. */
export function UpdateBanner({ onRestart }: { onRestart?(): void }) {
  const ipc = useIpc();
  const status = useSetting(() => ipc.getUpdateStatus());
  // Writes into the value that the first read filled, so an open banner appears or changes its
  // version without asking again.
  useDesktopEvent("update-downloaded", ({ version }) =>
    status.setValue({ downloadedVersion: version }),
  );
  const version = status.value?.downloadedVersion;
  if (!version) return null;
  return (
    <div className="flex items-center justify-between gap-4 rounded-lg bg-brand-tint px-4 py-3">
      <p>Update to version {version} downloaded — restart Tessary to install it.</p>
      {onRestart && (
        <ActionButton label="Restart now" className="shrink-0" onPress={() => onRestart()} />
      )}
    </div>
  );
}

/** The button that looks for an update, with the result of the last check beside it. */
export function UpdateCheck() {
  const ipc = useIpc();
  const [result, setResult] = useState<UpdateCheckResult>();
  const { pending, run } = useRequest();
  // The rejection is caught here because this component doesn't show the error of `useRequest`. An
  // earlier result stays in state during a new check and is only hidden while that is pending.
  const check = async () => setResult(await ipc.checkForUpdates().catch(() => FAILED_CHECK));
  return (
    <div className="flex items-center gap-3">
      <ActionButton
        variant="secondary"
        className="shrink-0"
        label={pending ? "Checking…" : "Check for Updates"}
        isDisabled={pending}
        onPress={() => run(check)}
      />
      <p
        role="status"
        className={result?.status === "failed" ? "text-[13px] text-support-error-strong" : HINT}
      >
        {result && !pending && describeCheck(result)}
      </p>
    </div>
  );
}

/**
 * Only "available" uses the version; a status other than the two tested gets the failure text.
 */
function describeCheck({ status, version }: UpdateCheckResult): string {
  if (status === "available") return `Version ${version} found — downloading in the background.`;
  return status === "up-to-date"
    ? "You're on the latest version."
    : "Unable to check for updates. Try again later.";
}
