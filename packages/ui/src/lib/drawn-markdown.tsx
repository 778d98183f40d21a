import { isIntricateMarkdown } from "@kyr/node-kit/intricate-markdown.ts";
import { remarkLinear } from "@kyr/node-kit/linear-markdown.ts";
import type { Nodes, TableCell } from "mdast";
import { Component, memo, type ReactNode } from "react";
import Markdown, { type Options } from "react-markdown";
import remarkGfm from "remark-gfm";
import { hasSameItems } from "./has-same-items.ts";
import { remarkWrittenFigures } from "./written-figures.ts";

const REMARK_PLUGINS = [remarkGfm, remarkLinear, () => fitColumns, remarkWrittenFigures];

/** Far more than any real text has. */
const MAX_MISSING_CELLS = 10_000;

/** Rows are drawn as wide as their table, so a few lines could make millions of cells. */
function fitColumns(tree: Nodes): void {
  if (addedCells(tree) > MAX_MISSING_CELLS) throw new Error("This table has too few cells.");
}

/**
 * Makes tables wide enough for the last words of each row, which would be left out beyond the head. Returns
 * how many cells that adds to the shorter rows.
 */
function addedCells(node: Nodes): number {
  if (!("children" in node)) return 0;
  if (node.type !== "table") return node.children.reduce((sum, each) => sum + addedCells(each), 0);
  const columns = node.children.reduce(
    (most, { children }) => Math.max(most, children.findLastIndex(isFilled) + 1),
    node.children[0]!.children.length,
  );
  node.align = Array.from({ length: columns }, (_, column) => node.align?.[column] ?? null);
  return node.children.reduce(
    (sum, { children }) => sum + Math.max(0, columns - children.length),
    0,
  );
}

const isFilled = ({ children }: TableCell) => children.length > 0;

/** Has the lists in which a text begins start with these numbers, the outermost first. */
function numberLists(numbers: readonly number[]) {
  return (tree: Nodes) => {
    let parent: Nodes | undefined = tree;
    for (const number of numbers) {
      const list: Nodes | undefined = "children" in parent ? parent.children[0] : undefined;
      if (list?.type !== "list") return;
      if (list.ordered) list.start = number;
      parent = list.children[0]!;
    }
  };
}

type MarkdownOptions = Omit<Options, "children" | "remarkPlugins">;

interface DrawnMarkdownProps {
  readonly text: string;
  /** Has to be the same object each time, or the text is parsed again. */
  readonly options: MarkdownOptions;
  readonly listNumbers?: readonly number[];
}

/** Markdown as the app shows it everywhere; its source when it is too intricate or drawing it fails. */
export const DrawnMarkdown = memo(function DrawnMarkdown({
  text,
  options,
  listNumbers = [],
}: DrawnMarkdownProps) {
  const source = <pre className="whitespace-pre-wrap break-words">{text}</pre>;
  if (isIntricateMarkdown(text)) return source;
  return (
    <SourceOnError text={text} source={source}>
      <Markdown {...options} remarkPlugins={[...REMARK_PLUGINS, [numberLists, listNumbers]]}>
        {text}
      </Markdown>
    </SourceOnError>
  );
}, showsTheSame);

function showsTheSame(a: DrawnMarkdownProps, b: DrawnMarkdownProps): boolean {
  const hasSameNumbers = hasSameItems(a.listNumbers ?? [], b.listNumbers ?? []);
  return a.text === b.text && a.options === b.options && hasSameNumbers;
}

interface SourceOnErrorProps {
  readonly text: string;
  readonly source: ReactNode;
  readonly children: ReactNode;
}

interface SourceOnErrorState {
  readonly text?: string;
  readonly hasFailed?: boolean;
}

/** Shows the source in place of children that threw, until the text changes. */
class SourceOnError extends Component<SourceOnErrorProps, SourceOnErrorState> {
  override state: SourceOnErrorState = {};

  static getDerivedStateFromProps({ text }: SourceOnErrorProps, state: SourceOnErrorState) {
    return text === state.text ? null : { text, hasFailed: false };
  }

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override render() {
    return this.state.hasFailed ? this.props.source : this.props.children;
  }
}
