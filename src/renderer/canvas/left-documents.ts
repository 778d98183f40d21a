import { documentKey } from "@kyr/agent-ui/viewer/shared/canvas.ts";
import { forgetOtherTexts, forgetTexts } from "@kyr/agent-ui/viewer/text/left-texts.ts";
import { authStatus } from "../shared/account-status.ts";
import { reportAs } from "../shared/app-toasts.ts";
import { desktop } from "../shared/desktop.ts";
import { jobIds } from "../shared/jobs.ts";
import { stopAll } from "../shared/store.ts";
import { documentTabs } from "./canvas-store.ts";

/**
 * Keeps the history of each document that has had a tab, until its job is deleted. Everything is saved at
 * once, so who has deleted a text by mistake and closed its tab can take that back only there.
 */
export function keepWhatTabsLeave(): () => void {
  const documents = new Map<string, [agentId: string, docPath: string]>();
  const update = () => {
    for (const [key, [agentId]] of documents) {
      if (!jobIds.get().includes(agentId)) documents.delete(key);
    }
    for (const { agentId, docPath } of documentTabs.get()) {
      documents.set(documentKey({ docPath }, agentId), [agentId, docPath]);
    }
    forgetOtherTexts(new Set(documents.keys()));
    desktop()
      .setDocumentTabs([...documents.values()])
      .catch(reportAs("setDocumentTabs"));
  };
  return stopAll(documentTabs.subscribe(update), jobIds.subscribe(update));
}

/** Forgets the texts that were left, with all that was ever deleted from them, when another person signs in. */
export function keepTextsToTheirPerson(): () => void {
  const signedIn = () => authStatus.get()?.identity?.email;
  let person = signedIn();
  return authStatus.subscribe(() => {
    const next = signedIn() ?? person;
    if (next !== person) forgetTexts();
    person = next;
  });
}
