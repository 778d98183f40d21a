import { existsSync, realpathSync, statSync } from "node:fs";
import { basename, dirname, join, resolve, sep } from "node:path";
import { hasCode, isInside, realpathDeepest } from "@kyr/node-kit/files.ts";

/** Where credentials, mail, browser profiles and shell histories lie; "*" is any part of a name. */
export const SECRET_PATHS_UNDER_HOME = [
  ".ssh",
  ".gnupg",
  ".aws",
  ".config/gcloud",
  ".azure",
  ".kube",
  ".docker",
  ".config/gh",
  ".cargo/credentials.toml",
  ".vault-token",
  ".netrc",
  ".npmrc",
  ".git-credentials",
  ".config/op",
  "Library/Application Support/1Password",
  "Library/Group Containers/*.com.1password",
  "Library/Keychains",
  "Library/Messages",
  "Library/Mail",
  "Library/Cookies",
  "Library/Safari",
  "Library/Application Support/Google/Chrome",
  "Library/Application Support/Chromium",
  "Library/Application Support/Firefox",
  "Library/Application Support/Microsoft Edge",
  "Library/Application Support/Arc",
  "Library/Application Support/BraveSoftware",
  "Library/Application Support/Vivaldi",
  "Library/Application Support/com.operasoftware.Opera",
  ".codex/auth.json",
  ".claude/.credentials.json",
  ".gemini/oauth_creds.json",
  ".config/anthropic",
  ".bash_history",
  ".zsh_history",
  ".history",
  ".python_history",
] as const;

/** What Linux programs keep in the home folder: browser profiles, mail, chats, keys and histories. */
const LINUX_SECRET_PATHS_UNDER_HOME = [
  ".mozilla",
  ".config/mozilla",
  ".librewolf",
  ".waterfox",
  ".zen",
  ".thunderbird",
  ".config/chromium",
  ".config/google-chrome",
  ".config/google-chrome-beta",
  ".config/google-chrome-unstable",
  ".config/BraveSoftware",
  ".config/microsoft-edge",
  ".config/microsoft-edge-beta",
  ".config/microsoft-edge-dev",
  ".config/opera",
  ".config/vivaldi",
  ".config/yandex-browser",
  // Browsers and mail programs that are installed as snaps, and every program that is a Flatpak.
  "snap/brave",
  "snap/chromium",
  "snap/firefox",
  "snap/opera",
  "snap/thunderbird",
  "snap/vivaldi",
  ".var/app",
  ".config/evolution",
  ".local/share/evolution",
  ".config/Signal",
  ".config/Slack",
  ".config/discord",
  ".purple",
  ".local/share/TelegramDesktop",
  ".local/share/keyrings",
  ".local/share/kwalletd",
  ".config/Bitwarden",
  ".config/1Password",
  ".password-store",
  ".local/share/gopass",
  ".pki",
  ".config/git/credentials",
  ".cache/git/credential",
  ".config/glab-cli",
  ".config/containers",
  ".config/rclone",
  ".config/filezilla",
  ".config/hub",
  ".cargo/credentials",
  ".gem/credentials",
  ".m2/settings.xml",
  ".s3cfg",
  ".terraform.d/credentials.tfrc.json",
  ".pgpass",
  ".my.cnf",
  ".mylogin.cnf",
  ".pypirc",
  ".local/share/fish/fish_history",
  ".node_repl_history",
  ".psql_history",
  // Other assistants' sign-ins and conversations.
  ".claude.json",
  ".claude/history.jsonl",
  ".claude/projects",
  ".codex/config.toml",
  ".codex/history.jsonl",
  ".codex/sessions",
  ".config/github-copilot",
  ".mysql_history",
];

/**
 * Where the kernel shows processes and devices as files. The environment of each process of the
 * person is among them, with its keys and tokens.
 */
export const KERNEL_PLACES = ["/proc", "/sys", "/dev"];

/** What `deniedReadPaths` needs for Linux, as its `alsoDenyReadOutside`. */
export function linuxSecretPaths(home: string): string[] {
  const containerSignIns = `/run/user/${process.getuid?.()}/containers`;
  const paths = LINUX_SECRET_PATHS_UNDER_HOME.map((entry) => join(home, entry));
  return [...paths, containerSignIns].map(realpathDeepest);
}

/** The secret places of a home folder, those that exist by their real paths. */
function secretPaths(home: string): string[] {
  const realHome = realpathIfThere(home);
  return SECRET_PATHS_UNDER_HOME.map((entry) => {
    const path = join(realHome, entry);
    try {
      return realpathIfThere(path);
    } catch (error) {
      // The operating system denies access to some of these places even to the person's own apps.
      if (hasCode(error, "EPERM")) return path;
      throw error;
    }
  });
}

function realpathIfThere(path: string): string {
  return existsSync(path) ? realpathSync.native(path) : path;
}

/** Every place that documents and confined agents are kept out of, with all that lies below it. */
export function deniedReadPaths({
  home,
  secretsDir,
  alsoDenyReadOutside = [],
}: {
  home: string;
  /** The harness home's own secrets. */
  secretsDir: string;
  alsoDenyReadOutside?: readonly string[];
}): string[] {
  return [
    ...secretPaths(resolve(home)),
    realpathIfThere(secretsDir),
    ...alsoDenyReadOutside.map((path) => resolve(path)),
  ];
}

/**
 * Whether a path lies in one of the denied places, by name or by being the same file under another
 * name, such as through different letter case or a second mount. `path` must be a real path or, for
 * something that doesn't exist yet, lie below the real path of a folder.
 */
export function isDeniedRead(path: string, denied: readonly string[]): boolean {
  if (denied.some((place) => isNamedBy(path, place))) return true;
  const way = wayUp(path);
  return denied.some((place) => isSameFileAs(way, place));
}

function isNamedBy(path: string, place: string): boolean {
  if (!place.includes("*")) return isInside(path, place);
  return new RegExp(`^${patternOf(place)}(?:/|$)`).test(path);
}

/** The source of a regular expression in which "*" stands for any part of one name. */
function patternOf(text: string): string {
  return text.split("*").map(RegExp.escape).join("[^/]*");
}

interface Step {
  name: string;
  identity: string | undefined;
}

/** The path and all folders above it, up to the root. */
function wayUp(path: string): Step[] {
  const step = { name: basename(path), identity: fileIdentity(path) };
  const parent = dirname(path);
  return parent === path ? [step] : [step, ...wayUp(parent)];
}

function isSameFileAs(way: readonly Step[], place: string): boolean {
  const names = place.split(sep);
  const firstPattern = names.findIndex((name) => name.includes("*"));
  const fixedPart = firstPattern < 0 ? place : names.slice(0, firstPattern).join(sep) || sep;
  const identity = fileIdentity(fixedPart);
  if (identity === undefined) return false;
  const patterns = firstPattern < 0 ? [] : names.slice(firstPattern).map(nameTest);
  return way.some((_, index) => {
    const above = index + patterns.length;
    const isBelow = (test: RegExp, depth: number) => test.test(way[above - 1 - depth]!.name);
    return way[above]?.identity === identity && patterns.every(isBelow);
  });
}

function nameTest(pattern: string): RegExp {
  return new RegExp(`^${patternOf(pattern)}$`);
}

/**
 * Identifies a file regardless of its path; undefined when the path can't be examined. Such a place,
 * like a mount whose server is gone, can't be read either, and stays closed by its name.
 */
function fileIdentity(path: string): string | undefined {
  try {
    // Most denied places don't exist, and an exception costs more than an undefined result.
    const found = statSync(path, { bigint: true, throwIfNoEntry: false });
    return found && `${found.dev}:${found.ino}`;
  } catch {
    return undefined;
  }
}
