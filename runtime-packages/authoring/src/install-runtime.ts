// Downloads the engine's pinned package into the runtime cache, for a machine on which none is staged.

import { execFile } from "node:child_process";
import { cp, mkdir, rename, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { SERVICE_ADDRESSES } from "@kyr/agent-protocol/service-addresses.ts";
import { sha256Hex } from "@kyr/docbundle/renditions.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";
import { exists, hasCode, unlessMissing } from "@kyr/node-kit/files.ts";
import { withTemporaryFolder } from "@kyr/node-kit/with-temporary-folder.ts";
import { ENTRY_RELATIVE_PATH } from "./errors.ts";

const PINNED_VERSION = "2.1.0";

/**
 * Where the package is and its integrity pin, set by the package's publisher. The build replaces the
 * three expressions by the values that it was given.
 */
const BUILT_ADDRESS = process.env.TESSARY_RUNTIME_DOWNLOADS_URL;
const EXPECTED_BYTES = Number(process.env.TESSARY_RUNTIME_PACKAGE_BYTES);
const EXPECTED_SHA256 = process.env.TESSARY_RUNTIME_PACKAGE_SHA256 ?? "";

const AUTO_INSTALL_ENV = "VELTRANE_INKWRIGHT_AUTO_INSTALL";

/** Where and how to install. */
export interface InstallOptions {
  /** Gets one subfolder for each version. */
  cacheDir: string;
  /** Replaces a version that is installed already. */
  force?: boolean;
  /** Receives progress lines. */
  log?: (line: string) => void;
  /** Replaces the download. */
  fetchTarball?: (url: string) => Promise<Uint8Array>;
  /** Replaces the integrity pin. */
  expected?: { bytes: number; sha256: string };
}

/** The SDK home of the pinned version. `sha256` is set only when it was installed just now. */
export interface RuntimeInstallResult {
  home: string;
  version: string;
  installed: boolean;
  sha256?: string;
}

const installsUnderWay = new Map<string, Promise<RuntimeInstallResult>>();

/** Installs the runtime unless the environment forbids it. Calls for one cache share an install. */
export async function ensureInkwrightRuntime({
  env = process.env,
  ...options
}: InstallOptions & { env?: Environment }): Promise<RuntimeInstallResult> {
  if (env[AUTO_INSTALL_ENV] === "0") {
    throw new Error(
      `Inkwright runtime is not installed, and ${AUTO_INSTALL_ENV}=0 forbids fetching it.\nInstall it explicitly with:  veltrane-harness install-runtime`,
    );
  }
  const { cacheDir } = options;
  const install =
    installsUnderWay.get(cacheDir) ??
    installInkwrightRuntime(options).finally(() => installsUnderWay.delete(cacheDir));
  installsUnderWay.set(cacheDir, install);
  return install;
}

/** Downloads, checks and unpacks the pinned package. A failure leaves an earlier install as it was. */
export async function installInkwrightRuntime({
  cacheDir,
  force = false,
  log = () => {},
  fetchTarball = download,
  expected = { bytes: EXPECTED_BYTES, sha256: EXPECTED_SHA256 },
}: InstallOptions): Promise<RuntimeInstallResult> {
  const home = join(cacheDir, PINNED_VERSION);
  if (!force && (await isSdkHome(home))) {
    log(`already installed: ${home}`);
    return { home, version: PINNED_VERSION, installed: false };
  }
  if (!expected.bytes || !expected.sha256) {
    throw new Error(
      "install-runtime: no package is pinned, so nothing was downloaded. Build the app, which stages the engine, or build it with TESSARY_RUNTIME_PACKAGE_BYTES and TESSARY_RUNTIME_PACKAGE_SHA256 set.",
    );
  }
  log(`downloading ${PINNED_VERSION}`);
  const tarball = await fetchTarball(packageUrl());
  assertPinned(tarball, expected);
  await withTemporaryFolder(join(tmpdir(), "kyr-inkwright-"), async (staging) => {
    const unpacked = await unpack(tarball, staging);
    await mkdir(cacheDir, { recursive: true });
    await withTemporaryFolder(join(cacheDir, ".incoming-"), (beside) =>
      putInPlace(unpacked, beside, home, force),
    );
  });
  log(`installed ${home}`);
  log("");
  return { home, version: PINNED_VERSION, installed: true, sha256: expected.sha256 };
}

function packageUrl(): string {
  const address = BUILT_ADDRESS?.replace(/\/+$/, "") || SERVICE_ADDRESSES.runtimeDownloads;
  return `${address}/releases/inkwright-${PINNED_VERSION}-package.tar.gz`;
}

async function download(url: string): Promise<Uint8Array> {
  const response = await fetch(url);
  if (!response.ok) throw new Error(`install-runtime: ${url} answered HTTP ${response.status}`);
  return response.bytes();
}

function assertPinned(tarball: Uint8Array, expected: { bytes: number; sha256: string }): void {
  if (tarball.length !== expected.bytes) {
    throw new Error(
      `install-runtime: expected ${expected.bytes} bytes but got ${tarball.length} — refusing to unpack. Either the download was truncated, or the pinned artefact changed; verify before updating EXPECTED_BYTES.`,
    );
  }
  const sha256 = sha256Hex(tarball);
  if (sha256 !== expected.sha256) {
    throw new Error(
      `install-runtime: expected sha256 ${expected.sha256} but got ${sha256} — refusing to unpack. The artefact at the pinned URL changed; verify it before updating EXPECTED_SHA256.`,
    );
  }
}

async function unpack(tarball: Uint8Array, staging: string): Promise<string> {
  const archive = join(staging, "runtime.tar.gz");
  const unpacked = join(staging, "unpacked");
  await writeFile(archive, tarball);
  await mkdir(unpacked);
  await promisify(execFile)("tar", ["xzf", archive, "-C", unpacked, "--strip-components=1"]);
  if (await isSdkHome(unpacked)) return unpacked;
  throw new Error(`install-runtime: the tarball has no ${ENTRY_RELATIVE_PATH} — wrong artefact?`);
}

/**
 * Moves the package onto the cache's volume first, so that the old home is removed only when the
 * new one is ready.
 */
async function putInPlace(unpacked: string, beside: string, home: string, force: boolean) {
  const [ready, old] = [join(beside, "ready"), join(beside, "old")];
  await rename(unpacked, ready).catch((error) => {
    if (!hasCode(error, "EXDEV")) throw error;
    return cp(unpacked, ready, { recursive: true, verbatimSymlinks: true });
  });
  // Another process may have installed the same package meanwhile, and be using it.
  if (!force && (await isSdkHome(home))) return;
  await unlessMissing(rename(home, old));
  try {
    await rename(ready, home);
  } catch (error) {
    if (await isSdkHome(home)) return;
    await unlessMissing(rename(old, home));
    throw error;
  }
}

function isSdkHome(folder: string): Promise<boolean> {
  return exists(join(folder, ENTRY_RELATIVE_PATH));
}
