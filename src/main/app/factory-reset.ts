import { lstat } from "node:fs/promises";
import type { Environment } from "@kyr/node-kit/environment.ts";
import { unlessMissing } from "@kyr/node-kit/files.ts";
import { removeTree } from "@kyr/node-kit/remove-tree.ts";
import { resolveHarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";

/** A location that a reset deletes. Its label is shown in the confirmation. */
export interface ResetTarget {
  path: string;
  label: string;
}

/** Deletes the app's own data. The person's documents and folders are never among it. */
export interface FactoryResetService {
  /** In the order of deletion. */
  targets(): ResetTarget[];
  /** Resolves to the targets' paths. Stops at the first failure; a second run finishes the work. */
  run(): Promise<{ removed: string[]; absent: string[] }>;
}

interface FactoryResetDeps {
  /** The sign-in of the cloud server in use, which may change while the app runs. */
  credentialsPath(): string;
  developerSettingsFile?: string;
  /** Names the harness home; the process's environment by default. */
  env?: Environment;
}

/** Throws when the environment names no harness home. */
export function createFactoryResetService(deps: FactoryResetDeps): FactoryResetService {
  const { developerSettingsFile, env = process.env } = deps;
  const { config, state } = resolveHarnessPaths({ ...env, HOME: env.HOME ?? process.env.HOME });

  const targets = () => [
    ...(developerSettingsFile
      ? [{ path: developerSettingsFile, label: "Developer Tavri endpoints" }]
      : []),
    { path: deps.credentialsPath(), label: "Your Veltrane Tavri sign-in" },
    {
      path: config.dir,
      label:
        "Settings, your stored keys (model, Vud, AI Gateway, tracing), and the runtime packages you switched on",
    },
    { path: state.sessionsDir, label: "Every task and its chat transcript" },
    { path: state.tavriLogDir, label: "The record of what this app asked Tavri" },
    { path: state.scratchDir, label: "Working files tasks wrote for themselves" },
    {
      path: state.jobWorkspacesDir,
      label: "Working folders for tasks started without a folder or document",
    },
    { path: state.cacheDir, label: "Cached document extracts" },
    { path: state.cacheManifest, label: "The extract cache index" },
  ];

  async function run() {
    const removed: string[] = [];
    const absent: string[] = [];
    for (const { path } of targets()) {
      // Neither call follows a link, so a link goes and what it points to stays.
      const isPresent = (await unlessMissing(lstat(path))) !== null;
      if (isPresent) await removeTree(path);
      (isPresent ? removed : absent).push(path);
    }
    return { removed, absent };
  }

  return { targets, run };
}
