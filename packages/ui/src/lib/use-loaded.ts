import { useEffect, useEffectEvent, useState } from "react";
import { errorMessage } from "./error-message.ts";

/** Data that a screen reads when it is shown. */
export type Loaded<Value> =
  { kind: "loading" } | { kind: "loaded"; value: Value } | { kind: "error"; message: string };

/** The outcome of a read, as a promise that never rejects. */
export function toLoaded<Value>(read: Promise<Value>): Promise<Loaded<Value>> {
  return read.then(
    (value) => ({ kind: "loaded", value }),
    (error) => ({ kind: "error", message: errorMessage(error) }),
  );
}

/** Reads once, when the component mounts. A result that arrives after it has unmounted is dropped. */
export function useLoaded<Value>(read: () => Promise<Value>): Loaded<Value> {
  const [state, setState] = useState<Loaded<Value>>({ kind: "loading" });
  const start = useEffectEvent(read);
  useEffect(() => {
    let isMounted = true;
    void toLoaded(start()).then((result) => isMounted && setState(result));
    return () => {
      isMounted = false;
    };
  }, []);
  return state;
}
