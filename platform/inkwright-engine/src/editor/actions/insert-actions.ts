/*
 * Maps action ids to the commands that insert breaks, pictures, links and tables. Actions that
 * need no input wrap a command directly, while the others first wait for an answer from `controls`
 * and then run a command on the session with it. A dismissed dialog leaves the document as it was.
 * Availability is worked out from the session's snapshot when asked, so it follows the selection.
 */
import { isUnmerged } from "../../edits/tables.ts";
import { linkAt, removeLink, setLink } from "../commands/links.ts";
import { breakPage, breakSection, insertPicture, isInBodyText } from "../commands/pages.ts";
import type { Command } from "../commands/selection.ts";
import {
  addColumn,
  addRow,
  addTable,
  cellAt,
  removeColumn,
  removeRow,
  removeTable,
} from "../commands/tables.ts";
import { typeText } from "../commands/typing.ts";
import { type Action, type ActionContext, commandAction } from "./action.ts";

const isInBody = ({ session }: ActionContext) => isInBodyText(session.snapshot);
const isInLink = ({ session }: ActionContext) => linkAt(session.snapshot);

/** The actions that insert breaks, pictures, links and tables, and that change links and tables. */
export const INSERT_ACTIONS: Record<string, Action> = {
  "insert.line-break": commandAction("Line Break", typeText("\n"), { shortcuts: ["Shift+Enter"] }),
  "insert.page-break": commandAction("Page Break", breakPage, {
    shortcuts: ["Mod+Enter"],
    isAvailable: isInBody,
  }),
  "insert.section-break-next-page": commandAction("Section Break (Next Page)", breakSection, {
    shortcuts: ["Mod+Shift+Enter"],
    isAvailable: isInBody,
  }),
  "insert.image": { label: "Insert Image", edits: true, run: choosePicture },
  "insert.link": {
    label: "Insert Link",
    shortcuts: ["Mod+K"],
    edits: "untrackable",
    // A link may not span paragraphs, so both ends of the selection must have the same paragraph
    // key. A caret meets this too.
    isAvailable: ({ session: { snapshot } }) =>
      snapshot.selection.anchor.key === snapshot.selection.head.key,
    run: askForLink,
  },
  "link.edit": { label: "Edit Link", edits: "untrackable", isAvailable: isInLink, run: askForLink },
  "link.remove": commandAction("Remove Link", removeLink, {
    edits: "untrackable",
    isAvailable: isInLink,
  }),
  "table.insert": { label: "Insert Table", edits: true, run: askForTable },
  "table.insert-row-above": rowAction("Insert Row Above", addRow("above")),
  "table.insert-row-below": rowAction("Insert Row Below", addRow("below")),
  "table.insert-column-left": columnAction("Insert Column Left", addColumn("left")),
  "table.insert-column-right": columnAction("Insert Column Right", addColumn("right")),
  "table.delete-row": rowAction("Delete Row", removeRow),
  "table.delete-column": columnAction("Delete Column", removeColumn),
  "table.delete": rowAction("Delete Table", removeTable),
};

function rowAction(label: string, command: Command): Action {
  return commandAction(label, command, { isAvailable: ({ session }) => cellAt(session.snapshot) });
}

function columnAction(label: string, command: Command): Action {
  return commandAction(label, command, {
    edits: "untrackable",
    isAvailable({ session }) {
      // Outside a table `place` is empty and the merge test is skipped. Inside one, a merged table
      // still allows the row actions but not the column ones.
      const place = cellAt(session.snapshot);
      return place && isUnmerged(place.table);
    },
  });
}

async function choosePicture({ session, controls }: ActionContext): Promise<void> {
  // The person may look for the file for a while, and a large photo takes seconds.
  const runHere = session.holdPlace();
  // The place must be held before this wait, or the picture would land wherever the selection is
  // by then.
  const picture = await controls.choosePicture();
  if (!picture) return;
  try {
    runHere(insertPicture(picture.bytes));
  } catch (cause) {
    // Puts the file's name before the reason, and keeps the first error as the cause.
    throw new Error(`"${picture.name}" can't be inserted: ${(cause as Error).message}.`, { cause });
  }
}

async function askForLink({ session, controls }: ActionContext): Promise<void> {
  const fields = [{ label: "Address", value: linkAt(session.snapshot)?.address }];
  // A dismissed dialog gives no list, so `answer` is undefined and nothing runs below.
  const [answer] = (await controls.ask({ title: "Link", submit: "Apply", fields })) ?? [];
  const typed = answer?.trim();
  if (typed) session.run(setLink(addressOf(typed), typed));
}

/** Normalizes a typed link address. Word processors refuse a file with a malformed link. */
function addressOf(typed: string): string {
  if (typed.startsWith("#")) return typed;
  // The pattern has no dot, so a dotted host name followed by a port isn't taken for a scheme.
  const hasScheme = /^[a-z][a-z\d+-]*:/i.test(typed);
  const address = URL.parse(
    hasScheme ? typed : /^[^/\s]+@/.test(typed) ? `mailto:${typed}` : `https://${typed}`,
  );
  if (!address) throw new Error(`"${typed}" is not an address.`);
  return address.href;
}

async function askForTable({ session, controls }: ActionContext): Promise<void> {
  const answers = await controls.ask({
    title: "Insert table",
    submit: "Insert",
    fields: [
      { label: "Rows", kind: "count", value: "3", max: 200 },
      { label: "Columns", kind: "count", value: "3", max: 63 },
    ],
  });
  // The answers are text in the order of the fields, so rows must stay first.
  if (answers) session.run(addTable({ rows: Number(answers[0]), columns: Number(answers[1]) }));
}
