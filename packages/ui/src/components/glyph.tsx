import type { ReactNode } from "react";

interface GlyphProps {
  readonly testId?: string;
  readonly className?: string;
  /** The side in px; 14 by default. */
  readonly size?: number | string;
  /** Shapes on a square of 24 units. */
  readonly children: ReactNode;
}

/** A decorative outline icon in the colour of the text around it. */
export function Glyph({ testId, className = "", size = 14, children }: GlyphProps) {
  return (
    <svg
      aria-hidden="true"
      data-testid={testId}
      className={`shrink-0 ${className}`}
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth={1.5}
      strokeLinecap="round"
      strokeLinejoin="round"
    >
      {children}
    </svg>
  );
}
