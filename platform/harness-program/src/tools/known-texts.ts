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

/** A stretch that the agent knows as long as it has all of these texts before it. */
interface KnownStretch extends Stretch {
  sources: readonly string[];
}

/**
 * Tracks the text that the agent has before it of each file, so that it never overwrites text that it has
 * not read, that was summed up or cut off for it, or that was changed since.
 */
export class KnownTexts {
  readonly #files = new Map<string, { digest: string; known: KnownStretch[] }>();
  /** What the model was last asked with, and what it has written since. */
  #inView = new Set<string>();

  /** The model is asked, and has these results of tools and arguments of its own calls before it. */
  setInView(texts: readonly string[]): void {
    this.#inView = new Set(texts);
  }

  /** The agent's next request shows it this stretch of the content with this SHA-256, in this text. */
  add(path: string, digest: string, stretch: Stretch, ...sources: string[]): void {
    const file = this.#files.get(path);
    const known = { ...stretch, sources };
    if (file?.digest === digest) file.known.push(known);
    else this.#files.set(path, { digest, known: [known] });
  }

  /** The agent has written the content, with this argument of its call. */
  set(path: string, content: string, argument: string, ...sources: string[]): void {
    this.#inView.add(argument);
    this.add(path, sha256Hex(content), { start: START, end: END }, argument, ...sources);
  }

  /** The agent has changed the content with this SHA-256. It knows the new one if it knew that. */
  change(path: string, digest: string, content: string, argument: string): void {
    if (!this.isKnown(path, digest)) return;
    const sources = this.#stretchesInView(path, digest).flatMap(({ sources }) => sources);
    this.set(path, content, argument, ...new Set(sources));
  }

  /** Whether the agent has all of the content with this SHA-256 before it, at once or in parts. */
  isKnown(path: string, digest: string): boolean {
    let reached = START;
    const stretches = this.#stretchesInView(path, digest);
    for (const { start, end } of stretches.sort((a, b) => compare(a.start, b.start))) {
      if (compare(start, reached) <= 0 && compare(end, reached) > 0) reached = end;
    }
    return reached === END;
  }

  #stretchesInView(path: string, digest: string): KnownStretch[] {
    const file = this.#files.get(path);
    if (file?.digest !== digest) return [];
    return file.known.filter(({ sources }) => sources.every((text) => this.#inView.has(text)));
  }
}

function compare(a: Place, b: Place): number {
  return a.from - b.from || a.offset - b.offset;
}
