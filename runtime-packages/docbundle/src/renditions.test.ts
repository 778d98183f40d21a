/*
 * Pins how rendition ids, canonical JSON, format detection and freshness behave. The id tests rest
 * on the canonical JSON ones: an id hashes that text, so a change in key order or number spelling
 * would change stored ids too. Freshness is checked with hand-built states and a stub provider,
 * without converting anything.
 */
import { expect, test } from "vitest";
import {
  canonicalJson,
  computeRenditionId,
  isRenditionFresh,
  type RenditionProvider,
  type RenditionState,
  sniffFormat,
} from "./renditions.ts";

test("a rendition's id depends on its settings and the version of its format", () => {
  expect(computeRenditionId("md")).toBe("md");
  // The format has a schema version, so even without settings there is a payload to hash,
  // `{"__schemaVersion":3}`. Raising the version changes this literal.
  expect(computeRenditionId("irlite")).toBe("irlite@a5c681e6");
  // An empty object still counts as settings, so this id differs from the bare "md".
  expect(computeRenditionId("md", {})).toMatch(/^md@[0-9a-f]{8}$/);
  const oneOrder = computeRenditionId("md", { pages: { from: 1, to: 2 }, ocr: true });
  const otherOrder = computeRenditionId("md", { ocr: true, pages: { to: 2, from: 1 } });
  expect(oneOrder).toBe(otherOrder);
  expect(computeRenditionId("md", { ocr: false })).not.toBe(oneOrder);
});

test.each([
  { value: { b: [3, { d: 1, c: null }], a: "é" }, text: '{"a":"é","b":[3,{"c":null,"d":1}]}' },
  { value: { 9: 1, 10: 2, a: 3, Z: 4 }, text: '{"10":2,"9":1,"Z":4,"a":3}' },
  { value: ['"\\/\b\f\n\r\t\u0001\u007f'], text: '["\\"\\\\/\\b\\f\\n\\r\\t\\u0001\u007f"]' },
  { value: [1.0, -0, 0.1, 1e21, 1e-7], text: "[1,0,0.1,1000000000000000000000,1e-7]" },
  { value: { gone: undefined, kept: false }, text: '{"kept":false}' },
])("canonical JSON: $text", ({ value, text }) => {
  // "10" comes before "9" because keys compare as text, whereas a rebuilt object would list 9
  // first. 1e21 is written out through BigInt, and the undefined member is dropped by the JSON
  // round trip.
  expect(canonicalJson(value)).toBe(text);
});

test.each([
  { start: "%PDF-1.4", format: "pdf" },
  { start: "%PDF", format: "bin" },
  { start: "\x89PNG\r\n\x1a\n....", format: "png" },
  { start: "\xff\xd8\xff\xe0", format: "jpeg" },
  { start: "PK\x03\x04..xl/..word/", format: "docx" },
  { start: "PK\x03\x04..ppt/..xl/", format: "xlsx" },
  { start: "PK\x03\x04..ppt/", format: "pptx" },
  { start: `PK\x03\x04${".".repeat(4092)}word/`, format: "bin" },
  { start: "word/", format: "bin" },
  { start: "", format: "bin" },
])("sniffs $format", ({ start, format }) => {
  // The bytes lie in the middle of a larger buffer, as those of small files do.
  const buffer = Buffer.from(`%PDF-${start}word/`, "latin1");
  // Reading outside the view would show: "%PDF-" lies before it and "word/" after it. In the row
  // with 4092 dots, the signature's 4 bytes fill the 4096-byte window exactly, so its own "word/"
  // starts just past it.
  expect(sniffFormat(buffer.subarray(5, 5 + start.length))).toBe(format);
});

const SOURCE: RenditionState = {
  id: "pdf",
  format: "pdf",
  role: "original",
  path: "content/pdf.pdf",
  hash: "now",
  size: 3,
};

function provider(id: string, version?: string): RenditionProvider {
  const convert = () => Promise.reject(new Error("converts nothing"));
  return { id, ...(version && { version }), supports: () => true, convert };
}

test.each([
  { name: "no provider", given: undefined, fresh: true },
  { name: "its provider", given: provider("local", "2"), fresh: true },
  { name: "a later version", given: provider("local", "3"), fresh: false },
  { name: "a version less", given: provider("local"), fresh: false },
  { name: "another provider", given: provider("loc", "2"), fresh: false },
])("a rendition of the present source is fresh for $name: $fresh", ({ given, fresh }) => {
  // "local:text" starts with "loc" but not with "loc:", so the colon keeps the provider "loc" from
  // matching.
  const origin = { rendition: "pdf", converter: "local:text", providerVersion: "2" };
  const derived = (sourceHash: string): RenditionState => ({
    ...SOURCE,
    role: "derived",
    derivedFrom: { ...origin, sourceHash },
  });
  expect(isRenditionFresh(derived("now"), { pdf: SOURCE }, given)).toBe(fresh);
  expect(isRenditionFresh(derived("earlier"), { pdf: SOURCE }, given)).toBe(false);
  expect(isRenditionFresh(derived("now"), {}, given)).toBe(false);
  expect(isRenditionFresh(SOURCE, { pdf: SOURCE }, given)).toBe(false);
  const { derivedFrom } = derived("now");
  // The role stays "original" here, which doesn't matter: freshness looks at `derivedFrom` alone.
  const expiring = (expires: number) => ({
    ...SOURCE,
    derivedFrom: { ...derivedFrom!, expires: Date.now() + expires },
  });
  expect(isRenditionFresh(expiring(60_000), { pdf: SOURCE }, given)).toBe(fresh);
  // Expiry is only consulted when there is a provider, so the row without one stays fresh.
  expect(isRenditionFresh(expiring(-1), { pdf: SOURCE }, given)).toBe(given === undefined);
});
