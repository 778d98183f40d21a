import type { ReactNode } from "react";
import { DeskGlyph } from "./panel-glyphs.tsx";

interface DeskChipProps {
  /** The desk is what the pane shows. */
  readonly active: boolean;
  /** Makes the chip a button; without it the chip is a plain label. */
  readonly onSelect?: () => void;
  /** Hangs on the chip's corner. */
  readonly badge?: ReactNode;
}

/** The chip that stands for the desk in a pane's header. A narrow header shows its sign only. */
export function DeskChip({ active, onSelect, badge }: DeskChipProps) {
  const tone = active ? "bg-brand-tint text-foreground" : "text-muted-foreground";
  const className = `flex h-7 shrink-0 items-center gap-1.5 rounded-md px-2.5 font-medium text-xs ${tone}`;
  const content = (
    <>
      <DeskGlyph />
      <span className="@max-2xs:sr-only">Desk</span>
    </>
  );
  return (
    <span className="relative inline-flex shrink-0">
      {onSelect ? (
        <button
          type="button"
          aria-pressed={active}
          // The second press of a double click would take back the first.
          onClick={({ detail }) => {
            if (detail <= 1) onSelect();
          }}
          className={`${className} cursor-pointer outline-ring transition-colors hover:text-foreground focus-visible:outline-2 ${active ? "" : "hover:bg-accent"}`}
        >
          {content}
        </button>
      ) : (
        <span className={className}>{content}</span>
      )}
      {badge}
    </span>
  );
}
