// Adds what somebody wrote to a document as a careful colleague would: it looks like the paragraphs around it.
import { isInCapitals } from "./kinds.ts";
import { type Model, modelFor, numberedTextOf, textOf, type WrittenPlace } from "./neighbours.ts";
import type { Container, KnownNumbers, Paragraph, WrittenBlock, WrittenRun } from "./types.ts";

export function insertWritten(
  container: Container,
  at: number,
  blocks: readonly WrittenBlock[],
  known: KnownNumbers,
): void {
  let numbers = known;
  for (const [offset, block] of blocks.entries()) {
    const previous = blocks[offset - 1];
    const next = nextBeside(blocks, offset);
    const index = at + offset;
    const written = insertBlock({ container, index, block, previous, next, known: numbers });
    numbers = numbers.toSpliced(index, 0, written);
  }
}

/** The next block that is no bulleted point of this one. */
function nextBeside(blocks: readonly WrittenBlock[], index: number): WrittenBlock | undefined {
  const level = blocks[index]!.list?.level ?? 0;
  const isPoint = (list: WrittenBlock["list"] = null) =>
    list?.kind === "bullet" && list.level > level;
  let next = index + 1;
  while (isPoint(blocks[next]?.list)) next++;
  return blocks[next];
}

/** Returns the number that was written where the block has got an automatic one. */
function insertBlock(place: WrittenPlace): string | null {
  const { container, index, block } = place;
  const { style, number, list } = block;
  const model = modelFor(place);
  const peer = model === "new list" ? null : model;
  const runs = runsLike(place, model);
  const paragraph = peer
    ? addLike(container, index, peer, textOf({ runs }))
    : container.addParagraph(index);
  paragraph.asTextView().setRuns(runs);
  if (style && !model) paragraph.setParagraphProperties({ styleId: style });
  if (model === "new list") container.setParagraphList({ index, count: 1 }, list!);
  if (number && !peer?.opening && repeatsNumber(paragraph, number)) {
    paragraph.asTextView().setText("", { begin: 0, end: number.length });
  }
  const written = numberedTextOf(block).slice(0, peer?.opening ?? 0);
  return paragraph.listNumber() && written ? written : null;
}

/** The text of a new block with the number that it gets, and in capitals where such titles are typed so. */
function runsLike({ container, block }: WrittenPlace, model: Model | "new list" | null) {
  const marker = block.list?.kind === "numbered" ? block.list.marker : "";
  const written = [{ text: marker, bold: false, italic: false }, ...block.runs];
  if (!model) return withOpening(written, 0, "");
  if (model === "new list") return withOpening(written, marker.length, "");
  const runs = withOpening(written, model.opening, model.typed);
  const isTitle = block.style || block.isTitle;
  return isTitle && hasTitlesInCapitals(container, model.from)
    ? runs.map((run) => ({ ...run, text: run.text.toUpperCase() }))
    : runs;
}

/** Whether a document types all titles of the kind of this one in capitals. */
function hasTitlesInCapitals(container: Container, from: number): boolean {
  const paragraphs = container.blocklevels().filter((block) => block.type === "paragraph");
  const kind = (container.blocklevels()[from] as Paragraph).kind();
  return paragraphs
    .filter((paragraph) => paragraph.kind() === kind)
    .every((paragraph) => isInCapitals(paragraph.asTextView().getPlainText()));
}

/** The runs with another text in place of their first characters. */
function withOpening(runs: readonly WrittenRun[], length: number, typed: string): WrittenRun[] {
  let left = length;
  const rest = runs.map((run) => {
    const text = run.text.slice(left);
    left = Math.max(0, left - run.text.length);
    return { ...run, text };
  });
  const filled = rest.filter(({ text }) => text !== "");
  const first = runs.find(({ text }) => text !== "");
  // The gap after "§ 2" may be a line break, which a "§ 3" that stands alone has no use for.
  const text = filled.length > 0 ? typed : typed.trimEnd();
  return text === "" ? filled : [{ bold: false, italic: false, ...first, text }, ...filled];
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
