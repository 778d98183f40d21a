import { IpcProvider } from "@kyr/agent-ui/ipc-context.tsx";
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { AppInfoPage } from "./app-info-page.tsx";
import { startFollowingSystemColourScheme } from "./colour-scheme.ts";
import "./styles.css";

startFollowingSystemColourScheme(document, window);

const root = document.getElementById("root");
if (!root) throw new Error("renderer: #root element missing from index.html");

createRoot(root).render(
  <StrictMode>
    <IpcProvider client={kyrIpc}>
      <AppInfoPage />
    </IpcProvider>
  </StrictMode>,
);
