/*
 * Runs reader threads against real modules and looks at what comes back or is thrown. Each test
 * makes its own pool with `documentThreads`, sends it PDF requests through `run` or `indexPdf`,
 * and closes it where threads were really put to work. What matters most is the kind of error,
 * since `indexPdf` turns only a failure of the document into a `RenditionExtractionError`.
 */
import { RenditionExtractionError } from "@kyr/docbundle/errors.ts";
import { LimitError, THREAD_COUNT } from "@kyr/node-kit/limited-threads.ts";
import { longPdf } from "@kyr/test-kit/sample-pdf.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import type { DocumentReaders } from "./document-reader.ts";
import { documentThreads, indexPdf } from "./document-threads.ts";
import { READER_MODULE } from "./thread-modules.ts";

const pdfReaders = (): DocumentReaders => documentThreads(READER_MODULE);
const requestFor = (bytes: Uint8Array) => ({ kind: "pdf" as const, bytes, fileName: "a.pdf" });

test("documents are read side by side", async () => {
  const readers = pdfReaders();
  const pdf = await longPdf(5);
  // More requests than threads, so some are answered only after others.
  const indexes = await Promise.all(
    Array.from({ length: 2 * THREAD_COUNT + 1 }, () => readers.run(requestFor(pdf))),
  );
  const pageCounts = indexes.map((index) => JSON.parse(Buffer.from(index).toString()).pageCount);
  expect(new Set(pageCounts)).toEqual(new Set([5]));
  await expect(readers.run(requestFor(Buffer.from("%PDF-1.7")))).rejects.toThrow("no readable PDF");
  await readers.close();
});

test("only what the document itself causes is recorded as its failure", async () => {
  const failureOf = (work: Promise<unknown>) => work.catch((error: unknown) => error);
  const missing: DocumentReaders = documentThreads(new URL("./no-such-module.ts", import.meta.url));
  const pdf = requestFor(Buffer.from("%PDF-1.7"));
  // No document is at fault when the module can't be loaded, so `indexPdf` has to pass the error
  // on unchanged.
  const failure = await failureOf(indexPdf(missing, pdf.bytes));
  expect(failure).toMatchObject({ message: expect.stringContaining("Cannot find module") });
  expect(failure).not.toBeInstanceOf(RenditionExtractionError);

  // The module throws this while it loads, with the code Node gives a worker that has used up its
  // memory.
  const outOfMemory = `throw Object.assign(new Error(), { code: "ERR_WORKER_OUT_OF_MEMORY" });`;
  const short: DocumentReaders = documentThreads(new URL(`data:text/javascript,${outOfMemory}`));
  expect(await failureOf(indexPdf(short, pdf.bytes))).toBeInstanceOf(LimitError);

  const readers = pdfReaders();
  // Faked before the run starts, because an interval that is already set would stay real.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  const slow = failureOf(readers.run(pdf, { limitMs: 1 }));
  vi.advanceTimersByTime(1000);
  expect(await slow).toBeInstanceOf(LimitError);
  // The same pool and bytes again: after the stopped run, the bytes themselves are now the cause.
  expect(await failureOf(indexPdf(readers, pdf.bytes))).toBeInstanceOf(RenditionExtractionError);
  await readers.close();
});

test("closing stops those at work and those that wait", async () => {
  const readers = pdfReaders();
  const pdf = await longPdf(300);
  const reading = Array.from({ length: THREAD_COUNT + 2 }, () => readers.run(requestFor(pdf)));
  // Attached before closing, so that no rejection is without a handler while `close` is awaited.
  const ended = Promise.allSettled(reading);
  await readers.close();
  for (const { status } of await ended) expect(status).toBe("rejected");
  await expect(readers.run(requestFor(pdf))).rejects.toThrow("stopped");
});
