import {
  type DesktopScript,
  type ScriptedDesktop,
  scriptedDesktop,
} from "@kyr/agent-ui/testing/scripted-desktop.ts";
import { connectDesktop } from "../shared/desktop.ts";
import { resetStores } from "../shared/store.ts";

/** Starts a test as a new page starts: empty stores, and flows that reach a scripted main process. */
export function freshWindow(script?: DesktopScript): ScriptedDesktop {
  resetStores();
  const desktop = scriptedDesktop(script);
  connectDesktop(desktop);
  return desktop;
}
