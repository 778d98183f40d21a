import {
  formatMark,
  formatParagraph,
  formatRange,
  type PropertiesChange,
  withValue,
} from "../../edits/formatting.ts";
import { addList, joinListChange, leaveListChange, listItemChange } from "../../edits/lists.ts";
import { replaceElements } from "../../edits/rewrite.ts";
import { ensureStyle } from "../../edits/styles.ts";
import type { Anchor } from "../../model/anchors.ts";
import { lookOf, paragraphLayers } from "../../model/look.ts";
import { LIST_LEVELS, type ListKind, listReaderOf } from "../../model/numbering.ts";
import { indentsIn } from "../../model/paragraph-layout.ts";
import { plainTextOf } from "../../model/pieces.ts";
import { withPropertyAttributes } from "../../model/properties.ts";
import { styleSheetOf } from "../../model/styles.ts";
import type { XmlElement } from "../../xml/tree.ts";
import {
  type Command,
  type Snapshot,
  selectedStretches,
  storyAround,
  touchedStretches,
} from "./selection.ts";

/** In twips. */
const INDENT_STEP = 720;

/** Changes the run properties of the selection, and of the mark of each paragraph that is wholly selected. */
export function formatText(change: PropertiesChange): Command {
  return (snapshot, editing) =>
    mapStretches(snapshot, selectedStretches(snapshot), ({ paragraph, begin, end }) => {
      const formatted = formatRange(paragraph, { begin, end }, change, editing);
      return begin === 0 && end === plainTextOf(paragraph).length
        ? formatMark(formatted, change, editing)
        : formatted;
    });
}

/** Changes the properties of the selected paragraphs. */
export function formatParagraphs(changeFor: (paragraph: XmlElement) => PropertiesChange): Command {
  return (snapshot, editing) =>
    mapStretches(snapshot, touchedStretches(snapshot), ({ paragraph }) =>
      formatParagraph(paragraph, changeFor(paragraph), editing),
    );
}

/** Gives the selected paragraphs the style with this id or name; `null` stands for the default style. */
export function applyStyle(idOrName: string | null): Command {
  return (snapshot, editing) => {
    const style =
      idOrName === null ? undefined : ensureStyle(snapshot.state, "paragraph", idOrName);
    const state = style?.state ?? snapshot.state;
    const isDefault = style?.id === styleSheetOf(state).chain("paragraph", undefined).at(-1)?.id;
    const id = style && !isDefault ? style.id : null;
    return formatParagraphs(() => (properties) => withValue(properties, "w:pStyle", id))(
      { ...snapshot, state },
      editing,
    );
  };
}

/** Sets attributes of the selected paragraphs' spacing. */
export function setSpacing(attributes: Record<string, string | undefined>): Command {
  return formatParagraphs(
    () => (properties) => withPropertyAttributes(properties, "w:spacing", attributes),
  );
}

/** Takes the selected paragraphs out of their lists. */
export const leaveList: Command = (snapshot, editing) =>
  formatParagraphs(() => leaveListChange(snapshot.state))(snapshot, editing);

/**
 * Makes the selected paragraphs a list of this kind, continuing a list directly above. If they
 * already are one, removes the list formatting.
 */
export function toggleList(kind: ListKind): Command {
  return (snapshot, editing) => {
    const { state } = snapshot;
    const itemOf = listReaderOf(state);
    const paragraphs = touchedStretches(snapshot).map(({ paragraph }) => paragraph);
    if (!paragraphs[0]) return undefined;
    if (paragraphs.every((each) => itemOf(each)?.kind === kind))
      return leaveList(snapshot, editing);
    const story = storyAround(state, paragraphs[0].key);
    const above = story[story.indexOf(paragraphs[0]) - 1];
    if (above && itemOf(above)?.kind === kind)
      return formatParagraphs(() => joinListChange(state, above, undefined))(snapshot, editing);
    const list = addList(state, kind);
    return formatParagraphs((each) => listItemChange(list.numId, itemOf(each)?.level ?? 0))(
      { ...snapshot, state: list.state },
      editing,
    );
  };
}

/** Moves the selected paragraphs in or out by one step; an item of a list changes its level. */
export function indent(steps: 1 | -1): Command {
  return (snapshot, editing) => {
    const look = lookOf(snapshot.state);
    return formatParagraphs((paragraph) => {
      const item = look.itemOf(paragraph);
      const level = Math.min(LIST_LEVELS - 1, Math.max(0, (item?.level ?? 0) + steps));
      if (item)
        return level !== item.level && item.list.levels[level]?.element
          ? listItemChange(item.numId, level)
          : (same) => same;
      const { left } = indentsIn(paragraphLayers(look, paragraph));
      const moved = Math.max(
        0,
        ((steps > 0 ? Math.floor : Math.ceil)(left / INDENT_STEP) + steps) * INDENT_STEP,
      );
      return (properties) =>
        moved === left
          ? properties
          : withPropertyAttributes(properties, "w:ind", {
              "w:left": String(moved),
              "w:start": undefined,
            });
    })(snapshot, editing);
  };
}

function mapStretches(
  snapshot: Snapshot,
  stretches: readonly Anchor[],
  change: (stretch: Anchor) => XmlElement,
): Snapshot {
  const changed = new Map(stretches.map((stretch) => [stretch.paragraph.key, change(stretch)]));
  return { ...snapshot, state: replaceElements(snapshot.state, changed) };
}
