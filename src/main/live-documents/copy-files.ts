/** The files of one kept copy, in a folder of its own: the paths of its origin, and the document. */
export const ORIGIN = "origin.txt";
export const WORKSPACE = "workspace.txt";
export const CONTENT = "content";

/** The absolute path of a document, and of the workspace that it may not lead out of. */
export interface CopyOrigin {
  path: string;
  root: string;
}

/** What the thread is to do with the folder of one copy. Without content, the folder goes. */
export interface CopyTask {
  id: number;
  place: string;
  content?: { origin: CopyOrigin; bytes: Uint8Array };
}

/** The thread's reply. `error` says why the task has failed. */
export interface CopyReply {
  id: number;
  error?: string | undefined;
}
