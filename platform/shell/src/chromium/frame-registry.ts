import type { DevToolsSession } from "./devtools.ts";

/** One frame of a page, as the browser tells of it. */
export interface KnownFrame {
  readonly id: string;
  readonly parentId: string | undefined;
  /** The conversation with the target that the frame belongs to now. */
  session: DevToolsSession;
  /** The address as the browser knows it; empty before the first document. */
  url: string;
  /** The context of the page's own scripts, and that of the shell's. */
  pageContext: string | undefined;
  bridgeContext: string | undefined;
}

/** The name of the context in which the shell's own scripts and the bridge script run. */
export const BRIDGE_WORLD = "kyr";

/** The frames that one page shows, over all targets that the browser splits them into. */
export class FrameRegistry {
  readonly #frames = new Map<string, KnownFrame>();

  get(id: string): KnownFrame | undefined {
    return this.#frames.get(id);
  }

  /** All frames, each before its own sub-frames. */
  inOrder(parentId?: string): KnownFrame[] {
    return [...this.#frames.values()]
      .filter((frame) => frame.parentId === parentId)
      .flatMap((frame) => [frame, ...this.inOrder(frame.id)]);
  }

  /** The conversations with all targets that the frames belong to. */
  sessions(): Set<DevToolsSession> {
    return new Set([...this.#frames.values()].map(({ session }) => session));
  }

  /** Enters a frame, or notes that it has moved to another target. */
  attach(id: string, parentId: string | undefined, session: DevToolsSession): void {
    const known = this.#frames.get(id);
    if (known) known.session = session;
    else {
      const contexts = { pageContext: undefined, bridgeContext: undefined };
      this.#frames.set(id, { id, parentId, session, url: "", ...contexts });
    }
  }

  remove(id: string): void {
    this.#frames.delete(id);
    for (const frame of this.#frames.values()) if (frame.parentId === id) this.remove(frame.id);
  }

  /** Follows what a target says of its frames and their contexts. */
  follow(session: DevToolsSession): void {
    session.on("Page.frameAttached", ({ frameId, parentFrameId }) =>
      this.attach(frameId, parentFrameId, session),
    );
    session.on("Page.frameDetached", ({ frameId, reason }) => {
      if (reason === "remove") this.remove(frameId);
    });
    session.on("Page.frameNavigated", ({ frame }) => {
      const known = this.#frames.get(frame.id);
      if (known) known.url = frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? "");
    });
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      const known = this.#frames.get(frameId);
      if (known) known.url = url;
    });
    session.on("Runtime.executionContextCreated", ({ context }) => {
      const frame = this.#frames.get(context.auxData?.frameId);
      if (frame && context.auxData.isDefault) frame.pageContext = context.uniqueId;
      if (frame && context.name === BRIDGE_WORLD) frame.bridgeContext = context.uniqueId;
    });
    session.on("Runtime.executionContextDestroyed", ({ executionContextUniqueId }) => {
      for (const frame of this.#frames.values()) {
        if (frame.pageContext === executionContextUniqueId) frame.pageContext = undefined;
        if (frame.bridgeContext === executionContextUniqueId) frame.bridgeContext = undefined;
      }
    });
  }
}
