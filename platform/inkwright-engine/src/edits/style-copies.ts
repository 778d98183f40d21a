import { updateSidePart } from "../model/parts.ts";
import { valued } from "../model/properties.ts";
import { type Style, type StyleType, styleSheetOf } from "../model/styles.ts";
import type { PackageState } from "../package/package.ts";
import { childrenNamed, element, withAppended, type XmlElement } from "../xml/tree.ts";
import type { ListCopier } from "./list-copies.ts";
import { plainProperties } from "./plain-properties.ts";

/** Brings styles of one document into another. */
export interface StyleCopier {
  /**
   * The id that a style of the source has in the other document: that of the style of the same name there, else of
   * a copy. Nothing if the source has no style with that id.
   */
  idFor(type: StyleType, id: string | undefined): string | undefined;
  /** Adds the copies that were made to the other document. */
  withCopies(state: PackageState): PackageState;
}

/** Reads the styles of both documents once, as there may be thousands. */
export function styleCopier(
  source: PackageState,
  document: PackageState,
  lists: ListCopier,
): StyleCopier {
  const { chain } = styleSheetOf(source);
  const { all } = styleSheetOf(document);
  const nameOf = ({ type, name }: Style) => `${type} ${name.toLowerCase()}`;
  const ids = new Map(all.toReversed().map((style) => [nameOf(style), style.id]));
  const taken = new Set(all.map(({ id }) => id));
  /** The last number that was added to an id. */
  const counts = new Map<string, number>();
  const copies: XmlElement[] = [];

  function copy(style: Style, base: Style | undefined): void {
    const stem = style.id.replace(/[^\p{L}\p{N}]/gu, "") || "Style";
    let number = counts.get(stem) ?? 1;
    let id = stem;
    while (taken.has(id)) id = `${stem}-${++number}`;
    counts.set(stem, number);
    taken.add(id);
    ids.set(nameOf(style), id);
    copies.push(
      element("w:style", { "w:type": style.type, "w:styleId": id }, [
        valued("w:name", style.name),
        ...(base ? [valued("w:basedOn", ids.get(nameOf(base))!)] : []),
        element("w:qFormat"),
        ...lookOf(
          style.element,
          style.type === "paragraph" ? lists.numberingOfStyle(style) : undefined,
        ),
        ...childrenNamed(style.element, "w:tblStylePr").map((part) =>
          element("w:tblStylePr", { "w:type": part.attributes["w:type"] ?? "" }, lookOf(part)),
        ),
      ]),
    );
  }

  return {
    idFor(type, id) {
      const styles = chain(type, id);
      const style = styles.at(-1);
      if (!style || style.id !== id) return undefined;
      const known = styles.findLastIndex((each) => ids.has(nameOf(each)));
      for (let index = known + 1; index < styles.length; index++)
        copy(styles[index]!, styles[index - 1]);
      return ids.get(nameOf(style));
    },
    withCopies: (state) =>
      copies.length === 0
        ? state
        : updateSidePart(state, "styles", (root) => withAppended(root, ...copies)),
  };
}

function lookOf(owner: XmlElement, numbering?: XmlElement): XmlElement[] {
  return ["w:pPr", "w:rPr", "w:tblPr", "w:trPr", "w:tcPr"].flatMap((name) =>
    plainProperties(owner, name, name === "w:pPr" ? [numbering] : []),
  );
}
