import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import { keepDraft } from "../chat/kept-draft.ts";
import { composerGeneration, unsentRequest } from "../shared/screens.ts";
import { selectedAgentId } from "../shared/selection.ts";
import { createStore, stopAll } from "../shared/store.ts";

/** What the new-task composer holds. Its own text goes with its screen. */
const draft = createStore("");

/** Takes each new text of the composer. */
export const noteNewTaskDraft = draft.set;

/** Has the next new-task composer start with what this one holds, unless the person has left it. */
export function handOnNewTaskDraft(): void {
  if (draft.get() !== "") unsentRequest.set(draft.get());
}

/** Keeps the composer's text for the next window, until the person starts or leaves the new task. */
export function keepNewTaskDraft(ipc: DesktopClient): () => void {
  const discard = () => draft.set("");
  const restore = (text: string) => {
    draft.set(text);
    handOnNewTaskDraft();
  };
  return stopAll(
    keepDraft(ipc, "new-task", { read: draft.get, subscribe: draft.subscribe, set: restore }),
    composerGeneration.subscribe(discard),
    selectedAgentId.subscribe(() => selectedAgentId.get() !== undefined && discard()),
  );
}
