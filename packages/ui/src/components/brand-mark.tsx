const DOT_RADIUS = 2.85;

/** The outlines of the eight dots of the mark, a T, in a box of 48 by 48 units, from left to right. */
const MARK_DOTS = [
  dot(11.25, 15.5),
  dot(19.75, 15.5),
  dot(19.75, 24),
  dot(19.75, 32.5),
  dot(28.25, 32.5),
  dot(28.25, 24),
  dot(28.25, 15.5),
  dot(36.75, 15.5),
];

/** When each dot lights up. Dots of one step stand in one column. */
const DOT_STEP = [0, 1, 1, 2, 3, 4, 4, 5];
const STEP_DELAY_S = 0.12;

/** The product's mark, the same in light and dark. */
export function BrandMark({ className }: { className?: string }) {
  return (
    <svg viewBox="0 0 48 48" aria-hidden="true" className={className}>
      <rect width="48" height="48" rx="8" fill="#FFFFFF" />
      <path d={markPath()} fill="#1A1414" />
    </svg>
  );
}

/** The mark's dots in the text colour, with a light that crosses them from left to right. */
export function WorkingMark({ className }: { className?: string }) {
  return (
    <svg viewBox="0 0 48 48" aria-hidden="true" className={className}>
      {MARK_DOTS.map((outline, index) => (
        <path
          key={outline}
          d={`${outline}Z`}
          fill="currentColor"
          className="working-dot"
          style={{ animationDelay: `${(DOT_STEP[index] ?? 0) * STEP_DELAY_S}s` }}
        />
      ))}
    </svg>
  );
}

function markPath(): string {
  return MARK_DOTS.map((outline) => `${outline}Z`).join("");
}

function dot(x: number, y: number): string {
  const halfCircle = `a${DOT_RADIUS} ${DOT_RADIUS} 0 1 0`;
  return `M${x - DOT_RADIUS} ${y}${halfCircle} ${2 * DOT_RADIUS} 0${halfCircle} ${-2 * DOT_RADIUS} 0`;
}
