import {
  type DesktopScript,
  type ScriptedDesktop,
  scriptedDesktop,
} from "@kyr/agent-ui/testing/scripted-desktop.ts";
import { connectDesktop } from "../shared/desktop.ts";
import { resetStores } from "../shared/store.ts";

/** How the main process answers to the moves of the keyboard when no native viewer is there to take it. */
export const WITHOUT_VIEWERS: DesktopScript = {
  canvasKeyboard: () => ({ isActive: false, hasFocus: false, isWindowActive: false }),
  untilViewerDrawn: () => undefined,
  prepareViewerFocus: () => undefined,
  focusViewer() {
    (document.activeElement as HTMLElement).blur();
    return false;
  },
  writeInViewer: () => undefined,
  typedSinceLeaving: () => [],
};

/** Starts a test as a new page starts: empty stores, and flows that reach a scripted main process. */
export function freshWindow(script?: DesktopScript): ScriptedDesktop {
  resetStores();
  const desktop = scriptedDesktop(script);
  connectDesktop(desktop);
  return desktop;
}
