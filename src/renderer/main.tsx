// First, because it orders the layers of all styles.
import "./styles.css";
import { IpcProvider } from "@kyr/agent-ui/ipc-context.tsx";
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { startFollowingSystemColourScheme } from "./colour-scheme.ts";
import { ConversationPage } from "./conversation-page.tsx";
import { isChatOverlayMode } from "./viewer-mode.ts";

startFollowingSystemColourScheme(document, window);

const root = document.getElementById("root");
if (!root) throw new Error("renderer: #root element missing from index.html");

createRoot(root).render(
  <StrictMode>
    <IpcProvider client={kyrIpc}>
      {!isChatOverlayMode(location.search) && <ConversationPage />}
    </IpcProvider>
  </StrictMode>,
);
