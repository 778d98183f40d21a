import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import { DESKTOP_EVENT_SCHEMA, type DesktopEvent } from "@kyr/desktop-protocol/events.ts";
import {
  DESKTOP_METHOD_MAP,
  type DesktopCalls,
  type DesktopMethodName,
  type DesktopResult,
} from "@kyr/desktop-protocol/methods.ts";
import { type Mock, vi } from "vitest";

/** What the main process answers, by method. An answer that throws makes the call reject. */
export type DesktopScript = {
  [Name in DesktopMethodName]?: (
    ...args: Parameters<DesktopCalls[Name]>
  ) => DesktopResult<Name> | Promise<DesktopResult<Name>>;
};

/** A desktop client whose methods are spies, and whose events the test sends. */
export type ScriptedDesktop = { [Name in DesktopMethodName]: Mock<DesktopCalls[Name]> } & {
  on: DesktopClient["on"];
  emit(event: DesktopEvent): void;
};

/**
 * Stands in for the main process in a test of a screen. Arguments and events are checked against the
 * protocol, as the real transport checks them. A call that the script doesn't name stays pending.
 */
export function scriptedDesktop(script: DesktopScript = {}): ScriptedDesktop {
  const listeners = new Set<(event: DesktopEvent) => void>();
  const methods = [...DESKTOP_METHOD_MAP].map(([name, method]) => {
    const answer = script[name as DesktopMethodName] as
      | ((...args: unknown[]) => unknown)
      | undefined;
    const call = async (...args: unknown[]) => {
      method.args.parse(args);
      return answer ? answer(...args) : new Promise(() => {});
    };
    return [name, vi.fn(call)];
  });
  return {
    ...Object.fromEntries(methods),
    on(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    emit(event) {
      const checked = DESKTOP_EVENT_SCHEMA.parse(event);
      for (const listener of [...listeners]) listener(checked);
    },
  } as ScriptedDesktop;
}
