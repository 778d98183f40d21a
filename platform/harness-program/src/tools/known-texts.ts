import { sha256Hex } from "@kyr/docbundle/renditions.ts";
import type { Place } from "./portion.ts";

/** A stretch of a text file, up to but not including `end`. */
interface Stretch {
  start: Place;
  end: Place;
}

const START: Place = { from: 1, offset: 0 };

/** A position past the last line of any file. */
export const END: Place = { from: Number.MAX_SAFE_INTEGER, offset: 0 };

/**
 * Tracks the text that the agent has seen in each file, so that it never overwrites text that it
 * has not read or that was changed since.
 */
export class KnownTexts {
  readonly #files = new Map<string, { digest: string; shown: Stretch[] }>();

  /** The agent was shown this stretch of the content with this SHA-256. */
  add(path: string, digest: string, stretch: Stretch): void {
    const known = this.#files.get(path);
    if (known?.digest === digest) known.shown.push(stretch);
    else this.#files.set(path, { digest, shown: [stretch] });
  }

  /** Records content that the agent has written. */
  set(path: string, content: string): void {
    this.add(path, sha256Hex(content), { start: START, end: END });
  }

  /** Whether the agent has seen all of the content with this SHA-256, at once or in parts. */
  isKnown(path: string, digest: string): boolean {
    const known = this.#files.get(path);
    if (known?.digest !== digest) return false;
    let reached = START;
    for (const { start, end } of known.shown.toSorted((a, b) => compare(a.start, b.start))) {
      if (compare(start, reached) <= 0 && compare(end, reached) > 0) reached = end;
    }
    return reached === END;
  }
}

function compare(a: Place, b: Place): number {
  return a.from - b.from || a.offset - b.offset;
}
