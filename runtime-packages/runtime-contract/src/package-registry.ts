import { readdir, readFile } from "node:fs/promises";
import { isAbsolute, join, normalize, sep } from "node:path";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import { exists, unlessMissing } from "@kyr/node-kit/files.ts";
import { z } from "zod";
import { DOCUMENT_RUNTIME_MARKER } from "./harness-paths.ts";
import { parseJson } from "./parse-json.ts";

/** Declares the packages of a document runtime folder. */
export const MANIFEST_FILE = DOCUMENT_RUNTIME_MARKER;
/** Holds the skills of the runtime itself, one folder for each. */
const HARNESS_SKILLS_DIR = "skills";
export const SKILL_FILE = "SKILL.md";
/** How many faults of a manifest are listed one by one. */
const MAX_REPORTED_ISSUES = 10;

/** From the first line, which is "---", to the next line that begins so. Editors may add a byte-order mark. */
const FRONTMATTER_REGEX = /^\ufeff?---\r?\n(?:([\s\S]*?)\n)??---/;

const text = z.string("must be a non-empty string").min(1, "must be a non-empty string");

const packageSchema = z.object(
  {
    name: text,
    /** The main file, relative to the runtime folder. The package is installed when it exists. */
    entry: text,
    version: text,
    description: text,
    binding: text.optional(),
    types: z.string().optional().catch(undefined),
    /** Where the package's skill file lies, when that isn't `packages/<name>/SKILL.md`. */
    skill: text.optional(),
    shipsInBinary: z.boolean().optional().catch(undefined),
    /** False keeps the package off until a person enables it. */
    defaultEnabled: z.boolean().optional().catch(undefined),
    note: z.string().optional().catch(undefined),
  },
  "must be an object",
);

const profileSchema = z.object(
  { name: text, skills: z.array(text, "must be an array of non-empty strings").optional() },
  "must be an object",
);

const manifestSchema = z.object(
  { packages: z.array(packageSchema, "must be an array"), profile: profileSchema.optional() },
  'must be an object with a "packages" array',
);

export type ManifestPackage = z.infer<typeof packageSchema>;
export type RuntimeProfile = z.infer<typeof profileSchema>;
export type RuntimeManifest = z.infer<typeof manifestSchema>;

/** A declared package, with what was found of it in the runtime folder. */
export interface RegistryPackage extends Omit<ManifestPackage, "skill"> {
  /** The name of the package's skill, if it has one. */
  skill?: string;
  available: boolean;
  /** Says why it is available or not. */
  reason: string;
}

export interface RegistrySkill {
  name: string;
  /** The packages that the skill needs and the runtime lacks. */
  missing: string[];
  capable: boolean;
  /** The package that brings the skill; null for a skill of the runtime itself. */
  declaredBy: string | null;
  skillFile: string;
}

/** What a document runtime folder offers. */
export interface PackageRegistry {
  /** Null when the app has no document runtime. */
  dir: string | null;
  packages: RegistryPackage[];
  skills: RegistrySkill[];
  /** Names the skills that the runtime must be able to serve. */
  profile?: RuntimeProfile;
  source: "manifest" | "none";
  /** Says how the registry was found. */
  reason: string;
}

interface SkillRecord {
  name: string;
  skillFile: string;
}

/** Reads the registry afresh. A folder of null stands for no document runtime. */
export async function loadRegistryAt(
  dir: string | null,
  reason = "runtime resolved at startup",
): Promise<PackageRegistry> {
  if (dir === null) return { dir, packages: [], skills: [], source: "none", reason };
  const { packages: declared, profile } = await readRuntimeManifest(dir);
  const read = await Promise.all(declared.map((declaration) => readPackage(dir, declaration)));
  const skills = [
    ...read.flatMap(({ skill }) => skill ?? []),
    ...(await readHarnessSkills(dir)).map((skill) => ({ ...skill, ...servedBy(null) })),
  ];
  return {
    dir,
    packages: read.map((one) => one.registered),
    skills: skills.filter(
      ({ skillFile }, index) =>
        skills.findIndex((skill) => skill.skillFile === skillFile) === index,
    ),
    ...(profile && { profile }),
    source: "manifest",
    reason: `${reason}; ${MANIFEST_FILE} read`,
  };
}

async function readPackage(dir: string, { skill: skillPath, ...declaration }: ManifestPackage) {
  const { name, entry } = declaration;
  const skillFile = join(dir, skillPath ?? join("packages", name, SKILL_FILE));
  const available = await exists(join(dir, entry));
  const skill = (await exists(skillFile)) ? await readSkillFrontmatter(skillFile) : undefined;
  const registered: RegistryPackage = {
    ...declaration,
    ...(skill && { skill: skill.name }),
    available,
    reason: available
      ? `${entry} present in the runtime`
      : `declared but not installed in this runtime — ${entry} is absent`,
  };
  return {
    registered,
    skill: skill && { name: skill.name, skillFile, ...servedBy(registered) },
  };
}

function servedBy(provider: RegistryPackage | null) {
  const missing = provider && !provider.available ? [provider.name] : [];
  return { missing, capable: missing.length === 0, declaredBy: provider?.name ?? null };
}

/** Reads and checks the manifest of a document runtime folder. */
export async function readRuntimeManifest(dir: string): Promise<RuntimeManifest> {
  const path = join(dir, MANIFEST_FILE);
  const manifest = manifestSchema.safeParse(parseJson(await readManifestText(path), path));
  if (!manifest.success) throw new Error(describeIssues(manifest.error.issues, path));
  const bindings = new Set<string>();
  for (const [index, declaration] of manifest.data.packages.entries()) {
    const fault = faultOf(declaration, bindings);
    if (fault) throw new Error(`${path} packages[${index}] ${fault}`);
    if (declaration.binding) bindings.add(declaration.binding);
  }
  return manifest.data;
}

async function readManifestText(path: string): Promise<string> {
  try {
    return await readFile(path, "utf8");
  } catch (error) {
    throw new Error(
      `${path} marks a runtime directory but could not be read: ${describeError(error)}`,
      { cause: error },
    );
  }
}

/** Checks what a schema can't: where a package's paths lead, and whether its binding is taken. */
function faultOf({ entry, binding, skill }: ManifestPackage, taken: ReadonlySet<string>) {
  const mustBeRelative = "an absolute path — it must be relative to the runtime directory";
  if (isAbsolute(entry)) return `declares "entry" as "${entry}", ${mustBeRelative}`;
  const target = normalize(entry);
  if (target === ".." || target.startsWith(`..${sep}`)) {
    return `declares "entry" as "${entry}", which escapes the runtime directory`;
  }
  if (binding && taken.has(binding)) return `reuses binding "${binding}"`;
  if (skill && isAbsolute(skill)) return `declares "skill" as "${skill}", ${mustBeRelative}`;
  return null;
}

function describeIssues(issues: readonly SchemaIssue[], path: string): string {
  const lines = issues.slice(0, MAX_REPORTED_ISSUES).map((one) => `${path} ${describeIssue(one)}`);
  const others = issues.length - lines.length;
  return [...lines, ...(others > 0 ? [`${path} and ${others} more`] : [])].join("\n");
}

interface SchemaIssue {
  path: readonly PropertyKey[];
  message: string;
}

/** Names the faulty place and what is wrong: `packages[0] "name": must be a non-empty string`. */
export function describeIssue({ path, message }: SchemaIssue): string {
  const last = path.at(-1);
  const field = typeof last === "string" ? `"${last}"` : "";
  const container = (field ? path.slice(0, -1) : path)
    .map((element) => (typeof element === "number" ? `[${element}]` : `.${String(element)}`))
    .join("")
    .replace(/^\./, "");
  const place = [container, field].filter(Boolean).join(" ");
  return place ? `${place}: ${message}` : message;
}

/** The skills that the runtime brings itself, in the order of their folders' names. */
async function readHarnessSkills(dir: string): Promise<SkillRecord[]> {
  const root = join(dir, HARNESS_SKILLS_DIR);
  const entries = (await unlessMissing(readdir(root, { withFileTypes: true }))) ?? [];
  const folders = entries
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith("."))
    .map(({ name }) => join(root, name))
    .sort((a, b) => a.localeCompare(b));
  const skills: SkillRecord[] = [];
  for (const folder of folders) {
    const skillFile = join(folder, SKILL_FILE);
    if (!(await exists(skillFile))) {
      throw new Error(
        `${folder} is a directory under the build layer's skills/ root but holds no SKILL.md — a harness skill IS that file, so nothing here would load`,
      );
    }
    skills.push({ ...(await readSkillFrontmatter(skillFile)), skillFile });
  }
  return skills;
}

/** The name that a skill file gives its skill in its front matter. */
async function readSkillFrontmatter(skillFile: string): Promise<{ name: string }> {
  const frontmatter = frontmatterOf(await readFile(skillFile, "utf8"));
  if (frontmatter === undefined) {
    throw new Error(
      `${skillFile} has no YAML frontmatter block ("---" ... "---") to read a skill name from`,
    );
  }
  const name = skillNameIn(frontmatter);
  if (name === undefined) throw new Error(`${skillFile}'s frontmatter has no "name:" field`);
  return { name };
}

/** The front matter of a skill file's text; undefined when it has none. */
export function frontmatterOf(skillText: string): string | undefined {
  const found = FRONTMATTER_REGEX.exec(skillText);
  return found ? (found[1] ?? "") : undefined;
}

export function skillNameIn(frontmatter: string): string | undefined {
  return /^name:(.*)$/m.exec(frontmatter)?.[1]?.trim();
}

/** The runtime can't serve a skill that its profile promises. */
export class EnvironmentCapabilityError extends Error {
  override readonly name = "EnvironmentCapabilityError";
  readonly profileName: string;
  readonly missingPackages: MissingPackage[];
  readonly unsatisfiedSkills: { name: string; missing: string[] }[];
  readonly unknownSkills: string[];

  constructor(message: string, details: Omit<EnvironmentCapabilityError, keyof Error>) {
    super(message);
    this.profileName = details.profileName;
    this.missingPackages = details.missingPackages;
    this.unsatisfiedSkills = details.unsatisfiedSkills;
    this.unknownSkills = details.unknownSkills;
  }
}

export interface MissingPackage {
  name: string;
  entry: string;
  expectedPath: string;
}

/** Throws when the runtime lacks a skill that its profile names, or a package that one needs. */
export function assertEnvironmentSatisfiable({
  dir,
  packages,
  skills,
  profile,
}: PackageRegistry): void {
  if (dir === null || !profile?.skills) return;
  const lines: string[] = [];
  const missingPackages = new Map<string, MissingPackage>();
  const unknownSkills = profile.skills.filter((name) => !skills.some((one) => one.name === name));
  const unsatisfiedSkills = profile.skills
    .flatMap((name) => skills.find((skill) => skill.name === name) ?? [])
    .filter(({ capable }) => !capable)
    .map(({ name, missing }) => ({ name, missing }));
  for (const { name: skill, missing } of unsatisfiedSkills) {
    for (const name of missing) {
      const entry = packages.find((one) => one.name === name)?.entry;
      if (entry === undefined) {
        throw new Error(
          `package registry is inconsistent: skill '${skill}' requires '${name}', which ${MANIFEST_FILE} does not declare`,
        );
      }
      const expectedPath = join(dir, entry);
      missingPackages.set(name, { name, entry, expectedPath });
      lines.push(
        `profile '${profile.name}' declares skill '${skill}'`,
        `  which requires package '${name}'`,
        `  entry not found: ${expectedPath}`,
        `  skill '${skill}' cannot be satisfied.`,
      );
    }
  }
  for (const name of unknownSkills) {
    lines.push(
      `profile '${profile.name}' names skill '${name}', which matches no SKILL.md in this runtime.`,
    );
  }
  if (lines.length === 0) return;
  throw new EnvironmentCapabilityError(lines.join("\n"), {
    profileName: profile.name,
    missingPackages: [...missingPackages.values()],
    unsatisfiedSkills,
    unknownSkills,
  });
}
