import type { DocumentIndexReport } from "@kyr/agent-protocol/live-document.ts";
import type { AgentDescriptor, InboxItem } from "@kyr/desktop-protocol/records.ts";
import { createStore, derive } from "./store.ts";

/** All jobs, in the order of the first listing, with later ones at the end. */
export const agents = createStore<readonly AgentDescriptor[]>([]);

/** The ids of all jobs. */
export const jobIds = derive(
  [agents],
  (all) => all.map(({ id }) => id),
  (previous, next) => previous.join() === next.join(),
);

/** Whether the jobs have been listed. Until then nobody can say that there are none. */
export const areAgentsListed = createStore(false);

/** What the jobs need the person's attention for. */
export const inboxItems = createStore<readonly InboxItem[]>([]);

/** How far the documents of each job are prepared for its agent, by job id. */
export const indexReports = createStore<ReadonlyMap<string, DocumentIndexReport>>(new Map());

/** The job with this id, if it is listed. */
export function findAgent(agentId: string): AgentDescriptor | undefined {
  return agents.get().find(({ id }) => id === agentId);
}

/** Returns the list with the job in place of its older record, or at the end if it is new. */
export function upsertAgent(
  list: readonly AgentDescriptor[],
  agent: AgentDescriptor,
): AgentDescriptor[] {
  const index = list.findIndex(({ id }) => id === agent.id);
  return index === -1 ? [...list, agent] : list.with(index, agent);
}
