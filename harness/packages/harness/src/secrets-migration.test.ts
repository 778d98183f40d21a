/*
 * Runs the credential migration on real files in temporary folders, because its outcome lies in
 * links, file modes and what is left on disk. The first two tests go through migrateStoredSecrets
 * as a start does, and the others call moveLegacySecret directly. Most of those run twice, once
 * with a link function that fails, which sends the move down the copying path.
 */
import {
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { resolveHarnessPaths } from "@kyr/runtime-contract/harness-paths.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { describe, expect, test } from "vitest";
import { migrateStoredSecrets, moveLegacySecret } from "./secrets-migration.ts";

/**
 * Masks off the file type bits, so that the result compares with a plain octal mode.
 */
const modeOf = (path: string) => statSync(path).mode & 0o777;

/**
 * The default mode lets others read the file, so a later 0o600 must come from the migration.
 */
function write(path: string, text: string, mode = 0o644) {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text, { mode });
}

test("moves every credential of earlier versions to where only its owner can read it", () => {
  const top = temporaryFolder();
  const { config } = resolveHarnessPaths({ VELTRANE_HARNESS_HOME: top });
  const legacyVudKey = join(top, "app/vud/vud-credential.json");
  const moved = ["auth.json", "ai-gateway.json", "ollama.json", "models.json"];
  for (const name of moved) write(join(config.dir, name), name);
  write(legacyVudKey, "vud");
  write(join(config.dir, "settings.json"), "");
  // This file is in place already and is never moved, so only the pass over the existing folder
  // can make it private. Writing it also creates the folder with the default mode, which mkdirSync
  // leaves alone on a folder that exists; the chmod after it has to set 0o700.
  write(join(config.secretsDir, "other.json"), "");

  // A second start finds nothing to move.
  for (let start = 0; start < 2; start++) {
    migrateStoredSecrets(config, legacyVudKey);
    expect(readdirSync(config.dir).sort()).toEqual(["secrets", "settings.json"]);
    expect(readdirSync(config.secretsDir).sort()).toEqual(
      [...moved, "other.json", "vud.json"].sort(),
    );
  }
  expect(existsSync(legacyVudKey)).toBe(false);
  expect(modeOf(config.secretsDir)).toBe(0o700);
  for (const name of readdirSync(config.secretsDir)) {
    expect(modeOf(join(config.secretsDir, name))).toBe(0o600);
  }
  expect(readFileSync(config.authFile, "utf8")).toBe("auth.json");
  expect(readFileSync(config.vudKeyFile, "utf8")).toBe("vud");
});

test("makes the secrets folder when there is nothing to move", () => {
  const { config } = resolveHarnessPaths({ VELTRANE_HARNESS_HOME: temporaryFolder() });
  migrateStoredSecrets(config, "/nowhere/vud-credential.json");
  expect(modeOf(config.secretsDir)).toBe(0o700);
  expect(readdirSync(config.secretsDir)).toEqual([]);
});

/** How linking fails between two volumes. */
function linkAcrossVolumes() {
  // The code matters more than the message: EXDEV is the one failure that leads to copying, while
  // others go to isSettled.
  throw Object.assign(new Error("cross-device link not permitted"), { code: "EXDEV" });
}

describe.each([
  ["on one volume", linkSync],
  ["across volumes", linkAcrossVolumes],
])("%s", (_, link) => {
  function files(legacyText?: string, targetText?: string) {
    const top = temporaryFolder();
    const [legacy, target] = [join(top, "old.json"), join(top, "new.json")];
    if (legacyText !== undefined) write(legacy, legacyText);
    if (targetText !== undefined) write(target, targetText);
    // Lists the whole folder, so a staged .tmp copy that was left behind would fail the comparison
    // too.
    const left = () =>
      Object.fromEntries(
        readdirSync(top).map((name) => [name, readFileSync(join(top, name), "utf8")]),
      );
    return { top, legacy, target, left };
  }

  test.each([
    ["a file is moved", "key", undefined, { "new.json": "key" }],
    ["nothing stays nothing", undefined, undefined, {}],
    ["a moved file stays", undefined, "key", { "new.json": "key" }],
    ["of two equal files the new one stays", "key", "key", { "new.json": "key" }],
  ])("%s", (_, legacyText, targetText, expected) => {
    const { legacy, target, left } = files(legacyText, targetText);
    moveLegacySecret(legacy, target, link);
    expect(left()).toEqual(expected);
  });

  test("a move that was cut short is completed", () => {
    const { legacy, target, left } = files("key");
    // Recreates the state between linking and removing, with both names on one file. The next
    // attempt fails with EEXIST, finds equal contents, and goes on to remove the old name and set
    // the mode.
    linkSync(legacy, target);
    moveLegacySecret(legacy, target, link);
    expect(left()).toEqual({ "new.json": "key" });
    expect(modeOf(target)).toBe(0o600);
  });

  test("a credential behind a relative link can still be read", () => {
    const { top, legacy } = files();
    write(join(top, "dotfiles/auth.json"), "key");
    // The link counts from its own folder: moved unchanged into "secrets", it would point to
    // "secrets/dotfiles/auth.json". The move therefore resolves it first, and removes only the
    // link, not the file in "dotfiles".
    symlinkSync("dotfiles/auth.json", legacy);
    const target = join(top, "secrets/auth.json");
    // moveLegacySecret doesn't create the target's folder; in a real start migrateLegacySecrets
    // has done so before.
    mkdirSync(dirname(target));
    moveLegacySecret(legacy, target, link);
    expect(readFileSync(target, "utf8")).toBe("key");
    expect(readdirSync(top).sort()).toEqual(["dotfiles", "secrets"]);
  });

  test("two different credentials both stay", () => {
    const { legacy, target, left } = files("old", "new");
    expect(() => moveLegacySecret(legacy, target, link)).toThrow(
      `${legacy} and ${target} both exist, and the harness will not choose between two copies of a credential. Keep the current one at ${target}, delete the other, and start again.`,
    );
    // The error comes before the removal and the mode change, so neither file is touched.
    expect(left()).toEqual({ "old.json": "old", "new.json": "new" });
  });
});

test("a missing secrets folder is a failure, not nothing to move", () => {
  const top = temporaryFolder();
  write(join(top, "old.json"), "key");
  // Linking reports ENOENT for a missing source and a missing target folder alike. The old file
  // still exists here, so the error is rethrown; otherwise the credential would silently stay
  // where it was.
  expect(() => moveLegacySecret(join(top, "old.json"), join(top, "gone/new.json"))).toThrow(
    "ENOENT",
  );
});
