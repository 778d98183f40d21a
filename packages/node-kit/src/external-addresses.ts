/** Which links lead to another program, such as the browser. */

const SCHEMES: readonly string[] = ["http", "https", "mailto", "slack"];

/** Addresses have codes for these characters. */
const CODED = /[^\w\-.~:/?#[\]@!$&'()*+,;=%]/g;

/** Whether the target belongs to another program. */
export function isExternalProtocolLinkTarget(target: string): boolean {
  if (target.startsWith("//")) return true;
  const scheme = /^([a-z][a-z0-9+.-]*):/i.exec(target)?.[1];
  return scheme !== undefined && SCHEMES.includes(scheme.toLowerCase());
}

/** Adds "https:" to a target that starts with "//". */
export function normalizeExternalProtocolLinkTarget(target: string): string {
  return target.startsWith("//") ? `https:${target}` : target;
}

/**
 * The address by which any program finds the target, in ASCII characters without quotes, spaces and backslashes. It is as
 * it was written, if possible. Nothing for other targets.
 */
export function externalAddressOf(target: string): string | undefined {
  if (!isExternalProtocolLinkTarget(target)) return undefined;
  const address = normalizeExternalProtocolLinkTarget(target);
  const url = URL.parse(address);
  return url && address.search(CODED) < 0 ? address : url?.href.replace(CODED, encodeURIComponent);
}
