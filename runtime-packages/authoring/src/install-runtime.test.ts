/*
 * Installs the engine's runtime from small tarballs built on the spot, into temporary cache
 * folders. One test goes the whole way from a local download server to a loaded module; the others
 * hand the tarball over directly and check what the cache holds afterwards. Environment variables
 * and the mocked `rename` are shared state, so they are reset after each test.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, readdirSync, readFileSync } from "node:fs";
import { rename } from "node:fs/promises";
import { join } from "node:path";
import { sha256Hex } from "@kyr/docbundle/renditions.ts";
import { startTestServer } from "@kyr/test-kit/local-server.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { afterEach, expect, test, vi } from "vitest";
import { ensureInkwrightRuntime, installInkwrightRuntime } from "./install-runtime.ts";
import { sdkHome } from "./testing/engines.ts";

// Keeps the real file functions, but lets a test make a single call fail.
vi.mock("node:fs/promises", { spy: true });
afterEach(() => {
  vi.unstubAllEnvs();
  vi.mocked(rename).mockReset();
});

/** A package with this entry module, or without any. */
function tarballOf(entry?: string): Uint8Array {
  const folder = temporaryFolder();
  mkdirSync(join(folder, "package"));
  if (entry !== undefined) sdkHome(join(folder, "package"), entry);
  return execFileSync("tar", ["czf", "-", "-C", folder, "package"]);
}

const pinOf = (tarball: Uint8Array) => ({ bytes: tarball.length, sha256: sha256Hex(tarball) });
/**
 * The pin matches the tarball by default; a test that wants a mismatch overrides `expected`.
 */
const offering = (tarball: Uint8Array) => ({
  fetchTarball: vi.fn(async () => tarball),
  expected: pinOf(tarball),
});

/** A cache with an installed runtime, and a look at all that it holds. */
function filledCache() {
  const cacheDir = temporaryFolder();
  const home = sdkHome(join(cacheDir, "2.1.0"), "old");
  // Listing the whole cache also reveals staging folders that an installation left behind.
  const state = () => [
    readdirSync(cacheDir),
    readFileSync(join(home, "lib/inkwright.mjs"), "utf8"),
  ];
  return { cacheDir, state };
}

test("a machine without the engine downloads it once, and then opens documents", async () => {
  const tarball = tarballOf("export const createInkwrightSystem = async () => 'the system';");
  const requests: string[] = [];
  const server = await startTestServer((request, response) => {
    // `push` returns the new length, so the first request gets a 503 and later ones succeed.
    response.statusCode = requests.push(request.url!) === 1 ? 503 : 200;
    response.end(tarball);
  });
  vi.stubEnv("VELTRANE_HARNESS_HOME", temporaryFolder());
  vi.stubEnv("TESSARY_RUNTIME_DOWNLOADS_URL", server.origin);
  vi.stubEnv("TESSARY_RUNTIME_PACKAGE_BYTES", String(tarball.length));
  vi.stubEnv("TESSARY_RUNTIME_PACKAGE_SHA256", sha256Hex(tarball));
  // The module is imported afresh after the variables are set, so nothing that it evaluated or
  // kept earlier carries over.
  vi.resetModules();
  const { loadRealCreateSystem } = await import("./runtime.ts");
  const load = () => loadRealCreateSystem({});

  await expect(load()).rejects.toThrow("-package.tar.gz answered HTTP 503");
  expect(await Promise.all([load(), load()])).toEqual(["the system", "the system"]);
  await load();
  // The failed attempt and one download that both simultaneous loads share; the last load requests
  // nothing.
  expect(requests).toEqual(Array(2).fill("/releases/inkwright-2.1.0-package.tar.gz"));
});

test("keeps an installed runtime unless it is forced, also across volumes", async () => {
  const { cacheDir, state } = filledCache();
  const offer = offering(tarballOf("new"));
  expect(await installInkwrightRuntime({ cacheDir, ...offer })).toMatchObject({ installed: false });
  expect(offer.fetchTarball).not.toHaveBeenCalled();

  // EXDEV is what a rename between two volumes fails with. The installation must still finish by
  // another way.
  vi.mocked(rename).mockRejectedValueOnce(Object.assign(new Error("EXDEV"), { code: "EXDEV" }));
  expect(await installInkwrightRuntime({ cacheDir, force: true, ...offer })).toMatchObject({
    installed: true,
    sha256: offer.expected.sha256,
  });
  expect(state()).toEqual([["2.1.0"], "new"]);
});

const GOOD = tarballOf("new");

// One byte short fails on size. The reversed bytes have the right length and fail on the digest.
// The next two match their pins, but one lacks the entry module and the other can't be unpacked.
test.each([
  ["bytes but got", { ...offering(GOOD.subarray(1)), expected: pinOf(GOOD) }],
  ["expected sha256", { ...offering(GOOD.toReversed()), expected: pinOf(GOOD) }],
  ["the tarball has no lib/inkwright.mjs", offering(tarballOf())],
  ["tar", offering(Buffer.from("no archive"))],
  ["no package is pinned", {}],
])("a refused package (%s) leaves the old runtime", async (message, offer) => {
  const { cacheDir, state } = filledCache();
  // Without `force` the installed runtime would be kept and the offer never looked at.
  await expect(installInkwrightRuntime({ cacheDir, force: true, ...offer })).rejects.toThrow(
    message,
  );
  expect(state()).toEqual([["2.1.0"], "old"]);
});

test("installs nothing where that is forbidden", async () => {
  // The cache is empty and the offered package is valid, so only this variable can cause the
  // refusal.
  const env = { VELTRANE_INKWRIGHT_AUTO_INSTALL: "0" };
  await expect(
    ensureInkwrightRuntime({ cacheDir: temporaryFolder(), env, ...offering(GOOD) }),
  ).rejects.toThrow("VELTRANE_INKWRIGHT_AUTO_INSTALL=0 forbids fetching it.");
});
