import { Glyph } from "../components/glyph.tsx";

/** Four corner brackets that point outwards. */
export function MaximizeGlyph() {
  return (
    <Glyph size={16}>
      <path d="M9 4H4v5M15 4h5v5M9 20H4v-5M15 20h5v-5" />
    </Glyph>
  );
}

/** Four corner brackets that point inwards. */
export function MinimizeGlyph() {
  return (
    <Glyph size={16}>
      <path d="M4 9h5V4M20 9h-5V4M4 15h5v5M20 15h-5v5" />
    </Glyph>
  );
}

/** A panel that folds away to the right. */
export function CollapseGlyph() {
  return (
    <Glyph size={16}>
      <rect x={3} y={3} width={18} height={18} rx={3} />
      <path d="M16 3v18M8 9l3 3-3 3" />
    </Glyph>
  );
}

/** Two tall tiles above two short ones. */
export function DeskGlyph() {
  return (
    <Glyph>
      <rect x={3} y={3} width={7} height={10} rx={1.5} />
      <rect x={14} y={3} width={7} height={10} rx={1.5} />
      <rect x={3} y={17} width={7} height={4} rx={1.5} />
      <rect x={14} y={17} width={7} height={4} rx={1.5} />
    </Glyph>
  );
}
