import { Glyph } from "@kyr/agent-ui/components/glyph.tsx";
import type { ReactNode } from "react";

const STRIP_MAX_DOTS = 5;

interface ExpandCanvasStripProps {
  tabCount: number;
  /** -1 when no tab is active. */
  activeIndex: number;
  onExpand(): void;
  /** By default it says how many tabs the canvas has. */
  label?: string;
  /** Drawn over the glyph. */
  badge?: ReactNode;
}

/** The button that fills the strip of a folded canvas, with a dot for each of its first tabs. */
export function ExpandCanvasStrip(props: ExpandCanvasStripProps) {
  const { tabCount, activeIndex } = props;
  const label = props.label ?? `Expand canvas, ${tabCount} ${tabCount === 1 ? "tab" : "tabs"}`;
  const dots = [...Array(Math.min(tabCount, STRIP_MAX_DOTS)).keys()];
  const solidDot = Math.min(activeIndex, dots.length - 1);
  return (
    <button
      type="button"
      data-testid="expand-canvas"
      aria-label={label}
      title={label}
      onClick={() => props.onExpand()}
      className="motion-content-enter absolute inset-y-0 right-0 flex w-[39px] cursor-pointer flex-col items-center gap-1.5 pt-4 text-muted-foreground -outline-offset-2 transition-colors hover:bg-surface-medium hover:text-foreground"
    >
      <span className="relative mb-1.5">
        <Glyph size={20}>
          <rect x="3" y="4" width="18" height="16" rx="2" />
          <path d="M16 4v16M11 9.5 8.5 12l2.5 2.5" />
        </Glyph>
        {props.badge}
      </span>
      {dots.map((dot) => (
        <span
          key={dot}
          data-active={dot === solidDot}
          className="size-1.5 rounded-full bg-current opacity-30 data-[active=true]:opacity-100"
        />
      ))}
      {tabCount > STRIP_MAX_DOTS && (
        <span className="text-[10px]">+{tabCount - STRIP_MAX_DOTS}</span>
      )}
    </button>
  );
}
