import type { DeskFile } from "@kyr/desktop-protocol/results.ts";
import { selectedAgent } from "../shared/selection.ts";
import { derive } from "../shared/store.ts";
import {
  deskFiles,
  deskKnownPaths,
  deskListing,
  deskPlace,
  deskRoot,
  presentPaths,
} from "./desk-listing.ts";
import { deskActivity, latestAnswer, wasCutShort } from "./desk-state.ts";
import { deskMessages } from "./desk-transcript.ts";

const deskPaths = derive([deskFiles], presentPaths);

const isIdle = derive([selectedAgent], (agent) => agent?.state === "idle");

/** What the selected job's whole transcript says about its documents. */
export const deskNow = derive([deskMessages, deskPaths, deskRoot], deskActivity);

/** The messages of the latest answer. */
export const deskAnswer = derive([deskMessages], latestAnswer);

/** The first message of the latest answer; empty before there is one. */
export const deskAnswerId = derive([deskAnswer], ([first]) => first?.id ?? "");

/** Whether the latest answer has ended well, with no document still being read. */
export const deskWorkingKind = derive(
  [isIdle, deskAnswer, deskPaths, deskRoot],
  (idle, answer, paths, root) =>
    idle && !wasCutShort(answer) && deskActivity(answer, paths, root).reading.size === 0
      ? "answered"
      : "answering",
);

/** The listed documents that the job has used, in order. One that is gone stays only if it is cited. */
export const deskWorkingFiles = derive([deskNow, deskFiles], (now, files): DeskFile[] => {
  const byPath = new Map(files.map((file) => [file.path, file]));
  return now.used
    .flatMap((path) => byPath.get(path) ?? [])
    .filter(({ path, missing }) => !missing || now.cited.has(path));
});

/** The loose files that have appeared since their directory was first listed; none under a filter. */
export const deskNewPaths = derive(
  [deskListing, deskKnownPaths, deskPlace],
  (listing, known, { filter }): ReadonlySet<string> => {
    if (!listing || !known || filter !== "") return new Set();
    const loose = listing.groups.flatMap(({ folder, files }) => (folder ? [] : files));
    return new Set(loose.map(({ path }) => path)).difference(known);
  },
);
