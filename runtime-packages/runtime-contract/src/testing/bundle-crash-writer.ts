import { join } from "node:path";
import { DocBundleError } from "@kyr/docbundle/errors.ts";
import { loadManifest } from "@kyr/docbundle/manifest.ts";
import { atomicWrite } from "@kyr/node-kit/atomic-write.ts";
import { createBundleService } from "../bundle-service.ts";

// A process for the crash test to kill. It saves documents, refreshes their bundles and stores
// extracts as fast as it can. Every version of a document is one letter repeated, so that a mixture
// of two versions shows. It ends by itself only when something is wrong, or with the test.

const [workdir = "", docbundlesRoot = "", ...documents] = process.argv.slice(2);
const service = createBundleService({ workdir, docbundlesRoot, providers: [] });
const key = `by-${process.pid}`;
process.once("disconnect", () => process.exit());
process.send?.("ready");

while (true) {
  try {
    await writeOnce(oneOf(documents));
  } catch (error) {
    // The others write too: a handle may be left behind, and a lock may be that of the dead.
    const expected = ["stale_handle", "divergence", "busy"];
    if (!(error instanceof DocBundleError) || !expected.includes(error.code)) throw error;
  }
}

async function writeOnce(name: string): Promise<void> {
  const content = `%PDF-${oneOf(["x", "y", "z"]).repeat(oneOf([50_000, 50_000, 80_000]))}`;
  await atomicWrite(join(workdir, name), content);
  const found = await service.forFile(name);
  if (!found) throw new Error(`${name} is gone`);
  const { bundle } = found;
  await bundle.putExtract({
    key,
    bytes: Buffer.from(key),
    tool: "crash-test",
    extractorId: "1",
    params: {},
  });
  const { extracts } = await loadManifest(bundle.dir);
  if (!extracts?.[key]) throw new Error(`another writer has overwritten ${key} in ${name}`);
}

function oneOf<T>(list: readonly T[]): T {
  return list[Math.floor(Math.random() * list.length)]!;
}
