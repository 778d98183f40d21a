import { ActionButton } from "@kyr/core/buttons/action-button.tsx";
import { Menu } from "@kyr/core/lists/menu.tsx";
import { MoreIcon } from "@kyr/icons/icons-24.tsx";
import { type MouseEvent, type ReactNode, useState } from "react";
import { type CardInput, selectingControl } from "../lib/desk-model.ts";
import { OutlineGlyph } from "./outline-glyph.tsx";

// The desk's root is the group "desk", which has `data-keyboard` unless the pointer was used last.
// Each card is the group "card".

/** The focus ring of everything on a card. */
export const CARD_FOCUS_RING =
  "outline-0 outline-ring group-data-keyboard/desk:focus-visible:outline-2";

/** The shape of the small labels on a card. */
export const CHIP =
  "flex h-5 items-center gap-1 whitespace-nowrap rounded-full border px-1.5 font-medium text-[11px] shadow-xs";

/** The colours of a chip that counts citations. */
export const CITED_TONE = "border-transparent bg-brand text-brand-foreground";

const EYE =
  "M2.5 12S6 5.5 12 5.5 21.5 12 21.5 12 18 18.5 12 18.5 2.5 12 2.5 12ZM12 9a3 3 0 1 0 0 6 3 3 0 0 0 0-6Z";

/** What the desk gives a card that can be selected. */
export interface SelectableCardProps {
  /** The card's identity for ranges and marquees. */
  itemKey: string;
  selected: boolean;
  /** Anything on the desk is selected. */
  selecting: boolean;
  /** A marquee or a click with Shift would add the card. */
  hit: boolean;
  /** Makes the card selectable. */
  onSelect?: CardInput["onSelect"];
  onHover?: (over: boolean) => void;
  onOpen?: () => void;
}

/** An item of a card's menu. Its label is also its identity. */
export interface CardAction {
  label: string;
  run: () => void;
}

/** The menu items that open and select a card. */
export function cardActions(openLabel: string, card: SelectableCardProps): CardAction[] {
  const { onOpen, onSelect, selected } = card;
  const selectLabel = selected ? "Deselect" : "Select";
  return [
    ...(onOpen ? [{ label: openLabel, run: onOpen }] : []),
    ...(onSelect ? [{ label: selectLabel, run: () => onSelect("click") }] : []),
  ];
}

type DeskMenuState = ReturnType<typeof useDeskMenu>;

/** Whether a card's menu is open. A right click opens it in place of the system's. */
export function useDeskMenu() {
  const [isOpen, setOpen] = useState(false);
  const openFromContextMenu = (event: MouseEvent) => {
    event.preventDefault();
    setOpen(true);
  };
  return { isOpen, setOpen, openFromContextMenu };
}

interface CardControlProps {
  card: SelectableCardProps;
  /** Follows "Select" or "Open" in the button's name. */
  name: string;
  menu: DeskMenuState;
  children: ReactNode;
}

/** The body of a card: a checkbox where it can be selected, else a button that opens it, else plain. */
export function CardControl({ card, name, menu, children }: CardControlProps) {
  const { itemKey, selected, onSelect, onOpen } = card;
  const onContextMenu = menu.openFromContextMenu;
  const className = `block w-full cursor-pointer rounded-sm text-left outline-offset-4 ${CARD_FOCUS_RING}`;
  if (onSelect) {
    return (
      // biome-ignore lint/a11y/useSemanticElements: an input can't hold the sheet, nor open on Enter
      <button
        type="button"
        role="checkbox"
        aria-checked={selected}
        aria-label={`Select ${name}`}
        data-desk-item={itemKey}
        className={className}
        {...selectingControl({ onSelect, onOpen, onContextMenu })}
      >
        {children}
      </button>
    );
  }
  if (!onOpen) return <div>{children}</div>;
  return (
    <button
      type="button"
      aria-label={`Open ${name}`}
      className={className}
      // The second click of a double click would open what the first one has brought up here.
      onClick={({ detail }) => detail < 2 && onOpen()}
      // It would also take the keyboard from the document that is about to appear.
      onMouseDown={(event) => event.detail > 1 && event.preventDefault()}
      onContextMenu={onContextMenu}
    >
      {children}
    </button>
  );
}

interface DeskMenuProps {
  /** What the menu belongs to. */
  name: string;
  actions: readonly CardAction[];
  menu: DeskMenuState;
  /** Keeps the trigger visible without the pointer. */
  shown: boolean;
  /** Places the trigger on the card. */
  className: string;
}

/** The actions of one card, behind a button with three dots. */
export function DeskMenu({ name, actions, menu, shown, className }: DeskMenuProps) {
  if (actions.length === 0) return null;
  const visibility =
    shown || menu.isOpen
      ? ""
      : "opacity-0 group-hover/card:opacity-100 group-data-keyboard/desk:focus-within:opacity-100";
  return (
    <div className={`absolute flex transition-opacity ${visibility} ${className}`}>
      <Menu
        isOpen={menu.isOpen}
        onOpenChange={menu.setOpen}
        items={actions.map(({ label }) => ({ id: label, label }))}
        onAction={(key) => actions.find(({ label }) => label === key)?.run()}
        renderTrigger={({ buttonProps, ref }) => (
          <ActionButton
            {...buttonProps}
            ref={ref}
            variant="ghost"
            iconStart={MoreIcon}
            aria-label={`More actions for ${name}`}
            className={`${buttonProps.className} size-6 min-h-0 min-w-0 justify-center p-0`}
          />
        )}
      />
    </div>
  );
}

interface PreviewButtonProps {
  label: string;
  onOpen: () => void;
  /** Places the button on the card. */
  className: string;
}

/** The round button that opens a card with one click. */
export function PreviewButton({ label, onOpen, className }: PreviewButtonProps) {
  return (
    <button
      type="button"
      aria-label={label}
      onClick={onOpen}
      className={`absolute flex size-7 cursor-pointer items-center justify-center rounded-full border bg-popover opacity-0 shadow-sm transition-opacity hover:opacity-100 group-hover/card:not-hover:opacity-70 group-data-keyboard/desk:focus-visible:opacity-100! ${CARD_FOCUS_RING} ${className}`}
    >
      <OutlineGlyph outline={EYE} />
    </button>
  );
}

/** The box that shows whether a card is selected. `shown` keeps the empty box visible. */
export function Tick({ selected, shown }: { selected: boolean; shown: boolean }) {
  const empty = `border-inverse-subtle bg-white dark:bg-white/30 ${shown ? "" : "opacity-0 group-hover/card:opacity-100"}`;
  return (
    <span
      aria-hidden
      className={`pointer-events-none absolute top-1.5 left-1.5 flex size-4.5 items-center justify-center rounded-sm border font-bold text-[11px] leading-none transition-opacity ${selected ? "border-primary bg-primary text-primary-foreground" : empty}`}
    >
      {selected && "✓"}
    </span>
  );
}

/** Says that the agent is reading a document. */
export function ReadingChip({ className = "" }: { className?: string }) {
  return (
    <span className={`${CHIP} bg-popover text-popover-foreground ${className}`}>
      <span className="size-1.5 rounded-full bg-brand-line motion-safe:animate-pulse" />
      Reading
    </span>
  );
}

/** Says that a document is no longer there. */
export function UnavailableChip() {
  return (
    <span
      className={`${CHIP} border-support-error-subtle bg-support-error-subtler text-support-error-strong`}
    >
      Unavailable
    </span>
  );
}
