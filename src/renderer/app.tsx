import { useIpc } from "@kyr/agent-ui/ipc-context.tsx";
import { useLayoutEffect, useState } from "react";
import { MainLayout } from "./layout/main-layout.tsx";
import { authError, authStatus } from "./shared/account-status.ts";
import { stopAll } from "./shared/store.ts";
import { useSwallowStrayFileDrops } from "./shared/stray-file-drops.ts";
import { startWindow } from "./start-window.ts";

/** How long the window waits for the sign-in status before it says that it does. */
const STATUS_WAIT_MS = 100;

/** The root component of the main window. Its state lives in stores, which `startWindow` feeds. */
export function App() {
  const ipc = useIpc();
  const [started, setStarted] = useState(false);
  useSwallowStrayFileDrops();
  // The layout's effects call the main process, so it mounts once the flows have their client. Without the
  // sign-in status it would show the sign-in screen for a moment at each start.
  useLayoutEffect(() => {
    const show = () => setStarted(true);
    const timer = setTimeout(show, STATUS_WAIT_MS);
    return stopAll(
      () => clearTimeout(timer),
      authStatus.subscribe(show),
      authError.subscribe(show),
      startWindow(ipc),
    );
  }, [ipc]);
  return started && <MainLayout />;
}
