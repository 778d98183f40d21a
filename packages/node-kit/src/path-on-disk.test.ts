/*
 * Creates entries with composed or decomposed accents in a temporary folder, and checks in which
 * spelling a path comes back. Each part is resolved after its parent folder, so a folder can match
 * where the file doesn't.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { pathOnDisk } from "./path-on-disk.ts";

test("a name is found however its accents are encoded", async () => {
  const root = temporaryFolder();
  const typed = join(root, "Verträge/Übersicht.md");
  const fromMac = typed.normalize("NFD");
  mkdirSync(join(root, "Verträge".normalize("NFD")));
  writeFileSync(fromMac, "");
  writeFileSync(join(root, "é"), "");
  expect(await pathOnDisk(typed)).toBe(fromMac);
  expect(await pathOnDisk(fromMac)).toBe(fromMac);
  // The other way round: the disk has the composed letter, and the decomposed one is asked for.
  expect(await pathOnDisk(join(root, "é".normalize("NFD")))).toBe(join(root, "é"));
  // A new file goes into the folder that is there.
  const added = join(root, "Verträge".normalize("NFD"), "Änderung.md");
  expect(await pathOnDisk(join(root, "Verträge/Änderung.md"))).toBe(added);
  // A folder that can't be read counts as empty, so nothing fits and the path stays as typed.
  expect(await pathOnDisk(join(root, "gone/Ü"))).toBe(join(root, "gone/Ü"));
});

test("of two names that look the same, neither stands for a third", async () => {
  const root = temporaryFolder();
  // "ệ" can be written in three ways.
  writeFileSync(join(root, "\u1ec7"), "");
  // All three spellings normalize to U+1EC7, so two entries fit the third one, and it is returned
  // unchanged.
  writeFileSync(join(root, "e\u0323\u0302"), "");
  expect(await pathOnDisk(join(root, "\u1eb9\u0302"))).toBe(join(root, "\u1eb9\u0302"));
});
