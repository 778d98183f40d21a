// The "irlite" rendition of a Word document: what the app needs to resolve a citation, and what the
// agent is shown of each block.
import { revisionsByBlock } from "@kyr/authoring/revisions.ts";
import { addressElements, textOfElement } from "@kyr/docx-model/addressing.ts";
import {
  commentMarker,
  inlineBlocks,
  noteReference,
  type RenderOptions,
  SHOWN,
  threadsById,
} from "@kyr/docx-model/inline.ts";
import type {
  Block,
  BlockRevision,
  DocxReadModel,
  ParagraphBlock,
  TableBlock,
  TableCell,
  TrackedChange,
} from "@kyr/docx-model/model.ts";
import { type BlockContext, withContext } from "./block-context.ts";
import { type ClauseNumbers, headingMark, withClauseMarkers } from "./clause-numbers.ts";
import type { IdUse } from "./earlier-blocks.ts";
import { type RowContext, rowContexts, rowText } from "./table-rows.ts";

/** A paragraph, table or cell, as the app finds it again from a citation. */
interface CitedBlock extends BlockContext, IdUse {
  id: string;
  /** A Word document has no fixed pages, and counts as one. */
  page: { pageIndex: 0 };
  pointer: string;
  /** With its tracked changes marked. Its id comes from this text. */
  text: string;
  /** The text as a person sees it, if that differs: with raised figures, and what is struck out marked. */
  shown?: string;
  revisions: Omit<BlockRevision, "id">[];
}

/** A paragraph or cell. */
export interface WordText extends CitedBlock, RowContext {
  /** The text as Markdown, with its clause numbers, and with its comments where they stand. */
  markdown: string;
  /** The text as it is shown, with its clause numbers, if it has any. */
  numberedText?: string;
  /** How many columns a cell takes, if several. */
  span?: number;
  /** The marker of each comment thread on it. */
  comments: string[];
  /** The list, table row or note that it stands in, in words; empty for running text. */
  within: string;
}

/** The body's blocks, then the notes'. */
export interface WordIndex {
  elements: (WordText | (CitedBlock & { cells: WordText[] }))[];
  /** The texts of headers and footers, which are in no element. */
  marginTexts: string[];
  /** Whether a text shows the present date, so that it reads differently tomorrow. */
  showsDate: boolean;
}

/** A block's text with "<br>" for its line and page breaks. */
export function onOneLine(markdown: string): string {
  return markdown.replace(/(?<! ) *(?:\n\n---\n\n|[\r\n])/g, "<br>");
}

/** Indexes a document's read model. */
export function indexWord(
  model: DocxReadModel,
  numbers: ClauseNumbers,
  headings: ReadonlyMap<string, number>,
): Pick<WordIndex, "elements"> {
  const { elements } = addressElements(model);
  const placed = topLevelBlocks(model);
  const revisionsOf = revisionFinder(model);
  const options: RenderOptions = { style: "markdown", comments: threadsById(model.comments) };

  function cited(id: string, pointer: string, text: string, blocks: readonly Block[]): CitedBlock {
    return { id, page: { pageIndex: 0 }, pointer, text, revisions: revisionsOf(id, blocks) };
  }

  const indexed = elements.map((element) => {
    const { block, note } = placed.get(element.pointer)!;
    const own = cited(element.id, element.pointer, textOfElement(element), [block]);
    if (element.kind === "paragraph") {
      const end = block.change && `its paragraph break is a ${changeOf(block)}`;
      const within = phrase(note, listOf(block as ParagraphBlock), end);
      const text = texts([block], own.text, options, numbers);
      const markdown = headingMark(headings.get(element.pointer)) + text.markdown;
      return { ...own, ...text, markdown, within };
    }
    const addressed = element.cells.values();
    const { rows: tableRows } = block as TableBlock;
    const rows = tableRows.map((row) => {
      const places = placesOf(row.cells);
      return row.cells.map((cell): WordText => {
        const { id, pointer, text } = addressed.next().value!;
        const change = changeOf(block) ?? changeOf(row) ?? changeOf(cell);
        const within = phrase(note, `table ${element.id}`, `row ${cell.row + 1}`, change, places);
        return {
          ...cited(id, pointer, text, cell.blocks),
          ...texts(cell.blocks, text, options, numbers),
          ...(cell.span && { span: cell.span }),
          within,
        };
      });
    });
    const shownRows = rows.map((cells) => cells.map(({ shown, text }) => shown ?? text));
    const spans = rows.map((cells) => cells.map(({ span = 1 }) => span));
    const contexts = rowContexts(
      shownRows,
      tableRows.map(({ cells }) => cells),
      tableRows.findIndex(({ isHeading }) => !isHeading),
    );
    const cells = rows.flatMap((row, at) => row.map((cell) => ({ ...cell, ...contexts[at] })));
    const revisions = [...own.revisions, ...cells.flatMap((cell) => cell.revisions)];
    return {
      ...own,
      shown: shownRows.map((cells, at) => rowText(cells, spans[at])).join("\n"),
      revisions,
      cells,
    };
  });
  const automaticMarkerOf = ({ pointer }: CitedBlock) => {
    const { block } = placed.get(pointer)!;
    if (block.kind !== "paragraph" || !block.list) return undefined;
    // The number of "a." comes as "a".
    const marker = numbers.get(pointer)?.replace(/\w$/, "$&.") ?? "•";
    return { marker, depth: block.list.level };
  };
  return { elements: withContext(indexed, automaticMarkerOf) };
}

/** Which columns the cells of a row stand in, if some are merged with others, and which go on from above. */
function placesOf(cells: readonly TableCell[]): string | undefined {
  if (!cells.some(({ span, isContinued }) => span || isContinued)) return undefined;
  let next = 1;
  const places = cells.map(({ span = 1, isContinued }) => {
    const first = next;
    next += span;
    return (
      (span > 1 ? `${first}–${next - 1}` : first) +
      (isContinued ? " (merged with the one above)" : "")
    );
  });
  return `cells in columns ${places.join(", ")}`;
}

/** The blocks of the body and the notes by pointer. A note's blocks carry its label. */
function topLevelBlocks({ body, notes }: DocxReadModel) {
  const placed = new Map<string, { block: Block; note?: string }>();
  for (const block of body) placed.set(block.pointer, { block });
  for (const { kind, index, blocks } of notes) {
    const note = `${kind} ${noteReference(kind, index)}`;
    for (const block of blocks) placed.set(block.pointer, { block, note });
  }
  return placed;
}

/** Finds the tracked changes that a block shows, with what a change of formatting changed. */
function revisionFinder(model: DocxReadModel) {
  const groups = new Map(revisionsByBlock(model).map(({ id, revisions }) => [id, revisions]));
  return (blockId: string, blocks: readonly Block[]): CitedBlock["revisions"] => {
    const found = groups.get(blockId) ?? [];
    const changes = found.length > 0 ? paragraphsIn(blocks).flatMap((each) => each.revisions) : [];
    const propertiesById = new Map(changes.map(({ id, properties }) => [id, properties]));
    return found.map(({ id, context, pointer: _, isBreak: __, ...revision }) => {
      const properties = propertiesById.get(id);
      return { ...revision, text: context, ...(properties && { properties }) };
    });
  };
}

function texts(
  blocks: readonly Block[],
  text: string,
  options: RenderOptions,
  numbers: ClauseNumbers,
) {
  const ids = paragraphsIn(blocks).flatMap((paragraph) =>
    [paragraph, ...paragraph.segments].flatMap(({ commentIds }) => commentIds),
  );
  const threads = new Set(ids.flatMap((id) => options.comments.get(id) ?? []));
  const comments = [...threads].map(commentMarker);
  const numbered = withClauseMarkers(blocks, numbers);
  const markdown = inlineBlocks(numbered, options, "\n");
  // A comment on a single point has no marker in the text.
  const atPoints = comments.filter((marker) => !markdown.includes(marker));
  const hasNumbers = paragraphsIn(blocks).some(({ pointer }) => numbers.has(pointer));
  const shown = inlineBlocks(blocks, SHOWN, "\n");
  return {
    markdown: markdown + atPoints.join(""),
    ...(shown !== text && { shown }),
    ...(hasNumbers && { numberedText: inlineBlocks(numbered, SHOWN, "\n") }),
    comments,
  };
}

function paragraphsIn(blocks: readonly Block[]): ParagraphBlock[] {
  return blocks.flatMap((block) =>
    block.kind === "paragraph"
      ? block
      : block.rows.flatMap((row) => row.cells.flatMap((cell) => paragraphsIn(cell.blocks))),
  );
}

function listOf({ list }: ParagraphBlock): string | undefined {
  return list && `${list.ordered ? "numbered" : "bulleted"} list, level ${list.level + 1}`;
}

function changeOf({ change }: { change?: TrackedChange }): string | undefined {
  return change && `tracked ${change.kind}`;
}

function phrase(...parts: (string | undefined)[]): string {
  return parts.filter(Boolean).join(", ");
}
