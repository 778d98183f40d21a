import { useIpc } from "@kyr/agent-ui/ipc-context.tsx";
import { useLayoutEffect, useState } from "react";
import { MainLayout } from "./layout/main-layout.tsx";
import { useSwallowStrayFileDrops } from "./shared/stray-file-drops.ts";
import { startWindow } from "./start-window.ts";

/** The root component of the main window. Its state lives in stores, which `startWindow` feeds. */
export function App() {
  const ipc = useIpc();
  const [started, setStarted] = useState(false);
  useSwallowStrayFileDrops();
  // The layout's effects call the main process, so it mounts once the flows have their client.
  useLayoutEffect(() => {
    setStarted(true);
    return startWindow(ipc);
  }, [ipc]);
  return started && <MainLayout />;
}
