/*
 * Builds a folder with allowed, secret, oversized and unsuitable files, and checks which of them a
 * page's script elements may embed and with what reason the others are refused.
 */
import { truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { JobFiles } from "../documents/job-files.ts";
import { embeddedDocuments } from "./embedded-documents.ts";

test("a page embeds only documents that the agent may read", async () => {
  const root = temporaryFolder();
  for (const name of ["Q&A.pdf", "secret.pdf", "huge.pdf", "id_rsa"])
    writeFileSync(join(root, name), "PDF");
  // Extends the file with zeros to 26 MB, just above the limit of 25.
  truncateSync(join(root, "huge.pdf"), 26 * 1024 * 1024);
  const access = { hasLinksOnly: false, isUnconfined: false, deniedWrites: [] };
  const files = new JobFiles({ root, ...access, deniedReads: [join(root, "secret.pdf")] });
  const script = (name: string, content = "") =>
    `<script type="text/plain" data-kyr-document="${name}" id="a">${content}</script>`;

  // The first script has content, so it counts as no embedding and its secret name raises no
  // error. The second name is expected with its "&amp;" decoded.
  const html = script("secret.pdf", "AAAA") + script("Q&amp;A.pdf");
  expect(await embeddedDocuments(html, files)).toEqual(["Q&A.pdf"]);
  for (const [name, reason] of [
    ["secret.pdf", "may hold secrets"],
    ["huge.pdf", "can embed 25 MB"],
    ["id_rsa", "no document that a page can show"],
    ["/proc/self/environ", "may hold secrets"],
    ["Q%26A.pdf", 'by its path: "Q&A.pdf"'],
  ] as const) {
    await expect(embeddedDocuments(script(name), files)).rejects.toThrow(reason);
  }
});
