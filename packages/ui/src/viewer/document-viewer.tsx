/*
 * Chooses the component for a document from its path and kind: the markdown viewer, the text
 * editor, or a note that there is no viewer. Both viewers get the same props and the host's mount
 * function, and only the markdown viewer gets the handler for external links.
 */
import { type DocumentKind, resolveViewerKind } from "@kyr/agent-protocol/documents.ts";
import { MarkdownViewer, type OpenExternalLink } from "./text/markdown-viewer.tsx";
import { TextEditor, type TextEditorProps } from "./text/text-editor.tsx";
import type { ViewerHost } from "./viewer-host.ts";

interface DocumentViewerProps
  extends Pick<
    TextEditorProps,
    "docPath" | "documentKey" | "loadBytes" | "readOnly" | "onReady" | "onEdited"
  > {
  readonly kind: DocumentKind;
  readonly host: ViewerHost;
  readonly onOpenExternalLink?: OpenExternalLink;
}

/** The in-page viewer for a document that needs no native view. */
export function DocumentViewer({ kind, host, onOpenExternalLink, ...props }: DocumentViewerProps) {
  const view = { ...props, mountSource: host.mountMarkdown };
  const viewerKind = resolveViewerKind(props.docPath, kind);
  if (viewerKind === "markdown") {
    return <MarkdownViewer {...view} onOpenExternalLink={onOpenExternalLink} />;
  }
  if (viewerKind === "text") return <TextEditor {...view} />;
  // Reached for any other resolved kind. Nothing is loaded here and onReady is not passed on, so a
  // caller can't count on hearing from it.
  return (
    <div className="flex size-full flex-col items-center justify-center gap-1 p-6 text-center text-sm">
      <p className="wrap-anywhere font-medium">{props.docPath}</p>
      <p className="text-muted-foreground">No viewer available for this file type.</p>
    </div>
  );
}
