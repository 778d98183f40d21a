import { externalAddressOf } from "@kyr/node-kit/external-addresses.ts";
import { isIntricateMarkdown } from "@kyr/node-kit/intricate-markdown.ts";
import { LINEAR_MARKDOWN } from "@kyr/node-kit/linear-markdown.ts";
import { unbrokenSections } from "@kyr/node-kit/markdown-sections.ts";
import { figuresAt } from "@kyr/node-kit/raised-figures.ts";
import type { List, ListItem, Nodes, PhrasingContent, RootContent, Table } from "mdast";
import { fromMarkdown } from "mdast-util-from-markdown";
import { gfmFromMarkdown, gfmToMarkdown } from "mdast-util-gfm";
import { toMarkdown } from "mdast-util-to-markdown";
import { gfm } from "micromark-extension-gfm";
import {
  addSpan,
  type Emphasis,
  flattened,
  leadsOutside,
  type OutlineBlock,
  type OutlineCell,
  type OutlineItem,
  type OutlineList,
  type OutlineParagraph,
  type OutlineTable,
  type Span,
  spansByLink,
  startOf,
  withEmptyCells,
  withListsNested,
} from "./outline.ts";

/** The kinds of emphasis that Markdown has, from the outermost to the innermost. */
const WRAPPERS = [
  ["strikeout", "delete"],
  ["bold", "strong"],
  ["italic", "emphasis"],
] as const;

const PARSER_OPTIONS = {
  extensions: [gfm(), LINEAR_MARKDOWN],
  mdastExtensions: [gfmFromMarkdown()],
};

/**
 * Reads Markdown. Code and quotations come as plain text, and so does everything in a section that is too
 * intricate.
 */
export function readMarkdown(source: string): OutlineBlock[] {
  let lists = 0;

  function listBlocks({ children, ordered, start }: List, level: number): OutlineBlock[] {
    const item: OutlineItem = {
      id: ++lists,
      kind: ordered ? "numbered" : "bullet",
      level,
      label: `${start ?? 1}.`,
    };
    return children.flatMap((entry) => {
      const blocks = entry.children.flatMap((node) => blocksOf(node, level + 1));
      const [first] = blocks;
      if (first?.kind === "paragraph" && !first.item) return blocks.with(0, { ...first, item });
      return [{ kind: "paragraph", spans: [], item }, ...blocks];
    });
  }

  function blocksOf(node: Nodes, level: number): OutlineBlock[] {
    switch (node.type) {
      case "paragraph":
      case "tableCell":
        return [{ kind: "paragraph", spans: spansOf(node) }];
      case "heading":
        return [{ kind: "paragraph", spans: spansOf(node), heading: node.depth }];
      case "list":
        return listBlocks(node, level);
      case "table":
        return [
          {
            kind: "table",
            rows: node.children.map((row) =>
              row.children.map((cell) => ({ blocks: blocksOf(cell, 0), columns: 1 })),
            ),
          },
        ];
      default:
        if ("value" in node) return [{ kind: "paragraph", spans: [{ text: node.value }] }];
        return "children" in node ? node.children.flatMap((each) => blocksOf(each, level)) : [];
    }
  }

  // The parser's time grows with the square of the lists and quotations in one text.
  return unbrokenSections(source).sections.flatMap(({ text: section }): OutlineBlock[] => {
    const tree = parsed(section);
    if (tree) return blocksOf(tree, 0);
    const lines = section.trimEnd().split(/\r?\n/);
    return lines.map((text) => ({ kind: "paragraph", spans: [{ text }] }));
  });
}

function parsed(source: string): Nodes | undefined {
  if (isIntricateMarkdown(source)) return undefined;
  try {
    return fromMarkdown(source, PARSER_OPTIONS);
  } catch {
    return undefined;
  }
}

/** Writes Markdown, which has no underlining and no empty paragraphs. */
export function writeMarkdown(outline: readonly OutlineBlock[]): Uint8Array {
  const shown = outline.filter(
    (block) => block.kind === "table" || block.item || !block.spans.every(isBlank),
  );
  const children = withListsNested(shown).map((block): RootContent => {
    if (block.kind === "list") return listNode(block);
    return block.kind === "table" ? tableNode(block) : paragraphNode(block);
  });
  const extensions = [gfmToMarkdown({ tablePipeAlign: false })];
  const written = toMarkdown({ type: "root", children }, { bullet: "-", extensions });
  return new TextEncoder().encode(written.replace(NEEDLESS_ESCAPE, "$1&"));
}

/** A backslash before "&" that begins no code. Many programs show it, and take it for a part of an address. */
const NEEDLESS_ESCAPE = /(?<!\\)((?:\\\\)*)\\&(?!#?\w+;)/g;

type Marks = Emphasis & Pick<Span, "link">;

function spansOf(node: Nodes, emphasis: Marks = {}, spans: Span[] = []): Span[] {
  if (node.type === "break") addSpan(spans, "\n", emphasis);
  else if (node.type === "image") addSpan(spans, node.alt ?? "", emphasis);
  else if ("value" in node) addSpan(spans, node.value.replaceAll("\n", " "), emphasis);
  else if (node.type === "link") {
    const link = externalAddressOf(node.url) ?? emphasis.link;
    for (const each of node.children) spansOf(each, { ...emphasis, link }, spans);
  } else if ("children" in node) {
    const [key] = WRAPPERS.find(([, type]) => type === node.type) ?? [];
    for (const each of node.children)
      spansOf(each, key ? { ...emphasis, [key]: true } : emphasis, spans);
  }
  return spans;
}

function listNode({ first, entries }: OutlineList): List {
  const children = entries.map(
    ({ paragraph, lists }): ListItem => ({
      type: "listItem",
      spread: false,
      children: [paragraphNode(paragraph), ...lists.map(listNode)],
    }),
  );
  const ordered = first.kind === "numbered";
  return { type: "list", ordered, start: startOf(first), spread: false, children };
}

function paragraphNode({ spans, heading }: OutlineParagraph) {
  const children = phrasingOf(spans);
  if (!heading) return { type: "paragraph", children } as const;
  return { type: "heading", depth: Math.min(heading, 6) as 1, children } as const;
}

function tableNode({ rows }: OutlineTable): Table {
  const cellNode = ({ blocks }: OutlineCell) => {
    const spans = flattened(blocks).flatMap(({ spans }, index) =>
      index > 0 ? [{ text: " " }, ...spans] : spans,
    );
    return {
      type: "tableCell",
      children: phrasingOf(spans),
    } as const;
  };
  return {
    type: "table",
    children: rows.map((cells) => ({
      type: "tableRow",
      children: withEmptyCells(cells).map(cellNode),
    })),
  };
}

/**
 * Markdown has no raised or lowered text, but there are characters for such figures. Links to places in the text are
 * left out, which each program names otherwise.
 */
function withFigures(spans: readonly Span[]): Span[] {
  const shown: Span[] = [];
  for (const { text, verticalAlign, link, ...emphasis } of spans)
    addSpan(shown, verticalAlign ? figuresAt(verticalAlign, text) : text, {
      ...emphasis,
      link: leadsOutside(link) ? link : undefined,
    });
  return shown;
}

/**
 * Takes the spaces off the edges of a paragraph, and those at the edges of emphasised text out of it, as
 * well as signs there that touch a letter outside. Markdown would need codes for them.
 */
function withLooseSpaces(spans: readonly Span[]): Span[] {
  const loose: Span[] = [];
  for (const [index, span] of spans.entries()) {
    const { text } = span;
    // The brackets of a link stand between its text and that outside.
    const [before, after] = [spans[index - 1], spans[index + 1]].map((each) =>
      each?.link === span.link ? each : undefined,
    );
    const isLooseStart = looseBeside(before?.text.at(-1));
    const isLooseEnd = looseBeside(after?.text[0]);
    let [start, end] = [0, text.length];
    while (start < end && isLooseStart(text[start]!)) start++;
    while (end > start && isLooseEnd(text[end - 1]!)) end--;
    addSpan(loose, text.slice(0, start), sharedEmphasis(spans[index - 1], span));
    addSpan(loose, text.slice(start, end), span);
    addSpan(loose, text.slice(end), sharedEmphasis(span, spans[index + 1]));
  }
  const shown = loose.slice(
    loose.findIndex((span) => !isBlank(span)),
    loose.findLastIndex((span) => !isBlank(span)) + 1,
  );
  const [first, last] = [shown[0], shown.at(-1)];
  if (first) first.text = first.text.trimStart();
  if (last) last.text = last.text.trimEnd();
  return shown;
}

/** Returns whether a character at the edge of emphasised text stays outside, next to this neighbour. */
function looseBeside(neighbour = ""): (character: string) => boolean {
  const loose = /[\p{L}\p{N}]/u.test(neighbour) ? /[\s\p{P}\p{S}]/u : /\s/;
  return (character) => loose.test(character);
}

function isBlank({ text }: Span): boolean {
  return text.trim() === "";
}

/** What is around a space between two texts: what they share, from the outermost kind on. */
function sharedEmphasis(a: Marks = {}, b: Marks = {}): Marks {
  if (a.link !== b.link) return {};
  const shared: Marks = { link: a.link };
  for (const [key] of WRAPPERS) {
    if (Boolean(a[key]) !== Boolean(b[key])) break;
    shared[key] = a[key];
  }
  return shared;
}

function phrasingOf(spans: readonly Span[]): PhrasingContent[] {
  return spansByLink(withLooseSpaces(withFigures(spans))).flatMap(({ link, spans: own }) => {
    const children = emphasisedText(own, 0);
    return link ? { type: "link", url: link, children } : children;
  });
}

function emphasisedText(spans: readonly Span[], depth: number): PhrasingContent[] {
  const wrapper = WRAPPERS[depth];
  if (!wrapper) {
    const lines = spans
      .map(({ text }) => text)
      .join("")
      .split("\n");
    return lines.flatMap((line, index): PhrasingContent[] => {
      const start = index > 0 ? line.trimStart() : line;
      const value = index < lines.length - 1 ? start.trimEnd() : start;
      return [
        ...(index > 0 ? [{ type: "break" } as const] : []),
        ...(value ? [{ type: "text", value } as const] : []),
      ];
    });
  }
  const [key, type] = wrapper;
  const groups: Span[][] = [];
  for (const span of spans) {
    if (groups.length > 0 && groups.at(-1)![0]![key] === span[key]) groups.at(-1)!.push(span);
    else groups.push([span]);
  }
  return groups.flatMap((group) => {
    const children = emphasisedText(group, depth + 1);
    return group[0]![key] ? { type, children } : children;
  });
}
