import { once } from "node:events";
import { startLoopbackServer } from "@kyr/node-kit/loopback-server.ts";
import { withinTime } from "@kyr/node-kit/within-time.ts";

/** Takes the browser's redirect at the end of a sign-in, on a port of this machine alone. */

export const CALLBACK_PATH = "/callback";

/** The error message of a sign-in that the person or the app cancelled. */
export const CANCELLED = "the sign-in was cancelled";

export interface RedirectListener {
  port: number;
  /** Waits for the code of the redirect that carries this state. */
  code(state: string, timeoutMs: number, signal?: AbortSignal): Promise<string>;
  close(): Promise<void>;
}

export async function listenForRedirect(): Promise<RedirectListener> {
  const { listener, port } = await startLoopbackServer(
    "mcp sign-in: the loopback listener has no port",
  );

  return {
    port,
    async code(state, timeoutMs, signal) {
      const { promise, resolve, reject } = Promise.withResolvers<string>();
      const cancel = () => reject(new Error(CANCELLED));
      if (signal?.aborted) cancel();
      signal?.addEventListener("abort", cancel, { once: true });
      listener.once("close", cancel);
      listener.on("request", async ({ url = "" }, response) => {
        const { status, page, code, refusal } = answerTo(url, state);
        const type = "text/plain; charset=utf-8";
        response.writeHead(status, { "content-type": type, connection: "close" }).end(page);
        // Wait until the page is sent: finishing the sign-in closes the listener.
        await once(response, "close");
        if (code) resolve(code);
        if (refusal) reject(new Error(refusal));
      });
      try {
        const late = "the sign-in was not finished in the browser in time";
        return await withinTime(promise, timeoutMs, late);
      } finally {
        signal?.removeEventListener("abort", cancel);
      }
    },
    async close() {
      const closed = once(listener, "close");
      listener.close();
      listener.closeAllConnections();
      await closed;
    },
  };
}

interface Answer {
  status: number;
  page: string;
  code?: string;
  refusal?: string;
}

function answerTo(url: string, state: string): Answer {
  const redirect = URL.parse(url, "http://127.0.0.1");
  const query = redirect?.searchParams;
  if (redirect?.pathname !== CALLBACK_PATH || query?.get("state") !== state) {
    return { status: 400, page: "This is not the sign-in Tessary is waiting for." };
  }
  const code = query.get("code");
  if (code && !query.has("error")) {
    return { status: 200, page: "You can close this tab and return to Tessary.", code };
  }
  const reason =
    query.get("error_description") ?? query.get("error") ?? "no authorization code was returned";
  return {
    status: 400,
    page: "The sign-in was not completed. You can close this tab.",
    refusal: `the sign-in was refused: ${reason}`,
  };
}
