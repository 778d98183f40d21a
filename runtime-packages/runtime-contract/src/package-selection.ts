import { isJsonObject } from "@kyr/agent-protocol/wire.ts";
import {
  assertEnvironmentSatisfiable,
  loadRegistryAt,
  MANIFEST_FILE,
  type PackageRegistry,
} from "./package-registry.ts";
import { parseJson } from "./parse-json.ts";

/** The key of the selection file under which the enabled packages stand. */
const SELECTION_KEY = "enabled";

/** The names of the packages that a person has enabled; null when the defaults apply. */
export type PackageSelection = readonly string[] | null;

/** Reads the text of a selection file. `where` is its path, for the messages. */
export function parsePackageSelection(raw: string, where: string): string[] {
  const selection = `the package selection at ${where}`;
  const content = parseJson(raw, selection);
  if (!isJsonObject(content)) {
    throw new Error(`${selection} must be a JSON object with an "enabled" array`);
  }
  const names = content[SELECTION_KEY];
  if (!Array.isArray(names)) throw new Error(`${selection} declares no "enabled" array`);
  return checkNames(names, where);
}

/** Throws unless every value is a name and no name is repeated. */
export function checkNames(names: readonly unknown[], where: string): string[] {
  const selection = `the package selection at ${where}`;
  const seen = new Set<string>();
  for (const name of names) {
    if (typeof name !== "string" || name === "") {
      throw new Error(`${selection} lists ${JSON.stringify(name)}, which is not a package name`);
    }
    if (seen.has(name)) {
      throw new Error(
        `${selection} lists "${name}" twice. A duplicate means two different intentions were written into one list, and there is no way to tell which one was meant.`,
      );
    }
    seen.add(name);
  }
  return [...seen];
}

export function serialisePackageSelection(names: readonly string[]): string {
  return `${JSON.stringify({ [SELECTION_KEY]: names }, null, 2)}\n`;
}

/** The packages that are on while a person has chosen nothing. */
export function defaultEnabledPackages({ packages }: PackageRegistry): string[] {
  return packages.filter((one) => one.defaultEnabled !== false).map(({ name }) => name);
}

/** Takes out of a stored selection the packages that this build no longer has. */
export function pruneRetiredPackages(
  registry: PackageRegistry,
  selection: PackageSelection,
): { selection: PackageSelection; retired: string[] } {
  const retired = undeclaredIn(registry, selection ?? []);
  if (!selection || retired.length === 0) return { selection, retired };
  return { selection: selection.filter((name) => !retired.includes(name)), retired };
}

/**
 * The registry with the selected packages only. Its profile then names every skill that is left, so
 * that each must be one that the runtime can serve.
 */
export function selectPackages(
  registry: PackageRegistry,
  selection: PackageSelection,
): PackageRegistry {
  const names = selection ?? defaultEnabledPackages(registry);
  if (!selection && names.length === registry.packages.length) return registry;
  const undeclared = undeclaredIn(registry, names);
  if (undeclared.length > 0) {
    const declared = registry.packages.map(({ name }) => name).join(", ");
    throw new Error(
      `the package selection names ${quoted(undeclared)}, which ${undeclared.length === 1 ? "is" : "are"} not in this build's catalogue. ${MANIFEST_FILE} declares: ${declared}.`,
    );
  }
  const packages = registry.packages.filter(({ name }) => names.includes(name));
  const skills = registry.skills.filter(
    ({ declaredBy }) => declaredBy === null || names.includes(declaredBy),
  );
  return {
    ...registry,
    packages,
    skills,
    profile: {
      name: registry.profile?.name ?? "selection",
      skills: skills.map(({ name }) => name),
    },
    reason: `${registry.reason}; narrowed to the ${packages.length} package(s) this person enabled`,
  };
}

/**
 * Throws when the document runtime, narrowed to a person's selection, can't serve its skills.
 * Packages that the build has dropped since are ignored, with a warning.
 */
export async function assertDocumentRuntimeCapable(
  dir: string | null,
  selection: PackageSelection,
  selectionFile: string,
): Promise<void> {
  const registry = await loadRegistryAt(dir);
  const { selection: current, retired } = pruneRetiredPackages(registry, selection);
  if (retired.length > 0) {
    console.warn(
      `[main] the stored package selection names ${quoted(retired)}, which this build no longer catalogues. Ignoring ${retired.length === 1 ? "it" : "them"}; removing the entry from ${selectionFile}'s "enabled" list will stop this warning.`,
    );
  }
  assertEnvironmentSatisfiable(selectPackages(registry, current));
}

function undeclaredIn({ packages }: PackageRegistry, names: readonly string[]): string[] {
  return names.filter((name) => !packages.some((one) => one.name === name));
}

function quoted(names: readonly string[]): string {
  return names.map((name) => `"${name}"`).join(", ");
}
