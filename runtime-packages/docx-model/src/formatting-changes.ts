/*
 * Finds which run properties each tracked formatting change altered by reading the same ranges
 * twice, as the draft stands and again once the changes are rejected. Each reading becomes a list
 * of runs with offsets, runs are paired by offset, and their formatting is compared as text. The
 * draft is left with those changes rejected, so whatever needs its current formatting must be read
 * first.
 */
import type { Draft, DraftRange, DraftRevision, RunFormatting, TextView } from "./draft.ts";
import type { PropertyChange } from "./model.ts";

/** The engine's formatting keys and their property names, in the order in which changes are listed. */
const RUN_FORMATTING = [
  ["font", "face"],
  ["bold", "bold"],
  ["italic", "italic"],
  ["fontSize", "pointSize"],
  ["color", "color"],
  ["highlight", "highlight"],
  ["underline", "underline"],
  ["strikeout", "strikeout"],
] as const;

type Property = (typeof RUN_FORMATTING)[number][1];

/**
 * What a property counts as when a run leaves it unset, so that unset and an explicit false
 * compare as equal.
 */
const DEFAULTS: Record<Property, string> = {
  face: "none",
  bold: "false",
  italic: "false",
  pointSize: "none",
  color: "none",
  highlight: "none",
  underline: "false",
  strikeout: "false",
};

interface Run {
  at: number;
  formatting: RunFormatting;
}

/**
 * What each tracked change of run formatting in the body changed: by revision id, one list for each of
 * its ranges. The formatting before is learned by rejecting those revisions in the draft.
 */
export function formattingChanges(
  draft: Draft,
  revisions: readonly DraftRevision[],
  excluded: ReadonlySet<string>,
): Map<string, PropertyChange[][]> {
  const restyles = revisions.filter(
    ({ id, type, story }) =>
      type === "run-properties-change" && story.kind === "body" && !excluded.has(id),
  );
  if (restyles.length === 0) return new Map();
  const runsIn = ({ paragraph, range }: DraftRange) =>
    runFormatting(paragraph.asTextView(), range.begin, range.end);
  // Must be read before the rejection below. The lists keep the order of `restyles` and their
  // anchors, since the second reading is paired with them by index.
  const current = restyles.map(({ anchors }) => anchors.map(runsIn));
  draft.revisions().reject({ ids: [...new Set(restyles.map(({ id }) => id))] });
  return new Map(
    restyles.map(({ id, anchors }, revision) => [
      id,
      anchors.map((anchor, range) => runChanges(runsIn(anchor), current[revision]![range]!)),
    ]),
  );
}

/** The first change of each property. */
export function distinctProperties(changes: readonly PropertyChange[]): PropertyChange[] {
  // Groups keep the order of first appearance: bold, color, bold gives the first bold, then color.
  return [...Map.groupBy(changes, ({ property }) => property).values()].map(([first]) => first!);
}

function runChanges(before: readonly Run[], after: readonly Run[]): PropertyChange[] {
  return distinctProperties(
    after.flatMap((run) => {
      // The last old run that starts at or before this one: with old runs at 0 and 5, a run at 7
      // is compared with the one at 5.
      const origin = before.findLast(({ at }) => at <= run.at) ?? before[0];
      return origin ? propertyChanges(origin.formatting, run.formatting) : [];
    }),
  );
}

function runFormatting(view: TextView, begin: number, end: number): Run[] {
  return view
    .inlines()
    .flatMap(({ range, inline }) =>
      inline.type === "text" && range.end > begin && range.begin < end
        ? { at: Math.max(range.begin, begin), formatting: inline.formatting() }
        : [],
    );
}

function propertyChanges(before: RunFormatting, after: RunFormatting): PropertyChange[] {
  const [old, current] = [formattingOf(before), formattingOf(after)];
  return RUN_FORMATTING.map(([, property]) => ({
    property,
    before: old[property],
    after: current[property],
  })).filter((change) => change.before !== change.after);
}

function formattingOf(formatting: RunFormatting): Record<Property, string> {
  const texts = { ...DEFAULTS };
  for (const [key, property] of RUN_FORMATTING) {
    const value = formatting[key] ?? null;
    // An explicit "none" stays unquoted to equal the default, while other strings gain quotes and
    // true becomes the text true.
    if (value !== null) texts[property] = value === "none" ? value : JSON.stringify(value);
  }
  return texts;
}
