import { useMemo, useRef } from "react";
import type { ChatComposerProps } from "./composer/chat-composer-region.tsx";
import type { MessageHandlers } from "./messages/message-block.tsx";

type Handlers = Pick<ChatComposerProps, "onSend" | "onStop"> &
  Pick<MessageHandlers, "onDecision" | "onEditMessage">;

/**
 * The controls behind these callbacks go away or are disabled once they are pressed, and would take
 * the keyboard with them. The returned callbacks put it into the text area inside `composerRef`.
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
