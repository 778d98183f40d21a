import { Transcript } from "@kyr/agent-ui/chat/use-transcript.ts";
import type { ChatMessage } from "@kyr/desktop-protocol/records.ts";
import { agents, indexReports } from "./jobs.ts";
import { createStore, derive, type ReadableStore } from "./store.ts";

/** The job on screen. Only `jobs/navigation` changes it. */
export const selectedAgentId = createStore<string | undefined>(undefined);

/** The selected job's record. It is absent for a moment after the job was created. */
export const selectedAgent = derive([agents, selectedAgentId], (list, agentId) =>
  list.find(({ id }) => id === agentId),
);

/** How far the selected job's documents are prepared. */
export const selectedIndexReport = derive([indexReports, selectedAgentId], (reports, agentId) =>
  agentId === undefined ? undefined : reports.get(agentId),
);

/** Counts the file changes that were seen in the folder of whichever job was selected. */
export const fsGeneration = createStore(0);

const followed = new Transcript(undefined);

/** The operations on the selected job's transcript. Changes that name another job are dropped. */
export const transcript: Omit<ReturnType<Transcript["read"]>, "messages"> = followed.read();

/** The selected job's messages. They change with every streamed word: derive what a pane needs. */
export const chatMessages: ReadableStore<readonly ChatMessage[]> = {
  get: () => followed.read().messages,
  subscribe: followed.subscribe,
};

// Listening first, so that no other listener sees a job with the messages of the one before it.
selectedAgentId.subscribe(() => transcript.follow(selectedAgentId.get()));
