import { SERVICE_ADDRESSES } from "@kyr/agent-protocol/service-addresses.ts";
import { AppUpdater, type UpdatedApp } from "@kyr/updater/app-updater.ts";
import type { Installer } from "@kyr/updater/installer.ts";
import { parseUpdateInfo, type UpdateInfo } from "@kyr/updater/manifest.ts";
import { type ProviderRuntime, type ResolvedFile, UpdateProvider } from "@kyr/updater/provider.ts";

/** The update feed is an object store, of which only a few keys may be read. */

/** The built-in feed. */
const CDN_ORIGIN = SERVICE_ADDRESSES.updateFeed;

const CHANNEL_PREFIX = "tessary/mac/stable/arm64/";
const MANIFEST_NAME = "latest-mac.yml";
/** The key of the channel's one manifest. */
export const MANIFEST_KEY = CHANNEL_PREFIX + MANIFEST_NAME;
const ARCHIVE_KEY = new RegExp(
  String.raw`^${CHANNEL_PREFIX}(\d+\.\d+\.\d+)/Tessary-\1-macos-arm64\.zip$`,
);

const LOOPBACK_HOSTS = ["127.0.0.1", "localhost", "[::1]"];
const SHA512_BYTES = 64;

function isAllowedUpdateKey(key: string): boolean {
  return key === MANIFEST_KEY || ARCHIVE_KEY.test(key);
}

/** The key replaces any path of the origin. Throws for a key that may not be read. */
function feedUrl(key: string, origin: string): URL {
  if (!isAllowedUpdateKey(key)) {
    throw new Error(`updater: refused non-allowlisted object key ${key}`);
  }
  return new URL(`/${key}`, origin);
}

/** Throws unless a development feed is on this machine. */
export function assertLoopbackOrigin(url: string): void {
  if (LOOPBACK_HOSTS.includes(URL.parse(url)?.hostname ?? "")) return;
  throw new Error(`updater: KYR_UPDATE_FEED_URL must be a loopback origin, got ${url}`);
}

function providerPlatform(name: string): ProviderRuntime["platform"] {
  if (name === "darwin" || name === "linux" || name === "win32") return name;
  throw new Error(`updater: unsupported platform ${name}`);
}

/** Reads the feed's allowed keys, and requires a checksum for every archive. */
class TessaryUpdateProvider extends UpdateProvider {
  readonly #origin: string;

  constructor(runtime: Omit<ProviderRuntime, "useMultipleRangeRequests">, origin: string) {
    super({ ...runtime, useMultipleRangeRequests: false });
    this.#origin = origin;
  }

  async getLatestVersion(): Promise<UpdateInfo> {
    const url = feedUrl(MANIFEST_KEY, this.#origin);
    return parseUpdateInfo(await this.httpRequest(url), MANIFEST_NAME, url);
  }

  resolveFiles({ files }: UpdateInfo): ResolvedFile[] {
    return files.map((info) => {
      if (!isSha512(info.sha512)) {
        throw new Error(
          `updater: refused ${info.url} because its manifest entry has no valid SHA-512 checksum`,
        );
      }
      return { url: feedUrl(CHANNEL_PREFIX + info.url.replace(/^\/+/, ""), this.#origin), info };
    });
  }

  getBlockMapFiles(): never {
    throw new Error("updater: differential downloads are disabled for the Tessary feed");
  }
}

/** Only canonical Base64 counts: Node's decoder skips whatever it does not understand. */
function isSha512(value: unknown): boolean {
  if (typeof value !== "string") return false;
  const bytes = Buffer.from(value, "base64");
  return bytes.length === SHA512_BYTES && bytes.toString("base64") === value;
}

/** The updater, bound to one feed. */
export class TessaryUpdater extends AppUpdater {
  readonly #provider: TessaryUpdateProvider;

  constructor(app: UpdatedApp, installer: Installer, origin = CDN_ORIGIN) {
    super(app, installer);
    const platform = providerPlatform(process.platform);
    this.#provider = new TessaryUpdateProvider({ executor: fetch, platform }, origin);
    this.forceDevUpdateConfig = origin !== CDN_ORIGIN;
  }

  protected async getUpdateInfoAndProvider() {
    return { info: await this.#provider.getLatestVersion(), provider: this.#provider };
  }
}
