/** Host labels that say nothing about whose server it is. */
const GENERIC_LABELS: ReadonlySet<string> = new Set(["mcp", "api", "www"]);

/** A free name for the MCP server at an address, from its host. Undefined if the address doesn't parse. */
export function serverNameFor(url: string, taken: ReadonlySet<string>): string | undefined {
  const host = URL.parse(url)?.hostname.toLowerCase().replace(/\.$/, "");
  if (host === undefined) return undefined;
  const isAddressLiteral = /^[\d.]+$|^\[/.test(host);
  const labels = isAddressLiteral ? [] : host.split(".").slice(0, -1);
  const label = labels.findLast((candidate) => !GENERIC_LABELS.has(candidate)) ?? host;
  const base = label.replace(/[^a-z0-9-]+/g, "-").replace(/^-+|(?<!-)-+$/g, "") || "server";
  let name = base;
  for (let suffix = 2; taken.has(name); suffix++) name = `${base}-${suffix}`;
  return name;
}
