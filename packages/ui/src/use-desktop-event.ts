import type { DesktopEvent, DesktopEventType } from "@kyr/desktop-protocol/events.ts";
import { useEffect, useEffectEvent } from "react";
import { useIpc } from "./ipc-context.tsx";

type EventOfType<Type> = Extract<DesktopEvent, { type: Type }>;

/** Calls the listener for each desktop event of one type, while the component is mounted. */
export function useDesktopEvent<Type extends DesktopEventType>(
  type: Type,
  listener: (event: EventOfType<Type>) => void,
): void {
  const ipc = useIpc();
  const onEvent = useEffectEvent((event: DesktopEvent) => {
    if (event.type === type) listener(event as EventOfType<Type>);
  });
  useEffect(() => ipc.on((event) => onEvent(event)), [ipc]);
}
