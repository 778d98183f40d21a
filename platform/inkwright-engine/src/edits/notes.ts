import { relatedPart, storyPartsOf } from "../model/parts.ts";
import { type PackageState, partXml, withPartXml } from "../package/package.ts";
import { cached, descendants, mapChildren, type XmlElement } from "../xml/tree.ts";

const REFERENCES = new Set(["w:footnoteReference", "w:endnoteReference"]);

/** Removes from `after` the notes whose references were in `before` and are gone. */
export function withoutOrphanedNotes(before: PackageState, after: PackageState): PackageState {
  const parts = ["footnotes", "endnotes"].flatMap((kind) => relatedPart(after, kind) ?? []);
  if (parts.length === 0 || before === after) return after;
  const orphans = referencedNotes(before).difference(referencedNotes(after));
  if (orphans.size === 0) return after;
  const isOrphan = ({ name, attributes }: XmlElement) =>
    orphans.has(`${name}Reference ${attributes["w:id"]}`);
  return parts.reduce(
    (state, part) =>
      withPartXml(
        state,
        part,
        mapChildren(partXml(state, part)!, (note) => (isOrphan(note) ? [] : note)),
      ),
    after,
  );
}

const referencedNotes = cached((state: PackageState): Set<string> => {
  const paragraphs = descendants(storyPartsOf(state)[0]!.root, ({ name }) => name === "w:p");
  return new Set(paragraphs.flatMap(referencesIn));
});

const referencesIn = cached((paragraph: XmlElement): string[] =>
  descendants(paragraph, ({ name }) => REFERENCES.has(name)).map(
    ({ name, attributes }) => `${name} ${attributes["w:id"]}`,
  ),
);
