import type { AgentDescriptor } from "@kyr/desktop-protocol/records.ts";

/** The words for a job's state. */
const STATE_LABEL = {
  working: "working",
  idle: "waiting for you",
  "needs-input": "needs input",
  done: "done",
  error: "error",
} as const;

/** The headings of the inbox's bands, in their order. */
export const BAND_LABEL = {
  "needs-you": "Needs you",
  working: "Working",
  recent: "Recent",
} as const;

/** A group of jobs by what they need. */
export type Band = keyof typeof BAND_LABEL;

/** The words for a job's state, also when it is not running. */
export function stateLabel({ status, state }: AgentDescriptor): string {
  if (status === "disappeared") return "no longer available";
  return state ? STATE_LABEL[state] : "resumable";
}

/** Whether a job's title contains the search text, in any letter case. */
export function matches({ title }: AgentDescriptor, query: string): boolean {
  return title.toLowerCase().includes(query.trim().toLowerCase());
}

/** 1 for the jobs that stand last in their band, 0 for the others. */
function rankInBand({ status, state }: AgentDescriptor): number {
  return status === "disappeared" || state === "error" ? 1 : 0;
}

/** The jobs by rank, then the latest activity first. Equal ones keep their order. */
function sortAgents(agents: readonly AgentDescriptor[]): AgentDescriptor[] {
  return agents.toSorted(
    (a, b) => rankInBand(a) - rankInBand(b) || b.lastActivityAt - a.lastActivityAt,
  );
}

/** The band in which a job is listed. */
function bandOf({ status, state }: AgentDescriptor): Band {
  if (status === "disappeared") return "recent";
  if (state === "needs-input" || state === "error") return "needs-you";
  return state === "working" ? "working" : "recent";
}

/** The bands that have jobs, each with its jobs in order. */
export function groupAgents(agents: readonly AgentDescriptor[]) {
  const byBand = Map.groupBy(sortAgents(agents), bandOf);
  return (Object.keys(BAND_LABEL) as Band[]).flatMap((band) => {
    const members = byBand.get(band);
    return members ? [{ band, agents: members }] : [];
  });
}
