/*
 * Lists the selected items as chips and folds a long selection into one chip with a count. The
 * caller owns the selection, and every removal goes back to it by path; only the folded or
 * unfolded state lives here.
 */
import { CloseIcon } from "@kyr/icons/icons-8.tsx";
import { useState } from "react";

/** One desk item that a request is about. */
export interface ScopeItem {
  /** Names the item to the caller, and is its tooltip. */
  readonly path: string;
  readonly label: string;
}

/** The desk items that a request is about. */
export interface ComposerScope {
  readonly items: readonly ScopeItem[];
  /**
   * Takes one path per call. Clearing a group calls it several times in a row, so the caller must
   * apply each removal to its latest list, not to the one it last rendered.
   */
  readonly onRemove: (path: string) => void;
}

/** More items than this are folded into one chip. */
const SCOPE_CHIPS_SHOWN = 3;

const CHIP =
  "flex h-6 max-w-full items-center gap-0.5 rounded-sm bg-brand-tint pr-0.5 pl-2 text-foreground text-xs";

const FOCUS_RING = "rounded-sm outline-ring focus-visible:outline-2";

/** The selected desk items as removable chips, and their announcement for screen readers. */
export function ScopeChips({ items, onRemove }: ComposerScope) {
  const [expanded, setExpanded] = useState(false);
  const isGrouped = items.length > SCOPE_CHIPS_SHOWN;
  // Resetting during render makes a later group start folded: unfold 4 items, remove one, add one,
  // and the 4 are folded again. The condition is false after the reset, so this can't loop.
  if (expanded && !isGrouped) setExpanded(false);
  // Three items give three chips. Four give only the count chip, or that chip followed by all four
  // once unfolded.
  const shown = isGrouped && !expanded ? [] : items;
  const clear = () => {
    for (const { path } of items) onRemove(path);
  };
  // The live region stays mounted without items, because screen readers announce changes within a
  // region that already exists.
  return (
    <>
      <span aria-live="polite" className="sr-only">
        {items.length > 0 && `Selected ${items.map(({ label }) => label).join(", ")}`}
      </span>
      {items.length > 0 && (
        <ul
          aria-label="Selected documents"
          className="flex max-h-24 flex-wrap gap-1.5 overflow-y-auto px-3 pt-3 pb-0.5"
        >
          {isGrouped && (
            <li className={CHIP}>
              <button
                type="button"
                aria-expanded={expanded}
                className={`cursor-pointer font-medium ${FOCUS_RING}`}
                onClick={() => setExpanded(!expanded)}
              >
                {items.length} selected
              </button>
              <RemoveButton label="Clear selection" onClick={clear} />
            </li>
          )}
          {shown.map(({ path, label }) => (
            <li key={path} title={path} className={CHIP}>
              <span className="max-w-56 truncate">{label}</span>
              <RemoveButton label={`Remove ${label}`} onClick={() => onRemove(path)} />
            </li>
          ))}
        </ul>
      )}
    </>
  );
}

/**
 * The icon has no text, so `label` is the button's whole accessible name and should say which item
 * goes.
 */
function RemoveButton({
  label,
  onClick,
}: {
  readonly label: string;
  readonly onClick: () => void;
}) {
  return (
    <button
      type="button"
      aria-label={label}
      className={`grid size-5 shrink-0 cursor-pointer place-items-center text-muted-foreground transition-colors hover:bg-foreground/10 hover:text-foreground ${FOCUS_RING}`}
      onClick={onClick}
    >
      <CloseIcon size={8} />
    </button>
  );
}
