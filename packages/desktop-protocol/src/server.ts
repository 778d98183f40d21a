import { describeMismatch } from "@kyr/agent-protocol/errors.ts";
import { DESKTOP_METHOD_MAP, type DesktopApi } from "./methods.ts";

/** Takes one call; what it throws or rejects with becomes the page's failure. */
export type InvokeHandler = (
  peer: unknown,
  method: string,
  args: readonly unknown[],
) => Promise<unknown>;

export interface DesktopServerTransport {
  /** A later handler replaces an earlier one. */
  onInvoke(handler: InvokeHandler): void;
}

/** Serves the calls of pages with an object that has the methods of the table. */
export function createDesktopServer(api: DesktopApi, transport: DesktopServerTransport): void {
  transport.onInvoke(async (_peer, method, args) => {
    const entry = DESKTOP_METHOD_MAP.get(method);
    if (!entry) throw new Error(`unknown method: ${method}`);
    const checked = entry.args.safeParse(args);
    if (!checked.success) {
      throw new Error(`invalid arguments for ${method}: ${describeMismatch(checked.error)}`);
    }
    const serve: unknown = api[method as keyof DesktopApi];
    if (typeof serve !== "function") {
      throw new Error(`method ${method} is declared but not implemented on this DesktopApi`);
    }
    return serve.apply(api, checked.data);
  });
}
