import type { Container, Draft } from "../draft/types.ts";
import { paragraphsIn } from "./documents.ts";

type Random = (bound: number) => number;

/**
 * Makes one random edit in each of some paragraphs, then adds and removes blocks. Every place is
 * chosen before anything changes, so the same source makes the same edits tracked and untracked.
 */
export function editRandomly(draft: Draft, random: Random): void {
  const body = draft.body().content();
  for (const paragraph of paragraphsIn(body)) {
    const view = paragraph.asTextView();
    const { length } = view.getPlainText();
    const begin = random(length + 1);
    const range = { begin, end: begin + random(length - begin + 1) };
    const edits = [
      () => view.setText("", range),
      () => view.setText("new\twords", range),
      () => view.addInlineText("more", { placement: "before", range }),
      () => view.addInlineText(" more", { placement: "after", range }),
      () => view.setFormatting({ bold: true, italic: null, color: "#FF0000" }, range),
      () => paragraph.setParagraphProperties({ styleId: "Heading 1" }),
    ];
    edits[random(edits.length + 2)]?.();
  }
  const cells = body
    .blocklevels()
    .flatMap((block) => (block.type === "table" ? block.rows().flatMap((row) => row.cells()) : []));
  for (const container of [...cells.slice(0, 4), body]) editBlocks(container, random);
}

function editBlocks(container: Container, random: Random): void {
  const { length } = container.blocklevels();
  const at = random(length + 1);
  const kind = random(4);
  if (kind === 0) container.addParagraph(at).asTextView().setText("A new clause");
  if (kind === 1 && at < length) container.removeElement(at);
  if (kind === 2)
    paragraphsIn(container.addTable(at, { rows: 2, columns: 2 }).rows()[0]!.cells()[0]!)[0]!
      .asTextView()
      .setText("Cell");
}

/** What rejecting must restore: the text with its formatting, the lists and the fields. */
export function fingerprintOf(draft: Draft): unknown {
  const paragraphs = paragraphsIn(draft.body().content()).map((paragraph) => ({
    list: paragraph.list(),
    characters: paragraph
      .asTextView()
      .inlines()
      .flatMap(({ inline }) =>
        [...inline.plainText()].map((each) => `${each} ${Object.values(inline.formatting())}`),
      ),
  }));
  const fields = draft
    .fields()
    .all()
    .map(({ definition, anchor }) => [definition, anchor.ranges.map(({ text }) => text)]);
  return { paragraphs, fields };
}
