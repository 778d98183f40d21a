import type { DeskSummary } from "@kyr/agent-ui/lib/desk-model.ts";
import type { ChatMessage } from "@kyr/desktop-protocol/records.ts";
import type { DeskFile, DeskListing } from "@kyr/desktop-protocol/results.ts";
import { reportIpcError } from "../shared/app-toasts.ts";
import { desktop } from "../shared/desktop.ts";
import { fsGeneration, selectedAgent, selectedAgentId } from "../shared/selection.ts";
import { createStore, derive, stopAll, watch } from "../shared/store.ts";
import { deskSelection } from "./desk-selection.ts";
import { deskWorkingPaths } from "./desk-state.ts";
import { deskMessages } from "./desk-transcript.ts";

/** How long after the first of a burst of file changes the desk is listed again. */
export const DESK_RELIST_DELAY_MS = 400;

/** Where in its folder the person looks at one job's desk. */
interface DeskQuery {
  agentId?: string;
  directory: string;
  filter: string;
}

/** Everything that a listing depends on. */
interface Question extends Required<DeskQuery> {
  root: string;
  documents: string[];
}

/** A listing, or its placeholder while the listing of another place is on its way. */
export type ShownListing = Omit<DeskListing, "summary"> & { summary?: DeskSummary };

const AT_ROOT: DeskQuery = { directory: "", filter: "" };

const query = createStore(AT_ROOT);

interface Answer {
  asked: Question;
  listing: DeskListing;
}

const accepted = createStore<Answer | undefined>(undefined);
/** The latest answer to a question without a filter. */
const unfiltered = createStore<Answer | undefined>(undefined);

/** The paths of the first unfiltered listing of each job and directory. */
const knownPaths = createStore<ReadonlyMap<string, ReadonlySet<string>>>(new Map());

/** The selected job's folder. One without a folder of its own has no desk until the agent may have written something. */
export const deskRoot = derive([selectedAgent, deskMessages], (agent, messages) => {
  const isEmpty = agent?.emptyWorkspace && !messages.some(hasToolCall);
  return isEmpty ? undefined : agent?.workspaceRoot;
});

function hasToolCall({ parts }: ChatMessage): boolean {
  return parts.some(({ kind }) => kind === "tool-call");
}

/** The directory and the filter of the selected job's desk. */
export const deskPlace = derive([query, selectedAgentId], (place, agentId) =>
  place.agentId === agentId ? place : AT_ROOT,
);

const question = derive(
  [selectedAgentId, deskRoot, deskPlace, deskMessages, deskSelection],
  (agentId, root, { directory, filter }, messages, selected): Question | undefined => {
    if (agentId === undefined || root === undefined) return undefined;
    const documents = deskWorkingPaths(messages, selected, root);
    return { agentId, root, directory, filter, documents };
  },
  (a, b) => JSON.stringify(a) === JSON.stringify(b),
);

const acceptedForRoot = derive([accepted, deskRoot], (answer, root) =>
  answer?.asked.root === root ? answer : undefined,
);

/** The listing to show; null until the first one of the selected job's folder has arrived. */
export const deskListing = derive(
  [acceptedForRoot, deskPlace],
  (answer, { directory, filter }): ShownListing | null => {
    if (!answer) return null;
    const { asked, listing } = answer;
    if (asked.directory === directory && asked.filter === filter) return listing;
    const summary = asked.directory === directory ? listing.summary : undefined;
    return { groups: [], truncated: false, workingFiles: listing.workingFiles, summary };
  },
);

/** Whether the desk is worth showing. It stays for a person who has navigated or filtered it empty. */
export const deskHasFiles = derive([acceptedForRoot, deskPlace], (answer, place) => {
  if (!answer) return false;
  const { groups, summary } = answer.listing;
  return groups.length > 0 || summary.documentCount > 0 || place.directory + place.filter !== "";
});

/**
 * The files that the desk knows by name: those on screen, those of the same directory that the filter hides, and
 * the working files.
 */
export const deskFiles = derive(
  [deskListing, unfiltered, deskRoot, deskPlace],
  (shown, whole, root, { directory }): DeskFile[] => {
    const isHere = whole?.asked.root === root && whole?.asked.directory === directory;
    return [...filesOf(isHere ? whole.listing : null), ...filesOf(shown)];
  },
);

/** The files that the directory on screen had when it was first listed for the selected job. */
export const deskKnownPaths = derive([knownPaths, selectedAgentId, deskPlace], (known, id, place) =>
  known.get(knownPathsKey(id, place.directory)),
);

/** Shows a directory of a job's desk, without a filter. */
export function changeDeskDirectory(directory: string, agentId = selectedAgentId.get()): void {
  query.set({ agentId, directory, filter: "" });
}

/** Filters the directory on screen by name. */
export function changeDeskFilter(filter: string): void {
  query.set({ agentId: selectedAgentId.get(), directory: deskPlace.get().directory, filter });
}

/** The thumbnail of a file that was listed or checked, as a data URL. */
export function deskThumbnail(absolutePath: string): Promise<string> {
  return desktop().documentThumbnail(absolutePath);
}

/** The same for the selected job's desk. It is a new function whenever the files may have changed. */
export const deskThumbnails = derive(
  [accepted],
  (_answer) => (absolutePath: string) => deskThumbnail(absolutePath),
);

/** The working files of a listing, then the files of its groups. */
export function filesOf(listing: ShownListing | null): DeskFile[] {
  if (!listing) return [];
  return [...(listing.workingFiles ?? []), ...listing.groups.flatMap(({ files }) => files)];
}

/** The paths of the files that exist. */
export function presentPaths(files: readonly DeskFile[]): string[] {
  return files.flatMap(({ path, missing }) => (missing ? [] : path));
}

/** Keeps the listing up to date with the place on screen and with the disk. Returns its stop function. */
export function followDeskListing(): () => void {
  let requestCount = 0;
  let relist: ReturnType<typeof setTimeout> | undefined;

  async function list(): Promise<void> {
    const asked = question.get();
    const request = ++requestCount;
    if (!asked) return;
    try {
      const listing = await requestListing(asked);
      if (request === requestCount) accept(asked, listing);
    } catch (error) {
      if (request === requestCount) reportIpcError("deskListing", error);
    }
  }

  function relistSoon(): void {
    if (fsGeneration.get() === 0) return;
    relist ??= setTimeout(() => {
      relist = undefined;
      void list();
    }, DESK_RELIST_DELAY_MS);
  }

  return stopAll(
    selectedAgentId.subscribe(() => query.set(deskPlace.get())),
    watch(question, list),
    fsGeneration.subscribe(relistSoon),
    () => {
      requestCount++;
      clearTimeout(relist);
    },
  );
}

function requestListing({ root, directory, filter, documents }: Question): Promise<DeskListing> {
  if (documents.length > 0) return desktop().deskListing(root, { directory, filter, documents });
  if (directory === "" && filter === "") return desktop().deskListing(root);
  return desktop().deskListing(root, { directory, filter });
}

function accept(asked: Question, listing: DeskListing): void {
  const key = knownPathsKey(asked.agentId, asked.directory);
  if (asked.filter === "" && !knownPaths.get().has(key)) {
    knownPaths.update((known) => new Map(known).set(key, new Set(presentPaths(filesOf(listing)))));
  }
  if (asked.filter === "") unfiltered.set({ asked, listing });
  accepted.set({ asked, listing });
}

function knownPathsKey(agentId: string | undefined, directory: string): string {
  return JSON.stringify([agentId, directory]);
}
