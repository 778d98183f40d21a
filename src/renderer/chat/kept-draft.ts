import { createDraft, type Draft } from "@kyr/agent-ui/lib/draft.ts";
import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";

/**
 * Puts back what a composer held when the page or the app last ended, and from then on has the main
 * process keep each change. Returns the function that stops it.
 */
export function keepDraft(
  ipc: DesktopClient,
  composer: string,
  draft: Pick<Draft, "read" | "set" | "subscribe">,
): () => void {
  let kept = draft.read();
  let isFollowed = true;
  ipc.readDraft(composer).then((text) => {
    if (!isFollowed || text === "" || draft.read() !== "") return;
    kept = text;
    draft.set(text);
  }, logFailure);
  const unsubscribe = draft.subscribe(() => {
    const text = draft.read();
    if (text === kept) return;
    kept = text;
    ipc.keepDraft(composer, text).catch(logFailure);
  });
  return () => {
    isFollowed = false;
    unsubscribe();
  };
}

const keptDrafts = new WeakMap<DesktopClient, Map<string, Draft>>();

/** The kept draft of this composer, which is the same one as long as the page lives. */
export function keptDraft(ipc: DesktopClient, composer: string): Draft {
  const drafts = keptDrafts.get(ipc) ?? new Map<string, Draft>();
  keptDrafts.set(ipc, drafts);
  const known = drafts.get(composer);
  if (known) return known;
  const draft = createDraft();
  drafts.set(composer, draft);
  keepDraft(ipc, composer, draft);
  return draft;
}

/** Only logged: the text is still in its field, and a toast for each key would hide it. */
function logFailure(error: unknown): void {
  console.error("a draft can't be kept:", error);
}
