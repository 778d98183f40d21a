import type { ServerResponse } from "node:http";
import { setTimeout as sleep } from "node:timers/promises";
import type { Method, Reply } from "./route.ts";

/** A route by its method and path, as its table names it: "GET /account/:product/usage". */
export type Endpoint = `${Method} /${string}`;

/** A fault that a test can substitute for an endpoint's normal handling. */
export type Fault =
  /** Answer with this status. A body that is no text is sent as JSON. */
  | { kind: "refuse"; status: number; body?: unknown; headers?: Record<string, string> }
  /** Work as usual, but only after this time. */
  | { kind: "delay"; ms: number }
  /** Close the connection after this many bytes of the usual reply's body; 0: before any answer. */
  | { kind: "drop"; afterBytes: number }
  /** Answer 200 with an unexpected body, as a proxy's sign-in page would. */
  | { kind: "nonsense"; body?: string };

interface PlannedFault {
  endpoint: Endpoint;
  fault: Fault;
  timesLeft: number;
}

const NONSENSE = "<!doctype html><title>Welcome to the guest network</title><p>Please log in.";

/** The faults that tests have planned for a running server. */
export class Faults {
  readonly #endpoints: ReadonlySet<string>;
  #planned: PlannedFault[] = [];

  constructor(endpoints: Iterable<string>) {
    this.#endpoints = new Set(endpoints);
  }

  /**
   * Plans a fault for an endpoint's next `times` requests (default: all), and returns the function
   * that takes it back. Of several faults for one endpoint, the first planned one comes first.
   */
  plan(endpoint: Endpoint, fault: Fault, times = Number.POSITIVE_INFINITY): () => void {
    if (!this.#endpoints.has(endpoint)) throw new Error(`There is no endpoint "${endpoint}".`);
    const planned = { endpoint, fault, timesLeft: times };
    this.#planned.push(planned);
    return () => {
      this.#planned = this.#planned.filter((other) => other !== planned);
    };
  }

  /** Takes back everything that is planned. */
  clear(): void {
    this.#planned = [];
  }

  /** The fault for a request that has just come in, which counts as one of its times. */
  take(endpoint: string): Fault | undefined {
    const planned = this.#planned.find((one) => one.endpoint === endpoint && one.timesLeft > 0);
    if (planned) planned.timesLeft -= 1;
    return planned?.fault;
  }
}

/** Answers a request under a fault; `work` makes the usual reply. */
export async function replyUnder(
  fault: Fault | undefined,
  work: () => Promise<Reply>,
  response: ServerResponse,
): Promise<Reply | undefined> {
  switch (fault?.kind) {
    case undefined:
      return work();
    case "refuse":
      return refused(fault);
    case "nonsense":
      return {
        status: 200,
        headers: { "content-type": "text/html; charset=utf-8" },
        body: fault.body ?? NONSENSE,
      };
    case "delay":
      await sleep(fault.ms);
      // Don't carry out the request of a caller that has disconnected.
      return response.destroyed ? undefined : work();
    case "drop": {
      if (fault.afterBytes > 0) return cutAfter(await work(), fault.afterBytes, response);
      response.destroy();
      return undefined;
    }
  }
}

function refused({ status, body = "", headers = {} }: Fault & { kind: "refuse" }): Reply {
  if (typeof body === "string") return { status, headers, body };
  return {
    status,
    headers: { "content-type": "application/json", ...headers },
    body: JSON.stringify(body),
  };
}

/** The reply's first bytes, after which the connection breaks although more was promised. */
function cutAfter(reply: Reply, limit: number, response: ServerResponse): Reply {
  async function* firstBytes() {
    let left = limit;
    const { body = "" } = reply;
    const pieces = typeof body === "string" || body instanceof Uint8Array ? [body] : body;
    for await (const piece of pieces) {
      yield piece.slice(0, left);
      left -= piece.length;
      if (left <= 0) break;
    }
    await new Promise((resolve) => response.write("", resolve));
    response.destroy();
  }
  return { ...reply, body: firstBytes() };
}
