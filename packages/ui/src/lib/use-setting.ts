import { useEffect, useEffectEvent, useState } from "react";
import { errorMessage } from "./error-message.ts";
import { type RequestState, useRequest } from "./use-request.ts";

/** A record that the main process keeps, with the state of the form that changes it. */
export interface Setting<Value> extends RequestState {
  /** The last record received; null until the first one arrives. */
  value: Value | null;
  setValue(value: Value): void;
  /** Sends a change. Its reply replaces the record, and then `onChanged` is called. */
  change(send: () => Promise<Value>, onChanged?: (value: Value) => void): void;
}

interface SettingOptions<Value> {
  /** Called with the reply of the first read. */
  onRead?(value: Value): void;
  /** Formats a failure of the first read; `errorMessage` by default. */
  describeReadFailure?(error: unknown): string;
}

/** Reads a record when the component mounts, and sends one change of it at a time. */
export function useSetting<Value>(
  read: () => Promise<Value>,
  { onRead, describeReadFailure = errorMessage }: SettingOptions<Value> = {},
): Setting<Value> {
  const [value, setValue] = useState<Value | null>(null);
  const request = useRequest();

  const readFirst = useEffectEvent(async (signal: AbortSignal) => {
    try {
      const first = await read();
      if (signal.aborted) return;
      setValue(first);
      onRead?.(first);
    } catch (error) {
      if (!signal.aborted) request.setError(describeReadFailure(error));
    }
  });
  useEffect(() => {
    const mounted = new AbortController();
    void readFirst(mounted.signal);
    return () => mounted.abort();
  }, []);

  const change: Setting<Value>["change"] = (send, onChanged) =>
    request.run(async () => {
      const changed = await send();
      setValue(changed);
      onChanged?.(changed);
    });
  return { ...request, value, setValue, change };
}
