/*
 * Draws the sidebar's job list. Each render filters the jobs by the search text, groups the
 * matches into bands and gives every row its own inbox items. The search text is the only state
 * here; jobs, items and selection come from the host, and selecting or deleting goes straight back
 * to it. A visually hidden live region next to the list announces unread jobs, whether or not the
 * search shows them.
 */
import type { AgentDescriptor, InboxItem } from "@kyr/desktop-protocol/records.ts";
import { useState } from "react";
import { ScrollArea } from "../components/scroll-area.tsx";
import { OutlineGlyph } from "../files/outline-glyph.tsx";
import { SearchField } from "../files/search-field.tsx";
import { AgentRow } from "./agent-row.tsx";
import { BAND_LABEL, type Band, groupAgents, matches, stateLabel } from "./inbox-model.ts";

const TRAY = "M3.5 13.5 6 5.5h12l2.5 8v5h-17zM3.5 13.5h5l1.25 2.25h4.5l1.25-2.25h5";

interface InboxProps {
  agents: readonly AgentDescriptor[];
  items: readonly InboxItem[];
  /**
   * Undefined when no job is open; then no row is marked and no job is held back from the
   * announcements.
   */
  selectedId?: string;
  onSelect: (agentId: string) => void;
  onDelete: (agentId: string) => void;
}

/** The sidebar's list of jobs, in bands by what they need, with a search by title. */
export function Inbox({ agents, items, selectedId, onSelect, onDelete }: InboxProps) {
  const [query, setQuery] = useState("");
  // Both conditions are needed. If the last job goes during a search, the field must stay so that
  // its text can still be cleared.
  if (agents.length === 0 && query === "") return <EmptyInbox />;

  // Filtering comes before grouping, so a band without a match vanishes together with its heading.
  const bands = groupAgents(agents.filter((agent) => matches(agent, query)));
  // Groups the items once for all rows. A job without items gets undefined, which the row accepts.
  const itemsByAgent = Map.groupBy(items, ({ agentId }) => agentId);
  return (
    <div className="flex h-full min-h-0 flex-1 flex-col">
      <UnreadAnnouncement agents={agents.filter(({ id }) => id !== selectedId)} />
      <SearchField label="Search tasks" value={query} onChange={setQuery} className="mx-3 mb-1" />
      {bands.length === 0 ? (
        <p role="status" className="wrap-anywhere px-5 py-4 text-muted-foreground text-xs">
          No tasks match “{query.trim()}”.
        </p>
      ) : (
        <ScrollArea className="min-h-0 flex-1 px-3 pb-3">
          {bands.map(({ band, agents: members }) => (
            <section key={band} aria-label={BAND_LABEL[band]}>
              <BandLabel band={band} />
              <ul className="flex flex-col gap-px">
                {members.map((agent) => (
                  <AgentRow
                    key={agent.id}
                    agent={agent}
                    items={itemsByAgent.get(agent.id)}
                    selected={agent.id === selectedId}
                    onSelect={onSelect}
                    onDelete={onDelete}
                  />
                ))}
              </ul>
            </section>
          ))}
        </ScrollArea>
      )}
    </div>
  );
}

/** Tells screen readers of each job that has ended its turn, or asks something, while the person was elsewhere. */
function UnreadAnnouncement({ agents }: Pick<InboxProps, "agents">) {
  // Any state but "working" counts, including none at all. The region is rendered even when this
  // is empty, because screen readers announce changes to a live region that already exists. It is
  // not atomic, so a new paragraph can be read without repeating the others.
  const unread = agents.filter(({ seen, state }) => !seen && state !== "working");
  return (
    <div role="status" aria-atomic={false} className="sr-only">
      {unread.map((agent) => (
        <p key={agent.id}>{`“${agent.title}”: ${stateLabel(agent)}`}</p>
      ))}
    </div>
  );
}

/** The heading of one band. */
function BandLabel({ band }: { band: Band }) {
  const tone = band === "needs-you" ? "text-brand" : "text-muted-foreground";
  return (
    <h2 className={`px-2.5 pt-4 pb-1.5 font-semibold text-[11px] uppercase tracking-wider ${tone}`}>
      {BAND_LABEL[band]}
    </h2>
  );
}

function EmptyInbox() {
  return (
    <div className="flex h-full flex-1 flex-col items-center justify-center px-4 pb-10 low-window:pb-0 text-center text-muted-foreground">
      <OutlineGlyph outline={TRAY} className="mb-2 size-7 low-window:hidden" />
      <p className="font-medium text-sm">No tasks yet.</p>
      <p className="mt-0.5 text-xs">Start one and it appears here.</p>
    </div>
  );
}
