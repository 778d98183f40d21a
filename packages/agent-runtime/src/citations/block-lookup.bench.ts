/*
 * Times looking up one block at a time in a bundle of 50,000 against parsing its whole block index
 * from disk. The module keeps a loaded index by its hash, but each look-up still reads the
 * manifest and hashes the document.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { compare } from "@kyr/test-kit/bench.ts";
import { indexedDocument } from "../testing/indexed-document.ts";
import { lookupBlocks } from "./block-lookup.ts";

const BLOCKS = 50_000;

const idOf = (block: number) => (block * 2_654_435_761).toString(16).padStart(16, "0");
const found = await indexedDocument(
  Array.from({ length: BLOCKS }, (_, block) => ({
    id: idOf(block),
    page: { pageIndex: Math.floor(block / 20) },
    bounds: { x: 72, y: 72, width: 451, height: 36 },
    text: `${block}. The parties agree that this paragraph is as long as one in a contract often is.`,
  })),
);
const { path } = Object.values(found.bundle.getManifest().renditions).find(
  ({ format }) => format === "irlite",
)!;

let next = 0;

await compare({
  name: `find the next block of ${BLOCKS}, against reading them all once`,
  limit: 0.1,
  subject: async () => {
    // 7919 shares no factor with 50,000, so the steps reach every block before one comes again.
    next = (next + 7919) % BLOCKS;
    const [result] = await lookupBlocks({ ...found, blocks: [{ blockId: idOf(next) }] });
    if (!result?.ok) throw new Error(`block ${next}: ${result?.miss}`);
  },
  baseline: () => JSON.parse(readFileSync(join(found.bundleDir, path), "utf8")),
});
