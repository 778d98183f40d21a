import { isIntricateMarkdown } from "@kyr/node-kit/intricate-markdown.ts";
import { remarkLinear } from "@kyr/node-kit/linear-markdown.ts";
import { Component, memo, type ReactNode } from "react";
import Markdown, { type Options } from "react-markdown";
import remarkGfm from "remark-gfm";
import { remarkWrittenFigures } from "./written-figures.ts";

const REMARK_PLUGINS = [remarkGfm, remarkLinear, remarkWrittenFigures];

type MarkdownOptions = Omit<Options, "children" | "remarkPlugins">;

interface DrawnMarkdownProps {
  readonly text: string;
  /** Has to be the same object each time, or the text is parsed again. */
  readonly options: MarkdownOptions;
}

/** Markdown as the app shows it everywhere; its source when it is too intricate or drawing it fails. */
export const DrawnMarkdown = memo(function DrawnMarkdown({ text, options }: DrawnMarkdownProps) {
  const source = <pre className="whitespace-pre-wrap break-words">{text}</pre>;
  if (isIntricateMarkdown(text)) return source;
  return (
    <SourceOnError text={text} source={source}>
      <Markdown {...options} remarkPlugins={REMARK_PLUGINS}>
        {text}
      </Markdown>
    </SourceOnError>
  );
});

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
