/*
 * Takes `DocBundle` through create, write, reconcile and render on real folders, and reads the
 * manifest and content files straight from disk, so that a handle's own view can't hide a wrong
 * save. A second handle from `DocBundle.open` plays another process, and a plain `writeFile` plays
 * a change behind the store's back. Conversions go to a `Converter` whose numbered answers and
 * call count show whether a rendition was made anew or reused. Its `answer` and `version` are
 * swapped in mid-test to cause failures and outdated renditions.
 */
import { readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { DocBundle } from "./doc-bundle.ts";
import { RenditionExtractionError } from "./errors.ts";
import { type Conversion, type RenditionProvider, sha256Hex } from "./renditions.ts";

/**
 * Both begin as a PDF does, so the format is detected and a change from one to the other keeps the
 * path `content/pdf.pdf`. This one has 12 bytes, the size in the expected manifest.
 */
const FIRST = Buffer.from("%PDF-1 first");
const SECOND = Buffer.from("%PDF-1 second, longer");
const EXTRACT = { key: "toc", bytes: Buffer.from("1. Start"), tool: "outline", extractorId: "v1" };

const newFolder = () => join(temporaryFolder(), "store", "bundle");
const manifestIn = async (dir: string) =>
  JSON.parse(await readFile(join(dir, "manifest.json"), "utf8"));

/** Converts PDFs to Markdown and counts how often it was asked. */
class Converter implements RenditionProvider {
  readonly id = "local";
  version = "1";
  calls = 0;
  /**
   * Reads the count when it runs, after `convert` has raised it: the first answer is `text 1`.
   */
  answer: () => Promise<Conversion> = async () => ({
    bytes: Buffer.from(`text ${this.calls}`),
    converter: "local:text",
  });

  supports(from: string, to: string): boolean {
    return from === "pdf" && to === "md";
  }

  convert(): Promise<Conversion> {
    this.calls++;
    return this.answer();
  }
}

test("keeps a new document with its own bytes and a manifest, for its owner only", async () => {
  const dir = newFolder();
  const bundle = await DocBundle.create(dir, FIRST);
  // Compared as text, so the order of the keys, the indentation and the missing newline at the end
  // are fixed too.
  expect(await readFile(join(dir, "manifest.json"), "utf8")).toBe(
    `{
  "schemaVersion": 1,
  "documentId": "${bundle.documentId}",
  "authoritativeRendition": "pdf",
  "renditions": {
    "pdf": {
      "id": "pdf",
      "format": "pdf",
      "role": "original",
      "path": "content/pdf.pdf",
      "hash": "${sha256Hex(FIRST)}",
      "size": 12
    }
  }
}`,
  );
  expect(await readFile(join(dir, "content/pdf.pdf"))).toEqual(FIRST);
  expect(await readdir(dir)).toEqual(["content", "manifest.json"]);
  // `create` had to make the parent folder as well, and a recursive `mkdir` gives its mode to each
  // folder that it makes.
  expect((await stat(join(dir, ".."))).mode & 0o777).toBe(0o700);
  await expect(DocBundle.create(dir, SECOND)).rejects.toThrow(
    `bundle directory already holds a manifest: ${dir}`,
  );
});

test("takes bytes of an unknown format only when that is allowed", async () => {
  const dir = newFolder();
  const bytes = Buffer.from("PK\x03\x04 something else");
  await expect(DocBundle.create(dir, bytes)).rejects.toMatchObject({ code: "unsupported_format" });
  const bundle = await DocBundle.create(dir, bytes, { format: "bin" });
  expect(bundle.getAuthoritativeState().path).toBe("content/bin.bin");
});

// A `text` of null writes no file. The last case is valid JSON without being an object, and must
// end in the same refusal as an empty object, not in a `TypeError`.
test.each([
  { text: null, message: "manifest not found: " },
  { text: '{"schemaVersion": 1', message: "manifest is not valid JSON: " },
  { text: '{"schemaVersion": 2}', message: "unsupported manifest schemaVersion 2: " },
  { text: "{}", message: "unsupported manifest schemaVersion undefined: " },
  { text: "null", message: "unsupported manifest schemaVersion undefined: " },
])("refuses a broken manifest: $text", async ({ text, message }) => {
  const dir = temporaryFolder();
  const path = join(dir, "manifest.json");
  if (text !== null) await writeFile(path, text);
  await expect(DocBundle.open(dir)).rejects.toMatchObject({
    code: "validation",
    message: message + path,
  });
});

test("a manifest without its own document is noticed at the first use", async () => {
  const dir = temporaryFolder();
  await writeFile(
    join(dir, "manifest.json"),
    '{"schemaVersion":1,"authoritativeRendition":"constructor","renditions":{}}',
  );
  // Opening doesn't look for the document's state. Plain objects inherit a member called
  // `constructor`, so a lookup that took inherited members would find a function in the empty
  // `renditions`.
  const bundle = await DocBundle.open(dir);
  expect(() => bundle.getAuthoritativeState()).toThrow(
    "manifest is missing state for its authoritative rendition: constructor",
  );
});

test("a change outside the store stops every write until it is taken in", async () => {
  const dir = newFolder();
  const bundle = await DocBundle.create(dir, FIRST);
  await bundle.putExtract({ ...EXTRACT, params: {} });
  await writeFile(join(dir, "content/pdf.pdf"), SECOND);

  // Neither the handle nor the manifest on disk knows the file's new hash, which makes this a
  // divergence and not a stale handle.
  const write = () => bundle.putExtract({ ...EXTRACT, params: {} });
  await expect(write()).rejects.toMatchObject({
    code: "divergence",
    message: `authoritative rendition 'pdf' diverged from the manifest (expected ${sha256Hex(FIRST)}, found ${sha256Hex(SECOND)}); call reconcile() first`,
  });
  const state = await bundle.reconcile("pdf");
  expect(state).toMatchObject({ hash: sha256Hex(SECOND), size: SECOND.length, role: "original" });
  expect((await manifestIn(dir)).renditions.pdf).toEqual(state);
  // The extract's file is still there, but its source hash is that of `FIRST`.
  expect(await bundle.getExtract("toc")).toBeNull();
  await write();
  expect(await bundle.getExtract("toc")).toEqual(EXTRACT.bytes);
});

test("a handle that another writer left behind must be opened again", async () => {
  const dir = newFolder();
  const late = await DocBundle.create(dir, FIRST);
  const other = await DocBundle.open(dir);
  await other.reconcile("pdf", { bytes: SECOND });
  expect(await readFile(join(dir, "content/pdf.pdf"))).toEqual(SECOND);
  const write = (bundle: DocBundle) => bundle.putExtract({ ...EXTRACT, params: {} });
  // The file matches the manifest on disk and only this handle lags behind, so it has to be opened
  // again, not reconciled.
  await expect(write(late)).rejects.toMatchObject({ code: "stale_handle" });
  await write(await DocBundle.open(dir));

  const manifest = await manifestIn(dir);
  // The file and its hash stay as `other` knows them, so only the comparison of document ids can
  // catch this.
  await writeFile(
    join(dir, "manifest.json"),
    JSON.stringify({ ...manifest, documentId: "another" }),
  );
  await expect(write(other)).rejects.toMatchObject({
    code: "stale_handle",
    message: `this DocBundle handle no longer describes the bundle on disk (handle: document ${other.documentId}; disk: document another). Re-open the bundle before writing.`,
  });
});

test("reconciling with what is known already writes nothing", async () => {
  const dir = newFolder();
  const bundle = await DocBundle.create(dir, FIRST);
  const before = await stat(join(dir, "manifest.json"));
  await bundle.reconcile("pdf", { bytes: FIRST });
  // A rename puts another inode in place even when the content is equal, so the same number shows
  // that no new file replaced the manifest.
  expect((await stat(join(dir, "manifest.json"))).ino).toBe(before.ino);
  await expect(bundle.reconcile("md")).rejects.toThrow(
    "reconcile() only reconciles the authoritative rendition ('pdf'), not 'md'",
  );
  // Without given bytes, `reconcile` now has nothing to take in, and a write has nothing to
  // compare with the handle's hash.
  await rm(join(dir, "content/pdf.pdf"));
  await expect(bundle.reconcile("pdf")).rejects.toThrow(
    "authoritative rendition 'pdf' file is missing on disk",
  );
  await expect(bundle.putExtract({ ...EXTRACT, params: {} })).rejects.toMatchObject({
    code: "divergence",
  });
});

test("reconciling with known bytes mends what a writer that died left in the file", async () => {
  const dir = newFolder();
  const bundle = await DocBundle.create(dir, FIRST);
  await writeFile(join(dir, "content/pdf.pdf"), SECOND);
  // The given bytes match the manifest's hash, so comparing those two alone would show no change
  // and leave `SECOND` in the file. The stored file has to be hashed as well.
  expect((await bundle.reconcile("pdf", { bytes: FIRST })).hash).toBe(sha256Hex(FIRST));
  expect(await readFile(join(dir, "content/pdf.pdf"))).toEqual(FIRST);
});

test("keeps what other handles wrote", async () => {
  const dir = newFolder();
  const converter = new Converter();
  const one = await DocBundle.create(dir, FIRST, { providers: [converter] });
  const two = await DocBundle.open(dir);
  // Five writes through two handles overlap. Each one loads the manifest again under the lock, so
  // the last to save still has the other four entries.
  await Promise.all([
    one.render("md"),
    ...["a", "b", "constructor", "__proto__"].map((key) =>
      two.putExtract({ ...EXTRACT, key, params: { key } }),
    ),
  ]);
  const { renditions, extracts } = await manifestIn(dir);
  expect(Object.keys(renditions)).toEqual(["pdf", "md"]);
  expect(Object.keys(extracts).sort()).toEqual(["__proto__", "a", "b", "constructor"]);
  // `one` never wrote this extract; the lookup loads the manifest from disk. `toString` is only
  // inherited and must not count.
  expect(await one.getExtract("__proto__")).toEqual(EXTRACT.bytes);
  expect(await one.getExtract("toString")).toBeNull();
});

test("an extract that was altered on disk is no extract, and a key is a plain name", async () => {
  const dir = newFolder();
  const bundle = await DocBundle.create(dir, FIRST);
  const state = await bundle.putExtract({ ...EXTRACT, params: { depth: 2 } });
  expect(state).toEqual({
    key: "toc",
    path: "content/extracts/toc",
    hash: sha256Hex(EXTRACT.bytes),
    size: 8,
    derivedFrom: {
      rendition: "pdf",
      sourceHash: sha256Hex(FIRST),
      converter: "outline:v1",
      settings: { depth: 2 },
    },
  });
  await writeFile(join(dir, state.path), "1. Stop");
  expect(await bundle.getExtract("toc")).toBeNull();
  // The pattern alone would let `..` through, so it is refused separately, with the same message.
  for (const key of ["../x", "", "..", "a b"]) {
    await expect(bundle.putExtract({ ...EXTRACT, key, params: {} })).rejects.toThrow(
      `invalid extract key '${key}': must match ^[A-Za-z0-9._-]+$`,
    );
  }
});

test("renders once for each content, provider version and demand", async () => {
  const dir = newFolder();
  const converter = new Converter();
  const bundle = await DocBundle.create(dir, FIRST, { providers: [converter] });
  const state = await bundle.render("md");
  expect(state).toEqual({
    id: "md",
    format: "md",
    role: "derived",
    path: "content/md.md",
    hash: sha256Hex("text 1"),
    size: 6,
    derivedFrom: {
      rendition: "pdf",
      sourceHash: sha256Hex(FIRST),
      converter: "local:text",
      providerVersion: "1",
    },
  });
  expect(await bundle.render("md")).toEqual(state);
  // This handle has no provider at all: a fresh rendition is served before a route is needed.
  expect(await (await DocBundle.open(dir)).render("md")).toEqual(state);
  expect(converter.calls).toBe(1);

  // Each step gives one more reason to convert: force is call 2, the new version 3, the new
  // content 4 and the lost file 5.
  await bundle.render("md", { force: true });
  converter.version = "2";
  await bundle.render("md");
  await bundle.reconcile("pdf", { bytes: SECOND });
  await bundle.render("md");
  await rm(join(dir, "content/md.md"));
  await bundle.render("md");
  expect(converter.calls).toBe(5);
  expect(await readFile(join(dir, "content/md.md"), "utf8")).toBe("text 5");
});

test("gives the settings and the document's id to the provider, and keeps what it reports", async () => {
  const converter = new Converter();
  const seen: unknown[] = [];
  converter.convert = async (...args: unknown[]) => {
    seen.push(args[3]);
    return { bytes: FIRST, converter: "local:ocr", settings: { language: "en" } };
  };
  const bundle = await DocBundle.create(newFolder(), FIRST, { providers: [converter] });
  // The bundle puts its own `documentId` in last, so the caller's `mine` is lost.
  const state = await bundle.render("md", { settings: { ocr: true, documentId: "mine" } });
  expect(seen).toEqual([{ ocr: true, documentId: bundle.documentId }]);
  // Settings give the rendition an id of its own, so it doesn't overwrite a plain `md` one.
  expect(state.path).toMatch(/^content\/md@[0-9a-f]{8}\.md$/);
  expect(state.derivedFrom?.settings).toEqual({ language: "en" });
});

test("doesn't repeat a conversion that failed for good", async () => {
  const dir = newFolder();
  const converter = new Converter();
  const works = converter.answer;
  converter.answer = async () => {
    throw new RenditionExtractionError("no text layer", "nothing to read");
  };
  const bundle = await DocBundle.create(dir, FIRST, { providers: [converter] });
  const refusal = { code: "rendition_extraction", reason: "no text layer" };
  await expect(bundle.render("md")).rejects.toMatchObject(refusal);
  // Comes from the failure in the manifest, with the same code and reason; the provider isn't
  // asked.
  await expect(bundle.render("md")).rejects.toMatchObject(refusal);
  expect(converter.calls).toBe(1);
  expect((await manifestIn(dir)).renditionFailures.md).toEqual({
    sourceHash: sha256Hex(FIRST),
    providerId: "local",
    providerVersion: "1",
    reason: "no text layer",
    message: "nothing to read",
  });

  converter.answer = works;
  // Content, provider and version are unchanged, so without `force` the recorded failure would
  // still be thrown. The success then removes its entry and leaves an empty object.
  await bundle.render("md", { force: true });
  expect((await manifestIn(dir)).renditionFailures).toEqual({});
});

test("records no other failure, and refuses what it can't route or trace", async () => {
  const dir = newFolder();
  const converter = new Converter();
  const bundle = await DocBundle.create(dir, FIRST, { providers: [converter] });
  // Not a `RenditionExtractionError`, so the failure isn't recorded and the next call reaches the
  // provider again.
  converter.answer = () => Promise.reject(new Error("out of memory"));
  await expect(bundle.render("md")).rejects.toThrow("out of memory");
  converter.answer = async () => ({ bytes: FIRST, converter: "cloud:text" });
  await expect(bundle.render("md")).rejects.toThrow(
    "provider 'local' recorded converter 'cloud:text'; a converter names its provider as 'local:<method>'",
  );
  await expect(bundle.render("docx")).rejects.toThrow(
    "no provider routes pdf -> docx (tried: local)",
  );
  await expect(bundle.render("pdf")).rejects.toThrow(
    "cannot render 'pdf': it is already the authoritative rendition",
  );
  await expect((await DocBundle.open(dir)).render("md")).rejects.toThrow(
    "no provider routes pdf -> md (tried: (none configured))",
  );
  // None of the refusals saved the manifest, so the key was never added.
  expect(await manifestIn(dir)).not.toHaveProperty("renditionFailures");
});

test("a rendition of content that changed during the conversion isn't taken for the new one's", async () => {
  const converter = new Converter();
  const bundle = await DocBundle.create(newFolder(), FIRST, { providers: [converter] });
  const works = converter.answer;
  converter.answer = async () => {
    // Possible only because conversions run outside the lock; under it, this call would be refused
    // as a re-entry.
    await bundle.reconcile("pdf", { bytes: SECOND });
    return works();
  };
  await bundle.render("md");
  converter.answer = works;
  // The first result was stored with the hash of `FIRST` as its source, so it is out of date for
  // `SECOND` and a second call is needed.
  await bundle.render("md");
  expect(converter.calls).toBe(2);
});
