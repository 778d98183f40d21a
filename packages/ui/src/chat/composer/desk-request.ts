import { frameDeskSelection } from "@kyr/agent-protocol/notice-frame.ts";

/** A folder that is selected on the desk. */
export interface SelectedFolder {
  readonly path: string;
  readonly documentCount: number;
  /** The folder holds more documents than were counted. */
  readonly countsTruncated: boolean;
}

/** Puts the selected files and folders in front of a request. Without any, the text is unchanged. */
export function scopeDeskRequest(
  text: string,
  files: readonly string[],
  folders: readonly string[],
): string {
  return frameDeskSelection(text, [...files, ...folders.map((folder) => `${folder}/`)]);
}

/** The text of a selected folder's chip, such as "contracts/ · 1,204+ documents". */
export function folderScopeLabel({ path, documentCount, countsTruncated }: SelectedFolder): string {
  const count = `${documentCount.toLocaleString()}${countsTruncated ? "+" : ""}`;
  const noun = documentCount === 1 && !countsTruncated ? "document" : "documents";
  return `${path}/ · ${count} ${noun}`;
}
