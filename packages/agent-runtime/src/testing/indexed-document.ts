import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { DocBundle } from "@kyr/docbundle/doc-bundle.ts";
import type { RenditionProvider } from "@kyr/docbundle/renditions.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { resolveBundlePath } from "../citations/block-lookup.ts";

/** A PDF in a workspace whose blocks have been indexed, as a job's process leaves it. */
export async function indexedDocument(elements: readonly unknown[]) {
  const top = temporaryFolder();
  const workspace = join(top, "workspace");
  const document = join(workspace, "contract.pdf");
  mkdirSync(workspace);
  writeFileSync(document, "%PDF-1.7 first");
  const path = resolveBundlePath(join(top, "bundles"), workspace, "contract.pdf");
  if (!path.ok) throw new Error(path.refusal);
  const { bundleDir, legacyBundleDir, checkoutPath } = path.value;

  /** Indexes the document in a bundle folder, as it stands there. */
  const index = async (folder: string, blocks: readonly unknown[]) => {
    const bundle = await DocBundle.create(folder, Buffer.from("%PDF-1.7 first"), {
      providers: [indexer(blocks)],
    });
    await bundle.render("irlite");
    return bundle;
  };
  const bundle = await index(bundleDir, elements);
  return { workspace, document, bundle, bundleDir, legacyBundleDir, checkoutPath, index };
}

function indexer(elements: readonly unknown[]): RenditionProvider {
  return {
    id: "test",
    supports: (_, to) => to === "irlite",
    convert: async () => ({
      bytes: Buffer.from(JSON.stringify({ elements })),
      converter: "test:blocks",
    }),
  };
}
