/**
 * The envelopes around a text on its way to the agent: a notice of the application, the documents
 * selected on the desk, and what is on screen. The chat strips them for display.
 */

export const PREAMBLE =
  "The application recorded this event. The user did not type it and is not asking about it.";

const SELECTION_TAG = "selected-documents";

const SELECTION_PREAMBLE =
  'The person selected these on the desk for this message, and it is about them. A path ending in "/" is a folder.';

/** The tag around the description of what is on screen. */
export const VIEWER_CONTEXT_TAG = "viewer-context";

/** The tag of what the agent changed in a part of the conversation that was taken back. */
export const EARLIER_CHANGES_TAG = "earlier-changes";

/** The tags of notices that only the agent gets to see. */
export const UNSHOWN_NOTICE_TAGS: ReadonlySet<string> = new Set([
  "canvas-opened",
  "document-overwritten",
  EARLIER_CHANGES_TAG,
]);

/** Keeps a text inside a frame from closing the frame early. */
export function neutralizeCloseTag(tag: string, text: string): string {
  return text.replaceAll(`</${tag}>`, `<\u200b/${tag}>`);
}

/** Frames a text as a notice that the application, and not the person, has written. */
export function frameNotice(tag: string, text: string): string {
  return `<${tag}>\n${PREAMBLE}\n${neutralizeCloseTag(tag, text)}\n</${tag}>`;
}

/** The tag and text of a framed notice; nothing for any other text. */
export function unframeNotice(text: string): { tag: string; text: string } | undefined {
  const tag = /^<([A-Za-z][A-Za-z0-9_-]*)>\n/.exec(text)?.[1];
  if (tag === undefined) return undefined;
  const opening = `<${tag}>\n${PREAMBLE}\n`;
  const closing = `\n</${tag}>`;
  if (!text.startsWith(opening) || !text.endsWith(closing)) return undefined;
  return { tag, text: text.slice(opening.length, -closing.length) };
}

const SELECTION_OPENING = `<${SELECTION_TAG}>\n${SELECTION_PREAMBLE}\n`;
const SELECTION_CLOSING = `\n</${SELECTION_TAG}>\n\n`;

/** Puts the paths that were selected on the desk before a person's text. A folder ends in "/". */
export function frameDeskSelection(text: string, paths: readonly string[]): string {
  if (paths.length === 0) return text;
  const lines = paths.map(
    (path) => `- ${neutralizeCloseTag(SELECTION_TAG, path.replace(/[\r\n]+/g, " "))}`,
  );
  return `${SELECTION_OPENING}${lines.join("\n")}${SELECTION_CLOSING}${text}`;
}

export function unframeDeskSelection(text: string): { text: string; selection: string[] } {
  const start = SELECTION_OPENING.length;
  const end = text.startsWith(SELECTION_OPENING) ? text.indexOf(SELECTION_CLOSING, start) : -1;
  if (end < 0) return { text, selection: [] };
  const lines = text.slice(start, end).split("\n");
  return {
    text: text.slice(end + SELECTION_CLOSING.length),
    selection: lines.map((line) => line.slice("- ".length)),
  };
}

const VIEWER_CONTEXT_OPENING = `<${VIEWER_CONTEXT_TAG}>\n`;
const VIEWER_CONTEXT_CLOSING = `\n</${VIEWER_CONTEXT_TAG}>\n\n`;

/** Takes the description of what is on screen off the beginning of a text. */
export function stripViewerContext(text: string): string {
  const start = VIEWER_CONTEXT_OPENING.length;
  const end = text.startsWith(VIEWER_CONTEXT_OPENING)
    ? text.indexOf(VIEWER_CONTEXT_CLOSING, start)
    : -1;
  return end < 0 ? text : text.slice(end + VIEWER_CONTEXT_CLOSING.length);
}
