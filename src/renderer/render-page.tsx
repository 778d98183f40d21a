import { IpcProvider } from "@kyr/agent-ui/ipc-context.tsx";
import { PlinthProvider } from "@kyr/agent-ui/plinth/plinth-provider.tsx";
import { type ComponentType, StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { ErrorBoundary } from "./error-boundary.tsx";
import { initRendererSentry, reportRenderError } from "./renderer-sentry.ts";

/** Mounts a page's root component. A transparent page fills its view and shows only what it draws. */
export function renderPage(Page: ComponentType, { transparent }: { transparent: boolean }): void {
  initRendererSentry();
  const root = document.getElementById("root");
  if (!root) throw new Error("renderer: #root element missing from index.html");
  if (transparent) {
    for (const { style } of [document.documentElement, document.body, root]) {
      Object.assign(style, { height: "100%", margin: "0", background: "transparent" });
    }
  }
  createRoot(root).render(
    <StrictMode>
      <IpcProvider client={kyrIpc}>
        <ErrorBoundary onError={reportRenderError}>
          <PlinthProvider>
            <Page />
          </PlinthProvider>
        </ErrorBoundary>
      </IpcProvider>
    </StrictMode>,
  );
}
