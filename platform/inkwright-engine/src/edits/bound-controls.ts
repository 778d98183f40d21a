// A template repeats a name by controls that are bound to one stored value. What is written in one of them is the new
// value, and the others show it, as in word processors.
import { paragraphsOf } from "../model/blocks.ts";
import { storyPartsOf } from "../model/parts.ts";
import { piecesOf } from "../model/pieces.ts";
import { updateProperties } from "../model/properties.ts";
import { storedValueOf, valueNameOf, withStoredValue } from "../model/stored-values.ts";
import { allParagraphsOf, mustLocate } from "../model/stories.ts";
import type { PackageState } from "../package/package.ts";
import {
  cached,
  characterDataOf,
  child,
  descendant,
  descendants,
  elementsOf,
  mapChildren,
  withChildren,
  type XmlElement,
} from "../xml/tree.ts";
import { afterContentChange, bindingOf, showsPlaceholder } from "./enclosures.ts";
import { contentOfText, NO_TEXT } from "./leaves.ts";
import { replaceElements } from "./rewrite.ts";

/** What stands around the text of a control with nothing else, and between its runs. */
const PLAIN = new Set("w:tc w:p w:r w:proofErr w:bookmarkStart w:bookmarkEnd".split(" "));

/** In characters. What an edit repeats beyond that is no name or date, and could make a file too large to be saved. */
const MOST_REPEATED = 1_000_000;

/** Whether a paragraph has a control that is bound to a stored value. */
export const holdsBoundControls = cached(
  (paragraph: XmlElement): boolean => descendant(paragraph, "w:dataBinding") !== undefined,
);

/**
 * The document after edits, in which all controls that are bound to a value show what was written in one of them.
 * One with a proposed change stays apart, because rejecting that in another program would leave the others changed.
 * So does one of which an edit took a part together with text beside it, as that is no new value, and one whose text is
 * too long to be repeated.
 */
export function withBoundControlsAlike(before: PackageState, after: PackageState): PackageState {
  const written = changedControls(before, after).filter(
    ({ key }) => textAround(before, key) === textAround(after, key),
  );
  if (written.length === 0) return after;
  const now = new Map(controlsOf(after).map((control) => [control.key, control]));
  let state = after;
  let room = MOST_REPEATED;
  for (const [name, group] of Map.groupBy(written, (old) => valueNameOf(bindingOf(old)!))) {
    const binding = bindingOf(group[0]!)!;
    const keys = new Set(group.map(({ key }) => key));
    const [text, ...others] = new Set(group.map(({ key }) => textOf(now.get(key)!)));
    const value = storedValueOf(state, binding);
    if (!value || text === undefined || others.length > 0) continue;
    const alike = controlsOf(state).filter((control) => {
      const own = bindingOf(control);
      const isAlike = keys.has(control.key) || (own && valueNameOf(own) === name);
      return isAlike && (textOf(control) !== undefined || showsPlaceholder(control));
    });
    const size = alike.length * text.length;
    if (size > room) continue;
    room -= size;
    const replaced = new Map<number, XmlElement>();
    for (const control of alike) {
      const changed = textOf(control) === text ? control : withText(control, text);
      replaced.set(control.key, withBinding(changed, binding));
    }
    state = withStoredValue(replaceElements(state, replaced), value, text);
  }
  return state;
}

/** The keys of the bound controls in which an edit has changed the text. */
export function controlsWritten(before: PackageState, after: PackageState): ReadonlySet<number> {
  return new Set(changedControls(before, after).map(({ key }) => key));
}

/** The bound controls whose text is another after edits, as they were. */
function changedControls(before: PackageState, after: PackageState): readonly XmlElement[] {
  const earlier = controlsOf(before).filter(bindingOf);
  if (earlier.length === 0) return earlier;
  const now = new Map(controlsOf(after).map((control) => [control.key, control]));
  return earlier.filter((old) => {
    const control = now.get(old.key);
    return control && control !== old && textOf(control) !== textOf(old);
  });
}

/** The text beside a control, up to the paragraphs before and behind it. */
function textAround(state: PackageState, key: number): string {
  const paragraphs = allParagraphsOf(state);
  const control = mustLocate(state, key);
  const inner = paragraphsOf(control.element);
  const outer = control.ancestors.findLast(({ name }) => name === "w:p");
  const first = paragraphs.indexOf(outer ?? inner[0]!);
  const last = paragraphs.indexOf(outer ?? inner.at(-1)!);
  const beside = [paragraphs[first - 1], outer, paragraphs[last + 1]];
  return JSON.stringify(beside.map((each) => each && [each.key, textBesideControls(each)]));
}

const textBesideControls = cached((paragraph: XmlElement) =>
  piecesOf(paragraph)
    .map(({ text, wrappers }) => (wrappers.some(isTextControl) ? "" : text))
    .join(""),
);

/** The controls for plain text, in all stories. */
const controlsOf = cached((state: PackageState): readonly XmlElement[] =>
  storyPartsOf(state).flatMap(({ root }) => controlsAround(root)),
);

function controlsAround(parent: XmlElement): XmlElement[] {
  return elementsOf(parent).flatMap((each) => {
    if (isTextControl(each)) return each;
    return each.name === "w:p" ? controlsIn(each) : controlsAround(each);
  });
}

const controlsIn = cached((paragraph: XmlElement) => descendants(paragraph, isTextControl));

function isTextControl(candidate: XmlElement): boolean {
  return candidate.name === "w:sdt" && child(child(candidate, "w:sdtPr"), "w:text") !== undefined;
}

/** What a control says, if that is only text in one paragraph, without proposed changes. */
function textOf(control: XmlElement): string | undefined {
  const content = child(control, "w:sdtContent");
  if (!content || paragraphsOf(content).length > 1 || showsPlaceholder(control)) return undefined;
  return textIn(content);
}

function textIn(parent: XmlElement): string | undefined {
  let text = "";
  for (const each of elementsOf(parent)) {
    if (each.name.endsWith("Pr")) continue;
    const own = PLAIN.has(each.name) ? textIn(each) : characterOf(each);
    if (own === undefined) return undefined;
    text += own;
  }
  return text;
}

function characterOf(content: XmlElement): string | undefined {
  if (content.name === "w:t") return characterDataOf(content);
  if (content.name === "w:tab") return "\t";
  return content.name === "w:br" && !content.attributes["w:type"] ? "\n" : undefined;
}

/** The control with another text, which looks like the start of the old one. */
function withText(control: XmlElement, text: string): XmlElement {
  const [first, ...rest] = descendants(control, ({ name }) => name === "w:r");
  if (!first) return control;
  const written = text ? contentOfText(text) : [NO_TEXT];
  const properties = elementsOf(first).filter(({ name }) => name === "w:rPr");
  const run = withChildren(first, [...properties, ...written.map((each) => each.element)]);
  const change = (each: XmlElement): XmlElement | readonly XmlElement[] => {
    if (each === first) return run;
    return rest.includes(each) ? [] : mapChildren(each, change);
  };
  return afterContentChange(control, mapChildren(control, change));
}

function withBinding(control: XmlElement, binding: XmlElement): XmlElement {
  if (bindingOf(control)) return control;
  return updateProperties(control, "w:sdtPr", (properties) =>
    mapChildren(properties, (own) => (own.name === "w:text" ? [binding, own] : own)),
  );
}
