import type { DeskFile, DeskGroup, DeskListing } from "@kyr/desktop-protocol/results.ts";
import { baseName } from "../lib/base-name.ts";

/** A file of the folder /work. */
export function deskFile(path: string): DeskFile {
  return { name: baseName(path), path, absolutePath: `/work/${path}` };
}

/** A complete listing of loose files and, for each path that ends in "/", a stack of two documents. */
export function listingOf(...paths: string[]): DeskListing {
  const loose = paths.filter((path) => !path.endsWith("/")).map(deskFile);
  const stacks = paths
    .filter((path) => path.endsWith("/"))
    .map(
      (path): DeskGroup => ({
        name: baseName(path),
        files: [deskFile(`${path}1.pdf`), deskFile(`${path}2.pdf`)],
        folder: { path: path.slice(0, -1), documentCount: 2, countsTruncated: false },
      }),
    );
  return {
    groups: [...(loose.length > 0 ? [{ name: "", files: loose }] : []), ...stacks],
    truncated: false,
    summary: {
      documentCount: loose.length + 2 * stacks.length,
      folderCount: stacks.length,
      countsTruncated: false,
    },
  };
}
