import { createHash } from "node:crypto";
import { buffer } from "node:stream/consumers";
import { createZipArchive, ZipEntry } from "node:zlib";
import { BUILD_MARKER, type BuildMarker } from "../installed-build.ts";

/** The marker file of a build for this machine. */
export function markerText(version: string, changes: Partial<BuildMarker> = {}): string {
  return JSON.stringify({ version, platform: process.platform, arch: process.arch, ...changes });
}

/** The archive of a build whose only code is `app/main.mjs`. */
export function smallBuild(version: string, changes?: Partial<BuildMarker>, ...more: ZipEntry[]) {
  return buffer(
    createZipArchive([
      ZipEntry.createSync(BUILD_MARKER, Buffer.from(markerText(version, changes))),
      ZipEntry.createSync("app/main.mjs", Buffer.from(version), { mode: 0o755 }),
      ...more,
    ]),
  );
}

/** The checksum of an archive, as a manifest states it. */
export function checksumOf(archive: Uint8Array): string {
  return createHash("sha512").update(archive).digest("base64");
}

/** A manifest with one archive. */
export function manifestText(version: string, url: string, sha512: string): string {
  return `version: ${version}\nfiles:\n  - url: ${url}\n    sha512: >-\n      ${sha512}\n`;
}
