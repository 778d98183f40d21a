import { useMemo, useRef } from "react";
import type { ChatComposerProps } from "./composer/chat-composer-region.tsx";
import type { MessageHandlers } from "./messages/message-block.tsx";

type Handlers = Pick<ChatComposerProps, "onSend" | "onStop"> &
  Pick<MessageHandlers, "onDecision" | "onEditMessage">;

/**
 * Wraps callbacks so that they move the focus to the text area inside `composerRef`. Their controls
 * are removed or disabled when pressed, which would otherwise lose the focus.
 */
export function useReturnToComposer(handlers: Handlers) {
  const { onSend, onStop, onDecision, onEditMessage } = handlers;
  const composerRef = useRef<HTMLDivElement>(null);
  const returning = useMemo((): Handlers => {
    const wrap =
      <Args extends unknown[]>(handler: (...args: Args) => void) =>
      (...args: Args) => {
        composerRef.current?.querySelector("textarea")?.focus();
        handler(...args);
      };
    return {
      onSend: wrap(onSend),
      onDecision: wrap(onDecision),
      onStop: onStop && wrap(onStop),
      onEditMessage: onEditMessage && wrap(onEditMessage),
    };
  }, [onSend, onStop, onDecision, onEditMessage]);
  return { composerRef, returning };
}
