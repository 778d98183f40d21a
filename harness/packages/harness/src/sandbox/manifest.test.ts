/*
 * Checks which paths are closed to readers, on a real folder tree with symbolic and hard links.
 * Each test builds its own tree through home(), which makes the links before it computes the
 * denied list, because that list holds paths as they resolve at that moment. A path can be denied
 * by its name or by sharing device and inode with a denied place, and the cases cover both.
 */
import { linkSync, mkdirSync, realpathSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import {
  deniedReadPaths,
  isDeniedRead,
  linuxSecretPaths,
  SECRET_PATHS_UNDER_HOME,
} from "./manifest.ts";

/** A home folder that is reached by a link, with a few secrets in it. */
function home() {
  const top = temporaryFolder();
  const folders = [
    "real/.ssh",
    "real/dotfiles/aws",
    "real/Library/Group Containers/team.com.1password/data",
    "harness/secrets",
  ];
  for (const folder of folders) mkdirSync(join(top, folder), { recursive: true });
  writeFileSync(join(top, "real/.netrc"), "");
  // A hard link has no target to resolve, so only the comparison of device and inode can deny this
  // name.
  linkSync(join(top, "real/.netrc"), join(top, "same-file"));
  symlinkSync(join(top, "real"), join(top, "home"));
  symlinkSync(join(top, "real/dotfiles/aws"), join(top, "real/.aws"));
  symlinkSync(join(top, "real/Library"), join(top, "library"));
  const denied = deniedReadPaths({
    home: join(top, "home"),
    secretsDir: join(top, "harness/secrets"),
    alsoDenyReadOutside: [join(top, "x/../more")],
  });
  return { top, denied };
}

const GROUPS = "Library/Group Containers";

// A name that merely starts like a denied one stays open, as do folders above a denied place. The
// "*" matches within a single name, so the extra level "a/" isn't covered.
test.each([
  ["real/.ssh", true],
  ["real/.ssh/id", true],
  ["real/.sshkeys/x", false],
  ["real", false],
  ["real/notes.md", false],
  ["real/.gnupg/not-there-yet", true],
  ["real/dotfiles/aws/credentials", true],
  ["real/Library/Mail/V10/x.emlx", true],
  [`real/${GROUPS}/team.com.1password`, true],
  [`real/${GROUPS}/team.com.1password/data/x`, true],
  [`real/${GROUPS}/team.com.1password.old`, false],
  [`real/${GROUPS}/a/team.com.1password`, false],
  ["real/team.com.1password", false],
  ["harness/secrets/auth.json", true],
  ["harness", false],
  ["more/x", true],
  // By another name, as on a disk that ignores letter case or is mounted twice.
  ["same-file", true],
  ["home/.ssh/id", true],
  ["library/Group Containers/team.com.1password/data", true],
  ["library/Group Containers/other/data", false],
])("keeps readers out of %s: %s", (path, isDenied) => {
  const { top, denied } = home();
  // The path is passed unresolved: "home/.ssh/id" matches no denied name, but one step up
  // "home/.ssh" has the identity of "real/.ssh".
  expect(isDeniedRead(join(top, path), denied)).toBe(isDenied);
});

test("names each secret place by where it really is", () => {
  const { top, denied } = home();
  // Places that don't exist stay in the list; the two extra are the secrets folder and "more".
  expect(denied).toHaveLength(SECRET_PATHS_UNDER_HOME.length + 2);
  expect(denied[0]).toBe(join(top, "real/.ssh"));
  expect(denied[2]).toBe(realpathSync(join(top, "home/.aws")));
  expect(denied.at(-1)).toBe(join(top, "more"));
});

test("keeps readers out of what Linux programs keep, also where it was moved and linked to", () => {
  const { top } = home();
  mkdirSync(join(top, "disk/firefox"), { recursive: true });
  mkdirSync(join(top, "real/snap"));
  symlinkSync(join(top, "disk/firefox"), join(top, "real/snap/firefox"));
  // The home is given by its link, yet places that don't exist, such as .password-store, must come
  // out below "real" to match by name.
  const denied = linuxSecretPaths(join(top, "home"));
  for (const path of [
    "disk/firefox/common/key4.db",
    "real/.password-store/bank.gpg",
    "real/.claude/projects/home/1.jsonl",
  ]) {
    expect(isDeniedRead(join(top, path), denied)).toBe(true);
  }
  expect(isDeniedRead(join(top, "real/snap/notes.md"), denied)).toBe(false);
});

test("a denied place that can't be examined closes nothing else", () => {
  const { top, denied } = home();
  // A name of 300 characters is too long for common file systems, so examining it fails. Its
  // identity is then undefined, which must not match the equally undefined identity of the absent
  // notes.md.
  const unreachable = join(top, "x".repeat(300));
  expect(isDeniedRead(join(top, "real/notes.md"), [unreachable, ...denied])).toBe(false);
  expect(isDeniedRead(join(unreachable, "key"), [unreachable])).toBe(true);
});
