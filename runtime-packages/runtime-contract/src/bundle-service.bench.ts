/*
 * Measures what the bundle service adds to the work that can't be avoided for a large document.
 * The subject bundles the file through a new service, the baseline reads, hashes and writes the
 * same bytes, and `compare` gets both with a limit of 1.5.
 */
import { hash } from "node:crypto";
import { readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { compare } from "@kyr/test-kit/bench.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { createBundleService } from "./bundle-service.ts";

const SIZE = 100 * 1024 * 1024;

const workdir = temporaryFolder();
const docbundlesRoot = join(temporaryFolder(), "docbundles");
const copy = join(temporaryFolder(), "copy.pdf");
const document = join(workdir, "large.pdf");
const noise = crypto.getRandomValues(Buffer.alloc(65_536));
// The 64 KiB of noise are repeated up to the full size behind a PDF header.
await writeFile(document, Buffer.concat([Buffer.from("%PDF-1.7\n"), Buffer.alloc(SIZE, noise)]));

await compare({
  name: "take a 100 MB document into a bundle, against its plain SHA-256 and copy",
  limit: 1.5,
  subject: async () => {
    // Without this, later runs would find the bundle already made.
    await rm(docbundlesRoot, { recursive: true, force: true });
    const service = createBundleService({ workdir, docbundlesRoot, providers: [] });
    if (!(await service.forFile("large.pdf"))) throw new Error("no bundle");
  },
  baseline: async () => {
    await rm(copy, { force: true });
    const bytes = await readFile(document);
    hash("sha256", bytes);
    await writeFile(copy, bytes);
  },
});
