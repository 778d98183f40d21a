import { isExternalFileLinkTarget } from "@kyr/desktop-protocol/external-links.ts";
import { isExternalProtocolLinkTarget } from "@kyr/node-kit/external-addresses.ts";
import { type ComponentProps, createContext, type MouseEvent, useContext } from "react";
import { defaultUrlTransform } from "react-markdown";
import { dispatchExternalLink } from "../../chat/markdown/file-links.ts";
import type { MarkdownPiece } from "../../chat/markdown/markdown-sections.ts";
import { DrawnMarkdown } from "../../lib/drawn-markdown.tsx";
import { PreviewSections } from "./preview-sections.tsx";
import { TextEditor, type TextEditorProps } from "./text-editor.tsx";

/** Opens a link outside the page. */
export type OpenExternalLink = (target: string) => unknown;

interface MarkdownViewerProps extends Omit<TextEditorProps, "language" | "renderPreview"> {
  /** Without it the preview's links do nothing. */
  readonly onOpenExternalLink?: OpenExternalLink;
}

const OpenLinkContext = createContext<OpenExternalLink | undefined>(undefined);

/** A Markdown file in the source editor, with a rendered preview. */
export function MarkdownViewer({ onOpenExternalLink, ...props }: MarkdownViewerProps) {
  return (
    <OpenLinkContext value={onOpenExternalLink}>
      <TextEditor {...props} language="markdown" renderPreview={renderPreview} />
    </OpenLinkContext>
  );
}

const FRONTMATTER = /^---[ \t]*\r?\n(.*?)\r?\n---[ \t]*(?:\r?\n|$)/s;

/** Separates a leading block between two lines of three hyphens from the rest of the text. */
export function splitFrontmatter(text: string): { body: string; frontmatter?: string } {
  const match = FRONTMATTER.exec(text);
  return match ? { frontmatter: match[1]!, body: text.slice(match[0].length) } : { body: text };
}

const MARKDOWN_OPTIONS = {
  components: { a: PreviewLink, input: TaskBox, img: PictureDescription },
  urlTransform: filterUrl,
};

function renderPreview(text: string) {
  const { body, frontmatter } = splitFrontmatter(text);
  return (
    <div className="mx-auto flex max-w-3xl select-text flex-col px-6 py-5 text-sm">
      {frontmatter !== undefined && (
        <div className="markdown-prose">
          <pre data-testid="frontmatter">{frontmatter}</pre>
        </div>
      )}
      <PreviewSections text={body} render={renderSection} />
    </div>
  );
}

function renderSection({ offset, ...piece }: MarkdownPiece) {
  return <DrawnMarkdown key={offset} {...piece} options={MARKDOWN_OPTIONS} />;
}

function TaskBox({ checked }: ComponentProps<"input">) {
  return <input type="checkbox" aria-label="Done" checked={checked} disabled />;
}

/**
 * Shows a picture's description, because the page can't load pictures from the workspace or the
 * web.
 */
function PictureDescription({ src, alt }: ComponentProps<"img">) {
  return (
    <span title={src} className="rounded-sm border border-dashed px-1.5 text-muted-foreground">
      {alt || src}
    </span>
  );
}

function isExternal(target: string): boolean {
  return isExternalFileLinkTarget(target) || isExternalProtocolLinkTarget(target);
}

function filterUrl(target: string): string {
  return isExternal(target) ? target : defaultUrlTransform(target);
}

const LINK_CLASS = "underline decoration-dotted underline-offset-2";

function PreviewLink({ href, children }: ComponentProps<"a">) {
  const openLink = useContext(OpenLinkContext);
  if (!href || !openLink || !isExternal(href)) {
    return (
      <span title={href} className={LINK_CLASS}>
        {children}
      </span>
    );
  }
  const open = (event: MouseEvent) => {
    event.preventDefault();
    void dispatchExternalLink(openLink, href);
  };
  return (
    <a href={href} data-external-link="" onClick={open} className={LINK_CLASS}>
      {children}
    </a>
  );
}
