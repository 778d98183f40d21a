import { useCallback, useMemo, useState } from "react";
import { errorMessage } from "../../lib/error-message.ts";

/** Resolves to the names of the files that were added, or to nothing when none were chosen. */
export type DocumentAddition = Promise<
  { readonly fileNames: readonly string[] } | null | undefined
>;

/** The documents that were added to a job's folder since the last prompt. */
export interface AddedDocuments {
  /** In order of first arrival, each once. */
  readonly names: readonly string[];
  readonly adding: boolean;
  /** Why the last addition failed. It stays until the next one starts. */
  readonly error: string | undefined;
  readonly addDocuments: (operation: () => DocumentAddition) => Promise<void>;
  readonly clear: () => void;
}

/** Runs additions of documents and lists what they added. */
export function useAddedDocuments(): AddedDocuments {
  const [names, setNames] = useState<readonly string[]>([]);
  const [adding, setAdding] = useState(false);
  const [error, setError] = useState<string>();

  const addDocuments = useCallback(async (operation: () => DocumentAddition) => {
    setError(undefined);
    setAdding(true);
    try {
      const added = (await operation())?.fileNames ?? [];
      setNames((current) => [...new Set([...current, ...added])]);
    } catch (failure) {
      setError(errorMessage(failure));
    } finally {
      setAdding(false);
    }
  }, []);
  const clear = useCallback(() => setNames([]), []);

  return useMemo(
    () => ({ names, adding, error, addDocuments, clear }),
    [names, adding, error, addDocuments, clear],
  );
}
