import { once } from "node:events";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { isMainThread, Worker, workerData } from "node:worker_threads";
import { compare } from "@kyr/test-kit/bench.ts";
import { longPdf } from "@kyr/test-kit/sample-pdf.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { DocumentLibrary } from "./library.ts";

if (isMainThread) await measure();
else await readWithLibraryAlone(workerData);

async function measure(): Promise<void> {
  const folder = temporaryFolder();
  const path = join(folder, "long.pdf");
  const bytes = await longPdf(300);
  writeFileSync(path, bytes);

  // In a thread of its own, as the documents of a job are read.
  const baseline = () => once(new Worker(new URL(import.meta.url), { workerData: bytes }), "exit");
  const docbundlesRoot = temporaryFolder();
  const library = new DocumentLibrary({ workdir: folder, docbundlesRoot });

  await compare({
    name: "the text of 300 pages, stored by block, against the PDF library alone",
    limit: 1.5,
    subject: () =>
      new DocumentLibrary({ workdir: folder, docbundlesRoot: temporaryFolder() }).read({ path }),
    baseline,
  });

  await compare({
    name: "the same document for the next task, against the PDF library alone",
    limit: 0.1,
    subject: () => new DocumentLibrary({ workdir: folder, docbundlesRoot }).read({ path }),
    baseline,
  });

  await compare({
    name: "the same document for the next question, against the PDF library alone",
    limit: 0.01,
    subject: () => library.read({ path }),
    baseline,
  });
}

async function readWithLibraryAlone(bytes: Uint8Array): Promise<void> {
  const { getDocument, VerbosityLevel } = await import("pdfjs-dist/legacy/build/pdf.mjs");
  const data = Uint8Array.from(bytes);
  const pdf = await getDocument({ data, disableFontFace: true, verbosity: VerbosityLevel.ERRORS })
    .promise;
  for (let page = 1; page <= pdf.numPages; page++) {
    const proxy = await pdf.getPage(page);
    await proxy.getTextContent();
    proxy.cleanup();
  }
  await pdf.loadingTask.destroy();
}
