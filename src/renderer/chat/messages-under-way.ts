import { createStore, useStore } from "../shared/store.ts";

/** The jobs that messages are on their way to, once for each message. */
const recipients = createStore<readonly string[]>([]);

/** Runs what brings a message to a job's agent. The job's chat is busy until the agent has taken it. */
export async function whileSending<Result>(
  agentId: string,
  send: () => Promise<Result>,
): Promise<Result> {
  recipients.update((ids) => [...ids, agentId]);
  try {
    return await send();
  } finally {
    recipients.update((ids) => ids.toSpliced(ids.indexOf(agentId), 1));
  }
}

/** Whether a message is on its way to the job's agent, whose turn is about to begin. */
export function useIsSending(agentId: string): boolean {
  return useStore(recipients).includes(agentId);
}
