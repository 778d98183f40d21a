/*
 * Checks that cited blocks of a PDF are still found after the file is saved again with a
 * highlight. A document library first records the blocks from the original bytes, then an
 * annotated copy overwrites the same path, and the blocks are looked up without and with the
 * current page texts. The built worker script and the runtime folder for this platform must exist
 * beforehand.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { canonicalBundleDir } from "@kyr/agent-protocol/bundle-paths.ts";
import { lookupBlocks } from "@kyr/agent-runtime/citations/block-lookup.ts";
import { DocumentLibrary } from "@kyr/harness-program/documents/library.ts";
import { unopened } from "@kyr/pagewell-viewer/testing/fixtures.ts";
import { paragraph, samplePdf } from "@kyr/test-kit/sample-pdf.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test } from "vitest";
import { createCurrentCitationTextReader } from "./current-citation-text.ts";

const ROOT = join(import.meta.dirname, "../../..");
const RUNTIME = `dist/veltrane-harness-${process.platform}-${process.arch}-config/runtime`;

test("citations survive a saved highlight, through the built worker and the staged SDK", async () => {
  const [workdir, docbundlesRoot] = [temporaryFolder(), temporaryFolder()];
  const path = join(workdir, "lease.pdf");
  // Puts the two texts at x 72 and 272 on one line. They are reversed below, so the right one
  // comes first in the page's content.
  const row = ["Deposit of the tenant", "1800 euros"].map((text, at) => ({
    text,
    x: 72 + 200 * at,
    y: 300,
  }));
  const original = await samplePdf([
    paragraph(100, "<!-- veltrane-page-start: 2 -->"),
    [
      ...paragraph(100, "Either party may end this lease with", "ninety days of notice."),
      ...row.reverse(),
    ],
  ]);
  writeFileSync(path, original);
  const library = new DocumentLibrary({ workdir, docbundlesRoot });
  onTestFinished(() => library.close());
  const { passages } = await library.read({ path });

  const pdf = unopened(original);
  await pdf.addAnnotations([
    { type: "highlight", pageIndex: 1, rects: [{ left: 72, top: 90, width: 50, height: 12 }] },
  ]);
  writeFileSync(path, await pdf.export());

  const readText = createCurrentCitationTextReader({
    runtimeDir: join(ROOT, RUNTIME),
    workerPath: join(ROOT, "out/main/current-citation-text-worker.mjs"),
    execPath: process.execPath,
    scratchFolder: temporaryFolder(),
  });
  // The first passage is skipped because it belongs to page 1; the expected matches are all at
  // page index 1.
  const request = {
    bundleDir: canonicalBundleDir(docbundlesRoot, path),
    checkoutPath: path,
    blocks: passages.slice(1).map(({ target }) => ({ blockId: target("").split("block=")[1]! })),
  };
  const stale = { ok: false, miss: "stale" };
  // Without current page texts, the changed bytes alone make both blocks stale.
  expect(await lookupBlocks(request)).toEqual([stale, stale]);
  const found = { ok: true, value: { pageIndex: 1 } };
  // Reads the file when called, so the worker gets the highlighted copy.
  const currentPageTexts = () => readText(readFileSync(path), path);
  expect(await lookupBlocks({ ...request, currentPageTexts })).toMatchObject([found, found]);
});
