// Adds what somebody wrote to a document as a careful colleague would: it looks like the paragraphs around it.
import { type Model, modelFor, textOf, type WrittenPlace } from "./neighbours.ts";
import type { Container, Paragraph, WrittenBlock, WrittenRun } from "./types.ts";

export function insertWritten(
  container: Container,
  at: number,
  blocks: readonly WrittenBlock[],
): void {
  for (const [offset, block] of blocks.entries()) {
    const [previous, next] = [blocks[offset - 1], blocks[offset + 1]];
    insertBlock({ container, index: at + offset, block, previous, next });
  }
}

function insertBlock(place: WrittenPlace): void {
  const { container, index, block } = place;
  const { style, number, list } = block;
  const marker = list?.kind === "numbered" ? list.marker : "";
  const model = modelFor(place);
  const isNewList = model === "new list";
  const { opening, typed } = isNewList
    ? { opening: marker.length, typed: "" }
    : (model ?? { opening: 0, typed: "" });
  const written = [{ text: marker, bold: false, italic: false }, ...block.runs];
  const runs = withOpening(written, opening, typed);
  const paragraph =
    model && !isNewList
      ? addLike(container, index, model, textOf({ runs }))
      : container.addParagraph(index);
  paragraph.asTextView().setRuns(runs);
  if (style && !model) paragraph.setParagraphProperties({ styleId: style });
  if (isNewList) container.setParagraphList({ index, count: 1 }, list!);
  if (number && opening === 0 && repeatsNumber(paragraph, number)) {
    paragraph.asTextView().setText("", { begin: 0, end: number.length });
  }
}

/** The runs with another text in place of their first characters. */
function withOpening(runs: readonly WrittenRun[], length: number, typed: string): WrittenRun[] {
  let left = length;
  const rest = runs.map((run) => {
    const text = run.text.slice(left);
    left = Math.max(0, left - run.text.length);
    return { ...run, text };
  });
  const first = runs.find(({ text }) => text !== "");
  const opening = { bold: false, italic: false, ...first, text: typed };
  return [opening, ...rest].filter(({ text }) => text !== "");
}

function addLike(container: Container, index: number, model: Model, text: string): Paragraph {
  const { from, level, typed, restarts } = model;
  const peer = container.blocklevels()[from] as Paragraph;
  if (level === null || peer.list()?.level === level) {
    const paragraph = container.addParagraphLike(index, from, text);
    if (typed) emphasiseNumber(paragraph, typed.trimEnd().length, peer);
    if (restarts) container.restartList(index);
    return paragraph;
  }
  const paragraph = container.addParagraph(index);
  paragraph.asTextView().setText(text);
  const item = from < index ? from : from + 1;
  container.applyParagraphListFrom(item, { index, count: 1 }, { level });
  return paragraph;
}

/** Makes a typed number bold or italic where that of its peer is. */
function emphasiseNumber(paragraph: Paragraph, length: number, peer: Paragraph): void {
  const [number] = peer.asTextView().inlines();
  if (number?.inline.type !== "text") return;
  const { bold, italic } = number.inline.formatting();
  const emphasis = { ...(bold && { bold }), ...(italic && { italic }) };
  paragraph.asTextView().setFormatting(emphasis, { begin: 0, end: length });
}

/** Whether a number such as "2.1 " stands beside an automatic one of the same level, or "3 " beside itself. */
function repeatsNumber(paragraph: Paragraph, number: string): boolean {
  const depthOf = (one: string) => one.match(/\d+/g)?.length;
  const automatic = paragraph.listNumber();
  if (/^\d+\s/.test(number)) return automatic === number.trim();
  return automatic !== null && depthOf(automatic) === depthOf(number);
}
