import { EditorView } from "prosemirror-view";

/** A place on the screen. */
interface Spot {
  readonly left: number;
  readonly top: number;
}

/**
 * A view that finds the place in the text at or beside the mouse. The inherited method asks the browser without
 * naming the shadow root that the text is in, and so gets no line. Beside the text, it would take the start or end
 * of the paragraph, of the table or of the page.
 */
export class PointableView extends EditorView {
  override posAtCoords(spot: Spot): ReturnType<EditorView["posAtCoords"]> {
    const root = this.root as ShadowRoot;
    const target = root.elementFromPoint(spot.left, spot.top);
    // A merged cell reaches into rows that it doesn't belong to.
    const block = target?.closest("td:has(p)") ?? this.dom;
    const { left, top } = target?.closest("p") ? spot : movedIntoParagraph(block, spot);
    const found = super.posAtCoords({ left, top });
    const caret = document.caretPositionFromPoint(left, top, { shadowRoots: [root] });
    const node = caret?.offsetNode;
    const element = node instanceof Element ? node : node?.parentElement;
    // Objects, headers and footers are not text to the view.
    if (!found || !caret || element?.closest("[contenteditable]") !== this.dom) return found;
    return { ...found, pos: this.#inLine(this.posAtDOM(caret.offsetNode, caret.offset), left) };
  }

  /** Behind the space at which a line is wrapped, the caret would be drawn in the next line. */
  #inLine(position: number, x: number): number {
    const isBehindSpace = /\s/.test(this.state.doc.textBetween(position - 1, position));
    const distanceTo = (side: -1 | 1) => Math.abs(this.coordsAtPos(position, side).left - x);
    return isBehindSpace && distanceTo(-1) + 1 < distanceTo(1) ? position - 1 : position;
  }
}

/** Moves a spot into the paragraph at its height. In a table, this is one of the nearest cell in the row there. */
function movedIntoParagraph(block: Element, spot: Spot): Spot {
  if (block.matches("p")) {
    const { left, right, top, bottom } = block.getBoundingClientRect();
    return {
      left: Math.max(left, Math.min(spot.left, right - 1)),
      top: Math.max(top, Math.min(spot.top, bottom - 1)),
    };
  }
  const parts = [...block.children].filter((part) => !part.matches("header, footer, colgroup"));
  const part = block.matches("tr") ? nearestCell(parts, spot.left) : partAt(parts, spot.top);
  return part ? movedIntoParagraph(part, spot) : spot;
}

/** A row may begin or end with a gap, which has no text. */
function nearestCell(cells: Element[], x: number): Element | undefined {
  const distanceTo = (cell: Element) => {
    const { left, right } = cell.getBoundingClientRect();
    return Math.max(left - x, x - right);
  };
  const withText = cells.filter((cell) => cell.querySelector("p"));
  return withText.sort((a, b) => distanceTo(a) - distanceTo(b))[0];
}

/**
 * The first part that ends below a height, of which there may be thousands. The empty rest of a page belongs to its
 * last text, although the notes stand between them.
 */
function partAt(parts: readonly Element[], y: number): Element | undefined {
  let [first, last] = [0, parts.length - 1];
  while (first < last) {
    const middle = Math.floor((first + last) / 2);
    if (parts[middle]!.getBoundingClientRect().bottom > y) last = middle;
    else first = middle + 1;
  }
  const endOf = (part: Element | undefined) => part?.getBoundingClientRect().bottom ?? 0;
  const text = endOf(parts[first]) <= y && parts.findLast((part) => !part.matches("aside"));
  // Only what is in view can be pointed at.
  return text && endOf(text) > 0 ? text : parts[first];
}
