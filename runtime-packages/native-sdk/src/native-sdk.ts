import { existsSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join, resolve } from "node:path";

/** What is used of the maker's native PDF library. */
export interface NativeSdk {
  Document: { open(path: string): NativeDocument | Promise<NativeDocument> };
}

export interface NativeDocument {
  settings: {
    textSettings: {
      /** Has the text export begin each page with a line that holds its number. */
      emitPageBoundaryMarkers: boolean;
    };
  };
  readonly pageCount: number;
  /** Writes the document's text, as UTF-8, to a file. */
  exportAsText(path: string): void | Promise<void>;
  close(): void | Promise<void>;
}

export interface NativeSdkOptions {
  /** The document runtime folder, in which the library may be staged. */
  runtimeDir?: string;
  /** What the library would run on; by default this process. */
  host?: { platform: string; arch: string; nodeVersion: string };
}

const INSTALLED_PACKAGE = "@veltrane/veltrane-sdk";
const STAGED_ENTRY = join("native-sdk", "dist", "index.js");
const OLDEST_NODE = 24;

let loaded: NativeSdk | undefined;

/** The native PDF library, which is loaded once for the life of the process. */
export function loadNativeSdk({ runtimeDir, host }: NativeSdkOptions = {}): NativeSdk {
  loaded ??= load(runtimeDir, host);
  return loaded;
}

function load(
  runtimeDir: string | undefined,
  { platform, arch, nodeVersion } = {
    platform: process.platform as string,
    arch: process.arch as string,
    nodeVersion: process.versions.node,
  },
): NativeSdk {
  const script = resolve(process.argv[1] ?? "");
  const packageFolder = runtimeDir
    ? join(runtimeDir, "packages", "native-sdk")
    : join(dirname(script), "..", "native-sdk");
  const staged = join(packageFolder, STAGED_ENTRY);
  const isStaged = existsSync(staged);
  // A staged copy was built for this system; the installed package exists for one system only.
  if (!isStaged && (platform !== "darwin" || arch !== "arm64")) {
    throw new Error("This native PDF SDK build supports macOS Apple Silicon only.");
  }
  if (Number.parseInt(nodeVersion, 10) < OLDEST_NODE) {
    throw new Error(`The native PDF SDK requires Node.js ${OLDEST_NODE} or newer.`);
  }
  return createRequire(script)(isStaged ? staged : INSTALLED_PACKAGE);
}
