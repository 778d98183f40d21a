import { lookup } from "node:dns/promises";
import { isIP, isIPv4 } from "node:net";

/**
 * Keeps requests to MCP servers off this machine and its local networks: only public HTTPS
 * addresses pass. A server is checked when it is added, at its sign-in and at every redirect.
 */

/** Returns the URL of an address to which requests may go, and throws for any other. */
export type UrlGuard = (address: string) => Promise<URL>;

/** All IP addresses of a host name. */
export type HostResolver = (hostname: string) => Promise<readonly string[]>;

/**
 * A URL with its resolved IP addresses. Requests go to these addresses, even if the host name later
 * resolves differently.
 */
export class CheckedUrl extends URL {
  readonly addresses: readonly string[];

  constructor(url: string | URL, addresses: readonly string[]) {
    super(url);
    this.addresses = addresses;
  }
}

/** Checks an address and everything that its host name resolves to. */
export async function assertRemoteMcpUrlAllowed(
  address: string,
  { resolve = resolveHost }: { resolve?: HostResolver } = {},
): Promise<CheckedUrl> {
  const url = assertUrlStaticallyAllowed(address);
  const addresses = await resolve(withoutBrackets(url.hostname));
  if (addresses.length === 0) throw new Error(`mcp: "${url.hostname}" resolved to zero addresses`);
  const blocked = addresses.find(isBlockedAddress);
  if (blocked === undefined) return new CheckedUrl(url, addresses);
  throw new Error(
    `mcp: "${url.hostname}" resolves to blocked address "${blocked}", refusing to connect`,
  );
}

async function resolveHost(hostname: string): Promise<string[]> {
  return (await lookup(hostname, { all: true })).map(({ address }) => address);
}

/** Checks what an address says by itself, without looking up its host name. */
export function assertUrlStaticallyAllowed(address: string): URL {
  const url = URL.parse(address);
  if (!url) throw new Error(`mcp: "${withoutCredentials(address)}" is not a valid URL`);
  if (url.protocol !== "https:") {
    throw new Error(
      `mcp: remote MCP endpoints must use https:, got scheme "${url.protocol}" for "${withoutCredentials(address)}"`,
    );
  }
  if (url.username || url.password) {
    throw new Error(`mcp: URL must not embed credentials: "${withoutCredentials(address)}"`);
  }
  // A trailing dot only marks the name as fully qualified.
  const host = withoutBrackets(url.hostname).replace(/\.$/, "");
  if (host === "localhost" || host.endsWith(".localhost")) {
    throw new Error(
      `mcp: "${url.hostname}" is a loopback hostname, not a permissible remote MCP endpoint`,
    );
  }
  if (host.endsWith(".local")) {
    throw new Error(`mcp: "${url.hostname}" is an mDNS (.local) hostname, not routable off-host`);
  }
  if (isBlockedAddress(host)) {
    throw new Error(
      `mcp: "${url.hostname}" is a blocked (loopback/private/link-local/unique-local) address`,
    );
  }
  return url;
}

/** An address without its credentials, for messages that end up on screen and in logs. */
function withoutCredentials(address: string): string {
  const url = URL.parse(address);
  // When the address has no parsable host, the text before an "@" may be a password.
  if (!url?.host) return address.replace(/^([a-z][a-z\d+.-]*:\/\/)?.*@/is, "$1…@");
  if (!url.username && !url.password) return address;
  url.username = "";
  url.password = "";
  return url.href;
}

/** Whether an IP address belongs to this machine or a local network. False for any other text. */
function isBlockedAddress(text: string): boolean {
  const address = withoutBrackets(text);
  if (isIPv4(address)) return isBlockedIpv4(bytesOf(address));
  return isIP(address) === 6 && isBlockedIpv6(parseIpv6Groups(address));
}

/** Whether the four bytes are an IPv4 address of this machine or a local network. */
function isBlockedIpv4(bytes: readonly number[]): boolean {
  const [first = 0, second = 0] = bytes;
  return (
    first === 127 ||
    first === 10 ||
    (first === 172 && second >= 16 && second <= 31) ||
    (first === 192 && second === 168) ||
    (first === 169 && second === 254) ||
    (first === 100 && second >= 64 && second <= 127) ||
    bytes.every((byte) => byte === 0)
  );
}

function isBlockedIpv6(groups: readonly number[]): boolean {
  const [first = 0, , , , , sixth, seventh = 0, eighth = 0] = groups;
  const startsWithZeros = groups.slice(0, 5).every((group) => group === 0);
  if (startsWithZeros && sixth === 0xffff) {
    return isBlockedIpv4([seventh, eighth].flatMap((group) => [group >> 8, group & 0xff]));
  }
  const isUnspecifiedOrLoopback = startsWithZeros && sixth === 0 && seventh === 0 && eighth <= 1;
  const isUniqueLocal = (first & 0xfe00) === 0xfc00;
  const isLinkLocal = (first & 0xffc0) === 0xfe80;
  return isUnspecifiedOrLoopback || isUniqueLocal || isLinkLocal;
}

/** The eight 16-bit groups of an IPv6 address. */
function parseIpv6Groups(address: string): number[] {
  const [head = "", tail] = address.split("::");
  const before = groupsOf(head);
  const after = groupsOf(tail ?? "");
  const gap = tail === undefined ? 0 : Math.max(0, 8 - before.length - after.length);
  const groups = [...before, ...Array<number>(gap).fill(0), ...after];
  if (groups.length === 8) return groups;
  throw new Error(`mcp: internal error expanding IPv6 address into 8 groups, got ${groups.length}`);
}

function groupsOf(side: string): number[] {
  if (side === "") return [];
  return side.split(":").flatMap((part) => {
    if (!part.includes(".")) return Number.parseInt(part, 16);
    const [first = 0, second = 0, third = 0, fourth = 0] = bytesOf(part);
    return [(first << 8) | second, (third << 8) | fourth];
  });
}

function bytesOf(ipv4: string): number[] {
  return ipv4.split(".").map(Number);
}

function withoutBrackets(hostname: string): string {
  return hostname.replace(/^\[|\]$/g, "");
}
