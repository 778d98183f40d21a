import type { DeskFile, DeskListing } from "@kyr/desktop-protocol/results.ts";
import { NOTHING_SELECTED, type RequestScope } from "../lib/request-scope.ts";
import type { WorkspaceChoice } from "./start-screen-props.ts";

/** The question that comes with the sample agreement. */
export const SAMPLE_QUESTION = "How much notice do we need to give to end this agreement?";

/** The longest title that a request gives its job, in UTF-16 code units. */
const TITLE_MAX_LENGTH = 80;

/** What the person has gathered for a new job. A folder, documents and the sample exclude each other. */
export interface StartState {
  /** What the request says until the person has written one. */
  suggestedRequest: string;
  /** The chosen folder; empty without one. */
  folder: string;
  /** The subfolder and the name filter of the folder's desk. */
  directory: string;
  filter: string;
  /** The listing of exactly that place, once it has arrived. */
  folderDesk?: DeskListing;
  /** Absolute paths, in the order added. */
  documents: readonly string[];
  sampleState: "idle" | "loading" | "ready" | "failed";
  /** The folder chooser is open. */
  browsing: boolean;
  /** How many additions of documents are under way. */
  pendingChecks: number;
  /** Why the last addition or listing failed. */
  dropError?: string;
  scope: RequestScope;
  previewing?: DeskFile;
  /** How often Enter was pressed while something was missing. */
  refusedPresses: number;
}

/** The fields to change, or a function that finds them from the latest state. */
export type StartChange = Partial<StartState> | ((state: StartState) => Partial<StartState>);

/** The state of a screen that has just opened. */
export function initialStartState(initialDocument?: string): StartState {
  return {
    suggestedRequest: "",
    folder: "",
    directory: "",
    filter: "",
    documents: initialDocument === undefined ? [] : [initialDocument],
    sampleState: "idle",
    browsing: false,
    pendingChecks: 0,
    scope: NOTHING_SELECTED,
    refusedPresses: 0,
  };
}

/** Applies a change, and drops whatever belonged to what is no longer on the desk. */
export function changeStartState(previous: StartState, change: StartChange): StartState {
  const next = { ...previous, ...(typeof change === "function" ? change(previous) : change) };
  if (next.folder !== previous.folder) {
    Object.assign(next, { directory: "", filter: "", scope: NOTHING_SELECTED });
  } else if (next.folder === "" && next.documents !== previous.documents) {
    const files = new Set([...next.scope.files].filter((path) => next.documents.includes(path)));
    next.scope = { ...next.scope, files };
  }
  if ((["folder", "directory", "filter"] as const).some((key) => next[key] !== previous[key])) {
    next.folderDesk = undefined;
  }
  if (deskKey(next) !== deskKey(previous)) {
    Object.assign(next, { previewing: undefined, refusedPresses: 0 });
  }
  return next;
}

function deskKey({ documents, folder }: StartState): string {
  return documents.join("\n") || folder;
}

/** What keeps the job from being started, as a sentence for the person. */
export function missingOf({ pendingChecks }: StartState, request: string): string | undefined {
  if (pendingChecks > 0) return "Checking your documents…";
  if (request.trim() === "") return "Nothing to start yet — describe the task in the box first.";
  return undefined;
}

/** What the job would work on if it were started now. */
export function workspaceChoiceOf({ sampleState, documents, folder }: StartState): WorkspaceChoice {
  if (sampleState === "ready") return { sampleAgreement: true };
  if (documents.length > 0) return { documents: [...documents] };
  return folder === "" ? { empty: true } : { folder };
}

/** Removes the sample with its question. */
export const WITHOUT_SAMPLE: Partial<StartState> = { sampleState: "idle", suggestedRequest: "" };

/** Puts checked documents on the desk, unless a folder was chosen while they were being checked. */
export function withDocuments(state: StartState, paths: readonly string[]): Partial<StartState> {
  return (
    refuseIntoFolder(state) ?? {
      ...WITHOUT_SAMPLE,
      documents: [...new Set([...state.documents, ...paths])],
    }
  );
}

/** The refusal of an addition while a folder is chosen; undefined when documents may be added. */
export function refuseIntoFolder({ folder }: StartState): Partial<StartState> | undefined {
  if (folder === "") return undefined;
  return {
    dropError: `This task works in the folder ${folder}, so a document cannot be added to it on its own. Put the document in that folder instead.`,
  };
}

/** The title of a job: the first line of its request, cut with "…" when it is too long. */
export function deriveJobTitle(message: string): string {
  const [line = ""] = message.trim().split("\n", 1);
  if (line.length <= TITLE_MAX_LENGTH) return line;
  // The cut must not leave half of a surrogate pair.
  return `${line.slice(0, TITLE_MAX_LENGTH - 1).replace(/\p{Surrogate}$/u, "")}…`;
}
