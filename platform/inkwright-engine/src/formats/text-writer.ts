import {
  leadsOutside,
  type OutlineBlock,
  type OutlineParagraph,
  type Span,
  spansByLink,
} from "./outline.ts";

/** Writes lines of text, with a tab between the cells of a row. Points and addresses are written as in Markdown. */
export function writeText(outline: readonly OutlineBlock[]): string {
  return outline
    .flatMap((block) =>
      block.kind === "paragraph"
        ? lineOf(block)
        : block.rows.map((cells) => cells.map(({ blocks }) => writeText(blocks)).join("\t")),
    )
    .join("\n");
}

function lineOf({ item, spans }: OutlineParagraph): string {
  const label = item?.kind === "bullet" ? `${"  ".repeat(item.level)}-` : item?.label;
  const text = spansByLink(spans).map(({ link, spans: own }) => {
    const words = own.map(textOf).join("");
    return link && leadsOutside(link) && !shows(words, link) ? `${words} <${link}>` : words;
  });
  return (label ? `${label} ` : "") + text.join("");
}

function textOf({ text, picture }: Span): string {
  return picture ? "" : text;
}

/** Whether a text names an address, though it may leave out its beginning. */
function shows(text: string, address: string): boolean {
  return text.includes(address.replace(/^(https?:\/\/|mailto:)|\/$/g, ""));
}
