import {
  classifyDocument,
  type FileIconKind,
  fileIconOf,
  resolveViewerKind,
  type ViewerKind,
} from "@kyr/agent-protocol/documents.ts";
import type { LinkHandler } from "./citation-contexts.ts";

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
  const path = externalFilePath(target);
  return path === undefined ? "none" : resolveViewerKind(path, classifyDocument(path));
}

/** The icon for a workspace path or a file target. */
export function fileLinkIconKind(target: string): FileIconKind {
  const path = externalFilePath(target);
  return path === undefined ? "generic" : fileIconOf(path);
}

/** The place that the agent cites in a document outside the task's folder. */
const CITED_PLACE = /#page=\d+(?:&\w+=[\w-]+)?$/;

function externalFilePath(target: string): string | undefined {
  return FILE_SCHEME.test(target) ? URL.parse(target)?.pathname : target.replace(CITED_PLACE, "");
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
