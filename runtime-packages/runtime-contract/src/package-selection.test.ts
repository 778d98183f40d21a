/*
 * Checks how a person's stored choice of packages is parsed, pruned, applied to a registry and
 * verified at start-up. Apart from the last test, everything works on an in-memory registry and
 * touches no disk. The last one writes a manifest and a skill file to a temporary folder, because
 * the start-up check loads its registry from a directory. Messages are compared as text, so
 * rewording one in the module breaks a test here.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test, vi } from "vitest";
import type { PackageRegistry, RegistryPackage, RegistrySkill } from "./package-registry.ts";
import {
  assertDocumentRuntimeCapable,
  parsePackageSelection,
  pruneRetiredPackages,
  selectPackages,
} from "./package-selection.ts";

/**
 * Leaving `defaultEnabled` out still means enabled: the defaults drop a package only when the flag
 * is exactly false.
 */
const packageOf = (name: string, defaultEnabled?: boolean): RegistryPackage => ({
  name,
  entry: `${name}.js`,
  version: "1",
  description: name,
  defaultEnabled,
  available: true,
  reason: "present",
});

/**
 * With `declaredBy` null the skill belongs to no package, so it survives every selection.
 */
const skillOf = (name: string, declaredBy: string | null): RegistrySkill => ({
  name,
  missing: [],
  capable: true,
  declaredBy,
  skillFile: `${name}/SKILL.md`,
});

/**
 * The profile lists just "own" although three skills exist, which lets a test see that narrowing
 * rewrites the list but keeps the profile's name.
 */
const REGISTRY: PackageRegistry = {
  dir: "/runtime",
  packages: [packageOf("a"), packageOf("b"), packageOf("c")],
  skills: [skillOf("of-a", "a"), skillOf("of-b", "b"), skillOf("own", null)],
  profile: { name: "curated", skills: ["own"] },
  source: "manifest",
  reason: "found",
};

// `toThrow` looks for a substring, so a fault may stop early, as the first one does before the
// parser's own words. "null" is valid JSON and fails at the object check instead.
test.each([
  { raw: "{", fault: "is not valid JSON: " },
  { raw: '["a"]', fault: 'must be a JSON object with an "enabled" array' },
  { raw: "null", fault: 'must be a JSON object with an "enabled" array' },
  { raw: '{"enabled":"a"}', fault: 'declares no "enabled" array' },
  { raw: '{"enabled":["a",3]}', fault: "lists 3, which is not a package name" },
  { raw: '{"enabled":[""]}', fault: 'lists "", which is not a package name' },
  { raw: '{"enabled":["a","b","a"]}', fault: 'lists "a" twice. A duplicate means ' },
])("refuses the selection $raw", ({ raw, fault }) => {
  expect(() => parsePackageSelection(raw, "/home/x.json")).toThrow(
    `the package selection at /home/x.json ${fault}`,
  );
});

test("without a selection, the defaults apply", () => {
  // `toBe` demands the same object: when the defaults leave nothing out, the registry comes back
  // untouched, profile included.
  expect(selectPackages(REGISTRY, null)).toBe(REGISTRY);
  const packages = [packageOf("a"), packageOf("b", false), packageOf("c", true)];
  const narrowed = selectPackages({ ...REGISTRY, packages, profile: undefined }, null);
  expect(narrowed.packages.map(({ name }) => name)).toEqual(["a", "c"]);
  expect(narrowed.profile).toEqual({ name: "selection", skills: ["of-a", "own"] });
});

test("narrows to the selected packages, whose skills must then all be served", () => {
  // Chosen as b, a but returned as a, b, because the registry's list is filtered and its order
  // wins.
  const narrowed = selectPackages(REGISTRY, ["b", "a"]);
  expect(narrowed.packages.map(({ name }) => name)).toEqual(["a", "b"]);
  expect(narrowed.profile).toEqual({ name: "curated", skills: ["of-a", "of-b", "own"] });
  expect(narrowed.reason).toBe("found; narrowed to the 2 package(s) this person enabled");
  // An empty list is a choice of nothing, unlike null, so the defaults don't step in.
  expect(selectPackages(REGISTRY, []).skills.map(({ name }) => name)).toEqual(["own"]);
});

// The names keep the order of the selection, and the declared "a" is left out of the complaint.
test.each([
  { names: ["y", "a", "x"], undeclared: '"y", "x", which are' },
  { names: ["x"], undeclared: '"x", which is' },
])("refuses $undeclared not declared", ({ names, undeclared }) => {
  expect(() => selectPackages(REGISTRY, names)).toThrow(
    `the package selection names ${undeclared} not in this build's catalogue. packages.json declares: a, b, c.`,
  );
});

test("prunes what the build has dropped", () => {
  // Null has to stay null; turning it into an empty list would switch off all packages.
  expect(pruneRetiredPackages(REGISTRY, null)).toEqual({ selection: null, retired: [] });
  expect(pruneRetiredPackages(REGISTRY, ["old", "a", "older"])).toEqual({
    selection: ["a"],
    retired: ["old", "older"],
  });
});

test("the start-up check warns of dropped packages and stops for a skill that can't be served", async () => {
  const dir = temporaryFolder();
  const { name, entry, version, description } = packageOf("a");
  const manifest = { packages: [{ name, entry, version, description }] };
  writeFileSync(join(dir, "packages.json"), JSON.stringify(manifest));
  mkdirSync(join(dir, "packages/a"), { recursive: true });
  writeFileSync(join(dir, "packages/a/SKILL.md"), "---\nname: write\n---\n");

  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  // Both names are pruned, which leaves an empty selection, so no package's skill is left to stop
  // the start-up.
  await assertDocumentRuntimeCapable(dir, ["old", "older"], "/home/x.json");
  expect(warn.mock.calls).toEqual([
    [
      '[main] the stored package selection names "old", "older", which this build no longer catalogues. Ignoring them; removing the entry from /home/x.json\'s "enabled" list will stop this warning.',
    ],
  ]);
  warn.mockRestore();
  // "selection" is the profile name that narrowing falls back on when the registry has no profile.
  await expect(assertDocumentRuntimeCapable(dir, ["a"], "/home/x.json")).rejects.toMatchObject({
    name: "EnvironmentCapabilityError",
    profileName: "selection",
  });
});
