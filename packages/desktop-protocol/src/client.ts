import type { DesktopEvent } from "./events.ts";
import { DESKTOP_METHODS, type DesktopCalls } from "./methods.ts";

export interface DesktopClientTransport {
  invoke(method: string, args: unknown[]): Promise<unknown>;
  /** Returns the function that removes the listener. */
  onEvent(handler: (event: DesktopEvent) => void): () => void;
}

/** One function for each desktop method, and the events of the main process. */
export type DesktopClient = DesktopCalls & { on: DesktopClientTransport["onEvent"] };

export function createDesktopClient(transport: DesktopClientTransport): DesktopClient {
  const calls = Object.keys(DESKTOP_METHODS).map((method) => [
    method,
    (...args: unknown[]) => transport.invoke(method, args),
  ]);
  return {
    ...(Object.fromEntries(calls) as DesktopCalls),
    on: (handler) => transport.onEvent(handler),
  };
}
