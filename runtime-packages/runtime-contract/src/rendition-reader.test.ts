/*
 * Exercises `readAs` on real temporary folders, with fake providers that record their calls.
 * Services from one workspace share the document and the bundle root but may have different
 * providers, so one can stand for another process that finds what the first stored. The number of
 * recorded calls tells whether a rendition was made or reused. Several tests edit the bundle's
 * files between two reads, to see which stored state is trusted, refused or rebuilt.
 */
import { readFileSync, rmSync, statSync, truncateSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { ProviderRouteError } from "@kyr/docbundle/errors.ts";
import {
  type RenditionProvider,
  type RenditionSettings,
  sha256Hex,
} from "@kyr/docbundle/renditions.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { createBundleService } from "./bundle-service.ts";

/**
 * Two page separators with a space between them. Once the reader has removed the separators, " "
 * is left, which trims to nothing and counts as no text.
 */
const SCAN = "\n\n---\n\n \n\n---\n\n";
/**
 * Without this flag a read returns only what the bundle already holds.
 */
const RENDER = { mayRender: true };

/** Makes Markdown of PDFs, and counts how often. */
function providerOf(id: string, text: string) {
  const calls: RenditionSettings[] = [];
  const provider: RenditionProvider = {
    id,
    supports: (from, to) => from === "pdf" && to === "md",
    async convert(_bytes, _from, _to, settings) {
      calls.push(settings);
      // The prefix before the colon matters: for a stored rendition, "local:" is how the reader
      // recognises the local provider's work.
      return { bytes: Buffer.from(text), converter: `${id}:text` };
    },
  };
  return { provider, calls };
}

/** A folder with one PDF, and services on it with different providers. */
function workspace(workdir = temporaryFolder()) {
  // The bundle root is made once per workspace, outside the returned function, so all services
  // from it meet in the same bundles.
  const docbundlesRoot = join(temporaryFolder(), "docbundles");
  writeFileSync(join(workdir, "report.pdf"), "%PDF-1");
  return (...providers: RenditionProvider[]) =>
    createBundleService({ workdir, docbundlesRoot, providers });
}

test("reads the first format that can be had, made here or by another process", async () => {
  const serviceWith = workspace();
  const { provider, calls } = providerOf("local", "the text");
  // A new rendition needs both a provider and permission. These three reads lack both, then the
  // permission, then the provider.
  expect(await serviceWith().readAs("report.pdf", ["md"], {})).toBeNull();
  expect(await serviceWith(provider).readAs("report.pdf", ["md"], {})).toBeNull();
  expect(await serviceWith().readAs("report.pdf", ["md"], RENDER)).toBeNull();

  // The provider doesn't support docx, so that format yields null and the read moves on to md.
  const made = await serviceWith(provider).readAs("report.pdf", ["docx", "md"], RENDER);
  expect(made).toEqual({ format: "md", bytes: Buffer.from("the text"), renditionId: "md" });
  // The test passes no settings; `sourceName` is added by the wrapper that the reader puts around
  // each provider.
  expect(calls).toEqual([{ sourceName: "report.pdf", documentId: expect.any(String) }]);
  // This service has no provider and no permission to render, so an equal result must come from
  // the bundle.
  expect(await serviceWith().readAs("report.pdf", ["md"], {})).toEqual(made);
  expect(await serviceWith().readAs("notes.md", ["md"], RENDER)).toBeNull();
});

test("readers that want the same rendition at once have it made once", async () => {
  const serviceWith = workspace();
  const { provider, calls } = providerOf("local", "the text");
  // Separate services share no object that could merge the reads. The lock in the bundle's folder
  // does it: whoever waited finds the finished rendition.
  const services = Array.from({ length: 4 }, () => serviceWith(provider));
  await Promise.all(services.map((service) => service.readAs("report.pdf", ["md"], RENDER)));
  expect(calls).toHaveLength(1);
});

test("passes over a scan's empty text, and refuses it to a reader that insists on a provider", async () => {
  const serviceWith = workspace();
  const { provider, calls } = providerOf("local", SCAN);
  // Naming the allowed providers is what turns the silent null for a scan into an error.
  const insisting = { ...RENDER, allowedProviderIds: ["local"] };
  const refusal = {
    code: "rendition_extraction",
    reason: "no text layer",
    message: "no text layer: no page has extractable text",
  };
  const service = serviceWith(provider);
  expect(await service.readAs("report.pdf", ["md"], RENDER)).toBeNull();
  await expect(service.readAs("report.pdf", ["md"], insisting)).rejects.toMatchObject(refusal);
  // Two reads but one conversion: the first refusal is recorded in the bundle and answers the
  // second read.
  expect(calls).toHaveLength(1);

  // A failure that an earlier rule recorded doesn't stand in the way.
  const { bundle } = (await service.forFile("report.pdf"))!;
  const manifestPath = join(bundle.dir, "manifest.json");
  const manifest = readFileSync(manifestPath, "utf8");
  // Cutting the recorded message down to the bare reason gives it the form that the reader
  // retries, so the next read forces a second conversion.
  writeFileSync(manifestPath, manifest.replace(refusal.message, "no text layer"));
  await service.readAs("report.pdf", ["md"], RENDER);
  expect(calls).toHaveLength(2);
});

test("checks the text of a stored rendition too", async () => {
  const serviceWith = workspace();
  const service = serviceWith(providerOf("local", "the text").provider);
  await service.readAs("report.pdf", ["md"], RENDER);
  const { bundle } = (await service.forFile("report.pdf"))!;
  writeFileSync(join(bundle.dir, "content/md.md"), SCAN);
  const manifestPath = join(bundle.dir, "manifest.json");
  const manifest = readFileSync(manifestPath, "utf8");
  // The hash must change along with the text; otherwise the file would pass for damaged and never
  // reach the text check.
  writeFileSync(manifestPath, manifest.replace(sha256Hex("the text"), sha256Hex(SCAN)));
  expect(await service.readAs("report.pdf", ["md"], {})).toBeNull();
  // Rendering isn't permitted here, so the refusal can come only from the stored text.
  await expect(
    service.readAs("report.pdf", ["md"], { allowedProviderIds: ["local"] }),
  ).rejects.toMatchObject({ reason: "no text layer" });
  // Another provider's empty text is its own affair.
  const cloud = workspace()(providerOf("cloud", SCAN).provider);
  expect(await cloud.readAs("report.pdf", ["md"], RENDER)).toMatchObject({ format: "md" });
});

test("uses no provider that the reader doesn't allow", async () => {
  const serviceWith = workspace();
  const { provider, calls } = providerOf("cloud", "the text");
  const service = serviceWith(provider);
  const only = (...allowedProviderIds: string[]) => ({ ...RENDER, allowedProviderIds });
  expect(await service.readAs("report.pdf", ["md"], only("local"))).toBeNull();
  expect(calls).toEqual([]);
  expect(await service.readAs("report.pdf", ["md"], only("cloud"))).toMatchObject({ format: "md" });
  // The cloud rendition is stored by now, but a reader with an allow list also needs a matching
  // provider at hand, and this service has none.
  expect(await serviceWith().readAs("report.pdf", ["md"], only("cloud"))).toBeNull();
});

test("passes a provider's own failure on, but goes on when it has no route", async () => {
  const serviceWith = workspace();
  const { provider } = providerOf("local", "");
  provider.convert = () => Promise.reject(new Error("out of memory"));
  await expect(serviceWith(provider).readAs("report.pdf", ["md"], RENDER)).rejects.toThrow(
    "out of memory",
  );
  // This error type says that the provider can't take the job, so the reader treats the format as
  // unavailable instead of failing.
  provider.convert = () => Promise.reject(new ProviderRouteError("not for this size"));
  expect(await serviceWith(provider).readAs("report.pdf", ["md"], RENDER)).toBeNull();
  // Asking for the document's own format is an error, not a null.
  await expect(serviceWith(provider).readAs("report.pdf", ["pdf"], RENDER)).rejects.toThrow(
    "cannot render 'pdf': it is already the authoritative rendition",
  );
});

test.each<[string, (dir: string) => void]>([
  ["an empty manifest", (dir) => writeFileSync(join(dir, "manifest.json"), "")],
  ["half a manifest", (dir) => truncateSync(join(dir, "manifest.json"), 200)],
  ["a manifest of another form", (dir) => writeFileSync(join(dir, "manifest.json"), "{}")],
  ["an empty rendition", (dir) => writeFileSync(join(dir, "content/md.md"), "")],
  ["an empty copy of the document", (dir) => writeFileSync(join(dir, "content/pdf.pdf"), "")],
  ["no copy of the document", (dir) => rmSync(join(dir, "content/pdf.pdf"))],
  ["no content", (dir) => rmSync(join(dir, "content"), { recursive: true })],
  [
    "zeros in place of the document and its rendition",
    (dir) => {
      for (const name of ["content/pdf.pdf", "content/md.md"]) {
        const path = join(dir, name);
        const { size, mtime } = statSync(path);
        writeFileSync(path, Buffer.alloc(size));
        // Size and modification time are put back, so only the content can give the damage away.
        utimesSync(path, mtime, mtime);
      }
    },
  ],
])("a bundle with %s repairs itself at the next read", async (_, damage) => {
  const service = workspace()(providerOf("local", "the text").provider);
  const read = async () => {
    const { bytes } = (await service.readAs("report.pdf", ["md"], RENDER))!;
    // `toString` on a plain Uint8Array would give comma-separated numbers, hence the Buffer.
    return Buffer.from(bytes).toString();
  };
  await read();
  const { dir } = (await service.forFile("report.pdf"))!.bundle;
  damage(dir);
  expect(await read()).toBe("the text");
  const { bundle } = (await service.forFile("report.pdf"))!;
  // Reading alone wouldn't prove the repair; the bundle must also accept new entries afterwards.
  const extract = { bytes: Buffer.from("1"), tool: "t", extractorId: "1", params: {} };
  await expect(bundle.putExtract({ ...extract, key: "k" })).resolves.toMatchObject({ key: "k" });
});

test("a document that is saved while it is rendered is rendered again, three times at most", async () => {
  const workdir = temporaryFolder();
  const serviceWith = workspace(workdir);
  const another = serviceWith();
  const { provider, calls } = providerOf("local", "the text");
  let saves = 0;
  const service = serviceWith({
    ...provider,
    async convert(...request) {
      if (saves > 0) {
        // The counter goes into the text, so each save differs from the one before: "save 2", then
        // "save 1".
        writeFileSync(join(workdir, "report.pdf"), `%PDF-1 save ${saves--}`);
        // The second service takes the new save into the shared bundle while the first is still
        // converting the old bytes.
        await another.forFile("report.pdf");
      }
      return provider.convert(...request);
    },
  });
  // Two saves overtake the first two attempts and the third runs undisturbed, which makes three
  // calls.
  saves = 2;
  expect(await service.readAs("report.pdf", ["md"], RENDER)).toMatchObject({ format: "md" });
  expect(calls).toHaveLength(3);
  // Now all three attempts are overtaken, so the read gives up after three more calls, six in
  // total.
  saves = 3;
  // New content is needed, or the rendition stored by the previous read would be returned without
  // any conversion.
  writeFileSync(join(workdir, "report.pdf"), "%PDF-1 anew");
  await expect(service.readAs("report.pdf", ["md"], RENDER)).rejects.toMatchObject({
    code: "stale_handle",
  });
  expect(calls).toHaveLength(6);
});
