/** Whether the target is a file of this machine: a file URL or an absolute path. */
export function isExternalFileLinkTarget(target: string): boolean {
  return /^(?:file:|\/(?!\/)|[a-z]:[\\/])/i.test(target);
}

/**
 * The link target that names a file by its absolute path. In a link, "#", "?" and "%" mean something
 * else than in a path.
 */
export function fileLinkTarget(path: string): string {
  return path.startsWith("/") ? path.split("/").map(encodeURIComponent).join("/") : path;
}
