import type { CanvasHostRequest } from "@kyr/desktop-protocol/ipc.ts";
import type { ShellServerTransport } from "../pages/shell-server-transport.ts";

type WithoutAddress<Request> = Request extends unknown ? Omit<Request, "id" | "agentId"> : never;

/** What the main window's page is asked to do on a job's canvas. */
export type CanvasOperation = WithoutAddress<CanvasHostRequest>;

/** Creates `requestCanvasOp`, which numbers the operations and resolves with the page's answer. */
export function createCanvasRequester(transport: Pick<ShellServerTransport, "requestCanvas">) {
  let count = 0;
  return (agentId: string, op: CanvasOperation): Promise<unknown> =>
    transport.requestCanvas({ id: `canvas${++count}`, agentId, ...op });
}
