import { scopeDeskRequest } from "@kyr/agent-ui/chat/composer/desk-request.ts";
import {
  NOTHING_SELECTED,
  type RequestScope,
  withoutPath,
} from "@kyr/agent-ui/lib/request-scope.ts";
import { createStore, derive } from "../shared/store.ts";

/** The files and folders that the person has selected on the selected job's desk. */
export const deskScope = createStore<RequestScope>(NOTHING_SELECTED);

/** Whether the desk can be selected from, which it can while the chat is docked beside it. */
export const deskScopes = createStore(true);

/** The paths of the selected files, in the order selected. */
export const deskSelection = derive([deskScope], ({ files }) => files);

/** The selected folders by path, in the order selected. */
export const deskFolderSelection = derive([deskScope], ({ folders }) => folders);

/** Empties both selections. */
export function clearDeskSelection(): void {
  deskScope.set(NOTHING_SELECTED);
}

/** Takes one file or folder out of the selection. */
export function removeFromDeskSelection(path: string): void {
  deskScope.update((scope) => withoutPath(scope, path));
}

/** Frames a prompt with the selection, which it uses up. Without one it returns the same text. */
export function scopePrompt(text: string): string {
  const { files, folders } = deskScope.get();
  clearDeskSelection();
  return scopeDeskRequest(text, [...files], [...folders.keys()]);
}
