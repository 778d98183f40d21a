/*
 * Checks how `prepareRequestBody` turns the data of a request into a body: a multipart form when
 * there is a file to upload, JSON otherwise. `contentOf` gathers the pieces of a body into bytes,
 * and `partsOf` takes a form apart again, so the tests compare what would be sent and not how it
 * was put together.
 */
import { buffer } from "node:stream/consumers";
import { expect, test } from "vitest";
import { ValidationError } from "./errors.ts";
import type { RequestBody } from "./exchange.ts";
import type { NormalizedFile } from "./file-input.ts";
import type { RequestConfig } from "./request.ts";
import { prepareRequestBody } from "./request-body.ts";

/**
 * Has no content type, so its part is expected as `application/octet-stream`.
 */
const pdf = { data: Buffer.from("%PDF"), filename: "a.pdf" };
const stamp = { data: new Uint8Array([1, 2]), filename: "stamp", contentType: "image/png" };

/**
 * These helpers list a part in the order that `partsOf` returns: name, file name, content type,
 * content. An undefined entry means that the head of the part doesn't have it.
 */
const pdfPart = (name: string) => [name, "a.pdf", "application/octet-stream", "%PDF"];
const textPart = (name: string, text: string) => [name, undefined, undefined, text];
const jsonPart = (name: string, text: string) => [name, undefined, "application/json", text];

type Part = (string | undefined)[];

// The endpoints differ in small ways. `/sign` sends "{}" when there is no data,
// `/extraction/parse` leaves out empty instructions, and `/extraction/extract` sends them. Only
// the two extraction endpoints mark their JSON part as `application/json`.
test.each<[string, unknown, Part[]]>([
  [
    "/build",
    {
      files: new Map<string, NormalizedFile>([
        ["asset_0", pdf],
        ["asset_1", stamp],
      ]),
      instructions: { parts: [] },
    },
    [
      pdfPart("asset_0"),
      ["asset_1", "stamp", "image/png", "\u0001\u0002"],
      textPart("instructions", '{"parts":[]}'),
    ],
  ],
  [
    "/sign",
    { file: pdf, image: pdf, graphicImage: pdf },
    [pdfPart("file"), pdfPart("image"), pdfPart("graphicImage"), textPart("data", "{}")],
  ],
  [
    "/sign",
    { file: pdf, data: { position: 1 } },
    [pdfPart("file"), textPart("data", '{"position":1}')],
  ],
  [
    "/ai/redact",
    { file: pdf, fileKey: "file", data: { criteria: "names" } },
    [pdfPart("file"), textPart("data", '{"criteria":"names"}')],
  ],
  ["/extraction/parse", { file: pdf, instructions: {} }, [pdfPart("file")]],
  [
    "/extraction/parse",
    { file: pdf, instructions: { mode: "fast" } },
    [pdfPart("file"), jsonPart("instructions", '{"mode":"fast"}')],
  ],
  [
    "/extraction/extract",
    { file: pdf, instructions: {} },
    [pdfPart("file"), jsonPart("instructions", "{}")],
  ],
])("POST %s uploads %o", async (endpoint, data, parts) => {
  const body = prepareRequestBody({ method: "POST", endpoint, data });
  const bytes = await contentOf(body);
  expect(partsOf(bytes, body!.contentType)).toEqual(parts);
  // The announced length must equal the real number of bytes, including boundaries and line ends.
  expect(body!.byteLength).toBe(bytes.length);
});

async function contentOf(body: RequestBody | undefined): Promise<Buffer<ArrayBuffer>> {
  // A piece can be a stream, which `buffer` reads to its end. The pieces stay in order, and a
  // missing body gives no bytes.
  const pieces = body?.pieces.map((piece) => (piece instanceof Uint8Array ? piece : buffer(piece)));
  return Buffer.concat(await Promise.all(pieces ?? []));
}

/** Name, file name, content type and content of each part of a form. */
function partsOf(body: Buffer, contentType: string): Part[] {
  const boundary = contentType.replace("multipart/form-data; boundary=", "");
  // The line end put in front makes the first boundary look like the others, so one separator fits
  // all and the first element is empty. It also takes the line end after each content away with
  // the boundary.
  const [start, ...parts] = `\r\n${body.toString()}`.split(`\r\n--${boundary}`);
  // `pop` removes the closing mark while checking it, so this has to come before the parts are
  // mapped.
  expect([start, parts.pop()]).toEqual(["", "--\r\n"]);
  return parts.map((part) => {
    const [head = "", content] = part.split("\r\n\r\n");
    // The patterns start with "; " so that `name=` can't match inside `filename=`. The dot stops
    // at a carriage return, which ends the content type.
    const field = (pattern: RegExp) => pattern.exec(head)?.[1];
    return [
      field(/; name="([^"]*)"/),
      field(/; filename="([^"]*)"/),
      field(/Content-Type: (.*)/),
      content,
    ];
  });
}

/**
 * The file is named by its URL, so there is nothing to upload.
 */
const instructions = { file: { url: "https://files.example/a.pdf" } };

// For some endpoints only the inner `instructions` or `data` is sent, for `/tokens` the data as it
// is. The last row shows that the method counts too: a DELETE to `/sign` makes no form.
test.each<[RequestConfig["method"], string, unknown, unknown]>([
  ["POST", "/build", { files: new Map(), instructions }, instructions],
  ["POST", "/analyze_build", { instructions }, instructions],
  ["POST", "/ai/redact", { data: instructions }, instructions],
  ["POST", "/extraction/parse", { instructions }, instructions],
  ["POST", "/extraction/extract", { instructions }, instructions],
  ["POST", "/tokens", { name: "scanner" }, { name: "scanner" }],
  ["DELETE", "/tokens", { id: "t1" }, { id: "t1" }],
  ["DELETE", "/sign", { id: "t1" }, { id: "t1" }],
])("%s %s sends %o as JSON", async (method, endpoint, data, sent) => {
  const body = prepareRequestBody({ method, endpoint, data });
  expect(body?.contentType).toBe("application/json");
  expect(JSON.parse(String(await contentOf(body)))).toEqual(sent);
});

test("a request without data has no body", () => {
  expect(prepareRequestBody({ method: "GET", endpoint: "/account/info" })).toBeUndefined();
});

// Left as they are, the quotes would end the file name early and the line break would start a
// header "X: 1". The platform's own form parser reads the body here and must return the exact
// name.
test("a file's name stays within its place in the form", async () => {
  const file = { data: Buffer.from("x"), filename: 'Vertrag "neu"\r\nX: 1 – März.pdf' };
  const body = prepareRequestBody({ method: "POST", endpoint: "/sign", data: { file } });
  const form = await new Response(await contentOf(body), {
    headers: { "content-type": body!.contentType },
  }).formData();
  expect(form.get("file")).toHaveProperty("name", file.filename);
});

// A path given as text is not opened. The call throws at once and does not return a rejected
// promise.
test("a file without content is refused", () => {
  const data = { file: { data: "path.pdf", filename: "path.pdf" } };
  const problem = "Expected Buffer, Uint8Array, or ReadableStream for file data";
  expect(() => prepareRequestBody({ method: "POST", endpoint: "/sign", data })).toThrow(
    new ValidationError(problem, { dataType: "string" }),
  );
});
