import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { DocBundle } from "@kyr/docbundle/doc-bundle.ts";
import type { RenditionProvider } from "@kyr/docbundle/renditions.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { resolveBundlePath } from "../citations/block-lookup.ts";

const CONTENT = "%PDF-1.7 first";

/** A PDF in a workspace of its own whose blocks have been indexed, as a harness leaves it. */
export function indexedDocument(elements: readonly unknown[]) {
  const top = temporaryFolder();
  const workspace = join(top, "workspace");
  mkdirSync(workspace);
  return indexDocument(join(top, "bundles"), workspace, "contract.pdf", elements);
}

/** Writes a document into a workspace and indexes it with these blocks. */
export async function indexDocument(
  docbundlesRoot: string,
  workspace: string,
  name: string,
  elements: readonly unknown[],
) {
  const document = join(workspace, name);
  writeFileSync(document, CONTENT);
  const path = resolveBundlePath(docbundlesRoot, workspace, name);
  if (!path.ok) throw new Error(path.refusal);
  const { bundleDir, legacyBundleDir, checkoutPath } = path.value;

  /** Indexes the document in a bundle folder, as it stands there. */
  const index = async (folder: string, blocks: readonly unknown[]) => {
    const bundle = await DocBundle.create(folder, Buffer.from(CONTENT), {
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
