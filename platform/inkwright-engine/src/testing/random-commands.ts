/*
 * Drives a session with one command picked at random, for tests that run long sequences. Each call
 * lists the body's paragraphs afresh, may move the selection, notes where it stands and then runs
 * the command. All choices come from `random`, so a repeatable source replays the same sequence
 * from the same state.
 */
import { deleteBeside, deleteSelection } from "../editor/commands/deleting.ts";
import { applyStyle, formatText, indent, toggleList } from "../editor/commands/formatting.ts";
import {
  breakPage,
  breakSection,
  insertPicture,
  isInBodyText,
  setUpPage,
} from "../editor/commands/pages.ts";
import { pasteLines } from "../editor/commands/pasting.ts";
import type { Command } from "../editor/commands/selection.ts";
import type { Session } from "../editor/commands/session.ts";
import { addRow, addTable, goToCell, removeRow, removeTable } from "../editor/commands/tables.ts";
import { breakParagraph, typeText } from "../editor/commands/typing.ts";
import { formattingChange } from "../edits/formatting.ts";
import { paragraphsOf } from "../model/blocks.ts";
import { bodyOf } from "../model/parts.ts";
import { plainTextOf } from "../model/pieces.ts";
import { PIXEL_PNG } from "./docx-fixture.ts";

/**
 * Gives undefined in place of the command's result when the selection is outside body text.
 */
const inBodyText =
  (command: Command): Command =>
  (snapshot, editing) =>
    isInBodyText(snapshot) ? command(snapshot, editing) : undefined;

/** The editor's commands that review mode offers, by name. */
const commandsWith = (words: () => string): Record<string, Command> => ({
  // `words` is called when the command runs, not when the table is built, so picking another
  // command draws no text.
  type: (snapshot, editing) => typeText(`${words()} `)(snapshot, editing),
  enter: breakParagraph,
  backspace: deleteBeside("backward", "character"),
  deleteWord: deleteBeside("forward", "word"),
  deleteSelection,
  paste: (snapshot, editing) => pasteLines([words(), "", words()])(snapshot, editing),
  bold: formatText(formattingChange({ bold: true })),
  heading: applyStyle("Heading 2"),
  list: toggleList("bullet"),
  indent: indent(1),
  picture: insertPicture(PIXEL_PNG),
  page: inBodyText(breakPage),
  section: inBodyText(breakSection),
  margins: setUpPage({ left: 500 }),
  table: addTable({ rows: 1, columns: 2 }),
  row: addRow("above"),
  nextCell: goToCell(1),
  removeRow,
  removeTable,
});

/**
 * Runs a random command, mostly at a new random selection. Returns what it did, for a failing test to say. Text that it
 * writes comes from `words`.
 */
export function runRandomCommand(
  session: Session,
  random: (bound: number) => number,
  words = () => "word",
): string {
  const paragraphs = paragraphsOf(bodyOf(session.snapshot.state));
  // An index past the end falls back to the last paragraph: with 5 paragraphs, 4 + 3 gives 4.
  function pointIn(index: number) {
    const paragraph = paragraphs[Math.min(index, paragraphs.length - 1)]!;
    const { length } = plainTextOf(paragraph);
    // Start, end and a random offset are equally likely, which favours the edges. Both draws
    // happen whichever is taken.
    return { key: paragraph.key, offset: [0, length, random(length + 1)][random(3)]! };
  }
  // One time in three the selection stays where the previous command left it.
  if (random(3) > 0) {
    const index = random(paragraphs.length);
    const anchor = pointIn(index);
    // Half of these selections are carets. The others reach up to three paragraphs on, and within
    // one paragraph the head may come before the anchor.
    session.select({ anchor, head: random(2) === 0 ? anchor : pointIn(index + random(4)) });
  }
  const { anchor, head } = session.snapshot.selection;
  // Worked out before the command runs, since it may change the paragraphs. A selection from
  // paragraph 3 to 4 reads "3:0-4:12"; a key that is not in the list shows as -1.
  const places = [anchor, head].map(
    ({ key, offset }) => `${paragraphs.findIndex((each) => each.key === key)}:${offset}`,
  );
  const commands = Object.entries(commandsWith(words));
  const [name, command] = commands[random(commands.length)]!;
  session.run(command);
  return `${name} at ${places.join("-")}`;
}
