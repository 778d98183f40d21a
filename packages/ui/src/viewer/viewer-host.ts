import type { MountSource } from "./text/text-session.ts";

/** The engines that the page mounts itself. PDF and Word documents mount in viewer pages. */
export interface ViewerHost {
  /** The source editor, for Markdown and plain text alike. */
  readonly mountMarkdown: MountSource;
}

/** The real engines, each loaded when it is first needed. */
export const defaultViewerHost: ViewerHost = {
  async mountMarkdown(container, options) {
    const { mountSourceEditor } = await import("./text/source-editor.ts");
    return mountSourceEditor(container, options);
  },
};
