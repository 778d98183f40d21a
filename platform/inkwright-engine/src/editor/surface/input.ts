import { keyChord } from "@kyr/node-kit/key-chord.ts";
import { keydownHandler } from "prosemirror-keymap";
import type { EditorProps, EditorView } from "prosemirror-view";
import type { Point } from "../../edits/comments.ts";
import { flattened } from "../../formats/outline.ts";
import { listReaderOf } from "../../model/numbering.ts";
import { plainTextOf } from "../../model/pieces.ts";
import { paragraphsWithin } from "../commands/clips.ts";
import { cutSelection, type Direction, deleteBeside } from "../commands/deleting.ts";
import { indent } from "../commands/formatting.ts";
import { insertPicture } from "../commands/pages.ts";
import { pasteClip, pasteForeignClip, pasteLines, pasteOutline } from "../commands/pasting.ts";
import { isCaret, type Selection, selectedStretches, storyAround } from "../commands/selection.ts";
import type { Attempt, Session } from "../commands/session.ts";
import { goToCell } from "../commands/tables.ts";
import {
  type Page,
  readClip,
  readForeignClip,
  readLines,
  readPage,
  readPictureFile,
  writeSelection,
} from "./clipboard.ts";
import { readHtml } from "./html-reader.ts";
import { portablePicture } from "./portable-picture.ts";
import { selectionBetween } from "./positions.ts";
import { moveByRow, tableAround } from "./row-moves.ts";
import { TabPassage } from "./tab-passage.ts";

/**
 * Turns keys, typed text and the clipboard into commands. The browser never edits the page itself,
 * except while an input method composes.
 */
export function inputProps(session: Session, attempt: Attempt): EditorProps {
  const remove = (direction: Direction, unit: "character" | "word") => () =>
    session.run(deleteBeside(direction, unit), direction);
  const handlers: Record<string, () => unknown> = {
    Enter: () => session.breakParagraph(),
    Backspace: remove("backward", "character"),
    "Shift-Backspace": remove("backward", "character"),
    "Ctrl-Backspace": remove("backward", "word"),
    "Alt-Backspace": remove("backward", "word"),
    Delete: remove("forward", "character"),
    "Ctrl-Delete": remove("forward", "word"),
    "Alt-Delete": remove("forward", "word"),
    // The browser would skip whatever it has not laid out yet, which is all that is far from the screen.
    ...Object.fromEntries(
      ["Ctrl", "Alt"].flatMap((key) => [
        [`${key}-ArrowUp`, () => goByParagraph(session, -1, false)],
        [`${key}-ArrowDown`, () => goByParagraph(session, 1, false)],
        [`${key}-Shift-ArrowUp`, () => goByParagraph(session, -1, true)],
        [`${key}-Shift-ArrowDown`, () => goByParagraph(session, 1, true)],
      ]),
    ),
    "Mod-End": () => goToEnd(session, false),
    "Mod-Shift-End": () => goToEnd(session, true),
    "Cmd-ArrowDown": () => goToEnd(session, false),
    "Cmd-Shift-ArrowDown": () => goToEnd(session, true),
  };
  const bindings = Object.entries(handlers).map(([key, handle]) => [
    key,
    consuming(() => attempt(handle)),
  ]);

  const passage = new TabPassage(session);
  const tab = (steps: 1 | -1) => () => {
    if (passage.leadsOn) return false;
    attempt(() => pressTab(session, steps));
    return true;
  };

  /** Where the mouse was pressed, until it is released. After three clicks, it selects whole paragraphs. */
  let pressed: { x: number; y: number; isBeside: boolean; paragraph?: number } | undefined;

  function copy(event: ClipboardEvent): boolean {
    event.preventDefault();
    attempt(() => {
      if (event.clipboardData && !isCaret(session.snapshot.selection))
        writeSelection(session, event.clipboardData);
      if (event.type === "cut") session.run(cutSelection);
    });
    return true;
  }

  return {
    handleKeyDown: keydownHandler({
      ...Object.fromEntries(bindings),
      Tab: tab(1),
      "Shift-Tab": tab(-1),
      ArrowUp: moveByRow(session, -1, false),
      ArrowDown: moveByRow(session, 1, false),
      "Shift-ArrowUp": moveByRow(session, -1, true),
      "Shift-ArrowDown": moveByRow(session, 1, true),
    }),

    handleDOMEvents: {
      keydown(_view, event) {
        passage.noteKeyDown(event);
        const selectsAll = /^(Control|Meta)\+a$/.test(keyChord(event));
        if (selectsAll) selectAll(session, event);
        return selectsAll;
      },
      keyup(_view, event) {
        passage.noteKeyUp(event);
      },
      // Typed text arrives with `beforeinput`; the view would insert some of it by itself.
      keypress: () => true,
      beforeinput(view, event) {
        if (event.isComposing || !event.cancelable) return false;
        event.preventDefault();
        attempt(() => handleInput(session, view, event));
        return true;
      },
      mousedown(view, event) {
        passage.noteWork();
        if (event.button !== 0) {
          pointAt(session, view, event);
          return false;
        }
        if (event.detail === 1 && !event.shiftKey) leaveSelection(session, view, event);
        const isBeside = isBesideText(view, event);
        pressed = { x: event.clientX, y: event.clientY, isBeside };
        if (event.detail === 2) return isBeside && refuse(event);
        const paragraph = event.detail > 2 ? placeOf(view, event)?.head.key : undefined;
        if (paragraph === undefined) return false;
        pressed.paragraph = paragraph;
        selectParagraphs(session, paragraph, paragraph);
        // The browser would take everything for a click between two paragraphs.
        return refuse(event);
      },
      // Without this, a drag that leaves the frame would stop there, and the frame not learn of the release.
      pointermove(view, event) {
        const { buttons, pointerId, clientX, clientY } = event;
        if (buttons === 0) pressed = undefined;
        if (!pressed || Math.hypot(clientX - pressed.x, clientY - pressed.y) <= 8) return;
        view.dom.setPointerCapture(pointerId);
        const reached = pressed.paragraph && placeOf(view, event)?.head.key;
        if (reached) selectParagraphs(session, pressed.paragraph!, reached);
      },
      mouseup(view, event) {
        if (pressed) selectWholeCells(view, pressed.isBeside && isBesideText(view, event));
        pressed = undefined;
      },
      copy: (_view, event) => copy(event),
      cut: (_view, event) => copy(event),
      paste(_view, event) {
        event.preventDefault();
        const data = event.clipboardData;
        if (data) attempt(() => paste(session, data));
        return true;
      },
      dragstart: (_view, event) => refuse(event),
      drop: (_view, event) => refuse(event),
    },
  };
}

/**
 * Reports the key as handled even when the command does not apply, so that the browser never acts
 * on it.
 */
function consuming(handle: () => unknown): () => boolean {
  return () => {
    handle();
    return true;
  };
}

function refuse(event: Event): boolean {
  event.preventDefault();
  return true;
}

function handleInput(session: Session, view: EditorView, event: InputEvent): void {
  const { inputType, data, dataTransfer } = event;
  if (inputType === "historyUndo") session.travel("undo");
  else if (inputType === "historyRedo") session.travel("redo");
  else if (inputType === "insertParagraph") session.breakParagraph();
  else if (inputType === "insertLineBreak") session.type("\n");
  else if (inputType === "insertText" || inputType === "insertReplacementText")
    session.type(data ?? dataTransfer?.getData("text/plain") ?? "");
  else if (/^delete.*(Back|For)ward$/.test(inputType)) {
    const direction = inputType.endsWith("Backward") ? "backward" : "forward";
    // Only the browser knows where a line on the screen begins.
    if (inputType.includes("Line")) selectTarget(session, view, event);
    session.run(
      deleteBeside(direction, inputType.includes("Word") ? "word" : "character"),
      direction,
    );
  }
}

/** More paragraphs than any real document has. A small forged clipboard can hold millions. */
const MOST_PARAGRAPHS = 100_000;

function assertFits(paragraphs: number): void {
  if (paragraphs > MOST_PARAGRAPHS)
    throw new Error(
      `That is too much to paste: ${paragraphs.toLocaleString("en")} paragraphs. Copy less at a time.`,
    );
}

/** The browser itself leaves out all but the text when the person pastes without formatting. */
async function paste(session: Session, data: DataTransfer): Promise<void> {
  const clip = readClip(session, data);
  if (clip) {
    session.run(pasteClip(clip));
    return;
  }
  const foreign = readForeignClip(data);
  if (foreign) {
    assertFits(foreign.clip.blocks.flatMap(paragraphsWithin).length);
    session.run(pasteForeignClip(foreign.clip));
    if (!foreign.isComplete)
      throw new Error(
        "Some charts, shapes or pictures are missing, or citations are only text, because they can't be copied into another document.",
      );
    return;
  }
  // Reading and redrawing pictures takes a while, in which the person may type on.
  const runHere = session.holdPlace();
  const text = readLines(data);
  const { body, pictures, missing } = readPage(data);
  const outline = readHtml(body, pictures.size > 0 ? await portable(pictures) : pictures);
  const lines = outline.length > 0 ? [] : text;
  const paragraphs = flattened(outline);
  assertFits(Math.max(lines.length, paragraphs.length));
  const hasContent = lines.length > 0 || paragraphs.some(({ spans }) => spans.length > 0);
  const file = hasContent ? undefined : await readPictureFile(data);
  if (file) runHere(insertPicture(await portablePicture(file)));
  else if (outline.length > 0) runHere(pasteOutline(outline));
  else if (lines.length > 0) runHere(pasteLines(lines));
  if (missing > 0)
    throw new Error(
      "Some pictures are missing, because they are too large for the clipboard. Copy fewer at a time, or insert them from their files.",
    );
}

async function portable(pictures: Page["pictures"]): Promise<Page["pictures"]> {
  const redrawn = [...pictures].map(
    async ([image, { bytes, width }]) =>
      [image, { bytes: await portablePicture(bytes), width }] as const,
  );
  return new Map(await Promise.all(redrawn));
}

/** Selects what the browser would change. */
function selectTarget(session: Session, view: EditorView, event: InputEvent): void {
  const [range] = event.getTargetRanges();
  const selection =
    range &&
    selectionBetween(
      view.state.doc,
      view.posAtDOM(range.startContainer, range.startOffset),
      view.posAtDOM(range.endContainer, range.endOffset),
    );
  if (selection) session.select(selection);
}

/** The place in the text at or beside the mouse. */
export function placeOf(view: EditorView, event: MouseEvent): Selection | undefined {
  const position = view.posAtCoords({ left: event.clientX, top: event.clientY })?.pos;
  return position === undefined ? undefined : selectionBetween(view.state.doc, position, position);
}

/**
 * Puts the caret where the mouse is pressed. In selected text, the browser would expect that to be dragged
 * elsewhere, which is refused, and then select from where the mouse is by then.
 */
function leaveSelection(session: Session, view: EditorView, event: MouseEvent): void {
  const pressed = isCaret(session.snapshot.selection) ? undefined : placeOf(view, event);
  if (pressed) session.select(pressed);
}

/**
 * Puts the caret where a menu is asked for, unless that is in selected text. While something else has the
 * keyboard, the browser would leave it where it was, and the menu would act there.
 */
function pointAt(session: Session, view: EditorView, event: MouseEvent): void {
  const place = placeOf(view, event);
  if (!place) return;
  const { key, offset } = place.head;
  const isSelected = selectedStretches(session.snapshot).some(
    ({ paragraph, begin, end }) => paragraph.key === key && begin <= offset && offset <= end,
  );
  if (!isSelected) session.select(place);
}

function isBesideText(view: EditorView, { clientX, clientY }: MouseEvent): boolean {
  return !(view.root as Document).elementFromPoint(clientX, clientY)?.closest("p, table");
}

/**
 * The mouse seldom begins and ends exactly at the edge of a cell's text, and only whole rows can be moved.
 * Who moves it from row to row beside a table means these rows, and so does who begins or ends above or below it.
 */
function selectWholeCells(view: EditorView, isBeside: boolean): void {
  const selection = (view.root as Document).getSelection();
  if (!selection?.anchorNode || !selection.focusNode) return;
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection;
  const [from, to] = [cellAround(anchorNode, focusNode), cellAround(focusNode, anchorNode)];
  if (!from && !to) return;
  const selectsRows = isBeside || !from || !to || tableAround(from) !== tableAround(to);
  const isForward =
    anchorNode.compareDocumentPosition(focusNode) & Node.DOCUMENT_POSITION_FOLLOWING;
  const startOf = (cell: Element) =>
    [selectsRows ? cell.parentElement!.firstElementChild! : cell, 0] as const;
  const endOf = (cell: Element) => {
    const last = selectsRows ? cell.parentElement!.lastElementChild! : cell;
    return [last, last.childNodes.length] as const;
  };
  const anchor = from ? (isForward ? startOf : endOf)(from) : ([anchorNode, anchorOffset] as const);
  const head = to ? (isForward ? endOf : startOf)(to) : ([focusNode, focusOffset] as const);
  selection.setBaseAndExtent(...anchor, ...head);
}

/** The outermost cell around a node that doesn't hold the other one as well. */
function cellAround(node: Node, other: Node): Element | undefined {
  const cell = (node instanceof Element ? node : node.parentElement)?.closest("td");
  if (!cell || cell.contains(other)) return undefined;
  return cellAround(cell.parentElement!, other) ?? cell;
}

/** Selects all from one paragraph to another one of the same story, which may be above. */
function selectParagraphs(session: Session, from: number, to: number): void {
  const story = storyAround(session.snapshot.state, to);
  const [start, end] = [from, to].map((wanted) => story.findIndex(({ key }) => key === wanted));
  if (start! < 0) return;
  const [first, last] = [story[Math.min(start!, end!)]!, story[Math.max(start!, end!)]!];
  const top = { key: first.key, offset: 0 };
  const bottom = { key: last.key, offset: plainTextOf(last).length };
  session.select(start! <= end! ? { anchor: top, head: bottom } : { anchor: bottom, head: top });
}

function selectAll(session: Session, event: Event): void {
  event.preventDefault();
  const { state, selection } = session.snapshot;
  const [first] = storyAround(state, selection.head.key);
  session.select({ anchor: { key: first!.key, offset: 0 }, head: endOfStory(session) });
}

/** Goes to the end of the text or the note. To the browser, the last note is the end of the text. */
function goToEnd(session: Session, selects: boolean): void {
  const head = endOfStory(session);
  session.goTo({ anchor: selects ? session.snapshot.selection.anchor : head, head });
}

/** Goes to the start of the next paragraph, or back to that of this one, and then of the one before. */
function goByParagraph(session: Session, direction: 1 | -1, selects: boolean): void {
  const { state, selection } = session.snapshot;
  const { key, offset } = selection.head;
  const story = storyAround(state, key);
  const index = story.findIndex((paragraph) => paragraph.key === key);
  const next = direction < 0 && offset > 0 ? story[index] : story[index + direction];
  const end = direction > 0 ? endOfStory(session) : { key, offset: 0 };
  const head = next ? { key: next.key, offset: 0 } : end;
  session.goTo({ anchor: selects ? selection.anchor : head, head });
}

function endOfStory({ snapshot: { state, selection } }: Session): Point {
  const last = storyAround(state, selection.head.key).at(-1)!;
  return { key: last.key, offset: plainTextOf(last).length };
}

function pressTab(session: Session, steps: 1 | -1): void {
  if (session.run(goToCell(steps))) return;
  const [first, ...others] = selectedStretches(session.snapshot);
  const isAtItemStart = first?.begin === 0 && listReaderOf(session.snapshot.state)(first.paragraph);
  if (steps < 0 || others.length > 0 || isAtItemStart) session.run(indent(steps));
  else session.type("\t");
}
