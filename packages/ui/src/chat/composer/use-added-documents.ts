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

/** Runs additions of documents and lists what they added. The list belongs to one job. */
export function useAddedDocuments(jobId: string): AddedDocuments {
  const [list, setList] = useState({ jobId, names: [] as readonly string[] });
  const [adding, setAdding] = useState(false);
  const [error, setError] = useState<string>();
  if (list.jobId !== jobId) setList({ jobId, names: [] });

  const addDocuments = useCallback(
    async (operation: () => DocumentAddition) => {
      setError(undefined);
      setAdding(true);
      try {
        const added = (await operation())?.fileNames ?? [];
        // By now the window may show another job, whose folder doesn't hold these files.
        setList((current) =>
          current.jobId === jobId
            ? { jobId, names: [...new Set([...current.names, ...added])] }
            : current,
        );
      } catch (failure) {
        setError(errorMessage(failure));
      } finally {
        setAdding(false);
      }
    },
    [jobId],
  );
  const clear = useCallback(() => setList((current) => ({ ...current, names: [] })), []);

  return useMemo(
    () => ({ names: list.names, adding, error, addDocuments, clear }),
    [list, adding, error, addDocuments, clear],
  );
}
