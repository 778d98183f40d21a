/*
 * Tests the bundle service on real temporary folders, from the first use of a document to the
 * repair of its bundle. `workspace` supplies each test with a working folder, a store path that
 * doesn't exist yet, and helpers that compute where the canonical and the legacy bundle of a name
 * belong. Other processes are played by further services on the same folders, which share their
 * files but not the state of the service object. Most checks read the manifest and content from
 * disk, so that they see what another process would see.
 */
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { readFile, realpath, stat, symlink } from "node:fs/promises";
import { dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { canonicalBundleDir, locateLegacyBundle } from "@kyr/agent-protocol/bundle-paths.ts";
import { DocBundle } from "@kyr/docbundle/doc-bundle.ts";
import { type RenditionProvider, sha256Hex } from "@kyr/docbundle/renditions.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { putFile } from "@kyr/test-kit/write-files.ts";
import { expect, test } from "vitest";
import { createBundleService, isDocumentBytes } from "./bundle-service.ts";

const FIRST = Buffer.from("%PDF-1 first");
const SECOND = Buffer.from("%PDF-1 later");

/** A working folder, a store that doesn't exist yet, and a service over both. */
function workspace(providers: RenditionProvider[] = []) {
  const workdir = temporaryFolder();
  const docbundlesRoot = join(temporaryFolder(), "state", "docbundles");
  const service = createBundleService({ workdir, docbundlesRoot, providers });
  return {
    workdir,
    docbundlesRoot,
    service,
    /** Another process's service on the same folders. */
    another: () => createBundleService({ workdir, docbundlesRoot, providers: [] }),
    // Overwrites an existing file, which is how the tests save a new version of a document.
    put(name: string, bytes: Uint8Array): string {
      const path = join(workdir, name);
      putFile(path, bytes);
      return path;
    },
    canonical: (name: string) => canonicalBundleDir(docbundlesRoot, join(workdir, name)),
    // A refused location is thrown, so a mistake in a test's setup doesn't pass for a result.
    legacy(name: string): string {
      const location = locateLegacyBundle(docbundlesRoot, workdir, join(workdir, name));
      if (!location.ok) throw new Error(location.refusal);
      return location.value.bundleDir;
    },
  };
}

const manifestIn = (dir: string) => JSON.parse(readFileSync(join(dir, "manifest.json"), "utf8"));

test("knows documents by their first bytes", () => {
  expect([FIRST, Buffer.from("text")].map(isDocumentBytes)).toEqual([true, false]);
});

test("makes a document's bundle on first use, and brings it in line ever after", async () => {
  const { service, put, canonical, docbundlesRoot } = workspace();
  const path = put("a/report.pdf", FIRST);
  const first = await service.forFile("a/report.pdf");
  expect(first).toMatchObject({ checkoutPath: path, bundle: { dir: canonical("a/report.pdf") } });
  expect(first!.bundle.getManifest().renditions).toEqual({
    pdf: expect.objectContaining({ hash: sha256Hex(FIRST) }),
  });
  expect((await stat(docbundlesRoot)).mode & 0o777).toBe(0o700);

  put("a/report.pdf", SECOND);
  const second = await service.forFile(path);
  // The same identity shows that the bundle was updated in place and not made anew.
  expect(second!.bundle.documentId).toBe(first!.bundle.documentId);
  expect(manifestIn(canonical("a/report.pdf")).renditions.pdf.hash).toBe(sha256Hex(SECOND));
  expect(readFileSync(join(canonical("a/report.pdf"), "content/pdf.pdf"))).toEqual(SECOND);

  // A deleted document yields null, but its bundle stays as it was last.
  rmSync(path);
  expect(await service.forFile(path)).toBeNull();
  expect(manifestIn(canonical("a/report.pdf")).renditions.pdf.hash).toBe(sha256Hex(SECOND));
});

test("documents are read again once a folder that was away, as on a USB stick, is back", async () => {
  const { service, workdir, put } = workspace();
  put("report.pdf", FIRST);
  renameSync(workdir, `${workdir}-away`);
  // A missing working folder is an error, unlike a missing document, which gives null. The same
  // service must recover afterwards, so the failure may not be remembered.
  await expect(service.forFile("report.pdf")).rejects.toThrow("ENOENT");
  renameSync(`${workdir}-away`, workdir);
  expect(await service.forFile("report.pdf")).not.toBeNull();
});

test("a link and its target share one bundle", async () => {
  const { service, put, workdir, canonical } = workspace();
  put("report.pdf", FIRST);
  await symlink(join(workdir, "report.pdf"), join(workdir, "shortcut"));
  const found = await service.forFile("shortcut");
  expect(found!.bundle.dir).toBe(canonical("report.pdf"));
});

test.each([
  { name: "notes.md", bytes: FIRST, format: null },
  { name: "empty.pdf", bytes: Buffer.alloc(0), format: null },
  { name: "picture.pdf", bytes: Buffer.from("\x89PNG\r\n\x1a\n", "latin1"), format: "png" },
])("keeps $name as $format", async ({ name, bytes, format }) => {
  // The name and the bytes both count: PDF bytes under `.md` are no document, whereas a PNG named
  // `.pdf` is kept as what its bytes say.
  const { service, put } = workspace();
  put(name, bytes);
  const found = await service.forFile(name);
  expect(found?.bundle.getAuthoritativeState().format ?? null).toBe(format);
});

test("several processes that meet a new document at once make one bundle", async () => {
  const { another, put } = workspace();
  put("report.pdf", FIRST);
  // Each call has its own service, so they can agree on one identity only through the folders.
  const found = await Promise.all(Array.from({ length: 6 }, () => another().forFile("report.pdf")));
  expect(new Set(found.map((one) => one!.bundle.documentId)).size).toBe(1);
});

test.each([
  ["first", false],
  ["later", true],
])(
  "the %s use of a document that is saved meanwhile ends with the saved content",
  async (_, isKnown) => {
    const { workdir, docbundlesRoot, another, put, canonical } = workspace();
    put("report.pdf", Buffer.from("%PDF-1 oldest"));
    if (isKnown) await another().forFile("report.pdf");
    put("report.pdf", FIRST);

    // Stages a race: the slow service has read FIRST but not yet received it when SECOND is saved.
    // If it went on to store what it had read, the older content would win.
    const isRead = Promise.withResolvers<void>();
    const afterSave = isRead.promise.then(() => {
      put("report.pdf", SECOND);
      return another().forFile("report.pdf");
    });
    const slow = createBundleService({
      workdir,
      docbundlesRoot,
      providers: [],
      source: {
        realpath,
        // Signals after the real read and then holds the bytes back. For a known document it waits
        // until the other service has finished with SECOND; on first use that would be a deadlock,
        // so it waits 50 ms instead.
        async readIfPresent(path) {
          const bytes = await readFile(path);
          isRead.resolve();
          // On first use, the one that saved has to wait until the bundle is made.
          await (isKnown ? afterSave : sleep(50));
          return bytes;
        },
      },
    });
    await slow.forFile("report.pdf");
    // The other service may finish last, so the manifest is checked after both are done.
    await afterSave;
    expect(manifestIn(canonical("report.pdf")).renditions.pdf.hash).toBe(sha256Hex(SECOND));
  },
);

test("copies the legacy bundle of the same content, with a new identity for another file", async () => {
  const { service, put, legacy, canonical, docbundlesRoot } = workspace();
  const old = await DocBundle.create(legacy("old.pdf"), FIRST);
  // The extract serves as a tracer: a bundle that has it was copied from the legacy one and not
  // made from the document.
  await old.putExtract({ key: "toc", bytes: SECOND, tool: "t", extractorId: "1", params: {} });
  mkdirSync(join(legacy("old.pdf"), ".bundle.lock"));
  // What a process left that died while it made this bundle.
  mkdirSync(join(canonical("old.pdf"), "content"), { recursive: true });

  put("old.pdf", FIRST);
  const own = (await service.forFile("old.pdf"))!.bundle;
  expect(own.documentId).toBe(old.documentId);
  expect(await own.getExtract("toc")).toEqual(SECOND);
  // Neither the lock folder of the legacy bundle nor anything else extra has come along.
  expect(readdirSync(own.dir).sort()).toEqual(["content", "manifest.json"]);

  // The same content under another path is a different document, so the copy keeps the extract but
  // not the identity.
  put("copy.pdf", FIRST);
  const copy = (await service.forFile("copy.pdf"))!.bundle;
  expect(copy.documentId).not.toBe(old.documentId);
  expect(await copy.getExtract("toc")).toEqual(SECOND);
  const { documentId: _, ...rest } = manifestIn(copy.dir);
  // `toEqual` ignores properties that are undefined, so this compares everything except the
  // identity.
  expect(rest).toEqual({ ...manifestIn(old.dir), documentId: undefined });

  // SECOND occurs in the legacy bundle as an extract, not as its document, so it is no match and a
  // new bundle is made.
  put("new.pdf", SECOND);
  expect((await service.forFile("new.pdf"))!.bundle.getManifest()).not.toHaveProperty("extracts");
  // The last 64 characters of a canonical path are its folder's name. An unfinished `.import-`
  // copy would show up in this list.
  expect(readdirSync(join(docbundlesRoot, "by-path")).sort()).toEqual(
    [
      ".initializers",
      ...["old.pdf", "copy.pdf", "new.pdf"].map((name) => canonical(name).slice(-64)),
    ].sort(),
  );
});

test("a damaged legacy manifest is passed over", async () => {
  const { service, put, legacy } = workspace();
  // The damaged manifest lies at the document's own legacy place, which is tried first, so the
  // search has to go on to `older.pdf`.
  putFile(join(legacy("report.pdf"), "manifest.json"), "{");
  const old = await DocBundle.create(legacy("older.pdf"), FIRST);
  await old.putExtract({ key: "toc", bytes: SECOND, tool: "t", extractorId: "1", params: {} });
  put("report.pdf", FIRST);
  const { bundle } = (await service.forFile("report.pdf"))!;
  expect(await bundle.getExtract("toc")).toEqual(SECOND);
});

test("opens for reading what there is, the canonical bundle first, and makes nothing", async () => {
  const { service, put, legacy, docbundlesRoot } = workspace();
  put("report.pdf", FIRST);
  expect(await service.openForRead("notes.md")).toEqual({ ok: false, refusal: "not-a-document" });
  expect(await service.openForRead("report.pdf")).toEqual({ ok: false, refusal: "not-bundled" });
  // Neither refusal may have created the store as a side effect.
  expect(existsSync(docbundlesRoot)).toBe(false);
  // The legacy bundle holds SECOND while the file holds FIRST: opening for reading doesn't require
  // the two to match.
  await DocBundle.create(legacy("report.pdf"), SECOND);
  const dirOf = async () => {
    const opened = await service.openForRead("report.pdf");
    return opened.ok && opened.bundle.dir;
  };
  expect(await dirOf()).toBe(legacy("report.pdf"));
  const { bundle } = (await service.forFile("report.pdf"))!;
  expect(await dirOf()).toBe(bundle.dir);
});

test("mends a bundle whose writer died between the file and the manifest", async () => {
  const { service, put } = workspace();
  put("report.pdf", FIRST);
  const { bundle } = (await service.forFile("report.pdf"))!;
  // The manifest still has the hash of FIRST, which is also the document's, so comparing those two
  // alone wouldn't reveal the wrong file.
  writeFileSync(join(bundle.dir, "content/pdf.pdf"), "%PDF-1 other, longer");
  const { bundle: mended } = (await service.forFile("report.pdf"))!;
  await mended.putExtract({ key: "k", bytes: FIRST, tool: "t", extractorId: "1", params: {} });
  expect(readFileSync(join(bundle.dir, "content/pdf.pdf"))).toEqual(FIRST);
});

test("finds a bundle by its document's hash, whoever made it", async () => {
  const { service, another, put, docbundlesRoot } = workspace();
  put("report.pdf", FIRST);
  // Searches once while the store is empty, so that the next search has to notice a bundle made
  // since then by another service.
  expect(await service.resolveByHash(sha256Hex(FIRST))).toBeNull();
  const { bundle } = (await another().forFile("report.pdf"))!;
  // The rest of a copy that was cut short is no bundle.
  cpSync(bundle.dir, `${bundle.dir}.import-1`, { recursive: true });
  expect((await service.resolveByHash(sha256Hex(FIRST)))?.dir).toBe(bundle.dir);
  expect(await service.resolveByHash(sha256Hex(SECOND))).toBeNull();

  put("copy.pdf", FIRST);
  const { bundle: copy } = (await service.forFile("copy.pdf"))!;
  // The other service changes the copy's bundle behind this one's back. An index entry that still
  // leads from FIRST to that folder is now stale, so the hash must be checked against the manifest
  // and the store scanned again.
  put("copy.pdf", SECOND);
  await another().forFile("copy.pdf");
  expect((await service.resolveByHash(sha256Hex(FIRST)))?.dir).toBe(bundle.dir);
  expect((await service.resolveByHash(sha256Hex(SECOND)))?.dir).toBe(copy.dir);

  const broken = join(docbundlesRoot, "by-path", "broken", "manifest.json");
  mkdirSync(dirname(broken));
  writeFileSync(broken, "{");
  // No bundle has this hash, which forces a full scan, and the scan meets the broken manifest. It
  // reports the path and doesn't pass the folder over in silence.
  await expect(service.resolveByHash(sha256Hex(Buffer.alloc(0)))).rejects.toThrow(
    `bundle-service: corrupt manifest during hash-index scan at ${broken}: `,
  );
});

test("a document that is replaced by one of another format is bundled as that", async () => {
  const { service, put } = workspace();
  const picture = Buffer.from("\x89PNG\r\n\x1a\n", "latin1");
  put("report.pdf", picture);
  const { bundle } = (await service.forFile("report.pdf"))!;
  await bundle.putExtract({ key: "k", bytes: FIRST, tool: "t", extractorId: "1", params: {} });

  put("report.pdf", FIRST);
  const { bundle: replaced } = (await service.forFile("report.pdf"))!;
  // The path decides the identity, so it survives the change from PNG to PDF.
  expect(replaced.documentId).toBe(bundle.documentId);
  expect(replaced.getManifest()).toMatchObject({
    authoritativeRendition: "pdf",
    renditions: { pdf: { path: "content/pdf.pdf", hash: sha256Hex(FIRST) } },
  });
  // The picture's own file is gone, while the folder of extracts stays.
  expect(readdirSync(join(bundle.dir, "content"))).toEqual(["extracts", "pdf.pdf"]);

  // Some Word files begin like any other package, so unknown bytes change nothing.
  put("report.pdf", Buffer.from("PK\x03\x04 something else"));
  expect((await service.forFile("report.pdf"))!.bundle.getAuthoritativeState().format).toBe("pdf");
});
