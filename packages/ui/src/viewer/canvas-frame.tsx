import { type CanvasMessage, parseCanvasMessage } from "@kyr/desktop-protocol/canvas-messages.ts";
import { useEffectEvent, useLayoutEffect, useRef } from "react";

interface CanvasFrameProps {
  readonly url: string;
  readonly title: string;
  /** Receives the well-formed messages of this frame's own window. */
  readonly onMessage: (message: CanvasMessage) => void;
}

/** A page that the agent wrote, in a sandboxed frame with an origin of its own. */
export function CanvasFrame({ url, title, onMessage }: CanvasFrameProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const receive = useEffectEvent(({ source, data }: MessageEvent) => {
    if (!source || source !== frame.current?.contentWindow) return;
    const message = parseCanvasMessage(data);
    if (message) onMessage(message);
  });
  useLayoutEffect(() => {
    const listener = (event: MessageEvent) => receive(event);
    window.addEventListener("message", listener);
    return () => window.removeEventListener("message", listener);
  }, []);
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
