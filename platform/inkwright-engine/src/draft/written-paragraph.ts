// Makes the paragraph of a written block, once it is known which one it looks like.
import { newParagraph } from "../edits/blocks.ts";
import { formatParagraph, formatRange, formattingChange, withValue } from "../edits/formatting.ts";
import { addList, joinListChange, listItemChange, restartList } from "../edits/lists.ts";
import {
  directionIn,
  fontOf,
  type Look,
  lookAt,
  NO_LOOK,
  paragraphLike,
  withLook,
} from "../edits/look.ts";
import { ensureStyle } from "../edits/styles.ts";
import { formattingOf } from "../model/formatting.ts";
import { listReaderOf } from "../model/numbering.ts";
import { piecesOf } from "../model/pieces.ts";
import { child, type XmlElement } from "../xml/tree.ts";
import type { Model } from "./neighbours.ts";
import { withRuns } from "./text-view.ts";
import type { WrittenBlock, WrittenRun } from "./types.ts";
import type { Workspace } from "./workspace.ts";

/** A paragraph that looks like the text around a position, and has the style or the new list of the block. */
export function newLikeText(
  workspace: Workspace,
  { container, at }: { container: XmlElement; at: number },
  { style, list, runs }: Pick<WrittenBlock, "style" | "list" | "runs">,
): XmlElement {
  const look = lookAt(workspace.settled(), container, at);
  const written = newWith(workspace, style ? directionIn(look) : look, runs);
  if (list) {
    const { state, numId } = addList(workspace.settled(), list.kind);
    workspace.update(() => state);
    return formatParagraph(written, listItemChange(numId, list.level), workspace.editing);
  }
  if (!style) return written;
  const { state, id } = ensureStyle(workspace.settled(), "paragraph", style);
  workspace.update(() => state);
  return formatParagraph(written, (old) => withValue(old, "w:pStyle", id), workspace.editing);
}

/** A paragraph that looks like another one and is in its list, or in one like it. */
export function newLike(
  workspace: Workspace,
  { like, level, number, restarts }: Model,
  runs: readonly WrittenRun[],
): XmlElement {
  const { editing } = workspace;
  const item = listReaderOf(workspace.settled())(like);
  if (item && level !== undefined && item.level !== level) {
    const change = joinListChange(workspace.settled(), like, level);
    return formatParagraph(newWith(workspace, fontOf(like), runs), change, editing);
  }
  const text = runs.map((run) => run.text).join("");
  const written = withRuns(paragraphLike(like, text, editing), runs, editing);
  const emphasised = number
    ? withNumberLike(like, written, number.trimEnd().length, workspace)
    : written;
  if (!restarts) return emphasised;
  const { state, change } = restartList(workspace.settled(), emphasised);
  workspace.update(() => state);
  return formatParagraph(emphasised, change, editing);
}

function newWith({ editing }: Workspace, look: Look, runs: readonly WrittenRun[]): XmlElement {
  return withRuns(withLook(newParagraph(editing), NO_LOOK, look, editing), runs, editing);
}

/** Makes a typed number bold or italic where that of its peer is. */
function withNumberLike(
  peer: XmlElement,
  written: XmlElement,
  length: number,
  { editing }: Workspace,
) {
  const [number] = piecesOf(peer).filter(({ type }) => type !== null);
  if (number?.type !== "text") return written;
  const { bold, italic } = formattingOf(child(number.run, "w:rPr"));
  const emphasis = formattingChange({ ...(bold && { bold }), ...(italic && { italic }) });
  return formatRange(written, { begin: 0, end: length }, emphasis, editing);
}
