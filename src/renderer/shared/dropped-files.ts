import type { DesktopClient } from "@kyr/desktop-protocol/client.ts";
import { presentIpcError } from "@kyr/desktop-protocol/present-ipc-error.ts";
import type { AddedFiles } from "@kyr/desktop-protocol/results.ts";

// Every operation here rejects with an error whose message can be shown as it is.

/** Resolves to the checked absolute paths of files that were dropped on the page. */
export async function checkDroppedFiles(
  ipc: DesktopClient,
  files: readonly File[],
): Promise<string[]> {
  return presented(ipc.checkDocuments(await pathsOf(files)));
}

/** Adds dropped files to a job of added documents. */
export async function importDroppedFiles(
  ipc: DesktopClient,
  files: readonly File[],
  workspaceRoot: string,
): Promise<AddedFiles> {
  return presented(ipc.importDroppedDocuments(await pathsOf(files), workspaceRoot));
}

/** Opens the file dialog. Resolves to the checked path, or null when nothing was chosen. */
export function chooseDocument(ipc: DesktopClient): Promise<string | null> {
  return presented(ipc.chooseDocument());
}

/** Lets the person choose a document and adds it to a job. Resolves to null when nothing was chosen. */
export async function importChosenDocument(
  ipc: DesktopClient,
  workspaceRoot: string,
): Promise<AddedFiles | null> {
  const chosen = await chooseDocument(ipc);
  return chosen === null ? null : presented(ipc.importDroppedDocuments([chosen], workspaceRoot));
}

function pathsOf(files: readonly File[]): Promise<string[]> {
  const bridge = globalThis.kyrDroppedFiles;
  if (!bridge) throw new Error("This window cannot read dropped files.");
  return Promise.all(files.map((file) => bridge.pathForFile(file)));
}

function presented<Result>(call: Promise<Result>): Promise<Result> {
  return call.catch((error: unknown) => {
    const { headline, detail } = presentIpcError(error);
    throw new Error(detail ? `${headline} ${detail}` : headline, { cause: error });
  });
}
