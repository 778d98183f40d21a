import { createHash } from "node:crypto";
import { EventEmitter } from "node:events";
import { writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { withTemporaryFolder } from "@kyr/node-kit/with-temporary-folder.ts";
import type { Installer } from "./installer.ts";
import { isNewerVersion, type UpdateInfo } from "./manifest.ts";
import type { UpdateProvider } from "./provider.ts";

/** The running app, as the updater needs it. */
export interface UpdatedApp {
  readonly version: string;
  readonly isPackaged: boolean;
  /** Starts the app again once this process has ended. */
  relaunch(): void;
  quit(): void;
}

/** The outcome of one look at the feed. */
export interface UpdateCheck {
  isUpdateAvailable: boolean;
  updateInfo: UpdateInfo;
}

interface UpdaterEvents {
  /** An archive has passed its checksum and goes to the installer next. */
  "update-downloaded": [{ version: string }];
  /** A download has failed, or the installer has refused it. */
  error: [unknown];
}

const MAX_ARCHIVE_BYTES = 2 ** 31;

/** Checks a feed, downloads a newer build, verifies its SHA-512 and hands it to the installer. */
export abstract class AppUpdater extends EventEmitter<UpdaterEvents> {
  logger: Pick<Console, "info"> | undefined;
  /** Whether a check that finds an update also downloads it. */
  autoDownload = false;
  /** Whether an accepted update is installed by any quit, not only by `quitAndInstall`. */
  autoInstallOnAppQuit = false;
  /** Asks for whole archives. This updater fetches no others, whatever the value. */
  disableDifferentialDownload = false;
  /** Lets a working copy check and download too. */
  forceDevUpdateConfig = false;

  readonly #app: UpdatedApp;
  readonly #installer: Installer;
  #isDownloading = false;
  #acceptedVersion: string | undefined;

  constructor(app: UpdatedApp, installer: Installer) {
    super();
    this.#app = app;
    this.#installer = installer;
  }

  protected abstract getUpdateInfoAndProvider(): Promise<{
    info: UpdateInfo;
    provider: UpdateProvider;
  }>;

  /** Resolves once the manifest is read, with null in a working copy. The download goes on by itself. */
  async checkForUpdates(): Promise<UpdateCheck | null> {
    if (!this.#app.isPackaged && !this.forceDevUpdateConfig) return null;
    const { info, provider } = await this.getUpdateInfoAndProvider();
    const isUpdateAvailable = isNewerVersion(info.version, this.#app.version);
    const isNew = isNewerVersion(info.version, this.#acceptedVersion ?? this.#app.version);
    if (isNew && this.autoDownload && !this.#isDownloading) {
      this.#isDownloading = true;
      this.#download(info, provider)
        .catch((error) => this.emit("error", error))
        .finally(() => {
          this.#isDownloading = false;
        });
    }
    return { isUpdateAvailable, updateInfo: info };
  }

  /** Quits, installs the accepted update and starts the new build. */
  quitAndInstall(): void {
    // Before the relaunch, which also waits for the exit and must find the new build.
    this.#installer.installAtExit();
    this.#app.relaunch();
    this.#app.quit();
  }

  async #download(info: UpdateInfo, provider: UpdateProvider): Promise<void> {
    const { version } = info;
    const file = provider.resolveFiles(info).find(({ url }) => url.pathname.endsWith(".zip"));
    if (!file) throw new Error(`The update to ${version} has no zip archive.`);
    // Otherwise the archive would be downloaded at every check.
    await this.#installer.assertIsReplaceable();
    this.logger?.info(`[updater] downloading ${version}`);
    await withTemporaryFolder(join(tmpdir(), "app-update-"), async (folder) => {
      const archive = join(folder, "update.zip");
      await saveVerified(provider.download(file.url, MAX_ARCHIVE_BYTES), archive, file.info.sha512);
      this.emit("update-downloaded", { version });
      await this.#installer.accept(archive, version);
      this.#acceptedVersion = version;
      if (this.autoInstallOnAppQuit) this.#installer.installAtExit();
    });
  }
}

async function saveVerified(body: AsyncIterable<Uint8Array>, path: string, sha512: unknown) {
  const hash = createHash("sha512");
  async function* hashed() {
    for await (const chunk of body) {
      hash.update(chunk);
      yield chunk;
    }
  }
  await writeFile(path, hashed());
  const actual = hash.digest("base64");
  if (actual !== sha512) {
    throw new Error(`The update's SHA-512 is ${actual}, but its manifest says ${sha512}.`);
  }
}
