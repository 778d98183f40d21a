/*
 * Turns a canvas context, and what the person has selected or is doing there, into a tagged block
 * of plain sentences for the agent. Each helper returns sentences or fragments, with false,
 * undefined or an empty string for what doesn't apply. The entry point drops those, joins the rest
 * with spaces, neutralizes closing tags in the result and only then adds its own tags. Page
 * indexes come in counted from zero and are written counted from one.
 */
import { neutralizeCloseTag, VIEWER_CONTEXT_TAG } from "@kyr/agent-protocol/notice-frame.ts";
import { type CanvasContext, isCanvasMounted } from "@kyr/desktop-protocol/records.ts";
import type { AttentionText, ViewerAttention } from "@kyr/desktop-protocol/viewer-attention.ts";

const OPEN_TAG = `<${VIEWER_CONTEXT_TAG}>`;
const CLOSE_TAG = `</${VIEWER_CONTEXT_TAG}>`;

/**
 * There is no entry for the viewer kind "none", so that kind has to be ruled out before a label is
 * looked up, as describeDocument does with its early return.
 */
const VIEWER_LABELS = {
  pdf: "Veltrane PDF viewer",
  inkwright: "Veltrane Inkwright editor",
  markdown: "markdown editor",
  text: "plain-text viewer",
};

type ContextOf<Kind> = Extract<CanvasContext, { kind: Kind }>;

/** Sentences in order. A false or undefined entry stands for one that doesn't apply. */
type Sentences = (string | false | undefined)[];

/** The block that tells the agent what is on its job's canvas; null without a context of that job. */
export function formatCanvasContext(
  context: CanvasContext | null,
  agentId: string,
  attention: ViewerAttention | null = null,
): string | null {
  // A null context yields undefined here, which equals no string, so this one comparison covers
  // both a missing context and one of another job.
  if (context?.agentId !== agentId) return null;
  const text = describeCanvas(context, attention).filter(Boolean).join(" ");
  // Neutralizing the joined text covers file names, titles, tab labels and selected text at once.
  // The real tags must be added afterwards, or the closing one would be neutralized too.
  return [OPEN_TAG, neutralizeCloseTag(VIEWER_CONTEXT_TAG, text), CLOSE_TAG].join("\n");
}

function describeCanvas(context: CanvasContext, attention: ViewerAttention | null): Sentences {
  // Neither tabs, size nor attention is described for an empty canvas. If it is visible,
  // describeHiding gives undefined and a single sentence remains.
  if (context.kind === "empty") return ["The canvas is empty.", describeHiding(context)];
  const body = context.kind === "page" ? describePage(context) : describeDocument(context);
  const content = [...body, describeTabs(context)];
  // Past this line the canvas is visible. Returning here keeps a selection from being reported
  // while the person can't see it.
  if (context.visibility.state !== "visible") return [...content, describeHiding(context)];
  const { width, height } = context.visibility;
  // Compared with undefined instead of tested for truth, so a width or height of 0 still counts as
  // a size.
  const hasSize = width !== undefined && height !== undefined;
  return [
    ...content,
    hasSize && `The canvas is ${width}×${height} CSS pixels.`,
    ...describeAttention(attention ?? {}),
  ];
}

function describeDocument(context: ContextOf<"document">): Sentences {
  const { docPath, viewerKind, version, pageIndex, pageCount, editable } = context;
  if (viewerKind === "none") return [`The canvas shows "${docPath}", a file type with no viewer.`];
  const isMounted = isCanvasMounted(context);
  const versionPart =
    version === undefined
      ? ""
      : ` at historical version ${version} (read-only; the file on disk is still the current version)`;
  const ofCount = pageCount === undefined ? "" : ` of ${pageCount}`;
  // Index 0 with a count of 12 gives "showing page 1 of 12"; without a count it ends after the 1.
  const pagePart =
    isMounted && pageIndex !== undefined ? `, showing page ${pageIndex + 1}${ofCount}` : "";
  const inPlace =
    viewerKind === "inkwright"
      ? "It can be edited in place — tracked changes, comments and structural edits applied here appear on the person's screen immediately, and stay unsaved until they are written back through the editor."
      : "It can be edited in place — annotations, form fields and redactions applied here appear on the person's screen immediately, and stay unsaved until they are written back through the viewer.";
  // Editing is offered only when the canvas is mounted, the document is known to be editable and
  // no historical version is open. An undefined editable therefore withholds the offer.
  return [
    `The ${VIEWER_LABELS[viewerKind]} is open with "${docPath}"${versionPart}${pagePart}.`,
    isMounted && editable && version === undefined && inPlace,
  ];
}

function describePage(context: ContextOf<"page">): Sentences {
  const viewers = (context.viewers ?? []).map(
    ({ docPath, kind }) => `"${docPath}" in a ${VIEWER_LABELS[kind]}`,
  );
  // Three viewers give "a, b and c". With one, the first part is empty and filtered out, so no
  // "and" appears. With none, the list is an empty string and its sentence is dropped.
  const list = [viewers.slice(0, -1).join(", "), viewers.at(-1)].filter(Boolean).join(" and ");
  return [
    `The canvas holds the page "${context.title}".`,
    describeSource(context),
    list && `The page is showing ${list} — each drivable in place by its path.`,
  ];
}

function describeSource({ sourceFile, contentHash }: ContextOf<"page">): string | undefined {
  // With neither a source file nor a hash this returns undefined, and the page gets no sentence
  // about its origin.
  if (sourceFile === undefined)
    return contentHash && `The HTML on screen hashes to ${contentHash}.`;
  if (contentHash === undefined) return `It was rendered from "${sourceFile}".`;
  return `It was rendered from "${sourceFile}", and the HTML on screen hashes to ${contentHash} — that file hashing differently now means the page has not been re-rendered since.`;
}

function describeTabs({ tabs, activeTabId }: ContextOf<"document" | "page">): string | false {
  const entries = tabs.map(({ id, shows }) => {
    const label = shows.kind === "document" ? `"${shows.docPath}"` : `page "${shows.title}"`;
    return `[${id}] ${label}${id === activeTabId ? " (active)" : ""}`;
  });
  // Without tabs this is false, which leaves out the whole sentence instead of printing an empty
  // list.
  return entries.length > 0 && `Tabs: ${entries.join(", ")}.`;
}

/** Why the person can't see the canvas. */
function describeHiding(context: CanvasContext): string | undefined {
  switch (context.visibility.state) {
    case "visible":
      return undefined;
    case "background":
      return "The person is looking at another job, so this canvas is not on screen.";
    case "unselected":
      return "No job is selected right now, so nobody is looking at this canvas.";
    case "collapsed":
      // A page or a document with a viewer stays open while collapsed, so the agent learns that
      // its edits still land. An empty canvas or a file without a viewer has nothing to edit and
      // gets the shorter text.
      return context.kind === "page" ||
        (context.kind === "document" && context.viewerKind !== "none")
        ? "The canvas is collapsed, so the person cannot see it right now, but what is on it is still open — edits made to it land, and show when it is expanded. Rendering to it expands it again."
        : "The canvas is collapsed, so the person cannot see it right now. Rendering to it expands it again.";
  }
}

function describeAttention({ selection, annotation, cursor, tool }: ViewerAttention): Sentences {
  const contents = annotation?.contents ? `, which says ${quote(annotation.contents)}` : "";
  return [
    selection && `The person has selected this text${placeOf(selection)}: ${quote(selection)}.`,
    annotation &&
      `The person has selected a ${annotation.kind} annotation on page ${annotation.pageIndex + 1}${contents}.`,
    cursor && `Their cursor is on line ${cursor.line}, column ${cursor.column}.`,
    tool && `They are ${tool}.`,
  ];
}

/**
 * Start 2 and end 4 give "spanning pages 3 to 5". An end that is missing or equal to the start
 * names one page, and without a start no place is given.
 */
function placeOf(selection: NonNullable<ViewerAttention["selection"]>): string {
  const { startPageIndex: start, endPageIndex: end } = selection;
  if (start === undefined) return "";
  if (end === undefined || end === start) return ` on page ${start + 1}`;
  return ` spanning pages ${start + 1} to ${end + 1}`;
}

function quote({ text, truncated }: AttentionText): string {
  // The mark goes inside the quotation marks, as in "rent… (truncated)".
  return `"${text}${truncated ? "… (truncated)" : ""}"`;
}
