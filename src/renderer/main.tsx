// First, because it orders the layers of all styles.
import "./styles.css";
import { IpcProvider } from "@kyr/agent-ui/ipc-context.tsx";
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { startFollowingSystemColourScheme } from "./colour-scheme.ts";
import { ConversationPage } from "./conversation-page.tsx";
import { isChatOverlayMode, isViewerServiceMode } from "./viewer-mode.ts";
import { startViewerService } from "./viewer-service.ts";

// This runs before the mode is chosen, so the viewer service's page follows the system colour
// scheme too.
startFollowingSystemColourScheme(document, window);

// The query string decides the mode, and the viewer service starts without mounting a React tree
// here.
if (isViewerServiceMode(location.search)) startViewerService();
else renderPage();

function renderPage(): void {
  const root = document.getElementById("root");
  if (!root) throw new Error("renderer: #root element missing from index.html");

  // In overlay mode the child is false, so the providers mount but draw no conversation.
  createRoot(root).render(
    <StrictMode>
      <IpcProvider client={kyrIpc}>
        {!isChatOverlayMode(location.search) && <ConversationPage />}
      </IpcProvider>
    </StrictMode>,
  );
}
