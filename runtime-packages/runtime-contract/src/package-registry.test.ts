/*
 * Builds small runtime folders on disk and runs the registry's real loading and checking over
 * them, comparing either the loaded registry or the text of the error. A manifest goes through the
 * schema first, then the checks of paths and bindings, and only then are entries and skill files
 * looked up. Input meant to fail at a later stage therefore has to be valid for the earlier ones.
 * The last test hands a loaded registry on to the check of what its profile promises.
 */
import { symlinkSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { putFiles } from "@kyr/test-kit/write-files.ts";
import { expect, test } from "vitest";
import {
  assertEnvironmentSatisfiable,
  describeIssue,
  loadRegistryAt,
  readRuntimeManifest,
} from "./package-registry.ts";

/**
 * Holds just the four fields that the schema requires. The entry counts as absent unless a test
 * also writes `a/index.js`.
 */
const PACKAGE = { name: "a", entry: "a/index.js", version: "1", description: "Does A" };

/** A runtime folder with a manifest and other files. */
function runtime(manifest: unknown, files: Record<string, string> = {}): string {
  const dir = temporaryFolder();
  // Spreading `files` last lets a test replace the serialized manifest with raw text of its own,
  // as the one for broken JSON does.
  const all = { "packages.json": JSON.stringify(manifest), ...files };
  putFiles(dir, all);
  return dir;
}

/**
 * The CRLF line ends and the spaces around the name are deliberate: the front matter pattern must
 * accept `\r\n`, and the name must come out trimmed.
 */
const skill = (name: string) => `---\r\ndescription: x\r\nname:  ${name} \r\n---\r\n`;

test("reads what the runtime declares, and which of it is there", async () => {
  // The wrong types of `defaultEnabled` and `note` fall back to undefined instead of failing the
  // manifest. `b/SKILL.md` is never written, so b is registered without a skill, yet it is
  // available because it shares a's entry.
  const b = { ...PACKAGE, name: "b", skill: "b/SKILL.md", defaultEnabled: "no", note: 3 };
  const dir = runtime(
    { packages: [PACKAGE, b], profile: { name: "curated" }, other: 1 },
    {
      "a/index.js": "",
      "packages/a/SKILL.md": skill("write"),
      "skills/second/SKILL.md": skill('"second"'),
      "skills/First/SKILL.md": skill("first"),
      "skills/.draft/nothing": "",
      "skills/readme": "",
    },
  );
  // A directory entry for a symbolic link is not reported as a directory, so the link is passed
  // over. If it were followed, loading would throw, since folder `a` holds no SKILL.md.
  symlinkSync(join(dir, "a"), join(dir, "skills", "linked"));
  const own = { missing: [], capable: true, declaredBy: null };
  // Skills of packages come before those of the runtime itself, which follow the order of their
  // folders. The quotes around "second" stay because the name is cut out by a pattern, not parsed
  // as YAML.
  expect(await loadRegistryAt(dir, "found")).toEqual({
    dir,
    packages: [
      { ...PACKAGE, skill: "write", available: true, reason: "a/index.js present in the runtime" },
      { ...PACKAGE, name: "b", available: true, reason: "a/index.js present in the runtime" },
    ],
    skills: [
      {
        name: "write",
        missing: [],
        capable: true,
        declaredBy: "a",
        skillFile: join(dir, "packages/a/SKILL.md"),
      },
      { ...own, name: "first", skillFile: join(dir, "skills/First/SKILL.md") },
      { ...own, name: '"second"', skillFile: join(dir, "skills/second/SKILL.md") },
    ],
    profile: { name: "curated" },
    source: "manifest",
    reason: "found; packages.json read",
  });
});

test("an app without a document runtime has an empty registry, which serves all that it promises", async () => {
  const registry = await loadRegistryAt(null);
  expect(registry).toMatchObject({ dir: null, packages: [], skills: [], source: "none" });
  expect(() => assertEnvironmentSatisfiable(registry)).not.toThrow();
});

// The same file is found three times here: through a, through b and in the `skills` folder. Only
// the first record for a path is kept, so a, whose entry is absent, decides what is missing.
test("a skill file that several declare is one skill, the first package's", async () => {
  const shared = { skill: "skills/shared/SKILL.md" };
  const packages = [
    { ...PACKAGE, ...shared },
    { ...PACKAGE, ...shared, name: "b" },
  ];
  const dir = runtime({ packages }, { "skills/shared/SKILL.md": skill("shared") });
  const { skills } = await loadRegistryAt(dir);
  expect(skills).toEqual([expect.objectContaining({ declaredBy: "a", missing: ["a"] })]);
});

// A string at the end of the path becomes the quoted field, while a number at the end stays part
// of the container: `profile`, `skills`, 1 gives `profile.skills[1]`.
test.each([
  { path: ["packages", 0, "name"], place: 'packages[0] "name": ' },
  { path: ["packages"], place: '"packages": ' },
  { path: ["profile", "skills", 1], place: "profile.skills[1]: " },
  { path: [], place: "" },
])("names the place of a fault: $place", ({ path, place }) => {
  expect(describeIssue({ path, message: "is wrong" })).toBe(`${place}is wrong`);
});

// Serializing drops the undefined binding, so packages[2] is the first to repeat "x". The entry
// `a/../../x` normalizes to `../x`, which leads out of the folder.
test.each([
  { manifest: [], fault: 'must be an object with a "packages" array' },
  { manifest: {}, fault: '"packages": must be an array' },
  { manifest: { packages: [1] }, fault: "packages[0]: must be an object" },
  {
    manifest: { packages: [{ ...PACKAGE, version: 2, binding: "" }], profile: { name: "" } },
    fault: 'packages[0] "version": must be a non-empty string',
  },
  {
    manifest: { packages: [], profile: { name: "p", skills: "all" } },
    fault: 'profile "skills": must be an array of non-empty strings',
  },
  {
    manifest: { packages: [], profile: { name: "p", skills: ["a", 1] } },
    fault: "profile.skills[1]: must be a non-empty string",
  },
  {
    manifest: { packages: [{ ...PACKAGE, entry: "/a" }] },
    fault:
      'packages[0] declares "entry" as "/a", an absolute path — it must be relative to the runtime directory',
  },
  {
    manifest: { packages: [PACKAGE, { ...PACKAGE, entry: "a/../../x" }] },
    fault: 'packages[1] declares "entry" as "a/../../x", which escapes the runtime directory',
  },
  {
    manifest: { packages: ["x", undefined, "x"].map((binding) => ({ ...PACKAGE, binding })) },
    fault: 'packages[2] reuses binding "x"',
  },
  {
    manifest: { packages: [{ ...PACKAGE, skill: "/s" }] },
    fault:
      'packages[0] declares "skill" as "/s", an absolute path — it must be relative to the runtime directory',
  },
])("refuses a manifest: $fault", async ({ manifest, fault }) => {
  const dir = runtime(manifest);
  // Only the first line is compared, as one manifest can have several faults. An accepted manifest
  // fails the test too, because the returned object can't be destructured as an array.
  const [first] = await readRuntimeManifest(dir).catch((error) => error.message.split("\n"));
  expect(first).toBe(`${join(dir, "packages.json")} ${fault}`);
});

test("lists ten faults and counts the others", async () => {
  // Each empty package lacks four required fields, which makes 12 faults: ten lines, then one that
  // counts the other 2.
  const packages = Array.from({ length: 3 }, () => ({}));
  const dir = runtime({ packages });
  const message: string = await readRuntimeManifest(dir).catch((error) => error.message);
  expect(message.split("\n")).toHaveLength(11);
  expect(message).toMatch(/ and 2 more$/);
});

test("distinguishes a missing manifest from a broken one", async () => {
  const path = (dir: string) => join(dir, "packages.json");
  const empty = temporaryFolder();
  await expect(readRuntimeManifest(empty)).rejects.toThrow(
    `${path(empty)} marks a runtime directory but could not be read: ENOENT`,
  );
  const broken = runtime({}, { "packages.json": "{" });
  await expect(readRuntimeManifest(broken)).rejects.toThrow(`${path(broken)} is not valid JSON: `);
});

// In the last case the front matter closes at once and is empty, so the name below it is not seen.
// Package a is not installed here, but its skill file is read and checked all the same.
test.each([
  {
    name: "a folder without a skill file",
    path: "skills/x/README",
    text: "",
    fault: "skills/x is a directory under the build layer's skills/ root but holds no SKILL.md",
  },
  {
    name: "front matter that isn't at the start",
    path: "skills/x/SKILL.md",
    text: `\n${skill("x")}`,
    fault: 'skills/x/SKILL.md has no YAML frontmatter block ("---" ... "---")',
  },
  {
    name: "a name behind the front matter",
    path: "packages/a/SKILL.md",
    text: "---\n---\nname: x\n---\n",
    fault: 'packages/a/SKILL.md\'s frontmatter has no "name:" field',
  },
])("refuses $name", async ({ path, text, fault }) => {
  const dir = runtime({ packages: [PACKAGE] }, { [path]: text });
  await expect(loadRegistryAt(dir)).rejects.toThrow(fault);
});

test("says which promised skills the runtime can't serve, and why", async () => {
  // Each name takes another course: "own" is served without a package, "write" lacks the entry of
  // a, and "fly" matches no skill file. Only the last two are reported, unsatisfied skills before
  // unknown ones.
  const profile = { name: "curated", skills: ["own", "write", "fly"] };
  const dir = runtime(
    { packages: [PACKAGE], profile },
    { "packages/a/SKILL.md": skill("write"), "skills/own/SKILL.md": skill("own") },
  );
  const registry = await loadRegistryAt(dir);
  expect(() => assertEnvironmentSatisfiable(registry)).toThrow(
    expect.objectContaining({
      name: "EnvironmentCapabilityError",
      message: [
        "profile 'curated' declares skill 'write'",
        "  which requires package 'a'",
        `  entry not found: ${dir}/a/index.js`,
        "  skill 'write' cannot be satisfied.",
        "profile 'curated' names skill 'fly', which matches no SKILL.md in this runtime.",
      ].join("\n"),
      profileName: "curated",
      missingPackages: [{ name: "a", entry: "a/index.js", expectedPath: join(dir, "a/index.js") }],
      unsatisfiedSkills: [{ name: "write", missing: ["a"] }],
      unknownSkills: ["fly"],
    }),
  );
  // Loading can't yield this state, since missing names come from the declared packages. With the
  // list emptied there is no entry to build a path from, so a plain error is thrown.
  expect(() => assertEnvironmentSatisfiable({ ...registry, packages: [] })).toThrow(
    "package registry is inconsistent: skill 'write' requires 'a', which packages.json does not declare",
  );
});
