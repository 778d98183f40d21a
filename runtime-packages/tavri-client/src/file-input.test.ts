/*
 * Exercises how local inputs become uploads and how remote ones are told apart, using real files
 * in temporary folders. The same input is passed through `processFileInput`, `readInputBytes` and
 * `processReadInput`, because their results must agree on content and name. Failure cases change a
 * file between measuring and reading it, or offer something that exists but can't be opened.
 */
import { once } from "node:events";
import { appendFileSync, truncateSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { join, relative } from "node:path";
import type { Readable } from "node:stream";
import { buffer } from "node:stream/consumers";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, onTestFinished, test } from "vitest";
import {
  type FileInput,
  getRemoteUrl,
  isRemoteFileInput,
  processFileInput,
  processReadInput,
  readInputBytes,
  validateFileInput,
} from "./file-input.ts";

const bytes = new Uint8Array([1, 2, 3]);
const url = "https://files.example/a.pdf";

function savedFile(): string {
  const path = join(temporaryFolder(), "report.pdf");
  writeFileSync(path, "%PDF-1.7");
  return path;
}

// A Buffer is also a Uint8Array, yet it gets a default name of its own, so the more specific check
// has to come first.
test.each<[FileInput, string]>([
  [Buffer.from(bytes), "buffer"],
  [bytes, "data.bin"],
  [{ type: "buffer", buffer: Buffer.from(bytes) }, "buffer"],
  [{ type: "buffer", buffer: Buffer.from(bytes), filename: "a.pdf" }, "a.pdf"],
  [{ type: "uint8array", data: bytes }, "data.bin"],
  [{ type: "uint8array", data: bytes, filename: "a.pdf" }, "a.pdf"],
])("bytes as %o are uploaded as %s", async (input, filename) => {
  const file = await processFileInput(input);
  expect(file.filename).toBe(filename);
  expect([...(file.data as Uint8Array)]).toEqual([...bytes]);
  // `toBe` demands the same object, so bytes in memory are handed on without a copy.
  expect(await readInputBytes(input)).toBe(file.data);
  // The empty array must be ignored here, since bytes already read replace the content of paths
  // only.
  expect(await processReadInput(input, new Uint8Array())).toEqual(file);
});

test("a path is uploaded as a stream under the file's own name", async () => {
  const path = savedFile();
  for (const input of [path, relative(".", path), { type: "file-path", path } as const]) {
    const file = await processFileInput(input);
    expect(file).toMatchObject({ filename: "report.pdf", byteLength: 8 });
    expect(String(await buffer(file.data as Readable))).toBe("%PDF-1.7");

    const content = await readInputBytes(input);
    expect(String(content)).toBe("%PDF-1.7");
    // `toEqual` shows that there is no `byteLength` here, unlike for the stream above.
    expect(await processReadInput(input, content)).toEqual({
      data: content,
      filename: "report.pdf",
    });
  }
});

// The announced size is 8 bytes. Appending "more" makes 12, which exceeds it, and truncating
// leaves 3, which falls short at the end.
test.each([
  ["grew", (path: string) => appendFileSync(path, "more")],
  ["shrank", (path: string) => truncateSync(path, 3)],
])("a file that %s before it was read can't be uploaded", async (_, change) => {
  const path = savedFile();
  const { data } = await processFileInput(path);
  // The change must come before the stream is consumed, because the file's content is first read
  // then.
  change(path);
  await expect(buffer(data as Readable)).rejects.toMatchObject({
    name: "ValidationError",
    message: `Failed to read file: ${path}`,
    details: { filePath: path, error: "the file has changed since its size was read" },
  });
});

test("remote inputs are distinguished from local ones", () => {
  expect(getRemoteUrl(url)).toBe(url);
  expect(getRemoteUrl({ type: "url", url })).toBe(url);
  // Any text that parses as a URL counts as remote, whatever its scheme. Bytes that spell out an
  // address, as below, do not.
  expect(isRemoteFileInput("s3:bucket/a.pdf")).toBe(true);
  expect(["a.pdf", "/a/b.pdf", bytes, Buffer.from(url)].some(isRemoteFileInput)).toBe(false);
});

// The bare address is reported as a missing file because uploading treats a text as a path, while
// the tagged one is refused for its type.
test.each([
  [url, `File not found: ${url}`],
  [{ type: "url", url }, "Unsupported input type: url"],
  [{ type: "blob" }, "Unsupported input type: blob"],
  [5, "Invalid file input provided"],
  [null, "Invalid file input provided"],
  [{ path: "a.pdf" }, "Invalid file input provided"],
])("%o can't be uploaded", async (input, message) => {
  const upload = processFileInput(input as FileInput);
  await expect(upload).rejects.toMatchObject({ name: "ValidationError", message });
});

test("only the kind of an input is checked at first", () => {
  // The missing `url` and `path` fields are accepted, as the check looks no further than `type`.
  const accepted = ["no such file", bytes, { type: "url" }, { type: "file-path" }];
  expect(accepted.every(validateFileInput)).toBe(true);
  expect([5, null, undefined, {}, { type: "blob" }].some(validateFileInput)).toBe(false);
});

test("what can't be opened as a file is refused", async () => {
  // A listening socket has a directory entry, so `stat` succeeds and the failure comes from
  // opening it.
  const path = join(temporaryFolder(), "socket");
  const server = createServer().listen(path);
  await once(server, "listening");
  onTestFinished(() => void server.close());
  await expect(processFileInput(path)).rejects.toMatchObject({
    message: `Failed to create read stream for file: ${path}`,
  });
});
