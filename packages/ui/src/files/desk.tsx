/*
 * Lays out a folder's documents and subfolders as cards, with the documents used in the task in a
 * row above, and lets them be selected, opened and removed. On each render useDeskView derives one
 * view from the props and a little local state: what is folded, what the row hides and the ordered
 * items of the selection. The row, the table and the bars all read that view. Clicks go out
 * through the host's callbacks, and the result comes back as new props. When the folder holds a
 * single document, a large card replaces all of this.
 */
import type { DeskFile, DeskFolder, DeskGroup } from "@kyr/desktop-protocol/results.ts";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import type { ConversationCitation } from "../chat/markdown/conversation-citations.ts";
import {
  DESK_WORKING_ROW_LIMIT,
  type DeskFileState,
  type DeskItem,
  type DeskNavigation,
  type Edges,
  type ThumbnailSource,
} from "../lib/desk-model.ts";
import { ReadingChip } from "./card-parts.tsx";
import { countedNoun } from "./count-text.ts";
import { BrowseRow, PathRow, SelectionBar } from "./desk-bars.tsx";
import { type FolderGroup, FolderStack, Page, SingleDocument } from "./desk-cards.tsx";
import { useDeskSelection } from "./use-desk-selection.ts";

const CARD_GRID =
  "grid grid-cols-[repeat(auto-fill,minmax(5.75rem,1fr))] items-start gap-x-5 gap-y-4";
const HEADING = "mb-4 font-semibold text-[11px] text-muted-foreground tracking-wider";

/** The desk owns no data: the listing, the selection and every action are its host's. */
export interface DeskProps {
  /**
   * A group with a folder is drawn as a stack; one without is a section of pages.
   */
  groups: readonly DeskGroup[];
  /** The listing has left entries out. */
  truncated?: boolean;
  thumbnail: ThumbnailSource;
  onOpenFile?: (file: DeskFile) => void;
  /** Takes a loose file off the desk. */
  onRemoveFile?: (file: DeskFile) => void;
  stateOf?: (file: DeskFile) => DeskFileState;
  /** The paths of the selected files. */
  selected?: ReadonlySet<string>;
  /** Makes the desk selectable. One event can toggle several files. */
  onToggleSelect?: (file: DeskFile) => void;
  /**
   * Kept apart from the selected files; the number shown and the clear action concern both sets
   * together.
   */
  selectedFolders?: ReadonlySet<string>;
  /** Makes the stacks selectable too. */
  onToggleFolder?: (folder: DeskFolder) => void;
  onClearSelection?: () => void;
  /** The documents that the job has used, in the order first named. */
  workingFiles?: readonly DeskFile[];
  /** Whether the latest answer is finished; a finished one folds the rest of the desk away. */
  workingKind?: "answering" | "answered";
  /** The identity of the latest answer. */
  answerKey?: string;
  citationsOf?: (file: DeskFile) => readonly ConversationCitation[];
  onCitationOpen?: (citation: ConversationCitation) => void;
  /** How many documents below a folder are cited. */
  folderCitedCount?: (path: string) => number;
  /** Shows a folder of one document as one large card. */
  oneFileCard?: boolean;
  /**
   * Without it the desk has no path row, can't fold, opens no folders and draws its table without
   * a frame or scrolling of its own.
   */
  navigation?: DeskNavigation;
}

type DeskView = ReturnType<typeof useDeskView>;

/** A folder's documents as pages and stacks on a table, under those that the job has used. */
export function Desk(props: DeskProps) {
  const view = useDeskView(props);
  const { navigation, onToggleSelect } = props;
  const { folded, selection } = view;
  const ref = useRef<HTMLDivElement>(null);

  // Starts at the current value, so a desk that is folded when it first appears doesn't take the
  // focus. Only a change from open to folded may move it, and only when the focus has fallen back
  // to the body; focus held elsewhere on the page is left there.
  const wasFolded = useRef(folded);
  useEffect(() => {
    // Folding removes the cards, and with them the focus.
    if (folded && !wasFolded.current && document.activeElement === document.body) {
      ref.current?.querySelector<HTMLElement>("[data-browse-all]")?.focus({ preventScroll: true });
    }
    wasFolded.current = folded;
  }, [folded]);

  // Comes after all the hooks, which must run in the same order on every render even when the desk
  // gives way to the large card.
  const only = onlyDocument(props);
  if (only) return <OnlyDocument {...props} file={only} />;

  // One bar with three possible places: its own line without navigation, the browse row while
  // folded, and otherwise the path row. So the selection can still be seen and cleared when the
  // table is folded away.
  const selectionBar = onToggleSelect && (
    <SelectionBar count={view.count} openable={openableSelection(view)} onClear={selection.clear} />
  );
  return (
    <div
      ref={ref}
      className="group/desk @container flex min-h-0 flex-1 select-none flex-col gap-3 outline-none"
      {...selection.deskProps}
    >
      {!navigation && selectionBar && <div className="flex justify-end">{selectionBar}</div>}
      {view.workingFiles.length > 0 && <WorkingRow view={view} />}
      {view.foldable && (
        <BrowseRow folded={folded} rootCount={view.rootCount} onToggle={view.toggleFolded}>
          {folded && selectionBar}
        </BrowseRow>
      )}
      {navigation && !folded && <PathRow navigation={navigation}>{selectionBar}</PathRow>}
      {!folded && <Table view={view} />}
      {selection.marquee && <MarqueeBox area={selection.marquee.area} />}
    </div>
  );
}

/** The desk's own state, and what follows from it and the props. */
function useDeskView(props: DeskProps) {
  const { groups, workingFiles = [], workingKind, answerKey, navigation } = props;
  // A count of how often the host has asked to show the desk. Just its growth matters.
  const reveals = navigation?.reveals ?? 0;
  // The last choice to fold or open, stored with the answer it was made under and the reveals
  // counted by then. Keeping the answer's key makes an effect that resets the state needless.
  const [browse, setBrowse] = useState<{ answerKey?: string; open: boolean; reveals: number }>();
  const [expanded, setExpanded] = useState(false);

  // Folding needs an answer to belong to, used files to leave on show and a navigation to come
  // back with; otherwise the desk stays open.
  const foldable =
    workingKind === "answered" &&
    answerKey !== undefined &&
    workingFiles.length > 0 &&
    !!navigation;
  // Each answer folds the desk anew, and the reveals are counted from it.
  const choice = browse?.answerKey === answerKey ? browse : undefined;
  // A choice to open wins. Otherwise the desk stays folded until a reveal arrives that is newer
  // than the choice: after folding at 1 reveal, 1 keeps it folded and 2 opens it.
  const folded = foldable && !choice?.open && reveals <= (choice?.reveals ?? 0);
  // The latest files are at the end of the list, so the hidden ones are cut from the front: with 7
  // files and a limit of 5, the first 2.
  const hiddenCount = expanded ? 0 : Math.max(0, workingFiles.length - DESK_WORKING_ROW_LIMIT);
  // Holds the hidden files of the row too, so they don't turn up on the table while the row is
  // collapsed; the button that expands the row leads to them.
  const inRow = new Set(workingFiles.map(({ path }) => path));
  const stacks = groups.filter((group): group is FolderGroup => group.folder !== undefined);
  const pageGroups = groups
    .filter(({ folder }) => !folder)
    .map((group) => ({
      ...group,
      // Who looks for a name looks on the table, whatever the row above it shows or hides.
      loose: navigation?.filter ? group.files : group.files.filter(({ path }) => !inRow.has(path)),
    }));

  // Overlaps with the row just while a filter is set, as the table otherwise leaves out the used
  // files.
  const onTable = new Set(pageGroups.flatMap(({ loose }) => loose.map(({ path }) => path)));
  // The items must follow the order on screen, since ranges run along them: the row, then the
  // stacks, then the pages. A file in both places is listed once, at its place on the table,
  // unless the desk is folded and the row is all there is.
  const items = workingFiles
    .slice(hiddenCount)
    .filter(({ path }) => folded || !onTable.has(path))
    .map((file) => fileItem(props, file));
  if (!folded) {
    items.push(...stacks.map(({ folder }) => folderItem(props, folder)));
    items.push(...pageGroups.flatMap(({ loose }) => loose.map((file) => fileItem(props, file))));
  }
  // Counts the whole selection, including files that a filter or folding keeps from view.
  const count = (props.selected?.size ?? 0) + (props.selectedFolders?.size ?? 0);
  const selection = useDeskSelection({
    items,
    folded,
    selectable: props.onToggleSelect !== undefined,
    selecting: count > 0,
    onClearSelection: props.onClearSelection,
  });
  // The total is given at the root alone; in a subfolder the used files may come from elsewhere,
  // and "of 6 files" would mislead.
  const summary = navigation?.directory === "" ? navigation.summary : undefined;

  return {
    props,
    workingFiles,
    hiddenCount,
    expanded,
    toggleExpanded: () => setExpanded(!expanded),
    foldable,
    folded,
    // Stores the opposite of what is shown: a folded desk becomes open, an open one folded. The
    // current reveals go along, so that an earlier reveal doesn't undo the folding at once.
    toggleFolded: () => setBrowse({ answerKey, open: folded, reveals }),
    stacks,
    pageGroups,
    count,
    selection,
    rootCount: summary && countedNoun(summary.documentCount, summary.countsTruncated, "file"),
  };
}

/**
 * The prefix keeps a file and a folder with the same path apart. The key also serves as React's
 * key and as the item's name in the selection, so the two must be built here and nowhere else.
 */
function fileItem({ selected, onToggleSelect }: DeskProps, file: DeskFile): DeskItem {
  return {
    key: `file:${file.path}`,
    selected: selected?.has(file.path) ?? false,
    toggle: () => onToggleSelect?.(file),
  };
}

/**
 * Works like fileItem, but on the folders' own set and callback.
 */
function folderItem({ selectedFolders, onToggleFolder }: DeskProps, folder: DeskFolder): DeskItem {
  return {
    key: `folder:${folder.path}`,
    selected: selectedFolders?.has(folder.path) ?? false,
    toggle: () => onToggleFolder?.(folder),
  };
}

/** What every card needs to take part in the selection. */
function cardProps(view: DeskView, { key, selected }: DeskItem, isSelectable: boolean) {
  // A card that can't be selected gets a fixed hit of false and no selection handlers. That is the
  // case for stacks when the host handles files but not folders.
  return {
    itemKey: key,
    selected,
    selecting: view.count > 0,
    thumbnail: view.props.thumbnail,
    ...(isSelectable ? view.selection.selectableProps(key) : { hit: false }),
  };
}

function WorkingRow({ view }: { view: DeskView }) {
  const { workingFiles, hiddenCount, expanded, rootCount, props } = view;
  // The folder's count leaves out text files and documents that are gone; the used ones can be either.
  const isPartOfCount = workingFiles.length <= (props.navigation?.summary?.documentCount ?? 0);
  // Looks at the hidden files alone, to put the reading chip on the button that stands for them.
  // Visible cards carry their own.
  const isHiddenRead = workingFiles
    .slice(0, hiddenCount)
    .some((file) => props.stateOf?.(file).reading);
  return (
    <section aria-label="Used in this task" className="shrink-0 px-1.5 pt-1">
      <h2 className={HEADING}>
        USED IN THIS TASK · {workingFiles.length}
        {props.workingKind === "answered" && isPartOfCount && rootCount && ` of ${rootCount}`}
      </h2>
      <div className={CARD_GRID}>
        {workingFiles.slice(hiddenCount).map((file) => renderPage(view, file))}
        {workingFiles.length > DESK_WORKING_ROW_LIMIT && (
          <button
            type="button"
            aria-expanded={expanded}
            onClick={view.toggleExpanded}
            className="flex aspect-3/4 cursor-pointer flex-col items-center justify-center gap-2 rounded-sm border border-border-strong border-dashed font-medium text-muted-foreground text-xs outline-ring transition-colors hover:bg-accent hover:text-foreground focus-visible:outline-2"
          >
            {expanded ? "Show fewer" : `+${hiddenCount.toLocaleString()} more`}
            {isHiddenRead && <ReadingChip />}
          </button>
        )}
      </div>
    </section>
  );
}

function Table({ view }: { view: DeskView }) {
  const { navigation, truncated, onRemoveFile } = view.props;
  // With navigation the table is a framed area that scrolls by itself. In a low window it gives up
  // its height limit and scrolls with the pane, so there aren't two scroll bars, one within the
  // other.
  const frame = navigation
    ? "min-h-56 flex-1 basis-0 overflow-y-auto rounded-lg border bg-surface-medium p-5 low-window:flex-none low-window:overflow-visible"
    : "flex-1 px-1.5";
  return (
    // A new folder starts at its top.
    <div key={navigation?.directory} className={`relative flex flex-col gap-4 ${frame}`}>
      {view.stacks.length > 0 && (
        <div className={CARD_GRID}>{view.stacks.map((group) => renderStack(view, group))}</div>
      )}
      {view.pageGroups.map(({ name, files, loose }) => (
        <section key={name} aria-label={name || "Files"}>
          {name && (
            <h2 className={HEADING}>
              {name}/ · {files.length}
            </h2>
          )}
          <div className={CARD_GRID}>
            {loose.map((file) => renderPage(view, file, onRemoveFile))}
          </div>
        </section>
      ))}
      {navigation?.filter &&
        view.stacks.length === 0 &&
        view.pageGroups.every(({ files }) => files.length === 0) && (
          <p className="text-center text-muted-foreground text-xs">
            Nothing here matches the filter.
            {navigation.summary?.folderCount !== 0 && " It doesn't look into folders."}
          </p>
        )}
      {truncated && (
        <p className="text-center text-muted-foreground text-xs">
          Not everything in this folder is on the desk.
        </p>
      )}
    </div>
  );
}

/**
 * Used by both the row and the table. Only the table passes onRemove, so a used document can't be
 * taken off from the row.
 */
function renderPage(
  view: DeskView,
  file: DeskFile,
  onRemove?: (file: DeskFile) => void,
): ReactNode {
  const { onOpenFile, onToggleSelect, stateOf, citationsOf, onCitationOpen } = view.props;
  // Built again from the file instead of looked up in the view's items, because a file shown in
  // both places has one item but two cards.
  const item = fileItem(view.props, file);
  return (
    <Page
      key={item.key}
      {...cardProps(view, item, onToggleSelect !== undefined)}
      {...{ file, citationsOf, onCitationOpen }}
      state={stateOf?.(file) ?? {}}
      onOpen={onOpenFile && (() => onOpenFile(file))}
      onRemove={onRemove && (() => onRemove(file))}
    />
  );
}

/**
 * A stack is selectable only if the host handles folders as well as files. Opening it means
 * changing the directory, so it needs the navigation.
 */
function renderStack(view: DeskView, group: FolderGroup): ReactNode {
  const { navigation, onToggleSelect, onToggleFolder, folderCitedCount } = view.props;
  const item = folderItem(view.props, group.folder);
  return (
    <FolderStack
      key={item.key}
      {...cardProps(view, item, onToggleSelect !== undefined && onToggleFolder !== undefined)}
      group={group}
      citedCount={folderCitedCount?.(group.folder.path)}
      onOpen={navigation && (() => navigation.onDirectoryChange(group.folder.path))}
    />
  );
}

/** The one selected thing, if it is on screen and can be opened. */
function openableSelection({ props, count, stacks }: DeskView) {
  const { selected, selectedFolders, onOpenFile, navigation } = props;
  // The count covers files and folders, so with one of each there is nothing to open as a single
  // thing.
  if (count !== 1) return undefined;
  // Files are tried first. The selected path may belong to no file here, for instance when a
  // filter has dropped it from the listing; then the stacks are tried, and after that the bar
  // offers no opening.
  const file = allFiles(props).find(({ path }) => selected?.has(path));
  if (file) return onOpenFile && { name: file.name, open: () => onOpenFile(file) };
  const stack = stacks.find(({ folder }) => selectedFolders?.has(folder.path));
  if (!stack || !navigation) return undefined;
  return { name: `${stack.name}/`, open: () => navigation.onDirectoryChange(stack.folder.path) };
}

/**
 * A used file that is also in the folder appears twice, with the row's copy first. Callers that
 * count must compare paths.
 */
function allFiles({ workingFiles = [], groups }: DeskProps): DeskFile[] {
  return [...workingFiles, ...groups.flatMap(({ files }) => files)];
}

/** The file that takes the place of the desk, when the whole folder is known to hold nothing else. */
function onlyDocument(props: DeskProps): DeskFile | undefined {
  const { oneFileCard, navigation, truncated, groups } = props;
  // A truncated listing may hide more documents, and an empty one has none of its own, even if the
  // task has used a file from elsewhere.
  if (!oneFileCard || truncated || groups.length === 0) return undefined;
  // Just the unfiltered root qualifies: one match of a filter says nothing about the rest of the
  // folder. Without navigation the directory is undefined and fails here too.
  if (navigation?.directory !== "" || navigation.filter !== "") return undefined;
  // Without a summary the folder count is undefined, which isn't 0, so an unknown folder keeps the
  // desk.
  if (navigation.summary?.folderCount !== 0 || navigation.summary.countsTruncated) return undefined;
  const files = allFiles(props);
  // Compares paths, so one document that is both used and listed still counts as one. A used file
  // with another path makes it two and brings the desk back.
  return new Set(files.map(({ path }) => path)).size === 1 ? files[0] : undefined;
}

function OnlyDocument(props: DeskProps & { file: DeskFile }) {
  const { file, onOpenFile, onRemoveFile } = props;
  // A document that the task has used can't be removed from the large card, in line with the row
  // on the desk.
  const isLoose = !props.workingFiles?.length;
  return (
    <SingleDocument
      file={file}
      thumbnail={props.thumbnail}
      state={props.stateOf?.(file) ?? {}}
      citations={props.citationsOf?.(file) ?? []}
      onOpen={onOpenFile && (() => onOpenFile(file))}
      onRemove={isLoose && onRemoveFile ? () => onRemoveFile(file) : undefined}
      onCitationOpen={props.onCitationOpen}
    />
  );
}

/**
 * The edges are positions in the window, matching the fixed placement. They must come ordered,
 * with left no greater than right and top no greater than bottom, or the size would be negative.
 */
function MarqueeBox({ area: { left, top, right, bottom } }: { area: Edges }) {
  // Drawn in the body, so the table's scrolling area can't clip it. It ignores the pointer, so the
  // cards beneath still receive the events of the drag.
  return createPortal(
    <div
      data-testid="marquee"
      className="pointer-events-none fixed z-50 rounded-xs border border-primary bg-primary/10"
      style={{ left, top, width: right - left, height: bottom - top }}
    />,
    document.body,
  );
}
