/*
 * Carries values between the embedding page and the viewer. A page builds rectangles, points and
 * overlay items from object literals, whose named fields are stored unchecked; `node` and
 * `position` stay the caller's own objects. In return the page gets a selected annotation in a
 * wrapper.
 */
import type { OverlayItem, SelectedAnnotation } from "../contract.ts";
import type { PageRect } from "../edits/page-geometry.ts";

/** The value classes of the SDK. */

export class Rect implements PageRect {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;

  constructor({ left, top, width, height }: PageRect) {
    this.left = left;
    this.top = top;
    this.width = width;
    this.height = height;
  }
}

export class Point {
  readonly x: number;
  readonly y: number;

  constructor({ x, y }: { x: number; y: number }) {
    this.x = x;
    this.y = y;
  }
}

export class CustomOverlayItem implements OverlayItem {
  readonly id: string;
  readonly node: Node;
  readonly pageIndex: number;
  readonly position: Point;

  constructor({ id, node, pageIndex, position }: OverlayItem) {
    this.id = id;
    this.node = node;
    this.pageIndex = pageIndex;
    this.position = position;
  }
}

/** Wraps a selected annotation in a class that names its kind as `readableName`. */
export function annotationValue({ kind, pageIndex, text }: SelectedAnnotation) {
  // A new class is made at each call, because `readableName` is static and depends on this
  // annotation's kind.
  return new (class {
    static readonly readableName = kind;
    readonly pageIndex = pageIndex;
    readonly text = { value: text };
  })();
}
