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
 * Each millisecond that a message takes counts as a further message, because a few large ones keep the
 * window as busy as many. Beyond this it is rather the window that was held up.
 */
const MOST_COUNTED_MS = 50;

/**
 * A page that the agent wrote, in a sandboxed frame with an origin of its own. One that floods the app
 * with messages is removed, because the window would have no time left for the person.
 */
export function CanvasFrame({ url, title, onMessage }: CanvasFrameProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const [takesMessage] = useState(() => createMessageAllowance(MESSAGES_PER_SECOND));
  const [isFlooding, setFlooding] = useState(false);

  const receive = useEffectEvent(({ source, data, origin }: MessageEvent) => {
    if (!source || source !== frame.current?.contentWindow) return;
    // Rendered at once, because the messages that wait would hold up a later update.
    if (!takesMessage()) return flushSync(() => setFlooding(true));
    const begunAt = performance.now();
    const message = parseCanvasMessage(data);
    const replied = message && onMessage(message);
    takesMessage(Math.min(Math.floor(performance.now() - begunAt), MOST_COUNTED_MS));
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
