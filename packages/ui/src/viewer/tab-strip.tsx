import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import { Menu } from "@kyr/core/lists/menu.tsx";
import { CloseIcon } from "@kyr/icons/icons-8.tsx";
import { ChevronDownIcon } from "@kyr/icons/icons-24.tsx";
import { type KeyboardEvent, useId, useRef, useState } from "react";
import { useActiveChipInView } from "./tab-strip-scroll.ts";
import { useReportedFlag } from "./use-reported-flag.ts";

interface TabLabel {
  readonly id: string;
  readonly label: string;
}

interface TabStripProps {
  readonly tabs: readonly TabLabel[];
  /** Empty when no chip is active. */
  readonly activeTabId: string;
  /** Whether the active tab's document differs from its file. */
  readonly unsavedChanges?: boolean | undefined;
  readonly onSelectTab: (id: string) => void;
  readonly onCloseTab: (id: string) => void;
  /** Reports whether the all-tabs menu is shown. */
  readonly onListOpenChange: (open: boolean) => void;
}

const FADE_CLASS = "pointer-events-none absolute inset-y-0 w-6 from-background to-transparent";

/** A canvas's tabs in one scrolling row, with a menu of them all. */
export function TabStrip(props: TabStripProps) {
  const { tabs, activeTabId, unsavedChanges = false, onSelectTab, onCloseTab } = props;
  const strip = useRef<HTMLDivElement>(null);
  const [root, setRoot] = useState<HTMLElement | null>(null);
  const contentKey = JSON.stringify([tabs, unsavedChanges]);
  const { hidden, onScroll } = useActiveChipInView(strip, activeTabId, contentKey);
  const idPrefix = useId();
  const buttonId = (tab: TabLabel) => `${idPrefix}-${tab.id}`;
  return (
    <div ref={setRoot} className="flex min-w-0 flex-1 items-center gap-1">
      <div className="relative isolate min-w-0">
        {/* A tab list may hold nothing but tabs, so it owns them apart from their close buttons. */}
        <div
          role="tablist"
          aria-label="Open tabs"
          aria-owns={tabs.map(buttonId).join(" ")}
          className="absolute inset-0 pointer-events-none"
        />
        <div
          ref={strip}
          data-testid="tab-strip"
          onScroll={onScroll}
          className="flex gap-1 overflow-x-auto [scrollbar-width:none]"
        >
          {tabs.map((tab) => (
            <TabChip
              key={tab.id}
              tab={tab}
              buttonId={buttonId(tab)}
              isActive={tab.id === activeTabId}
              isUnsaved={tab.id === activeTabId && unsavedChanges}
              onSelect={() => onSelectTab(tab.id)}
              onClose={() => onCloseTab(tab.id)}
            />
          ))}
        </div>
        {hidden.before > 0 && (
          <div data-strip-fade="start" className={`${FADE_CLASS} left-0 bg-linear-to-r`} />
        )}
        {hidden.after > 0 && (
          <div data-strip-fade="end" className={`${FADE_CLASS} right-0 bg-linear-to-l`} />
        )}
      </div>
      {tabs.length > 1 && (
        <AllTabsMenu {...props} hiddenCount={hidden.before + hidden.after} boundary={root} />
      )}
    </div>
  );
}

interface TabChipProps {
  readonly tab: TabLabel;
  readonly buttonId: string;
  readonly isActive: boolean;
  readonly isUnsaved: boolean;
  readonly onSelect: () => void;
  readonly onClose: () => void;
}

const CHIP_BUTTON_CLASS = "cursor-pointer outline-ring -outline-offset-2 focus-visible:outline-2";

function TabChip({ tab, buttonId, isActive, isUnsaved, onSelect, onClose }: TabChipProps) {
  // The active chip lies over the fades, which would veil it where it is scrolled to an edge.
  const tone = isActive
    ? "relative z-10 bg-brand-tint text-foreground"
    : "text-muted-foreground hover:bg-surface-medium hover:text-foreground";
  return (
    <div
      data-tab-id={tab.id}
      className={`flex h-7 max-w-full shrink-0 items-center rounded-md pr-0.5 font-medium text-xs transition-colors ${tone}`}
    >
      <button
        type="button"
        id={buttonId}
        role="tab"
        aria-selected={isActive}
        aria-label={`Switch to tab "${tab.label}"`}
        title={tab.label}
        onClick={onSelect}
        onKeyDown={focusNeighbour}
        className={`${CHIP_BUTTON_CLASS} h-full min-w-0 rounded-md pr-1 pl-2.5`}
      >
        <TabLabel label={tab.label} />
      </button>
      {isUnsaved && (
        <span
          role="img"
          aria-label="Unsaved changes"
          title="Unsaved changes — this document differs from the file on disk"
          className="text-[9px] text-brand-line"
        >
          ●
        </span>
      )}
      <button
        type="button"
        aria-label={`Close tab "${tab.label}"`}
        onClick={({ currentTarget: { parentElement: chip } }) => {
          const neighbour = chip?.previousElementSibling ?? chip?.nextElementSibling;
          focusTabOf(neighbour, { preventScroll: true });
          onClose();
        }}
        className={`${CHIP_BUTTON_CLASS} grid size-6 place-items-center rounded-sm transition-colors hover:bg-foreground/10`}
      >
        <CloseIcon size={8} aria-hidden />
      </button>
    </div>
  );
}

/** What is shown of a tab's label: of a document outside the task's folder, only the name. */
function shownText(label: string): string {
  return label.startsWith("/") ? label.slice(label.lastIndexOf("/") + 1) : label;
}

/** A path that is too long loses its folders first, from their start, so that the file's name stays in view. */
function TabLabel({ label }: { label: string }) {
  const text = shownText(label);
  const nameStart = text.lastIndexOf("/") + 1;
  return (
    <span className="flex max-w-40 whitespace-pre">
      {nameStart > 0 && (
        <span className="min-w-5 shrink-9999 overflow-hidden text-ellipsis [direction:rtl]">
          <bdi dir="ltr">{text.slice(0, nameStart)}</bdi>
        </span>
      )}
      <span className="overflow-hidden text-ellipsis">{text.slice(nameStart)}</span>
    </span>
  );
}

/** The arrow keys move the focus along the tabs; choosing one takes Enter or Space. */
function focusNeighbour({ key, currentTarget }: KeyboardEvent<HTMLElement>): void {
  const chip = currentTarget.parentElement;
  const neighbours: Record<string, Element | null | undefined> = {
    ArrowLeft: chip?.previousElementSibling,
    ArrowRight: chip?.nextElementSibling,
  };
  focusTabOf(neighbours[key]);
}

function focusTabOf(chip: Element | null | undefined, options?: FocusOptions): void {
  chip?.querySelector<HTMLElement>('[role="tab"]')?.focus(options);
}

interface AllTabsMenuProps extends TabStripProps {
  readonly hiddenCount: number;
  /** The menu stays within the width of this element's parent. */
  readonly boundary: HTMLElement | null;
}

function AllTabsMenu({ tabs, activeTabId, hiddenCount, boundary, ...props }: AllTabsMenuProps) {
  const [isOpen, setOpen] = useState(false);
  useReportedFlag(isOpen, props.onListOpenChange);
  const name = hiddenCount > 0 ? `Show all tabs, ${hiddenCount} hidden` : "Show all tabs";
  return (
    <Menu
      aria-label="All tabs"
      items={tabs.map(({ id, label }) => ({ id, label: shownText(label) }))}
      isOpen={isOpen}
      onOpenChange={setOpen}
      placement="bottom start"
      boundaryElement={boundary?.parentElement}
      boundaryAxis="horizontal"
      // At most as wide as the canvas, so that names which begin alike can be told apart.
      contentClassName="max-w-[max(18rem,35vw)]"
      selectionMode="single"
      selectedKeys={[activeTabId]}
      disallowEmptySelection
      onAction={(id) => props.onSelectTab(String(id))}
      renderTrigger={({ buttonProps: { isDisabled, className }, ref }) => (
        <ActionButton
          ref={ref}
          isDisabled={isDisabled}
          variant="ghost"
          aria-label={name}
          className={`${className} h-7 min-h-0 min-w-7 shrink-0 gap-0.5 px-1 text-muted-foreground text-xs`}
          iconStart={ChevronDownIcon}
          label={hiddenCount > 0 && <span data-hidden-tab-count={hiddenCount}>{hiddenCount}</span>}
        />
      )}
    />
  );
}
