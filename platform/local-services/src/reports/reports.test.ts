/*
 * Posts reports over HTTP to running services and reads the log back from their data folder, then
 * drives the size limit directly.
 */
import { readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { gzipSync } from "node:zlib";
import { temporaryFolder } from "@kyr/test-kit/temporary-folder.ts";
import { expect, test } from "vitest";
import { startTestServices } from "../testing/services.ts";
import { appendBounded, receivedFile } from "./received-log.ts";

test("a report is kept for its owner alone; one from a page, or a malformed one, is not", async () => {
  const { origin, dataFolder } = await startTestServices();
  const post = async (path: string, body: BodyInit, headers = {}) =>
    (await fetch(origin + path, { method: "POST", body, headers })).status;
  const ingest = "/api/1/envelope/";
  expect(await post(ingest, gzipSync('{}\n{"a":1}\n'), { "content-encoding": "gzip" })).toBe(200);
  expect(await post(ingest, "{}", { origin: "https://page.example" })).toBe(403);
  expect(await post(ingest, "{}\nnonsense")).toBe(400);
  // Valid JSON, but an array has no `resourceSpans`, so the schema throws and `readReport` turns
  // that into a 400.
  expect(await post("/api/public/otel/v1/traces", "[]")).toBe(400);
  const file = receivedFile(dataFolder, "crashes");
  // The refused posts threw before `appendBounded` ran, so only the first left a line.
  expect(readFileSync(file, "utf8")).toBe('[{},{"a":1}]\n');
  expect(statSync(file).mode & 0o777).toBe(0o600);
});

test("only the newest two files are kept", () => {
  const folder = temporaryFolder();
  // Each line takes 2 bytes, so two fit in 4. Value 3 moves "1\n2\n" aside, 5 replaces that with
  // "3\n4\n", and 7 leaves "5\n6\n" as the old file.
  for (let value = 1; value <= 7; value++) appendBounded(join(folder, "log"), value, 4);
  const contents = readdirSync(folder).map((name) => readFileSync(join(folder, name), "utf8"));
  expect(contents).toEqual(["7\n", "5\n6\n"]);
});
