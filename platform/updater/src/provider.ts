import type { UpdateFile, UpdateInfo } from "./manifest.ts";

/** An archive, and where it is fetched. */
export interface ResolvedFile {
  url: URL;
  info: UpdateFile;
}

/** What a provider runs with. */
export interface ProviderRuntime {
  /** Makes the HTTP requests. */
  executor: typeof fetch;
  platform: "darwin" | "linux" | "win32";
  /** Whether the feed may be asked for several byte ranges in one request. */
  useMultipleRangeRequests: boolean;
}

const TEXT_TIMEOUT_MS = 30_000;
const MAX_TEXT_BYTES = 1024 * 1024;

/** The base of an update feed's client. A subclass decides which addresses are read. */
export abstract class UpdateProvider {
  readonly runtime: ProviderRuntime;

  constructor(runtime: ProviderRuntime) {
    this.runtime = runtime;
  }

  abstract getLatestVersion(): Promise<UpdateInfo>;

  /** The archives of a build, in the manifest's order. */
  abstract resolveFiles(info: UpdateInfo): ResolvedFile[];

  /** The block maps with which only the changed parts of an archive could be fetched. */
  abstract getBlockMapFiles(): URL[];

  /** The body of a resource. Throws when it has more than `maxBytes`, or when the feed redirects. */
  async *download(url: URL, maxBytes: number, signal?: AbortSignal): AsyncGenerator<Uint8Array> {
    const response = await this.runtime.executor(url, {
      redirect: "error",
      ...(signal && { signal }),
    });
    if (!response.ok || !response.body) {
      await response.body?.cancel();
      throw new Error(`${url} answered HTTP ${response.status}`);
    }
    let size = 0;
    for await (const chunk of response.body) {
      size += chunk.length;
      if (size > maxBytes) throw new Error(`${url} is larger than ${maxBytes} bytes`);
      yield chunk;
    }
  }

  /** Fetches a short text. */
  protected async httpRequest(url: URL): Promise<string> {
    const body = this.download(url, MAX_TEXT_BYTES, AbortSignal.timeout(TEXT_TIMEOUT_MS));
    return Buffer.concat(await Array.fromAsync(body)).toString("utf8");
  }
}
