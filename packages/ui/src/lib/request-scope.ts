import type { DeskFile, DeskFolder } from "@kyr/desktop-protocol/results.ts";

/** The desk items that the next request is about, each kind in the order selected. */
export interface RequestScope {
  /** Paths as the desk names them. */
  files: ReadonlySet<string>;
  /** Whole records by path, so that a folder keeps its count after it has left the screen. */
  folders: ReadonlyMap<string, DeskFolder>;
}

/** The scope of a request about everything. */
export const NOTHING_SELECTED: RequestScope = { files: new Set(), folders: new Map() };

/** The scope without the file or folder at this path. */
export function withoutPath({ files, folders }: RequestScope, path: string): RequestScope {
  return {
    files: files.difference(new Set([path])),
    folders: new Map(folders.entries().filter(([key]) => key !== path)),
  };
}

/**
 * The props that make a desk select into a scope. `update` must apply each change to the latest
 * scope, because one gesture can toggle several cards.
 */
export function selectionProps(
  scope: RequestScope,
  update: (change: (scope: RequestScope) => RequestScope) => void,
) {
  return {
    selected: scope.files,
    selectedFolders: new Set(scope.folders.keys()),
    onToggleSelect: ({ path }: DeskFile) =>
      update((latest) => ({ ...latest, files: latest.files.symmetricDifference(new Set([path])) })),
    onToggleFolder: (folder: DeskFolder) =>
      update((latest) =>
        latest.folders.has(folder.path)
          ? withoutPath(latest, folder.path)
          : { ...latest, folders: new Map(latest.folders).set(folder.path, folder) },
      ),
    onClearSelection: () => update(() => NOTHING_SELECTED),
  };
}
