import {
  existsSync,
  mkdirSync,
  readdirSync,
  readlinkSync,
  rmdirSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join } from "node:path";
import { isProcessAlive } from "@kyr/node-kit/processes.ts";

const PREFERENCES = {
  autofill: { profile_enabled: false, credit_card_enabled: false },
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
};

/**
 * Claims the first profile folder that no other instance of the app uses: `base`, else `base-2` and so
 * on. Removes the numbered profiles that ended instances left behind.
 */
export function claimProfile(base: string): string {
  let folder = base;
  for (let number = 2; !claim(folder); number++) folder = `${base}-${number}`;
  removeSocketFolder(folder);
  for (const other of numberedProfiles(base)) {
    if (other !== folder && claim(other)) removeProfile(other);
  }
  const preferences = join(folder, "Default", "Preferences");
  if (!existsSync(preferences)) {
    mkdirSync(dirname(preferences), { recursive: true });
    writeFileSync(preferences, JSON.stringify(PREFERENCES));
  }
  return folder;
}

function numberedProfiles(base: string): string[] {
  return readdirSync(dirname(base), { withFileTypes: true })
    .filter((entry) => entry.isDirectory() && /^(.*)-\d+$/.exec(entry.name)?.[1] === basename(base))
    .map(({ name }) => join(dirname(base), name));
}

function removeProfile(folder: string): void {
  removeSocketFolder(folder);
  try {
    rmSync(folder, { recursive: true, force: true });
  } catch {
    // The next start tries again.
  }
}

/** A browser that is killed leaves a folder with its socket among the system's temporary files. */
function removeSocketFolder(profile: string): void {
  try {
    const folder = dirname(readlinkSync(join(profile, "SingletonSocket")));
    for (const name of ["SingletonSocket", "SingletonCookie"])
      rmSync(join(folder, name), { force: true });
    rmdirSync(folder);
  } catch {
    // The folder is missing, or not empty.
  }
}

/**
 * Claims a folder for the lifetime of this process. The mark is a symbolic link to the process id:
 * a link is created atomically with its content, so only one of two apps that start together wins.
 */
function claim(folder: string): boolean {
  const mark = join(folder, "owner");
  mkdirSync(folder, { recursive: true });
  const owner = holderOf(mark);
  if (owner === process.pid) return true;
  // The browser has a lock of its own, and may outlive an app that has died.
  if (owner || holderOf(join(folder, "SingletonLock"))) return false;
  try {
    rmSync(mark, { force: true });
    symlinkSync(String(process.pid), mark);
    process.on("exit", () => holderOf(mark) === process.pid && rmSync(mark, { force: true }));
    return true;
  } catch (error) {
    // On a file system without links the folder is used unmarked.
    return (error as NodeJS.ErrnoException).code !== "EEXIST";
  }
}

/** The id at the end of a link's target, if that process is running. */
function holderOf(link: string): number | undefined {
  try {
    const pid = Number(/\d+$/.exec(readlinkSync(link))?.[0]);
    return isProcessAlive(pid) ? pid : undefined;
  } catch {
    return undefined;
  }
}
