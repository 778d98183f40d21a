import type { Protocol } from "devtools-protocol/types/protocol.js";
import type { DevToolsSession } from "./devtools.ts";

type Context = Pick<Protocol.Runtime.ExecutionContextDescription, "id" | "uniqueId">;

/** One frame of a page. */
export interface KnownFrame {
  readonly id: string;
  readonly parentId: string | undefined;
  /** The session of the target that the frame belongs to now. */
  session: DevToolsSession;
  /** The browser's form of the address; empty before the first document. */
  url: string;
  /** As messages of the frame name it: "null" for a sandboxed document. */
  origin?: string;
  /** Known only in the target of the page's main frame; other targets report no contexts. */
  pageContext?: Context;
  bridgeContext?: Context;
}

/** The name of the isolated world in which the shell's own scripts and the bridge script run. */
export const BRIDGE_WORLD = "kyr";

/** The frames of one page, across all targets that the browser splits them into. */
export class FrameRegistry {
  readonly #frames = new Map<string, KnownFrame>();

  get(id: string): KnownFrame | undefined {
    return this.#frames.get(id);
  }

  /** All frames, each before its own sub-frames. */
  inOrder(parentId?: string): KnownFrame[] {
    return this.#childrenOf(parentId).flatMap((frame) => [frame, ...this.inOrder(frame.id)]);
  }

  /** The frame at a path and all frames in it, each before its own sub-frames. */
  from(path: readonly number[]): KnownFrame[] {
    let frame = this.#childrenOf(undefined)[0];
    for (const place of path) frame = frame && this.#childrenOf(frame.id)[place];
    return frame ? [frame, ...this.inOrder(frame.id)] : [];
  }

  #childrenOf(parentId: string | undefined): KnownFrame[] {
    return [...this.#frames.values()].filter((frame) => frame.parentId === parentId);
  }

  /** The sessions of all targets that the frames belong to. */
  sessions(): Set<DevToolsSession> {
    return new Set([...this.#frames.values()].map(({ session }) => session));
  }

  /** Whether a frame is the topmost one of its target. */
  isTargetRoot({ parentId, session }: KnownFrame): boolean {
    return this.#frames.get(parentId ?? "")?.session !== session;
  }

  /** Adds a frame, or records that it has moved to another target. */
  attach(id: string, parentId: string | undefined, session: DevToolsSession): void {
    const known = this.#frames.get(id);
    if (!known) this.#frames.set(id, { id, parentId, session, url: "" });
    else if (known.session !== session)
      Object.assign(known, { session, pageContext: undefined, bridgeContext: undefined });
  }

  remove(id: string): void {
    this.#frames.delete(id);
    for (const frame of this.#frames.values()) if (frame.parentId === id) this.remove(frame.id);
  }

  clear(): void {
    this.#frames.clear();
  }

  /** Tracks a target's frames and their contexts. */
  follow(session: DevToolsSession): void {
    session.on("Page.frameAttached", ({ frameId, parentFrameId }) =>
      this.attach(frameId, parentFrameId, session),
    );
    session.on("Page.frameDetached", ({ frameId, reason }) => {
      if (reason === "remove") this.remove(frameId);
    });
    session.on("Page.frameNavigated", ({ frame }) => {
      const known = this.#frames.get(frame.id);
      if (!known) return;
      known.url = frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? "");
      known.origin = URL.parse(frame.securityOrigin)?.origin ?? "null";
    });
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      const known = this.#frames.get(frameId);
      if (known) known.url = url;
    });
    session.on("Runtime.executionContextCreated", ({ context }) => {
      const frame = this.#frames.get(context.auxData?.frameId);
      if (frame?.session !== session) return;
      if (context.auxData.isDefault) frame.pageContext = context;
      if (context.name === BRIDGE_WORLD) frame.bridgeContext = context;
    });
    session.on("Runtime.executionContextDestroyed", ({ executionContextUniqueId: id }) => {
      for (const frame of this.#frames.values()) {
        if (frame.pageContext?.uniqueId === id) frame.pageContext = undefined;
        if (frame.bridgeContext?.uniqueId === id) frame.bridgeContext = undefined;
      }
    });
  }
}

/** Evaluates an expression in a frame's bridge context. Returns undefined when the frame has gone. */
export async function evaluateInBridge(
  frame: Pick<KnownFrame, "id" | "session" | "bridgeContext">,
  expression: string,
): Promise<unknown> {
  const { id: frameId, session, bridgeContext } = frame;
  try {
    const world = { frameId, worldName: BRIDGE_WORLD };
    // For a world that exists already, the command only returns its context.
    const context = bridgeContext
      ? { uniqueContextId: bridgeContext.uniqueId }
      : { contextId: (await session.send("Page.createIsolatedWorld", world)).executionContextId };
    const request = { expression, awaitPromise: true, returnByValue: true, ...context };
    return (await session.send("Runtime.evaluate", request)).result.value;
  } catch {
    return undefined;
  }
}
