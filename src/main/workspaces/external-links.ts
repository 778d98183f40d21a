import { realpath, stat } from "node:fs/promises";
import { isAbsolute, relative, resolve, sep } from "node:path";
import { fileURLToPath } from "node:url";
import { hasViewer } from "@kyr/agent-protocol/documents.ts";
import type { FsBroker } from "@kyr/agent-runtime/files/fs-broker.ts";
import { isExternalFileLinkTarget } from "@kyr/desktop-protocol/external-links.ts";
import { isOutsideWorkspace, markOutsideWorkspace } from "@kyr/desktop-protocol/ipc-errors.ts";
import { isDeniedRead } from "@kyr/harness/sandbox/manifest.ts";
import {
  isExternalProtocolLinkTarget,
  normalizeExternalProtocolLinkTarget,
} from "@kyr/node-kit/external-addresses.ts";
import { unlessMissing } from "@kyr/node-kit/files.ts";
import { pathOnDisk } from "@kyr/node-kit/path-on-disk.ts";
import type { SystemPrograms } from "@kyr/shell/system.ts";

/**
 * What may be opened beyond a job's workspace: documents elsewhere on the disk, to be read only,
 * and links to other programs. Most of these paths and links were written by the agent.
 */

/** Finds documents outside any workspace, by their absolute paths, and returns their real paths. */
export interface OutsideDocuments {
  /** A document that a viewer can show. */
  resolve(docPath: string): Promise<string>;
  /** Any file, for a picture of it. */
  resolvePreview(docPath: string): Promise<string>;
  /** The paths that may not be read, as they are now. */
  deniedReads(): readonly string[];
}

export function createOutsideDocuments(deniedReads: () => readonly string[]): OutsideDocuments {
  async function resolvePreview(docPath: string): Promise<string> {
    assertAbsolute(docPath);
    const path = await realpath(await pathOnDisk(docPath));
    if (isDeniedRead(path, deniedReads())) {
      throw markOutsideWorkspace(
        new Error(`${docPath} is in a location Tessary keeps from its viewers and tools.`),
      );
    }
    if (await isRegularFile(path)) return path;
    throw new Error(`Could not open ${docPath}: the link does not name a regular file.`);
  }

  return {
    async resolve(docPath) {
      assertAbsolute(docPath);
      if (!hasViewer(docPath)) throw new Error(`Tessary has no viewer for ${docPath}.`);
      return resolvePreview(docPath);
    },
    resolvePreview,
    deniedReads,
  };
}

function assertAbsolute(docPath: string): void {
  if (isAbsolute(docPath)) return;
  throw new Error(`a document outside the workspace needs an absolute path, not ${docPath}`);
}

async function isRegularFile(path: string): Promise<boolean> {
  return (await stat(path)).isFile();
}

type Workspace = Pick<FsBroker, "resolve">;

/**
 * The real path of a document that lies outside the job's workspace. Undefined for one inside, also
 * when the workspace can't resolve it: the file broker then reports the reason.
 */
export async function outsideDocumentPath(
  workspace: Workspace,
  outside: OutsideDocuments,
  workspaceRoot: string,
  subpath: string,
): Promise<string | undefined> {
  try {
    await workspace.resolve(workspaceRoot, subpath);
    return undefined;
  } catch (error) {
    if (!isOutsideWorkspace(error)) return undefined;
  }
  return outside.resolve(resolve(workspaceRoot, subpath));
}

/** The path by which a job opens a document: relative to the workspace when it lies inside. */
export async function documentOpenPath(
  workspace: Workspace,
  outside: OutsideDocuments,
  workspaceRoot: string,
  requested: string,
): Promise<{ docPath: string; readOnly: boolean }> {
  const path = await spelledAsOnDisk(workspaceRoot, requested);
  if (await outsideDocumentPath(workspace, outside, workspaceRoot, path)) {
    return { docPath: path, readOnly: true };
  }
  const isFile = await unlessMissing(workspace.resolve(workspaceRoot, path).then(isRegularFile));
  if (isFile === null) throw new Error(`There is no file at ${requested}.`);
  if (!isFile) throw new Error(`${requested} is not a file.`);
  const roots = [resolve(workspaceRoot), await realpath(workspaceRoot)];
  const docPath = roots.map((root) => pathBelow(root, path)).find(Boolean) ?? path;
  return { docPath, readOnly: false };
}

/** A document's path in the spelling of the disk, relative to the workspace if it was so. */
export async function spelledAsOnDisk(workspaceRoot: string, docPath: string): Promise<string> {
  const path = resolve(workspaceRoot, docPath);
  const onDisk = await pathOnDisk(path);
  if (onDisk === path) return docPath;
  return isAbsolute(docPath) ? onDisk : relative(workspaceRoot, onDisk);
}

/** An absolute path relative to the folder that it lies below. */
function pathBelow(folder: string, path: string): string | undefined {
  if (!isAbsolute(path)) return undefined;
  const below = relative(folder, path);
  const isBelow = below !== ".." && !below.startsWith(`..${sep}`) && !isAbsolute(below);
  return isBelow ? below : undefined;
}

/** The local files that the system may open in their programs: documents and media, never programs. */
export const OPENABLE_FILE_EXTENSIONS: ReadonlySet<string> = new Set(
  `pdf doc docx xls xlsx ppt pptx odt ods odp rtf txt md csv tsv json
  png jpg jpeg gif webp bmp tif tiff heic
  mp3 wav m4a aac flac ogg mp4 mov m4v webm mkv avi`.split(/\s+/),
);

/** The path's extension in lower case, if a file of that kind may be opened. */
function openableExtension(path: string): string | undefined {
  const extension = /\.([a-z0-9]+)$/i.exec(path)?.[1]?.toLowerCase();
  return extension !== undefined && OPENABLE_FILE_EXTENSIONS.has(extension) ? extension : undefined;
}

type ExternalOpener = Pick<SystemPrograms, "openExternal" | "openPath">;

/** Makes the function that opens the target of a link in the program that the system has for it. */
export function createExternalLinkOpener(shell: ExternalOpener): (target: string) => Promise<void> {
  return async (target) => {
    const path = localFilePath(target);
    if (path === undefined) await shell.openExternal(externalUrl(target));
    else await openLocalFile(shell, await pathOnDisk(path));
  };
}

async function openLocalFile(shell: ExternalOpener, path: string): Promise<void> {
  const real = await realpath(path);
  if (!(await isRegularFile(real))) {
    throw new Error(`Tessary will not open ${path}: it is not a regular file.`);
  }
  // Both names count: a link that is called like a document may lead to a program.
  if (!openableExtension(path) || !openableExtension(real)) {
    throw new Error(`Tessary will not open ${path}: only document and media files can be opened.`);
  }
  const failure = await shell.openPath(real);
  if (failure !== "") throw new Error(`Could not open ${path}: ${failure}`);
}

/** The path of the local file that a link names; undefined for a link that names none. */
function localFilePath(target: string): string | undefined {
  if (/^file:/i.test(target)) {
    const url = new URL(target);
    if (url.hostname === "") return fileURLToPath(url);
    throw new Error("Only local file links can be opened from Tessary.");
  }
  if (!isExternalFileLinkTarget(target)) return undefined;
  if (!isAbsolute(target)) {
    throw new Error("This absolute file path is not local to this operating system.");
  }
  const path = target.startsWith("/") ? target : `/${target.replaceAll("\\", "/")}`;
  return fileURLToPath(`file://${path}`);
}

/** The web address, or the address of another program, that a link names. */
function externalUrl(target: string): string {
  if (!isExternalProtocolLinkTarget(target)) {
    throw new Error("The link uses a scheme that Tessary cannot open externally.");
  }
  const url = URL.parse(normalizeExternalProtocolLinkTarget(target));
  if (url) return url.href;
  throw new Error("The link is not an absolute URL or local file path.");
}

/** The path of the local file that a link names. Any other link is an error. */
export function localFileLinkPath(target: string): string {
  const path = localFilePath(target);
  if (path !== undefined) return path;
  throw new Error("Only local supported files can open in the Tessary canvas.");
}

/** Whether a link names a local file that the app itself can show. */
export function isSupportedExternalFileLinkTarget(target: string): boolean {
  const path = localFilePath(target);
  return path !== undefined && hasViewer(path);
}
