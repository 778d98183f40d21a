import {
  Annotation,
  ChangeSet,
  EditorSelection,
  type EditorState,
  type Extension,
  type StateCommand,
  StateField,
  type Text,
  Transaction,
  type TransactionSpec,
} from "@codemirror/state";
import { EditorView, keymap } from "@codemirror/view";
import { changesBetween, type TextChange, takenBack } from "@kyr/node-kit/take-back.ts";

/**
 * The history of a text in which others write, too. Its steps are what the person did, and what the agent did for
 * them. What others have written is no step, and stays.
 */

/** Who made a change, if it wasn't the person. */
export interface OutsideWriter {
  /** When the agent began its work, in milliseconds since 1970. Others have no such time. */
  readonly agentSince?: number | undefined;
}

export const writtenBy = Annotation.define<OutsideWriter>();

/** A change that can be taken back. One that was taken back is a change, too. */
interface Step {
  /** Turns the text that the change has left into the one before it. */
  readonly back: ChangeSet;
  /** The text that the change has left. Without it, that is the one before the next step, or the present one. */
  readonly left?: Text | undefined;
  /** Missing for a change by the agent, which is not made at the selection. */
  readonly own?: OwnPart | undefined;
}

interface OwnPart {
  readonly time: number;
  readonly selections: readonly [before: EditorSelection, after: EditorSelection];
}

interface History {
  readonly done: readonly Step[];
  readonly undone: readonly Step[];
  /** Whether what is typed next can belong to the last step. */
  readonly isOpen: boolean;
}

const MOST_STEPS = 200;

/** Letters that follow each other faster than this are one step. */
const BURST_GAP_MS = 500;

const travelled = Annotation.define<History>();

const historyField = StateField.define<History>({
  create: () => ({ done: [], undone: [], isOpen: false }),
  update: (history, transaction) =>
    transaction.annotation(travelled) ?? historyAfter(history, transaction),
});

/** Keeps the history in the state of an editor that is put aside. */
export const keptHistory: Extension = historyField;

/** Whether somebody could take back or redo something in this text. */
export function hasHistory(state: EditorState): boolean {
  const { done = [], undone = [] } = state.field(historyField, false) ?? {};
  return done.length + undone.length > 0;
}

/** The history with its keys. */
export function ownHistory(): Extension {
  const commands = new Map([
    ["historyUndo", undo],
    ["historyRedo", redo],
  ]);
  return [
    historyField,
    keymap.of([
      { key: "Mod-z", run: undo, preventDefault: true },
      { key: "Mod-y", mac: "Mod-Shift-z", run: redo, preventDefault: true },
      { linux: "Ctrl-Shift-z", run: redo, preventDefault: true },
    ]),
    EditorView.domEventHandlers({
      beforeinput(event, view) {
        const command = commands.get(event.inputType);
        if (command) event.preventDefault();
        return command?.(view) ?? false;
      },
    }),
  ];
}

function historyAfter(history: History, transaction: Transaction): History {
  const { startState, docChanged } = transaction;
  if (!docChanged) return transaction.selection ? { ...history, isOpen: false } : history;
  const writer = transaction.annotation(writtenBy);
  if (!writer) return withOwnChange(history, transaction);
  const { agentSince } = writer;
  const undone = withTextLeft(history.undone, startState.doc);
  const done =
    agentSince === undefined
      ? withTextLeft(history.done, startState.doc)
      : withAgentsChange(history.done, transaction, agentSince);
  return { done, undone, isOpen: false };
}

/** Notes the text that the last step has left, before it is changed in a way that is no later step. */
function withTextLeft(steps: readonly Step[], text: Text): readonly Step[] {
  const last = steps.at(-1);
  return last && !last.left ? steps.with(-1, { ...last, left: text }) : steps;
}

/** The agent's change comes before what the person has written since it began, so that this is taken back first. */
function withAgentsChange(
  done: readonly Step[],
  { startState: { doc }, changes, newDoc }: Transaction,
  since: number,
): readonly Step[] {
  const start = done.findLastIndex(({ own }) => !own || own.time < since) + 1;
  const later: Step[] = [];
  let text = doc;
  for (const step of done.slice(start).reverse()) {
    const left = step.left ?? text;
    later.unshift({ ...step, left });
    text = step.back.apply(left);
  }
  const earlier = done.slice(0, start);
  const step = { back: changes.invert(doc), left: newDoc };
  return [...(later.length > 0 ? withTextLeft(earlier, text) : earlier), step, ...later];
}

function withOwnChange(history: History, transaction: Transaction): History {
  const { startState, newSelection } = transaction;
  const { done } = history;
  const back = transaction.changes.invert(startState.doc);
  const time = transaction.annotation(Transaction.time)!;
  const isOpen = !isLongDeletion(transaction);
  const last = done.at(-1);
  if (last?.own && isSameStep(history, transaction, last.back, time - last.own.time)) {
    const own = { time, selections: [last.own.selections[0], newSelection] as const };
    return { done: done.with(-1, { back: back.compose(last.back), own }), undone: [], isOpen };
  }
  const own = { time, selections: [startState.selection, newSelection] as const };
  return { done: [...done.slice(1 - MOST_STEPS), { back, own }], undone: [], isOpen };
}

/** Joined with what was typed right before, a deleted word would only come back when that goes. */
function isLongDeletion(transaction: Transaction): boolean {
  const { startState, newDoc } = transaction;
  return transaction.isUserEvent("delete") && startState.doc.length - newDoc.length > 1;
}

/** Whether a change goes on with the typing, or deleting, that the last step has begun. */
function isSameStep(
  { done, isOpen }: History,
  transaction: Transaction,
  back: ChangeSet,
  pause: number,
): boolean {
  // An input method moves the selection while it composes a word.
  if (transaction.annotation(Transaction.userEvent) === "input.type.compose") {
    return !done.at(-1)?.left;
  }
  const isTyping = transaction.isUserEvent("input.type") || transaction.isUserEvent("delete");
  if (!isOpen || !isTyping || isLongDeletion(transaction) || pause >= BURST_GAP_MS) return false;
  let isBeside = false;
  back.iterChangedRanges((from, to) => {
    isBeside ||= transaction.changes.touchesRange(from, to) !== false;
  });
  return isBeside;
}

/** Takes back the last change of which something is left. */
export const undo = travel("done", "undone", "undo");

/** Makes the last change again that was taken back, if any of it is missing. */
export const redo = travel("undone", "done", "redo");

/** Takes back the last of some steps, and adds what does so to the others. */
function travel(from: "done" | "undone", to: "done" | "undone", userEvent: string): StateCommand {
  return ({ state, dispatch }) => {
    const steps = state.field(historyField);
    const taken = takenBackLast(steps[from], state);
    if (!taken) return false;
    const added = [...steps[to], taken.step];
    const history = { ...steps, [from]: taken.rest, [to]: added, isOpen: false };
    dispatch(state.update(taken.change, { annotations: travelled.of(history), userEvent }));
    return true;
  };
}

interface TakenBack {
  readonly change: TransactionSpec;
  /** Takes the change back in its turn. */
  readonly step: Step;
  /** The steps before it. */
  readonly rest: readonly Step[];
}

/** What others have changed since a step. */
interface Since {
  /** As `takenBack` takes them. */
  readonly theirs: readonly TextChange[];
  /** The text that the step has left, and how that became the one that `theirs` have changed. */
  readonly left: Text;
  readonly later: ChangeSet;
}

/** Takes back the last of these steps of which something is left; undefined when there is none. */
function takenBackLast(
  steps: readonly Step[],
  state: EditorState,
  known?: Since,
): TakenBack | undefined {
  const step = steps.at(-1);
  if (!step || state.readOnly) return undefined;
  const left = step.left ?? state.doc;
  const before = step.back.apply(left);
  const isSame = left.eq(state.doc);
  const passed = isSame ? undefined : known && sinceLeft(left, known);
  const isGone = passed !== undefined && isRewritten(step.back, passed);
  const since = isSame || isGone ? passed : sinceThen(left, state);
  const changes = since && !isGone ? changesBack(before, since, state) : step.back;
  const earlier = steps.slice(0, -1);
  const rest = since ? withTextLeft(earlier, before) : earlier;
  if (isGone || changes.empty) {
    const later = since && step.back.invert(left).compose(since.later);
    return takenBackLast(rest, state, since && { ...since, left: before, later: later! });
  }

  const back = changes.invert(state.doc);
  const place = placeOf(changes);
  if (!step.own) {
    const words = EditorView.announce.of(wordsOf(changes, state.doc));
    const effects = [EditorView.scrollIntoView(place), words];
    return { change: { changes, effects }, step: { back }, rest };
  }
  const [selection, selectionNow] = since
    ? [EditorSelection.single(place), state.selection]
    : step.own.selections;
  const own = { time: Date.now(), selections: [selectionNow, selection] as const };
  return { change: { changes, selection, scrollIntoView: true }, step: { back, own }, rest };
}

function sinceThen(left: Text, { doc }: EditorState): Since {
  const theirs = changesBetween(`${left}\n`, `${doc}\n`);
  return { theirs, left, later: ChangeSet.empty(left.length) };
}

/** The same for an earlier text, between which and the known one others may have written, too. */
function sinceLeft(left: Text, known: Since): Since {
  if (left === known.left) return known;
  const between = ChangeSet.of(changesBetween(`${left}`, `${known.left}`), left.length);
  return { ...known, left, later: between.compose(known.later) };
}

/**
 * Whether others have replaced all that a step has made. To compare whole texts anew for each such step would take
 * long.
 */
function isRewritten(back: ChangeSet, { theirs, left, later }: Since): boolean {
  let isAll = true;
  back.iterChangedRanges((from, to) => {
    // The gaps beside words that have gone aren't worth anything.
    const made = left.sliceString(from, to);
    const words = made.trim();
    const begin = from + (words === "" ? 0 : made.indexOf(words));
    const start = later.mapPos(begin, 1);
    const end = later.mapPos(words === "" ? to : begin + words.length, -1);
    isAll &&= theirs.some(
      (each) => each.from <= start && each.to >= end && each.from < end && each.to > start,
    );
  });
  return isAll;
}

/** What takes a change back in the text as others have left it. */
function changesBack(before: Text, { left, theirs }: Since, { doc }: EditorState): ChangeSet {
  const now = doc.toString();
  const text = takenBack(before.toString(), left.toString(), now, theirs);
  return ChangeSet.of(text === now ? [] : changesBetween(now, text), doc.length);
}

/** Says in one line what has changed first, for those who can't see that it isn't at the caret. */
function wordsOf(changes: ChangeSet, before: Text): string {
  let words: string | undefined;
  changes.iterChanges((from, to, newFrom, _newTo, inserted) => {
    // An inserted line comes with a line break before or after it. Its text starts at the first visible character.
    const start = `${inserted}`.search(/\S/);
    words ??=
      start >= 0
        ? `Changed elsewhere: ${changes.apply(before).lineAt(newFrom + start).text}`
        : `Removed elsewhere: ${before.sliceString(from, to).trim().split("\n", 1)}`;
  });
  return words ?? "";
}

/** The end of the first change, in the new text. */
function placeOf(changes: ChangeSet): number {
  let place: number | undefined;
  changes.iterChangedRanges((_from, _to, _newFrom, newTo) => {
    place ??= newTo;
  });
  return place ?? 0;
}
