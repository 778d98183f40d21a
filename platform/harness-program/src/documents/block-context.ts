import {
  BULLETS,
  hasNot,
  isRunningText,
  opensWithFigure,
  sentenceSpans,
} from "@kyr/node-kit/prose.ts";
import { typedNumberIn } from "@kyr/node-kit/typed-numbers.ts";

/** What a block of text needs from those around it to be understood. */
export interface BlockContext {
  /** What a list's item or the text below it completes, such as "If the rent is late:". */
  opening?: string;
  /** Whether the next block goes on with its sentence, as "if it is late" does below "The tenant leaves". */
  continues?: true;
}

const BULLET = new RegExp(`^[${BULLETS}*–-]\\s`);
const OPENS_LIST = /[:,]\s*$/;
/** With fewer words, a line that ends so is mostly a title, such as "Terms of payment:". */
const LEADS_IN = /^(?:\S+\s+){3,}\S*:$/;
const OPEN_END = /[\p{L}\p{M}\d)]\s*$/u;

/** An automatic marker, and how deep its list lies in others. */
interface AutomaticMarker {
  marker: string;
  depth: number;
}

/**
 * Adds to each item of a list the sentence that it completes. Without it, the item seems to hold always, as does the
 * text right below "Miller wrote on 4 May:" or the title "Proposals that were not accepted". A table's row says what
 * it says.
 * Below running text, numbered clauses stand alone, unless it is "The price does not include:". It is mostly "The
 * parties agree as follows:".
 * Blocks without an automatic marker may have typed ones.
 */
export function withContext<Block extends { text: string; columns?: string }>(
  blocks: readonly Block[],
  automaticMarkerOf: (block: Block) => AutomaticMarker | undefined = () => undefined,
): (Block & BlockContext)[] {
  let open: { level: number; opening: string; hasClauses: boolean }[] = [];
  let leadIn: string | undefined;
  const notes = Map.groupBy(blocks.filter(isNote), withoutFigures);
  return blocks.map((block, index) => {
    const { text, columns } = block;
    // The kind comes first: the bullets below "4.2" are often a list of its own, which begins at depth 0.
    const automatic = automaticMarkerOf(block);
    const level = automatic
      ? MAX_DEPTH * Math.max(0, kindOf(`${automatic.marker} `)) + automatic.depth
      : MAX_DEPTH * kindOf(text);
    const isClause = level >= 0 && level < FIRST_ITEM;
    open = open.filter(
      (one) => one.level < level && (one.hasClauses || !isClause || one.level >= 0),
    );
    const above = open.at(-1)?.opening ?? (level < 0 && columns === undefined ? leadIn : undefined);
    leadIn = undefined;
    // What every page repeats, such as "Not for construction, page 2", is no title.
    const isTitle = notes.get(withoutFigures(block))?.length === 1;
    const opening = isTitle ? `${text.trim()}:` : openingIn(text);
    if (opening) {
      open.push({ level, opening, hasClauses: OPENS_LIST.test(text) && hasNot(opening) });
      if (LEADS_IN.test(opening) || hasNot(opening)) leadIn = opening;
    }
    const next = blocks[index + 1]?.text ?? "";
    const continues = OPEN_END.test(text) && /^\p{Ll}/u.test(withoutMarker(next));
    return {
      ...block,
      ...(above && { opening: above }),
      ...(continues && { continues }),
    };
  });
}

/** The words at a text's end that what follows may complete. */
function openingIn(text: string): string | undefined {
  return OPENS_LIST.test(text) ? text.slice(sentenceSpans(text).at(-1)!.start).trim() : undefined;
}

/** Whether a block is a few words with a "not", such as a title. */
const isNote = ({ text }: { text: string }) =>
  !isRunningText(text) && !OPENS_LIST.test(text) && hasNot(text);

const withoutFigures = ({ text }: { text: string }) => text.replace(/\d+/g, "");

const MAX_DEPTH = 10;
/** The level below those of clauses. */
const FIRST_ITEM = 3 * MAX_DEPTH;

/** How far in a list's item stands by its marker: "1.", "1.1", "1.1.1", "(1)", "a)", a bullet; -1 for running text. */
function kindOf(text: string): number {
  if (BULLET.test(text)) return 5;
  const number = opensWithFigure(text) ? null : typedNumberIn(text);
  if (!number || /^(?:§|\p{L}{2,}\.?\s)/u.test(number.written)) return -1;
  if (/^\d[\d.)]*$/.test(number.written)) return Math.min(number.path.length, 3) - 1;
  return /^\(\d/.test(number.written) ? 3 : 4;
}

function withoutMarker(text: string): string {
  const { indent, written, gap } = typedNumberIn(text) ?? { indent: "", written: "", gap: "" };
  return text.replace(BULLET, "").slice((indent + written + gap).length);
}
