import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { PageReply } from "@kyr/desktop-protocol/ipc.ts";

/** Sends a reply. Resolves with false when it was lost on its way. */
export type SendReply = (reply: PageReply) => Promise<boolean>;

/** Runs the page's handler and sends its result or error under the request's id. */
export async function correlateRequest<Request extends { id: string }>(
  request: Request,
  handler: (request: Request) => unknown,
  send: SendReply,
): Promise<void> {
  const { id } = request;
  try {
    const arrived = await send({ id, ok: true, result: await handler(request) });
    if (!arrived) throw new Error("The page's answer could not be sent.");
  } catch (failure) {
    await send({ id, ok: false, error: describeError(failure) });
  }
}
