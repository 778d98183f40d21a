import type { XmlElement } from "./tree.ts";

/** A stretch of text, named by where it was first written. It keeps that name through every edit. */
export interface Origin {
  /** The key of the element that it was written in. */
  readonly key: number;
  /** Where it began in that. */
  readonly begin: number;
  readonly length: number;
}

/** The origins of text that was cut, joined or renamed. Other text is still where it was written. */
const inherited = new WeakMap<XmlElement, readonly Origin[]>();

/** Where an element's text was first written, in order. */
export function originsOf(element: XmlElement, { length }: string): readonly Origin[] {
  return inherited.get(element) ?? [{ key: element.key, begin: 0, length }];
}

/** Notes that an element's text was first written elsewhere. Returns the element. */
export function withOrigins(element: XmlElement, origins: readonly Origin[]): XmlElement {
  const merged: Origin[] = [];
  for (const origin of origins) {
    const last = merged.at(-1);
    if (last?.key === origin.key && last.begin + last.length === origin.begin)
      merged[merged.length - 1] = { ...last, length: last.length + origin.length };
    else merged.push(origin);
  }
  inherited.set(element, merged);
  return element;
}

/** The origins of a part of the text. */
export function originsWithin(origins: readonly Origin[], begin: number, end: number): Origin[] {
  const found: Origin[] = [];
  let at = 0;
  for (const { key, begin: first, length } of origins) {
    const [from, to] = [Math.max(begin - at, 0), Math.min(end - at, length)];
    if (from < to) found.push({ key, begin: first + from, length: to - from });
    at += length;
  }
  return found;
}
