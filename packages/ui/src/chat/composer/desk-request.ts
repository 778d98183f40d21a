import { frameDeskSelection } from "@kyr/agent-protocol/notice-frame.ts";
import type { DeskFolder } from "@kyr/desktop-protocol/results.ts";

/** Puts the selected files and folders in front of a request. Without any, the text is unchanged. */
export function scopeDeskRequest(
  text: string,
  files: readonly string[],
  folders: readonly string[],
): string {
  return frameDeskSelection(text, [...files, ...folders.map((folder) => `${folder}/`)]);
}

/** The text of a selected folder's chip, such as "contracts/ · 1,204+ documents". */
export function folderScopeLabel({ path, documentCount, countsTruncated }: DeskFolder): string {
  const count = `${documentCount.toLocaleString()}${countsTruncated ? "+" : ""}`;
  const noun = documentCount === 1 && !countsTruncated ? "document" : "documents";
  return `${path}/ · ${count} ${noun}`;
}
