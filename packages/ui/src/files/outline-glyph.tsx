interface OutlineGlyphProps {
  /** Path data on a grid of 24 units. */
  outline: string;
  className?: string;
}

/** A decorative icon, stroked in the colour of its text. */
export function OutlineGlyph({ outline, className = "size-4" }: OutlineGlyphProps) {
  return (
    <svg
      viewBox="0 0 24 24"
      aria-hidden="true"
      strokeWidth={1.5}
      strokeLinecap="round"
      strokeLinejoin="round"
      className={`shrink-0 fill-none stroke-current ${className}`}
    >
      <path d={outline} />
    </svg>
  );
}
