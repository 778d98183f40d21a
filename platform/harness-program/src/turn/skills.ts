import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { describeError } from "@kyr/agent-protocol/errors.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";
import { readTextIfFile, unlessMissing } from "@kyr/node-kit/files.ts";
import {
  AGENTS_SKILLS_REL,
  LIVE_DOC_RUNTIME_ENV,
  resolveUserSkillsDir,
} from "@kyr/runtime-contract/harness-paths.ts";
import {
  frontmatterOf,
  loadRegistryAt,
  SKILL_FILE,
} from "@kyr/runtime-contract/package-registry.ts";
import {
  parsePackageSelection,
  pruneRetiredPackages,
  selectPackages,
} from "@kyr/runtime-contract/package-selection.ts";

/** Instructions for a special kind of work, which the agent reads when it needs them. */
export interface Skill {
  /** Its instructions. */
  file: string;
  /** What the file begins with: the skill's name, and what it is for. */
  introduction: string;
}

export interface SkillPlaces {
  /** The job's folder. */
  folder: string;
  environment: Environment;
  /** Says which of the packages that ship with the app the person has enabled. */
  packageSelectionFile: string;
}

/** How much of each request one skill's introduction takes, and all of them together, in characters. */
const MAX_INTRODUCTION = 1500;
const MAX_INTRODUCTIONS = 30_000;

/** The skills that ship with the app, the person's own, and those of the job's folder. */
export async function findSkills(places: SkillPlaces): Promise<Skill[]> {
  const { folder, environment } = places;
  const found = await Promise.all([
    shippedSkills(places),
    skillsIn(resolveUserSkillsDir(environment)),
    skillsIn(join(folder, AGENTS_SKILLS_REL)),
  ]);
  const skills = await Promise.all(found.flat().map(readSkill));
  let left = MAX_INTRODUCTIONS;
  return skills.filter((skill) => {
    left -= skill?.introduction.length ?? 0;
    return skill !== undefined && left >= 0;
  }) as Skill[];
}

async function shippedSkills({ environment, packageSelectionFile: file }: SkillPlaces) {
  try {
    const registry = await loadRegistryAt(environment[LIVE_DOC_RUNTIME_ENV] || null);
    const stored = await unlessMissing(readFile(file, "utf8"));
    const chosen = stored === null ? null : parsePackageSelection(stored, file);
    const { selection } = pruneRetiredPackages(registry, chosen);
    const { skills } = selectPackages(registry, selection);
    return skills.filter(({ capable }) => capable).map(({ skillFile }) => skillFile);
  } catch (error) {
    // The app reports this at its start; the job goes on with its other skills.
    console.error(`The skills of the app could not be read: ${describeError(error)}`);
    return [];
  }
}

/** The skill files of a folder. A skill whose folder's name begins with a dot is switched off. */
async function skillsIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith("."))
    .map((entry) => join(folder, entry.name, SKILL_FILE))
    .sort((a, b) => a.localeCompare(b));
}

async function readSkill(file: string): Promise<Skill | undefined> {
  const text = await readTextIfFile(file);
  const introduction = text && frontmatterOf(text)?.trim();
  return introduction ? { file, introduction: introduction.slice(0, MAX_INTRODUCTION) } : undefined;
}
