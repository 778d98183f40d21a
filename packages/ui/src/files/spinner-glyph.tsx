/** A faint ring with a quarter arc that turns, for work under way. */
export function SpinnerGlyph() {
  return (
    <svg
      viewBox="0 0 16 16"
      aria-hidden="true"
      className="size-3.5 fill-none stroke-2 stroke-brand-line motion-safe:animate-spin"
    >
      <circle cx="8" cy="8" r="6.5" opacity="0.2" />
      <path d="M8 1.5A6.5 6.5 0 0 1 14.5 8" strokeLinecap="round" />
    </svg>
  );
}
