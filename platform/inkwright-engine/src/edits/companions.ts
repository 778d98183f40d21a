import { paragraphsOf } from "../model/blocks.ts";
import { COMMENT_MARKERS, threadsOf } from "../model/comments.ts";
import { entryById } from "../model/parts.ts";
import { plainTextOf } from "../model/pieces.ts";
import { NOTE_REFERENCES, noteOf } from "../model/stories.ts";
import type { PackageState } from "../package/package.ts";
import { cached, type XmlElement } from "../xml/tree.ts";
import { bookmarkNamesOf } from "./moved-ranges.ts";

/** What the reference of a note, or a marker of a comment, stands for. */
export function companionOf(
  state: PackageState,
  { name, attributes }: XmlElement,
): XmlElement | undefined {
  const id = attributes["w:id"];
  const kind = NOTE_REFERENCES.get(name);
  if (kind) return noteOf(state, kind, id);
  return COMMENT_MARKERS.has(name) ? entryById(state, "comments", id) : undefined;
}

/** The name of the bookmark that a marker begins or ends. */
export function bookmarkOf(
  state: PackageState,
  { name, attributes }: XmlElement,
): string | undefined {
  return name.startsWith("w:bookmark") ? bookmarkNamesOf(state).get(attributes["w:id"]) : undefined;
}

/** The words of the note that a marker refers to, or of the comment and the replies to it. */
export function wordsBehind(state: PackageState, marker: XmlElement): string | undefined {
  const companion = companionOf(state, marker);
  if (!companion) return undefined;
  const replies = COMMENT_MARKERS.has(marker.name)
    ? repliesById(state).get(marker.attributes["w:id"]!)
    : undefined;
  return [
    ...paragraphsOf(companion).map(plainTextOf),
    ...(replies ?? []).map(({ text }) => text),
  ].join("\n");
}

const repliesById = cached(
  (state: PackageState) =>
    new Map(threadsOf(state).map(({ comment, replies }) => [comment.id, replies])),
);
