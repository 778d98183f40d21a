/** Which links of a chat or a page lead out of the app. Every other link stays inside. */

const EXTERNAL_LINK_SCHEMES: readonly string[] = ["http", "https", "mailto", "slack"];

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

/** Whether the target belongs to another program, such as the browser. */
export function isExternalProtocolLinkTarget(target: string): boolean {
  if (target.startsWith("//")) return true;
  const scheme = /^([a-z][a-z0-9+.-]*):/i.exec(target)?.[1];
  return scheme !== undefined && EXTERNAL_LINK_SCHEMES.includes(scheme.toLowerCase());
}

/** Adds "https:" to a target that starts with "//". */
export function normalizeExternalProtocolLinkTarget(target: string): string {
  return target.startsWith("//") ? `https:${target}` : target;
}
