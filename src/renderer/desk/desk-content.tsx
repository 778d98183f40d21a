/*
 * Connects the desk's stores to the shared Desk component and puts the preparation line beneath
 * it. DeskContent decides whether there is a listing to show; JobDesk then turns listing, place,
 * activity and selection into props. Desk hands changes of directory, filter and selection to
 * store functions, and the new store values come back here as props. Opening files and citations
 * is left to the caller's two callbacks.
 */
import { Desk, type DeskProps } from "@kyr/agent-ui/files/desk.tsx";
import { PreparationSummary } from "@kyr/agent-ui/files/preparation.tsx";
import { selectionProps } from "@kyr/agent-ui/lib/request-scope.ts";
import { memo } from "react";
import { locationOf } from "../shared/job-location.ts";
import { selectedAgent, selectedAgentId, selectedIndexReport } from "../shared/selection.ts";
import { derive, useStore } from "../shared/store.ts";
import {
  deskAnswerId,
  deskNewPaths,
  deskNow,
  deskWorkingFiles,
  deskWorkingKind,
} from "./desk-activity.ts";
import {
  changeDeskDirectory,
  changeDeskFilter,
  deskListing,
  deskPlace,
  deskRoot,
  deskThumbnails,
  filesOf,
} from "./desk-listing.ts";
import { deskScope, deskScopes } from "./desk-selection.ts";
import { deskReveals } from "./use-desk.ts";

const rootLabel = derive([selectedAgent], (agent) => agent && locationOf(agent).label);

type DeskContentProps = Required<Pick<DeskProps, "onOpenFile" | "onCitationOpen">>;

/** The selected job's desk with its preparation line. It fills its parent's height and scrolls. */
export const DeskContent = memo(function DeskContent(props: DeskContentProps) {
  // Used as the key of JobDesk, so another job mounts a fresh desk and component state doesn't
  // carry over.
  const agentId = useStore(selectedAgentId);
  const isListed = useStore(deskListing) !== null;
  // A change of directory or filter doesn't unmount the desk, as deskListing then gives a
  // placeholder instead of null.
  if (!isListed) return null;
  return (
    <div className="flex h-full min-h-0 flex-1 flex-col p-4">
      <div className="relative -m-2 flex min-h-0 flex-1 flex-col overflow-y-auto p-2">
        <JobDesk key={agentId} {...props} />
      </div>
      <Preparation />
    </div>
  );
});

function JobDesk(props: DeskContentProps) {
  const listing = useStore(deskListing);
  const root = useStore(deskRoot);
  const { directory, filter } = useStore(deskPlace);
  const now = useStore(deskNow);
  const newPaths = useStore(deskNewPaths);
  const scope = useStore(deskScope);
  // When false, the spread below adds nothing and Desk gets no selection props.
  const isSelectable = useStore(deskScopes);
  // Citations count for unlisted documents too, so the folder counts are limited to these paths.
  const listed = new Set(filesOf(listing).map(({ path }) => path));
  // The keys are distinct documents: a file cited three times adds one to its folder's count. The
  // slash in the prefix below keeps `ab/x.pdf` out of folder `a`.
  const citedPaths = [...now.cited.keys()].filter((path) => listed.has(path));
  return (
    <Desk
      {...props}
      {...(isSelectable && selectionProps(scope, deskScope.update))}
      oneFileCard
      groups={listing?.groups ?? []}
      truncated={listing?.truncated}
      thumbnail={useStore(deskThumbnails)}
      navigation={{
        root: root ?? "",
        rootLabel: useStore(rootLabel),
        directory,
        filter,
        reveals: useStore(deskReveals),
        summary: listing?.summary,
        onDirectoryChange: changeDeskDirectory,
        onFilterChange: changeDeskFilter,
      }}
      workingFiles={useStore(deskWorkingFiles)}
      workingKind={useStore(deskWorkingKind)}
      answerKey={useStore(deskAnswerId)}
      stateOf={({ path }) => ({
        reading: now.reading.has(path),
        cited: now.cited.get(path),
        isNew: newPaths.has(path),
      })}
      citationsOf={({ path }) => now.citations.get(path) ?? []}
      folderCitedCount={(folder) =>
        citedPaths.filter((path) => path.startsWith(`${folder}/`)).length
      }
    />
  );
}

/**
 * Subscribes on its own, so a new report doesn't render the desk again.
 */
function Preparation() {
  return <PreparationSummary report={useStore(selectedIndexReport)} />;
}
