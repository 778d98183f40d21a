import { readFileSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { RuntimePackage } from "@kyr/desktop-protocol/results.ts";
import { atomicWrite } from "@kyr/node-kit/atomic-write.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";
import { isMissing } from "@kyr/node-kit/files.ts";
import { resolveHarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";
import {
  assertEnvironmentSatisfiable,
  loadRegistryAt,
} from "@kyr/runtime-contract/package-registry.ts";
import {
  checkNames,
  defaultEnabledPackages,
  type PackageSelection,
  parsePackageSelection,
  selectPackages,
  serialisePackageSelection,
} from "@kyr/runtime-contract/package-selection.ts";

/** Which of the document runtime's packages the agent gets, as the person has chosen. */
export interface PackageSelectionService {
  /** The file that holds the choice. People may edit it by hand. */
  readonly file: string;
  /** Every package of the runtime, in the order of its manifest. */
  list(): Promise<RuntimePackage[]>;
  /** Stores a choice. Rejects one that would keep the app from starting. */
  set(names: readonly string[]): Promise<void>;
  /** The stored choice; null while there is none and the defaults apply. */
  currentSelection(): PackageSelection;
}

export function createPackageSelectionService({
  runtimeDir,
  env = process.env,
}: {
  /** Null when the app has no document runtime. */
  runtimeDir: string | null;
  /** Says where the harness home is. */
  env?: Environment;
}): PackageSelectionService {
  const file = resolveHarnessPaths(env).config.packageSelectionFile;

  function currentSelection(): PackageSelection {
    const raw = readStoredSelection(file);
    return raw === null ? null : parsePackageSelection(raw, file);
  }

  return {
    file,
    currentSelection,
    async list() {
      const registry = await loadRegistryAt(runtimeDir);
      const enabled = currentSelection() ?? defaultEnabledPackages(registry);
      return registry.packages.map(({ name, description, skill, available }) => ({
        name,
        description,
        ...(skill !== undefined && { skill }),
        available,
        enabled: enabled.includes(name),
      }));
    },
    async set(names) {
      const selected = selectPackages(await loadRegistryAt(runtimeDir), names);
      checkNames(names, file);
      assertEnvironmentSatisfiable(selected);
      await mkdir(dirname(file), { recursive: true });
      await atomicWrite(file, serialisePackageSelection(names));
    },
  };
}

function readStoredSelection(file: string): string | null {
  try {
    return readFileSync(file, "utf8");
  } catch (error) {
    if (isMissing(error)) return null;
    throw new Error(`the package selection at ${file} could not be read: ${describeError(error)}`, {
      cause: error,
    });
  }
}

/** A document can be shown while one of these packages is enabled. */
const VIEWER_PACKAGES = ["pagewell-viewer", "viewer-control"];

/** Why no document may be shown under the stored selection of this file, if that is so. */
export function viewerMountRefusal(enabled: PackageSelection, file: string): string | undefined {
  if (!enabled || VIEWER_PACKAGES.some((name) => enabled.includes(name))) return undefined;
  return `none of ${VIEWER_PACKAGES.join(", ")} is enabled, so nothing can show a document. Add one of them to the "enabled" list in ${file} to view documents.`;
}
