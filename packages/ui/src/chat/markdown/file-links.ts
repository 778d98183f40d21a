import {
  classifyDocument,
  extensionOf,
  resolveViewerKind,
  type ViewerKind,
} from "@kyr/agent-protocol/documents.ts";
import type { LinkHandler } from "./citation-contexts.ts";

/** Which icon a linked file gets. */
export type FileIconKind = "pdf" | "word" | "markdown" | "text" | "image" | "generic";

const WORD_EXTENSIONS = new Set(["docx", "dotx", "docm", "rtf", "odt"]);
const IMAGE_EXTENSIONS = new Set(["png", "jpg", "jpeg", "bmp", "gif", "webp"]);

const FILE_SCHEME = /^file:/i;

/** Whether a file target lies on another host or another kind of system, or can't be read at all. */
export function isNonlocalExternalFileTarget(
  target: string,
  platform: string = navigator.platform,
): boolean {
  const isWindows = /^win/i.test(platform);
  if (/^[a-z]:[\\/]/i.test(target)) return !isWindows;
  if (!FILE_SCHEME.test(target)) return false;
  try {
    const { host, pathname } = new URL(target);
    if (host !== "" && host !== "localhost") return true;
    return /^\/[a-z]:[\\/]/i.test(decodeURIComponent(pathname)) && !isWindows;
  } catch {
    return true;
  }
}

/** The viewer of the app that would show a file target. */
export function externalFileViewerKind(target: string, platform?: string): ViewerKind {
  if (isNonlocalExternalFileTarget(target, platform)) return "none";
  return viewerKindOf(externalFilePath(target));
}

/** The icon for a workspace path or a file target. */
export function fileLinkIconKind(target: string): FileIconKind {
  const path = externalFilePath(target);
  const kind = viewerKindOf(path);
  if (path === undefined || kind === "none") return "generic";
  if (kind !== "inkwright") return kind;
  if (WORD_EXTENSIONS.has(extensionOf(path))) return "word";
  return IMAGE_EXTENSIONS.has(extensionOf(path)) ? "image" : "generic";
}

/** The place that the agent cites in a document outside the task's folder. */
const CITED_PLACE = /#page=\d+(?:&\w+=[\w-]+)?$/;

function externalFilePath(target: string): string | undefined {
  return FILE_SCHEME.test(target) ? URL.parse(target)?.pathname : target.replace(CITED_PLACE, "");
}

function viewerKindOf(path: string | undefined): ViewerKind {
  return path === undefined ? "none" : resolveViewerKind(path, classifyDocument(path));
}

/** A chip's tooltip: its label, which may be cut short, above the path that it opens. */
export function chipTitle(label: string, path: string): string {
  return label === "" || label === path ? path : `${label}\n${path}`;
}

/** Hands a link to its handler. A failure is only logged. */
export async function dispatchExternalLink(handler: LinkHandler, target: string): Promise<void> {
  try {
    await handler(target);
  } catch (error) {
    console.error("[renderer] openExternalLink failed", error);
  }
}
