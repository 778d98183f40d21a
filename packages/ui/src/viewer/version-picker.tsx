/*
 * Draws a button that opens a menu of a PDF's revisions, and reports the one chosen. The listing,
 * the revision on screen and the open state all belong to the caller and come in as props. A
 * revision passes through the menu as a string key, which is looked up in the listing again when
 * its option is drawn and when it is chosen. With no revisions to offer, the menu is disabled.
 */
import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import type { ListOptionState } from "@kyr/core/lists/list-option.tsx";
import { Menu } from "@kyr/core/lists/menu.tsx";
import { ChevronDownIcon } from "@kyr/icons/icons-24.tsx";
import { type Ref, useId } from "react";
import { Badge } from "../components/badge.tsx";
import {
  formatSize,
  shortHash,
  type VersionListing,
  type VersionSummary,
  versionKey,
} from "./version-listing.ts";

interface VersionPickerProps {
  /** Receives the element around the picker's button. */
  readonly ref: Ref<HTMLDivElement>;
  readonly listing: VersionListing;
  readonly label: string;
  /** The revision on screen, if it is known. */
  readonly shown: number | undefined;
  /**
   * Passed on to the menu with `onOpenChange` through the rest props, so the caller decides
   * whether it is open.
   */
  readonly isOpen: boolean;
  readonly onOpenChange: (isOpen: boolean) => void;
  /** Receives no number for the current revision. */
  readonly onSelect: (version: number | undefined) => void;
}

/** The menu of a PDF's revisions. */
export function VersionPicker({
  ref,
  listing,
  label,
  shown,
  onSelect,
  ...menu
}: VersionPickerProps) {
  const hintId = useId();
  // While the list loads, after an error and for an empty history alike this is empty, which also
  // disables the menu.
  const versions = listing.phase === "ready" ? listing.versions : [];
  // Takes the menu's key back to its revision, such as "v2" to revision 2. A key that is not in
  // the list gives undefined, which both callers below must allow for.
  const summaryOf = (key: unknown) => versions.find(({ version }) => versionKey(version) === key);
  return (
    <div ref={ref} className="flex shrink-0">
      <span id={hintId} hidden>
        Opens the version history for this document
      </span>
      <Menu
        {...menu}
        aria-label="Version history"
        items={[
          {
            id: "revisions",
            title:
              versions.length > 1
                ? "Earlier revisions stay in the file, also when you send it."
                : undefined,
            children: versions.map(({ version }) => ({
              id: versionKey(version),
              label: `Revision ${version}`,
            })),
          },
        ]}
        isDisabled={versions.length === 0}
        placement="bottom start"
        selectionMode="single"
        selectedKeys={shown === undefined ? [] : [versionKey(shown)]}
        disallowEmptySelection
        onAction={(key) => {
          // The current revision is reported as undefined, which stands for the file itself. Of
          // five revisions, "v5" gives undefined and "v2" gives 2.
          const chosen = summaryOf(key);
          if (chosen) onSelect(chosen.isCurrent ? undefined : chosen.version);
        }}
        renderOption={({ id, label: text }, state) => {
          const summary = summaryOf(id);
          return summary && <VersionOption label={text} summary={summary} state={state} />;
        }}
        renderTrigger={({ buttonProps: { isDisabled, className }, ref: triggerRef }) => (
          <ActionButton
            ref={triggerRef}
            isDisabled={isDisabled}
            variant="secondary"
            label={label}
            iconEnd={ChevronDownIcon}
            aria-describedby={hintId}
            className={`${className} ui-compact`}
          />
        )}
      />
    </div>
  );
}

interface VersionOptionProps {
  readonly label: string;
  readonly summary: VersionSummary;
  readonly state: ListOptionState;
}

/**
 * The two badges are independent: the newest revision carries both while it is shown, and an
 * earlier one on screen has only the second.
 */
function VersionOption({ label, summary, state }: VersionOptionProps) {
  // The outline is for visible focus alone, while the background marks any focus. Its negative
  // offset draws it inside the option's edges.
  const focus = state.isFocusVisible ? "outline-2 outline-ring -outline-offset-2" : "";
  return (
    <div className={`min-w-64 px-3 py-1.5 ${state.isFocused ? "bg-accent" : ""} ${focus}`}>
      <div className="flex min-h-6 items-center gap-1.5">
        <span className="mr-auto pr-3 font-medium text-foreground text-sm">{label}</span>
        {summary.isCurrent && (
          <Badge variant="outline" className="border-border-strong">
            Current
          </Badge>
        )}
        {state.isSelected && <Badge>On screen</Badge>}
      </div>
      <div className="font-mono text-muted-foreground text-xs">
        {`${formatSize(summary.size)} · ${shortHash(summary.hash)}`}
      </div>
    </div>
  );
}
