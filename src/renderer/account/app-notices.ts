import { openSettings } from "../jobs/navigation.ts";
import { pushToast } from "../shared/app-toasts.ts";
import { routeEvents } from "../shared/desktop-events.ts";

/** What a notice may lead to. */
interface NoticesHost {
  /** Opens the settings as the application menu does, also before the person has signed in. */
  openMenuSettings(): void;
  restartToUpdate(): void;
}

const SKIPPED_SERVERS = {
  "sign-in": {
    lead: "Sign in to",
    body: "This task runs without it. Sign in from the MCP servers settings.",
  },
  unreachable: {
    lead: "Could not connect to",
    body: "This task runs without it, and tries again at your next message. Settings shows the server's address.",
  },
};

/** Turns the main process's notices into toasts. Returns the function that stops it. */
export function startAppNotices(host: NoticesHost): () => void {
  return routeEvents("notices", {
    "settings-requested": () => host.openMenuSettings(),
    "mcp-servers-skipped": ({ reason, serverNames }) =>
      pushToast({
        kind: "info",
        title: `${SKIPPED_SERVERS[reason].lead} ${serverNames.join(", ")}`,
        body: SKIPPED_SERVERS[reason].body,
        action: { label: "Open settings", onClick: () => openSettings("mcp-servers") },
      }),
    "update-downloaded": ({ version }) =>
      pushToast({
        kind: "info",
        title: `Tessary ${version} downloaded`,
        body: "Restart to install it.",
        action: { label: "Restart now", onClick: () => host.restartToUpdate() },
      }),
  });
}
