// The tools that change Word documents. Their names and arguments are those that the messages of the
// authoring package mention, so that a model can follow them.

import type { Decision } from "@kyr/authoring/revision-decision.ts";
import type { Insertions } from "./insertions.ts";
import { arr, bool, int, obj, oneOf, opt, str, union } from "./parameters.ts";
import { defineTool, type Tool } from "./tool.ts";
import type { WordAccess } from "./word-access.ts";
import { DEFAULT_AUTHOR, newMarkdown } from "./word-work.ts";

const path = str({ minLength: 1, description: "The Word document." });
/**
 * Used for edited or removed blocks and for the neighbours that insert-block takes; the work
 * behind the tools turns it into a block with resolveId.
 */
const id = str({ description: 'A block\'s id: what follows "block=" in its target.' });
/**
 * changeOptions in word-work.ts falls back to the same constant when this is left out, so the
 * description and the behaviour stay in step.
 */
const propose = opt(
  str({ minLength: 1, description: `The name to work under; "${DEFAULT_AUTHOR}" by default.` }),
);
/**
 * Leaving it out means tracked: changeOptions negates it into the `propose` flag of the authoring
 * package, so undefined and false both give a tracked change.
 */
const untracked = opt(
  bool({
    description:
      "Changes the text outright. Only when the person asked for no tracking, or in a copy that becomes a new letter or form.",
  }),
);

/** The agent's tools for Word documents, besides reading and searching. */
export function wordTools(word: WordAccess, insertions: Insertions): Tool[] {
  return [
    ...blockTools(word, insertions),
    replaceText(word),
    createDocument(word),
    ...commentTools(word),
    listRevisions(word),
    decideRevisions(word, "accept"),
    decideRevisions(word, "reject"),
  ];
}

/**
 * The first two tools write text and go through `insertions`, which supplies the numbers and
 * places that the model has seen. The two removals write none and call word.change directly.
 */
function blockTools(word: WordAccess, insertions: Insertions): Tool[] {
  const editBlock = defineTool({
    name: "edit-block",
    description:
      "Rewords one paragraph or table cell of a Word document, as a tracked change. Give its whole new text on one line, without its automatic number; only the words that differ are changed, and they keep the look of their place. **bold**, *italic* and a leading # that makes it a heading count; write an asterisk as \\*.",
    changes: true,
    parameters: obj({
      path,
      id,
      text: str(),
      style: opt(str({ minLength: 1, description: 'A paragraph style, such as "Heading 2".' })),
      propose,
      untracked,
    }),
    // Pass on `known`, not `args`: the work also reads `seen`, which the schema doesn't offer.
    // With it, a number copied from an earlier read, such as 4.3 on a clause that is now 4.4, can
    // still be recognised as automatic.
    run: (args, call) =>
      insertions.reword(args, (known) => word.change("editBlock", known, call, [known.id])),
  });

  const insertBlock = defineTool({
    name: "insert-block",
    description:
      "Inserts paragraphs, headings and list items into a Word document, as a tracked change. The text is Markdown, one block a line. Write headings and numbers as read shows them, such as `## Rent`, `4.3 Pets` or `(b) dogs`: a new block looks like its neighbours, and has an automatic number where they have. Two leading spaces make an item of a list one level deeper. Give one of after, before and at; beside a table cell means inside it, but a line such as `| Keys | 20 |` becomes a row of its table. Several calls at once keep their order at the same place, and are numbered as you have read the document, not as it will be.",
    changes: true,
    parameters: obj({
      path,
      text: str(),
      after: opt(id),
      before: opt(id),
      at: opt(oneOf(["start", "end"])),
      propose,
      untracked,
    }),
    // The schema lets all three places be absent or given together; positionOf later throws unless
    // exactly one is there. With `at`, both entries of the id list are undefined.
    run: (args, call) =>
      insertions.run(args, (placed) =>
        word.change("insertBlock", placed, call, [placed.after, placed.before]),
      ),
  });

  const removeBlocks = defineTool({
    name: "remove-blocks",
    description: "Removes paragraphs and whole tables from a Word document, as a tracked change.",
    changes: true,
    parameters: obj({ path, ids: arr(id, { minItems: 1 }), propose, untracked }),
    // The outcome quotes each block as it read before, under "Marked as deleted", or "Removed"
    // when untracked is set.
    run: (args, call) => word.change("removeBlocks", args, call, args.ids),
  });

  const removeRows = defineTool({
    name: "remove-rows",
    description:
      "Removes rows from the tables of a Word document, as a tracked change. Name each row by one of its cells.",
    changes: true,
    parameters: obj({ path, ids: arr(id, { minItems: 1 }), propose, untracked }),
    run: (args, call) => word.change("removeRows", args, call, args.ids),
  });

  return [editBlock, insertBlock, removeBlocks, removeRows];
}

/**
 * The work tries the replacement on a draft first. If the words stand there three times and `all`
 * is unset, the trial counts 3 and throws before the document is touched; a count of 0 throws too.
 */
function replaceText(word: WordAccess): Tool {
  return defineTool({
    name: "replace-text",
    description:
      "Replaces words within paragraphs anywhere in a Word document, headers and notes included, as a tracked change. Both texts are plain, without Markdown but <br> for a line break; plain quotation marks, spaces and dashes also stand for typeset ones, which stay. The old text must stand there once, unless all is set.",
    changes: true,
    parameters: obj({
      path,
      find: str({ minLength: 1 }),
      replacement: str(),
      all: opt(bool()),
      propose,
      untracked,
    }),
    // No block ids are passed, as the text itself finds the place. The blocks to show afterwards
    // are those whose ids are new, at most 20.
    run: (args, call) => word.change("replaceText", args, call),
  });
}

function createDocument(word: WordAccess): Tool {
  return defineTool({
    name: "create-document",
    description:
      "Writes a new Word document (.docx, or .odt or .rtf) from Markdown: one paragraph, heading or list item a line, without tables. Put <br> between the lines of an address, so that they stand close together. Other marks, such as ---, > and `, would show.",
    changes: true,
    parameters: obj({ path, text: str() }),
    // newMarkdown runs before word.create is called, so a link, a note marker such as [^3] or a
    // clause marker throws before anything is written. It also escapes signs, as in "12 * 900".
    run: (args, call) => word.create(args.path, newMarkdown(args.text), call),
  });
}

/**
 * A thread's number is its place in the list, starting at 1, and resolved threads count too.
 */
function commentTools(word: WordAccess): Tool[] {
  const listComments = defineTool({
    name: "list-comments",
    description: "Lists the comment threads of a Word document with their numbers and replies.",
    parameters: obj({ path }),
    run: (args, call) => word.read("listComments", args, call),
  });

  const replyComment = defineTool({
    name: "reply-comment",
    description: "Replies in an open comment thread of a Word document, in plain text.",
    changes: true,
    parameters: obj({
      path,
      thread: union([int(), str()], {
        description: "The thread's number in list-comments, or a piece of its first comment.",
      }),
      text: str(),
      propose,
    }),
    // A thread given as "2" is taken as the number 2, so a piece of a comment must hold more than
    // digits. As `untracked` isn't offered, changeOptions always sets `propose` to true here.
    run: (args, call) => word.change("replyComment", args, call),
  });

  return [listComments, replyComment];
}

function listRevisions(word: WordAccess): Tool {
  return defineTool({
    name: "list-revisions",
    description:
      "Lists the tracked changes in the body and notes of a Word document by block, each with its id, type, author and date.",
    parameters: obj({ path }),
    // The ids printed here are the ones that accept-revisions and reject-revisions take.
    run: (args, call) => word.read("listRevisions", args, call),
  });
}

/**
 * The decision's word builds the tool's name, the document method (`acceptRevisions`) and the
 * outcome ("accepted"), so another value would have to fit all three.
 */
function decideRevisions(word: WordAccess, decision: Decision): Tool {
  return defineTool({
    name: `${decision}-revisions`,
    description: `Makes a Word document ${decision} tracked changes: all, or those that ids and author choose. Only your own, unless include-others is set.`,
    changes: true,
    parameters: obj({
      path,
      ids: opt(arr(str(), { description: "As list-revisions shows them." })),
      author: opt(str({ description: "A recorded author, or the name that you proposed under." })),
      "include-others": opt(
        bool({ description: `Only when the person asked to ${decision} another author's change.` }),
      ),
    }),
    // Both tools share one piece of work, told apart by `decision`. One id can settle two changes
    // when text was moved, and the outcome then says so.
    run: (args, call) => word.change("decideRevisions", { ...args, decision }, call),
  });
}
