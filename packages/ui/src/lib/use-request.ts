import { useEffect, useRef, useState } from "react";
import { errorMessage } from "./error-message.ts";

/** The state of a form that sends one request at a time. */
export interface RequestState {
  pending: boolean;
  /** The message of the last failure, until the next request starts. */
  error: string | undefined;
  setError(message: string | undefined): void;
  /** Runs the work and records its failure. Does nothing while earlier work is running. */
  run(work: () => Promise<unknown>): void;
}

/**
 * Tracks the requests of one form. A control that is disabled during a request loses the focus, and
 * gets it back afterwards unless the person has moved on.
 */
export function useRequest(): RequestState {
  const [pending, setPending] = useState(false);
  const [error, setError] = useState<string>();
  const isRunning = useRef(false);
  const initiator = useRef<Element>(null);

  useEffect(() => {
    if (pending) return;
    const control = initiator.current;
    initiator.current = null;
    const isLost = document.hasFocus() && document.activeElement === document.body;
    if (control instanceof HTMLElement && isLost) control.focus();
  }, [pending]);

  async function run(work: () => Promise<unknown>) {
    if (isRunning.current) return;
    isRunning.current = true;
    initiator.current = document.activeElement;
    setPending(true);
    setError(undefined);
    try {
      await work();
    } catch (failure) {
      setError(errorMessage(failure));
    }
    isRunning.current = false;
    setPending(false);
  }

  return { pending, error, setError, run };
}
