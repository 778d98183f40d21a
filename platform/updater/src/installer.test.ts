/*
 * Runs the installer against real folders and small archives. Each test builds an installed app
 * whose entry file holds its version as text, offers it archives through `accept`, and then calls
 * `install`. Reading the entry file again tells which build is in place, and listing the parent
 * folder shows whether anything was left beside it.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { ZipEntry } from "node:zlib";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { Installer } from "./installer.ts";
import { smallBuild } from "./testing/builds.ts";

function installedApp() {
  const parent = temporaryFolder();
  const folder = join(parent, "Installed");
  const entry = join(folder, "app/main.mjs");
  mkdirSync(join(folder, "app"), { recursive: true });
  writeFileSync(entry, "1.0.0");
  const installer = new Installer({ folder, entry: "main.mjs" });
  // Takes a string too, so that a test can offer bytes that are no archive. `version` is what the
  // installer is told to expect, whatever the archive holds.
  async function offer(bytes: Promise<Uint8Array> | string, version = "2.0.0") {
    const archive = join(temporaryFolder(), "update.zip");
    writeFileSync(archive, await bytes);
    await installer.accept(archive, version);
  }
  return { parent, entry, installer, offer, version: () => readFileSync(entry, "utf8") };
}

test("the last accepted build replaces the installed one, and nothing is left beside it", async () => {
  const { parent, entry, installer, offer, version } = installedApp();
  // Looks like the remains of an earlier update. The listing at the end expects it to be gone too.
  mkdirSync(join(parent, ".Installed.update-99999999-killed"));
  await offer(smallBuild("2.0.0"));
  await offer(smallBuild("3.0.0"), "3.0.0");
  // Accepting only prepares a build; the installed one stays until `install`.
  expect(version()).toBe("1.0.0");
  installer.install();
  expect(version()).toBe("3.0.0");
  // The entry file written by the set-up isn't executable, so this bit has to come with the
  // update.
  expect(statSync(entry).mode & 0o100).toBe(0o100);
  expect(readdirSync(parent)).toEqual(["Installed"]);
});

const withEntry = (entry: ZipEntry) => smallBuild("2.0.0", {}, entry);

// Each row has its own message, so that a build refused for another reason fails the test.
test.each([
  ["another system", () => smallBuild("2.0.0", { platform: "aix" }), "holds 2.0.0 for aix-"],
  ["another processor", () => smallBuild("2.0.0", { arch: "mips" }), "-mips, not 2.0.0"],
  ["an older version", () => smallBuild("0.9.0"), "holds 0.9.0"],
  ["a path that leaves", () => withEntry(ZipEntry.createSync("../../x", Buffer.of(1))), "../../x"],
  ["a link", () => withEntry(ZipEntry.createSymlink("app/home", "/")), "not allowed: app/home"],
  ["no archive at all", () => "<html>", /zip|central directory/i],
])("a build with %s is refused and changes nothing", async (_, build, message) => {
  const { parent, installer, offer, version } = installedApp();
  await expect(offer(build())).rejects.toThrow(message);
  // With nothing accepted, this must neither throw nor change the folder.
  installer.install();
  expect(version()).toBe("1.0.0");
  expect(readdirSync(parent)).toEqual(["Installed"]);
});

test("the installed build is restored when the new one can't replace it", async () => {
  const { parent, installer, offer, version } = installedApp();
  await offer(smallBuild("2.0.0"));
  const stage = readdirSync(parent).find((name) => name.startsWith("."))!;
  // The accepted build waits in `new` inside a hidden folder beside the app. Without it, `install`
  // fails with ENOENT, and the old version must still be readable afterwards.
  rmSync(join(parent, stage, "new"), { recursive: true });
  expect(() => installer.install()).toThrow("ENOENT");
  expect(version()).toBe("1.0.0");
});

test("a working copy is never replaced", async () => {
  const installer = new Installer({ folder: undefined, entry: "main.mjs" });
  await expect(installer.accept("update.zip", "2.0.0")).rejects.toThrow("A working copy");
});
