/** The files of one kept copy, in a folder of its own: the document's path, and the document. */
export const ORIGIN = "origin.txt";
export const CONTENT = "content";

/** What the thread is to do with the folder of one copy. Without content, the folder goes. */
export interface CopyTask {
  id: number;
  place: string;
  content?: { origin: string; bytes: Uint8Array };
}

/** The thread's reply. `error` says why the task has failed. */
export interface CopyReply {
  id: number;
  error?: string | undefined;
}
