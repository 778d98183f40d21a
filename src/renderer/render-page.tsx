import { IpcProvider } from "@kyr/agent-ui/ipc-context.tsx";
import { PlinthProvider } from "@kyr/agent-ui/plinth/plinth-provider.tsx";
import { type ComponentType, StrictMode } from "react";
import { UNSAFE_PortalProvider } from "react-aria/PortalProvider";
import { createRoot } from "react-dom/client";
import { ErrorBoundary } from "./error-boundary.tsx";
import { initRendererSentry, reportRenderError } from "./renderer-sentry.ts";
import { wordsHandedOver } from "./shared/kept-words.ts";

/** Mounts a page's root component. A transparent page fills its view and shows only what it draws. */
export function renderPage(Page: ComponentType, { transparent }: { transparent: boolean }): void {
  initRendererSentry();
  // The main process calls this before the page closes.
  Object.assign(globalThis, { __kyrHandOverWords: () => wordsHandedOver(kyrIpc) });
  const root = document.getElementById("root");
  if (!root) throw new Error("renderer: #root element missing from index.html");
  if (transparent) {
    for (const { style } of [document.documentElement, document.body, root]) {
      Object.assign(style, { height: "100%", margin: "0", background: "transparent" });
    }
  }
  const popups = createPopupRegion();
  createRoot(root).render(
    <StrictMode>
      <IpcProvider client={globalThis.kyrIpc}>
        <ErrorBoundary onError={reportRenderError}>
          <PlinthProvider>
            <UNSAFE_PortalProvider getContainer={() => popups}>
              <Page />
            </UNSAFE_PortalProvider>
          </PlinthProvider>
        </ErrorBoundary>
      </IpcProvider>
    </StrictMode>,
  );
}

/** The landmark that holds menus, tooltips and dialogs, which are drawn outside the page's layout. */
function createPopupRegion(): HTMLElement {
  const region = document.createElement("section");
  region.ariaLabel = "Menus and dialogs";
  return document.body.appendChild(region);
}
