import type { DocumentVersion } from "@kyr/desktop-protocol/results.ts";
import { useEffect, useEffectEvent, useState } from "react";
import { errorMessage } from "../lib/error-message.ts";
import type { MountReport } from "./shared/mounted.ts";

/** One incremental revision of a PDF. */
export type VersionSummary = DocumentVersion;

/** A PDF's revisions, the newest first. */
export type VersionListing =
  | { readonly phase: "loading" }
  | { readonly phase: "ready"; readonly versions: readonly VersionSummary[] }
  | { readonly phase: "error"; readonly message: string };

/** Orders revisions from the highest number to the lowest. */
function byNewestFirst(a: VersionSummary, b: VersionSummary): number {
  return b.version - a.version;
}

/** The id of a revision's option in the picker. */
export function versionKey(version: number): string {
  return `v${version}`;
}

/** The number of the revision that is the whole file. */
function currentVersionOf(versions: readonly VersionSummary[]): number | undefined {
  return versions.find(({ isCurrent }) => isCurrent)?.version;
}

/** Enough of a hash to tell revisions apart by eye. */
export function shortHash(hash: string): string {
  return hash.slice(0, 8);
}

/** A byte count in B, KB or MB. */
export function formatSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  if (bytes < 1024 ** 2) return `${(bytes / 1024).toFixed(1)} KB`;
  return `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}

/** Describes the revision on screen relative to the file's history. */
export function describeShownVersion(
  listing: VersionListing,
  version: number | undefined,
  mount: MountReport,
): { label: string; shown: number | undefined; mayNotBeNewest: boolean } {
  const observed = mount.known ? mount.version : undefined;
  const shown = version ?? observed;
  const described = (label: string, mayNotBeNewest = false) => ({ label, shown, mayNotBeNewest });
  if (listing.phase === "loading") return described("Loading…");
  if (version !== undefined) return described(`Revision ${version}`);
  if (listing.phase === "error" || listing.versions.length === 0) {
    return described("History unavailable");
  }
  if (observed === undefined) return described("Version history");
  const current = currentVersionOf(listing.versions) ?? Number.POSITIVE_INFINITY;
  // After a save, the list of before it stays until the next one comes.
  return observed >= current ? described("Current") : described(`Revision ${observed}`, true);
}

/**
 * Lists the revisions again whenever `refreshToken` changes or `reload` is called. The last list
 * stays until the new one arrives; only `retry` goes back to loading.
 */
export function useVersionListing(
  listVersions: () => Promise<readonly VersionSummary[]>,
  refreshToken: unknown,
) {
  const [listing, setListing] = useState<VersionListing>({ phase: "loading" });
  const [reloads, setReloads] = useState(0);
  const list = useEffectEvent(listVersions);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each change of the two asks for a new list
  useEffect(() => {
    let isSuperseded = false;
    const show = (result: VersionListing) => isSuperseded || setListing(result);
    list().then(
      (versions) => show({ phase: "ready", versions: versions.toSorted(byNewestFirst) }),
      (error) => show({ phase: "error", message: errorMessage(error) }),
    );
    return () => {
      isSuperseded = true;
    };
  }, [refreshToken, reloads]);
  const reload = () => setReloads((count) => count + 1);
  const retry = () => {
    setListing({ phase: "loading" });
    reload();
  };
  return { listing, reloads, reload, retry };
}
