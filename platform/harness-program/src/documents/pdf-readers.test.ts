import { longPdf } from "@kyr/test-kit/sample-pdf.ts";
import { expect, test } from "vitest";
import { PdfReaders, READER_COUNT } from "./pdf-readers.ts";

test("documents are read side by side", async () => {
  const readers = new PdfReaders();
  const pdf = await longPdf(5);
  const indexes = await Promise.all(
    Array.from({ length: 2 * READER_COUNT + 1 }, () => readers.read(pdf)),
  );
  const pageCounts = indexes.map((index) => JSON.parse(Buffer.from(index).toString()).pageCount);
  expect(new Set(pageCounts)).toEqual(new Set([5]));
  await expect(readers.read(Buffer.from("%PDF-1.7"))).rejects.toThrow("no readable PDF");
  await readers.close();
});

test("closing stops those at work and those that wait", async () => {
  const readers = new PdfReaders();
  const pdf = await longPdf(300);
  const reading = Array.from({ length: READER_COUNT + 2 }, () => readers.read(pdf));
  const ended = Promise.allSettled(reading);
  await readers.close();
  for (const { status } of await ended) expect(status).toBe("rejected");
  await expect(readers.read(pdf)).rejects.toThrow("stopped");
});
