/** Which links lead to another program, such as the browser. */

const SCHEMES: readonly string[] = ["http", "https", "mailto", "slack"];

/** The characters of which addresses consist. Others have codes there. */
const WRITTEN_ADDRESS = /^[\w\-.~:/?#[\]@!$&'()*+,;=%]+$/;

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

/** The address by which any program finds the target, as it was written if possible; nothing for other targets. */
export function externalAddressOf(target: string): string | undefined {
  if (!isExternalProtocolLinkTarget(target)) return undefined;
  const address = normalizeExternalProtocolLinkTarget(target);
  const url = URL.parse(address);
  return url && WRITTEN_ADDRESS.test(address) ? address : url?.href;
}
