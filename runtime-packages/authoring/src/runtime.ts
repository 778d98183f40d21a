// Finds the engine on this machine and loads it.
import { existsSync, readdirSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import type { Environment } from "@kyr/node-kit/environment.ts";
import { resolveHarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";
import type { EngineModule, EngineOptions, EngineSystem } from "./engine-contract.ts";
import {
  ENTRY_RELATIVE_PATH,
  InkwrightAssetsMissingError,
  InkwrightRuntimeMissingError,
} from "./errors.ts";
import { ensureInkwrightRuntime } from "./install-runtime.ts";

const INKWRIGHT_HOME_ENV = "VELTRANE_INKWRIGHT_HOME";

/** An SDK home that holds this file carries its own assets. */
const OWN_ASSETS_MARKER = "lib/inkwright.wasm";

/** Where the engine and its asset base lie in a document runtime folder. */
export function stagedAuthoringRuntime(runtimeDir: string) {
  const folder = join(runtimeDir, "packages", "authoring");
  return { inkwright: join(folder, "inkwright"), assets: join(folder, "inkwright-assets") };
}

/** The folder of installed runtimes; none when the environment names no home. */
function inkwrightRuntimeCacheDirFor(env: Environment): string | undefined {
  if (env.VELTRANE_HARNESS_HOME === undefined && !env.HOME) return undefined;
  return resolveHarnessPaths(env).state.inkwrightRuntimeCacheDir;
}

/** The folders in which the engine may lie, in the order in which they are tried. */
function inkwrightHomeCandidates(
  env: Environment,
  moduleDir: string,
  sharedRuntimes: readonly string[] = [],
  runtimeDir?: string,
): { path: string; reason: string }[] {
  const explicit = env[INKWRIGHT_HOME_ENV];
  const candidate = (path: string | undefined, reason: string) => (path ? [{ path, reason }] : []);
  return [
    ...candidate(explicit && resolve(explicit), `named by ${INKWRIGHT_HOME_ENV}`),
    ...candidate(resolve(moduleDir, "inkwright"), "beside the running script"),
    ...candidate(resolve(moduleDir, "../vendor/inkwright"), "in a source checkout"),
    ...candidate(runtimeDir && stagedAuthoringRuntime(runtimeDir).inkwright, "staged with the app"),
    ...sharedRuntimes.flatMap((path) => candidate(path, "installed in the runtime cache")),
  ];
}

/** Where to look for the engine. The defaults are those of this process. */
interface HomeOptions {
  env?: Environment;
  moduleDir?: string;
  cacheDir?: string | undefined;
  runtimeDir?: string | undefined;
}

/** The first candidate that holds the engine. Throws `InkwrightRuntimeMissingError` when none does. */
export function resolveInkwrightHome({
  env = process.env,
  moduleDir = dirname(process.argv[1] ?? process.execPath),
  cacheDir = inkwrightRuntimeCacheDirFor(env),
  runtimeDir,
}: HomeOptions = {}): string {
  const candidates = inkwrightHomeCandidates(env, moduleDir, installedIn(cacheDir), runtimeDir);
  const paths = candidates.map(({ path }) => path);
  const home = paths.find((path) => existsSync(join(path, ENTRY_RELATIVE_PATH)));
  if (!home) throw new InkwrightRuntimeMissingError(paths);
  return home;
}

function installedIn(cacheDir: string | undefined): string[] {
  if (cacheDir === undefined) return [];
  try {
    const versions = readdirSync(cacheDir).sort().reverse();
    return versions.map((version) => resolve(cacheDir, version));
  } catch {
    return [];
  }
}

async function resolveOrInstallInkwrightHome(runtimeDir?: string): Promise<string> {
  try {
    return resolveInkwrightHome({ runtimeDir });
  } catch (error) {
    const cacheDir = inkwrightRuntimeCacheDirFor(process.env);
    if (cacheDir === undefined) throw error;
    const log = (line: string) => line && process.stderr.write(`inkwright: ${line}\n`);
    await ensureInkwrightRuntime({ cacheDir, log });
    return resolveInkwrightHome({ runtimeDir });
  }
}

async function loadInkwrightModule(home: string): Promise<EngineModule> {
  const entry = join(home, ENTRY_RELATIVE_PATH);
  const module = await import(pathToFileURL(entry).href);
  if (typeof module?.createInkwrightSystem === "function") return module;
  throw new Error(
    `${entry} does not export createInkwrightSystem() — is this a inkwright SDK build?`,
  );
}

/** Loads the engine, installing it first if need be, and creates a system that has local assets. */
export async function loadRealCreateSystem(
  options: EngineOptions,
  runtimeDir?: string,
  { resolveHome = resolveOrInstallInkwrightHome, loadModule = loadInkwrightModule } = {},
): Promise<EngineSystem> {
  const home = await resolveHome(runtimeDir);
  const module = await loadModule(home);
  if (options.assets?.base) return module.createInkwrightSystem(options);
  const staged = runtimeDir ? stagedAuthoringRuntime(runtimeDir) : undefined;
  if (staged?.inkwright === home && existsSync(join(staged.assets, "assets"))) {
    return module.createInkwrightSystem({ ...options, assets: { base: staged.assets } });
  }
  if (!existsSync(join(home, OWN_ASSETS_MARKER))) throw new InkwrightAssetsMissingError();
  const { assets: _, ...withoutAssets } = options;
  return module.createInkwrightSystem(withoutAssets);
}
