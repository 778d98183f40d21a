import { EventEmitter } from "node:events";
import { existsSync, renameSync, rmSync } from "node:fs";
import { mkdtemp, readdir, rm, rmdir } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isProcessAlive } from "@kyr/node-kit/processes.ts";
import { APP_FOLDER, readBuildMarker } from "./installed-build.ts";
import { unzip } from "./unzip.ts";

/** Where the app is installed, and what every build of it has. */
export interface Installation {
  /** Undefined for a working copy, which is never replaced. */
  folder: string | undefined;
  /** The script that starts the app, relative to its app folder. */
  entry: string;
}

const NEW_BUILD = "new";
const OLD_BUILD = "old";

/**
 * Unpacks an update beside the installed folder, and swaps the two when the process exits. Emits
 * "update-downloaded" when it has accepted one.
 */
export class Installer extends EventEmitter<{ "update-downloaded": [] }> {
  readonly #installation: Installation;
  /** Holds the accepted build. */
  #stage: string | undefined;
  #waitsForExit = false;

  constructor(installation: Installation) {
    super();
    this.#installation = installation;
  }

  /** Throws when this process may not replace the installed build. */
  async assertIsReplaceable(): Promise<void> {
    const { folder } = this.#installation;
    if (folder !== undefined) await rmdir(await createStage(folder));
  }

  /** Throws unless the archive holds a build of this version for this system and processor. */
  async accept(archive: string, version: string): Promise<void> {
    const { folder, entry } = this.#installation;
    if (folder === undefined) throw new Error("A working copy can't be replaced by an update.");
    await removeAbandonedStages(folder);
    const stage = await createStage(folder);
    try {
      await unzip(archive, join(stage, NEW_BUILD));
      assertIsBuild(join(stage, NEW_BUILD), version, entry);
    } catch (error) {
      await rm(stage, { recursive: true, force: true });
      throw error;
    }
    if (this.#stage) rmSync(this.#stage, { recursive: true, force: true });
    this.#stage = stage;
    this.emit("update-downloaded");
  }

  /** Installs the build that is the accepted one when the process exits. */
  installAtExit(): void {
    if (this.#waitsForExit) return;
    this.#waitsForExit = true;
    process.once("exit", () => {
      try {
        this.install();
      } catch (error) {
        console.error("[updater] the update was not installed", error);
      }
    });
  }

  /** Swaps the folders now. When that fails, the installed build stays. */
  install(): void {
    const { folder } = this.#installation;
    const stage = this.#stage;
    if (folder === undefined || stage === undefined) return;
    this.#stage = undefined;
    renameSync(folder, join(stage, OLD_BUILD));
    try {
      renameSync(join(stage, NEW_BUILD), folder);
    } catch (error) {
      renameSync(join(stage, OLD_BUILD), folder);
      throw error;
    }
    rmSync(stage, { recursive: true, force: true });
  }
}

function assertIsBuild(folder: string, version: string, entry: string): void {
  const marker = readBuildMarker(folder);
  if (!marker || !existsSync(join(folder, APP_FOLDER, entry))) {
    throw new Error("The update's archive holds no build of this app.");
  }
  const found = `${marker.version} for ${marker.platform}-${marker.arch}`;
  const wanted = `${version} for ${process.platform}-${process.arch}`;
  if (found !== wanted) throw new Error(`The update's archive holds ${found}, not ${wanted}.`);
}

/** An empty folder beside the installed one. */
function createStage(folder: string): Promise<string> {
  return mkdtemp(join(dirname(folder), `${stagePrefix(folder)}${process.pid}-`));
}

function stagePrefix(folder: string): string {
  return `.${basename(folder)}.update-`;
}

/** A process that was killed leaves its unpacked build behind. */
async function removeAbandonedStages(folder: string): Promise<void> {
  const prefix = stagePrefix(folder);
  for (const name of await readdir(dirname(folder))) {
    if (!name.startsWith(prefix)) continue;
    const pid = Number.parseInt(name.slice(prefix.length), 10);
    if (pid > 0 && !isProcessAlive(pid)) {
      await rm(join(dirname(folder), name), { recursive: true, force: true });
    }
  }
}
