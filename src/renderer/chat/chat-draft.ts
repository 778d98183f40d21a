import { createDraft } from "@kyr/agent-ui/lib/draft.ts";

/** The unsent text of the docked chat. It stays through a change of job and a visit to the settings. */
export const chatDraft = createDraft();
