import { useIpc } from "./ipc-context.tsx";
import { errorMessage } from "./lib/error-message.ts";

/** A function that opens a page in the person's browser. It clears a screen's error, and sets it on failure. */
export function useOpenLink(
  setError: (message: string | undefined) => void,
): (url: string) => void {
  const ipc = useIpc();
  return (url) => {
    setError(undefined);
    ipc.openExternalLink(url).catch((error) => setError(errorMessage(error)));
  };
}
