import { bodyOf, MAIN_CONTENT_TYPE, mainPartOf, relatedXml, storyPartsOf } from "../model/parts.ts";
import { contentTypeOf, withContentType } from "../package/content-types.ts";
import { type PackageState, withoutPart } from "../package/package.ts";
import { relationshipsOf, removeRelationship } from "../package/relationships.ts";

/** The parts besides the stories that are needed to read or draw a document. */
const NEEDED_PARTS = ["styles", "numbering", "comments", "commentsExtended", "theme", "settings"];

/** Throws unless the package is a document whose parts can be read, so that no later read fails on them. */
export function checkedDocument(state: PackageState): PackageState {
  bodyOf(state);
  contentTypeOf(state, mainPartOf(state));
  for (const { name } of storyPartsOf(state)) relationshipsOf(state, name);
  for (const kind of NEEDED_PARTS) relatedXml(state, kind);
  return state;
}

/** Converts a template or a macro-enabled document into a plain document, also one that was only renamed. */
export function asPlainDocument(state: PackageState): PackageState {
  const main = mainPartOf(state);
  return relationshipsOf(state, main)
    .filter(({ kind }) => kind === "vbaProject")
    .reduce(
      (rest, { id, target }) =>
        withContentType(withoutPart(removeRelationship(rest, main, id), target), target, null),
      withContentType(state, main, MAIN_CONTENT_TYPE),
    );
}
