import "../../../../src/renderer/styles.css";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import axe from "axe-core";
import { type ReactNode, StrictMode } from "react";
import { render } from "vitest-browser-react";
import { IpcProvider } from "../ipc-context.tsx";
import { PlinthProvider } from "../plinth/plinth-provider.tsx";
import { scriptedDesktop } from "./scripted-desktop.ts";

/** Renders a screen as the app does: with its stylesheet, its theme and a desktop client. */
export function renderScreen(screen: ReactNode, desktop: DesktopClient = scriptedDesktop()) {
  return render(screen, {
    wrapper: ({ children }) => (
      <StrictMode>
        <IpcProvider client={desktop}>
          <PlinthProvider>{children}</PlinthProvider>
        </IpcProvider>
      </StrictMode>
    ),
  });
}

/** What axe-core finds in the rendered screen, one line for each element, once it has faded in. */
export async function accessibilityViolations(): Promise<string[]> {
  const ending = document
    .getAnimations()
    .filter(({ effect }) => effect?.getComputedTiming().endTime !== Infinity);
  await Promise.allSettled(ending.map(({ finished }) => finished));
  // A screen by itself lies in none of the window's landmarks.
  const { violations } = await axe.run(document.body, { rules: { region: { enabled: false } } });
  return violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`));
}
