// The tools that change Word documents. Their names and arguments are those that the messages of the
// authoring package mention, so that a model can follow them.
import type { AgentTool } from "@earendil-works/pi-agent-core";
import { arr, bool, int, obj, oneOf, opt, str, union } from "@earendil-works/pi-schema";
import type { BlockEditResult, ChangeOptions, InsertPosition } from "@kyr/authoring/block-edits.ts";
import { resolveId } from "@kyr/authoring/blocks.ts";
import type { AuthoringDocument } from "@kyr/authoring/document.ts";
import type { Decision } from "@kyr/authoring/revision-decision.ts";
import { blockTarget } from "../documents/citation-target.ts";
import { CLAUSE_MARKER, clauseNumbersOf } from "../documents/clause-numbers.ts";
import { counted, defineTool } from "./tool.ts";
import type { WordAccess } from "./word-access.ts";

/** The name under which changes are proposed, unless the model or the app gives another. */
const DEFAULT_AUTHOR = "Document Assistant";

/** What `read` shows of underlining, strikeout and comments. Copied into an edit, it would become text. */
const SHOWN_MARKUP = /<\/?u>|~~|\{>>.*?<<\}/g;

const path = str({ minLength: 1, description: "The Word document." });
const id = str({ description: 'A block\'s id: what follows "block=" in its target.' });
const propose = opt(
  str({ minLength: 1, description: `The name to work under; "${DEFAULT_AUTHOR}" by default.` }),
);
const untracked = opt(
  bool({ description: "Changes the text outright. Only when the person asked for no tracking." }),
);

/** The agent's tools for Word documents, besides reading and searching. */
export function wordTools(word: WordAccess): AgentTool[] {
  return [
    ...blockTools(word),
    replaceText(word),
    createDocument(word),
    ...commentTools(word),
    listRevisions(word),
    decideRevisions(word, "accept"),
    decideRevisions(word, "reject"),
  ];
}

function changeOptions(args: { propose?: string; untracked?: boolean }): ChangeOptions {
  return { propose: !args.untracked, author: args.propose ?? DEFAULT_AUTHOR };
}

function blockTools(word: WordAccess): AgentTool[] {
  const editBlock = defineTool({
    name: "edit-block",
    description:
      "Rewords one paragraph or table cell of a Word document, as a tracked change. Give its whole new text on one line, without its automatic number; only the words that differ are changed, and they keep the look of their place. **bold**, *italic* and a leading # for a heading count; write an asterisk as \\*.",
    changes: true,
    parameters: obj({
      path,
      id,
      text: str(),
      style: opt(str({ minLength: 1, description: 'A paragraph style, such as "Heading 2".' })),
      propose,
      untracked,
    }),
    run: (args) =>
      word.change(args.path, async (document, name) => {
        const options = { ...changeOptions(args), style: args.style };
        const text = await withoutWhatReadAdds(document, args.id, args.text);
        const result = await document.editBlock(args.id, text, options);
        const heading = result.count > 0 ? "The block now reads:" : "The block already reads so:";
        return withBlocks(heading, result, name);
      }),
  });

  const insertBlock = defineTool({
    name: "insert-block",
    description:
      "Inserts paragraphs, headings and list items into a Word document, as a tracked change. The text is Markdown, one block a line, without tables; an item joins the list before it, and two leading spaces make it one level deeper. Give one of after, before and at; beside a table cell means inside it.",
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
    run: (args) =>
      word.change(args.path, async (document, name) => {
        const result = await document.insertBlocks(
          refuseClauseMarkers(args.text),
          positionOf(args),
          changeOptions(args),
        );
        return withBlocks(`Inserted ${counted(result.count, "block")}:`, result, name);
      }),
  });

  const removeBlocks = defineTool({
    name: "remove-blocks",
    description: "Removes paragraphs and whole tables from a Word document, as a tracked change.",
    changes: true,
    parameters: obj({ path, ids: arr(id, { minItems: 1 }), propose, untracked }),
    run: (args) =>
      word.change(args.path, async (document) => {
        const { count, blocks } = await document.removeBlocks(args.ids, changeOptions(args));
        const heading = `${args.untracked ? "Removed" : "Marked as deleted"}: ${counted(count, "block")}.`;
        return [heading, ...blocks.map(({ markdown }) => `- ${oneLine(markdown)}`)].join("\n");
      }),
  });

  return [editBlock, insertBlock, removeBlocks];
}

/** A block's new text without the markup and the number that were copied from a read. */
async function withoutWhatReadAdds(document: AuthoringDocument, id: string, written: string) {
  const text = written.replace(SHOWN_MARKUP, "").replace(CLAUSE_MARKER, "");
  const elements = await document.elementsNow();
  const target = resolveId(elements, id);
  const { pointer } = elements
    .flatMap((element) => (element.kind === "table" ? [element, ...element.cells] : [element]))
    .find((element) => element.id === target.id)!;
  const numbers = await clauseNumbersOf(document);
  const number = numbers.get(target.kind === "cell" ? `${pointer}/elements/0` : pointer);
  if (!number || target.text.trimStart().startsWith(number)) return text;
  // Without any punctuation, as in "3 months" or "A tenant", it is the first word of a sentence.
  const stop = /^\w+$/.test(number) ? "[.)]" : "\\.?";
  return text.replace(new RegExp(`^(\\s*(?:#+ |\\*+)?)${RegExp.escape(number)}${stop}\\s+`), "$1");
}

/** New text can't choose its automatic number, and the marker must not become text. */
function refuseClauseMarkers(text: string): string {
  const [marker] = text.match(CLAUSE_MARKER) ?? [];
  if (!marker) return text;
  throw new Error(
    `${marker.trim()} shows an automatic number and is not text, so nothing was changed. Leave it out. A new numbered clause is a list item: begin its line with "1. ", after two spaces for each level below the first.`,
  );
}

function positionOf(args: { after?: string; before?: string; at?: "start" | "end" }) {
  const { after, before, at } = args;
  const given: InsertPosition[] = [
    ...(after ? [{ after }] : []),
    ...(before ? [{ before }] : []),
    ...(at ? [{ at }] : []),
  ];
  if (given.length === 1) return given[0]!;
  throw new Error("Give exactly one of after, before and at. Nothing was changed.");
}

function replaceText(word: WordAccess): AgentTool {
  return defineTool({
    name: "replace-text",
    description:
      "Replaces words within paragraphs anywhere in a Word document, headers and notes included, as a tracked change. Both texts are plain and exact, without Markdown. The old text must stand there once, unless all is set.",
    changes: true,
    parameters: obj({
      path,
      find: str({ minLength: 1 }),
      replacement: str(),
      all: opt(bool()),
      propose,
      untracked,
    }),
    run: ({ find, replacement, all, ...args }) =>
      word.change(args.path, async (document, name) => {
        refuseClauseMarkers(replacement);
        const trial = await document.read((draft) => draft.replaceText(find, replacement));
        if (trial.count === 0) {
          throw new Error(
            `That text doesn't stand in a paragraph of ${name}, or already reads so. Read it again to copy it, without its markup.`,
          );
        }
        if (trial.count > 1 && !all) {
          throw new Error(
            `That text stands in ${name} ${trial.count} times, so nothing was changed. Give more of the text around it, or set all.`,
          );
        }
        const { count } = await document.replaceText(find, replacement, changeOptions(args));
        return `Replaced in ${counted(count, "place")}.`;
      }),
  });
}

function createDocument(word: WordAccess): AgentTool {
  return defineTool({
    name: "create-document",
    description:
      "Writes a new Word document (.docx, or .odt or .rtf) from Markdown: one paragraph, heading or list item a line, without tables.",
    changes: true,
    parameters: obj({ path, text: str() }),
    run: (args) => word.create(args.path, refuseClauseMarkers(args.text)),
  });
}

function commentTools(word: WordAccess): AgentTool[] {
  const line = ({ author = "an unnamed author", text }: { author?: string; text: string }) =>
    `${author}: ${oneLine(text)}`;

  const listComments = defineTool({
    name: "list-comments",
    description: "Lists the comment threads of a Word document with their numbers and replies.",
    parameters: obj({ path }),
    run: (args) =>
      word.read(args.path, async (document, name) => {
        const lines = (await document.comments()).flatMap((thread, index) => [
          `${index + 1}. ${thread.resolved ? "(resolved) " : ""}${line(thread)}`,
          ...thread.replies.map((reply) => `   Reply by ${line(reply)}`),
        ]);
        return lines.join("\n") || `${name} has no comments.`;
      }),
  });

  const replyComment = defineTool({
    name: "reply-comment",
    description: "Replies in an open comment thread of a Word document.",
    changes: true,
    parameters: obj({
      path,
      thread: union([int(), str()], {
        description: "The thread's number in list-comments, or a piece of its first comment.",
      }),
      text: str(),
      propose,
    }),
    run: ({ thread, text, ...args }) =>
      word.change(args.path, async (document) => {
        const wanted = /^\d+$/.test(String(thread)) ? Number(thread) : thread;
        const reply = await document.replyToComment(wanted, text, changeOptions(args));
        return `Replied as ${reply.author} to: ${oneLine(reply.thread)}`;
      }),
  });

  return [listComments, replyComment];
}

function listRevisions(word: WordAccess): AgentTool {
  return defineTool({
    name: "list-revisions",
    description:
      "Lists the tracked changes in the body of a Word document by block, each with its id, type, author and date.",
    parameters: obj({ path }),
    run: (args) =>
      word.read(args.path, async (document, name) => {
        const lines = (await document.revisionsByBlock()).flatMap((group) => [
          group.id ? `Block ${group.id}: ${oneLine(group.text)}` : "In no block:",
          ...group.revisions.map(
            ({ id, type, author = "an unnamed author", date, context }) =>
              `- id ${id}, ${type} by ${author}${date ? ` on ${date}` : ""}: ${JSON.stringify(context)}`,
          ),
        ]);
        return lines.join("\n") || `The body of ${name} has no tracked changes.`;
      }),
  });
}

function decideRevisions(word: WordAccess, decision: Decision): AgentTool {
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
    run: ({ ids, author, "include-others": includeOthers, ...args }) =>
      word.change(args.path, async (document) => {
        const count = await document[`${decision}Revisions`]({ ids, author }, { includeOthers });
        return `${counted(count, "tracked change")} ${decision}ed.`;
      }),
  });
}

/** The blocks as read shows them, so that they can be cited. */
function withBlocks(heading: string, { blocks }: BlockEditResult, name: string): string {
  const lines = blocks.map(
    ({ id, markdown }) => `${blockTarget(name, 0, id)}\t${oneLine(markdown)}`,
  );
  return [heading, ...lines].join("\n");
}

function oneLine(text: string): string {
  return text.replaceAll("\n", "<br>");
}
