import { cp, lstat, mkdir, readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import type { SkillHandle } from "@kyr/desktop-protocol/records.ts";
import type { SkillEntry } from "@kyr/desktop-protocol/results.ts";
import type { Environment } from "@kyr/node-kit/environment.ts";
import { readTextIfFile, unlessMissing } from "@kyr/node-kit/files.ts";
import { assertAnswers, folderState } from "@kyr/node-kit/folder-state.ts";
import { AGENTS_SKILLS_REL, resolveUserSkillsDir } from "@kyr/runtime-contract/harness-paths.ts";
import {
  frontmatterOf,
  loadRegistryAt,
  SKILL_FILE,
  skillNameIn,
} from "@kyr/runtime-contract/package-registry.ts";

/**
 * The skills that the agent can load: those that ship with the app, the person's own, and those of
 * the workspaces. Each is a folder with a skill file in it.
 */
export interface SkillsService {
  list(): Promise<SkillEntry[]>;
  /** Copies a workspace's skill to the person's own, and returns the new list. */
  promote(handle: SkillHandle): Promise<SkillEntry[]>;
  /** Deletes a skill's folder, and returns the new list. */
  remove(handle: SkillHandle): Promise<SkillEntry[]>;
}

export interface SkillsOptions {
  /** The document runtime folder; null when the app has none. */
  runtimeDir: string | null;
  /** The workspaces of all jobs. */
  workspaceRoots: () => Promise<readonly string[]>;
  /** Says where the person's own skills are. */
  env?: Environment;
}

/** How long the list waits for a workspace. One that doesn't answer is left out. */
const PATIENCE_MS = 300;

/** The folder-name prefix that hides a skill from the agent. */
const DISABLED_PREFIX = ".";

/** Where the skills of a layer lie. */
interface SkillsFolder extends Pick<SkillEntry, "layer" | "workspaceRoot"> {
  path: string;
}

interface StoredSkill {
  path: string;
  folderName: string;
  entry: SkillEntry;
}

export function createSkillsService({
  runtimeDir,
  workspaceRoots,
  env = process.env,
}: SkillsOptions): SkillsService {
  const userSkills: SkillsFolder = { path: resolveUserSkillsDir(env), layer: "user" };

  async function list(): Promise<SkillEntry[]> {
    const ofWorkspaces = (await workspaceRoots()).map(async (root) =>
      (await folderState(root, PATIENCE_MS)) === "folder" ? readSkills(workspaceSkills(root)) : [],
    );
    const stored = await Promise.all([readSkills(userSkills), ...ofWorkspaces]);
    return [...(await readShippedSkills(runtimeDir)), ...stored.flat().map(({ entry }) => entry)];
  }

  async function folderOf({ layer, workspaceRoot }: SkillHandle): Promise<SkillsFolder> {
    if (layer === "user") return userSkills;
    if (workspaceRoot === undefined) {
      throw new Error("a workspace skill needs the workspace it belongs to");
    }
    if (!(await workspaceRoots()).includes(workspaceRoot)) {
      throw new Error(`${workspaceRoot} is not a workspace this app has open`);
    }
    await assertAnswers(workspaceRoot);
    return workspaceSkills(workspaceRoot);
  }

  async function find(handle: SkillHandle): Promise<StoredSkill> {
    const { name, layer } = handle;
    const skills = await readSkills(await folderOf(handle));
    const namesakes = skills.filter(({ entry }) => entry.name === name);
    // "." would be the skills folder itself.
    if (namesakes.length === 0 || name === ".") {
      assertFolderName(name);
      throw new Error(`no skill called "${name}" in the ${layer} layer`);
    }
    if (namesakes.length === 1) return namesakes[0]!;
    // Skill files may name their skills alike; the folders' names tell them apart.
    const named = [name, DISABLED_PREFIX + name]
      .map((folderName) => namesakes.find((skill) => skill.folderName === folderName))
      .find((skill) => skill !== undefined);
    if (named) return named;
    throw new Error(
      `several skills are called "${name}" in the ${layer} layer — give each a name of its own`,
    );
  }

  return {
    list,

    async promote(handle) {
      if (handle.layer !== "workspace") {
        throw new Error(
          "only a workspace skill is promoted — a user skill is already offered everywhere",
        );
      }
      const skill = await find(handle);
      assertFolderName(handle.name);
      const destination = join(userSkills.path, handle.name);
      if (await unlessMissing(lstat(destination))) {
        throw new Error(
          `a skill called "${handle.name}" is already in your own skills — rename one of them, or delete the one you do not want`,
        );
      }
      await mkdir(userSkills.path, { recursive: true });
      await cp(skill.path, destination, { recursive: true, verbatimSymlinks: true });
      return list();
    },

    async remove(handle) {
      const skill = await find(handle);
      await rm(skill.path, { recursive: true });
      return list();
    },
  };
}

/**
 * Throws unless the name is valid for a folder directly in the skills folder. A skill file can
 * declare any name.
 */
function assertFolderName(name: string): void {
  if (/^\.?$|[/\\]|\.\./.test(name)) throw new Error(`"${name}" is not a skill name`);
}

function workspaceSkills(workspaceRoot: string): SkillsFolder {
  return { path: join(workspaceRoot, AGENTS_SKILLS_REL), layer: "workspace", workspaceRoot };
}

async function readShippedSkills(runtimeDir: string | null): Promise<SkillEntry[]> {
  const { skills } = await loadRegistryAt(runtimeDir);
  return Promise.all(
    skills.map(async ({ name, capable, skillFile }) => {
      const text = await readTextIfFile(skillFile);
      return {
        name,
        description: readSkillMeta(text ?? "").description ?? "",
        layer: "build" as const,
        enabled: capable,
        editable: false,
        readable: text !== undefined,
      };
    }),
  );
}

/** A folder that can't be listed has no skills. */
async function readSkills({ path: parent, ...place }: SkillsFolder): Promise<StoredSkill[]> {
  const entries = await readdir(parent, { withFileTypes: true }).catch(() => []);
  const names = entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
  return Promise.all(
    names
      .sort((a, b) => a.localeCompare(b))
      .map(async (folderName) => {
        const path = join(parent, folderName);
        const meta = readSkillMeta((await readTextIfFile(join(path, SKILL_FILE))) ?? "");
        const isDisabled = folderName.startsWith(DISABLED_PREFIX);
        const entry = {
          name: meta.name ?? (isDisabled ? folderName.slice(DISABLED_PREFIX.length) : folderName),
          description: meta.description ?? "",
          ...place,
          enabled: !isDisabled,
          editable: true,
          readable: meta.name !== undefined,
        };
        return { path, folderName, entry };
      }),
  );
}

/** Reads a skill's metadata from the front matter of its file. */
export function readSkillMeta(skillText: string): { name?: string; description?: string } {
  const frontmatter = frontmatterOf(skillText) ?? "";
  const name = skillNameIn(frontmatter);
  const description = foldedDescription(frontmatter) ?? inlineDescription(frontmatter);
  return { ...(name && { name }), ...(description && { description }) };
}

/** Joins the lines below "description: >" into one. */
function foldedDescription(frontmatter: string): string | undefined {
  const lines = /^description:[ \t]*>-?\r?\n((?:[ \t].*(?:\r?\n|$))+)/m.exec(frontmatter)?.[1];
  return lines
    ?.split("\n")
    .map((line) => line.trim())
    .filter(Boolean)
    .join(" ");
}

function inlineDescription(frontmatter: string): string | undefined {
  return /^description:[ \t]*([^>\s].*)$/m.exec(frontmatter)?.[1]?.trim();
}
