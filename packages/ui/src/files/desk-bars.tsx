/*
 * Draws the controls around a desk of documents: a bar for the selection, a row that folds the
 * listing, and a row with the path and the name filter. None of them keeps state of its own;
 * counts, the folded flag, the directory and the filter come in as props, and clicks go back
 * through callbacks, so the display changes only when the owner passes new values. The path row
 * derives its breadcrumbs, its Back button and its summary text from one navigation object on each
 * render.
 */
import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import { ChevronLeftIcon, ChevronRightIcon } from "@kyr/icons/icons-24.tsx";
import { Fragment, type ReactNode, useRef } from "react";
import { baseName } from "../lib/base-name.ts";
import type { DeskNavigation, DeskSummary } from "../lib/desk-model.ts";
import { countedNoun } from "./count-text.ts";
import { SearchField } from "./search-field.tsx";

const TEXT_BUTTON =
  "rounded-sm outline-ring transition-colors focus-visible:outline-2 enabled:cursor-pointer enabled:hover:bg-accent disabled:opacity-50";

interface SelectionBarProps {
  /**
   * At 0 the bar turns invisible but is still rendered.
   */
  count: number;
  /** The one selected thing, when it can be opened. */
  openable?: { name: string; open: () => void };
  onClear?: () => void;
}

/**
 * Shows how many items are selected. It keeps its space while invisible, so that the first click
 * doesn't shift the cards.
 */
export function SelectionBar({ count, openable, onClear }: SelectionBarProps) {
  // The invisible class also takes the buttons out of the tab order and the accessibility tree. In
  // a narrow container the empty bar gives up its width as well, since the space is needed there.
  return (
    <div
      role="toolbar"
      aria-label="Selection"
      className={`flex h-8 min-w-44 shrink-0 items-center justify-end gap-1 whitespace-nowrap ${count > 0 ? "" : "invisible @max-sm:w-0 @max-sm:min-w-0"}`}
    >
      <span className="pr-1 font-medium text-xs tabular-nums">{count} selected</span>
      {openable && (
        <span title={`Open ${openable.name}`} className="flex">
          <ActionButton
            variant="secondary"
            className="ui-compact"
            label="Open"
            onPress={openable.open}
          />
        </span>
      )}
      {onClear && (
        <ActionButton
          variant="ghost"
          className="ui-compact ui-ghost"
          label="Clear"
          onPress={onClear}
        />
      )}
    </div>
  );
}

interface BrowseRowProps {
  /**
   * Controlled by the owner: the row only reports a click, and both the arrow and `aria-expanded`
   * follow this value.
   */
  folded: boolean;
  /** Such as "12 files"; absent below the root. */
  rootCount?: string;
  onToggle: () => void;
  /** Stands at the end of the row. */
  children?: ReactNode;
}

/** Opens and folds the rest of the desk under the documents that an answer has used. */
export function BrowseRow({ folded, rootCount = "files", onToggle, children }: BrowseRowProps) {
  return (
    <div className="flex min-h-8 flex-wrap items-center justify-between gap-2">
      <button
        type="button"
        data-browse-all
        aria-expanded={!folded}
        onClick={onToggle}
        className={`${TEXT_BUTTON} flex h-7 items-center gap-1 pr-2 pl-1 font-medium text-[13px]`}
      >
        <ChevronRightIcon
          size={16}
          aria-hidden
          className={`transition-transform ${folded ? "" : "rotate-90"}`}
        />
        Browse all {rootCount}
      </button>
      {children}
    </div>
  );
}

/** The way back, the breadcrumbs and the filter. `children` stands before the filter. */
export function PathRow({
  navigation,
  children,
}: {
  navigation: DeskNavigation;
  children: ReactNode;
}) {
  const { root, directory, summary, disabled, onDirectoryChange, onClear } = navigation;
  // Lets the Back button hand its focus to the first breadcrumb.
  const rootCrumb = useRef<HTMLButtonElement>(null);
  // The root is the empty string, and splitting that would give one empty segment, and so a
  // nameless second breadcrumb.
  const segments = directory === "" ? [] : directory.split("/");
  const rootName = navigation.rootLabel ?? baseName(root);
  // The root name goes in front, so a crumb's depth equals the number of segments in its path. For
  // "a/b" the crumbs lead to "", "a" and "a/b". The paths differ from each other and so can serve
  // as React keys, even where two folders share a name.
  const crumbs = [rootName, ...segments].map((name, depth) => ({
    name,
    directory: segments.slice(0, depth).join("/"),
  }));
  // The last crumb is the present directory, so the one before it is its parent. At the root there
  // is a single crumb, this is undefined, and no Back button appears.
  const parent = crumbs.at(-2);

  return (
    // In a narrow desk the selection bar and the filter take a row of their own.
    <div className="flex flex-wrap items-center gap-x-2 gap-y-1.5 text-[13px]">
      <div className="flex min-h-8 min-w-0 flex-1 items-center gap-1">
        {parent && (
          <button
            type="button"
            disabled={disabled}
            aria-label={`Back to ${parent.name}`}
            className={`${TEXT_BUTTON} flex h-7 shrink-0 items-center pr-2 pl-0.5 text-muted-foreground`}
            onClick={() => {
              onDirectoryChange(parent.directory);
              // The Back button disappears once the root is shown, and the keyboard focus would be
              // lost with it. The root crumb is rendered at every depth, so it can take the focus.
              // From "a/b" to "a" the button stays and keeps it.
              if (parent.directory === "") rootCrumb.current?.focus();
            }}
          >
            <ChevronLeftIcon size={16} aria-hidden />
            Back
          </button>
        )}
        <p
          title={directory ? `${root}/${directory}` : root}
          className="min-w-0 text-muted-foreground"
        >
          {crumbs.map((crumb, depth) => (
            <Fragment key={crumb.directory}>
              {depth > 0 && " / "}
              <button
                ref={depth === 0 ? rootCrumb : undefined}
                type="button"
                disabled={disabled}
                onClick={() => onDirectoryChange(crumb.directory)}
                className={`${TEXT_BUTTON} max-w-56 truncate px-1 py-0.5 align-middle ${depth === segments.length ? "font-semibold text-foreground" : ""}`}
              >
                {crumb.name}
              </button>
            </Fragment>
          ))}
          <span className="inline-block whitespace-pre-wrap align-middle text-xs">
            {" · "}
            {summary ? describeSummary(summary) : "Looking in the folder…"}
          </span>
        </p>
      </div>
      <div className="@max-3xl:order-last flex @max-3xl:w-full items-center justify-end gap-2">
        {children}
        <SearchField
          label="Filter by name"
          value={navigation.filter}
          onChange={navigation.onFilterChange}
          disabled={disabled}
          className="w-44 min-w-20"
        />
      </div>
      {onClear && (
        <ActionButton
          variant="ghost"
          className="ui-compact ui-ghost"
          label="Clear the desk"
          isDisabled={disabled}
          onPress={() => onClear()}
        />
      )}
    </div>
  );
}

function describeSummary({ documentCount, folderCount, countsTruncated }: DeskSummary): string {
  const documents = countedNoun(documentCount, countsTruncated, "document");
  // Complete counts without folders give just "3 documents". A truncated count keeps the folder
  // part and puts the plus sign on the documents alone, as in "12+ documents in 2 folders".
  if (folderCount === 0 && !countsTruncated) return documents;
  return `${documents} in ${countedNoun(folderCount, false, "folder")}`;
}
