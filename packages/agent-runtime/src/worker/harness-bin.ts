import { type ChildProcess, type SpawnOptions, spawn } from "node:child_process";
import { closeSync, existsSync, fstatSync, openSync, readSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { HARNESS_BUNDLE_EXTENSION, RUN_AS_SCRIPT_ENV } from "@kyr/agent-protocol/harness-launch.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";

/** Finds the harness's bundle, and builds the command that starts it. */

/** Where to look for the bundle; each has the running process's own value by default. */
export interface HarnessBinLookup {
  env: Environment;
  platform: string;
  arch: string;
  /** The shell's resources folder, where a packaged app keeps the bundle. */
  resourcesFolder: string | undefined;
  /** The folder of the main program's own module file. */
  programFolder: string;
  cwd: string;
  exists(path: string): boolean;
}

/** How many folders are tried on the way up: the start folder and its nearest ancestors. */
const MAX_WALK_LEVELS = 10;

/** The bundle's path. It is looked for anew each time, as a build may replace it. */
export function resolveHarnessBin(overrides: Partial<HarnessBinLookup> = {}): string {
  const lookup: HarnessBinLookup = {
    env: process.env,
    platform: process.platform,
    arch: process.arch,
    resourcesFolder: undefined,
    programFolder: import.meta.dirname,
    cwd: process.cwd(),
    exists: existsSync,
    ...overrides,
  };
  const { VELTRANE_HARNESS_BIN: chosen } = lookup.env;
  if (chosen !== undefined) return chosen;
  const candidates = new Set(candidatePaths(lookup));
  const found = candidates.values().find((path) => lookup.exists(path));
  if (found !== undefined) return found;
  throw new Error(
    [
      `agent-runtime: could not find the harness bundle for ${lookup.platform}-${lookup.arch}. Tried:`,
      ...[...candidates].map((path) => `  - ${path}`),
      "",
      'Run "npm run build" to make it, or set VELTRANE_HARNESS_BIN to an explicit bundle path.',
    ].join("\n"),
  );
}

function candidatePaths(lookup: HarnessBinLookup): string[] {
  const { resourcesFolder, programFolder, cwd, platform, arch } = lookup;
  const name = harnessBinName(platform, arch);
  const distFolders = [programFolder, cwd].flatMap(withAncestors);
  return [
    ...(resourcesFolder === undefined ? [] : [join(resourcesFolder, name)]),
    ...distFolders.map((folder) => join(folder, "dist", name)),
  ];
}

function withAncestors(start: string): string[] {
  const folders = [start];
  while (folders.length < MAX_WALK_LEVELS) {
    const last = folders.at(-1)!;
    const parent = dirname(last);
    if (parent === last) break;
    folders.push(parent);
  }
  return folders;
}

/** The bundle's file name, in the script runtime's names of platform and processor. */
function harnessBinName(platform: string, arch: string): string {
  return `veltrane-harness-${platform}-${arch}.${HARNESS_BUNDLE_EXTENSION}`;
}

export interface HarnessCommand {
  command: string;
  /** What comes before the program's own arguments. */
  args: string[];
  /** What the environment needs so that the executable runs a script. */
  env: Record<string, string>;
}

/** Starts the bundle with the app's own executable, which then runs it as a plain script. */
export function harnessCommand(bin: string, execPath = process.execPath): HarnessCommand {
  return {
    command: execPath,
    // Trusts the certificates of the operating system, as company networks need it.
    args: ["--use-system-ca", bin],
    env: { [RUN_AS_SCRIPT_ENV]: "1" },
  };
}

/** Starts the bundle. Its environment is the app's own with that of the options laid over it. */
export function startHarness(
  bin: string,
  programArgs: readonly string[],
  options: SpawnOptions,
): ChildProcess {
  const { command, args, env } = harnessCommand(bin);
  const child = spawn(command, [...args, ...programArgs], {
    ...options,
    env: { ...process.env, ...options.env, ...env },
  });
  if (child.stdio) return child;
  // With too many open files the child has no pipes, and it emits a late "error" that must be
  // handled.
  child.on("error", () => {});
  throw new Error("could not start the harness: too many files are open");
}

const DEBUG_ID_TAIL_BYTES = 256;

/** The id, at the end of a bundle, that leads a crash report to the right source maps. */
function harnessBundleDebugId(bundle: string): string | undefined {
  const digits = /\/\/# debugId=([0-9a-f]{32})\s*$/i.exec(endOf(bundle))?.[1];
  return digits?.toLowerCase().replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, "$1-$2-$3-$4-$5");
}

function endOf(file: string): string {
  const descriptor = openSync(file, "r");
  try {
    const { size } = fstatSync(descriptor);
    const bytes = Buffer.alloc(Math.min(size, DEBUG_ID_TAIL_BYTES));
    const length = readSync(descriptor, bytes, 0, bytes.length, size - bytes.length);
    return bytes.toString("utf8", 0, length);
  } finally {
    closeSync(descriptor);
  }
}

/** The bundle's debug id; undefined when it can't be read. */
export function readableDebugId(bin: string): string | undefined {
  try {
    return statSync(bin).isFile() ? harnessBundleDebugId(bin) : undefined;
  } catch {
    return undefined;
  }
}
