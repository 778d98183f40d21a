import { readdir, readlink, realpath, stat } from "node:fs/promises";
import { join, relative, resolve, sep } from "node:path";
import { isDocumentEntry } from "@kyr/harness/added-files.ts";
import { isHidden } from "@kyr/harness/sandbox/hidden-files.ts";
import { isDeniedRead, KERNEL_PLACES } from "@kyr/harness/sandbox/manifest.ts";
import { exists, isInside, isReadOnly, unlessCode, unlessMissing } from "@kyr/node-kit/files.ts";
import { assertAnswers } from "@kyr/node-kit/folder-state.ts";
import { pathOnDisk } from "@kyr/node-kit/path-on-disk.ts";
import { AGENTS_SKILLS_REL } from "@kyr/runtime-contract/harness-paths.ts";
import { createWorkdir } from "@kyr/runtime-contract/workdir.ts";
import { documentOfTarget } from "./citation-target.ts";
import { type FoundFile, linkTarget, type WalkedFile, walkFolder } from "./folder-walk.ts";
import { hardLinkTest } from "./hard-links.ts";

export interface JobFilesOptions {
  /** The job's folder. */
  root: string;
  /** Where a job without a folder of the person's own puts new files. */
  scratch?: string;
  /** The folder holds nothing but links to documents that were picked by hand. */
  hasLinksOnly: boolean;
  /** Full access: the agent may change files anywhere. */
  isUnconfined: boolean;
  /** Places that a confined agent may not read; each may hold "*" for any name. */
  deniedReads: readonly string[];
  /** Files and folders that it may read, but not change. */
  deniedWrites: readonly string[];
}

/**
 * Turns the paths that a model names into files. A confined agent changes files in its job's folder
 * alone, none that is hidden, and reads no place that holds secrets. Paths are relative to the
 * job's folder.
 */
export class JobFiles {
  readonly root: string;
  readonly scratch: string | undefined;
  readonly hasLinksOnly: boolean;
  readonly #options: JobFilesOptions;
  #isHardLink: (path: string) => Promise<boolean>;

  constructor(options: JobFilesOptions) {
    this.root = resolve(options.root);
    this.scratch = options.scratch && resolve(options.scratch);
    this.hasLinksOnly = options.hasLinksOnly;
    this.#options = options;
    this.#isHardLink = this.#hardLinkTest();
  }

  /** Forgets which files have a second name in a denied place. Finding them can take seconds. */
  beginTurn(): void {
    this.#isHardLink = this.#hardLinkTest();
  }

  /** An existing file or folder. */
  async toRead(name: string): Promise<FoundFile> {
    const reachedBy = await this.#locate(name);
    const path = await unlessMissing(realpath(reachedBy));
    if (path === null) {
      if (await exists(this.root)) throw new Error(`There is no "${name}" here.`);
      throw new Error(`The folder of this task is gone: nothing is at ${this.root} any more.`);
    }
    await this.#refuseDenied(name, path);
    const stats = await stat(path);
    if (!stats.isFile() && !stats.isDirectory()) throw noRegularFile(name);
    return { path, name: await this.nameOf(path, reachedBy) };
  }

  /**
   * The real path at which to write a file, which may not exist yet; see `writeAtRealPath`. The skills
   * of the folder instruct all its later jobs, so only `allowSkill` can open them to a confined one.
   */
  async toWrite(name: string, allowSkill?: () => Promise<void>): Promise<FoundFile> {
    const reachedBy = await this.#locate(name);
    const path = await this.#realpathToWrite(reachedBy);
    await this.#refuseChange(name, path, allowSkill);
    await refuseUnwritable(name, path);
    return { path, name: await this.nameOf(path, reachedBy) };
  }

  /** An existing file that the agent may change in its editor, which decides what it can save. */
  async toEdit(name: string): Promise<FoundFile> {
    const file = await this.toRead(name);
    await this.#refuseChange(name, file.path);
    return file;
  }

  /** Every file below a folder, without those that may not be read; see `walkFolder`. */
  walk(start: FoundFile): AsyncGenerator<WalkedFile> {
    return walkFolder(start, this.#closedPlaces, (path) => this.#isHardLink(path));
  }

  /**
   * The name to show for a file: the path by which it was reached, if that is inside the job's
   * folder.
   */
  async nameOf(path: string, reachedBy = path): Promise<string> {
    const roots = [this.root, await realpath(this.root)];
    for (const candidate of [reachedBy, path]) {
      for (const root of roots) {
        if (isInside(candidate, root)) return relative(root, candidate) || ".";
      }
    }
    const link = this.#options.hasLinksOnly && (await this.#linkTo(path));
    return link || path;
  }

  /**
   * Resolves a name to a path. Models sometimes pass a citation's destination instead of a path.
   */
  async #locate(name: string): Promise<string> {
    await assertAnswers(resolve(this.root, name));
    const path = await pathOnDisk(resolve(this.root, name));
    if (await exists(path)) return path;
    const cited = await pathOnDisk(resolve(this.root, documentOfTarget(name)));
    return (await exists(cited)) ? cited : path;
  }

  /** The real path that a file has, or will have once it is written. */
  async #realpathToWrite(path: string): Promise<string> {
    const existing = await unlessMissing(realpath(path));
    if (existing !== null) return existing;
    const target = await unlessCode(readlink(path), "ENOENT", "ENOTDIR", "EINVAL");
    if (target !== null) throw new Error(`"${path}" is a link to ${target}, which is gone.`);
    return createWorkdir(this.root).resolveForWrite(path);
  }

  get #closedPlaces(): readonly string[] {
    const { isUnconfined, deniedReads } = this.#options;
    return isUnconfined ? [] : [...KERNEL_PLACES, ...deniedReads];
  }

  #isDenied(path: string): boolean {
    return isDeniedRead(path, this.#closedPlaces);
  }

  #hardLinkTest(): (path: string) => Promise<boolean> {
    const { isUnconfined, deniedReads } = this.#options;
    return hardLinkTest(isUnconfined ? [] : deniedReads);
  }

  async #refuseDenied(name: string, path: string): Promise<void> {
    if (this.#isDenied(path) || (await this.#isHardLink(path))) {
      throw new Error(`"${name}" is closed to this task, because that place may hold secrets.`);
    }
  }

  async #refuseChange(name: string, path: string, allowSkill?: () => Promise<void>): Promise<void> {
    const { isUnconfined, deniedWrites } = this.#options;
    if (isUnconfined) return;
    await this.#refuseDenied(name, path);
    if (deniedWrites.some((place) => isInside(path, place))) {
      throw new Error(`"${name}" can't be changed by a task.`);
    }
    if (this.scratch && (await isBelow(path, this.scratch))) return;
    await this.#refuseOutsideJob(name, path);
    if (this.hasLinksOnly) return;
    const subpath = relative(await realpath(this.root), path);
    if (allowSkill && subpath.startsWith(AGENTS_SKILLS_REL + sep)) await allowSkill();
    else if (isHidden(subpath)) {
      throw new Error(
        `"${name}" can't be changed by a task: hidden files belong to the system and its programs.`,
      );
    }
  }

  async #refuseOutsideJob(name: string, path: string): Promise<void> {
    const { hasLinksOnly } = this.#options;
    const isOpen = hasLinksOnly ? await this.#isLinked(path) : await isBelow(path, this.root);
    if (!isOpen) throw new Error(`"${name}" can't be changed: ${this.#whereToWrite()}`);
  }

  #whereToWrite(): string {
    const scratch = this.scratch && `new files go in ${this.scratch}`;
    if (this.#options.hasLinksOnly) {
      return `only the documents of this task can be changed${scratch ? `, and ${scratch}` : ""}.`;
    }
    return `this task only changes files in its own folder${scratch ? `, and ${scratch}` : ""}.`;
  }

  async #isLinked(path: string): Promise<boolean> {
    return (await this.#linkTo(path)) !== undefined;
  }

  async #linkTo(path: string): Promise<string | undefined> {
    const entries = await readdir(this.root, { withFileTypes: true });
    const links = entries.filter((entry) => entry.isSymbolicLink() && isDocumentEntry(entry.name));
    const targets = await Promise.all(links.map(({ name }) => linkTarget(join(this.root, name))));
    return links.find((_, index) => {
      const target = targets[index];
      return typeof target === "object" && target.path === path;
    })?.name;
  }
}

/**
 * The error for a path that is not a regular file. Opening a named pipe or a device may block
 * forever.
 */
function noRegularFile(name: string): Error {
  return new Error(`"${name}" is no regular file.`);
}

async function refuseUnwritable(name: string, path: string): Promise<void> {
  const stats = await unlessMissing(stat(path));
  if (!stats) return;
  if (!stats.isFile()) throw noRegularFile(name);
  if (await isReadOnly(path)) throw new Error(`"${name}" is read-only.`);
}

async function isBelow(realPath: string, folder: string): Promise<boolean> {
  const realFolder = await unlessMissing(realpath(folder));
  return realFolder !== null && isInside(realPath, realFolder);
}
