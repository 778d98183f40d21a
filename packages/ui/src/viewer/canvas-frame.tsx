import {
  type CanvasMessage,
  type CanvasReply,
  parseCanvasMessage,
} from "@kyr/desktop-protocol/canvas-messages.ts";
import { createMessageAllowance } from "@kyr/node-kit/message-allowance.ts";
import { useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";

export interface CanvasFrameProps {
  readonly url: string;
  readonly title: string;
  /** Receives the well-formed messages of this frame's own window. The page gets the reply, if any. */
  readonly onMessage: (message: CanvasMessage) => Promise<CanvasReply | undefined> | undefined;
}

/** How many messages a page may send in a second. One that resizes itself all the time sends 60. */
const MESSAGES_PER_SECOND = 500;

/**
 * How long a page's messages may keep the window busy. While they don't, a quarter of the time that passes
 * is taken off again. Of a single message less counts, because it may be the window that was held up.
 */
const MOST_BUSY_MS = 800;
const MOST_COUNTED_MS = 500;

/** Returns a function that notes a message, and tells whether the page still leaves the person time. */
function createTimeAccount(): (createdAt: number, endedAt: number) => boolean {
  let busy = 0;
  let lastEnd = 0;
  return (createdAt, endedAt) => {
    // It may have waited for the one before.
    const begunAt = Math.max(createdAt, lastEnd);
    const rest = Math.max(0, busy - (begunAt - lastEnd) / 4);
    busy = rest + Math.min(endedAt - begunAt, MOST_COUNTED_MS);
    lastEnd = endedAt;
    return busy < MOST_BUSY_MS;
  };
}

/**
 * A page that the agent wrote, in a sandboxed frame with an origin of its own. One that floods the app
 * with messages is removed, because the window would have no time left for the person.
 */
export function CanvasFrame({ url, title, onMessage }: CanvasFrameProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const [takesMessage] = useState(() => createMessageAllowance(MESSAGES_PER_SECOND));
  const [leavesTime] = useState(createTimeAccount);
  const [isFlooding, setFlooding] = useState(false);

  const receive = useEffectEvent((event: MessageEvent) => {
    const { source, origin, timeStamp } = event;
    if (!source || source !== frame.current?.contentWindow) return;
    // Rendered at once, because the messages that wait would hold up a later update.
    const close = () => flushSync(() => setFlooding(true));
    if (!takesMessage()) return close();
    const message = parseCanvasMessage(event.data);
    const replied = message && onMessage(message);
    // The time stamp is that of the event's creation, before the browser unpacks the data.
    if (!leavesTime(timeStamp, performance.now())) return close();
    void replied?.then(
      (reply) => reply && frame.current?.contentWindow?.postMessage(reply, origin),
    );
  });
  useLayoutEffect(() => {
    const listener = (event: MessageEvent) => receive(event);
    window.addEventListener("message", listener);
    return () => window.removeEventListener("message", listener);
  }, []);

  if (isFlooding) {
    return (
      <p role="alert" className="flex size-full items-center justify-center p-6 text-sm">
        This page was closed because it sent too many messages to Tessary.
      </p>
    );
  }
  return (
    <iframe
      ref={frame}
      src={url}
      title={title}
      // Without allow-forms a form fires no submit event, which is how it answers the agent.
      sandbox="allow-scripts allow-same-origin allow-forms"
      referrerPolicy="no-referrer"
      allow=""
      data-testid="canvas-frame"
      className="size-full border-0"
    />
  );
}
