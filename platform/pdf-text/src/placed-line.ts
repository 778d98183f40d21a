import type { Line, Piece } from "./pieces.ts";

/** A line in which what stands above or below a place is found without a look at all its pieces. */
export class PlacedLine {
  readonly pieces: Line;
  /** How far each piece or one before it reaches to the right. */
  readonly #reach: readonly number[];

  /** The pieces are in order from the left. */
  constructor(pieces: Line) {
    let reach = -Infinity;
    this.pieces = pieces;
    this.#reach = pieces.map(({ right }) => {
      reach = Math.max(reach, right);
      return reach;
    });
  }

  /** The pieces that have something between two places, or on both sides of one, from the left. */
  between(left: number, right: number): Piece[] {
    const found: Piece[] = [];
    for (let at = this.#countBefore(right) - 1; this.#reach[at]! > left; at--) {
      const piece = this.pieces[at]!;
      if (piece.right > left) found.push(piece);
    }
    return found.reverse();
  }

  /** How many pieces begin before this place. */
  #countBefore(place: number): number {
    let [first, end] = [0, this.pieces.length];
    while (first < end) {
      const middle = (first + end) >> 1;
      if (this.pieces[middle]!.left < place) first = middle + 1;
      else end = middle;
    }
    return first;
  }
}
