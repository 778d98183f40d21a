import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { PageReply } from "@kyr/desktop-protocol/ipc.ts";

/** Runs the page's handler and sends its result or error under the request's id. */
export async function correlateRequest<Request extends { id: string }>(
  request: Request,
  handler: (request: Request) => unknown,
  send: (reply: PageReply) => void,
): Promise<void> {
  const { id } = request;
  try {
    send({ id, ok: true, result: await handler(request) });
  } catch (failure) {
    send({ id, ok: false, error: describeError(failure) });
  }
}
