/*
 * Times the listing of revisions against a read and one SHA-256 of the same large PDF. The file is
 * built and written before the comparison starts, and both sides read it from disk themselves, so
 * the read weighs on each equally.
 */
import { hash } from "node:crypto";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { compare } from "@kyr/test-kit/bench.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { enumeratePdfRevisions } from "./pdf-revisions.ts";

const SIZE = 100 * 1024 * 1024;
const REVISIONS = 20;

const path = join(temporaryFolder(), "large.pdf");
writeFileSync(path, largePdf());

await compare({
  name: `list the ${REVISIONS} revisions of a 100 MB PDF, against reading and hashing it`,
  limit: 2,
  subject: () => {
    const { length } = enumeratePdfRevisions(readFileSync(path));
    if (length !== REVISIONS) throw new Error(`found ${length} revisions`);
  },
  baseline: () => hash("sha256", readFileSync(path)),
});

/** Updates of equal size, each a compressed-looking stream with a cross-reference table behind it. */
function largePdf(): Buffer {
  const parts = [Buffer.from("%PDF-1.7\n")];
  let length = parts[0]!.length;
  for (let revision = 0; revision < REVISIONS; revision++) {
    const stream = crypto.getRandomValues(Buffer.alloc(65_536));
    // Repeats the 65,536 random bytes 80 times to fill 5,242,880.
    const body = Buffer.alloc(SIZE / REVISIONS, stream);
    // The 1 steps over the line feed that opens the table: the first offset is 9 + 5,242,880 + 1 =
    // 5,242,890, where "xref" begins.
    const table = `\nxref\n0 0\ntrailer\n<< /Size 1 >>\nstartxref\n${length + body.length + 1}\n%%EOF\n`;
    parts.push(body, Buffer.from(table));
    length += body.length + table.length;
  }
  return Buffer.concat(parts);
}
