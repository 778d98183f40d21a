/*
 * Times `DocumentLibrary` against pdf.js alone, and against a fixed wait. The module plays two
 * parts: on the main thread it runs the comparisons one after the other, and as a worker it is the
 * baseline, reading the PDF that arrives in `workerData`. The first three comparisons share one
 * PDF of 300 pages and differ in what the library can reuse: nothing, a stored index or its own
 * memory. The last one reads 2,000 files in a single call.
 */
import { once } from "node:events";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { Readable } from "node:stream";
import { setTimeout as sleep } from "node:timers/promises";
import { isMainThread, Worker, workerData } from "node:worker_threads";
import { compare } from "@kyr/test-kit/bench.ts";
import { longPdf } from "@kyr/test-kit/sample-pdf.ts";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { DocumentLibrary } from "./library.ts";

/** How long a person waits at most until the model can begin to answer, in milliseconds. */
const ACCEPTABLE_WAIT_MS = 5000;

if (isMainThread) {
  await measure();
  await measureFirstQuestion();
} else await readWithLibraryAlone(workerData);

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
    // A new library and an empty store for each call, so that no round profits from an earlier
    // one.
    subject: () =>
      new DocumentLibrary({ workdir: folder, docbundlesRoot: temporaryFolder() }).read({ path }),
    baseline,
  });

  await compare({
    name: "the same document for the next task, against the PDF library alone",
    limit: 0.1,
    // The library is new but the store is shared, so only what is on disk can save work.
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

async function measureFirstQuestion(): Promise<void> {
  const folder = temporaryFolder();
  const pdf = await longPdf(1);
  const files = Array.from({ length: 2000 }, (_, index) => {
    const name = `${index}.pdf`;
    const path = join(folder, name);
    // A line that starts with "%" is a comment in a PDF: the page stays the same, while the bytes
    // of each file differ.
    writeFileSync(path, Buffer.concat([pdf, Buffer.from(`% ${index}\n`)]));
    return { name, path };
  });
  let library: DocumentLibrary;
  await compare({
    name: "the first question about 2,000 small PDFs, against an acceptable wait",
    limit: 1.2,
    rounds: 3,
    async subject() {
      library = new DocumentLibrary({ workdir: folder, docbundlesRoot: temporaryFolder() });
      await library.readAll(Readable.from(files), new AbortController().signal);
    },
    baseline: () => sleep(ACCEPTABLE_WAIT_MS),
    cleanUp: () => library?.close(),
  });
}

async function readWithLibraryAlone(bytes: Uint8Array): Promise<void> {
  const { getDocument, VerbosityLevel } = await import("pdfjs-dist/legacy/build/pdf.mjs");
  // pdf.js may take over the buffer that it gets, so it gets a copy.
  const data = Uint8Array.from(bytes);
  const pdf = await getDocument({ data, disableFontFace: true, verbosity: VerbosityLevel.ERRORS })
    .promise;
  for (let page = 1; page <= pdf.numPages; page++) {
    const proxy = await pdf.getPage(page);
    await proxy.getTextContent();
    proxy.cleanup();
  }
  // The baseline ends with this thread's "exit" event, so nothing may keep the thread alive.
  await pdf.loadingTask.destroy();
}
